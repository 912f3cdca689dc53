// lock.h - the lock that everything shared stands behind.
//
// A CritSect belongs to one thread at a time, which may enter it again and leaves it as often. It is
// ready without any call, also before main and while the process ends, and needs no clean-up:
//
//     static CritSect s_lock;
//     ...
//     CritSectGuard guard(&s_lock);
//
// Entering a free section is one atomic operation; a thread that must wait sleeps. The crash reporter
// only tries to enter, since the thread that failed may hold the section for good.
#pragma once
#include "host/types.h"
#include <atomic>

struct CritSect {
    std::atomic<i32> state{0};   // 0 free, 1 held, 2 held and somebody may wait
    u32 depth{0};                // written by the owner alone
    std::atomic<uptr> owner{0};  // an address that only one living thread has
};

constinit inline thread_local char s_critSectThread;

void CritSectWait(CritSect * section);  // the section was not free: sleeps until it is ours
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

inline void CritSectLeave(CritSect * section) {  // by the thread that entered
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
