// A match, as a row of the list and as the card with its details.
#include "base/os/system/exetime.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constcolor.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/observe/obart.h"
#include "qv/ui/game/observe/observe.h"
#include "qv/ui/shared/uimapthumb.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uiart.h"

static constexpr TextId TEXT_ANY_OPPONENT{834}, TEXT_TEAMS{835};
static constexpr u32 ICON_NONE = ~0u;

static const CodedChar * FormatTeams(const ObserveGame & game) {
    if (!game.teamCount) return TextEncode(TEXT_EMPTY);
    return TextEncode(
        TEXT_TEAMS, {{TEXT_CODED1, game.teams[0].name},
                     {TEXT_CODED2, game.teamCount > 1 ? game.teams[1].name : TextEncode(TEXT_ANY_OPPONENT)}});
}

static u32 GetGameIcon(const ObserveGame & game) {
    // indexed by event - 1
    constexpr u32 EVENT_ICONS[] = {22, 23, 24, 4, 5, 6, 7, 8, 9, 10, 11, 12, 29, 28};
    constexpr u32 ICON_MATCH = 0, ICON_SMALL_TEAMS = 1, ICON_LARGE_TEAMS = 2, ICON_LAST_STAND = 3,
                  ICON_TOURNAMENT = 30, LAST_STAND_MAP = 75, MAX_SMALL_TEAM_SIZE = 6;
    if (game.event - 1 < ArrayLength(EVENT_ICONS)) return EVENT_ICONS[game.event - 1];
    const ConstMission & mission = ConstMissionGet(game.map);
    if (mission.type == MISSION_TYPE_MATCH) return ICON_MATCH;
    if (mission.type == MISSION_TYPE_TOURNAMENT) return ICON_TOURNAMENT;
    if (game.map == LAST_STAND_MAP) return ICON_LAST_STAND;
    return !mission.observeIcon                         ? ICON_NONE
           : mission.observeIcon <= MAX_SMALL_TEAM_SIZE ? ICON_SMALL_TEAMS
                                                        : ICON_LARGE_TEAMS;
}

namespace {

class CGameRow final : public GmRow {
    enum ChildCode : u32 {
        CHILD_EVENT,
        CHILD_TITLE,
    };

public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    void OnCreate(FrameParam param) override {
        constexpr u32 SPECIAL_EVENTS = 24, SINGLE_LINE = CTLTEXTML_STYLE_SINGLE_LINE;
        GmRow::OnCreate(param);
        const ObserveGame * const game =
            VERIFY(param.Is<u32>()) ? MissionCliObserveFind(*param.As<u32>()) : nullptr;
        if (!game) return;
        const bool isSpecial = game->event - 1 < SPECIAL_EVENTS;  // not event 0
        m_icon = GetGameIcon(*game);
        if (isSpecial)
            FrameCreate(Id(), SINGLE_LINE, CHILD_EVENT, CtlTextMlProc,
                        TextEncode(ConstObserveGetEventText(game->event)), u"TxtEvent");
        FrameCreate(Id(), SINGLE_LINE, CHILD_TITLE, CtlTextMlProc, FormatTeams(*game), u"TxtTitle");
        if (isSpecial) FrameSetTextStyle(Child(CHILD_EVENT), CONST_STYLE_HEADER_1);
        for (const u32 child : {CHILD_EVENT, CHILD_TITLE})
            if (Child(child)) FrameIgnoreMouse(Child(child));
        FrameSetForm(Id(), isSpecial ? u"ObGameEntry-SpecialEvent" : u"ObGameEntry");
        OnSelected(false);
    }
    void OnSelected(bool isSelected) override {
        if (Child(CHILD_TITLE)) CtlTextMlSetColor(Child(CHILD_TITLE), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 ICON_SIZE = 24, PADDING_LEFT = 4;
        const f32 y = (draw.size.y - ICON_SIZE) / 2;
        if (m_icon != ICON_NONE && draw.Has(FRAME_LAYER_IMAGE))
            s_icons.Draw(Id(), {PADDING_LEFT, y, PADDING_LEFT + ICON_SIZE, y + ICON_SIZE}, m_icon,
                         FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_icons{OB_ART_ICONS};

    u32 m_icon = ICON_NONE;
};

class CCard final : public UiCtlInstance {
public:
    void SetGame(u32 gameKey) {
        const ObserveGame * const game = MissionCliObserveFind(gameKey);
        for (const UiChild & child : CHILDREN) FrameShow(Child(child.code), game != nullptr);
        FrameKillTimer(Id(), TIMER_REFRESH);
        if (!game) return;
        for (u32 teamIndex = 0; teamIndex < ArrayLength(game->teams); ++teamIndex)
            RefreshTeam(teamIndex, teamIndex < game->teamCount ? &game->teams[teamIndex] : nullptr);
        const u32 map = game->map;
        CtlTextMlSetCodedText(Child(CHILD_MAP), TextEncode(ConstMissionGet(map).nameText));
        UiCtlMapThumbSetMap(Child(CHILD_IMAGE), map);
        m_elapsedMinutes = game->elapsedMinutes;
        m_minutesUpdatedMs = ExeTimeGetMs();
        RefreshTime();
    }

private:
    enum ChildCode : u32 {
        CHILD_TEAM,  // two codes
        CHILD_VERSUS = 2,
        CHILD_MAP,
        CHILD_TIME,
        CHILD_TABARD,  // two codes
        CHILD_IMAGE = CHILD_TABARD + 2,
    };
    enum Timer : u32 {
        TIMER_REFRESH
    };
    static constexpr u32 HIDDEN_STYLE = FRAME_STYLE_HIDDEN;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TEAM, u"TxtTeam1", CtlTextMlProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_TEAM + 1, u"TxtTeam2", CtlTextMlProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_VERSUS, u"TxtVersus", CtlTextMlProc, TextId{833}, HIDDEN_STYLE},
        {CHILD_TABARD, u"TabardTeam1", UiCtlTabardProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_TABARD + 1, u"TabardTeam2", UiCtlTabardProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_MAP, u"TxtMission", CtlTextMlProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_TIME, u"TxtTime", CtlTextMlProc, TEXT_EMPTY, HIDDEN_STYLE},
        {CHILD_IMAGE, u"ImgMission", UiCtlMapThumbProc, TEXT_EMPTY, HIDDEN_STYLE},
    };

    void OnCreate(FrameParam) override {
        constexpr u32 TEAMS = 2;
        CreateChildren(CHILDREN, u"ObGameCard");
        for (u32 team = 0; team < TEAMS; ++team)
            FrameSetTextStyle(Child(CHILD_TEAM + team), CONST_STYLE_HEADER_2);
        FrameSetTextStyle(Child(CHILD_MAP), CONST_STYLE_HEADER_1);
    }
    void RefreshTeam(u32 teamIndex, const ObserveTeam * team) {
        constexpr u32 NO_TEAM_COLOR = 7;
        const u32 teamColor = team ? team->color : 0;
        CtlTextMlSetCodedText(Child(CHILD_TEAM + teamIndex),
                              team ? team->name : TextEncode(TEXT_ANY_OPPONENT));
        CtlTextMlSetColor(Child(CHILD_TEAM + teamIndex),
                          teamColor ? ConstColorGetTeamColorLight(teamColor) : UI_OFF_WHITE);
        UiCtlTabardSet(Child(CHILD_TABARD + teamIndex), {teamColor ? teamColor : NO_TEAM_COLOR,
                                                         team && team->hasTabard ? &team->tabard : nullptr});
    }
    void RefreshTime() {
        constexpr TextId TEXT_RUNNING{829};
        constexpr f32 REFRESH_SECONDS = 30;
        constexpr u32 SECONDS_PER_MINUTE = 60;
        CtlTextMlSetCodedText(
            Child(CHILD_TIME),
            TextEncode(TEXT_RUNNING,
                       {{TEXT_CODED1, ConstTimeFormatElapsed(m_elapsedMinutes * SECONDS_PER_MINUTE)}}));
        FrameSetTimer(Id(), TIMER_REFRESH, REFRESH_SECONDS);
    }
    void OnTimer(const FrameMsgTimer &) override {
        constexpr u32 MINUTE_MS = 60000;
        const u32 addedMinutes = (ExeTimeGetMs() - m_minutesUpdatedMs) / MINUTE_MS;
        m_elapsedMinutes += addedMinutes;
        m_minutesUpdatedMs += addedMinutes * MINUTE_MS;
        RefreshTime();
    }

    u32 m_elapsedMinutes = 0;
    u32 m_minutesUpdatedMs = 0;
};

}  // namespace

void ObGameProc(const FrameMsg & msg) { UiCtlInstanceProc<CGameRow>(msg); }
void ObCardProc(const FrameMsg & msg) { UiCtlInstanceProc<CCard>(msg); }
void ObCardSetGame(FrameId card, u32 gameKey) { CtlCall(card, &CCard::SetGame, gameKey); }
