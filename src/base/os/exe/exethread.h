// exethread.h - the program's threads, and idle procedures.
//
// ThreadCreate adds each thread to a list with its name. Deadlock reports show all of them, and the process waits for
// them when it ends. Every five seconds a watchdog thread checks whether Ctrl, Alt, Shift, D and L are pressed
// together, and then writes a deadlock report.
//
// Idle procedures run on the worker threads between file requests. Only one thread at a time runs them. The event
// loop is one of them. Each returns how long it can wait for its next run. As long as one of them returns 0, the
// thread continues with them, and leaves file requests to the other workers.
//
// Notifications of the file layer must not block, because they delay all other requests of that file. Functions that
// wait call AssertCanWait to detect this.
#pragma once
#include "host/system/thread.h"

// --- threads ---

using ExeThreadProc = u32 (*)(void * param);  // returns the thread's exit code

// Names are cut off after 15 characters.
HostThread * ThreadCreate(ExeThreadProc proc, void * param, const char16_t * name);
void ExeThreadWaitAndClose(HostThread * thread, u32 ms = HOST_INFINITE);
// During process exit: waits up to ten seconds, then reports the threads that are still running.
void ExeShutdownThreads(u32 watchdogTimeoutMs);

constexpr u32 WATCHDOG_HOTKEY = 1;  // enables the key combination for deadlock reports
void ExeWatchdogStart(u32 setFlags, u32 clearFlags);

void AssertCanWait();
class ExeNoWaitScope {  // makes AssertCanWait fail on this thread while a notification runs
public:
    ExeNoWaitScope();
    ~ExeNoWaitScope();

private:
    bool m_previous;
};

struct ExeThreadInfo {
    char16_t name[16];
    u32 id;  // id of the operating system
};
// Returns the running threads, for the deadlock report. False: the list is locked.
bool ExeThreadList(ExeThreadInfo * threads, u32 capacity, u32 * count);

// --- idle procedures ---

constexpr u32 IDLE_NEVER = ~u32{0};  // run again only after WorkerWake

// nowMs: the worker's ExePreciseClock. worker: its number, starting at 1. Returns the milliseconds until the next
// run; 0: immediately.
using ExeIdleProc = u32 (*)(u32 nowMs, u32 worker);

void ExeIdleProcAdd(ExeIdleProc proc);     // at most 64; a procedure that is added twice runs twice
void ExeIdleProcRemove(ExeIdleProc proc);  // removes one occurrence; a pass that is running may still call it
u32 ExeIdleProcCount();
u32 ExeRunIdleProcs(u32 nowMs, u32 worker);  // for the worker threads; returns the shortest delay
