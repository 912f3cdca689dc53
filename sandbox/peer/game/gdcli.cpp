// Chests that open, gates, and levers that move a town's gate or fire a catapult; commands for what changes in the map
// itself.
#include "qv/gadget/gdcli.h"
#include "engine/model/model.h"
#include "qv/agentview/avthing.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/sounds/files.h"
#include "sandbox/content/things/files.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gameskills.h"
#include <cmath>
#include <cstdio>
#include <set>

enum GadgetKind : u32 {
    GADGET_KIND_CHEST = 1,
    GADGET_KIND_GATE,
    GADGET_KIND_LEVER,
    GADGET_KIND_CATAPULT,
    GADGET_KINDS,
};
constexpr u32 GADGET_SELECTABLE = 0x2, GADGET_TAKES_THINGS = 0x4;

static constexpr struct {
    const char16_t * name;
    u32 model, flags;
} KINDS[GADGET_KINDS] = {
    {},
    {u"Driftwood Chest", GADGET_CHEST, GADGET_SELECTABLE},
    {u"Old Gate", GADGET_GATE, GADGET_SELECTABLE},
    {u"Lever", GADGET_LEVER, GADGET_SELECTABLE},
    {u"Old Catapult", GADGET_CATAPULT, GADGET_SELECTABLE | GADGET_TAKES_THINGS},
};

// --- the gate in a town's wall

struct TownGate {
    bool isShut = false;
    u32 movedMs = 0;  // by its lever, last; 0: never
    u32 lever = 0;
    u32 puller = 0;  // his agent
};
struct Gadgets {  // of an instance
    static constexpr Topic TOPIC = TOPIC_GDCLI;
    TownGate gate;
    bool isDark = false;
    std::set<u32> open;  // they close by themselves
};
static TownGate & GateOf(GameInstance & instance) { return instance.states.Get<Gadgets>().gate; }
struct Puller {  // who goes to the lever
    static constexpr Topic TOPIC = TOPIC_GDCLI;
    bool wantsItShut = false;
};

// How it looks, and whether one walks and shoots through it. playFlags: MODEL_PLAY_...
static std::array<MapPropMsg, 3> GateActs(bool isShut, u32 playFlags) {
    enum : u32 {
        SIGHT_CLOSED = 1,
        SIGHT_OPEN,
    };
    constexpr u32 GATEWAY = 0;  // the layer
    const u32 sequence = isShut ? AV_SEQ_GADGET_IDLE : AV_SEQ_GADGET_ACTIVATE;
    const auto act = [](MapPropAction what, u32 value, u32 more) {
        return MapPropMsg{.prop = TOWN_GATE, .action = what, .value = value, .extra = more};
    };
    return {act(MAP_PROP_ANIMATION, sequence, playFlags | MODEL_PLAY_ONCE),
            act(MAP_PROP_PLANE, GATEWAY, !isShut),
            act(MAP_PROP_LINE_OF_SIGHT, isShut ? SIGHT_CLOSED : SIGHT_OPEN, 0)};
}

static void SetGate(GameInstance & instance, bool isShut) {
    GateOf(instance).isShut = isShut;
    for (const MapPropMsg & act : GateActs(isShut, 0)) instance.Broadcast(act);
    const PropContextScope scope(GameGetWorld(instance).context);
    GameSetFloor({0, TOWN_WALL_Y}, !isShut);
}
bool GameIsGateShut(GameInstance & instance) { return GateOf(instance).isShut; }
static bool HasGate(const GameInstance & instance) {
    const u32 ground = GameGetMap(instance.place.map).file;
    return ground == MAP_TOWN || ground == MAP_MOLE;
}

// ---

// Many places share a ground: where it is neither a town nor the wild, the light tells at once that one has travelled.
static bool IsDark(u32 map) {
    const u32 ground = GameGetMap(map).file;
    const bool isShared = ground == MAP_TOWN || ground == MAP_WILDS;
    return !GameIsExplorable(map) && (isShared ? !GameIsTown(map) : !GameIsOutpost(map));
}

static void OnView(GamePlayer & player) {
    if (player.instance->states.Get<Gadgets>().isDark)
        for (const u32 day : MAP_DAYTIME_WEATHERS)
            player.Send(MapWeatherMsg{.fromTag = day, .toTag = MAP_WEATHER_DUSK, .seconds = 0});
    if (GateOf(*player.instance).isShut)
        for (const MapPropMsg & act : GateActs(true, MODEL_PLAY_AT_END)) player.Send(act);
    for (u32 kind = 1; kind < GADGET_KINDS; ++kind) {
        GadgetKindMsg tell = {
            .gadget = kind, .model = KINDS[kind].model, .flags = KINDS[kind].flags, .percent = 100};
        GameCopyText(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, KINDS[kind].name}}));
        player.Send(tell);
    }
}

static void Act(GameInstance & instance, u32 agent, GadgetAction act, u32 value = 0) {
    instance.Broadcast(GadgetActionMsg{.agent = agent, .action = act, .value = value});
}

// Nobody walks on through the wood, or stands in it: no way would lead out.
static void KeepApart(GameInstance & instance) {
    constexpr f32 HALF_WIDTH = 50, DEPTH = 40;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        const Coord2f at = GameGetPosition(instance, agent);
        const f32 beyond = at.y - TOWN_WALL_Y;
        if (agent.team == GAME_TEAM_MONSTERS && beyond > 0) GameHalt(instance, agent);
        if (agent.type == GAME_AGENT_CHARACTER && std::fabs(at.x) < HALF_WIDTH && std::fabs(beyond) < DEPTH)
            GameTeleport(instance, agent, {at.x, TOWN_WALL_Y + std::copysign(DEPTH, beyond)});
    }
}

void GameMoveGate(GameInstance & instance, bool isShut) {
    TownGate & gate = GateOf(instance);
    gate.movedMs = GameGetWorld(instance).nowMs;
    Act(instance, gate.lever, isShut ? GADGET_ACTIVATE : GADGET_IDLE,
        isShut ? AV_GADGET_ANIMATE_ACTIVATION : AV_GADGET_ANIMATE_RETURN);
    SetGate(instance, isShut);
    if (isShut) KeepApart(instance);
}

// He wants the gate to be other than he sees it, when he sets out for its lever; but nobody shuts it behind himself. Of what
// somebody else has only just done he has not seen anything.
static void OnUse(GamePlayer & player, const CharUseGadget &) {
    constexpr u32 NEWS_MS = 1000;
    const GameAgent * const own = GameFindPlayerAgent(player);
    const bool isInside = own && GameGetPosition(*player.instance, *own).y < TOWN_WALL_Y;
    const TownGate & gate = GateOf(*player.instance);
    const bool isNews = gate.movedMs && gate.puller != player.agent &&
                        GameGetWorld(*player.instance).nowMs - gate.movedMs < NEWS_MS;
    player.states.Get<Puller>().wantsItShut = isInside && gate.isShut == isNews;
}

// It opens, and closes by itself.
static void Open(GameInstance & instance, u32 agent, u32 ms = 8000) {
    if (!instance.states.Get<Gadgets>().open.insert(agent).second) return;
    Act(instance, agent, GADGET_ACTIVATE, AV_GADGET_ANIMATE_ACTIVATION);
    GameRunAfter(instance, ms, [=, where = &instance] {
        where->states.Get<Gadgets>().open.erase(agent);
        Act(*where, agent, GADGET_IDLE, AV_GADGET_ANIMATE_RETURN);
    });
}

static bool MayFire(GamePlayer & player,
                    const GameAgent & catapult) {  // the next stone lies in it; or he is told
    const bool isWound = static_cast<i32>(GameGetWorld(*player.instance).nowMs - catapult.nextAttackMs) >= 0;
    if (!isWound) GameSendRefusal(player, REFUSED_BEING_WOUND);
    return isWound;
}

// What lies in it flies to the nearest beast in reach, or before the catapult. Fire hurts more than a stone; that costs
// nothing, so it only helps against those that attack somebody. False: it hits nobody.
static bool Fire(GameInstance & instance, GameAgent & catapult, u32 by, GameEffect missile) {
    constexpr f32 REACH = 1500, USUAL = 600, SECONDS = 2, STONE_POINTS = 60, FIRE_POINTS = 120;
    catapult.nextAttackMs = GameGetWorld(instance).nowMs + static_cast<u32>(1000 * SECONDS);
    static u32 s_lastShot = 0;
    GameAgent * target = nullptr;
    f32 least = REACH;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        const Coord2f at = GameGetPosition(instance, agent);
        const f32 way = std::hypot(at.x - catapult.spawnPoint.x, at.y - catapult.spawnPoint.y);
        if (agent.team != GAME_TEAM_MONSTERS || agent.IsDead() || agent.isReturningToSpawn || way >= least)
            continue;
        if (missile != GAME_EFFECT_FIREBALL && !agent.order.kind) continue;
        target = &agent;
        least = way;
    }
    const Coord2f to = target ? GamePredictPosition(instance, *target, SECONDS)
                              : Coord2f{catapult.spawnPoint.x, catapult.spawnPoint.y + USUAL};
    const u32 shot = ++s_lastShot;
    Act(instance, catapult.id, GADGET_LAUNCH);
    instance.Broadcast(GadgetProjectileMsg{
        .agent = catapult.id, .projectileId = shot, .seconds = SECONDS, .effect = missile, .target = to});
    const u32 from = catapult.id, struck = target ? target->id : 0;
    GameRunAfter(instance, static_cast<u32>(1000 * SECONDS), [=, here = &instance] {
        here->Broadcast(GadgetProjectileHitMsg{.agent = from, .projectileId = shot});
        GameAgent * const one = GameFindAgent(*here, struck);
        if (!one || one->IsDead()) return;
        const bool burns = missile == GAME_EFFECT_FIREBALL;
        if (burns) GameSendUpdate(*here, CHAR_UPDATE_EFFECT, one->id, one->id, GAME_EFFECT_FLAME);
        GameDamageOrHeal(*here, *one, (burns ? FIRE_POINTS : STONE_POINTS) / static_cast<f32>(one->maxHealth),
                         by);
    });
    return target;
}

static GameAgent Make(GadgetKind kind, const Coord2f & at = {}, const char16_t * name = u"") {
    GameAgent gadget;
    gadget.name = name;
    gadget.type = GAME_AGENT_GADGET;
    gadget.ownerData = kind;
    gadget.initialPosition = gadget.spawnPoint = at;
    return gadget;
}
static GameAgent & Add(GameInstance & instance, GadgetKind kind, const Coord2f & at,
                       const char16_t * name = u"") {
    return GameAddAgent(instance, Make(kind, at, name));
}

// Who comes later finds the lever as it stands.
static void TellLever(GamePlayer & seer, const GameAgent & agent) {
    if (agent.type == GAME_AGENT_GADGET && agent.ownerData == GADGET_KIND_LEVER &&
        GameIsGateShut(*seer.instance))
        seer.Send(GadgetActionMsg{.agent = agent.id, .action = GADGET_ACTIVATE});
}

static void OnInstance(GameInstance & instance) {
    const auto open = [](GamePlayer & player, GameAgent & self) { Open(*player.instance, self.id); };
    const auto find = [](GamePlayer & player, GameAgent & self) {
        constexpr u32 FINDS[] = {GAME_ITEM_DRAUGHT,  GAME_ITEM_KEY,        GAME_ITEM_DYE,
                                 GAME_ITEM_FIRE_POT, GAME_ITEM_LEAF_MARSH, GAME_ITEM_LEAF_ROAD};
        constexpr char NEXT_FIND[] = "finds";
        constexpr u32 EMPTY_MS = 600000;  // as long as a find lies there, if nobody takes it
        constexpr f32 BESIDE = 70;
        GameInstance & here = *player.instance;
        Open(here, self.id);
        const u32 now = GameGetWorld(here).nowMs;
        if (now < self.nextAttackMs) return GameSendSystemText(player, "The chest is empty.");
        self.nextAttackMs = now + EMPTY_MS;
        // In turn: pages of his book lie nowhere else, and he shall not look for the last one for ever.
        GameSaveData & blocks = player.character->saveData;
        const u32 next = GameGetSavedNumber(blocks, NEXT_FIND) % ArrayLength(FINDS);
        blocks[NEXT_FIND] = std::to_string(next + 1);
        // On his side: so it is nearer to him than the chest.
        const Coord2f at = GameGetPosition(here, *GameFindPlayerAgent(player)),
                      way = {at.x - self.spawnPoint.x, at.y - self.spawnPoint.y};
        const f32 share = BESIDE / std::max(std::hypot(way.x, way.y), 1.0f);
        GameDropItem(here, FINDS[next],
                     {self.spawnPoint.x + way.x * share, self.spawnPoint.y + way.y * share}, self.id,
                     player.agent);
    };
    instance.states.Get<Gadgets>().isDark = IsDark(instance.place.map);
    const GameMap & map = GameGetMap(instance.place.map);
    const auto at = [&](u32 place) { return TownGetPlace(map.file, place).point; };
    // In a match both teams fight with what they bring.
    if (ConstMissionGet(instance.place.map).type != MISSION_TYPE_MATCH)
        Add(instance, GADGET_KIND_CHEST, at(PLACE_CHEST)).onUse = find;
    if (HasGate(instance)) {
        GameAgent & lever = Add(instance, GADGET_KIND_LEVER, GATE_LEVER, u"Gate Lever");
        GateOf(instance).lever = lever.id;
        lever.onUse = [](GamePlayer & player, GameAgent &) {  // two may have wanted the same
            const bool isShut = player.states.Get<Puller>().wantsItShut;
            if (isShut == GameIsGateShut(*player.instance)) return;
            GateOf(*player.instance).puller = player.agent;
            GameMoveGate(*player.instance, isShut);
        };
    }
    if (!GameIsExplorable(instance.place.map)) return;
    GameAddAt(instance, PLACE_LONE_GATE, Make(GADGET_KIND_GATE)).onUse = open;
    const u32 catapult = Add(instance, GADGET_KIND_CATAPULT, at(PLACE_CATAPULT)).id;
    GameFindAgent(instance, catapult)->onUse = [](GamePlayer & player, GameAgent &) {
        GameSendRefusal(player, REFUSED_LEVER);
    };
    Add(instance, GADGET_KIND_LEVER, at(PLACE_CATAPULT_LEVER), u"Catapult Lever").onUse =
        [catapult](GamePlayer & player, GameAgent & self) {
            constexpr u32 DOWN_MS = 2000;
            GameAgent * const arm = GameFindAgent(*player.instance, catapult);
            if (!arm || !MayFire(player, *arm)) return;
            Open(*player.instance, self.id, DOWN_MS);
            if (!Fire(*player.instance, *arm, player.agent, GAME_EFFECT_STONE))
                GameSendSystemText(player,
                                   "The catapult only fires at attacking monsters. There are none now.");
        };
}

// Who has a pot of fire need not pull the lever.
static void OnDropOnAgent(GamePlayer & player, const ItemDropOnAgent & ask) {
    constexpr f32 REACH = 400;
    const GameItem * const thing = GameFindItem(player, ask.value);
    GameAgent *const catapult = GameFindAgent(*player.instance, ask.agent), *const self =
                                                                                GameFindPlayerAgent(player);
    if (!self || !catapult || catapult->type != GAME_AGENT_GADGET ||
        catapult->ownerData != GADGET_KIND_CATAPULT || !thing || thing->def != GAME_ITEM_FIRE_POT)
        return;
    const Coord2f at = GameGetPosition(*player.instance, *self);
    if (std::hypot(at.x - catapult->spawnPoint.x, at.y - catapult->spawnPoint.y) > REACH)
        return GameSendRefusal(player, REFUSED_TOO_FAR);
    if (!MayFire(player, *catapult)) return;
    GameTakeItem(player, thing->id, 1);
    Fire(*player.instance, *catapult, player.agent, GAME_EFFECT_FIREBALL);
}

// --- commands

static void DoGate(GamePlayer & player, const std::string &) {
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData != GADGET_KIND_CATAPULT)
            Open(*player.instance, id);
    if (HasGate(*player.instance)) SetGate(*player.instance, false);
}
static void DoWeather(GamePlayer & player, const std::string & arguments) {
    MapWeatherMsg weather = {.seconds = 5};
    std::sscanf(arguments.c_str(), "%u %u %f", &weather.fromTag, &weather.toTag, &weather.seconds);
    player.instance->Broadcast(weather);
}

static void DoDusk(GamePlayer & player, const std::string &) {
    player.instance->states.Get<Gadgets>().isDark = true;
    for (const u32 day : MAP_DAYTIME_WEATHERS)
        player.instance->Broadcast(MapWeatherMsg{.fromTag = day, .toTag = MAP_WEATHER_DUSK, .seconds = 5});
}
static void DoFireworks(GamePlayer & player, const std::string &) {
    constexpr u32 MS = 30000;
    GameInstance * here = player.instance;
    MapFireworksMsg show = {.isOn = true, .sound = SOUND_FIREWORKS, .sky = SKY_NIGHT};
    for (const u32 spark : {SPARK_FLASH, SPARK_BALL, SPARK_SMOKE, SPARK_STAR})
        show.sparks.items[show.sparks.count++] = spark;
    here->Broadcast(show);
    GameRunAfter(*here, MS, [here] { here->Broadcast(MapFireworksMsg{}); });
}

// The gate's wood, by an angle on the wheel of colours.
static void DoPaint(GamePlayer & player, const std::string & hue) {
    player.instance->Broadcast(MapPropColorMsg{.prop = TOWN_GATE,
                                               .contrast = 1,
                                               .hue = static_cast<f32>(std::atof(hue.c_str())),
                                               .saturation = 1,
                                               .value = 1});
}

static const GameHandler HANDLERS[] = {GameHandles<OnDropOnAgent>(), GameHandles<OnUse>()};
static const GameCommand COMMANDS[] = {
    {"dusk", "makes it dark until everyone has left", DoDusk},
    {"fireworks", "starts fireworks for half a minute", DoFireworks},
    {"gate", "opens everything that can be opened", DoGate},
    {"paint", "HUE: colours the town's gate", DoPaint},
    {"weather", "FROM TO SECONDS: changes the weather from one of the map's tags to another", DoWeather},
};
const PeerTopic PEER_GDCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstance = OnInstance,
                              .onView = OnView,
                              .onAgent = TellLever};
