#include "base/os/exe/exetimer.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/ops.h"
#include "base/os/exe/timerqueue.h"

static CTimerQueue s_timers;
static CritSect s_threadLock;
static HostThread * s_thread;
static HostEvent s_wakeEvent;
static std::atomic<bool> s_isShuttingDown;

static u32 TimerMain(void *) {
    while (!s_isShuttingDown) s_wakeEvent.Wait(s_timers.RunDueTimers());
    return 0;
}

static void StartTimerThread() {
    CritSectGuard guard(&s_threadLock);
    if (s_thread) return;
    s_isShuttingDown = false;
    s_thread = ThreadCreate(TimerMain, nullptr, u"ExeTimer");
}

void ExeTimerCreate(ExeTimer ** timer, ExeTimerProc proc, i32 delayMs, void * param, PropContext * context) {
    *timer = new ExeTimer{.link = {},
                          .proc = proc,
                          .param = param,
                          .context = context,
                          .hasLoggedNegativeDelay = false,
                          .isDestroyed = false};
    StartTimerThread();
    ExeTimerSet(*timer, delayMs);
}

void ExeTimerSet(ExeTimer * timer, i32 delayMs, u32 flags) {
    if (s_timers.Set(timer, delayMs, flags)) s_wakeEvent.Set();
}

void ExeTimerDestroy(ExeTimer * timer, u32 flags) {
    if (flags & TIMER_WAIT) AssertCanWait();
    s_timers.Destroy(timer, (flags & TIMER_WAIT) != 0);
}

void ExeTimerShutdown(u32 timeoutMs) {
    if (s_thread) {
        s_isShuttingDown = true;
        s_wakeEvent.Set();
        ExeThreadWaitAndClose(s_thread, timeoutMs);
        s_thread = nullptr;
    }
    ASSERT(s_timers.IsEmpty());
    ASSERT(!ExeIdleProcCount());
}
