// byhand.h - the event loop in a test's own hands.
//
// The program's workers run every idle procedure, the event loop too: one of them would take the context,
// whenever it happened to be quicker than the test.
#pragma once
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "host/system/thread.h"
#include <atomic>
#include <cstdlib>

inline thread_local bool t_pumpsByHand;

// Before the first context is made. The worker whose turn it is waits ahead of the loop until the process ends.
inline void BlockWorkers() {
    static std::atomic<bool> s_isEnding;
    static constexpr ExeIdleProc HOLD = [](u32, u32) {
        constexpr u32 REST_MS = 30;  // each waking costs, and the process ends at most so much later
        while (!t_pumpsByHand && !s_isEnding) HostSleep(REST_MS);
        return IDLE_NEVER;
    };
    ExeIdleProcAdd(HOLD);
    std::atexit([] {
        ExeIdleProcRemove(HOLD);
        s_isEnding = true;
    });
}

inline void PumpByHand(u32 worker = 1) {
    t_pumpsByHand = true;
    ExeRunIdleProcs(ExeTimeGetMs(), worker);
}
