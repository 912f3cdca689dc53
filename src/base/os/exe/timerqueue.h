// timerqueue.h - timers in the order of their times: what exetimer.h offers, without a thread.
//
// Whoever calls Run becomes the thread of the procedures for that time. The clock is ExeTimeGetMs.
#pragma once
#include "base/os/exe/exetimer.h"
#include "base/os/system/lock.h"
#include "base/rtl/priq.h"
#include <atomic>

struct ExeTimer {
    PriQLink link;
    ExeTimerProc proc;
    void * param;
    PropContext * context;
    bool hasLogged;    // that it asked for a negative time
    bool isDestroyed;  // while its procedure ran
};

class CTimerQueue {
public:
    static constexpr u32 NOTHING = ~u32{0};

    // True: the timer is the first one now, so a sleep until the previous first one is too long.
    bool Set(ExeTimer * timer, i32 delayMs, u32 flags);
    void Destroy(ExeTimer * timer, bool wait);
    u32 Run();  // gives the milliseconds until the next one, or NOTHING
    bool IsEmpty();

private:
    ExeTimer * Begin(u32 * waitMs);
    void End(ExeTimer * timer, i32 delayMs);
    i32 CheckDelay(ExeTimer * timer, i32 delayMs);

    CritSect m_lock;
    PriQ<ExeTimer, &ExeTimer::link, PriQTime> m_queue;
    ExeTimer * m_running = nullptr;
    u32 m_runner = 0;            // thread of the running procedure
    std::atomic<u32> m_runs{0};  // how many have ended
};
