// Offers concise skill descriptions, and shows both descriptions of one skill for comparison.
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constskill.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/game/skill/gmskilltext.h"

namespace {

class CSkillOffer final : public UiCtlLayoutPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_MODAL | FRAME_STYLE_POPUP;
    }

private:
    enum ChildCode : u32 {
        CHILD_USE_CONCISE,
        CHILD_USE_FULL,
        CHILD_TEXT,
        CHILD_CONCISE,
        CHILD_FULL,
    };
    void OnCreate(FrameParam) override {
        constexpr u32 SAMPLE_SKILL = 345;
        enum Length {
            FULL,
            CONCISE
        };
        const CodedChar * skillName = TextEncode(ConstSkillGet(SAMPLE_SKILL).nameText);
        const auto EncodeSample = [&](TextId text, Length length) {
            return TextEncode(
                text, {{TEXT_CODED1, skillName},
                       {TEXT_CODED2, GmSkillGetDescriptionFullConcise(SAMPLE_SKILL, length == CONCISE)}});
        };
        const UiChild children[] = {
            {CHILD_TEXT, nullptr, CtlTextMlProc, TextId{81867}},
            {.code = CHILD_FULL, .proc = CtlTextMlProc, .param = EncodeSample(TextId{81869}, FULL)},
            {CHILD_USE_FULL, nullptr, UiCtlBtnProc, TextId{81866}, CTLBTN_STYLE_PLAIN},
            {.code = CHILD_CONCISE, .proc = CtlTextMlProc, .param = EncodeSample(TextId{81868}, CONCISE)},
            {CHILD_USE_CONCISE, nullptr, UiCtlBtnProc, TextId{81865}, CTLBTN_STYLE_PLAIN},
        };
        if (!CreateChildren(children)) return;
        HandleChild(CHILD_USE_CONCISE, &CSkillOffer::UseConcise);
        HandleChild(CHILD_USE_FULL, &CSkillOffer::UseFull);
        FrameSubclass(Id(), UiCtlDlgProc);

        const f32 lineHeight = FrameGetFontHeight(Id());
        m_layout.BeginColumn();
        for (const auto & [child, spaceAbove] : {std::pair{CHILD_TEXT, 0.0f},
                                                 {CHILD_FULL, 2 * lineHeight},
                                                 {CHILD_USE_FULL, lineHeight},
                                                 {CHILD_CONCISE, 2 * lineHeight},
                                                 {CHILD_USE_CONCISE, lineHeight}}) {
            m_layout.AddSpace(spaceAbove);
            const bool isBtn = child == CHILD_USE_FULL || child == CHILD_USE_CONCISE;
            m_layout.AddFrame(child, isBtn ? CTLLAYOUT_CENTRE : CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        }
        m_layout.End();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 400;
        msg.size = {WIDTH, m_layout.Measure(Id(), {WIDTH, 0}).y};
    }

    void UseConcise() { SetConciseAndClose(1); }
    void UseFull() { SetConciseAndClose(0); }
    void SetConciseAndClose(u32 isConcise) {
        PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, isConcise);
        PrefSetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS, 0);
        FrameDestroy(Id());
    }
};

}  // namespace

void ActSkillTextOfferProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillOffer>(msg); }
