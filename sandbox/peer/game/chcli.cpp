// Who is there: players come and go, and are given their orders.
#include "qv/char/chcli.h"
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avkeys.h"
#include "qv/char/chclibuff.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gameskills.h"
#include <cstdio>

// --- entering and leaving

CharPlayerMsg GameDescribe(const GamePlayer & player) {
    const u32 appearance = player.character->appearance;
    CharPlayerMsg tell = {.player = player.number,
                          .appearance = appearance,
                          .profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, appearance),
                          .secondary = GameGetProfessions(player).secondary,
                          .level = GameGetLevel(player),
                          .isPvp = player.character->saveData.contains("matches")};
    GameCopyText(tell.name, player.character->name.c_str());
    return tell;
}

static void OnView(GamePlayer & player) {
    player.Send(AgentClockSetMsg{.time = GameGetWorld(*player.instance).nowMs});
    const std::string & prefs = player.character->saveData["prefs"];
    CharPrefsMsg tell = {};
    tell.record.count = static_cast<u32>(prefs.size());
    std::copy(prefs.begin(), prefs.end(), tell.record.items);
    player.Send(tell);
    GameSendClasses(player);
}

struct LastPlace {  // of who was cut off
    u32 map = 0;
    Coord2f point = {};
    u32 morale = MORALE_NEUTRAL;  // older servers kept neither this
    u32 plane = 0;                // nor this
    Coord2f facing = {};          // nor this
};

// A newer map may have none where he was, and no way leads on from there. Plains have none anywhere.
static bool IsFloorGone(GameInstance & instance, const LastPlace & last, const Coord2f & start) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return MapIsInPathArea({start.x, start.y}) &&
           !MapIsInPathArea(GameSnapToFloor({last.point.x, last.point.y, last.plane}));
}
static LastPlace FindStart(GamePlayer & player) {
    GameInstance & here = *player.instance;
    const u32 map = here.place.map;
    const auto last = player.character->saveData.find("point");
    LastPlace place = {};
    if (last != player.character->saveData.end())
        std::memcpy(&place, last->second.data(), std::min(last->second.size(), sizeof(place)));
    const bool isBack =  // also from a match that he has only watched: else his last place is there
        map == place.map && (map == player.previousMap || GameIsPartyInstance(player.previousMap));
    const Coord2f start = GameGetSpawn(map, player.gate).point;
    if (isBack && !IsFloorGone(here, place, start)) {
        GameAgent self;
        self.player = &player;
        const MapPos room = GameFindFreePosition(here, {place.point.x, place.point.y, place.plane}, self);
        place.point = {room.x, room.y};
        return place;
    }
    const MapPos room = GameFindFreePosition(here, {start.x, start.y});
    return {map, {room.x, room.y}, isBack ? place.morale : MORALE_NEUTRAL};
}

// The others know him before his map stands: he may be of their party. Of who only watches nobody hears.
static void OnEnter(GamePlayer & player) {
    if (!player.isObserver) player.instance->Broadcast(GameDescribe(player));
}
static void OnAgents(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    for (const GamePlayer * other : instance.players)
        if (!other->isObserver || other == &player) player.Send(GameDescribe(*other));
    if (!player.isObserver) {
        const LastPlace start = FindStart(player);
        GameAgent own;
        own.ownerData = CHAR_OWNER_PLAYER + player.number;
        own.team = player.team;
        own.player = &player;
        own.level = GameGetLevel(player);
        own.initialPosition = own.spawnPoint = start.point;
        own.arrivedMs = own.lastOrderMs = GameGetWorld(instance).nowMs;
        GameAgent & added = GameAddAgent(instance, own);
        player.agent = added.id;
        if (start.plane)  // on a bridge, not below it
            GameTeleport(instance, added, {start.point.x, start.point.y, start.plane});
        const f32 turn = GameGetSpawn(instance.place.map, player.gate).facing;
        const Coord2f way =
            start.facing == Coord2f{} ? Coord2f{std::cos(turn), std::sin(turn)} : start.facing;
        GameTurnToward(instance, added,
                       {own.initialPosition.x + 100 * way.x, own.initialPosition.y + 100 * way.y});
        GameArm(instance, added, GameGetOutfit(player));
        if (start.morale != MORALE_NEUTRAL) GameSetMorale(instance, added.id, start.morale);
    }
    player.hasLoadedMap = true;
    // Where there is no room elsewhere he arrives in a gate, and does not want to go again.
    player.isRefused = true;
    if (player.agent) GameSendAgent(player, *GameFindPlayerAgent(player));
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (id != player.agent) GameSendAgent(player, agent);
}

void GameSendFocus(GamePlayer & player, u32 agent) {
    constexpr u32 IS_CONTROLLED = 1;
    player.Send(AgentServerEventMsg{.agent = agent, .param = IS_CONTROLLED});
}

static void OnWindows(GamePlayer & player) {
    player.agent ? GameSendFocus(player, player.agent) : GameFollow(player);
}

static void OnSave(GamePlayer & player) {
    if (player.hasLoadedMap) player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";
    const GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent) return;
    const MapPos at = GameGetMapPos(*player.instance, *agent);
    AgentAddMsg now;
    const PropContextScope scope(GameGetWorld(*player.instance).context);
    AgentGetState(agent->id, &now);
    const u32 map = player.instance->place.map;
    const u32 morale = GameGetMorale(*player.instance, agent->id);
    LastPlace place = {map, {at.x, at.y}, morale, at.plane, now.direction};
    // Whoever gets up outside does so where the map begins: around his body stand those who have felled him.
    if (agent->IsDead() && ConstMissionGet(map).type == MISSION_TYPE_EXPLORABLE)
        place = {map, GameGetSpawn(map, 0).point, morale};
    player.character->saveData["point"].assign(reinterpret_cast<const char *>(&place), sizeof(place));
}
static void OnLeave(GamePlayer & player) {
    player.hasLoadedMap = false;
    GameRemoveAgent(*player.instance, player.agent);
    if (!player.isObserver) player.instance->Broadcast(CharPlayerRemovedMsg{.player = player.number});
}

// --- time

// All of a party go together, whoever of them is the first.
static void TryPortals(GameInstance & instance) {
    for (GamePlayer * player : instance.players) {
        const GameAgent * agent = GameFindPlayerAgent(*player);
        if (!agent || !player->peer || player->isTravelling) continue;
        const Coord2f at = GameGetPosition(instance, *agent);
        bool isInGate = false;
        for (const GamePortal & portal : GameGetMap(instance.place.map).portals) {
            const f32 dx = at.x - portal.point.x, dy = at.y - portal.point.y;
            if (dx * dx + dy * dy > portal.radius * portal.radius) continue;
            isInGate = true;
            if (player->isRefused) continue;  // he may try again when he has stepped out
            const TravelRequest target = GameMakeTravelRequest(portal.map);
            player->isTravelling = true;
            GameParty * const party = GameGetParty(*player);
            const u32 gate = instance.place.map;
            party ? GamePartyTravel(*party, target, gate) : GameTravel(*player, target, gate);
        }
        player->isRefused &= isInGate;
    }
}

// Now and then clients compare where somebody is with where he should be.
static void CheckOne(GameInstance & instance) {
    constexpr u32 TICKS = 20;
    const GameWorld & world = GameGetWorld(instance);
    if (world.agents.empty() || GameRandomBelow(instance, TICKS)) return;
    const auto agent =
        std::next(world.agents.begin(), GameRandomBelow(instance, static_cast<u32>(world.agents.size())));
    u32 sum;
    {
        const PropContextScope scope(world.context);
        sum = AgentGetServerChecksum(agent->first);
    }
    instance.Broadcast(AgentPositionCheckMsg{.agent = agent->first, .checksum = sum});
}

static void OnTick(GameInstance & instance, u32 ms) {
    GameWorld & world = GameGetWorld(instance);
    if (world.stalledMs) {
        world.stalledMs -= std::min(world.stalledMs, ms);
        return;
    }
    world.nowMs += ms;
    GameApplyAndBroadcast(instance, AgentClockAdvanceMsg{.time = ms});
    CheckOne(instance);
    while (!world.timers.empty() && world.timers.begin()->first <= world.nowMs) {
        const auto proc = world.timers.extract(world.timers.begin()).mapped();
        proc();
    }
    GameWalkTick(instance);
    GameOrderTick(instance);
    GameHealthTick(instance, ms);
    GameCompanionTick(instance);
    TryPortals(instance);
}

// --- orders

static void Order(GamePlayer & player, GameOrder::Kind kind, u32 target) {
    GameAgent * agent = GameFindPlayerAgent(player);
    GameAgent * other = player.instance ? GameFindAgent(*player.instance, target) : nullptr;
    if (!agent || !other || agent == other || agent->IsDead()) return;
    if (kind == GameOrder::ATTACK && other->isReturningToSpawn)
        return GameSendRefusal(player, REFUSED_TARGET_RETURNING);
    if (kind == GameOrder::ATTACK && !GameIsFoe(*agent, *other)) return;
    agent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    // He strikes, or follows, as soon as he has used the skill that he is on his way with.
    const bool staysWithHim = kind == GameOrder::ATTACK || kind == GameOrder::FOLLOW;
    if (staysWithHim && agent->order.kind == GameOrder::SKILL && agent->order.targetId == target)
        agent->order.next = {kind, target};
    else
        agent->order = {kind, target};
}

static void OnAttack(GamePlayer & player, const CharAttack & ask) {
    Order(player, GameOrder::ATTACK, ask.agent);
    const GameAgent *const own = GameFindPlayerAgent(player), *const foe =
                                                                  GameFindAgent(*player.instance, ask.agent);
    if (ask.isCalled && own && foe && GameIsFoe(*own, *foe)) GamePartyCall(player, ask.agent);
}
static void OnFollow(GamePlayer & player, const CharFollow & ask) {
    Order(player, GameOrder::FOLLOW, ask.agent);
    // With empty hands he goes to his foe, and stands there.
    const GameAgent *const own = GameFindPlayerAgent(player), *const other =
                                                                  GameFindAgent(*player.instance, ask.agent);
    if (own && other && !own->IsDead() && !other->IsDead() && GameIsFoe(*own, *other) &&
        !GameGetInventory(player).Worn(EQUIP_MAIN_HAND))
        GameSendRefusal(player, REFUSED_NO_WEAPON);
}
template <class Ask, GameOrder::Kind KIND>
static void OnGo(GamePlayer & player,
                 const Ask & ask) {  // to somebody or something, perhaps with his friends
    Order(player, KIND, ask.agent);
    if (ask.isCalled) GamePartyShowOnCompass(player, ask.agent);
}

static void OnCancel(GamePlayer & player, const CharCancelAction &) {
    GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent) return;
    agent->order = {};
    GameHalt(*player.instance, *agent);
    GameStopCast(*player.instance, *agent);
    GameSendUpdate(*player.instance, CHAR_UPDATE_ACTION_STOP, agent->id);
}

static void OnDropBundle(GamePlayer & player, const CharDropBundle &) {
    if (player.agent) player.instance->Broadcast(CharBundleMsg{.agent = player.agent});
}

static void OnPrefs(GamePlayer & player, const CharSavePrefs & message) {
    player.character->saveData["prefs"].assign(message.record.begin(), message.record.end());
}

// --- commands: what no rule causes

// Of the nearest beast, or of himself when there is none.
static GameAgent & Nearest(GamePlayer & player) {
    GameAgent *own = GameFindPlayerAgent(player), *best = own;
    f32 least = INFINITY;
    const auto at = GameGetPosition(*player.instance, *own);
    for (auto & [id, agent] : GameGetWorld(*player.instance).agents) {
        const Coord2f there = GameGetPosition(*player.instance, agent);
        const f32 way = std::hypot(there.x - at.x, there.y - at.y);
        if (agent.type == GAME_AGENT_CHARACTER && agent.team != own->team && !agent.IsDead() && way < least)
            best = &agent, least = way;
    }
    return *best;
}

template <u32 KIND>
static void DoUpdate(GamePlayer & player, const std::string & arguments) {
    if (!player.agent) return;
    GameSendUpdate(*player.instance, KIND, player.agent, Nearest(player).id,
                   static_cast<u32>(std::atoi(arguments.c_str())));
}

// Whoever stands beside him sees it. Who lies, fights or walks has other things to do.
static GameAgent * BeginGesture(GamePlayer & player) {
    GameAgent * const own = GameFindPlayerAgent(player);
    const bool isFree = own && !own->IsDead() && (!own->order.kind || own->order.kind == GameOrder::FOLLOW) &&
                        !GameIsWalking(*player.instance, *own);
    if (!isFree) return GameSendSystemText(player, "You must stand still to do this."), nullptr;
    own->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    return own;
}
template <u32 SEQUENCE>
static void DoGreet(GamePlayer & player, const std::string &) {
    if (const GameAgent * const own = BeginGesture(player))
        GameSendUpdate(*player.instance, CHAR_UPDATE_EMOTE, own->id, 0, SEQUENCE);
}

static void TellDance(GamePlayer & seer, const GameAgent & agent) {
    if (agent.IsDancing())
        seer.Send(
            CharUpdateMsg{.kind = CHAR_UPDATE_EMOTE_LOOPED, .agent = agent.id, .value = AV_SEQ_EMOTE_DANCE});
}
static void DoDance(GamePlayer & player, const std::string &) {
    GameAgent * const own = BeginGesture(player);
    if (!own) return;
    own->danceStartMs = own->lastOrderMs;
    own->order = {};  // he stays here
    GameSendProperty(player, TellDance);
}

static void DoTransform(GamePlayer & player, const std::string & arguments) {
    const u32 kind = static_cast<u32>(std::atoi(arguments.c_str()));
    if (!player.agent || kind >= CLASSES) return;
    GameSendUpdate(*player.instance, kind ? CHAR_UPDATE_TRANSFORM : CHAR_UPDATE_TRANSFORM_END, player.agent,
                   0, kind ? CHAR_OWNER_CLASS + kind : 0);
}

// He is dressed as one of that profession, in its first clothes.
static void DoDisguise(GamePlayer & player, const std::string & profession) {
    constexpr u32 PEWTER = 9, ARMOUR[CharDisguiseMsg::PIECES] = {6, 7, 8, 9, 10};
    const u32 kind = static_cast<u32>(std::atoi(profession.c_str()));
    if (!player.agent || kind >= CHAR_PROFESSIONS) return;
    CharDisguiseMsg tell = {.agent = player.agent,
                            .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, kind)};
    for (const u32 piece : ARMOUR) {
        tell.items.items[tell.items.count++] = piece;
        tell.dyes.items[tell.dyes.count++] = PEWTER;
    }
    player.instance->Broadcast(tell);
}

// He cannot have more of his health than that; it comes back slowly.
static void DoWound(GamePlayer & player, const std::string & percent) {
    constexpr f32 RATE = 0.02f;  // a second
    const f32 part = 0.01f * static_cast<f32>(std::clamp(std::atoi(percent.c_str()), 1, 100));
    if (player.agent)
        player.instance->Broadcast(
            CharStatMsg{.agent = player.agent, .stat = AV_STAT_HEALTH, .value = part, .rate = RATE});
}
static void DoStatus(GamePlayer & player, const std::string & status) {
    if (GameAgent * own = GameFindPlayerAgent(player))
        GameSetStatus(*player.instance, *own,
                      static_cast<u32>(std::atoi(status.c_str())) & ~u32{CHAR_STATUS_DEAD});
}
static void DoMapEffect(GamePlayer & player, const std::string & effect) {
    constexpr f32 BESIDE = 120;
    if (!player.agent) return;
    const Coord2f at = GameGetPosition(*player.instance, *GameFindPlayerAgent(player));
    player.instance->Broadcast(CharMapEffectMsg{.effect = static_cast<u32>(std::atoi(effect.c_str())),
                                                .position = {at.x, at.y + BESIDE}});
}
static void DoAnyUpdate(GamePlayer & player, const std::string & arguments) {
    u32 kind = 0, value = 0;
    if (player.agent && std::sscanf(arguments.c_str(), "%u %u", &kind, &value))
        GameSendUpdate(*player.instance, kind, player.agent, Nearest(player).id, value);
}
static void DoAnyUpdateFloat(GamePlayer & player, const std::string & arguments) {
    u32 kind = 0;
    f32 value = 0;
    if (player.agent && std::sscanf(arguments.c_str(), "%u %f", &kind, &value))
        GameSendUpdateFloat(*player.instance, kind, player.agent, Nearest(player).id, value);
}

static void DoDamage(GamePlayer & player, const std::string & percent) {
    const f32 part = percent.empty() ? 0.1f : 0.01f * static_cast<f32>(std::atoi(percent.c_str()));
    if (GameAgent * own = GameFindPlayerAgent(player))
        GameDamageOrHeal(*player.instance, *own, part, Nearest(player).id);
}
static void DoDeath(GamePlayer & player, const std::string & whose) {
    if (GameAgent * own = GameFindPlayerAgent(player))
        GameKill(*player.instance, whose == "other" ? Nearest(player) : *own);
}
static void DoKnockDown(GamePlayer & player, const std::string &) {
    if (GameAgent * own = GameFindPlayerAgent(player)) GameKnockDown(*player.instance, *own);
}
static void DoCrowd(GamePlayer & player, const std::string & count) {
    constexpr int MOST = 500;
    if (!GameIsCrowded(player))
        GameAddCrowd(*player.instance, static_cast<u32>(std::clamp(std::atoi(count.c_str()), 1, MOST)));
}
static void DoStall(GamePlayer & player, const std::string & ms) {
    constexpr int USUAL = 4000, MOST = 20000;
    GameGetWorld(*player.instance).stalledMs =
        static_cast<u32>(std::clamp(ms.empty() ? USUAL : std::atoi(ms.c_str()), 1, MOST));
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAttack>(),
    GameHandles<OnFollow>(),
    GameHandles<OnGo<CharTalk, GameOrder::TALK>>(),
    GameHandles<OnGo<CharPickUp, GameOrder::PICK_UP>>(),
    GameHandles<OnGo<CharUseGadget, GameOrder::USE>>(),
    GameHandles<OnCancel>(),
    GameHandles<OnPrefs>(),
    GameHandles<OnDropBundle>(),
};
static const GameCommand COMMANDS[] = {
    {"wave", "waves your hand", DoGreet<AV_SEQ_EMOTE_WAVE>},
    {"bow", "bows", DoGreet<AV_SEQ_EMOTE_BOW>},
    {"cheer", "cheers", DoGreet<AV_SEQ_EMOTE_CHEER>},
    {"dance", "dances until you move", DoDance},
    {"damage", "PERCENT: damages you", DoDamage},
    {"death", "kills you; /death other: kills the nearest monster", DoDeath},
    {"cast", "SKILL: starts casting this skill", DoUpdate<CHAR_UPDATE_SKILL_BEGIN>},
    {"interrupt", "interrupts your skill", DoUpdate<CHAR_UPDATE_ATTACK_SKILL_STOP>},
    {"knockdown", "knocks you down", DoKnockDown},
    {"aura", "AURA: shows this aura", DoUpdate<CHAR_UPDATE_AURA>},
    {"auraend", "AURA: removes this aura", DoUpdate<CHAR_UPDATE_AURA_END>},
    {"effect", "EFFECT: plays this effect between you and the nearest monster",
     DoUpdate<CHAR_UPDATE_BEAM_EFFECT>},
    {"emote", "ANIMATION: plays this animation", DoUpdate<CHAR_UPDATE_EMOTE>},
    {"transform", "CLASS: changes your appearance, 1 to 9; 0: restores your own", DoTransform},
    {"disguise", "PROFESSION: dresses you as this profession, 1 to 10; 0: as yourself", DoDisguise},
    {"wound", "PERCENT: limits your health for a while", DoWound},
    {"status", "BITS: sets your conditions; 1 poison, 32 deep wound, 64 bleeding", DoStatus},
    {"mapeffect", "EFFECT: plays this effect on the ground in front of you", DoMapEffect},
    {"update", "KIND VALUE: sends any update of your character", DoAnyUpdate},
    {"updatepart", "KIND PART: sends any update of your character, with a fraction", DoAnyUpdateFloat},
    {"level", "LEVEL: only shows this level; /experience raises your real one",
     DoUpdate<CHAR_UPDATE_LEVEL_UP>},
    {"crowd", "COUNT: adds townspeople who walk around", DoCrowd},
    {"stall", "MILLISECONDS: stops the server's clock", DoStall},
};
const PeerTopic PEER_CHCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstance = GamePopulate,
                              .onEnter = OnEnter,
                              .onView = OnView,
                              .onAgents = OnAgents,
                              .onWindows = OnWindows,
                              .onAgent = TellDance,
                              .onSave = OnSave,
                              .onLeave = OnLeave,
                              .onTick = OnTick};
