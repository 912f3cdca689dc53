// agint.h - the agents of a property context. Internal to src/engine/agent.
#pragma once
#include "engine/agent/agagent.h"
#include "engine/agent/agtrack.h"
#include "engine/services/bitarray2d.h"
#include <deque>
#include <functional>

struct MsgConn;

constexpr f32 AGENT_SPACING = 56;      // minimum distance between agents of the same kind
constexpr u32 AGENT_STALL_MS = 1250;   // without a clock message, the prediction slows down
constexpr u32 AGENT_FREEZE_MS = 3250;  // without a clock message, it has stopped

// How well agents see each other: from 0 to the number of the viewer's sight radii. An agent only collides with
// others that it sees at its highest level. Without sight radii, that level is 0.
class AgentSights {
public:
    u32 Get(u32 viewer, u32 target) const {
        const u32 shift = viewer % VIEWERS_PER_ROW * LEVEL_BITS;
        return m_levels.GetWord(viewer / VIEWERS_PER_ROW, target) >> shift & LEVEL_MASK;
    }
    void Set(u32 viewer, u32 target, u32 level);
    void RemoveAgent(u32 agent);  // as viewer and as target

private:
    static constexpr u32 LEVEL_BITS = 2, LEVEL_MASK = 3, VIEWERS_PER_ROW = 32 / LEVEL_BITS;
    BitArray2d m_levels;  // one word per target
};

struct AgentWorld {
    AgentTimerQueue timers;
    TArray<CAgent *> agents;  // by id; may be null
    AgentGrid grid;
    AgentSights sightLevels;

    CAgent * Find(u32 agent) const { return agent < agents.Count() ? agents[agent] : nullptr; }
};

class AgentNotifyQueue {  // delivers notifications to modules after the current change is complete
public:
    void Post(const AgentNotifyMsg & msg, AgentNotifyFunc func) { m_pending.Add({msg, func}); }
    void Flush();

private:
    struct Entry {
        AgentNotifyMsg msg;
        AgentNotifyFunc func;
    };
    TArray<Entry> m_pending;
    TArray<Entry> m_inDelivery;
    bool m_isFlushing = false;
};

struct AgentContext {
    ~AgentContext();

    AgentWorld worlds[AGENT_WORLDS];
    AgentNotifyQueue notifications;
    AgentTracker tracker;
    AgentClassFactoryFunc factories[AGENT_DEFS] = {};
    Rect2f bounds = {};                 // agents are clamped to them
    i32 syncLagMs = 0;                  // how far the predicted clock is behind the server's
    u32 syncIdleMs = 0;                 // since the last clock message
    u32 previousIdleMs = 0;             // at the previous update
    u32 rateRemainder = 0;              // in 1/32 ms
    bool isServerMapDifferent = false;  // the server has another map
    MsgConn * conn = nullptr;
    BitArray nearbyAgents;  // result of the last grid query

    // Pending messages. One is applied before a clock advances, after all timers that are due earlier.
    std::deque<std::function<void()>> updates;
};
AgentContext & AgentGetContext();

inline CAgent * AgentFind(AgentWorldId world, u32 agent) {
    return AgentGetContext().worlds[world].Find(agent);
}
AgentPoint AgentClamp(AgentPoint point);  // limits the point to the bounds of the world
bool AgentIsInBounds(const Coord2f & point);
void AgentAdvance(AgentWorldId world, u32 ms);
enum AgentNotifyTime : bool {
    AGENT_NOTIFY_LATER,  // with the next flush
    AGENT_NOTIFY_NOW,
};
void AgentClearWorlds(AgentNotifyTime notifyTime);
