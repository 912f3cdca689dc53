#include "engine/agent/agmsg.h"
#include "base/rtl/log.h"
#include "engine/agent/agint.h"
#include <cmath>

// --- validation

static bool LogInvalidMessage(const char * what, u32 agent) {
    LogMsg(LOG_ERROR, "Ignored an invalid message about agent %u: %s", agent, what);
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

struct Twins {
    CAgent * sync;   // null: the agent does not exist in both worlds
    CAgent * async;  //
    explicit Twins(u32 agent) : sync(AgentFind(WORLD_SYNC, agent)), async(AgentFind(WORLD_ASYNC, agent)) {
        if (!sync || !async || sync->IsDestroying()) sync = async = nullptr;
    }
    template <class F>
    void ForBoth(const F & change) const {
        change(*sync);
        change(*async);
    }
};

// Changes an agent, then notifies the modules.
template <class F>
static bool ChangeAgent(u32 agent, const char * error, const F & change) {
    const Twins twins(agent);
    if (error || !twins.sync) return LogInvalidMessage(error ? error : "unknown agent", agent);
    change(twins);
    AgentGetContext().notifications.Flush();
    return true;
}

// --- clock

bool AgentApply(const AgentClockAdvanceMsg & message) {
    constexpr i32 MIN_LAG_MS = -10000, MAX_LAG_MS = 1000;
    AgentContext & context = AgentGetContext();
    if (static_cast<i32>(message.time) < 0) return LogInvalidMessage("negative time", 0);
    AgentTimerQueue &sync = context.worlds[WORLD_SYNC].timers, &async = context.worlds[WORLD_ASYNC].timers;
    AgentAdvance(WORLD_SYNC, message.time);
    context.syncIdleMs = 0;
    context.syncLagMs = static_cast<i32>(sync.GetTime() - async.GetTime());
    if (context.syncLagMs < MIN_LAG_MS || context.syncLagMs > MAX_LAG_MS) {
        AgentAdvance(WORLD_ASYNC, context.syncLagMs < 0 ? 0x7FFFFFFF : static_cast<u32>(context.syncLagMs));
        context.syncLagMs = 0;
    }
    context.notifications.Flush();
    return true;
}

bool AgentApply(const AgentClockSetMsg & message) {
    AgentContext & context = AgentGetContext();
    context.notifications.Flush();
    context.syncLagMs = 0;
    context.syncIdleMs = 0;
    context.worlds[WORLD_ASYNC].timers.SetTime(message.time);
    context.worlds[WORLD_SYNC].timers.SetTime(message.time);
    return true;
}

// --- adding and removing agents

static const char * FindAddError(const AgentAddMsg & add) {
    const AgentContext & context = AgentGetContext();
    if (MathRectIsEmpty(context.bounds)) return "no map is loaded";
    if (!add.agent || add.agent >= AGENT_IDS) return "invalid id";
    if (AgentFind(WORLD_SYNC, add.agent)) return "it already exists";
    if (!add.def || add.def >= AGENT_DEFS || !context.factories[add.def]) return "unknown kind of agent";
    if (!IsInBounds(add.position) || !IsValidDirection(add.direction) || add.facing > AGENT_FACING_MASK)
        return "invalid position or direction";
    if (!IsValidSpeed(add.maxSpeed) || !IsValidMoveSpeed(add.moveSpeed)) return "invalid speed";
    if (!IsValidRadius(add.boundingRadius) || !(add.teamRadius >= 0 && add.teamRadius <= add.boundingRadius))
        return "invalid radius";
    if (add.timeStopMovement &&
        !(IsFinite(add.velocity) && IsInBounds(add.targetPosition) && IsInBounds(add.segmentPosition)))
        return "invalid movement";
    return nullptr;
}

bool AgentApply(const AgentAddMsg & message) {
    AgentContext & context = AgentGetContext();
    context.notifications.Flush();
    if (const char * error = FindAddError(message)) return LogInvalidMessage(error, message.agent);
    // The removal notification deletes the agent, so there must be a handler.
    AgentClient client = {.notify = [](const AgentNotifyMsg &) {}};
    context.factories[message.def](message.agent, message.ownerData, &client);
    const u32 serverTime = AgentGetTime();
    for (const AgentWorldId id : {WORLD_SYNC, WORLD_ASYNC}) {
        AgentWorld & world = context.worlds[id];
        AgentAddMsg add = message;
        for (u32 * time : {&add.timeStopMovement, &add.timeStopRotation})
            if (*time && !(*time += world.timers.GetTime() - serverTime)) *time = 1;
        while (world.agents.Count() <= message.agent) world.agents.Add(nullptr);
        world.agents[message.agent] = new CAgent(id, add, client);
    }
    context.notifications.Post({NOTIFY_CREATE, message.agent, message.def, client.object, 0, 0, nullptr, 0},
                               client.notify);
    for (AgentWorld & world : context.worlds) {
        world.agents[message.agent]->EnterOrLeaveGrid();
        context.tracker.OnMove(*world.agents[message.agent]);
    }
    context.notifications.Flush();
    return true;
}

bool AgentApply(const AgentRemoveMsg & message) {
    return ChangeAgent(message.agent, nullptr,
                       [](const Twins & twins) { twins.ForBoth([](CAgent & agent) { agent.Remove(); }); });
}

bool AgentApply(const AgentServerEventMsg & message) {
    if (!message.agent) {
        AgentClearWorlds(false);
        return true;
    }
    const CAgent * agent = AgentFind(WORLD_SYNC, message.agent);
    if (!agent || agent->IsDestroying()) return true;
    AgentNotifyQueue & notifications = AgentGetContext().notifications;
    notifications.Post({NOTIFY_SERVER_EVENT, agent->id, agent->def, agent->client.object, agent->id,
                        agent->def, agent->client.object, message.param},
                       agent->client.notify);
    notifications.Flush();
    return true;
}

bool AgentApply(const AgentPositionCheckMsg & message) {
    const CAgent * agent = AgentFind(WORLD_SYNC, message.agent);
    if (!agent) return LogInvalidMessage("unknown agent", message.agent);
    if (agent->PositionChecksum() != message.checksum && !AgentGetContext().isOtherMap)
        LogMsg(LOG_ERROR, "Agent %u position out of sync with server", message.agent);
    return true;
}

// --- properties

bool AgentApply(const AgentOwnerDataMsg & message) {
    return ChangeAgent(message.agent, nullptr, [&](const Twins & twins) {
        twins.ForBoth([&](CAgent & agent) { agent.ownerData = message.ownerData; });
    });
}
bool AgentApply(const AgentFlagsMsg & message) {
    return ChangeAgent(message.agent, nullptr, [&](const Twins & twins) {
        twins.ForBoth([&](CAgent & agent) { agent.SetFlags(message.flags); });
    });
}
bool AgentApply(const AgentTeamTokenMsg & message) {
    return ChangeAgent(message.agent, nullptr, [&](const Twins & twins) {
        twins.ForBoth([&](CAgent & agent) { agent.SetTeamToken(message.teamToken); });
    });
}
bool AgentApply(const AgentMaxSpeedMsg & message) {
    return ChangeAgent(message.agent, IsValidSpeed(message.maxSpeed) ? nullptr : "invalid speed",
                       [&](const Twins & twins) {
                           twins.ForBoth([&](CAgent & agent) { agent.SetMaxSpeed(message.maxSpeed); });
                       });
}

// --- movement: the tracker then moves the predicted agents

static bool MoveServerAgent(u32 agent, const AgentPoint & target, u32 targetAgent, u32 currentPlane) {
    return ChangeAgent(agent, IsInBounds({target.x, target.y}) ? nullptr : "target outside of the map",
                       [&](const Twins & twins) { twins.sync->MoveTo(target, targetAgent, currentPlane); });
}
bool AgentApply(const AgentMoveToPointMsg & message) {
    return MoveServerAgent(message.agent, {message.position.x, message.position.y, message.plane}, 0,
                           message.currentPlane);
}
bool AgentApply(const AgentMoveToAgentMsg & message) {
    return MoveServerAgent(message.agent, {message.position.x, message.position.y, message.plane},
                           message.targetAgent, message.currentPlane);
}
bool AgentApply(const AgentMoveSpeedMsg & message) {
    const bool isValid = IsValidMoveSpeed(message.moveSpeed) && message.facing <= AGENT_FACING_MASK;
    return ChangeAgent(message.agent, isValid ? nullptr : "invalid speed", [&](const Twins & twins) {
        twins.sync->SetMoveSpeed(message.moveSpeed, message.facing);
    });
}
bool AgentApply(const AgentStopMsg & message) {
    return ChangeAgent(message.agent, nullptr, [&](const Twins & twins) {
        // The message ends an earlier movement, not that of the player.
        const bool isOutdated = AgentGetContext().tracker.HasJustTakenControl(message.agent);
        twins.sync->Stop();
        if (!isOutdated) twins.async->Stop();
    });
}
bool AgentApply(const AgentTeleportMsg & message) {
    const AgentPoint point = {message.position.x, message.position.y, message.plane};
    return ChangeAgent(message.agent, IsInBounds(message.position) ? nullptr : "position outside of the map",
                       [&](const Twins & twins) {
                           twins.ForBoth([&](CAgent & agent) { agent.Place(point); });
                           AgentTrackRelease(message.agent);  // this also deletes the recorded path
                       });
}

// --- direction: the controlled agent looks where the player wants

template <class F>
static bool ChangeDirection(u32 id, const char * error, const F & change) {
    return ChangeAgent(id, error, [&](const Twins & twins) {
        change(*twins.sync);
        if (!AgentGetContext().tracker.IsControlledAgent(id)) change(*twins.async);
    });
}
bool AgentApply(const AgentFacingMsg & message) {
    return ChangeDirection(message.agent, IsValidDirection(message.direction) ? nullptr : "invalid direction",
                           [&](CAgent & agent) { agent.SetFacing(message.direction, message.facing); });
}
bool AgentApply(const AgentRotationStopMsg & message) {
    return ChangeDirection(message.agent, nullptr, [](CAgent & agent) { agent.StopRotation(); });
}
bool AgentApply(const AgentRotateMsg & message) {
    const bool isValid = !std::isnan(message.targetAngle) && message.rotationRate > 0;
    return ChangeDirection(message.agent, isValid ? nullptr : "invalid rotation", [&](CAgent & agent) {
        agent.Rotate(message.targetAngle, AgentClampRate(message.rotationRate));
    });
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
bool AgentGetState(u32 agent, AgentAddMsg * message) {
    const CAgent * instance = AgentFind(WORLD_SYNC, agent);
    if (instance) instance->Describe(message);
    return instance != nullptr;
}

// --- connection

template <class Msg>
static bool OnMessage(const Msg & message) {
    return AgentApply(message);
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
    MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}

void AgentSetConnection(MsgConn * conn) { AgentGetContext().conn = conn; }
