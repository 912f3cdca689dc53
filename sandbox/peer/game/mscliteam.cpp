// The teams of matches.
#include "qv/state/msg/mscliteam.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>

std::u16string GameTeamName(const GameParty & party) {
    const GameGuild * const guild = GameGuildOf(party);
    return guild ? guild->name : party.players[0]->character->name;
}

// Those whom nobody plays have no guild. Who comes first sees only his own: then the other's party has the next number.
TeamPartyMsg GameDescribeTeam(GameInstance * instance, u32 team) {
    static constexpr struct {
        u32 rank, rating;
        const char16_t * name;
        GuildTabard tabard;
    } ROWS[] = {{12, 1243, u"The Quay Lanterns", {0x58, 0x1A, 0x8C, 1, 2, 5, 0}},
                {0, 0, u"Wardens of the Reed", {0x2A, 0x9C, 0x48, 3, 1, 11, 0}}};
    const auto & row = ROWS[team - GAME_TEAM_PLAYERS];
    TeamPartyMsg tell = {.team = team,
                         .party = team,
                         .territory = TERRITORY_EUROPE,
                         .rank = row.rank,
                         .rating = row.rating,
                         .color = team,
                         .hasTabard = true,
                         .tabard = row.tabard};
    GameCopyText(tell.name, row.name);
    const GameParty * party = nullptr;
    if (instance)
        for (const GamePlayer * player : instance->players)
            if (player->team == team && !party) party = GameGetParty(*player);
    if (!party) return tell;
    tell.party = party->id;
    if (party->players[0]->isBot) return tell;
    const GameGuild * const guild = GameGuildOf(*party);
    tell.rank = guild ? guild->place : 0;
    tell.rating = guild ? guild->rating : 0;
    tell.hasTabard = guild && guild->status >= GUILD_STATUS_TABARD;
    tell.tabard = guild ? guild->tabard : GuildTabard{};
    GameCopyText(tell.name, GameTeamName(*party).c_str());
    return tell;
}

static void OnView(GamePlayer & player) {
    if (ConstMissionGet(player.instance->place.map).type != MISSION_TYPE_MATCH) return;
    for (const u32 team : {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS})
        player.Send(GameDescribeTeam(player.instance, team));
}

// Who watches knows a team by its party. That is another one when all of it were away for a moment.
static void OnWindows(GamePlayer & player) {
    if (player.isBot || player.isObserver ||
        ConstMissionGet(player.instance->place.map).type != MISSION_TYPE_MATCH)
        return;
    for (GamePlayer * seer : player.instance->players) {
        if (!seer->isObserver || !seer->hasLoadedMap) continue;
        for (const u32 team : {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS}) {  // both: clients keep their order
            seer->Send(TeamRemovedMsg{.team = team});
            seer->Send(GameDescribeTeam(player.instance, team));
        }
    }
}

static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (ConstMissionGet(seer.instance->place.map).type != MISSION_TYPE_MATCH ||
        agent.team > GAME_TEAM_MONSTERS)
        return;
    seer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_TEAM_COLOR, .agent = agent.id, .value = agent.team});
}

static void DoMatch(GamePlayer & player, const std::string &) {
    constexpr u32 ARENA = 7;
    GameTravel(player, GameMakeTravelRequest(ARENA));
}

static const GameCommand COMMANDS[] = {{"match", "travels to a match", DoMatch}};
const PeerTopic PEER_MSCLITEAM = {
    .commands = COMMANDS, .onView = OnView, .onWindows = OnWindows, .onAgent = OnAgent};
