// thread.h - threads of the host, and the event that wakes one.
#pragma once
#include "host/types.h"
#include <atomic>

constexpr u32 HOST_INFINITE = ~u32{0};

struct HostThread;
using HostThreadProc = u32 (*)(void * param);

// Null when the system refuses; HostError tells why. The owner ends with HostThreadClose, which does not
// stop the thread.
HostThread * HostThreadCreate(HostThreadProc proc, void * param, const char * name);
bool HostThreadWait(HostThread * thread, u32 ms);  // false: it still runs
void HostThreadClose(HostThread * thread);
u32 HostThreadCurrentId();
void HostThreadRaisePriority();  // the calling thread goes before others, where the user may have that
void HostSleep(u32 ms);          // 0 lets others run

// What the calling thread has put off: it is done before the thread next sleeps or waits for a message, once.
void HostDefer(void (*proc)(void * param), void * param);  // null: nothing any more
void HostRunDeferred();                                    // whoever makes it wait in another way

// One Set lets one Wait through, also a later one; Sets before it count as one. The waiter may destroy the
// event as soon as it returns, also while Set is still about to.
class HostEvent {
public:
    void Set();
    bool Wait(u32 ms);  // false: not set within the time

private:
    bool TakeSoon();
    std::atomic<u32> m_state{0};
};
