// Two teams wait for each other where matches are played.
#include "qv/state/msg/mscliteam.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gameworld.h"

static void OnView(GamePlayer & player) {
    static constexpr struct {
        u32 team, rank, rating, color;
        const char16_t * name;
        GuildTabard tabard;
    } TEAMS[] = {
        {GAME_TEAM_PLAYERS, 12, 1104, 1, u"The Quay Lanterns", {0x58, 0x1A, 0x8C, 1, 2, 5, 0}},
        {GAME_TEAM_BEASTS, 0, 0, 2, u"Wardens of the Reed", {0x2A, 0x9C, 0x48, 3, 1, 11, 0}},
    };
    if (ConstMissionGet(player.instance->place.map).type != MISSION_TYPE_MATCH) return;
    for (u32 party = 1; const auto & team : TEAMS) {
        TeamTellParty tell = {.team = team.team,
                              .party = party++,
                              .territory = TERRITORY_EUROPE,
                              .rank = team.rank,
                              .rating = team.rating,
                              .color = team.color,
                              .hasTabard = true,
                              .tabard = team.tabard};
        GamePut(tell.name, team.name);
        player.Send(tell);
    }
}

static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (ConstMissionGet(seer.instance->place.map).type != MISSION_TYPE_MATCH || agent.team > GAME_TEAM_BEASTS)
        return;
    seer.Send(CharUpdate{.kind = CHAR_UPDATE_TEAM_COLOR, .agent = agent.id, .value = agent.team});
}

static void DoMatch(GamePlayer & player, const std::string &) {
    constexpr u32 ARENA = 7;
    GameTravel(player, GameTravelTo(ARENA));
}

static const GameCommand COMMANDS[] = {{"match", "travels to one", DoMatch}};
const PeerTopic PEER_MSCLITEAM = {.commands = COMMANDS, .onView = OnView, .onAgent = OnAgent};
