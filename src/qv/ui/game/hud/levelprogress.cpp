// How far the character has come within his level. After a new one a button reminds the player of points to spend.
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclicall.h"
#include "qv/char/chclistat.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/hud/hudparts.h"
#include <algorithm>

namespace {

class CLevelProgress final : public UiCtlInstance {
    enum : u32 {
        CHILD_SPEND,
        CHILD_BAR
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;
    void OnMoved(const FrameMsgMoved & moved) override;

    void OnStat(const StatChanged & change);
    void OnPref(const PrefMsgFlag & change) {
        if (change.pref == PREF_FLAG_POINTS_TO_SPEND) ShowButton(change.value != 0);
    }
    void OnPoints(const AttribPointsChanged & points) {
        if (!points.available && points.agent == CharCliAgentGetControlled())
            PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, false);
    }
    void OnSpend() {
        Notify(BtnClicked{});
        PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, false);
    }
    void OnBarDown(const ChildPressed & pressed);
    void ShowButton(bool isShown);
    void ShowExperience();
    void ShowLevel();

    bool m_isLower = true, m_isRight = false;  // of the screen's middle
};

void CLevelProgress::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    const FrameId bar =
        FrameCreate(Id(), UI_STAT_WIDE | FRAME_STYLE_FILL_PARENT, CHILD_BAR, UiCtlProgressStatProc);
    FrameSetMouseFlags(bar, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER, FRAME_MOUSE_NONE);
    UiCtlProgressStatSetSkin(bar, UI_STAT_EXPERIENCE);
    ShowButton(PrefGetFlag(PREF_FLAG_POINTS_TO_SPEND) != 0);
    ShowExperience();
    ShowLevel();
    HandleChild(CHILD_SPEND, &CLevelProgress::OnSpend);
    HandleChild(CHILD_BAR, &CLevelProgress::OnBarDown);
    Listen<StatChanged>(&CLevelProgress::OnStat);
    Listen<PrefMsgFlag>(&CLevelProgress::OnPref);
    Listen<AttribPointsChanged>(&CLevelProgress::OnPoints);
}

void CLevelProgress::OnStat(const StatChanged & change) {
    if (change.stat == CHAR_STAT_EXPERIENCE) return ShowExperience();
    if (change.stat != CHAR_STAT_LEVEL) return;
    ShowExperience();
    ShowLevel();
    PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, true);
}

void CLevelProgress::ShowExperience() {
    constexpr u32 LAST = 0xFFFFFFFF;
    const u32 experience = CharCliStatGet(CHAR_STAT_EXPERIENCE);
    u32 first = 0, term = 0;
    CharCliGetLevelRange(experience, &first, &term);
    const bool isLast = term == LAST || term <= first;
    CtlProgressSetMax(Child(CHILD_BAR), isLast ? 1 : term - first);
    CtlProgressSetValue(Child(CHILD_BAR), isLast ? 1 : std::clamp(experience, first, term) - first);
}

void CLevelProgress::ShowLevel() {
    constexpr TextId TEXT_LEVEL{821};
    CtlProgressSetCodedText(Child(CHILD_BAR),
                            TextEncode(TEXT_LEVEL, {{TEXT_NUM1, CharCliStatGet(CHAR_STAT_LEVEL)}}));
}

void CLevelProgress::ShowButton(bool isShown) {
    constexpr TextId TEXT_SPEND{822};
    if (!isShown) return DestroyChild(CHILD_SPEND);
    if (Child(CHILD_SPEND)) return;
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_POPUP, CHILD_SPEND,
                UiCtlBtnProc, TextEncode(TEXT_SPEND));
}

// The character himself can be chosen by it, as by his other bars.
void CLevelProgress::OnBarDown(const ChildPressed & pressed) {
    const u32 own = CharCliAgentGetControlled();
    if (pressed.mouse.button != FRAME_BUTTON_LEFT || !own || !AvValidate(own)) return;
    AvSelectSetTarget(own);
    if (GmChatIsCallClick(pressed.mouse)) CharCliCallTarget(CHAR_CALL_LEVEL, own);
}

void CLevelProgress::OnMeasure(FrameMsgMeasure & measure) {
    static constexpr f32 THIN = 0.08f, LEAST = 4;
    const Coord2f limit = measure.limit;
    const auto across = [](f32 room, f32 length) { return std::max(std::min(room, THIN * length), LEAST); };
    measure.size = limit.x >= limit.y ? Coord2f{limit.x, across(limit.y, limit.x)}
                                      : Coord2f{across(limit.x, limit.y), limit.y};
}

void CLevelProgress::OnMoved(const FrameMsgMoved & moved) {
    const bool isLower = moved.position.y + moved.size.y / 2 < moved.parentSize.y / 2;
    const bool isRight = moved.position.x + moved.size.x / 2 > moved.parentSize.x / 2;
    if (isLower == m_isLower && isRight == m_isRight) return;
    m_isLower = isLower;
    m_isRight = isRight;
    FrameInvalidateLayout(Id());
}

void CLevelProgress::OnSize(const FrameMsgSize & layout) {
    const FrameId button = Child(CHILD_SPEND);
    if (!button) return;
    const Coord2f bar = layout.size;
    Coord2f size = FrameCalcSize(button, {0, 0});
    f32 x = (bar.x - size.x) / 2;
    if (bar.x >= bar.y) {
        size.x = std::max(size.x, bar.x);
        x = m_isRight ? bar.x - size.x : 0;
    }
    FrameSetRect(button, {x, m_isLower ? bar.y + 1 : -1 - size.y}, size);
}

}  // namespace

void HudLevelProgressProc(const FrameMsg & msg) { UiCtlInstanceProc<CLevelProgress>(msg); }
