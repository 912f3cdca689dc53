// exethread.h - the program's threads, and the procedures that run when nothing else does.
//
// ThreadCreate keeps every thread in a list under its name: a deadlock report shows them all, and the end
// of the process waits for them. A watchdog looks every five seconds whether Ctrl, Alt, Shift, D and L are
// held together, and then writes such a report.
//
// Idle procedures run on the worker threads between file requests, one pass at a time, never two at once;
// the event pump is one of them. Each says how long it can wait for its next turn; as long as one cannot wait at
// all, they keep their thread and leave the requests to the others.
//
// A notification of the file layer must not block: it holds up every other file. AssertCanWait stands
// before calls that wait.
#pragma once
#include "host/system/thread.h"

// --- threads ---

using ExeThreadProc = u32 (*)(void * param);  // the result is the thread's exit code

// The name's first 15 characters.
HostThread * ThreadCreate(ExeThreadProc proc, void * param, const char16_t * name);
void ExeThreadWaitAndClose(HostThread * thread, u32 ms = HOST_INFINITE);
void ExeShutdownThreads(u32 ms);  // at exit: waits ten seconds, then reports who still lives

constexpr u32 WATCHDOG_HOTKEY = 1;  // the keys ask for a deadlock report
void ExeWatchdogStart(u32 setFlags, u32 clearFlags);

void AssertCanWait();
class ExeNoWaitScope {  // marks the thread while it runs a notification
public:
    ExeNoWaitScope();
    ~ExeNoWaitScope();

private:
    bool m_previous;
};

struct ExeThreadInfo {
    char16_t name[16];
    u32 id;  // the system's
};
// Of the threads that live now; for the deadlock report. False when the list is in use.
bool ExeThreadList(ExeThreadInfo * threads, u32 capacity, u32 * count);

// --- idle procedures ---

constexpr u32 IDLE_NEVER = ~u32{0};  // no wish to run again by itself

// nowMs: the worker's ExePreciseClock. worker: counts from 1. Gives the milliseconds until it wants to run
// again, 0 for at once.
using ExeIdleProc = u32 (*)(u32 nowMs, u32 worker);

void ExeIdleProcAdd(ExeIdleProc proc);     // 64 at most; added twice it runs twice
void ExeIdleProcRemove(ExeIdleProc proc);  // one of them; a pass that runs now still ends
u32 ExeIdleProcCount();
u32 ExeRunIdleProcs(u32 nowMs, u32 worker);  // for the workers: the shortest wish
