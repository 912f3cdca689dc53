#include "engine/agent/agmsg.h"
#include "base/rtl/log.h"
#include "engine/agent/agint.h"
#include <cmath>

// --- checks

static bool Refuse(const char * what, u32 agent) {
    LogMsg(LOG_ERROR, "A message about agent %u is ignored: %s", agent, what);
    return true;
}

static bool IsSpeed(f32 speed) { return speed >= 0 && speed <= 100000; }  // also false for what is no number
static bool IsMoveSpeed(f32 speed) { return speed >= AGENT_MIN_MOVE_SPEED && speed <= AGENT_MAX_MOVE_SPEED; }
static bool IsRadius(f32 radius) { return radius >= 0 && radius <= 2048; }
static bool IsPlace(const Coord2f & point) { return AgentIsInBounds(point); }
static bool IsVector(const Coord2f & vector) { return std::isfinite(vector.x) && std::isfinite(vector.y); }
// Of any length whose square is a number still, also several times over.
static bool IsDirection(const Coord2f & vector) {
    constexpr f32 LONGEST = 100000;
    return std::fabs(vector.x) <= LONGEST && std::fabs(vector.y) <= LONGEST;
}

f32 AgentClampRate(f32 rate) {
    constexpr f32 SLOWEST = 0.03141593f, FASTEST = 62.831856f;
    return std::max(std::min(rate, FASTEST), SLOWEST);
}

struct Twins {
    CAgent * sync;   // null: neither is there
    CAgent * async;  //
    explicit Twins(u32 agent) : sync(AgentFind(WORLD_SYNC, agent)), async(AgentFind(WORLD_ASYNC, agent)) {
        if (!sync || !async || sync->IsDestroying()) sync = async = nullptr;
    }
    template <class F>
    void Both(const F & change) const {
        change(*sync);
        change(*async);
    }
};

// Both worlds, then whoever wants to know.
template <class F>
static bool Change(u32 agent, const char * fault, const F & change) {
    const Twins twins(agent);
    if (fault || !twins.sync) return Refuse(fault ? fault : "nobody is there", agent);
    change(twins);
    AgentGetContext().notices.Flush();
    return true;
}

// --- the clock

bool AgentApply(const AgentClockAdvanceMsg & message) {
    constexpr i32 AHEAD_MS = -10000, BEHIND_MS = 1000;
    AgentContext & context = AgentGetContext();
    if (static_cast<i32>(message.time) < 0) return Refuse("time goes backward", 0);
    AgentTimerQueue &sync = context.worlds[WORLD_SYNC].timers, &async = context.worlds[WORLD_ASYNC].timers;
    AgentAdvance(WORLD_SYNC, message.time);
    context.syncIdleMs = 0;
    context.syncLag = static_cast<i32>(sync.GetTime() - async.GetTime());
    if (context.syncLag < AHEAD_MS || context.syncLag > BEHIND_MS) {
        AgentAdvance(WORLD_ASYNC, context.syncLag < 0 ? 0x7FFFFFFF : static_cast<u32>(context.syncLag));
        context.syncLag = 0;
    }
    context.notices.Flush();
    return true;
}

bool AgentApply(const AgentClockSetMsg & message) {
    AgentContext & context = AgentGetContext();
    context.notices.Flush();
    context.syncLag = 0;
    context.syncIdleMs = 0;
    context.worlds[WORLD_ASYNC].timers.SetTime(message.time);
    context.worlds[WORLD_SYNC].timers.SetTime(message.time);
    return true;
}

// --- coming and going

static const char * FindFault(const AgentAddMsg & add) {
    const AgentContext & context = AgentGetContext();
    if (MathRectIsEmpty(context.bounds)) return "there is no map yet";
    if (!add.agent || add.agent >= AGENT_IDS) return "it has no such number";
    if (AgentFind(WORLD_SYNC, add.agent)) return "it is there already";
    if (!add.def || add.def >= AGENT_DEFS || !context.factories[add.def]) return "nobody knows its kind";
    if (!IsPlace(add.position) || !IsDirection(add.direction) || add.facing > AGENT_FACING_MASK)
        return "it has no place";
    if (!IsSpeed(add.maxSpeed) || !IsMoveSpeed(add.moveSpeed)) return "its speed is none";
    if (!IsRadius(add.boundingRadius) || !(add.teamRadius >= 0 && add.teamRadius <= add.boundingRadius))
        return "its size is none";
    if (add.timeStopMovement &&
        !(IsVector(add.velocity) && IsPlace(add.targetPosition) && IsPlace(add.segmentPosition)))
        return "its way is none";
    return nullptr;
}

bool AgentApply(const AgentAddMsg & message) {
    AgentContext & context = AgentGetContext();
    context.notices.Flush();
    if (const char * fault = FindFault(message)) return Refuse(fault, message.agent);
    // An agent ends with its last notice, also where nobody listens.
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
    context.notices.Post({NOTIFY_CREATE, message.agent, message.def, client.object, 0, 0, nullptr, 0},
                         client.notify);
    for (AgentWorld & world : context.worlds) {
        world.agents[message.agent]->EnterGrid();
        context.tracker.OnMove(*world.agents[message.agent]);
    }
    context.notices.Flush();
    return true;
}

bool AgentApply(const AgentRemoveMsg & message) {
    return Change(message.agent, nullptr,
                  [](const Twins & twins) { twins.Both([](CAgent & agent) { agent.Remove(); }); });
}

bool AgentApply(const AgentServerEventMsg & message) {
    if (!message.agent) {
        AgentClearWorlds(false);
        return true;
    }
    const CAgent * agent = AgentFind(WORLD_SYNC, message.agent);
    if (!agent || agent->IsDestroying()) return true;
    AgentNotifyQueue & notices = AgentGetContext().notices;
    notices.Post({NOTIFY_SERVER_EVENT, agent->id, agent->def, agent->client.object, agent->id, agent->def,
                  agent->client.object, message.param},
                 agent->client.notify);
    notices.Flush();
    return true;
}

bool AgentApply(const AgentPositionCheckMsg & message) {
    const CAgent * agent = AgentFind(WORLD_SYNC, message.agent);
    if (!agent) return Refuse("nobody is there", message.agent);
    if (agent->PositionChecksum() != message.checksum && !AgentGetContext().hasOtherMap)
        LogMsg(LOG_ERROR, "Agent %u position out of sync with server", message.agent);
    return true;
}

// --- what he is

bool AgentApply(const AgentOwnerDataMsg & message) {
    return Change(message.agent, nullptr, [&](const Twins & twins) {
        twins.Both([&](CAgent & agent) { agent.ownerData = message.ownerData; });
    });
}
bool AgentApply(const AgentFlagsMsg & message) {
    return Change(message.agent, nullptr, [&](const Twins & twins) {
        twins.Both([&](CAgent & agent) { agent.SetFlags(message.flags); });
    });
}
bool AgentApply(const AgentTeamTokenMsg & message) {
    return Change(message.agent, nullptr, [&](const Twins & twins) {
        twins.Both([&](CAgent & agent) { agent.SetTeamToken(message.teamToken); });
    });
}
bool AgentApply(const AgentMaxSpeedMsg & message) {
    return Change(message.agent, IsSpeed(message.maxSpeed) ? nullptr : "a speed that is none",
                  [&](const Twins & twins) {
                      twins.Both([&](CAgent & agent) { agent.SetMaxSpeed(message.maxSpeed); });
                  });
}

// --- walking: the prediction follows through the tracker

static bool Move(u32 agent, const AgentPoint & target, u32 targetAgent, u32 currentPlane) {
    return Change(agent, IsPlace({target.x, target.y}) ? nullptr : "a way out of the world",
                  [&](const Twins & twins) { twins.sync->MoveTo(target, targetAgent, currentPlane); });
}
bool AgentApply(const AgentMoveToPointMsg & message) {
    return Move(message.agent, {message.position.x, message.position.y, message.plane}, 0,
                message.currentPlane);
}
bool AgentApply(const AgentMoveToAgentMsg & message) {
    return Move(message.agent, {message.position.x, message.position.y, message.plane}, message.targetAgent,
                message.currentPlane);
}
bool AgentApply(const AgentMoveSpeedMsg & message) {
    const bool isSound = IsMoveSpeed(message.moveSpeed) && message.facing <= AGENT_FACING_MASK;
    return Change(message.agent, isSound ? nullptr : "a speed that is none",
                  [&](const Twins & twins) { twins.sync->SetMoveSpeed(message.moveSpeed, message.facing); });
}
bool AgentApply(const AgentStopMsg & message) {
    return Change(message.agent, nullptr, [&](const Twins & twins) {
        const bool isOver = AgentGetContext().tracker.IsJustTaken(message.agent);  // what it ends
        twins.sync->Stop();
        if (!isOver) twins.async->Stop();
    });
}
bool AgentApply(const AgentTeleportMsg & message) {
    const AgentPoint point = {message.position.x, message.position.y, message.plane};
    return Change(message.agent, IsPlace(message.position) ? nullptr : "a place out of the world",
                  [&](const Twins & twins) {
                      twins.Both([&](CAgent & agent) { agent.Place(point); });
                      AgentTrackRelease(message.agent);  // and nobody remembers where he was
                  });
}

// --- looking: the player's own character looks where the player wants

template <class F>
static bool Turn(u32 id, const char * fault, const F & turn) {
    return Change(id, fault, [&](const Twins & twins) {
        turn(*twins.sync);
        if (!AgentGetContext().tracker.IsOwn(id)) turn(*twins.async);
    });
}
bool AgentApply(const AgentFacingMsg & message) {
    return Turn(message.agent, IsDirection(message.direction) ? nullptr : "a direction that is none",
                [&](CAgent & agent) { agent.SetFacing(message.direction, message.facing); });
}
bool AgentApply(const AgentRotationStopMsg & message) {
    return Turn(message.agent, nullptr, [](CAgent & agent) { agent.StopRotation(); });
}
bool AgentApply(const AgentRotateMsg & message) {
    const bool isSound = !std::isnan(message.targetAngle) && message.rotationRate > 0;
    return Turn(message.agent, isSound ? nullptr : "a turn that is none", [&](CAgent & agent) {
        agent.Rotate(message.targetAngle, AgentClampRate(message.rotationRate));
    });
}

// --- a server's questions

AgentPoint AgentGetServerPosition(u32 agent) {
    const CAgent * found = AgentFind(WORLD_SYNC, agent);
    return found ? found->PointAt(AgentGetTime()) : AgentPoint{};
}
bool AgentIsServerMoving(u32 agent) {
    const CAgent * found = AgentFind(WORLD_SYNC, agent);
    return found && found->IsMoving();
}
u32 AgentGetServerChecksum(u32 agent) {
    const CAgent * found = AgentFind(WORLD_SYNC, agent);
    return found ? found->PositionChecksum() : 0;
}
bool AgentGetState(u32 agent, AgentAddMsg * message) {
    const CAgent * found = AgentFind(WORLD_SYNC, agent);
    if (found) found->Describe(message);
    return found != nullptr;
}

// --- the connection

template <class Record>
static bool OnRecord(const Record & message) {
    return AgentApply(message);
}

void AgentRegisterMessages() {
    static constexpr MsgDef SENT[] = {MsgSent<AgentClockStalled>(), MsgSent<AgentClockResumed>()};
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<OnRecord<AgentClockAdvanceMsg>>(), MsgReceived<OnRecord<AgentClockSetMsg>>(),
        MsgReceived<OnRecord<AgentAddMsg>>(),          MsgReceived<OnRecord<AgentRemoveMsg>>(),
        MsgReceived<OnRecord<AgentServerEventMsg>>(),  MsgReceived<OnRecord<AgentPositionCheckMsg>>(),
        MsgReceived<OnRecord<AgentOwnerDataMsg>>(),    MsgReceived<OnRecord<AgentFacingMsg>>(),
        MsgReceived<OnRecord<AgentFlagsMsg>>(),        MsgReceived<OnRecord<AgentMaxSpeedMsg>>(),
        MsgReceived<OnRecord<AgentStopMsg>>(),         MsgReceived<OnRecord<AgentMoveToPointMsg>>(),
        MsgReceived<OnRecord<AgentMoveToAgentMsg>>(),  MsgReceived<OnRecord<AgentMoveSpeedMsg>>(),
        MsgReceived<OnRecord<AgentTeleportMsg>>(),     MsgReceived<OnRecord<AgentRotationStopMsg>>(),
        MsgReceived<OnRecord<AgentRotateMsg>>(),       MsgReceived<OnRecord<AgentTeamTokenMsg>>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}

void AgentSetConnection(MsgConn * conn) { AgentGetContext().conn = conn; }
