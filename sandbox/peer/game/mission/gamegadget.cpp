// GameGadgets: chests, gates, levers and catapults. Weather and other effects of the map are here, too.
#include "base/rtl/time.h"
#include "engine/model/model.h"
#include "qv/agentview/avobject.h"
#include "qv/const/constmission.h"
#include "qv/gadget/gdcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/sounds/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/people/gamepeople.h"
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
constexpr u32 GADGET_SELECTABLE = 0x2, GADGET_TAKES_ITEMS = 0x4;

static constexpr struct {
    const char16_t * name;
    u32 model, flags;
} GADGET_DATA[GADGET_KINDS] = {
    {},
    {u"Driftwood Chest", GADGET_CHEST, GADGET_SELECTABLE},
    {u"Old Gate", GADGET_PORTCULLIS, GADGET_SELECTABLE},
    {u"Lever", GADGET_LEVER, GADGET_SELECTABLE},
    {u"Old Catapult", GADGET_CATAPULT, GADGET_SELECTABLE | GADGET_TAKES_ITEMS},
};

// --- the gate of a town

struct TownGate {
    bool isClosed = false;
    u32 lastMoveMs = 0;  // 0: never moved
    u32 leverId = 0;
    u32 lastUserId = 0;  // the agent who has moved it last
};
struct GameGadgets {
    static constexpr Topic TOPIC = TOPIC_GDCLI;
    TownGate gate;
    bool isDusk = false;
    std::set<u32> openGadgets;  // these close automatically
};
static TownGate & GetGate(GameInstance & instance) { return instance.states.Get<GameGadgets>().gate; }
struct LeverUse {  // a player on the way to the lever
    static constexpr Topic TOPIC = TOPIC_GDCLI;
    bool wantsClosed = false;
};

// The messages that animate the gate, and open or close it for movement and projectiles. playFlags: MODEL_PLAY_...
static std::array<MapPropMsg, 3> MakeGateMsgs(bool isClosed, u32 playFlags) {
    enum : u32 {
        SIGHT_CLOSED = 1,
        SIGHT_OPEN,
    };
    constexpr u32 GATEWAY_LAYER = 0;
    const u32 sequence = isClosed ? AV_SEQ_GADGET_IDLE : AV_SEQ_GADGET_ACTIVATE;
    const auto makeMsg = [](MapPropAction action, u32 value, u32 extra) {
        return MapPropMsg{.prop = TOWN_GATE, .action = action, .value = value, .extra = extra};
    };
    return {makeMsg(MAP_PROP_ANIMATION, sequence, playFlags | MODEL_PLAY_ONCE),
            makeMsg(MAP_PROP_PLANE, GATEWAY_LAYER, !isClosed),
            makeMsg(MAP_PROP_LINE_OF_SIGHT, isClosed ? SIGHT_CLOSED : SIGHT_OPEN, 0)};
}

static void SetGateClosed(GameInstance & instance, bool isClosed) {
    constexpr u32 NO_PLAY_FLAGS = 0;
    GetGate(instance).isClosed = isClosed;
    for (const MapPropMsg & msg : MakeGateMsgs(isClosed, NO_PLAY_FLAGS)) instance.Broadcast(msg);
    const PropContextScope scope(GameGetWorld(instance).context);
    GameSetPlanesEnabled({0, TOWN_WALL_Y}, !isClosed);
}
bool GameIsGateClosed(GameInstance & instance) { return GetGate(instance).isClosed; }
static bool HasGate(const GameInstance & instance) {
    const u32 mapFile = GameGetMap(instance.key.map).file;
    return mapFile == MAP_TOWN || mapFile == MAP_MOLE;
}

// --- map effects and gadgets

// Many locations share a map. Those that are neither a town nor an explorable area are dark, so that players notice
// the change.
static bool HasDuskWeather(u32 map) {
    const u32 mapFile = GameGetMap(map).file;
    const bool isShared = mapFile == MAP_TOWN || mapFile == MAP_WILDS;
    return !GameIsExplorable(map) && (isShared ? !GameIsTown(map) : !GameIsOutpost(map));
}

static void OnMapLoaded(GamePlayer & player) {
    if (player.instance->states.Get<GameGadgets>().isDusk)
        for (const u32 dayWeather : MAP_DAYTIME_WEATHERS)
            player.Send(MapWeatherMsg{.fromTag = dayWeather, .toTag = MAP_WEATHER_DUSK, .seconds = 0});
    if (const bool isClosed = GetGate(*player.instance).isClosed)
        for (const MapPropMsg & msg : MakeGateMsgs(isClosed, MODEL_PLAY_AT_END)) player.Send(msg);
    for (u32 kind = 1; kind < GADGET_KINDS; ++kind) {
        GadgetKindMsg msg = {.gadget = kind,
                             .model = GADGET_DATA[kind].model,
                             .flags = GADGET_DATA[kind].flags,
                             .percent = 100};
        GameCopyText(msg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, GADGET_DATA[kind].name}}));
        player.Send(msg);
    }
}

static void SendGadgetAction(GameInstance & instance, u32 agentId, GadgetAction action, u32 value = 0) {
    instance.Broadcast(GadgetActionMsg{.agent = agentId, .action = action, .value = value});
}

// Agents inside the closed gate could not leave it: moves them out.
static void MoveAgentsOutOfGateway(GameInstance & instance) {
    constexpr f32 HALF_WIDTH = 50, DEPTH = 40;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        const Coord2f position = GameGetPosition(instance, agent);
        const f32 offsetY = position.y - TOWN_WALL_Y;
        if (agent.team == GAME_TEAM_MONSTERS && offsetY > 0) GameHalt(instance, agent);
        if (agent.type == GAME_AGENT_CHARACTER && std::fabs(position.x) < HALF_WIDTH &&
            std::fabs(offsetY) < DEPTH)
            GameTeleport(instance, agent, {position.x, TOWN_WALL_Y + std::copysign(DEPTH, offsetY)});
    }
}

void GameMoveGate(GameInstance & instance, bool isClosed) {
    TownGate & gate = GetGate(instance);
    gate.lastMoveMs = GameGetWorld(instance).nowMs;
    SendGadgetAction(instance, gate.leverId, isClosed ? GADGET_ACTIVATE : GADGET_IDLE,
                     isClosed ? AV_GADGET_ANIMATE_ACTIVATION : AV_GADGET_ANIMATE_RETURN);
    SetGateClosed(instance, isClosed);
    if (isClosed) MoveAgentsOutOfGateway(instance);
}

// Decides at the click what the lever will do, because two players may use it at the same time. Players outside never
// close the gate.
static void OnUseGadget(GamePlayer & player, const CharUseGadget &) {
    constexpr u32 REACTION_MS = 1000;
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const bool isInside = playerAgent && GameGetPosition(*player.instance, *playerAgent).y < TOWN_WALL_Y;
    const TownGate & gate = GetGate(*player.instance);
    const bool isTooRecent = gate.lastMoveMs && gate.lastUserId != player.agentId &&
                             GameGetWorld(*player.instance).nowMs - gate.lastMoveMs < REACTION_MS;
    // The player wants to change the visible state: a very recent change by another player was not visible yet.
    player.states.Get<LeverUse>().wantsClosed = isInside && gate.isClosed == isTooRecent;
}

// Opens a gadget for a while.
static void OpenGadget(GameInstance & instance, u32 agentId, u32 durationMs = 8000) {
    if (!instance.states.Get<GameGadgets>().openGadgets.insert(agentId).second) return;
    SendGadgetAction(instance, agentId, GADGET_ACTIVATE, AV_GADGET_ANIMATE_ACTIVATION);
    GameRunAfter(instance, durationMs, [=, instancePointer = &instance] {
        instancePointer->states.Get<GameGadgets>().openGadgets.erase(agentId);
        SendGadgetAction(*instancePointer, agentId, GADGET_IDLE, AV_GADGET_ANIMATE_RETURN);
    });
}

// Informs the player if the catapult is not ready.
static bool CheckCatapultReloaded(GamePlayer & player, const GameAgent & catapult) {
    const bool isReloaded = !TimeIsBefore(GameGetWorld(*player.instance).nowMs, catapult.nextAttackMs);
    if (!isReloaded) GameSendRefusal(player, REFUSED_RELOADING);
    return isReloaded;
}

// Fires at the nearest monster in range, or in front of the catapult. Stones are free, so they only hit monsters that
// are attacking. Returns whether there was a target.
static bool FireCatapult(GameInstance & instance, GameAgent & catapult, u32 sourceId, GameEffect projectile) {
    constexpr f32 RANGE = 1500, DEFAULT_DISTANCE = 600, FLIGHT_SECONDS = 2, STONE_DAMAGE = 60,
                  FIRE_DAMAGE = 120;
    catapult.nextAttackMs = GameGetWorld(instance).nowMs + static_cast<u32>(1000 * FLIGHT_SECONDS);
    static u32 s_lastProjectileId = 0;
    GameAgent * target = nullptr;
    f32 minDistance = RANGE;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        const Coord2f position = GameGetPosition(instance, agent);
        const f32 distance =
            std::hypot(position.x - catapult.spawnPoint.x, position.y - catapult.spawnPoint.y);
        if (agent.team != GAME_TEAM_MONSTERS || agent.IsDead() || agent.isReturningToSpawn ||
            distance >= minDistance)
            continue;
        if (projectile != GAME_EFFECT_FIREBALL && !agent.order.kind) continue;
        target = &agent;
        minDistance = distance;
    }
    const Coord2f targetPosition =
        target ? GamePredictPosition(instance, *target, FLIGHT_SECONDS)
               : Coord2f{catapult.spawnPoint.x, catapult.spawnPoint.y + DEFAULT_DISTANCE};
    const u32 projectileId = ++s_lastProjectileId;
    SendGadgetAction(instance, catapult.id, GADGET_LAUNCH);
    instance.Broadcast(GadgetProjectileMsg{.agent = catapult.id,
                                           .projectileId = projectileId,
                                           .flightSeconds = FLIGHT_SECONDS,
                                           .effect = projectile,
                                           .target = targetPosition});
    const u32 catapultId = catapult.id, targetId = target ? target->id : 0;
    GameRunAfter(instance, static_cast<u32>(1000 * FLIGHT_SECONDS), [=, instancePointer = &instance] {
        instancePointer->Broadcast(GadgetProjectileHitMsg{.agent = catapultId, .projectileId = projectileId});
        GameAgent * const hitAgent = GameFindAgent(*instancePointer, targetId);
        if (!hitAgent || hitAgent->IsDead()) return;
        const bool isFire = projectile == GAME_EFFECT_FIREBALL;
        if (isFire)
            GameSendUpdate(*instancePointer, CHAR_UPDATE_EFFECT, hitAgent->id, hitAgent->id,
                           GAME_EFFECT_FLAME);
        GameDamageOrHeal(*instancePointer, *hitAgent,
                         (isFire ? FIRE_DAMAGE : STONE_DAMAGE) / static_cast<f32>(hitAgent->maxHealth),
                         sourceId);
    });
    return target;
}

static GameAgent MakeGadget(GadgetKind kind, const Coord2f & position = {}, const char16_t * name = u"") {
    GameAgent gadget;
    gadget.name = name;
    gadget.type = GAME_AGENT_GADGET;
    gadget.ownerData = kind;
    gadget.initialPosition = gadget.spawnPoint = position;
    return gadget;
}
static GameAgent & AddGadget(GameInstance & instance, GadgetKind kind, const Coord2f & position,
                             const char16_t * name = u"") {
    return GameAddAgent(instance, MakeGadget(kind, position, name));
}

// Sends the position of the lever to players who arrive later.
static void SendLeverState(GamePlayer & viewer, const GameAgent & agent) {
    if (agent.type == GAME_AGENT_GADGET && agent.ownerData == GADGET_KIND_LEVER &&
        GameIsGateClosed(*viewer.instance))
        viewer.Send(GadgetActionMsg{.agent = agent.id, .action = GADGET_ACTIVATE});
}

static void OnUseChest(GamePlayer & player, GameAgent & chest) {
    constexpr u32 CHEST_ITEMS[] = {GAME_ITEM_DRAUGHT,  GAME_ITEM_KEY,        GAME_ITEM_DYE,
                                   GAME_ITEM_FIRE_POT, GAME_ITEM_LEAF_MARSH, GAME_ITEM_LEAF_ROAD};
    constexpr char SAVE_KEY_NEXT_ITEM[] = "finds";
    constexpr u32 REFILL_MS = 600000;  // as long as an item stays on the ground
    constexpr f32 OFFSET = 70;
    GameInstance & instance = *player.instance;
    OpenGadget(instance, chest.id);
    const u32 nowMs = GameGetWorld(instance).nowMs;
    // Chests don't attack: here, nextAttackMs is the time of the next refill.
    if (nowMs < chest.nextAttackMs) return GameSendSystemText(player, "The chest is empty.");
    chest.nextAttackMs = nowMs + REFILL_MS;
    // Items come in a fixed order: some pages are only found here, and players should not wait for the last one.
    GameSaveData & saveData = player.character->saveData;
    const u32 itemIndex = GameGetSavedNumber(saveData, SAVE_KEY_NEXT_ITEM) % ArrayLength(CHEST_ITEMS);
    saveData[SAVE_KEY_NEXT_ITEM] = std::to_string(itemIndex + 1);
    // On the player's side of the chest, so that it can be clicked.
    const Coord2f playerPosition = GameGetPosition(instance, *GameFindPlayerAgent(player)),
                  direction = {playerPosition.x - chest.spawnPoint.x, playerPosition.y - chest.spawnPoint.y};
    const f32 scale = OFFSET / std::max(std::hypot(direction.x, direction.y), 1.0f);
    GameDropItem(instance, CHEST_ITEMS[itemIndex],
                 {chest.spawnPoint.x + direction.x * scale, chest.spawnPoint.y + direction.y * scale},
                 chest.id, player.agentId);
}

static void AddGateLever(GameInstance & instance) {
    GameAgent & lever = AddGadget(instance, GADGET_KIND_LEVER, GATE_LEVER, u"Gate Lever");
    GetGate(instance).leverId = lever.id;
    // Does what the player wanted at the click, even if another player has used the lever in the meantime.
    lever.onUse = [](GamePlayer & player, GameAgent &) {
        const bool isClosed = player.states.Get<LeverUse>().wantsClosed;
        if (isClosed == GameIsGateClosed(*player.instance)) return;
        GetGate(*player.instance).lastUserId = player.agentId;
        GameMoveGate(*player.instance, isClosed);
    };
}

static void AddCatapultWithLever(GameInstance & instance, const Coord2f & position,
                                 const Coord2f & leverPosition) {
    GameAgent & newCatapult = AddGadget(instance, GADGET_KIND_CATAPULT, position);
    newCatapult.onUse = [](GamePlayer & player, GameAgent &) { GameSendRefusal(player, REFUSED_USE_LEVER); };
    AddGadget(instance, GADGET_KIND_LEVER, leverPosition, u"Catapult Lever").onUse =
        [catapultId = newCatapult.id](GamePlayer & player, GameAgent & lever) {
            constexpr u32 LEVER_MS = 2000;
            GameAgent * const catapult = GameFindAgent(*player.instance, catapultId);
            if (!catapult || !CheckCatapultReloaded(player, *catapult)) return;
            OpenGadget(*player.instance, lever.id, LEVER_MS);
            if (!FireCatapult(*player.instance, *catapult, player.agentId, GAME_EFFECT_STONE))
                GameSendSystemText(
                    player, "The catapult only hits monsters that are attacking. There are none in range.");
        };
}

static void OnInstanceCreated(GameInstance & instance) {
    instance.states.Get<GameGadgets>().isDusk = HasDuskWeather(instance.key.map);
    const u32 mapFile = GameGetMap(instance.key.map).file;
    const auto getPosition = [&](u32 townPlace) { return TownGetPlace(mapFile, townPlace).point; };
    // Matches have no chests: both teams fight with their own equipment.
    if (ConstMissionGet(instance.key.map).type != MISSION_TYPE_MATCH)
        AddGadget(instance, GADGET_KIND_CHEST, getPosition(PLACE_CHEST)).onUse = OnUseChest;
    if (HasGate(instance)) AddGateLever(instance);
    if (!GameIsExplorable(instance.key.map)) return;
    GamePlaceBundle(instance, getPosition(PLACE_BUNDLE));
    GameAddAgentAtTownPlace(instance, PLACE_LONE_GATE, MakeGadget(GADGET_KIND_GATE)).onUse =
        [](GamePlayer & player, GameAgent & gate) { OpenGadget(*player.instance, gate.id); };
    AddCatapultWithLever(instance, getPosition(PLACE_CATAPULT), getPosition(PLACE_CATAPULT_LEVER));
}

// A fire pot also fires the catapult, without its lever.
static void OnDropOnAgent(GamePlayer & player, const ItemDropOnAgent & request) {
    constexpr f32 MAX_DISTANCE = 400;
    const GameItem * const item = GameFindItem(player, request.itemId);
    GameAgent * const catapult = GameFindAgent(*player.instance, request.agent);
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent || !catapult || catapult->type != GAME_AGENT_GADGET ||
        catapult->ownerData != GADGET_KIND_CATAPULT || !item || item->def != GAME_ITEM_FIRE_POT)
        return;
    const Coord2f position = GameGetPosition(*player.instance, *playerAgent);
    if (std::hypot(position.x - catapult->spawnPoint.x, position.y - catapult->spawnPoint.y) > MAX_DISTANCE)
        return GameSendRefusal(player, REFUSED_TOO_FAR);
    if (!CheckCatapultReloaded(player, *catapult)) return;
    GameRemoveItem(player, item->id, 1);
    FireCatapult(*player.instance, *catapult, player.agentId, GAME_EFFECT_FIREBALL);
}

// --- commands

static void RunGateCommand(GamePlayer & player, const std::string &) {
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData != GADGET_KIND_CATAPULT)
            OpenGadget(*player.instance, id);
    if (HasGate(*player.instance)) SetGateClosed(*player.instance, false);
}
static void RunWeatherCommand(GamePlayer & player, const std::string & arguments) {
    MapWeatherMsg msg = {.seconds = 5};
    std::sscanf(arguments.c_str(), "%u %u %f", &msg.fromTag, &msg.toTag, &msg.seconds);
    player.instance->Broadcast(msg);
}

static void RunDuskCommand(GamePlayer & player, const std::string &) {
    player.instance->states.Get<GameGadgets>().isDusk = true;
    for (const u32 dayWeather : MAP_DAYTIME_WEATHERS)
        player.instance->Broadcast(
            MapWeatherMsg{.fromTag = dayWeather, .toTag = MAP_WEATHER_DUSK, .seconds = 5});
}
static void RunFireworksCommand(GamePlayer & player, const std::string &) {
    constexpr u32 DURATION_MS = 30000;
    GameInstance * instance = player.instance;
    MapFireworksMsg msg = {.isOn = true, .sound = SOUND_FIREWORKS, .sky = SKY_NIGHT};
    for (const u32 spark : {SPARK_FLASH, SPARK_BALL, SPARK_SMOKE, SPARK_STAR})
        msg.sparks.items[msg.sparks.count++] = spark;
    instance->Broadcast(msg);
    GameRunAfter(*instance, DURATION_MS, [instance] { instance->Broadcast(MapFireworksMsg{}); });
}

// hue: angle on the colour wheel.
static void RunPaintCommand(GamePlayer & player, const std::string & hue) {
    player.instance->Broadcast(MapPropColorMsg{.prop = TOWN_GATE,
                                               .contrast = 1,
                                               .hue = static_cast<f32>(std::atof(hue.c_str())),
                                               .saturation = 1,
                                               .value = 1});
}

static const GameHandler HANDLERS[] = {GameHandles<OnDropOnAgent>(), GameHandles<OnUseGadget>()};
static const GameCommand COMMANDS[] = {
    {"dusk", "makes it dark until everyone has left", RunDuskCommand},
    {"fireworks", "starts fireworks for half a minute", RunFireworksCommand},
    {"gate", "opens everything that can be opened", RunGateCommand},
    {"paint", "HUE: colours the town's gate", RunPaintCommand},
    {"weather", "FROM TO SECONDS: changes the weather from one of the map's tags to another",
     RunWeatherCommand},
};
const PeerTopic PEER_GDCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstanceCreated = OnInstanceCreated,
                              .onMapLoaded = OnMapLoaded,
                              .onAgentSent = SendLeverState};
