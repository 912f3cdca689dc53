// Matches that can be watched: all that are under way, and one that is always there, in which two teams of four fight as
// long as somebody watches. Who comes to play meets as many opponents as his party has members.
#include "qv/state/msg/mscliobserve.h"
#include "qv/char/chcli.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include <algorithm>
#include <set>

namespace {

constexpr u32 ARENA = 7, TEAM_SIZE = 4;

constexpr struct {
    const char16_t * name;
    Profession profession;
} FIGHTERS[] = {
    {u"Hester Ince", PROFESSION_SHIELDSWORN}, {u"Piers Wold", PROFESSION_THORNWALKER},
    {u"Amice Reve", PROFESSION_LAMPBEARER},   {u"Bram Tolley", PROFESSION_STORMCALLER},
    {u"Sabin Crake", PROFESSION_DUSKHAND},    {u"Lettice Orme", PROFESSION_MIRRORWRIGHT},
    {u"Noll Farrier", PROFESSION_LAMPBEARER}, {u"Ede Thrush", PROFESSION_SHIELDSWORN},
};
struct Match {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    GameBot fighters[ArrayLength(FIGHTERS)];
    bool hasBegun = false;
};

struct Watcher {
    static constexpr Topic TOPIC = TOPIC_MSCLIOBSERVE;

    u32 agent = 0;        // whom he watches
    u32 chosen = 0;       // whom he came to see: he lies dead for a moment only
    bool follows = true;  // the fight, from one to the next
};

}  // namespace

// By its district, which is its key: no two matches have the same. Null: there is none, or it is over.
static GameInstance * FindMatch(u32 district) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        if (instance.place.map == ARENA && instance.place.district == district &&
            instance.states.Get<GameMatch>().isOn)
            return &instance;
    return nullptr;
}
static void TellMatch(GamePlayer & player, u32 district) {
    constexpr u32 MINUTE_MS = 60000, OF_PARTIES = 2;
    GameInstance * const match = FindMatch(district);
    const TeamPartyMsg first = GameDescribeTeam(match, GAME_TEAM_PLAYERS),
                       second = GameDescribeTeam(match, GAME_TEAM_MONSTERS);
    const i32 ms =
        match ? static_cast<i32>(GameGetWorld(*match).nowMs - match->states.Get<GameMatch>().startMs) : 0;
    ObserveGameMsg tell = {.key = district,
                           .map = ARENA,
                           .minutes = static_cast<u32>(std::max(ms, 0)) / MINUTE_MS,
                           .type = OF_PARTIES,
                           .teamCount = 2,
                           .colors = {2, {first.color, second.color}},
                           .hasTabard = {2, {first.hasTabard, second.hasTabard}},
                           .tabard1 = first.tabard,
                           .tabard2 = second.tabard};
    GameCopyText(tell.name1, TextEncode(TEXT_PLAIN, {{TEXT_STR1, first.name}}));
    GameCopyText(tell.name2, TextEncode(TEXT_PLAIN, {{TEXT_STR1, second.name}}));
    player.Send(tell);
}
static void OnList(GamePlayer & player, const ObserveListRequest &) {
    std::set<u32> districts = {GAME_WATCHED_DISTRICT};
    for (const GameInstance & instance : GetPeerGame()->Instances())
        if (FindMatch(instance.place.district) == &instance) districts.insert(instance.place.district);
    player.Send(ObserveListMsg{.count = static_cast<u32>(districts.size())});
    for (const u32 district : districts) TellMatch(player, district);
}

static void OnWatch(GamePlayer & player, const ObserveGameRequest & ask) {
    const GameInstance * const match = FindMatch(ask.key);
    const u32 error = player.refusal ? player.refusal : !match && ask.key != GAME_WATCHED_DISTRICT;
    player.Send(ObserveResultMsg{.error = error});
    if (error) return;
    player.character->saveData["watches"] = "1";  // he comes there as one who watches
    TravelRequest there = GameMakeTravelRequest(ARENA, ask.key);
    if (match)
        there.territory = static_cast<u32>(match->place.territory), there.language = match->place.language;
    GameTravel(player, there);
}

// opponents: as the second team, for players who are the first, each as good as who leads them; 0: both teams come.
static void Begin(GameInstance & instance, u32 opponents, u32 level) {
    Match & match = instance.states.Get<Match>();
    match.hasBegun = true;
    const auto comes = [=](u32 i) { return !opponents || i - TEAM_SIZE < opponents; };
    for (u32 come = 0; come < ArrayLength(FIGHTERS);
         ++come) {  // in turn: parties 1 and 2 are those of the teams
        const u32 i = come % 2 * TEAM_SIZE + come / 2;
        if (!comes(i)) continue;
        GameBot & fighter = match.fighters[i];
        fighter.character.saveData["experience"] = std::to_string(CharLevelGetExperience(level));
        fighter.player.team = i < TEAM_SIZE ? GAME_TEAM_PLAYERS : GAME_TEAM_MONSTERS;
        GameAddBot(instance, fighter, FIGHTERS[i].name,
                   CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, FIGHTERS[i].profession) |
                       CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, i % 2));
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i) {  // face to face, in two rows
        constexpr f32 APART = 120, BETWEEN = 500;
        if (!comes(i)) continue;
        GameAgent & agent = *GameFindPlayerAgent(match.fighters[i].player);
        const Coord2f & start = GameGetMap(instance.place.map).spawn;
        GameTeleport(instance, agent,
                     {start.x + APART * static_cast<f32>(i % TEAM_SIZE),
                      start.y + (i < TEAM_SIZE ? BETWEEN : 2 * BETWEEN), 0});
    }
    for (u32 i = 0; i < ArrayLength(FIGHTERS); ++i)
        if (i % TEAM_SIZE && comes(i))
            GamePartyMerge(*GameGetParty(match.fighters[i].player),
                           *GameGetParty(match.fighters[i - i % TEAM_SIZE].player));
}

// Who lies dead sees with the eyes of his party, or with his own.
static bool MayWatch(GamePlayer & player, u32 agent) {
    const GameAgent * const own = GameFindPlayerAgent(player);
    const GameParty * const party = GameGetParty(player);
    if (player.isObserver || !own || !own->IsDead() || !party) return player.isObserver;
    const auto isHim = [=](const auto & member) { return member.agent == agent; };
    return std::ranges::any_of(party->players, [=](const auto * one) { return one->agent == agent; }) ||
           std::ranges::any_of(party->henchmen, isHim) || std::ranges::any_of(party->heroes, isHim);
}

static void Watch(GamePlayer & player, const GameAgent * agent) {
    if (!agent || agent->type != GAME_AGENT_CHARACTER || !MayWatch(player, agent->id)) return;
    Watcher & watcher = player.states.Get<Watcher>();
    watcher.agent = agent->id;
    if (!GameFindAgent(*player.instance, watcher.chosen)) watcher.chosen = agent->id;
    GameSendFocus(player, agent->id);
}
static void Choose(GamePlayer & player, const GameAgent * agent) {
    player.states.Get<Watcher>().chosen = 0;
    Watch(player, agent);
}

// Whoever has lost sight of the fight sees the next one who stands, until the one whom he has chosen does so again. Where
// no players are he sees somebody else: without anybody to look at he would have no view at all.
void GameFollow(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    const Watcher & watcher = player.states.Get<Watcher>();
    const GameAgent *const seen = GameFindAgent(instance, watcher.agent), *const chosen = GameFindAgent(
                                                                              instance, watcher.chosen);
    if (watcher.follows && chosen && chosen != seen && !chosen->IsDead()) return Watch(player, chosen);
    if (seen && !(watcher.follows && seen->IsDead())) return;
    for (GamePlayer * fighter : instance.players)
        if (const GameAgent * const agent = GameFindPlayerAgent(*fighter); agent && !agent->IsDead())
            return Watch(player, agent);
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (!seen && agent.type == GAME_AGENT_CHARACTER) return Watch(player, &agent);
}

// One of the other team who stands; 0: nobody does.
static u32 FindFoe(GameInstance & instance, u32 team) {
    std::vector<u32> foes;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.type == GAME_AGENT_CHARACTER && agent.team != team && agent.team <= GAME_TEAM_MONSTERS &&
            !agent.IsDead())
            foes.push_back(id);
    return foes.empty() ? 0 : foes[GameRandomBelow(instance, static_cast<u32>(foes.size()))];
}

// Who has risen sees with his own eyes again, and whoever saw with those of somebody who has gone.
static void Wake(GamePlayer & player) {
    const GameAgent * const own = GameFindPlayerAgent(player);
    u32 & seen = player.states.Get<Watcher>().agent;
    if (player.isObserver || !own || !seen || (own->IsDead() && GameFindAgent(*player.instance, seen)))
        return;
    seen = 0;
    GameSendFocus(player, own->id);
}

static void OnTick(GameInstance & instance, u32) {
    const auto watches = [](const GamePlayer * one) { return one->isObserver && one->hasLoadedMap; };
    const auto follow = [&] {
        for (GamePlayer * player : instance.players)
            if (watches(player)) GameFollow(*player);
    };
    for (GamePlayer * player : instance.players) Wake(*player);
    follow();
    Match & match = instance.states.Get<Match>();
    const auto plays =
        std::ranges::find_if(instance.players, [](GamePlayer * one) { return GameIsPlayer(*one); });
    const bool isPlayed = plays != instance.players.end();
    if (ConstMissionGet(instance.place.map).type != MISSION_TYPE_MATCH ||
        (!isPlayed && !std::ranges::any_of(instance.players, watches)))
        return;
    if (!match.hasBegun) {
        if (isPlayed && !GameHaveAllCome(instance)) return;
        const GameParty * const party = isPlayed ? GameGetParty(**plays) : nullptr;
        const u32 opponents = party ? std::min(party->Size(), TEAM_SIZE) : 0;
        Begin(instance, opponents, party ? GameGetLevel(*party->players[0]) : CHAR_MAX_LEVEL);
        follow();  // who has nobody to look at has no windows yet that could show scores
        GameMatchBegin(instance, opponents);
    }
    constexpr u32 PAUSE_MS = 15000;  // whoever still watches then, sees the next one
    const GameMatch & played = instance.states.Get<GameMatch>();
    if (!played.enough && !played.isOn && GameGetWorld(instance).nowMs - played.endMs >= PAUSE_MS)
        GameMatchBegin(instance, 0);
    const bool isOver = played.endMs && !played.isOn;
    const auto hasFought = [](GameBot & fighter) {
        const GameAgent * const agent = GameFindPlayerAgent(fighter.player);
        return agent && agent->lastCombatMs;
    };
    const bool isWaiting = played.isOn && GameGetWorld(instance).nowMs < played.startMs &&
                           std::ranges::none_of(match.fighters, hasFought);  // else one of them needs help
    for (GameBot & fighter : match.fighters) {  // each has his opponent, and then the next one
        GameAgent * const own = GameFindPlayerAgent(fighter.player);
        if (own && isOver) own->order = {};
        if (!own || own->IsDead() || own->order.kind || isOver || isWaiting) continue;
        if (const u32 foe = FindFoe(instance, own->team)) own->order = {GameOrder::ATTACK, foe};
    }
}

static void OnFollow(GamePlayer & player, const ObserveFollowRequest & ask) {
    player.states.Get<Watcher>().follows = ask.follows;
}
static void OnWatchAgent(GamePlayer & player, const CharWatchAgent & ask) {
    Choose(player, GameFindAgent(*player.instance, ask.agent));
}
static void OnWatchPlayer(GamePlayer & player, const CharWatchPlayer & ask) {
    for (GamePlayer * other : player.instance->players)
        if (other->number == ask.player) return Choose(player, GameFindPlayerAgent(*other));
}

static const GameHandler HANDLERS[] = {GameHandles<OnList>(), GameHandles<OnWatch>(), GameHandles<OnFollow>(),
                                       GameHandles<OnWatchAgent>(), GameHandles<OnWatchPlayer>()};
const PeerTopic PEER_MSCLIOBSERVE = {.handlers = HANDLERS, .onTick = OnTick};
