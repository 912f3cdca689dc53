// The experience bar: progress within the current level. After a new level, a button reminds the player to spend
// points.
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
        CHILD_SPEND_BUTTON,
        CHILD_BAR
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved & moved) override;

    void OnStatChanged(const StatChanged & change);
    void OnPrefFlag(const PrefMsgFlag & change) {
        if (change.pref == PREF_FLAG_POINTS_TO_SPEND) SetButtonVisible(change.value != 0);
    }
    void OnPointsChanged(const AttribPointsChanged & points) {
        if (!points.availablePoints && points.agent == CharCliAgentGetControlled())
            PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, false);
    }
    void OnSpendClicked() {
        Notify(BtnClicked{});
        PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, false);
    }
    void OnBarPressed(const ChildPressed & pressed);
    void SetButtonVisible(bool isShown);
    void RefreshExperience();
    void RefreshLevel();

    bool m_isInLowerHalf = true, m_isInRightHalf = false;  // relative to the screen's centre
};

void CLevelProgress::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    const FrameId bar =
        FrameCreate(Id(), UI_STAT_WIDE | FRAME_STYLE_FILL_PARENT, CHILD_BAR, UiCtlProgressStatProc);
    FrameSetMouseFlags(bar, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER);
    UiCtlProgressStatSetSkin(bar, UI_STAT_EXPERIENCE);
    SetButtonVisible(PrefGetFlag(PREF_FLAG_POINTS_TO_SPEND) != 0);
    RefreshExperience();
    RefreshLevel();
    HandleChild(CHILD_SPEND_BUTTON, &CLevelProgress::OnSpendClicked);
    HandleChild(CHILD_BAR, &CLevelProgress::OnBarPressed);
    Listen<StatChanged>(&CLevelProgress::OnStatChanged);
    Listen<PrefMsgFlag>(&CLevelProgress::OnPrefFlag);
    Listen<AttribPointsChanged>(&CLevelProgress::OnPointsChanged);
}

void CLevelProgress::OnStatChanged(const StatChanged & change) {
    if (change.stat == CHAR_STAT_EXPERIENCE) return RefreshExperience();
    if (change.stat != CHAR_STAT_LEVEL) return;
    RefreshExperience();
    RefreshLevel();
    PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, true);
}

void CLevelProgress::RefreshExperience() {
    constexpr u32 NO_NEXT_LEVEL = 0xFFFFFFFF;
    const u32 experience = CharCliStatGet(CHAR_STAT_EXPERIENCE);
    u32 levelStart = 0, nextLevelStart = 0;
    CharCliGetLevelRange(experience, &levelStart, &nextLevelStart);
    const bool isMaxLevel = nextLevelStart == NO_NEXT_LEVEL || nextLevelStart <= levelStart;
    CtlProgressSetMax(Child(CHILD_BAR), isMaxLevel ? 1 : nextLevelStart - levelStart);
    CtlProgressSetValue(Child(CHILD_BAR),
                        isMaxLevel ? 1 : std::clamp(experience, levelStart, nextLevelStart) - levelStart);
}

void CLevelProgress::RefreshLevel() {
    constexpr TextId TEXT_LEVEL{821};
    CtlProgressSetCodedText(Child(CHILD_BAR),
                            TextEncode(TEXT_LEVEL, {{TEXT_NUM1, CharCliStatGet(CHAR_STAT_LEVEL)}}));
}

void CLevelProgress::SetButtonVisible(bool isShown) {
    constexpr TextId TEXT_SPEND_POINTS{822};
    if (!isShown) return DestroyChild(CHILD_SPEND_BUTTON);
    if (Child(CHILD_SPEND_BUTTON)) return;
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_POPUP,
                CHILD_SPEND_BUTTON, UiCtlBtnProc, TextEncode(TEXT_SPEND_POINTS));
}

// Like a health bar, it selects the character; with the call key it announces the level.
void CLevelProgress::OnBarPressed(const ChildPressed & pressed) {
    const u32 player = CharCliAgentGetControlled();
    if (pressed.mouse.button != FRAME_BUTTON_LEFT || !player || !AvValidate(player)) return;
    AvSelectSetTarget(player);
    if (GmChatIsCallClick(pressed.mouse)) CharCliCallTarget(CHAR_CALL_LEVEL, player);
}

void CLevelProgress::OnMeasure(FrameMsgMeasure & measure) {
    static constexpr f32 THICKNESS_FRACTION = 0.08f, MIN_THICKNESS = 4;
    const Coord2f limit = measure.limit;
    const auto calcThickness = [](f32 maxThickness, f32 length) {
        return std::max(std::min(maxThickness, THICKNESS_FRACTION * length), MIN_THICKNESS);
    };
    measure.size = limit.x >= limit.y ? Coord2f{limit.x, calcThickness(limit.y, limit.x)}
                                      : Coord2f{calcThickness(limit.x, limit.y), limit.y};
}

void CLevelProgress::OnMoved(const FrameMsgMoved & moved) {
    const bool isLower = moved.position.y + moved.size.y / 2 < moved.parentSize.y / 2;
    const bool isRight = moved.position.x + moved.size.x / 2 > moved.parentSize.x / 2;
    if (isLower == m_isInLowerHalf && isRight == m_isInRightHalf) return;
    m_isInLowerHalf = isLower;
    m_isInRightHalf = isRight;
    FrameInvalidateLayout(Id());
}

void CLevelProgress::OnSize(const FrameMsgSize & msg) {
    const FrameId button = Child(CHILD_SPEND_BUTTON);
    if (!button) return;
    const Coord2f barSize = msg.size;
    Coord2f size = FrameCalcSize(button);
    f32 x = (barSize.x - size.x) / 2;
    if (barSize.x >= barSize.y) {
        size.x = std::max(size.x, barSize.x);
        x = m_isInRightHalf ? barSize.x - size.x : 0;
    }
    FrameSetRect(button, {x, m_isInLowerHalf ? barSize.y + 1 : -1 - size.y}, size);
}

}  // namespace

void HudLevelProgressProc(const FrameMsg & msg) { UiCtlInstanceProc<CLevelProgress>(msg); }
