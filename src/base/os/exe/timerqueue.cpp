#include "base/os/exe/timerqueue.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"

static constexpr i32 NEGATIVE_DELAY_MS = 120000;  // replaces invalid negative delays

i32 CTimerQueue::ReplaceNegativeDelay(ExeTimer * timer, i32 delayMs) {
    if (delayMs >= TIMER_NEVER) return delayMs;
    if (!timer->hasLoggedNegativeDelay)
        LogMsg(LOG_ERROR, "ExeTimer: negative sleep from %p", reinterpret_cast<void *>(timer->proc));
    timer->hasLoggedNegativeDelay = true;
    return NEGATIVE_DELAY_MS;
}

bool CTimerQueue::Set(ExeTimer * timer, i32 delayMs, u32 flags) {
    CritSectGuard guard(&m_lock);
    if (timer->isDestroyed) return false;  // destroyed by its procedure, which is still running
    const bool isQueued = timer->link.IsLinked();
    delayMs = ReplaceNegativeDelay(timer, delayMs);
    if (delayMs == TIMER_NEVER) {
        if (isQueued && !(flags & TIMER_ONLY_EARLIER)) m_queue.Remove(timer);
        return false;
    }
    const u32 dueMs = ExeTimeGetMs() + static_cast<u32>(delayMs);
    if (!isQueued)
        m_queue.Insert(timer, dueMs);
    else if (!(flags & TIMER_ONLY_EARLIER) || ExeTimeDiff(m_queue.GetKey(timer), dueMs) > 0)
        m_queue.Update(timer, dueMs);
    return m_queue.Head() == timer;  // true: the timer thread must wake up for it
}

void CTimerQueue::Destroy(ExeTimer * timer, bool waitForRun) {
    bool isRunning;
    u32 finishedRuns;
    {
        CritSectGuard guard(&m_lock);
        ASSERT(!timer->isDestroyed);
        timer->isDestroyed = true;
        if (timer->link.IsLinked()) m_queue.Remove(timer);
        isRunning = m_runningTimer == timer;
        finishedRuns = m_finishedRuns;
        if (isRunning && m_runningThreadId == HostThreadCurrentId()) return;  // called by its own procedure
    }
    if (!isRunning) delete timer;  // otherwise FinishTimerRun deletes it
    if (waitForRun && isRunning) m_finishedRuns.wait(finishedRuns);
}

ExeTimer * CTimerQueue::TakeDueTimer(u32 * waitMs) {
    CritSectGuard guard(&m_lock);
    ExeTimer * const timer = m_queue.Head();
    *waitMs = NO_TIMER;
    if (!timer) return nullptr;
    const i32 remainingMs = ExeTimeDiff(m_queue.HeadKey(), ExeTimeGetMs());
    if (remainingMs > 0) {
        *waitMs = static_cast<u32>(remainingMs);
        return nullptr;
    }
    m_queue.Remove(timer);
    m_runningTimer = timer;
    m_runningThreadId = HostThreadCurrentId();
    return timer;
}

void CTimerQueue::FinishTimerRun(ExeTimer * timer, i32 delayMs) {
    bool isDestroyed;
    {
        CritSectGuard guard(&m_lock);
        m_runningTimer = nullptr;
        ++m_finishedRuns;
        isDestroyed = timer->isDestroyed;
        // The procedure may also have set its own timer: the earlier time is used.
        if (!isDestroyed && delayMs != TIMER_NEVER) Set(timer, delayMs, TIMER_ONLY_EARLIER);
    }
    if (isDestroyed) delete timer;
    m_finishedRuns.notify_all();
}

u32 CTimerQueue::RunDueTimers() {
    u32 waitMs;
    while (ExeTimer * const timer = TakeDueTimer(&waitMs)) {
        const PropContextScope scope(timer->context);
        FinishTimerRun(timer, timer->proc(timer->param));
    }
    return waitMs;
}

bool CTimerQueue::IsEmpty() {
    CritSectGuard guard(&m_lock);
    return m_queue.IsEmpty();
}
