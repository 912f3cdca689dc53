#include "engine/agent/agtimer.h"
#include <algorithm>
#include <utility>

void AgentTimer::Unlink() {
    if (AgentTimerQueue * queue = std::exchange(m_queue, nullptr)) queue->m_heap.Remove(this);
}

AgentTimerQueue::~AgentTimerQueue() {
    while (AgentTimer * timer = m_heap.Head()) timer->Unlink();
}

void AgentTimerQueue::SetTime(u32 time) {
    // All timers keep their remaining delay.
    struct Delayed {
        AgentTimer * timer;
        u32 delay;
    };
    TArray<Delayed> timers;
    while (AgentTimer * timer = m_heap.Head()) {
        timers.Add({timer, m_heap.HeadKey().time - m_time});
        timer->Unlink();
    }
    m_time = time;
    for (const auto & [timer, delay] : timers) Link(timer, m_time + delay);
}

u32 AgentTimerQueue::Link(AgentTimer * timer, u32 dueTime) {
    const u32 delay = static_cast<u32>(std::max(static_cast<i32>(dueTime - m_time), 0));
    timer->Unlink();
    timer->m_queue = this;
    m_heap.Insert(timer, {m_time + delay, timer->m_id});
    return delay;
}

u32 AgentTimerQueue::Advance(u32 ms, void (*beforeEachTimer)(), bool (*applyNextUpdate)()) {
    constexpr u32 MAX_CALLS_PER_TIME = 4096, MAX_INTERVAL_MS = 300000, NO_TIMER = ~0u;
    u32 callCount = 0;  // at the current time
    if (!VERIFY(!m_isAdvancing && static_cast<i32>(ms) >= 0)) return NO_TIMER;
    if (ms > MAX_INTERVAL_MS) {
        SetTime(m_time + ms - MAX_INTERVAL_MS);  // no timer fires in the skipped time
        ms = MAX_INTERVAL_MS;
    }
    m_isAdvancing = true;
    for (;;) {
        beforeEachTimer();
        AgentTimer * timer = m_heap.Head();
        const u32 delay = timer ? m_heap.HeadKey().time - m_time : NO_TIMER;
        // Pending updates precede timers that are not due yet.
        if (delay && applyNextUpdate()) continue;
        if (!timer || delay > ms) break;
        if (delay) callCount = 0;
        m_time += delay;
        ms -= delay;
        timer->Unlink();
        if (VERIFY(++callCount < MAX_CALLS_PER_TIME)) timer->Fire();
    }
    m_time += ms;
    m_isAdvancing = false;
    return m_heap.IsEmpty() ? NO_TIMER : m_heap.HeadKey().time - m_time;  // delay of the next timer
}
