// Matches that can be watched: six are listed, and all lead to one. There two teams of four fight as long as somebody
// watches. Who comes to play meets as many opponents as his party has members.
#include "qv/state/msg/mscliobserve.h"
#include "qv/char/chcli.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include <algorithm>

namespace {

constexpr u32 ARENA = 7, TEAM_SIZE = 4;

constexpr const char16_t * TEAM_NAMES[] = {u"The Quay Lanterns", u"Wardens of the Reed", u"Three Spoons",
                                           u"Ash and Ember"};
constexpr struct {
    u32 map, minutes, type, event, teamCount, first, second;  // the teams
} GAMES[] = {
    {ARENA, 3, 0, 2, 2, 0, 1}, {ARENA, 12, 0, 5, 2, 2, 3}, {ARENA, 7, 1, 0, 2, 1, 2},
    {ARENA, 1, 1, 0, 2, 3, 0}, {62, 25, 9, 0, 2, 0, 2},    {62, 40, 9, 0, 1, 3, 0},
};
constexpr struct {
    const char16_t * name;
    Profession profession;
} FIGHTERS[] = {
    {u"Hester Ince", PROFESSION_SHIELDSWORN}, {u"Piers Wold", PROFESSION_THORNWALKER},
    {u"Amice Reve", PROFESSION_LAMPBEARER},   {u"Bram Tolley", PROFESSION_STORMCALLER},
    {u"Sabin Crake", PROFESSION_SHIELDSWORN}, {u"Lettice Orme", PROFESSION_MIRRORWRIGHT},
    {u"Noll Farrier", PROFESSION_LAMPBEARER}, {u"Ede Thrush", PROFESSION_DUSKHAND},
};

struct Match {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    GameScripted fighters[ArrayLength(FIGHTERS)];
    bool hasBegun = false;
};

struct Watcher {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    u32 agent = 0;        // whom he watches
    bool follows = true;  // the fight, from one to the next
};

}  // namespace

static void OnList(GamePlayer & player, const ObserveAskList &) {
    const GuildTabard TABARDS[] = {{0x58, 0x1A, 0x8C, 1, 2, 5, 0}, {0x2A, 0x9C, 0x48, 3, 1, 11, 0}};
    player.Send(ObserveTellGames{.count = ArrayLength(GAMES)});
    for (u32 key = 1; const auto & row : GAMES) {
        ObserveTellGame tell = {.key = key++,
                                .map = row.map,
                                .minutes = row.minutes,
                                .type = row.type,
                                .event = row.event,
                                .teamCount = row.teamCount,
                                .colors = {2, {1, 2}},
                                .hasTabard = {2, {row.first < 2, row.second < 2}},
                                .tabard1 = TABARDS[row.first % 2],
                                .tabard2 = TABARDS[row.second % 2]};
        GamePut(tell.name1, TextEncode(TEXT_PLAIN, {{TEXT_STR1, TEAM_NAMES[row.first]}}));
        GamePut(tell.name2, TextEncode(TEXT_PLAIN, {{TEXT_STR1, TEAM_NAMES[row.second]}}));
        player.Send(tell);
    }
}

static void OnWatch(GamePlayer & player, const ObserveAskGame & ask) {
    const u32 error = player.refusal ? player.refusal : ask.key - 1 < ArrayLength(GAMES) ? 0 : 1;
    player.Send(ObserveTellAnswer{.error = error});
    if (error) return;
    player.character->blocks["watches"] = "1";  // he comes there as one who watches
    GameTravel(player, GameTravelTo(ARENA, GAME_WATCHED_DISTRICT));
}

// `opponents`: as many of the second team, for players who are the first; 0: both teams.
static void Begin(GameInstance & instance, u32 opponents, u32 level) {
    Match & match = instance.states.Get<Match>();
    match.hasBegun = true;
    const auto comes = [=](u32 i) { return !opponents || (i >= TEAM_SIZE && i < TEAM_SIZE + opponents); };
    for (u32 come = 0; come < ArrayLength(FIGHTERS);
         ++come) {  // in turn: parties 1 and 2 are those of the teams
        const u32 i = come % 2 * TEAM_SIZE + come / 2;
        if (!comes(i)) continue;
        GameScripted & fighter = match.fighters[i];
        fighter.character.blocks["experience"] = std::to_string(CharLevelGetExperience(level));
        fighter.player.team = i < TEAM_SIZE ? GAME_TEAM_PLAYERS : GAME_TEAM_BEASTS;
        GameArrive(instance, fighter, FIGHTERS[i].name,
                   CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, FIGHTERS[i].profession) |
                       CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, i % 2));
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i) {  // face to face, in two rows
        constexpr f32 APART = 120, BETWEEN = 500;
        if (!comes(i)) continue;
        GameAgent & agent = *GameAgentOf(match.fighters[i].player);
        const Coord2f & start = GameGetMap(instance.place.map).spawn;
        GameJump(instance, agent,
                 {start.x + APART * static_cast<f32>(i % TEAM_SIZE),
                  start.y + (i < TEAM_SIZE ? BETWEEN : 2 * BETWEEN), 0});
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i)
        if (i % TEAM_SIZE && comes(i))
            GamePartyJoin(*GamePartyOf(match.fighters[i].player),
                          *GamePartyOf(match.fighters[i - i % TEAM_SIZE].player));
}

// Who lies dead sees with the eyes of his party, or with his own.
static bool MayWatch(GamePlayer & player, u32 agent) {
    const GameAgent * const own = GameAgentOf(player);
    const GameParty * const party = GamePartyOf(player);
    if (player.isObserver || !own || !own->IsDead() || !party) return player.isObserver;
    const auto isHim = [=](const auto & member) { return member.agent == agent; };
    return std::ranges::any_of(party->players, [=](const auto * one) { return one->agent == agent; }) ||
           std::ranges::any_of(party->henchmen, isHim) || std::ranges::any_of(party->heroes, isHim);
}

static void Watch(GamePlayer & player, const GameAgent * agent) {
    if (!agent || agent->def != GAME_CHAR || !MayWatch(player, agent->id)) return;
    player.states.Get<Watcher>().agent = agent->id;
    GameTellFocus(player, agent->id);
}

// Whoever has lost sight of the fight sees the next one who stands.
static void Follow(GamePlayer & player, Match & match) {
    const Watcher & watcher = player.states.Get<Watcher>();
    const GameAgent * const seen = GameFindAgent(*player.instance, watcher.agent);
    if (seen && !(watcher.follows && seen->IsDead())) return;
    for (GameScripted & fighter : match.fighters)
        if (const GameAgent * const agent = GameAgentOf(fighter.player); agent && !agent->IsDead())
            return Watch(player, agent);
}

// One of the other team who stands; 0: nobody does.
static u32 FindFoe(GameInstance & instance, u32 team) {
    std::vector<u32> foes;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.def == GAME_CHAR && agent.team != team && agent.team <= GAME_TEAM_BEASTS && !agent.IsDead())
            foes.push_back(id);
    return foes.empty() ? 0 : foes[GameRandom(instance, static_cast<u32>(foes.size()))];
}

// Who has risen sees with his own eyes again, and whoever saw with those of somebody who has gone.
static void Wake(GamePlayer & player) {
    const GameAgent * const own = GameAgentOf(player);
    u32 & seen = player.states.Get<Watcher>().agent;
    if (player.isObserver || !own || !seen || (own->IsDead() && GameFindAgent(*player.instance, seen)))
        return;
    seen = 0;
    GameTellFocus(player, own->id);
}

static void OnTick(GameInstance & instance, u32) {
    for (GamePlayer * player : instance.players) Wake(*player);
    Match & match = instance.states.Get<Match>();
    const auto watches = [](const GamePlayer * one) { return one->isObserver && one->isInside; };
    const auto plays =
        std::ranges::find_if(instance.players, [](GamePlayer * one) { return GameIsPlayer(*one); });
    const bool isPlayed = plays != instance.players.end();
    if (ConstMissionGet(instance.place.map).type != MISSION_TYPE_MATCH ||
        (!isPlayed && !std::ranges::any_of(instance.players, watches)))
        return;
    if (!match.hasBegun) {
        if (isPlayed && !GameHaveAllCome(instance)) return;
        const GameParty * const party = isPlayed ? GamePartyOf(**plays) : nullptr;
        const u32 opponents = party ? std::clamp(party->Size(), 1u, TEAM_SIZE) : 0;
        Begin(instance, opponents, party ? GameLevelOf(*party->players[0]) : CHAR_LEVELS);
        GameMatchBegin(instance, opponents);
    }
    constexpr u32 PAUSE_MS = 15000;  // whoever still watches then, sees the next one
    const GameMatch & played = instance.states.Get<GameMatch>();
    if (!isPlayed && !played.isOn && GameGetWorld(instance).time - played.endMs >= PAUSE_MS)
        GameMatchBegin(instance, 0);
    const bool isWaiting = played.endMs && (!played.isOn || GameGetWorld(instance).time < played.startMs);
    for (GameScripted & fighter : match.fighters) {  // each has his opponent, and then the next one
        GameAgent * const own = GameAgentOf(fighter.player);
        if (!own || own->IsDead() || own->order.kind || isWaiting) continue;
        if (const u32 foe = FindFoe(instance, own->team)) own->order = {GameOrder::ATTACK, foe};
    }
    for (GamePlayer * player : instance.players)
        if (watches(player)) Follow(*player, match);
}

static void OnFollow(GamePlayer & player, const ObserveAskFollow & ask) {
    player.states.Get<Watcher>().follows = ask.follows;
}
static void OnWatchAgent(GamePlayer & player, const CharWatchAgent & ask) {
    Watch(player, GameFindAgent(*player.instance, ask.agent));
}
static void OnWatchPlayer(GamePlayer & player, const CharWatchPlayer & ask) {
    for (GamePlayer * other : player.instance->players)
        if (other->number == ask.player) return Watch(player, GameAgentOf(*other));
}

static const GameHandler HANDLERS[] = {GameHandles<OnList>(), GameHandles<OnWatch>(), GameHandles<OnFollow>(),
                                       GameHandles<OnWatchAgent>(), GameHandles<OnWatchPlayer>()};
const PeerTopic PEER_MSCLIOBSERVE = {.handlers = HANDLERS, .onTick = OnTick};
