#include "base/os/system/lock.h"

// Most locks are released sooner than a thread could go to sleep and wake up.
constexpr i32 FREE = 0, LOCKED = 1, CONTENDED = 2;  // values of CritSect::state

static bool TryLockBySpinning(CritSect * section) {
    static constexpr u32 MAX_SPINS = 100;
    for (u32 i = 0; i < MAX_SPINS; ++i) {
        i32 expectedState = FREE;
        if (section->state.load(std::memory_order_relaxed) == FREE &&
            section->state.compare_exchange_strong(expectedState, LOCKED, std::memory_order_acquire,
                                                   std::memory_order_relaxed))
            return true;
        __builtin_ia32_pause();
    }
    return false;
}

void CritSectWait(CritSect * section) {
    // After sleeping, a thread sets CONTENDED, since further threads may still be asleep.
    if (!TryLockBySpinning(section))
        while (section->state.exchange(CONTENDED, std::memory_order_acquire) != FREE)
            section->state.wait(CONTENDED, std::memory_order_relaxed);
    // The address of a thread-local variable identifies the thread.
    section->owner.store(reinterpret_cast<uptr>(&s_critSectThread), std::memory_order_relaxed);
}

void CritSectWake(CritSect * section) { section->state.notify_one(); }
