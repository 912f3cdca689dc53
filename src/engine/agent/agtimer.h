// agtimer.h - a clock with timers, which fire in the order of time, then of ids.
//
// Each world of agents has one. Game modules can run their own timers on the server's clock:
//
//     struct Recharge : AgentTimer { void Fire() override { ...; AgentTimerSet(this, AgentGetTime() + 500); } };
//
// A timer is unlinked before it fires; to repeat, it links itself again. It can be deleted at any time. A timer that
// never lets the time advance is dropped after some thousand calls.
#pragma once
#include "base/rtl/priq.h"

class AgentTimerQueue;

class AgentTimer {
public:
    explicit AgentTimer(u32 id = 0) : m_id(id) {}
    virtual ~AgentTimer() { Unlink(); }
    AgentTimer(const AgentTimer &) = delete;

    virtual void Fire() = 0;
    bool IsLinked() const { return m_queue != nullptr; }
    void Unlink();

private:
    friend class AgentTimerQueue;
    PriQLink m_link;
    AgentTimerQueue * m_queue = nullptr;
    u32 m_id;  // if two timers are due at the same time, the smaller id fires first
};

class AgentTimerQueue {
public:
    ~AgentTimerQueue();

    u32 GetTime() const { return m_time; }
    void SetTime(u32 time);  // timers keep their remaining delay
    // Also moves a linked timer; a past time is due immediately. Returns the delay.
    u32 Link(AgentTimer * timer, u32 dueTime);
    // Of very long intervals, only the last minutes are simulated, as timers may repeat endlessly. applyNextUpdate is
    // called when no more timers are due at the current time; it returns true if it has done something, which may
    // have added timers. Returns the delay to the next timer, or ~0.
    u32 Advance(u32 ms, void (*beforeEachTimer)(), bool (*applyNextUpdate)());

private:
    friend class AgentTimer;
    struct Order {
        struct Key {
            u32 time;
            u32 id;
        };
        static bool Before(const Key & a, const Key & b) {
            return a.time == b.time ? a.id < b.id : static_cast<i32>(a.time - b.time) < 0;
        }
    };

    PriQ<AgentTimer, &AgentTimer::m_link, Order> m_heap;
    u32 m_time = 0;
    bool m_isAdvancing = false;
};
