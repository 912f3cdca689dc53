// evttimer.h - one-shot timers of a context, on its own clock.
#pragma once
#include "base/rtl/priq.h"
#include "engine/event/event.h"

class EventTimers {  // only for the context's thread
public:
    ~EventTimers() { Clear(); }
    void Clear();
    void AddTimer(u32 nowMs, f32 seconds, EventHandlerProc handler, void * param);
    void RemoveTimer(EventHandlerProc handler, void * param);  // removes the first timer that matches, if any
    void RunDueTimers(u32 nowMs);  // fires all due timers, including those that are set meanwhile
    bool GetNextDueTime(u32 * dueMs) const;

private:
    struct Timer {
        EventHandlerProc handler;
        void * param;
        u32 startMs;
        u32 runNumber;    // number of the Run call during which it was set
        u32 chainLength;  // number of timers in that call that set each other before this one
        PriQLink link;
    };
    PriQ<Timer, &Timer::link, PriQTime> m_timers;
    u32 m_runNumber = 0;
    u32 m_chainLength = 0;
};
