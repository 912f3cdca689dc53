// evttimer.h - a context's one-shot timers, in the context's own milliseconds.
#pragma once
#include "base/rtl/priq.h"
#include "engine/event/event.h"

class EventTimers {  // on the context's thread alone
public:
    ~EventTimers() { Clear(); }
    void Clear();
    void Add(u32 nowMs, f32 seconds, EventHandlerProc handler, void * param);
    void Kill(EventHandlerProc handler, void * param);  // the first that matches; harmless when it has fired
    void Run(u32 nowMs);                                // fires all that are due, also those set meanwhile
    bool Peek(u32 * dueMs) const;

private:
    struct Timer {
        EventHandlerProc handler;
        void * param;
        u32 startMs;
        u32 run;    // in which run it was set
        u32 round;  // how many timers of that run set each other before it
        PriQLink link;
    };
    PriQ<Timer, &Timer::link, PriQTime> m_timers;
    u32 m_run = 0;
    u32 m_round = 0;
};
