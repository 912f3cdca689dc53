// A dialog to start a vote to kick a player, with the reason. The selected reason is saved for the next time.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chclidialog.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <string>

namespace {

struct Reason {
    u32 reasonId;
    TextId name;
    TextId description;
};
constexpr Reason REASONS[CHAR_VOTES] = {
    {2, TextId{77613}, TextId{77614}}, {1, TextId{77610}, TextId{77611}},
    {4, TextId{77617}, TextId{77618}}, {0, TextId{77608}, TextId{77609}},
    {5, TextId{83740}, TextId{83741}}, {CHAR_VOTE_LEECH, TextId{77615}, TextId{77616}},
};

UiArtList s_icons{SKIN_MESSAGE};

class CVoteIcon final : public UiCtlInstance {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {64, 64}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_icons.Draw(Id(), draw.clientRect, SKIN_MESSAGE_QUESTION, FRAME_LAYER_IMAGE);
    }
};

class CVote final : public UiCtlInstance {  // createParam: a VoteOpened
    enum ChildCode : u32 {
        CHILD_CANCEL = CHAR_VOTES,  // lower child codes are reasons
        CHILD_OK,
        CHILD_ICON,
        CHILD_DESCRIPTION,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode >= CHAR_VOTES || !notify.Is<BtnClicked>()) return;
        PrefSetValue(PREF_VALUE_VOTE, REASONS[notify.childCode].reasonId);
        ShowReason(notify.childCode);
    }
    void ShowReason(u32 reason) {
        m_reason = reason;
        CtlTextMlSetCodedText(Child(CHILD_DESCRIPTION), TextEncode(REASONS[reason].description));
        FrameInvalidateLayout(Id());
    }
    void SendVote() {
        CharCliVoteKick(m_player.c_str(), REASONS[m_reason].reasonId);
        FrameDestroy(Id());
    }
    void CloseDialog() { FrameDestroy(Id()); }

    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

    std::u16string m_player;
    u32 m_reason = 0;
};

void CVote::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{77607}, TEXT_VOTE{77606}, TEXT_CANNOT_REPORT{77612};
    if (!VERIFY(param.Is<VoteOpened>())) return;
    const auto & opened = *param.As<VoteOpened>();
    m_player = opened.player;
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, UiCtlInstanceProc<CVoteIcon>);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TITLE, CtlTextMlProc,
                TextEncode(TEXT_TITLE, {{TEXT_CODED1, GmEscapeMarkup(opened.player)}}));
    for (u32 i = 0; i < CHAR_VOTES; ++i)
        FrameCreate(Id(), CTLBTN_STYLE_RADIO | (i ? 0 : CTLBTN_STYLE_GROUP), i, UiCtlBtnProc,
                    TextEncode(REASONS[i].name));
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_DESCRIPTION, CtlTextMlProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL, CHILD_CANCEL, UiCtlBtnProc,
                TextEncode(TEXT_CANCEL));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_OK, UiCtlBtnProc, TextEncode(TEXT_VOTE));
    for (const u32 button : {CHILD_CANCEL, CHILD_OK})
        FrameSubclassFlags(Child(button), UiCtlBtnProc, UI_BTN_WIDE);
    HandleChild(CHILD_CANCEL, &CVote::CloseDialog);
    HandleChild(CHILD_OK, &CVote::SendVote);

    const auto isSavedReason = [](const Reason & reason) {
        return reason.reasonId == PrefGetValue(PREF_VALUE_VOTE);
    };
    u32 selectedReason = static_cast<u32>(std::ranges::find_if(REASONS, isSavedReason) - REASONS);
    if (!opened.canReportLeech) {
        constexpr u32 LEECH_REASON = CHAR_VOTES - 1;
        const CodedChar * tip = TextEncode(TEXT_CANNOT_REPORT);
        FrameEnable(Child(LEECH_REASON), false);
        UiTipSet(Child(LEECH_REASON), tip);
        FrameSetTipPlacement(Child(LEECH_REASON), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                             FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT);
        if (selectedReason == LEECH_REASON) selectedReason = 0;
    }
    if (selectedReason == CHAR_VOTES) selectedReason = 0;
    CtlBtnSetChecked(Child(selectedReason), true);
    ShowReason(selectedReason);
}

void CVote::OnSize(const FrameMsgSize & msg) {
    const f32 fontHeight = FrameGetFontHeight(Id());
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
    layout.AddSpace(fontHeight, FRAME_MARGIN_LEFT);
    layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason) {
        layout.AddSpace(fontHeight / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(reason), GM_DOCK_TOP_ROW);
    }
    layout.AddSpace(fontHeight / 2, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_DESCRIPTION), GM_DOCK_TOP_ROW);
    layout.Add(Child(CHILD_CANCEL), GM_DOCK_RIGHT_BOTTOM);
    layout.AddSpace(fontHeight / 2, FRAME_MARGIN_RIGHT);
    layout.Add(Child(CHILD_OK), GM_DOCK_RIGHT_BOTTOM);
}

// Reserves space for the longest description, so that the size does not depend on the selection.
void CVote::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 MIN_WIDTH = 450, ICON_SIZE = 64, MARGIN = 56, MIN_DESCRIPTION_HEIGHT = 80,
                  SPACING_LINES = 5;
    const f32 fontHeight = FrameGetFontHeight(Id());
    const Coord2f okSize = FrameCalcSize(Child(CHILD_OK));
    f32 width = std::max(MIN_WIDTH, FrameCalcSize(Child(CHILD_CANCEL)).x + okSize.x + fontHeight / 2);
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason)
        width = std::max(width, FrameCalcSize(Child(reason)).x + 2 * fontHeight);
    width += fontHeight / 2 + MARGIN;
    const auto getHeight = [&](u32 child) {
        return FrameCalcSize(Child(child), {width - ICON_SIZE - fontHeight, 0}).y;
    };
    f32 height = getHeight(CHILD_TITLE) + std::max(MIN_DESCRIPTION_HEIGHT, getHeight(CHILD_DESCRIPTION)) +
                 okSize.y + SPACING_LINES * fontHeight;
    for (u32 reason = 0; reason < CHAR_VOTES; ++reason) height += getHeight(reason);
    msg.size = {width, height};
}

}  // namespace

void VoteProc(const FrameMsg & msg) { UiCtlInstanceProc<CVote>(msg); }
