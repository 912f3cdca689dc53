// agtimer.h - a clock that fires what is due, in the order of time, then of ids.
//
// Each world of agents has one. The game's modules run timed work of their own on the server's clock:
//
//     struct Recharge : AgentTimer { void Fire() override { ...; AgentTimerSet(this, AgentGetTime() + 500); } };
//
// A timer is unlinked before it fires: who wants to go on links himself again. It may be deleted at any time. One that
// never lets time pass is dropped after some thousand times.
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
    u32 m_id;  // of two that are due together, the smaller one is first
};

class AgentTimerQueue {
public:
    ~AgentTimerQueue();

    u32 GetTime() const { return m_time; }
    void SetTime(u32 time);                    // all keep their distance to it
    u32 Link(AgentTimer * timer, u32 target);  // or moves it; what has passed is due now. Gives the delay
    // Of weeks that pass at once only the last minutes are lived through: somebody may walk round in circles all the time.
    // beforeLater: called when nothing more is due at this time; true: it has done something, look again.
    // Gives the delay to the next one, or ~0.
    u32 Advance(u32 ms, void (*beforeEach)(), bool (*beforeLater)());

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
