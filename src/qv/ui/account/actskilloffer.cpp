// Offers shorter descriptions of skills: both of one skill, to compare.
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
        CHILD_TAKE,
        CHILD_KEEP,
        CHILD_TEXT,
        CHILD_SHORT,
        CHILD_FULL,
    };
    void OnCreate(FrameParam) override {
        constexpr u32 SAMPLE = 345;
        const CodedChar * name = TextEncode(ConstSkillGet(SAMPLE).nameText);
        const auto Sample = [&](TextId text, bool isConcise) {
            return TextEncode(text, {{TEXT_CODED1, name},
                                     {TEXT_CODED2, GmSkillGetDescriptionFullConcise(SAMPLE, isConcise)}});
        };
        const UiChild children[] = {
            {CHILD_TEXT, nullptr, CtlTextMlProc, TextId{81867}},
            {.code = CHILD_FULL, .proc = CtlTextMlProc, .param = Sample(TextId{81869}, false)},
            {CHILD_KEEP, nullptr, UiCtlBtnProc, TextId{81866}, CTLBTN_STYLE_PLAIN},
            {.code = CHILD_SHORT, .proc = CtlTextMlProc, .param = Sample(TextId{81868}, true)},
            {CHILD_TAKE, nullptr, UiCtlBtnProc, TextId{81865}, CTLBTN_STYLE_PLAIN},
        };
        if (!CreateChildren(children)) return;
        HandleChild(CHILD_TAKE, &CSkillOffer::Take);
        HandleChild(CHILD_KEEP, &CSkillOffer::Keep);
        FrameSubclass(Id(), UiCtlDlgProc);

        const f32 line = FrameGetFontHeight(Id());
        m_layout.BeginColumn();
        for (const auto & [child, above] : {std::pair{CHILD_TEXT, 0.0f},
                                            {CHILD_FULL, 2 * line},
                                            {CHILD_KEEP, line},
                                            {CHILD_SHORT, 2 * line},
                                            {CHILD_TAKE, line}}) {
            m_layout.AddSpace(above);
            const bool isBtn = child == CHILD_KEEP || child == CHILD_TAKE;
            m_layout.AddFrame(child, isBtn ? CTLLAYOUT_CENTRE : CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        }
        m_layout.End();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 400;
        msg.size = {WIDTH, m_layout.Measure(Id(), {WIDTH, 0}).y};
    }

    void Take() { Answer(1); }
    void Keep() { Answer(0); }
    void Answer(u32 isConcise) {
        PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, isConcise);
        PrefSetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS, 0);
        FrameDestroy(Id());
    }
};

}  // namespace

void ActSkillTextOfferProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillOffer>(msg); }
