// agint.h - the two worlds of a property context, and what their parts tell each other.
#pragma once
#include "engine/agent/agagent.h"
#include "engine/agent/agtrack.h"
#include "engine/services/bitarray2d.h"
#include <deque>
#include <functional>

struct MsgConn;

constexpr f32 AGENT_SPACING = 56;      // kept between two of a kind
constexpr u32 AGENT_STALL_MS = 1250;   // without a clock message: the prediction slows down
constexpr u32 AGENT_FREEZE_MS = 3250;  // ... and stands still

// How well everybody sees everybody else: from 0 to the number of his class's radii. He bumps only into those whom he sees
// as well as he can; who has no radii needs no more than 0.
class AgentSights {
public:
    u32 Get(u32 agent, u32 other) const { return m_levels.GetWord(agent / 16, other) >> agent % 16 * 2 & 3; }
    void Set(u32 agent, u32 other, u32 level);
    void Forget(u32 agent);  // whom he sees, and who sees him

private:
    BitArray2d m_levels;  // two bits each: a row for 16 who see, a word for each who is seen
};

struct AgentWorld {
    AgentTimerQueue timers;
    TArray<CAgent *> agents;  // by id; null: none
    AgentGrid grid;
    AgentSights sights;

    CAgent * Find(u32 agent) const { return agent < agents.Count() ? agents[agent] : nullptr; }
};

class AgentNotifyQueue {  // what modules will hear, outside of whatever happens now
public:
    void Post(const AgentNotifyMsg & msg, AgentNotifyFunc func) { m_waiting.Add({msg, func}); }
    void Flush();

private:
    struct Entry {
        AgentNotifyMsg msg;
        AgentNotifyFunc func;
    };
    TArray<Entry> m_waiting;
    TArray<Entry> m_ready;
    bool m_isFlushing = false;
};

struct AgentContext {
    ~AgentContext();

    AgentWorld worlds[AGENT_WORLDS];
    AgentNotifyQueue notices;
    AgentTracker tracker;
    AgentClassFactoryFunc factories[AGENT_DEFS] = {};
    Rect2f bounds = {};        // everybody stays inside
    i32 syncLag = 0;           // how far the prediction is behind
    u32 syncIdleMs = 0;        // since the last clock message
    u32 formerIdleMs = 0;      // ... at the last update
    u32 rateRemainder = 0;     // 32nds of a millisecond
    bool hasOtherMap = false;  // than the server
    MsgConn * conn = nullptr;
    BitArray near;  // what a query has found last

    // Messages that wait: each is applied when a clock is about to go on, after all that is due before.
    std::deque<std::function<void()>> updates;
};
AgentContext & AgentGetContext();

inline CAgent * AgentFind(AgentWorldId world, u32 agent) {
    return AgentGetContext().worlds[world].Find(agent);
}
AgentPoint AgentClamp(AgentPoint point);  // into the world
bool AgentIsInBounds(const Coord2f & point);
void AgentAdvance(AgentWorldId world, u32 ms);
void AgentClearWorlds(bool isTold);  // isTold: modules hear of it now, else with the next flush
