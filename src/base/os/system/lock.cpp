#include "base/os/system/lock.h"

// Most locks are released sooner than a thread could go to sleep and wake up.
static bool CritSectSpin(CritSect * section) {
    static constexpr u32 MAX_SPINS = 100;
    for (u32 i = 0; i < MAX_SPINS; ++i) {
        i32 expectedState = 0;
        if (section->state.load(std::memory_order_relaxed) == 0 &&
            section->state.compare_exchange_strong(expectedState, 1, std::memory_order_acquire,
                                                   std::memory_order_relaxed))
            return true;
        __builtin_ia32_pause();
    }
    return false;
}

void CritSectWait(CritSect * section) {
    // After sleeping, a thread sets state 2, since further threads may still be asleep.
    if (!CritSectSpin(section))
        while (section->state.exchange(2, std::memory_order_acquire) != 0)
            section->state.wait(2, std::memory_order_relaxed);
    section->owner.store(reinterpret_cast<uptr>(&s_critSectThread), std::memory_order_relaxed);
}

void CritSectWake(CritSect * section) { section->state.notify_one(); }
