// lock.h - a recursive lock for shared data.
//
// A thread that has entered a CritSect can enter it again, and must leave it as often. It needs no initialisation or
// cleanup, so it can also be used before main and during process exit:
//
//     static CritSect s_lock;
//     ...
//     CritSectGuard guard(&s_lock);
//
// Entering takes one atomic operation if the lock is free; otherwise the thread sleeps after a short spin. The crash
// reporter uses only CritSectTryEnter, because the crashed thread may hold the lock forever.
#pragma once
#include "host/types.h"
#include <atomic>

struct CritSect {
    std::atomic<i32> state{0};   // 0: free, 1: locked, 2: locked and other threads may be waiting
    u32 depth{0};                // number of nested entries; accessed only by the owner
    std::atomic<uptr> owner{0};  // address of the owner's s_critSectThread; 0: none
};

constinit inline thread_local char s_critSectThread;

void CritSectWait(CritSect * section);  // waits until the lock is free, and takes it
void CritSectWake(CritSect * section);

inline bool CritSectTryEnter(CritSect * section) {
    const uptr self = reinterpret_cast<uptr>(&s_critSectThread);
    i32 free = 0;
    if (section->owner.load(std::memory_order_relaxed) == self) {
        ++section->depth;
        return true;
    }
    if (!section->state.compare_exchange_strong(free, 1, std::memory_order_acquire,
                                                std::memory_order_relaxed))
        return false;
    section->owner.store(self, std::memory_order_relaxed);
    return true;
}

inline void CritSectEnter(CritSect * section) {
    if (!CritSectTryEnter(section)) CritSectWait(section);
}

inline void CritSectLeave(CritSect * section) {  // call it on the thread that entered
    if (section->depth) {
        --section->depth;
        return;
    }
    section->owner.store(0, std::memory_order_relaxed);
    if (section->state.exchange(0, std::memory_order_release) == 2) CritSectWake(section);
}

class CritSectGuard {
public:
    explicit CritSectGuard(CritSect * section) : m_section(section) { CritSectEnter(section); }
    ~CritSectGuard() { CritSectLeave(m_section); }
    CritSectGuard(const CritSectGuard &) = delete;
    CritSectGuard & operator=(const CritSectGuard &) = delete;

private:
    CritSect * m_section;
};
