// Why shall somebody go? The choice is remembered for the next time.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclidialog.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <string>

namespace {

struct Reason {
    u32 vote;
    TextId name;
    TextId about;
};
constexpr Reason REASONS[CHAR_VOTES] = {
    {2, TextId{77613}, TextId{77614}}, {1, TextId{77610}, TextId{77611}},
    {4, TextId{77617}, TextId{77618}}, {0, TextId{77608}, TextId{77609}},
    {5, TextId{83740}, TextId{83741}}, {CHAR_VOTE_LEECH, TextId{77615}, TextId{77616}},
};

UiArtList s_signs{SKIN_MESSAGE};

class CVoteSign final : public UiCtlInstance {
public:
    static void OnClassInit() { s_signs.Open(); }
    static void OnClassShutdown() { s_signs.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {64, 64}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_signs.Draw(Id(), draw.client, SKIN_MESSAGE_QUESTION, FRAME_LAYER_IMAGE);
    }
};

class CVote final : public UiCtlInstance {  // createParam: a VoteOpened
    enum ChildCode : u32 {
        CHILD_CANCEL = CHAR_VOTES,  // below: the reasons
        CHILD_OK,
        CHILD_SIGN,
        CHILD_ABOUT,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode >= CHAR_VOTES || !notify.Is<BtnClicked>()) return;
        PrefSetValue(PREF_VALUE_VOTE, REASONS[notify.childCode].vote);
        Show(notify.childCode);
    }
    void Show(u32 reason) {
        m_reason = reason;
        CtlTextMlSetCodedText(Child(CHILD_ABOUT), TextEncode(REASONS[reason].about));
        FrameInvalidateLayout(Id());
    }
    void OnOk() {
        CharCliVoteKick(m_player.c_str(), REASONS[m_reason].vote);
        FrameDestroy(Id());
    }
    void Go() { FrameDestroy(Id()); }

    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

    std::u16string m_player;
    u32 m_reason = 0;
};

void CVote::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{77607}, TEXT_VOTE{77606}, TEXT_MAY_NOT{77612};
    if (!VERIFY(param.Is<VoteOpened>())) return;
    const auto & opened = *param.As<VoteOpened>();
    m_player = opened.player;
    FrameCreate(Id(), 0, CHILD_SIGN, UiCtlInstanceProc<CVoteSign>);
    FrameCreate(Id(), 0, CHILD_TITLE, CtlTextMlProc,
                TextEncode(TEXT_TITLE, {{TEXT_CODED1, GmEscapeMarkup(opened.player)}}));
    for (u32 i = 0; i < CHAR_VOTES; ++i)
        FrameCreate(Id(), CTLBTN_STYLE_RADIO | (i ? 0 : CTLBTN_STYLE_GROUP), i, UiCtlBtnProc,
                    TextEncode(REASONS[i].name));
    FrameCreate(Id(), 0, CHILD_ABOUT, CtlTextMlProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc,
                TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_OK, UiCtlBtnProc, TextEncode(TEXT_VOTE));
    for (const u32 button : {CHILD_CANCEL, CHILD_OK})
        FrameSubclassFlags(Child(button), UiCtlBtnProc, UI_BTN_WIDE, 0);
    HandleChild(CHILD_CANCEL, &CVote::Go);
    HandleChild(CHILD_OK, &CVote::OnOk);

    const auto hasVote = [](const Reason & reason) { return reason.vote == PrefGetValue(PREF_VALUE_VOTE); };
    u32 chosen = static_cast<u32>(std::ranges::find_if(REASONS, hasVote) - REASONS);
    if (!opened.canReport) {
        constexpr u32 LEECH = CHAR_VOTES - 1;
        const CodedChar * why = TextEncode(TEXT_MAY_NOT);
        FrameEnable(Child(LEECH), false);
        UiTipSet(Child(LEECH), why);
        FrameSetTipPlacement(Child(LEECH), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT);
        if (chosen == LEECH) chosen = 0;
    }
    if (chosen == CHAR_VOTES) chosen = 0;
    CtlBtnSetChecked(Child(chosen), true);
    Show(chosen);
}

void CVote::OnSize(const FrameMsgSize & msg) {
    const f32 font = FrameGetFontHeight(Id());
    GmDockLayout place(msg);
    place.Add(Child(CHILD_SIGN), GM_DOCK_LEFT);
    place.AddSpace(font, FRAME_MARGIN_LEFT);
    place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason) {
        place.AddSpace(font / 2, FRAME_MARGIN_TOP);
        place.Add(Child(reason), GM_DOCK_TOP_ROW);
    }
    place.AddSpace(font / 2, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_ABOUT), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT_BOTTOM);
    place.AddSpace(font / 2, FRAME_MARGIN_RIGHT);
    place.Add(Child(CHILD_OK), GM_DOCK_RIGHT_BOTTOM);
}

// As high as the longest description needs: it does not jump with the choice.
void CVote::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 LEAST = 450, SIGN = 64, BESIDE = 56, ABOUT = 80, SPACES = 10;
    const f32 font = FrameGetFontHeight(Id());
    const Coord2f ok = FrameCalcSize(Child(CHILD_OK), {0, 0});
    f32 width = std::max(LEAST, FrameCalcSize(Child(CHILD_CANCEL), {0, 0}).x + ok.x + font / 2);
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason)
        width = std::max(width, FrameCalcSize(Child(reason), {0, 0}).x + 2 * font);
    width += font / 2 + BESIDE;
    const auto heightOf = [&](u32 child) { return FrameCalcSize(Child(child), {width - SIGN - font, 0}).y; };
    f32 height = heightOf(CHILD_TITLE) + std::max(ABOUT, heightOf(CHILD_ABOUT)) + ok.y + SPACES * font / 2;
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason) height += heightOf(reason);
    msg.size = {width, height};
}

}  // namespace

void VoteProc(const FrameMsg & msg) { UiCtlInstanceProc<CVote>(msg); }
