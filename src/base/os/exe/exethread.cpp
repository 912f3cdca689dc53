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

static void RemoveThread(ExeThread * thread) {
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
    RemoveThread(thread);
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

static constexpr u32 WATCHDOG_INTERVAL_MS = 5000;
static constexpr u32 WATCHDOG_HOTKEY_KEYS[] = {'D', 'L', VK_MENU, VK_SHIFT, VK_CONTROL};

static std::atomic<u32> s_watchdogFlags;
static std::atomic<bool> s_isWatchdogEnding;
static HostThread * s_watchdog;  // not in s_threads, so that it does not report itself
static HostEvent s_watchdogEvent;

static u32 WatchdogMain(void *) {
    HostThreadRaisePriority();  // a thread in an endless loop may use all CPU time
    for (;;) {
        s_watchdogEvent.Wait(WATCHDOG_INTERVAL_MS);
        if (s_isWatchdogEnding) return 0;
        const bool isRequested =
            (s_watchdogFlags & WATCHDOG_HOTKEY) &&
            std::all_of(std::begin(WATCHDOG_HOTKEY_KEYS), std::end(WATCHDOG_HOTKEY_KEYS), HostKeyIsDown);
        if (isRequested) ErrorDeadlockReport();
    }
}

void ExeWatchdogStart(u32 setFlags, u32 clearFlags) {
    s_watchdogFlags = (s_watchdogFlags | setFlags) & ~clearFlags;
    if (!setFlags) return;
    CritSectGuard guard(&s_threadLock);
    if (s_watchdog) return;
    s_isWatchdogEnding = false;
    s_watchdog = HostThreadCreate(WatchdogMain, nullptr, "ExeWatchdog");
    if (!s_watchdog) ExeFatalPrintf("ThreadCreate %#x", HostError());
}

static void WatchdogStop(u32 timeoutMs) {
    if (!s_watchdog) return;
    s_isWatchdogEnding = true;
    s_watchdogEvent.Set();
    ExeThreadWaitAndClose(s_watchdog, timeoutMs);
    s_watchdog = nullptr;
}

void ExeShutdownThreads(u32 watchdogTimeoutMs) {
    static constexpr u32 POLL_INTERVAL_MS = 10;
    static constexpr u32 TIMEOUT_MS = 10000;
    // Number of threads already reported by an earlier call, which are not waited for again.
    static i32 s_stuckThreads;
    WatchdogStop(watchdogTimeoutMs);
    for (u32 waitedMs = 0; ExeIoPerfGet(IOPERF_THREADS) > s_stuckThreads && waitedMs < TIMEOUT_MS;
         waitedMs += POLL_INTERVAL_MS)
        ExeSleep(POLL_INTERVAL_MS);
    if (ExeIoPerfGet(IOPERF_THREADS) <= s_stuckThreads) return;
    s_stuckThreads = ExeIoPerfGet(IOPERF_THREADS);
    LogMsg(LOG_ERROR, "Deadlock on shutdown");
    FileOnFatalExit();
    ErrorDeadlockReport();
}

// --- waiting ---

static thread_local bool s_isWaitForbidden;

void AssertCanWait() { ASSERT(!s_isWaitForbidden); }

ExeNoWaitScope::ExeNoWaitScope() : m_previous(s_isWaitForbidden) { s_isWaitForbidden = true; }
ExeNoWaitScope::~ExeNoWaitScope() { s_isWaitForbidden = m_previous; }

// --- idle procedures ---

static constexpr u32 MAX_IDLE_PROCS = 64;

static CritSect s_idleLock;
static ExeIdleProc s_idleProcs[MAX_IDLE_PROCS];
static std::atomic<u32> s_idleCount;
static u32 s_idleAddCount;  // increases with each added procedure, so that a running pass notices it

void ExeIdleProcAdd(ExeIdleProc proc) {
    ExeIoInit();
    {
        CritSectGuard guard(&s_idleLock);
        ASSERT(s_idleCount < MAX_IDLE_PROCS);
        s_idleProcs[s_idleCount++] = proc;
        ++s_idleAddCount;
    }
    WorkerWake();
}

void ExeIdleProcRemove(ExeIdleProc proc) {
    CritSectGuard guard(&s_idleLock);
    ExeIdleProc * const end = s_idleProcs + s_idleCount;
    ExeIdleProc * const slot = std::find(s_idleProcs, end, proc);
    if (slot != end) *slot = s_idleProcs[--s_idleCount];
}

u32 ExeIdleProcCount() { return s_idleCount; }

// Works on a copy, so that procedures can be added and removed during a pass without waiting for it.
u32 ExeRunIdleProcs(u32 nowMs, u32 worker) {
    ExeIdleProc procs[MAX_IDLE_PROCS];
    u32 count;
    u32 previousAddCount;
    {
        CritSectGuard guard(&s_idleLock);
        count = s_idleCount;
        previousAddCount = s_idleAddCount;
        std::copy_n(s_idleProcs, count, procs);
    }
    const PropContextScope scope(nullptr);
    u32 waitMs = IDLE_NEVER;
    for (u32 i = 0; i < count; ++i) {
        waitMs = std::min(waitMs, procs[i](nowMs, worker));
        PropContextSet(nullptr);
    }
    CritSectGuard guard(&s_idleLock);
    return previousAddCount == s_idleAddCount ? waitMs : 0;  // 0: another procedure was added meanwhile
}
