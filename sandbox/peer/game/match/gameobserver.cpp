// Observer mode, and the bots that fight in matches. Players meet as many opponents as their party has members. In
// one match, two teams of bots fight as long as it has observers.
#include "qv/char/chcli.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/mscliobserve.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <set>

namespace {

constexpr u32 MAP_ARENA = 7, TEAM_SIZE = 4;

constexpr struct {
    const char16_t * name;
    Profession profession;
} FIGHTERS[] = {
    {u"Hester Ince", PROFESSION_SHIELDSWORN}, {u"Piers Wold", PROFESSION_THORNWALKER},
    {u"Amice Reve", PROFESSION_LAMPBEARER},   {u"Bram Tolley", PROFESSION_STORMCALLER},
    {u"Sabin Crake", PROFESSION_DUSKHAND},    {u"Lettice Orme", PROFESSION_MIRRORWRIGHT},
    {u"Noll Farrier", PROFESSION_LAMPBEARER}, {u"Ede Thrush", PROFESSION_SHIELDSWORN},
};
struct BotMatch {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    GameBot fighters[ArrayLength(FIGHTERS)];
    bool hasBegun = false;
};

struct Observer {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    u32 observedId = 0;
    u32 selectedId = 0;        // selected by the player; shown again after its resurrection
    bool followsFight = true;  // switches to another agent when the current one dies
};

}  // namespace

// Matches are identified by their district. Returns null if there is none, or if it has ended.
static GameInstance * FindMatch(u32 district) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        if (instance.key.map == MAP_ARENA && instance.key.district == district &&
            instance.states.Get<GameMatch>().isRunning)
            return &instance;
    return nullptr;
}
static void SendMatch(GamePlayer & player, u32 district) {
    constexpr u32 MINUTE_MS = 60000, TYPE_PARTIES = 2;
    GameInstance * const match = FindMatch(district);
    // In a match, the second party plays as GAME_TEAM_MONSTERS.
    const TeamPartyMsg firstTeam = GameMakeTeamMsg(match, GAME_TEAM_PLAYERS),
                       secondTeam = GameMakeTeamMsg(match, GAME_TEAM_MONSTERS);
    const i32 elapsedMs =
        match ? static_cast<i32>(GameGetWorld(*match).nowMs - match->states.Get<GameMatch>().startMs) : 0;
    ObserveGameMsg msg = {.key = district,
                          .map = MAP_ARENA,
                          .elapsedMinutes = static_cast<u32>(std::max(elapsedMs, 0)) / MINUTE_MS,
                          .type = TYPE_PARTIES,
                          .teamCount = 2,
                          .colors = {2, {firstTeam.teamColor, secondTeam.teamColor}},
                          .hasTabard = {2, {firstTeam.hasTabard, secondTeam.hasTabard}},
                          .tabard1 = firstTeam.tabard,
                          .tabard2 = secondTeam.tabard};
    GameCopyText(msg.name1, TextEncode(TEXT_PLAIN, {{TEXT_STR1, firstTeam.name}}));
    GameCopyText(msg.name2, TextEncode(TEXT_PLAIN, {{TEXT_STR1, secondTeam.name}}));
    player.Send(msg);
}
static void OnListRequest(GamePlayer & player, const ObserveListRequest &) {
    std::set<u32> districts = {GAME_DEMO_MATCH_DISTRICT};
    for (const GameInstance & instance : GetPeerGame()->Instances())
        if (FindMatch(instance.key.district) == &instance) districts.insert(instance.key.district);
    player.Send(ObserveListMsg{.count = static_cast<u32>(districts.size())});
    for (const u32 district : districts) SendMatch(player, district);
}

static void OnObserveMatch(GamePlayer & player, const ObserveGameRequest & request) {
    constexpr u32 SUCCESS = 0, MATCH_NOT_FOUND = 1;
    const GameInstance * const match = FindMatch(request.key);
    const u32 error = player.simulatedError                               ? player.simulatedError
                      : !match && request.key != GAME_DEMO_MATCH_DISTRICT ? MATCH_NOT_FOUND
                                                                          : SUCCESS;
    player.Send(ObserveResultMsg{.error = error});
    if (error) return;
    player.character->saveData[SAVE_KEY_IS_OBSERVER] = "1";  // observe after the arrival
    TravelRequest travelRequest = GameMakeTravelRequest(MAP_ARENA, request.key);
    if (match) {
        travelRequest.territory = static_cast<u32>(match->key.territory);
        travelRequest.language = match->key.language;
    }
    GameTravel(player, travelRequest);
}

// opponentCount: size of the second team, with the level of the players' leader. 0: adds both teams.
static void AddFighters(GameInstance & instance, u32 opponentCount, u32 level) {
    BotMatch & botMatch = instance.states.Get<BotMatch>();
    // With players against bots, only bots of the second team take part.
    const auto takesPart = [=](u32 i) { return !opponentCount || i - TEAM_SIZE < opponentCount; };
    // Alternately from both teams, so that their parties get the numbers 1 and 2.
    for (u32 order = 0; order < ArrayLength(FIGHTERS); ++order) {
        const u32 i = order % 2 * TEAM_SIZE + order / 2;
        if (!takesPart(i)) continue;
        GameBot & fighter = botMatch.fighters[i];
        fighter.character.saveData["experience"] = std::to_string(CharLevelGetExperience(level));
        fighter.player.team = i < TEAM_SIZE ? GAME_TEAM_PLAYERS : GAME_TEAM_MONSTERS;
        GameAddBot(instance, fighter, FIGHTERS[i].name,
                   CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, FIGHTERS[i].profession) |
                       CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, i % 2));
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i) {  // in two rows, facing each other
        constexpr f32 SPACING = 120;
        if (!takesPart(i)) continue;
        GameAgent & agent = *GameFindPlayerAgent(botMatch.fighters[i].player);
        const Coord2f & start = GameGetMap(instance.key.map).spawn;
        agent.spawnPoint = {start.x + SPACING * static_cast<f32>(i % TEAM_SIZE),
                            start.y + (i < TEAM_SIZE ? GAME_TEAM_DISTANCE / 2 : GAME_TEAM_DISTANCE)};
        GameTeleport(instance, agent, {agent.spawnPoint.x, agent.spawnPoint.y});
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i)
        if (i % TEAM_SIZE && takesPart(i))
            GamePartyMerge(*GameGetParty(botMatch.fighters[i].player),
                           *GameGetParty(botMatch.fighters[i - i % TEAM_SIZE].player));
}

// Dead players can only observe members of their own party.
static bool CanObserve(GamePlayer & player, u32 agentId) {
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const GameParty * const party = GameGetParty(player);
    if (player.isObserver || !playerAgent || !playerAgent->IsDead() || !party) return player.isObserver;
    return std::ranges::count(party->players, agentId, &GamePlayer::agentId) ||
           std::ranges::count(party->henchmen, agentId, &GameParty::Henchman::agentId) ||
           std::ranges::count(party->heroes, agentId, &PartyHero::agent);
}

static void ObserveAgent(GamePlayer & player, const GameAgent * agent) {
    if (!agent || agent->type != GAME_AGENT_CHARACTER || !CanObserve(player, agent->id)) return;
    Observer & observer = player.states.Get<Observer>();
    observer.observedId = agent->id;
    if (!GameFindAgent(*player.instance, observer.selectedId)) observer.selectedId = agent->id;
    GameSendFocus(player, agent->id);
}
static void SelectAgentToObserve(GamePlayer & player, const GameAgent * agent) {
    player.states.Get<Observer>().selectedId = 0;
    ObserveAgent(player, agent);
}

// Switches to the selected agent when it is alive, or to the next one that is. In instances without players, any
// agent will do, since the client needs one for its view.
void GameUpdateObserver(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    const Observer & observer = player.states.Get<Observer>();
    const GameAgent *const observedAgent = GameFindAgent(instance, observer.observedId),
                           *const selectedAgent = GameFindAgent(instance, observer.selectedId);
    if (observer.followsFight && selectedAgent && selectedAgent != observedAgent && !selectedAgent->IsDead())
        return ObserveAgent(player, selectedAgent);
    if (observedAgent && !(observer.followsFight && observedAgent->IsDead())) return;
    for (GamePlayer * fighter : instance.players)
        if (const GameAgent * const agent = GameFindPlayerAgent(*fighter); agent && !agent->IsDead())
            return ObserveAgent(player, agent);
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (!observedAgent && agent.type == GAME_AGENT_CHARACTER) return ObserveAgent(player, &agent);
}

// Returns a random living opponent, or 0.
static u32 ChooseRandomFoeId(GameInstance & instance, u32 team) {
    std::vector<u32> foeIds;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.type == GAME_AGENT_CHARACTER && agent.team != team && agent.team <= GAME_TEAM_MONSTERS &&
            !agent.IsDead())
            foeIds.push_back(id);
    return foeIds.empty() ? 0 : foeIds[GameRandomBelow(instance, static_cast<u32>(foeIds.size()))];
}

// Ends the observation when the player was resurrected, or when the observed agent has left.
static void RestoreOwnView(GamePlayer & player) {
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    u32 & observedId = player.states.Get<Observer>().observedId;
    if (player.isObserver || !playerAgent || !observedId ||
        (playerAgent->IsDead() && GameFindAgent(*player.instance, observedId)))
        return;
    observedId = 0;
    GameSendFocus(player, playerAgent->id);
}

static void OnTick(GameInstance & instance, u32) {
    const auto isObserving = [](const GamePlayer * candidate) {
        return candidate->isObserver && candidate->hasLoadedMap;
    };
    const auto updateObservers = [&] {
        for (GamePlayer * player : instance.players)
            if (isObserving(player)) GameUpdateObserver(*player);
    };
    for (GamePlayer * player : instance.players) RestoreOwnView(*player);
    updateObservers();
    BotMatch & botMatch = instance.states.Get<BotMatch>();
    const auto activePlayer = std::ranges::find_if(
        instance.players, [](GamePlayer * candidate) { return GameIsActivePlayer(*candidate); });
    const bool hasPlayers = activePlayer != instance.players.end();
    if (ConstMissionGet(instance.key.map).type != MISSION_TYPE_MATCH ||
        (!hasPlayers && !std::ranges::any_of(instance.players, isObserving)))
        return;
    if (!botMatch.hasBegun) {
        if (hasPlayers && !GameIsPartyReadyToStart(instance)) return;
        u32 teamSize = 0;
        for (const GamePlayer * player : instance.players)
            if (GameIsActivePlayer(*player))
                teamSize = std::max(teamSize, std::min(GameGetParty(*player)->Size(), TEAM_SIZE));
        if (!GameHasTwoTeams(instance) && !GameFindTravellingGroup(instance))
            AddFighters(instance, teamSize,
                        hasPlayers ? GameGetLevel(*GameGetParty(**activePlayer)->players[0])
                                   : CHAR_MAX_LEVEL);
        botMatch.hasBegun = true;
        updateObservers();  // clients need an agent to observe before they can show scores
        GameBeginMatch(instance, teamSize);
    }
    constexpr u32 DEMO_PAUSE_MS = 15000;  // then the next match of bots begins
    const GameMatch & match = instance.states.Get<GameMatch>();
    if (!match.winScore && !match.isRunning && GameGetWorld(instance).nowMs - match.endMs >= DEMO_PAUSE_MS)
        GameBeginMatch(instance, 0);
    if (GameHasMatchEnded(instance)) return;
    const auto hasFought = [](GameBot & fighter) {
        const GameAgent * const agent = GameFindPlayerAgent(fighter.player);
        return agent && agent->lastCombatMs;
    };
    // Help allies who were attacked.
    const bool isWaiting = match.isRunning && GameGetWorld(instance).nowMs < match.startMs &&
                           std::ranges::none_of(botMatch.fighters, hasFought);
    for (GameBot & fighter : botMatch.fighters) {
        GameAgent * const fighterAgent = GameFindPlayerAgent(fighter.player);
        if (!fighterAgent || fighterAgent->IsDead() || fighterAgent->order.kind || isWaiting) continue;
        if (const u32 foeId = ChooseRandomFoeId(instance, fighterAgent->team))
            fighterAgent->order = {GameOrder::ATTACK, foeId};
    }
}

static void OnFollow(GamePlayer & player, const ObserveFollowRequest & request) {
    player.states.Get<Observer>().followsFight = request.follows;
}
static void OnObserveAgent(GamePlayer & player, const CharWatchAgent & request) {
    SelectAgentToObserve(player, GameFindAgent(*player.instance, request.agent));
}
static void OnObservePlayer(GamePlayer & player, const CharWatchPlayer & request) {
    for (GamePlayer * other : player.instance->players)
        if (other->id == request.player) return SelectAgentToObserve(player, GameFindPlayerAgent(*other));
}

static const GameHandler HANDLERS[] = {GameHandles<OnListRequest>(), GameHandles<OnObserveMatch>(),
                                       GameHandles<OnFollow>(), GameHandles<OnObserveAgent>(),
                                       GameHandles<OnObservePlayer>()};
const PeerTopic PEER_MSCLIOBSERVE = {.handlers = HANDLERS, .onTick = OnTick};
