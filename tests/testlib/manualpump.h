// manualpump.h - lets a test run the event loop itself, one step at a time.
//
// Worker threads run all idle procedures, and the event loop is one of them. BlockWorkers keeps them from running it
// before the test does.
#pragma once
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "host/system/thread.h"
#include <atomic>
#include <cstdlib>

inline thread_local bool t_isPumpingThread;

// Call it before the first event context is created. A worker that runs idle procedures then waits in the first one
// until the process ends.
inline void BlockWorkers() {
    static std::atomic<bool> s_isEnding;
    static constexpr ExeIdleProc WAIT_FOR_EXIT = [](u32, u32) {
        constexpr u32 POLL_MS = 30;  // also the longest delay of the process's end
        while (!t_isPumpingThread && !s_isEnding) HostSleep(POLL_MS);
        return IDLE_NEVER;
    };
    ExeIdleProcAdd(WAIT_FOR_EXIT);
    std::atexit([] {
        ExeIdleProcRemove(WAIT_FOR_EXIT);
        s_isEnding = true;
    });
}

inline void PumpEvents(u32 worker = 1) {
    t_isPumpingThread = true;
    ExeRunIdleProcs(ExeTimeGetMs(), worker);
}
