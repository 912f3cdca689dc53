// Player characters: arrival and departure, orders, emotes, and the tick of the instance.
#include "engine/agent/agent.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avkeys.h"
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <cmath>
#include <cstdio>
#include <numbers>

// --- arrival and departure

CharPlayerMsg GameMakePlayerMsg(const GamePlayer & player) {
    const u32 appearance = player.character->appearance;
    CharPlayerMsg msg = {.player = player.id,
                         .appearance = appearance,
                         .profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, appearance),
                         .secondary = GameGetProfessions(player).secondary,
                         .level = GameGetLevel(player),
                         .isPvp = player.character->saveData.contains(SAVE_KEY_IS_PVP)};
    GameCopyText(msg.name, player.character->name.c_str());
    return msg;
}

static void OnMapLoaded(GamePlayer & player) {
    player.Send(AgentClockSetMsg{.time = GameGetWorld(*player.instance).nowMs});
    const std::string & prefs = player.character->saveData["prefs"];
    CharPrefsMsg msg = {};
    msg.record.count = static_cast<u32>(prefs.size());
    std::copy(prefs.begin(), prefs.end(), msg.record.items);
    player.Send(msg);
    GameSendClasses(player);
}

struct SavedPosition {  // saved when a player leaves, to return to after a lost connection
    u32 map = 0;
    Coord2f point = {};
    u32 morale = MORALE_NEUTRAL;  // not saved by older versions, like the next members
    u32 plane = 0;
    Coord2f facing = {};
};

// After an update of the map, the saved position may be outside of all paths. Plains have no paths at all.
static bool IsSavedPositionOffPaths(GameInstance & instance, const SavedPosition & savedPosition,
                                    const Coord2f & spawnPoint) {
    const PropContextScope scope(GameGetWorld(instance).context);
    return MapIsInPathArea({spawnPoint.x, spawnPoint.y}) &&  // false on maps without any paths
           !MapIsInPathArea(
               GameSnapToPlane({savedPosition.point.x, savedPosition.point.y, savedPosition.plane}));
}
static GameSpawn GetSpawn(const GamePlayer & player) {
    GameSpawn spawn = GameGetSpawn(player.instance->key.map, player.arrivalPortalMap);
    if (player.team != GAME_TEAM_MONSTERS) return spawn;
    constexpr f32 HALF_TURN = 3.1415927f;
    return {{spawn.point.x, spawn.point.y + GAME_TEAM_DISTANCE}, spawn.facing + HALF_TURN};
}
static SavedPosition FindStartPosition(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    const u32 map = instance.key.map;
    const auto savedData = player.character->saveData.find("point");
    SavedPosition savedPosition = {};
    if (savedData != player.character->saveData.end())
        std::memcpy(&savedPosition, savedData->second.data(),
                    std::min(savedData->second.size(), sizeof(savedPosition)));
    const bool isReturning =  // also from a match that the character only observed
        map == savedPosition.map && (map == player.previousMap || GameIsPartyInstance(player.previousMap));
    const Coord2f spawnPoint = GetSpawn(player).point;
    // The player may have lost the connection while travelling through a portal, and would leave again immediately.
    const bool wasInPortal = std::ranges::any_of(GameGetMap(map).portals, [&](const GamePortal & portal) {
        return GameIsInPortal(portal, savedPosition.point);
    });
    if (isReturning && !wasInPortal && !IsSavedPositionOffPaths(instance, savedPosition, spawnPoint)) {
        GameAgent self;
        self.player = &player;
        const MapPos freePosition = GameFindFreePosition(
            instance, {savedPosition.point.x, savedPosition.point.y, savedPosition.plane}, self);
        savedPosition.point = {freePosition.x, freePosition.y};
        return savedPosition;
    }
    const MapPos freePosition = GameFindFreePosition(instance, {spawnPoint.x, spawnPoint.y});
    return {map, {freePosition.x, freePosition.y}, isReturning ? savedPosition.morale : MORALE_NEUTRAL};
}

// Party members receive this before the new player has loaded the map. Observers stay invisible.
static void OnEnter(GamePlayer & player) {
    if (!player.isObserver) player.instance->Broadcast(GameMakePlayerMsg(player));
}
static void OnSendAgents(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    for (const GamePlayer * other : instance.players)
        if (!other->isObserver || other == &player) player.Send(GameMakePlayerMsg(*other));
    if (!player.isObserver) {
        const SavedPosition start = FindStartPosition(player);
        GameAgent playerAgent;
        playerAgent.ownerData = CHAR_OWNER_PLAYER + player.id;
        playerAgent.team = player.team;
        playerAgent.player = &player;
        playerAgent.level = GameGetLevel(player);
        playerAgent.initialPosition = start.point;
        // The dead are resurrected there in matches, also after a lost connection.
        const bool isMatch = ConstMissionGet(instance.key.map).type == MISSION_TYPE_MATCH;
        playerAgent.spawnPoint = isMatch ? GetSpawn(player).point : start.point;
        playerAgent.arrivedMs = playerAgent.lastOrderMs = GameGetWorld(instance).nowMs;
        GameAgent & addedAgent = GameAddAgent(instance, playerAgent);
        player.agentId = addedAgent.id;
        if (start.plane)  // on a bridge
            GameTeleport(instance, addedAgent, {start.point.x, start.point.y, start.plane});
        const f32 angle = GetSpawn(player).facing;
        const Coord2f direction =
            start.facing == Coord2f{} ? Coord2f{std::cos(angle), std::sin(angle)} : start.facing;
        GameTurnToward(instance, addedAgent,
                       {playerAgent.initialPosition.x + 100 * direction.x,
                        playerAgent.initialPosition.y + 100 * direction.y});
        GameApplyEquipment(instance, addedAgent, GameGetOutfit(player));
        if (start.morale != MORALE_NEUTRAL) GameSetMorale(instance, addedAgent.id, start.morale);
    }
    player.hasLoadedMap = true;
    // The free position may be inside a portal: the player must leave it first, before it can be used.
    player.wasTravelRefused = true;
    if (player.agentId) GameSendAgent(player, *GameFindPlayerAgent(player));
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (id != player.agentId) GameSendAgent(player, agent);
}

static void OnWorldSent(GamePlayer & player) {
    player.agentId ? GameSendFocus(player, player.agentId) : GameUpdateObserver(player);
}

static void OnSave(GamePlayer & player) {
    if (player.hasLoadedMap) player.character->saveData[SAVE_KEY_HAS_PLAYED] = "1";
    const GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent) return;
    const MapPos position = GameGetMapPos(*player.instance, *agent);
    AgentAddMsg agentState;
    const PropContextScope scope(GameGetWorld(*player.instance).context);
    AgentGetState(agent->id, &agentState);
    const u32 map = player.instance->key.map;
    const u32 morale = GameGetMorale(*player.instance, agent->id);
    SavedPosition savedPosition = {
        map, {position.x, position.y}, morale, position.plane, agentState.direction};
    // Players who leave while they are dead return at the start of the map, not among the monsters that killed them.
    if (agent->IsDead() && ConstMissionGet(map).type == MISSION_TYPE_EXPLORABLE)
        savedPosition = {map, GameGetSpawn(map, GAME_NO_PORTAL).point, morale};
    player.character->saveData["point"].assign(reinterpret_cast<const char *>(&savedPosition),
                                               sizeof(savedPosition));
}
static void OnLeave(GamePlayer & player) {
    player.hasLoadedMap = false;
    GameDropBundle(player);
    GameRemoveAgent(*player.instance, player.agentId);
    if (!player.isObserver) player.instance->Broadcast(CharPlayerRemovedMsg{.player = player.id});
}

// --- tick

// One player in a portal moves the whole party.
static void TravelThroughPortals(GameInstance & instance) {
    for (GamePlayer * player : instance.players) {
        const GameAgent * agent = GameFindPlayerAgent(*player);
        if (!agent || !player->peer || player->isTravelling) continue;
        const Coord2f position = GameGetPosition(instance, *agent);
        bool isInPortal = false;
        for (const GamePortal & portal : GameGetMap(instance.key.map).portals) {
            if (!GameIsInPortal(portal, position)) continue;
            isInPortal = true;
            if (player->wasTravelRefused) continue;  // until the player has left the portal
            const TravelRequest target = GameMakeTravelRequest(GameGetPortalDestination(*player, portal));
            player->isTravelling = true;
            GameParty * const party = GameGetParty(*player);
            const u32 previousMap = instance.key.map;
            party ? GamePartyTravel(*party, target, previousMap) : GameTravel(*player, target, previousMap);
        }
        player->wasTravelRefused &= isInPortal;
    }
}

// Sends the position of a random agent, so that clients can detect differences.
static void SendPositionCheck(GameInstance & instance) {
    constexpr u32 AVERAGE_INTERVAL_TICKS = 20;
    const GameWorld & world = GameGetWorld(instance);
    if (world.agents.empty() || GameRandomBelow(instance, AVERAGE_INTERVAL_TICKS)) return;
    const auto idAndAgent =
        std::next(world.agents.begin(), GameRandomBelow(instance, static_cast<u32>(world.agents.size())));
    u32 checksum;
    {
        const PropContextScope scope(world.context);
        checksum = AgentGetServerChecksum(idAndAgent->first);
    }
    instance.Broadcast(AgentPositionCheckMsg{.agent = idAndAgent->first, .checksum = checksum});
}

static void OnTick(GameInstance & instance, u32 elapsedMs) {
    GameWorld & world = GameGetWorld(instance);
    if (world.stalledMs) {
        world.stalledMs -= std::min(world.stalledMs, elapsedMs);
        return;
    }
    world.nowMs += elapsedMs;
    GameApplyAndBroadcast(instance, AgentClockAdvanceMsg{.time = elapsedMs});
    SendPositionCheck(instance);
    while (!world.timers.empty() && world.timers.begin()->first <= world.nowMs) {
        const auto proc = world.timers.extract(world.timers.begin()).mapped();
        proc();
    }
    GameWalkTick(instance);
    GameOrderTick(instance);
    GameHealthTick(instance, elapsedMs);
    GameTownBotTick(instance);
    TravelThroughPortals(instance);
}

// --- orders

static void GiveOrder(GamePlayer & player, GameOrder::Kind kind, u32 targetId) {
    GameAgent * playerAgent = GameFindPlayerAgent(player);
    GameAgent * target = player.instance ? GameFindAgent(*player.instance, targetId) : nullptr;
    if (!playerAgent || !target || playerAgent == target || playerAgent->IsDead()) return;
    if (kind == GameOrder::ATTACK && target->isReturningToSpawn)
        return GameSendRefusal(player, REFUSED_TARGET_RETURNING);
    if (kind == GameOrder::ATTACK && !GameIsFoe(*playerAgent, *target)) return;
    playerAgent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    GameGiveOrder(*player.instance, *playerAgent, kind, targetId);
}

static void OnAttack(GamePlayer & player, const CharAttack & request) {
    GiveOrder(player, GameOrder::ATTACK, request.agent);
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const GameAgent * const foe = GameFindAgent(*player.instance, request.agent);
    if (request.isCalled && playerAgent && foe && GameIsFoe(*playerAgent, *foe))
        GamePartyCallTarget(player, request.agent);
}
static void OnFollow(GamePlayer & player, const CharFollow & request) {
    GiveOrder(player, GameOrder::FOLLOW, request.agent);
    // Unarmed players approach a foe without attacking it.
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const GameAgent * const other = GameFindAgent(*player.instance, request.agent);
    if (playerAgent && other && !playerAgent->IsDead() && !other->IsDead() &&
        GameIsFoe(*playerAgent, *other) && !playerAgent->weapon.type)
        GameSendRefusal(player, REFUSED_NO_WEAPON);
}
// An order to talk, pick up or use. Can be announced on the party's compasses.
template <class Request, GameOrder::Kind ORDER_KIND>
static void OnInteract(GamePlayer & player, const Request & request) {
    GiveOrder(player, ORDER_KIND, request.agent);
    if (request.isCalled) GamePartyShowOnCompass(player, request.agent);
}

static void OnCancelAction(GamePlayer & player, const CharCancelAction &) {
    GameAgent * agent = GameFindPlayerAgent(player);
    if (!agent) return;
    agent->order = {};
    GameHalt(*player.instance, *agent);
    GameStopCast(*player.instance, *agent);
    GameSendUpdate(*player.instance, CHAR_UPDATE_ACTION_STOP, agent->id);
}

static void OnDropBundle(GamePlayer & player, const CharDropBundle &) { GameDropBundle(player); }
static void OnDeath(GameInstance &, GameAgent & agent) {
    if (agent.player) GameDropBundle(*agent.player);
}

static void OnSavePrefs(GamePlayer & player, const CharSavePrefs & request) {
    player.character->saveData["prefs"].assign(request.record.begin(), request.record.end());
}

// --- commands

// Returns the player's own agent if there are no enemies.
static GameAgent & FindNearestEnemyOrSelf(GamePlayer & player) {
    GameAgent *playerAgent = GameFindPlayerAgent(player), *nearest = playerAgent;
    f32 minDistance = INFINITY;
    const auto position = GameGetPosition(*player.instance, *playerAgent);
    for (auto & [id, agent] : GameGetWorld(*player.instance).agents) {
        const Coord2f otherPosition = GameGetPosition(*player.instance, agent);
        const f32 distance = std::hypot(otherPosition.x - position.x, otherPosition.y - position.y);
        if (agent.type == GAME_AGENT_CHARACTER && agent.team != playerAgent->team && !agent.IsDead() &&
            distance < minDistance) {
            nearest = &agent;
            minDistance = distance;
        }
    }
    return *nearest;
}

template <u32 UPDATE_KIND>
static void RunUpdateCommand(GamePlayer & player, const std::string & value) {
    if (!player.agentId) return;
    GameSendUpdate(*player.instance, UPDATE_KIND, player.agentId, FindNearestEnemyOrSelf(player).id,
                   static_cast<u32>(std::atoi(value.c_str())));
}

// Emotes are only possible while the character stands still and does not fight.
static GameAgent * PrepareEmote(GamePlayer & player) {
    GameAgent * const playerAgent = GameFindPlayerAgent(player);
    const bool isIdle = playerAgent && !playerAgent->IsDead() &&
                        (!playerAgent->order.kind || playerAgent->order.kind == GameOrder::FOLLOW) &&
                        !GameIsWalking(*player.instance, *playerAgent);
    if (!isIdle) {
        GameSendSystemText(player, "You must stand still to do this.");
        return nullptr;
    }
    playerAgent->lastOrderMs = GameGetWorld(*player.instance).nowMs;
    return playerAgent;
}
template <u32 SEQUENCE>
static void RunEmoteCommand(GamePlayer & player, const std::string &) {
    if (const GameAgent * const playerAgent = PrepareEmote(player))
        GameSendUpdate(*player.instance, CHAR_UPDATE_EMOTE, playerAgent->id, GAME_NO_OTHER, SEQUENCE);
}

static void SendDance(GamePlayer & viewer, const GameAgent & agent) {
    if (agent.IsDancing())
        viewer.Send(
            CharUpdateMsg{.kind = CHAR_UPDATE_EMOTE_LOOPED, .agent = agent.id, .value = AV_SEQ_EMOTE_DANCE});
}
static void RunDanceCommand(GamePlayer & player, const std::string &) {
    GameAgent * const playerAgent = PrepareEmote(player);
    if (!playerAgent) return;
    playerAgent->danceStartMs = playerAgent->lastOrderMs;
    playerAgent->order = {};  // ends following
    GameBroadcastProperty(player, SendDance);
}

static void RunTransformCommand(GamePlayer & player, const std::string & arguments) {
    const u32 npcClass = static_cast<u32>(std::atoi(arguments.c_str()));
    if (!player.agentId || npcClass >= CLASSES) return;
    GameSendUpdate(*player.instance, npcClass ? CHAR_UPDATE_TRANSFORM : CHAR_UPDATE_TRANSFORM_END,
                   player.agentId, GAME_NO_OTHER, npcClass ? CHAR_OWNER_CLASS + npcClass : 0);
}

// Dresses the player as a character of this profession, in its starting armour.
static void RunDisguiseCommand(GamePlayer & player, const std::string & profession) {
    constexpr u32 DYE_PEWTER = 9, ARMOUR_COMPOSITES[CharDisguiseMsg::PIECES] = {6, 7, 8, 9, 10};
    const u32 professionId = static_cast<u32>(std::atoi(profession.c_str()));
    if (!player.agentId || professionId >= CHAR_PROFESSIONS) return;
    CharDisguiseMsg msg = {.agent = player.agentId,
                           .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, professionId)};
    for (const u32 piece : ARMOUR_COMPOSITES) {
        msg.items.items[msg.items.count++] = piece;
        msg.dyes.items[msg.dyes.count++] = DYE_PEWTER;
    }
    player.instance->Broadcast(msg);
}

// Limits the health to a part of the maximum, which recovers slowly.
static void RunWoundCommand(GamePlayer & player, const std::string & percent) {
    constexpr f32 RECOVERY_PER_SECOND = 0.02f;
    const f32 fraction = 0.01f * static_cast<f32>(std::clamp(std::atoi(percent.c_str()), 1, 100));
    if (player.agentId)
        player.instance->Broadcast(CharStatMsg{
            .agent = player.agentId, .stat = AV_STAT_HEALTH, .value = fraction, .rate = RECOVERY_PER_SECOND});
}
static void RunStatusCommand(GamePlayer & player, const std::string & status) {
    if (GameAgent * playerAgent = GameFindPlayerAgent(player))
        GameSetStatus(*player.instance, *playerAgent,
                      static_cast<u32>(std::atoi(status.c_str())) & ~u32{CHAR_STATUS_DEAD});
}
static void RunMapEffectCommand(GamePlayer & player, const std::string & effect) {
    constexpr f32 OFFSET_Y = 120;
    if (!player.agentId) return;
    const Coord2f position = GameGetPosition(*player.instance, *GameFindPlayerAgent(player));
    player.instance->Broadcast(CharMapEffectMsg{.effect = static_cast<u32>(std::atoi(effect.c_str())),
                                                .position = {position.x, position.y + OFFSET_Y}});
}
static void RunAnyUpdateCommand(GamePlayer & player, const std::string & arguments) {
    u32 kind = 0, value = 0;
    if (player.agentId && std::sscanf(arguments.c_str(), "%u %u", &kind, &value))
        GameSendUpdate(*player.instance, kind, player.agentId, FindNearestEnemyOrSelf(player).id, value);
}
static void RunAnyUpdateFloatCommand(GamePlayer & player, const std::string & arguments) {
    u32 kind = 0;
    f32 value = 0;
    if (player.agentId && std::sscanf(arguments.c_str(), "%u %f", &kind, &value))
        GameSendUpdateFloat(*player.instance, kind, player.agentId, FindNearestEnemyOrSelf(player).id, value);
}

static void RunDamageCommand(GamePlayer & player, const std::string & percent) {
    const f32 fraction = percent.empty() ? 0.1f : 0.01f * static_cast<f32>(std::atoi(percent.c_str()));
    if (GameAgent * playerAgent = GameFindPlayerAgent(player))
        GameDamageOrHeal(*player.instance, *playerAgent, fraction, FindNearestEnemyOrSelf(player).id);
}
static void RunDeathCommand(GamePlayer & player, const std::string & target) {
    if (GameAgent * playerAgent = GameFindPlayerAgent(player))
        GameKill(*player.instance, target == "other" ? FindNearestEnemyOrSelf(player) : *playerAgent);
}
static void RunKnockDownCommand(GamePlayer & player, const std::string &) {
    if (GameAgent * playerAgent = GameFindPlayerAgent(player)) GameKnockDown(*player.instance, *playerAgent);
}
static void RunCrowdCommand(GamePlayer & player, const std::string & count) {
    constexpr int MAX_COUNT = 500;
    if (!GameRefuseIfCrowded(player))
        GameAddCrowd(*player.instance, static_cast<u32>(std::clamp(std::atoi(count.c_str()), 1, MAX_COUNT)));
}
// In the format of people/townsperson/*.csv.
static void RunWhereCommand(GamePlayer & player, const std::string &) {
    AgentAddMsg state = {};
    {
        const PropContextScope scope(GameGetWorld(*player.instance).context);
        if (!AgentGetState(player.agentId, &state)) return;
    }
    const f32 degrees = std::atan2(state.direction.x, state.direction.y) * 180 / std::numbers::pi_v<f32>;
    char text[64];
    std::snprintf(text, sizeof(text), "\"{%ld, %ld, %ld}\"", std::lround(state.position.x),
                  std::lround(state.position.y), std::lround(degrees));
    GameSendSystemText(player, std::string(text));
}
static void RunStallCommand(GamePlayer & player, const std::string & durationMs) {
    constexpr int DEFAULT_MS = 4000, MAX_MS = 20000;
    GameGetWorld(*player.instance).stalledMs = static_cast<u32>(
        std::clamp(durationMs.empty() ? DEFAULT_MS : std::atoi(durationMs.c_str()), 1, MAX_MS));
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnAttack>(),
    GameHandles<OnFollow>(),
    GameHandles<OnInteract<CharTalk, GameOrder::TALK>>(),
    GameHandles<OnInteract<CharPickUp, GameOrder::PICK_UP>>(),
    GameHandles<OnInteract<CharUseGadget, GameOrder::USE>>(),
    GameHandles<OnCancelAction>(),
    GameHandles<OnSavePrefs>(),
    GameHandles<OnDropBundle>(),
};
static const GameCommand COMMANDS[] = {
    {"wave", "makes you wave", RunEmoteCommand<AV_SEQ_EMOTE_WAVE>},
    {"bow", "makes you bow", RunEmoteCommand<AV_SEQ_EMOTE_BOW>},
    {"cheer", "makes you cheer", RunEmoteCommand<AV_SEQ_EMOTE_CHEER>},
    {"dance", "makes you dance until you move", RunDanceCommand},
    {"damage", "PERCENT: damages you", RunDamageCommand},
    {"death", "kills you; /death other: kills the nearest monster", RunDeathCommand},
    {"cast", "SKILL: starts casting this skill", RunUpdateCommand<CHAR_UPDATE_SKILL_BEGIN>},
    {"interrupt", "interrupts your skill", RunUpdateCommand<CHAR_UPDATE_ATTACK_SKILL_STOP>},
    {"knockdown", "knocks you down", RunKnockDownCommand},
    {"aura", "AURA: shows this aura", RunUpdateCommand<CHAR_UPDATE_AURA>},
    {"auraend", "AURA: removes this aura", RunUpdateCommand<CHAR_UPDATE_AURA_END>},
    {"effect", "EFFECT: plays this effect between you and the nearest monster",
     RunUpdateCommand<CHAR_UPDATE_BEAM_EFFECT>},
    {"emote", "ANIMATION: plays this animation", RunUpdateCommand<CHAR_UPDATE_EMOTE>},
    {"transform", "CLASS: changes your appearance, 1 to %u; 0: restores your own", RunTransformCommand,
     CLASSES - 1},
    {"disguise", "PROFESSION: dresses you as this profession, 1 to %u; 0: as yourself", RunDisguiseCommand,
     CHAR_PROFESSIONS - 1},
    {"wound", "PERCENT: limits your health for a while", RunWoundCommand},
    {"status", "NUMBER: sets your conditions; 1 poison, 32 deep wound, 64 bleeding, or a sum of these",
     RunStatusCommand},
    {"mapeffect", "EFFECT: plays this effect on the ground near you", RunMapEffectCommand},
    {"update", "KIND VALUE: sends any update of your character", RunAnyUpdateCommand},
    {"updatepart", "KIND FRACTION: sends any update of your character that has a fraction",
     RunAnyUpdateFloatCommand},
    {"level", "LEVEL: only shows this level; /experience raises your real one",
     RunUpdateCommand<CHAR_UPDATE_LEVEL_UP>},
    {"crowd", "COUNT: adds townspeople who walk around", RunCrowdCommand},
    {"where", "shows your position and direction, as an NPC would have them", RunWhereCommand},
    {"stall", "MILLISECONDS: stops the server's clock", RunStallCommand},
};
const PeerTopic PEER_CHCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstanceCreated = GamePopulate,
                              .onEnter = OnEnter,
                              .onMapLoaded = OnMapLoaded,
                              .onSendAgents = OnSendAgents,
                              .onWorldSent = OnWorldSent,
                              .onAgentSent = SendDance,
                              .onDeath = OnDeath,
                              .onSave = OnSave,
                              .onLeave = OnLeave,
                              .onTick = OnTick};
