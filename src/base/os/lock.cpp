#include "base/os/lock.h"

void CritSectWait(CritSect * section) {
    // Whoever waited leaves the mark for the others that may wait still.
    while (section->state.exchange(2, std::memory_order_acquire) != 0)
        section->state.wait(2, std::memory_order_relaxed);
    section->owner.store(reinterpret_cast<uptr>(&s_critSectThread), std::memory_order_relaxed);
}

void CritSectWake(CritSect * section) { section->state.notify_one(); }
