// What the player waits for, at the upper edge of the screen: a panel each for the way to another place, for a match of a
// tournament, and for the mission's clock; below them the scores, while there is room.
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
    bool hasFormation = false;  // these three: buttons
    bool hasStart = false;
    bool hasTournament = false;
};

// --- A panel

class CPanel final : public UiCtlInstance {
    enum : u32 {
        CHILD_FORMATION,
        CHILD_START,
        CHILD_TOURNAMENT,
        CHILD_CLOCK,
        CHILD_TEXT
    };
    static constexpr u32 ORDER[] = {CHILD_TEXT, CHILD_CLOCK, CHILD_TOURNAMENT, CHILD_FORMATION, CHILD_START};

    void OnCreate(FrameParam param) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {7, 9, 7, 9}; }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;
    void OnTimer(const FrameMsgTimer & timer) override { Tick(timer.seconds); }

    void Tick(f32 seconds);
    void ShowSeconds();
    void AddText(u32 code, u32 styles, const CodedChar * text);
    void AddButton(u32 code, u32 text);
    Coord2f SizeOf(u32 code) const;
    static f32 GapBelow(u32 code) { return code == CHILD_TEXT || code == CHILD_CLOCK ? 4.0f : 0.0f; }

    void OnFormation() { FrameBroadcast(BattleChosen{m_params.tournament}); }
    void OnStart() {
        FrameEnable(Child(CHILD_START), false);
        if (!PartyCliSendStateRequest()) OnRefused();
    }
    void OnRefused() {
        if (Child(CHILD_START)) FrameEnable(Child(CHILD_START), true);
    }
    void OnTournament() { FrameBroadcast(TournamentOpen{m_params.tournament}); }
    void OnWindow(const TournamentWindowChanged & window) {
        if (Child(CHILD_TOURNAMENT)) FrameEnable(Child(CHILD_TOURNAMENT), !window.isOpen);
    }

    PanelParams m_params;  // without the text
    f64 m_seconds = 0;
    bool m_blinks = false;
};

void CPanel::AddText(u32 code, u32 styles, const CodedChar * text) {
    const FrameId child = FrameCreate(Id(), FRAME_STYLE_SIZED | styles, code, CtlTextProc, text);
    FrameSetTextStyle(child, CONST_STYLE_HEADER_2);
    CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
}

void CPanel::AddButton(u32 code, u32 text) {
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, code, UiCtlBtnProc, TextEncode(TextId{text}));
}

void CPanel::OnCreate(FrameParam param) {
    constexpr u32 TEXT_JOIN = 1210, TEXT_CANCEL = 24, TEXT_TOURNAMENT = 63139;
    constexpr u32 RED = 0x40FF0000;
    if (!VERIFY(param.Is<PanelParams>())) return;
    m_params = *param.As<PanelParams>();
    const CodedChar * text = std::exchange(m_params.text, nullptr);
    if (m_params.isFramed) FrameSubclass(Id(), UiCtlTipProc);
    if (m_params.isFramed && m_params.isAlert) UiCtlSetTint(Id(), RED);
    if (text && *text != CodedChar{}) AddText(CHILD_TEXT, CTLTEXT_STYLE_CENTRE, text);
    if (m_params.hasTournament) {
        IsTournamentOpen asked;
        AddButton(CHILD_TOURNAMENT, TEXT_TOURNAMENT);
        FrameBroadcast(asked);
        FrameEnable(Child(CHILD_TOURNAMENT), !asked.answer);
    }
    if (m_params.hasFormation) AddButton(CHILD_FORMATION, TEXT_JOIN);
    if (m_params.hasStart) AddButton(CHILD_START, TEXT_CANCEL);
    HandleChild(CHILD_FORMATION, &CPanel::OnFormation);
    HandleChild(CHILD_START, &CPanel::OnStart);
    HandleChild(CHILD_TOURNAMENT, &CPanel::OnTournament);
    Listen<TournamentWindowChanged>(&CPanel::OnWindow);
    Listen<PartyRefused>(&CPanel::OnRefused);
    if (m_params.timer == Timer::NONE) return;
    AddText(CHILD_CLOCK, CTLTEXT_STYLE_SINGLE_LINE, nullptr);
    m_seconds = m_params.seconds;
    Tick(0);
    ShowSeconds();
}

void CPanel::Tick(f32 seconds) {
    constexpr f32 STEP = 0.25f;
    constexpr f64 MS = 1000, HURRY = 30;
    const f64 before = std::round(m_seconds);
    u32 ms = 0;
    if (m_params.timer == Timer::COUNTDOWN) m_seconds = std::max(m_seconds - f64{seconds}, 0.0);
    if (m_params.timer == Timer::MISSION && MissionCliGetClockMs(&ms)) m_seconds = ms / MS;
    if (std::round(m_seconds) != before) ShowSeconds();
    const bool blinks = m_params.timer == Timer::COUNTDOWN && std::round(m_seconds) <= HURRY;
    constexpr f32 PERIOD = 0.5f;
    if (Child(CHILD_FORMATION) && std::exchange(m_blinks, blinks) != blinks)
        CtlBtnSetBlink(Child(CHILD_FORMATION), blinks ? PERIOD : 0);
    FrameSetTimer(Id(), 0, STEP);
}

void CPanel::ShowSeconds() {
    CtlTextSetCodedText(Child(CHILD_CLOCK), ConstTimeFormatDuration(static_cast<u32>(std::round(m_seconds))));
}

Coord2f CPanel::SizeOf(u32 code) const {
    constexpr f32 WIDEST = 300, BUTTON = 100;
    const FrameId child = Child(code);
    if (!child) return {0, 0};
    Coord2f size = FrameCalcSize(child, {code == CHILD_TEXT ? WIDEST : 0, 0});
    if (code < CHILD_CLOCK) size.x = std::max(size.x, BUTTON);
    return size;
}

void CPanel::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {0, 0};
    for (const u32 code : ORDER) {
        const Coord2f size = SizeOf(code);
        if (size.y > 0)
            measure.size = {std::max(measure.size.x, size.x), measure.size.y + size.y + GapBelow(code)};
    }
}

void CPanel::OnSize(const FrameMsgSize & layout) {
    f32 top = layout.size.y;
    for (const u32 code : ORDER) {
        const Coord2f size = SizeOf(code);
        if (!Child(code)) continue;
        FrameSetRect(Child(code), {(layout.size.x - size.x) / 2, top - size.y}, size);
        top -= size.y + GapBelow(code);
    }
}

// --- All of it

class CMissionStatus final : public UiCtlInstance {
    enum : u32 {
        CHILD_SCORES,
        CHILD_REDIRECT,
        CHILD_WAIT,
        CHILD_CLOCK
    };
    static constexpr u32 PANELS = 3;
    static constexpr u32 FROM_THE_LEFT[PANELS] = {CHILD_REDIRECT, CHILD_WAIT, CHILD_CLOCK},
                         FROM_ABOVE[PANELS] = {CHILD_REDIRECT, CHILD_CLOCK, CHILD_WAIT};
    static constexpr f32 GAP = 10;

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;

    void OnClock(const ClockSet & clock);
    void OnClockGone() { Remove(CHILD_CLOCK); }
    void OnRedirect(const RedirectNotice & notice);
    void OnTournament(const TournamentWait & wait);
    void OnLocked(const PartyLocked & lock) {
        if (!lock.isLocked && !PartyCliIsLeader()) Remove(CHILD_REDIRECT);
        ShowLeader();
    }
    void OnPartyWaits(const PartyWaitingChanged & wait) {
        if (wait.isWaiting) return;
        Remove(CHILD_REDIRECT);
        ShowLeader();
    }

    void ShowLeader();
    void ShowPanel(u32 code, const PanelParams & params) {
        if (code == CHILD_REDIRECT) m_waitsForLeader = false;
        DestroyChild(code);
        FrameCreate(Id(), FRAME_STYLE_SIZED, code, UiCtlInstanceProc<CPanel>, &params);
        ShowScores();
    }
    void Remove(u32 code) {
        DestroyChild(code);
        ShowScores();
    }
    void ShowScores() {
        FrameShow(Child(CHILD_SCORES), !Child(CHILD_REDIRECT) && !Child(CHILD_WAIT));
        FrameRelayout(Id());
    }
    Coord2f ScoresSize(const Coord2f & limit) const { return FrameCalcSize(Child(CHILD_SCORES), limit); }
    static bool IsInRow(const Coord2f & limit) { return limit.x >= limit.y; }  // as the scores' boxes
    Coord2f BandSize(bool isInRow) const;

    bool m_waitsForLeader = false;  // says the first panel
};

void CMissionStatus::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_SCORES, GmScoreBoxProc);
    Listen<ClockSet>(&CMissionStatus::OnClock);
    Listen<ClockRemoved>(&CMissionStatus::OnClockGone);
    Listen<RedirectNotice>(&CMissionStatus::OnRedirect);
    Listen<TournamentWait>(&CMissionStatus::OnTournament);
    Listen<PartyLocked>(&CMissionStatus::OnLocked);
    Listen<PartyLeaderChanged>(&CMissionStatus::ShowLeader);
    Listen<PartyWaitingChanged>(&CMissionStatus::OnPartyWaits);
}

// --- what there is to wait for

void CMissionStatus::OnClock(const ClockSet & clock) {
    const bool mayCancel = MissionCliGetMap() == MISSION_MAP_OUTPOST &&
                           MissionCliGetMapType() != MISSION_TYPE_GUILD_HALL && PartyCliIsRedirectPending() &&
                           PartyCliIsLeader();
    ShowPanel(CHILD_CLOCK, {.text = clock.text,
                            .timer = clock.isTextOnly ? Timer::NONE : Timer::MISSION,
                            .isFramed = clock.isFramed,
                            .hasStart = mayCancel});
}

void CMissionStatus::OnRedirect(const RedirectNotice & notice) {
    if (!notice.text || *notice.text == CodedChar{}) return Remove(CHILD_REDIRECT);
    ShowPanel(CHILD_REDIRECT, {.text = notice.text,
                               .timer = notice.seconds ? Timer::COUNTDOWN : Timer::NONE,
                               .seconds = notice.seconds,
                               .hasStart = notice.hasStart});
}

void CMissionStatus::OnTournament(const TournamentWait & wait) {
    constexpr u32 ALERT = 0x1, START = 0x2, WINDOW = 0x4;
    if (!wait.text || *wait.text == CodedChar{}) return Remove(CHILD_WAIT);
    ShowPanel(CHILD_WAIT, {.text = wait.text,
                           .timer = wait.seconds ? Timer::COUNTDOWN : Timer::NONE,
                           .seconds = wait.seconds,
                           .tournament = wait.tournament,
                           .isAlert = (wait.flags & ALERT) != 0,
                           .hasFormation = (wait.flags & ALERT) != 0,
                           .hasStart = (wait.flags & START) != 0,
                           .hasTournament = (wait.flags & WINDOW) != 0});
}

// While a party is locked, all but its leader wait for him. He may change, or the player may leave them.
void CMissionStatus::ShowLeader() {
    constexpr TextId TEXT_WAITS_FOR{59834}, TEXT_NAMELESS{3};
    if (!PartyCliIsLocked() || PartyCliIsLeader()) {
        if (std::exchange(m_waitsForLeader, false)) Remove(CHILD_REDIRECT);
        return;
    }
    const PartyPlayer * leader = PartyCliGetPlayer(0, 0);
    const char16_t * name = leader ? CharCliPlayerGetName(leader->player) : nullptr;
    const CodedChar * shown =
        name && *name ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}) : TextEncode(TEXT_NAMELESS);
    ShowPanel(CHILD_REDIRECT, {.text = TextEncode(TEXT_WAITS_FOR, {{TEXT_CODED1, shown}})});
    m_waitsForLeader = true;
}

// --- layout: panels in a row, or stacked where the area is taller than wide

Coord2f CMissionStatus::BandSize(bool isInRow) const {
    Coord2f band = {0, 0};
    for (const u32 code : FROM_ABOVE) {
        if (!Child(code)) continue;
        const Coord2f size = FrameCalcSize(Child(code), {0, 0});
        if (isInRow)
            band = {band.x + size.x + (band.x > 0 ? GAP : 0), std::max(band.y, size.y)};
        else
            band = {std::max(band.x, size.x), band.y + size.y + (band.y > 0 ? GAP : 0)};
    }
    return band;
}

void CMissionStatus::OnMeasure(FrameMsgMeasure & measure) {
    Coord2f size = BandSize(IsInRow(measure.limit));
    if (FrameIsShown(Child(CHILD_SCORES))) {
        const Coord2f scores = ScoresSize(measure.limit);
        size = {std::max(size.x, scores.x), size.y + scores.y + (size.y > 0 ? GAP : 0)};
    }
    measure.size = {std::max(size.x, measure.limit.x), std::max(size.y, measure.limit.y)};
}

void CMissionStatus::OnSize(const FrameMsgSize & layout) {
    const Coord2f room = layout.size;
    const bool isInRow = IsInRow(room);
    const Coord2f band = BandSize(isInRow);
    f32 x = (room.x - band.x) / 2, top = room.y;
    for (const u32 code : isInRow ? FROM_THE_LEFT : FROM_ABOVE) {
        if (!Child(code)) continue;
        const Coord2f size = FrameCalcSize(Child(code), {0, 0});
        FrameSetRect(Child(code), {isInRow ? x : (room.x - size.x) / 2, top - size.y}, size);
        if (isInRow)
            x += size.x + GAP;
        else
            top -= size.y + GAP;
    }
    const Coord2f scores = ScoresSize(room);
    FrameSetRect(Child(CHILD_SCORES),
                 {(room.x - scores.x) / 2, room.y - band.y - (band.y > 0 ? GAP : 0) - scores.y}, scores);
}

}  // namespace

void HudMissionStatusProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionStatus>(msg); }
