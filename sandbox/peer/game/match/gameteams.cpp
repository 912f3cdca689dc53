// Teams of matches.
#include "net/gamelib/gmterritory.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>

std::u16string GameGetTeamName(const GameParty & party) {
    const GameGuild * const guild = GameGetPartyGuild(party);
    return guild ? guild->name : party.players[0]->character->name;
}

// The guilds of the bots in matches. Players cannot join or found them, so they are in no registry.
struct BotGuild {
    u32 id;
    u32 rank, rating;
    const char16_t *name, *tag;
    GuildTabard tabard;
};
static constexpr BotGuild BOT_GUILDS[] = {
    {9, 12, 1243, u"The Quay Lanterns", u"QUAY", {0x58, 0x1A, 0x8C, 1, 2, 5, 0}},
    {10, 0, 0, u"Wardens of the Reed", u"REED", {0x2A, 0x9C, 0x48, 3, 1, 11, 0}}};
static_assert(BOT_GUILDS[1].id < GAME_FIRST_PLAYER_GUILD_ID);

struct PlayerTeams {
    static constexpr Topic TOPIC = TOPIC_MSCLITEAM;

    std::map<u32, TeamPartyMsg> latest;  // by team; for players who return when the others have left
};

// Until the opponents arrive, their team has the next party number. Clients introduce the teams before that.
TeamPartyMsg GameMakeTeamMsg(GameInstance * instance, u32 team) {
    const BotGuild & defaultTeam = BOT_GUILDS[team - GAME_TEAM_PLAYERS];
    TeamPartyMsg msg = {.team = team,
                        .party = team,
                        .territory = TERRITORY_EUROPE,
                        .rank = defaultTeam.rank,
                        .rating = defaultTeam.rating,
                        .teamColor = team,
                        .hasTabard = true,
                        .tabard = defaultTeam.tabard};
    GameCopyText(msg.name, defaultTeam.name);
    if (!instance) return msg;
    const GameParty * party = nullptr;
    for (const GamePlayer * player : instance->players)
        if (player->team == team && !party) party = GameGetParty(*player);
    const GamePartyGroup * const travellingGroup = party ? nullptr : GameFindTravellingGroup(*instance);
    auto & latestTeams = instance->states.Get<PlayerTeams>().latest;
    if (!party && !travellingGroup) return latestTeams.try_emplace(team, msg).first->second;
    if (party) msg.party = party->id;
    if (party && party->players[0]->isBot) return msg;
    const std::u16string name = party ? GameGetTeamName(*party) : travellingGroup->teamName;
    const GameGuild * const guild =
        party ? GameGetPartyGuild(*party) : GetPeerGame()->states.Get<GameGuildRegistry>().Find(name);
    msg.rank = guild ? guild->ladderRank : 0;
    msg.rating = GameGetRating(guild);
    msg.hasTabard = guild && guild->status >= GUILD_STATUS_TABARD;
    msg.tabard = guild ? guild->tabard : GuildTabard{};
    GameCopyText(msg.name, name.c_str());
    return latestTeams[team] = msg;
}

static void OnMapLoaded(GamePlayer & player) {
    if (ConstMissionGet(player.instance->key.map).type != MISSION_TYPE_MATCH) return;
    // The client introduces two teams on arrival, which would cover the foes or the result when the player returns.
    const bool isIntroduced = player.isObserver || !player.instance->states.Get<GameMatch>().endMs;
    // In a match, the second party plays as GAME_TEAM_MONSTERS.
    for (const u32 team : {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS})
        if (isIntroduced || team == player.team) player.Send(GameMakeTeamMsg(player.instance, team));
}

// Opponents and observers identify a team by its party, which is a new one after all players of a team have
// reconnected.
static void OnWorldSent(GamePlayer & player) {
    if (player.isBot || player.isObserver ||
        ConstMissionGet(player.instance->key.map).type != MISSION_TYPE_MATCH)
        return;
    for (GamePlayer * observer : player.instance->players) {
        if (!observer->hasLoadedMap || (!observer->isObserver && observer->team == player.team)) continue;
        // Both teams are replaced, because clients keep the order of arrival.
        for (const u32 team : {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS}) {
            observer->Send(TeamRemovedMsg{.team = team});
            observer->Send(GameMakeTeamMsg(player.instance, team));
        }
    }
}

static void OnAgentSent(GamePlayer & viewer, const GameAgent & agent) {
    if (ConstMissionGet(viewer.instance->key.map).type != MISSION_TYPE_MATCH ||
        agent.team > GAME_TEAM_MONSTERS)
        return;
    viewer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_TEAM_COLOR, .agent = agent.id, .value = agent.team});
    // Teams of bots wear the cape of their guild, like those of players.
    const GameParty * const party = agent.player ? GameGetParty(*agent.player) : nullptr;
    if (!party || !party->players[0]->isBot) return;
    const BotGuild & guild = BOT_GUILDS[agent.team - GAME_TEAM_PLAYERS];
    GuildMsg msg = {
        .guild = guild.id, .status = GUILD_STATUS_TABARD, .role = GUILD_NOT_ALLIED, .tabard = guild.tabard};
    GameCopyText(msg.name, guild.name);
    GameCopyText(msg.tag, guild.tag);
    viewer.Send(msg);
    viewer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_GUILD, .agent = agent.id, .value = guild.id});
}

static void RunMatchCommand(GamePlayer & player, const std::string &) {
    constexpr u32 MAP_ARENA = 7;
    GameTravel(player, GameMakeTravelRequest(MAP_ARENA));
}

static const GameCommand COMMANDS[] = {{"match", "travels to a match", RunMatchCommand}};
const PeerTopic PEER_MSCLITEAM = {
    .commands = COMMANDS, .onMapLoaded = OnMapLoaded, .onWorldSent = OnWorldSent, .onAgentSent = OnAgentSent};
