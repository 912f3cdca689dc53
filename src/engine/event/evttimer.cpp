#include "engine/event/evttimer.h"
#include "base/rtl/time.h"

// Limits timers that set each other without a delay: they would block the thread.
static constexpr u32 MAX_CHAIN_LENGTH = 1000;

void EventTimers::Clear() {
    while (Timer * timer = m_timers.PopHead()) delete timer;
}

void EventTimers::AddTimer(u32 nowMs, f32 seconds, EventHandlerProc handler, void * param) {
    constexpr i32 MAX_DELAY_MS = 0x7FFFFF80;  // later times would count as past
    const f32 ms = seconds * 1000;
    const i32 delay = ms > -MAX_DELAY_MS && ms < MAX_DELAY_MS ? static_cast<i32>(ms)
                      : ms > 0                                ? MAX_DELAY_MS
                                                              : 0;
    m_timers.Insert(new Timer{.handler = handler,
                              .param = param,
                              .startMs = nowMs,
                              .runNumber = m_runNumber,
                              .chainLength = m_chainLength,
                              .link = {}},
                    nowMs + static_cast<u32>(delay));
}

void EventTimers::RemoveTimer(EventHandlerProc handler, void * param) {
    for (u32 i = 0; i < m_timers.Count(); ++i) {
        Timer * timer = m_timers.At(i);
        if (timer->handler != handler || timer->param != param) continue;
        m_timers.Remove(timer);
        delete timer;
        return;
    }
}

void EventTimers::RunDueTimers(u32 nowMs) {
    ++m_runNumber;
    while (!m_timers.IsEmpty() && !TimeIsBefore(nowMs, m_timers.HeadKey())) {
        const Timer timer = *m_timers.Head();
        // Counts timers that started each other in this step.
        m_chainLength = timer.runNumber == m_runNumber ? timer.chainLength + 1 : 1;
        if (!VERIFY(m_chainLength <= MAX_CHAIN_LENGTH)) break;  // the others wait for the next step
        const EventTimerData data = {timer.param, static_cast<f32>(nowMs - timer.startMs) / 1000};
        delete m_timers.PopHead();
        const EventHdr hdr = {.isReplayed = false,
                              .isExternal = false,
                              .id = EVENT_TIMER,
                              .bytes = sizeof(data),
                              .stop = nullptr,
                              .param = nullptr};
        timer.handler(&hdr, &data);
    }
    m_chainLength = 0;
}

bool EventTimers::GetNextDueTime(u32 * dueMs) const {
    if (m_timers.IsEmpty()) return false;
    *dueMs = m_timers.HeadKey();
    return true;
}
