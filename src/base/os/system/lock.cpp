#include "base/os/system/lock.h"

// Most sections are free again sooner than a thread falls asleep.
static bool CritSectSpin(CritSect * section) {
    static constexpr u32 LOOKS = 100;
    for (u32 i = 0; i < LOOKS; ++i) {
        i32 free = 0;
        if (section->state.load(std::memory_order_relaxed) == 0 &&
            section->state.compare_exchange_strong(free, 1, std::memory_order_acquire,
                                                   std::memory_order_relaxed))
            return true;
        __builtin_ia32_pause();
    }
    return false;
}

void CritSectWait(CritSect * section) {
    // Whoever slept leaves the mark for the others that may sleep still.
    if (!CritSectSpin(section))
        while (section->state.exchange(2, std::memory_order_acquire) != 0)
            section->state.wait(2, std::memory_order_relaxed);
    section->owner.store(reinterpret_cast<uptr>(&s_critSectThread), std::memory_order_relaxed);
}

void CritSectWake(CritSect * section) { section->state.notify_one(); }
