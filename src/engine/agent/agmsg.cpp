#include "engine/agent/agmsg.h"
#include "base/rtl/log.h"
#include "engine/agent/agint.h"
#include <cmath>

// --- validation

static bool LogInvalidMessage(const char * error, u32 agent) {
    LogMsg(LOG_ERROR, "Ignored an invalid message about agent %u: %s", agent, error);
    return true;
}

static bool IsValidSpeed(f32 speed) { return speed >= 0 && speed <= 100000; }  // false for NaN
static bool IsValidMoveSpeed(f32 speed) {
    return speed >= AGENT_MIN_MOVE_SPEED && speed <= AGENT_MAX_MOVE_SPEED;
}
static bool IsValidRadius(f32 radius) { return radius >= 0 && radius <= 2048; }
static bool IsInBounds(const Coord2f & point) { return AgentIsInBounds(point); }
static bool IsFinite(const Coord2f & vector) { return std::isfinite(vector.x) && std::isfinite(vector.y); }
// Limits the length, so that calculations with its square do not overflow.
static bool IsValidDirection(const Coord2f & vector) {
    constexpr f32 MAX_LENGTH = 100000;
    return std::fabs(vector.x) <= MAX_LENGTH && std::fabs(vector.y) <= MAX_LENGTH;
}

f32 AgentClampRate(f32 rate) {
    constexpr f32 MIN_RATE = 0.03141593f, MAX_RATE = 62.831856f;
    return std::max(std::min(rate, MAX_RATE), MIN_RATE);
}

struct AgentPair {
    CAgent * server;     // null: the agent does not exist in both worlds
    CAgent * predicted;  //
    explicit AgentPair(u32 agent)
        : server(AgentFind(WORLD_SYNC, agent)), predicted(AgentFind(WORLD_ASYNC, agent)) {
        if (!server || !predicted || server->IsDestroying()) server = predicted = nullptr;
    }
    template <class F>
    void ForBoth(const F & change) const {
        change(*server);
        change(*predicted);
    }
};

// Changes an agent, then notifies the modules.
template <class F>
static bool ChangeAgent(u32 agent, const F & change) {
    const AgentPair pair(agent);
    if (!pair.server) return LogInvalidMessage("unknown agent", agent);
    change(pair);
    AgentGetContext().notifications.Flush();
    return true;
}

// --- clock

bool AgentApply(const AgentClockAdvanceMsg & msg) {
    constexpr i32 MIN_LAG_MS = -10000, MAX_LAG_MS = 1000;
    constexpr u32 MAX_ADVANCE_MS = 0x7FFFFFFF;
    AgentContext & context = AgentGetContext();
    if (static_cast<i32>(msg.time) < 0) return LogInvalidMessage("negative time", NO_AGENT);
    AgentTimerQueue &sync = context.worlds[WORLD_SYNC].timers, &async = context.worlds[WORLD_ASYNC].timers;
    AgentAdvance(WORLD_SYNC, msg.time);
    context.syncIdleMs = 0;
    context.syncLagMs = static_cast<i32>(sync.GetTime() - async.GetTime());
    if (context.syncLagMs < MIN_LAG_MS || context.syncLagMs > MAX_LAG_MS) {
        AgentAdvance(WORLD_ASYNC,
                     context.syncLagMs < 0 ? MAX_ADVANCE_MS : static_cast<u32>(context.syncLagMs));
        context.syncLagMs = 0;
    }
    context.notifications.Flush();
    return true;
}

bool AgentApply(const AgentClockSetMsg & msg) {
    AgentContext & context = AgentGetContext();
    context.notifications.Flush();
    context.syncLagMs = 0;
    context.syncIdleMs = 0;
    context.worlds[WORLD_ASYNC].timers.SetTime(msg.time);
    context.worlds[WORLD_SYNC].timers.SetTime(msg.time);
    return true;
}

// --- adding and removing agents

static const char * FindAddError(const AgentAddMsg & msg) {
    const AgentContext & context = AgentGetContext();
    if (MathRectIsEmpty(context.bounds)) return "no map is loaded";
    if (!msg.agent || msg.agent >= AGENT_IDS) return "invalid id";
    if (AgentFind(WORLD_SYNC, msg.agent)) return "it already exists";
    if (!msg.def || msg.def >= AGENT_DEFS || !context.factories[msg.def]) return "unknown kind of agent";
    if (!IsInBounds(msg.position) || !IsValidDirection(msg.direction) || msg.facing > AGENT_FACING_MASK)
        return "invalid position or direction";
    if (!IsValidSpeed(msg.maxSpeed) || !IsValidMoveSpeed(msg.moveSpeed)) return "invalid speed";
    if (!IsValidRadius(msg.boundingRadius) || !(msg.teamRadius >= 0 && msg.teamRadius <= msg.boundingRadius))
        return "invalid radius";
    if (msg.timeStopMovement &&
        !(IsFinite(msg.velocity) && IsInBounds(msg.targetPosition) && IsInBounds(msg.segmentPosition)))
        return "invalid movement";
    return nullptr;
}

bool AgentApply(const AgentAddMsg & msg) {
    AgentContext & context = AgentGetContext();
    context.notifications.Flush();
    if (const char * error = FindAddError(msg)) return LogInvalidMessage(error, msg.agent);
    // The removal notification deletes the agent, so there must be a handler.
    AgentClient client = {.notify = [](const AgentNotifyMsg &) {}};
    context.factories[msg.def](msg.agent, msg.ownerData, &client);
    const u32 serverTime = AgentGetTime();
    for (const AgentWorldId worldId : {WORLD_SYNC, WORLD_ASYNC}) {
        AgentWorld & world = context.worlds[worldId];
        AgentAddMsg worldMsg = msg;
        for (u32 * time : {&worldMsg.timeStopMovement, &worldMsg.timeStopRotation})
            if (*time && !(*time += world.timers.GetTime() - serverTime)) *time = 1;  // 0: none
        while (world.agents.Count() <= msg.agent) world.agents.Add(nullptr);
        world.agents[msg.agent] = new CAgent(worldId, worldMsg, client);
    }
    context.notifications.Post({.code = NOTIFY_CREATE,
                                .targetAgent = msg.agent,
                                .targetDef = msg.def,
                                .targetObject = client.object,
                                .sourceAgent = 0,
                                .sourceDef = 0,
                                .sourceObject = nullptr,
                                .param = 0},
                               client.notify);
    for (AgentWorld & world : context.worlds) {
        world.agents[msg.agent]->EnterOrLeaveGrid();
        context.tracker.OnMove(*world.agents[msg.agent]);
    }
    context.notifications.Flush();
    return true;
}

bool AgentApply(const AgentRemoveMsg & msg) {
    return ChangeAgent(msg.agent,
                       [](const AgentPair & pair) { pair.ForBoth([](CAgent & agent) { agent.Remove(); }); });
}

bool AgentApply(const AgentServerEventMsg & msg) {
    if (!msg.agent) {
        AgentClearWorlds(AGENT_NOTIFY_LATER);
        return true;
    }
    const CAgent * agent = AgentFind(WORLD_SYNC, msg.agent);
    if (!agent || agent->IsDestroying()) return true;
    AgentNotifyQueue & notifications = AgentGetContext().notifications;
    notifications.Post({.code = NOTIFY_SERVER_EVENT,
                        .targetAgent = agent->id,
                        .targetDef = agent->def,
                        .targetObject = agent->client.object,
                        .sourceAgent = agent->id,
                        .sourceDef = agent->def,
                        .sourceObject = agent->client.object,
                        .param = msg.param},
                       agent->client.notify);
    notifications.Flush();
    return true;
}

bool AgentApply(const AgentPositionCheckMsg & msg) {
    const CAgent * agent = AgentFind(WORLD_SYNC, msg.agent);
    if (!agent) return LogInvalidMessage("unknown agent", msg.agent);
    if (agent->PositionChecksum() != msg.checksum && !AgentGetContext().isServerMapDifferent)
        LogMsg(LOG_ERROR, "Agent %u position out of sync with server", msg.agent);
    return true;
}

// --- properties

bool AgentApply(const AgentOwnerDataMsg & msg) {
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        pair.ForBoth([&](CAgent & agent) { agent.ownerData = msg.ownerData; });
    });
}
bool AgentApply(const AgentFlagsMsg & msg) {
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        pair.ForBoth([&](CAgent & agent) { agent.SetFlags(msg.flags); });
    });
}
bool AgentApply(const AgentTeamTokenMsg & msg) {
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        pair.ForBoth([&](CAgent & agent) { agent.SetTeamToken(msg.teamToken); });
    });
}
bool AgentApply(const AgentMaxSpeedMsg & msg) {
    if (!IsValidSpeed(msg.maxSpeed)) return LogInvalidMessage("invalid speed", msg.agent);
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        pair.ForBoth([&](CAgent & agent) { agent.SetMaxSpeed(msg.maxSpeed); });
    });
}

// --- movement: the tracker then moves the predicted agents

static bool MoveServerAgent(u32 agent, const AgentPoint & target, u32 targetAgent, u32 currentPlane) {
    if (!IsInBounds({target.x, target.y})) return LogInvalidMessage("target outside of the map", agent);
    return ChangeAgent(
        agent, [&](const AgentPair & pair) { pair.server->MoveTo(target, targetAgent, currentPlane); });
}
bool AgentApply(const AgentMoveToPointMsg & msg) {
    return MoveServerAgent(msg.agent, {msg.position.x, msg.position.y, msg.plane}, 0, msg.currentPlane);
}
bool AgentApply(const AgentMoveToAgentMsg & msg) {
    return MoveServerAgent(msg.agent, {msg.position.x, msg.position.y, msg.plane}, msg.targetAgent,
                           msg.currentPlane);
}
bool AgentApply(const AgentMoveSpeedMsg & msg) {
    if (!IsValidMoveSpeed(msg.moveSpeed) || msg.facing > AGENT_FACING_MASK)
        return LogInvalidMessage("invalid speed", msg.agent);
    return ChangeAgent(msg.agent,
                       [&](const AgentPair & pair) { pair.server->SetMoveSpeed(msg.moveSpeed, msg.facing); });
}
bool AgentApply(const AgentStopMsg & msg) {
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        // The message ends an earlier movement, not that of the player.
        const bool isOutdated = AgentGetContext().tracker.HasPlayerJustTakenControl(msg.agent);
        pair.server->Stop();
        if (!isOutdated) pair.predicted->Stop();
    });
}
bool AgentApply(const AgentTeleportMsg & msg) {
    const AgentPoint point = {msg.position.x, msg.position.y, msg.plane};
    if (!IsInBounds(msg.position)) return LogInvalidMessage("position outside of the map", msg.agent);
    return ChangeAgent(msg.agent, [&](const AgentPair & pair) {
        pair.ForBoth([&](CAgent & agent) { agent.Place(point); });
        AgentTrackRelease(msg.agent);  // this also deletes the recorded path
    });
}

// --- direction: the controlled agent looks where the player wants

template <class F>
static bool ChangeDirection(u32 id, const F & change) {
    return ChangeAgent(id, [&](const AgentPair & pair) {
        change(*pair.server);
        if (!AgentGetContext().tracker.IsControlledAgent(id)) change(*pair.predicted);
    });
}
bool AgentApply(const AgentFacingMsg & msg) {
    if (!IsValidDirection(msg.direction)) return LogInvalidMessage("invalid direction", msg.agent);
    return ChangeDirection(msg.agent, [&](CAgent & agent) { agent.SetFacing(msg.direction, msg.facing); });
}
bool AgentApply(const AgentRotationStopMsg & msg) {
    return ChangeDirection(msg.agent, [](CAgent & agent) { agent.StopRotation(); });
}
bool AgentApply(const AgentRotateMsg & msg) {
    if (std::isnan(msg.targetAngle) || !(msg.rotationRate > 0))
        return LogInvalidMessage("invalid rotation", msg.agent);
    return ChangeDirection(
        msg.agent, [&](CAgent & agent) { agent.Rotate(msg.targetAngle, AgentClampRate(msg.rotationRate)); });
}

// --- queries of a server

AgentPoint AgentGetServerPosition(u32 agent) {
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    return instance ? instance->PointAt(AgentGetTime()) : AgentPoint{};
}
bool AgentIsServerMoving(u32 agent) {
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    return instance && instance->IsMoving();
}
u32 AgentGetServerChecksum(u32 agent) {
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    return instance ? instance->PositionChecksum() : 0;
}
bool AgentGetState(u32 agent, AgentAddMsg * msg) {
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    if (instance) instance->FillAddMsg(msg);
    return instance != nullptr;
}

// --- connection

template <class Msg>
static bool OnMessage(const Msg & msg) {
    return AgentApply(msg);
}

void AgentRegisterMessages() {
    static constexpr MsgDef SENT[] = {MsgSent<AgentClockStalled>(), MsgSent<AgentClockResumed>()};
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<OnMessage<AgentClockAdvanceMsg>>(), MsgReceived<OnMessage<AgentClockSetMsg>>(),
        MsgReceived<OnMessage<AgentAddMsg>>(),          MsgReceived<OnMessage<AgentRemoveMsg>>(),
        MsgReceived<OnMessage<AgentServerEventMsg>>(),  MsgReceived<OnMessage<AgentPositionCheckMsg>>(),
        MsgReceived<OnMessage<AgentOwnerDataMsg>>(),    MsgReceived<OnMessage<AgentFacingMsg>>(),
        MsgReceived<OnMessage<AgentFlagsMsg>>(),        MsgReceived<OnMessage<AgentMaxSpeedMsg>>(),
        MsgReceived<OnMessage<AgentStopMsg>>(),         MsgReceived<OnMessage<AgentMoveToPointMsg>>(),
        MsgReceived<OnMessage<AgentMoveToAgentMsg>>(),  MsgReceived<OnMessage<AgentMoveSpeedMsg>>(),
        MsgReceived<OnMessage<AgentTeleportMsg>>(),     MsgReceived<OnMessage<AgentRotationStopMsg>>(),
        MsgReceived<OnMessage<AgentRotateMsg>>(),       MsgReceived<OnMessage<AgentTeamTokenMsg>>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_GAME, MSG_DEFAULT_OWNER, SENT, ArrayLength(SENT), RECEIVED,
                       ArrayLength(RECEIVED));
}

void AgentSetConnection(MsgConn * conn) { AgentGetContext().conn = conn; }
