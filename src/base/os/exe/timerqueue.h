// timerqueue.h - the queue behind exetimer.h, without its thread.
//
// The thread that calls RunDueTimers runs the timers' procedures. Times are those of ExeTimeGetMs.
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
    bool hasLoggedNegativeDelay;
    bool isDestroyed;  // destroyed while its procedure is running
};

class CTimerQueue {
public:
    static constexpr u32 NO_TIMER = ~u32{0};

    // Returns true if the timer is now the first one, so that a waiting thread must wake up earlier.
    bool Set(ExeTimer * timer, i32 delayMs, u32 flags);
    void Destroy(ExeTimer * timer, bool waitForRun);
    u32 RunDueTimers();  // returns the milliseconds until the next timer, or NO_TIMER
    bool IsEmpty();

private:
    ExeTimer * TakeDueTimer(u32 * waitMs);
    void FinishTimerRun(ExeTimer * timer, i32 delayMs);
    i32 ReplaceNegativeDelay(ExeTimer * timer, i32 delayMs);

    CritSect m_lock;
    PriQ<ExeTimer, &ExeTimer::link, PriQTime> m_queue;
    ExeTimer * m_runningTimer = nullptr;
    u32 m_runningThreadId = 0;           // thread that runs m_runningTimer
    std::atomic<u32> m_finishedRuns{0};  // number of procedure calls that have returned
};
