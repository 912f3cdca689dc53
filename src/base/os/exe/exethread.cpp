#include "base/os/exe/exethread.h"
#include "base/archive/file.h"
#include "base/os/exe/error.h"
#include "base/os/exe/ops.h"
#include "base/os/exe/worker.h"
#include "base/os/system/ansi.h"
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/window/window.h"
#include <algorithm>
#include <iterator>

// --- threads ---

struct ExeThread {
    TLink link;
    ExeThreadProc proc;
    void * param;
    ExeThreadInfo info;
};

static CritSect s_threadLock;
static TList<ExeThread, &ExeThread::link> s_threads;

static void ThreadUnlist(ExeThread * thread) {
    CritSectGuard guard(&s_threadLock);
    delete thread;
    ExeIoPerfAdd(IOPERF_THREADS, -1);
}

static u32 ThreadMain(void * param) {
    ExeThread * const thread = static_cast<ExeThread *>(param);
    {
        CritSectGuard guard(&s_threadLock);
        thread->info.id = HostThreadCurrentId();
    }
    const u32 result = thread->proc(thread->param);
    ThreadUnlist(thread);
    return result;
}

HostThread * ThreadCreate(ExeThreadProc proc, void * param, const char16_t * name) {
    ExeThread * const thread = new ExeThread{{}, proc, param, {}};
    StrCopy(thread->info.name, name, ArrayLength(thread->info.name));
    char narrowName[16];
    StrWideToAnsi(narrowName, name, sizeof(narrowName));
    {
        CritSectGuard guard(&s_threadLock);
        s_threads.LinkTail(thread);
    }
    ExeIoPerfAdd(IOPERF_THREADS, 1);
    ExeIoPerfAdd(IOPERF_THREADS_STARTED, 1);
    HostThread * const handle = HostThreadCreate(ThreadMain, thread, narrowName);
    if (!handle) ExeFatalPrintf("ThreadCreate(%s) %#x", static_cast<const char *>(narrowName), HostError());
    return handle;
}

void ExeThreadWaitAndClose(HostThread * thread, u32 ms) {
    HostThreadWait(thread, ms);
    HostThreadClose(thread);
}

bool ExeThreadList(ExeThreadInfo * threads, u32 capacity, u32 * count) {
    *count = 0;
    if (!CritSectTryEnter(&s_threadLock)) return false;
    for (const ExeThread * thread : s_threads)
        if (thread->info.id && *count < capacity) threads[(*count)++] = thread->info;
    CritSectLeave(&s_threadLock);
    return true;
}

// --- watchdog ---

static constexpr u32 WATCHDOG_STEP_MS = 5000;
static constexpr u32 WATCHDOG_CHORD[] = {'D', 'L', VK_MENU, VK_SHIFT, VK_CONTROL};

static std::atomic<u32> s_watchdogFlags;
static std::atomic<bool> s_watchdogEnds;
static HostThread * s_watchdog;  // no part of the list that it reports
static HostEvent s_watchdogEvent;

static u32 WatchdogMain(void *) {
    HostThreadRaisePriority();  // what it looks for may leave the others no time
    for (;;) {
        s_watchdogEvent.Wait(WATCHDOG_STEP_MS);
        if (s_watchdogEnds) return 0;
        const bool isRequested =
            (s_watchdogFlags & WATCHDOG_HOTKEY) &&
            std::all_of(std::begin(WATCHDOG_CHORD), std::end(WATCHDOG_CHORD), HostKeyIsDown);
        if (isRequested) ErrorDeadlockReport();
    }
}

void ExeWatchdogStart(u32 setFlags, u32 clearFlags) {
    s_watchdogFlags = (s_watchdogFlags | setFlags) & ~clearFlags;
    if (!setFlags) return;
    CritSectGuard guard(&s_threadLock);
    if (s_watchdog) return;
    s_watchdogEnds = false;
    s_watchdog = HostThreadCreate(WatchdogMain, nullptr, "ExeWatchdog");
    if (!s_watchdog) ExeFatalPrintf("ThreadCreate %#x", HostError());
}

static void WatchdogStop(u32 ms) {
    if (!s_watchdog) return;
    s_watchdogEnds = true;
    s_watchdogEvent.Set();
    ExeThreadWaitAndClose(s_watchdog, ms);
    s_watchdog = nullptr;
}

void ExeShutdownThreads(u32 ms) {
    static constexpr u32 STEP_MS = 10;
    static constexpr u32 PATIENCE_MS = 10000;
    static i32 s_stuck;  // reported by an earlier call: nobody waits for them again
    WatchdogStop(ms);
    for (u32 waited = 0; ExeIoPerfGet(IOPERF_THREADS) > s_stuck && waited < PATIENCE_MS; waited += STEP_MS)
        ExeSleep(STEP_MS);
    if (ExeIoPerfGet(IOPERF_THREADS) <= s_stuck) return;
    s_stuck = ExeIoPerfGet(IOPERF_THREADS);
    LogMsg(LOG_ERROR, "Deadlock on shutdown");
    FileOnFatalExit();
    ErrorDeadlockReport();
}

// --- waiting ---

static thread_local bool s_mustNotWait;

void AssertCanWait() { ASSERT(!s_mustNotWait); }

ExeNoWaitScope::ExeNoWaitScope() : m_previous(s_mustNotWait) { s_mustNotWait = true; }
ExeNoWaitScope::~ExeNoWaitScope() { s_mustNotWait = m_previous; }

// --- idle procedures ---

static constexpr u32 IDLE_PROCS = 64;

static CritSect s_idleLock;
static ExeIdleProc s_idleProcs[IDLE_PROCS];
static std::atomic<u32> s_idleCount;
static u32 s_idleAdded;  // counts, so that a pass sees that it missed one

void ExeIdleProcAdd(ExeIdleProc proc) {
    ExeIoInit();
    {
        CritSectGuard guard(&s_idleLock);
        ASSERT(s_idleCount < IDLE_PROCS);
        s_idleProcs[s_idleCount++] = proc;
        ++s_idleAdded;
    }
    WorkerWake();
}

void ExeIdleProcRemove(ExeIdleProc proc) {
    CritSectGuard guard(&s_idleLock);
    ExeIdleProc * const end = s_idleProcs + s_idleCount;
    ExeIdleProc * const place = std::find(s_idleProcs, end, proc);
    if (place != end) *place = s_idleProcs[--s_idleCount];
}

u32 ExeIdleProcCount() { return s_idleCount; }

// Calls a copy, so that nobody who adds or removes a procedure waits for a pass.
u32 ExeRunIdleProcs(u32 nowMs, u32 worker) {
    ExeIdleProc procs[IDLE_PROCS];
    u32 count;
    u32 added;
    {
        CritSectGuard guard(&s_idleLock);
        count = s_idleCount;
        added = s_idleAdded;
        std::copy_n(s_idleProcs, count, procs);
    }
    const PropContextScope scope(nullptr);
    u32 waitMs = IDLE_NEVER;
    for (u32 i = 0; i < count; ++i) {
        waitMs = std::min(waitMs, procs[i](nowMs, worker));
        PropContextSet(nullptr);
    }
    CritSectGuard guard(&s_idleLock);
    return added == s_idleAdded ? waitMs : 0;
}
