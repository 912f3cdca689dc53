// The panels at the top of the screen: a pending travel or redirect, a tournament match, and the mission's timer.
// Below them are the scores, which are hidden while the player waits for something.
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclistatus.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <cmath>

namespace {

enum class Timer : u8 {
    NONE,
    COUNTDOWN,
    MISSION,
};
struct PanelParams {
    const CodedChar * text = nullptr;
    Timer timer = Timer::NONE;
    u32 seconds = 0;
    u32 tournament = 0;
    bool isFramed = true;
    bool isAlert = false;
    bool hasJoinButton = false;  // buttons
    bool hasCancelButton = false;
    bool hasTournamentButton = false;
};

// --- panel

class CStatusPanel final : public UiCtlInstance {
    enum : u32 {
        CHILD_JOIN,
        CHILD_CANCEL,
        CHILD_TOURNAMENT,
        CHILD_CLOCK,
        CHILD_TEXT
    };
    static constexpr u32 CHILDREN_TOP_DOWN[] = {CHILD_TEXT, CHILD_CLOCK, CHILD_TOURNAMENT, CHILD_JOIN,
                                                CHILD_CANCEL};

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {7, 9, 7, 9}; }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnTimer(const FrameMsgTimer & timer) override { UpdateClock(timer.seconds); }

    void UpdateClock(f32 seconds);
    void RefreshClock();
    void AddText(u32 code, u32 styles, const CodedChar * text);
    void AddButton(u32 code, u32 text);
    Coord2f CalcChildSize(u32 code) const;
    static f32 GetGapBelow(u32 code) { return code == CHILD_TEXT || code == CHILD_CLOCK ? 4.0f : 0.0f; }

    void OnJoinClicked() { FrameBroadcast(BattleChosen{m_params.tournament}); }
    void OnCancelClicked() {
        FrameEnable(Child(CHILD_CANCEL), false);
        if (!PartyCliSendStateRequest()) EnableCancelButton();
    }
    void EnableCancelButton() {
        if (Child(CHILD_CANCEL)) FrameEnable(Child(CHILD_CANCEL), true);
    }
    void OnTournamentClicked() { FrameBroadcast(TournamentOpen{m_params.tournament}); }
    void OnTournamentWindow(const TournamentWindowChanged & window) {
        if (Child(CHILD_TOURNAMENT)) FrameEnable(Child(CHILD_TOURNAMENT), !window.isOpen);
    }

    PanelParams m_params;  // text is null
    f64 m_seconds = 0;
    bool m_isBlinking = false;
};

void CStatusPanel::AddText(u32 code, u32 styles, const CodedChar * text) {
    const FrameId child = FrameCreate(Id(), FRAME_STYLE_SIZED | styles, code, CtlTextProc, text);
    FrameSetTextStyle(child, CONST_STYLE_HEADER_2);
    CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
}

void CStatusPanel::AddButton(u32 code, u32 text) {
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, code, UiCtlBtnProc, TextEncode(TextId{text}));
}

void CStatusPanel::OnCreate(FrameParam param) {
    constexpr u32 TEXT_JOIN = 1210, TEXT_CANCEL = 24, TEXT_TOURNAMENT = 63139;
    constexpr u32 RED = 0x40FF0000;
    if (!VERIFY(param.Is<PanelParams>())) return;
    m_params = *param.As<PanelParams>();
    const CodedChar * text = std::exchange(m_params.text, nullptr);
    if (m_params.isFramed) FrameSubclass(Id(), UiCtlTipProc);
    if (m_params.isFramed && m_params.isAlert) UiCtlSetTint(Id(), RED);
    if (text && *text != CodedChar{}) AddText(CHILD_TEXT, CTLTEXT_STYLE_CENTRE, text);
    if (m_params.hasTournamentButton) {
        TournamentOpenQuery query;
        AddButton(CHILD_TOURNAMENT, TEXT_TOURNAMENT);
        FrameBroadcast(query);
        FrameEnable(Child(CHILD_TOURNAMENT), !query.isOpen);
    }
    if (m_params.hasJoinButton) AddButton(CHILD_JOIN, TEXT_JOIN);
    if (m_params.hasCancelButton) AddButton(CHILD_CANCEL, TEXT_CANCEL);
    HandleChild(CHILD_JOIN, &CStatusPanel::OnJoinClicked);
    HandleChild(CHILD_CANCEL, &CStatusPanel::OnCancelClicked);
    HandleChild(CHILD_TOURNAMENT, &CStatusPanel::OnTournamentClicked);
    Listen<TournamentWindowChanged>(&CStatusPanel::OnTournamentWindow);
    Listen<PartyRefused>(&CStatusPanel::EnableCancelButton);
    if (m_params.timer == Timer::NONE) return;
    AddText(CHILD_CLOCK, CTLTEXT_STYLE_SINGLE_LINE, nullptr);
    m_seconds = m_params.seconds;
    constexpr f32 NO_ELAPSED_SECONDS = 0;
    UpdateClock(NO_ELAPSED_SECONDS);
    RefreshClock();
}

void CStatusPanel::UpdateClock(f32 seconds) {
    constexpr f32 REFRESH_SECONDS = 0.25f;
    constexpr f64 MS_PER_SECOND = 1000, BLINK_SECONDS = 30;
    const f64 previousSeconds = std::round(m_seconds);
    u32 ms = 0;
    if (m_params.timer == Timer::COUNTDOWN) m_seconds = std::max(m_seconds - f64{seconds}, 0.0);
    if (m_params.timer == Timer::MISSION && MissionCliGetClockMs(&ms)) m_seconds = ms / MS_PER_SECOND;
    if (std::round(m_seconds) != previousSeconds) RefreshClock();
    const bool isBlinking = m_params.timer == Timer::COUNTDOWN && std::round(m_seconds) <= BLINK_SECONDS;
    constexpr f32 BLINK_PERIOD_SECONDS = 0.5f;
    if (Child(CHILD_JOIN) && std::exchange(m_isBlinking, isBlinking) != isBlinking)
        CtlBtnSetBlink(Child(CHILD_JOIN), isBlinking ? BLINK_PERIOD_SECONDS : 0);
    constexpr u32 TIMER_CLOCK = 0;
    FrameSetTimer(Id(), TIMER_CLOCK, REFRESH_SECONDS);
}

void CStatusPanel::RefreshClock() {
    CtlTextSetCodedText(Child(CHILD_CLOCK), ConstTimeFormatDuration(static_cast<u32>(std::round(m_seconds))));
}

Coord2f CStatusPanel::CalcChildSize(u32 code) const {
    constexpr f32 MAX_TEXT_WIDTH = 300, MIN_BUTTON_WIDTH = 100;
    const FrameId child = Child(code);
    if (!child) return {0, 0};
    Coord2f size = FrameCalcSize(child, {code == CHILD_TEXT ? MAX_TEXT_WIDTH : 0, 0});
    if (code < CHILD_CLOCK) size.x = std::max(size.x, MIN_BUTTON_WIDTH);  // a button
    return size;
}

void CStatusPanel::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {0, 0};
    for (const u32 code : CHILDREN_TOP_DOWN) {
        const Coord2f size = CalcChildSize(code);
        if (size.y > 0)
            measure.size = {std::max(measure.size.x, size.x), measure.size.y + size.y + GetGapBelow(code)};
    }
}

void CStatusPanel::OnSize(const FrameMsgSize & msg) {
    f32 top = msg.size.y;
    for (const u32 code : CHILDREN_TOP_DOWN) {
        const Coord2f size = CalcChildSize(code);
        if (!Child(code)) continue;
        FrameSetRect(Child(code), {(msg.size.x - size.x) / 2, top - size.y}, size);
        top -= size.y + GetGapBelow(code);
    }
}

// --- all panels

class CMissionStatus final : public UiCtlInstance {
    enum : u32 {
        CHILD_SCORES,
        CHILD_REDIRECT,
        CHILD_WAIT,
        CHILD_CLOCK
    };
    static constexpr u32 PANELS = 3;
    static constexpr u32 PANELS_LEFT_TO_RIGHT[PANELS] = {CHILD_REDIRECT, CHILD_WAIT, CHILD_CLOCK},
                         PANELS_TOP_TO_BOTTOM[PANELS] = {CHILD_REDIRECT, CHILD_CLOCK, CHILD_WAIT};
    static constexpr f32 GAP = 10;

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnClockSet(const ClockSet & clock);
    void OnClockRemoved() { RemovePanel(CHILD_CLOCK); }
    void OnRedirect(const RedirectNotice & notice);
    void OnTournamentWait(const TournamentWait & wait);
    void OnPartyLocked(const PartyLocked & lock) {
        if (!lock.isLocked && !PartyCliIsLeader()) RemovePanel(CHILD_REDIRECT);
        RefreshLeaderPanel();
    }
    void OnPartyWaitingChanged(const PartyWaitingChanged & wait) {
        if (wait.isWaiting) return;
        RemovePanel(CHILD_REDIRECT);
        RefreshLeaderPanel();
    }

    void RefreshLeaderPanel();
    void CreatePanel(u32 code, const PanelParams & params) {
        if (code == CHILD_REDIRECT) m_isWaitingForLeader = false;
        DestroyChild(code);
        FrameCreate(Id(), FRAME_STYLE_SIZED, code, UiCtlInstanceProc<CStatusPanel>, &params);
        RefreshScoresVisibility();
    }
    void RemovePanel(u32 code) {
        DestroyChild(code);
        RefreshScoresVisibility();
    }
    void RefreshScoresVisibility() {
        FrameShow(Child(CHILD_SCORES), !Child(CHILD_REDIRECT) && !Child(CHILD_WAIT));
        FrameRelayout(Id());
    }
    Coord2f CalcScoresSize(const Coord2f & limit) const { return FrameCalcSize(Child(CHILD_SCORES), limit); }
    // the score boxes use the same rule
    static bool IsRowLayout(const Coord2f & limit) { return limit.x >= limit.y; }
    Coord2f CalcPanelsSize(bool isRow) const;
    f32 CalcRowLeft(f32 width) const;

    bool m_isWaitingForLeader = false;  // CHILD_REDIRECT names the party's leader
};

void CMissionStatus::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_SCORES, GmScoreBoxProc);
    Listen<ClockSet>(&CMissionStatus::OnClockSet);
    Listen<ClockRemoved>(&CMissionStatus::OnClockRemoved);
    Listen<RedirectNotice>(&CMissionStatus::OnRedirect);
    Listen<TournamentWait>(&CMissionStatus::OnTournamentWait);
    Listen<PartyLocked>(&CMissionStatus::OnPartyLocked);
    Listen<PartyLeaderChanged>(&CMissionStatus::RefreshLeaderPanel);
    Listen<PartyWaitingChanged>(&CMissionStatus::OnPartyWaitingChanged);
}

// --- events

void CMissionStatus::OnClockSet(const ClockSet & clock) {
    const bool canCancel = MissionCliGetMap() == MISSION_MAP_OUTPOST &&
                           MissionCliGetMapType() != MISSION_TYPE_GUILD_HALL && PartyCliIsRedirectPending() &&
                           PartyCliIsLeader();
    CreatePanel(CHILD_CLOCK, {.text = clock.text,
                              .timer = clock.isTextOnly ? Timer::NONE : Timer::MISSION,
                              .isFramed = clock.isFramed,
                              .hasCancelButton = canCancel});
}

void CMissionStatus::OnRedirect(const RedirectNotice & notice) {
    if (!notice.text || *notice.text == CodedChar{}) return RemovePanel(CHILD_REDIRECT);
    CreatePanel(CHILD_REDIRECT, {.text = notice.text,
                                 .timer = notice.seconds ? Timer::COUNTDOWN : Timer::NONE,
                                 .seconds = notice.seconds,
                                 .hasCancelButton = notice.hasCancelButton});
}

void CMissionStatus::OnTournamentWait(const TournamentWait & wait) {
    constexpr u32 ALERT_FLAG = 0x1, CANCEL_FLAG = 0x2, WINDOW_FLAG = 0x4;
    if (!wait.text || *wait.text == CodedChar{}) return RemovePanel(CHILD_WAIT);
    CreatePanel(CHILD_WAIT, {.text = wait.text,
                             .timer = wait.seconds ? Timer::COUNTDOWN : Timer::NONE,
                             .seconds = wait.seconds,
                             .tournament = wait.tournament,
                             .isAlert = (wait.flags & ALERT_FLAG) != 0,
                             .hasJoinButton = (wait.flags & ALERT_FLAG) != 0,
                             .hasCancelButton = (wait.flags & CANCEL_FLAG) != 0,
                             .hasTournamentButton = (wait.flags & WINDOW_FLAG) != 0});
}

// While the party is locked, its members wait for the leader. The leader may change, or the player may leave the
// party.
void CMissionStatus::RefreshLeaderPanel() {
    constexpr u32 LEADER_INDEX = 0;
    constexpr TextId TEXT_WAITING_FOR{59834}, TEXT_UNNAMED{3};
    if (!PartyCliIsLocked() || PartyCliIsLeader()) {
        if (std::exchange(m_isWaitingForLeader, false)) RemovePanel(CHILD_REDIRECT);
        return;
    }
    const PartyPlayer * leader = PartyCliGetPlayer(OWN_PARTY, LEADER_INDEX);
    const char16_t * name = leader ? CharCliPlayerGetName(leader->player) : nullptr;
    const CodedChar * leaderName =
        name && *name ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}) : TextEncode(TEXT_UNNAMED);
    CreatePanel(CHILD_REDIRECT, {.text = TextEncode(TEXT_WAITING_FOR, {{TEXT_CODED1, leaderName}})});
    m_isWaitingForLeader = true;
}

// --- layout: panels in a row, or stacked if the area is higher than wide

Coord2f CMissionStatus::CalcPanelsSize(bool isRow) const {
    Coord2f panelsSize = {0, 0};
    u32 panelCount = 0;
    f32 maxWidth = 0;
    for (const u32 code : PANELS_TOP_TO_BOTTOM) {
        if (!Child(code)) continue;
        const Coord2f size = FrameCalcSize(Child(code));
        ++panelCount;
        maxWidth = std::max(maxWidth, size.x);
        if (isRow)
            panelsSize = {panelsSize.x + size.x + (panelsSize.x > 0 ? GAP : 0),
                          std::max(panelsSize.y, size.y)};
        else
            panelsSize = {std::max(panelsSize.x, size.x),
                          panelsSize.y + size.y + (panelsSize.y > 0 ? GAP : 0)};
    }
    if (isRow && panelCount == 2) panelsSize.x = 2 * maxWidth + GAP;  // both sides of the centre
    return panelsSize;
}

// Two panels stand on both sides of the centre. One or three are centred as a whole.
f32 CMissionStatus::CalcRowLeft(f32 width) const {
    u32 panelCount = 0;
    f32 firstWidth = 0;
    for (const u32 code : PANELS_LEFT_TO_RIGHT)
        if (Child(code) && !panelCount++) firstWidth = FrameCalcSize(Child(code)).x;
    return panelCount == 2 ? (width - GAP) / 2 - firstWidth : (width - CalcPanelsSize(true).x) / 2;
}

void CMissionStatus::OnMeasure(FrameMsgMeasure & measure) {
    Coord2f size = CalcPanelsSize(IsRowLayout(measure.limit));
    if (FrameIsShown(Child(CHILD_SCORES))) {
        const Coord2f scoresSize = CalcScoresSize(measure.limit);
        size = {std::max(size.x, scoresSize.x), size.y + scoresSize.y + (size.y > 0 ? GAP : 0)};
    }
    measure.size = {std::max(size.x, measure.limit.x), std::max(size.y, measure.limit.y)};
}

void CMissionStatus::OnSize(const FrameMsgSize & msg) {
    const Coord2f area = msg.size;
    const bool isRow = IsRowLayout(area);
    const Coord2f panelsSize = CalcPanelsSize(isRow);
    f32 x = CalcRowLeft(area.x), top = area.y;
    for (const u32 code : isRow ? PANELS_LEFT_TO_RIGHT : PANELS_TOP_TO_BOTTOM) {
        if (!Child(code)) continue;
        const Coord2f size = FrameCalcSize(Child(code));
        FrameSetRect(Child(code), {isRow ? x : (area.x - size.x) / 2, top - size.y}, size);
        if (isRow)
            x += size.x + GAP;
        else
            top -= size.y + GAP;
    }
    const Coord2f scoresSize = CalcScoresSize(area);
    FrameSetRect(
        Child(CHILD_SCORES),
        {(area.x - scoresSize.x) / 2, area.y - panelsSize.y - (panelsSize.y > 0 ? GAP : 0) - scoresSize.y},
        scoresSize);
}

}  // namespace

void HudMissionStatusProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionStatus>(msg); }
