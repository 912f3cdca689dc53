// thread.h - threads, and events to wake them.
#pragma once
#include "host/types.h"
#include <atomic>

constexpr u32 HOST_INFINITE = ~u32{0};

struct HostThread;
using HostThreadProc = u32 (*)(void * param);

// Null: cannot be created, see HostError. Call HostThreadClose to release the handle; that does not stop the thread.
HostThread * HostThreadCreate(HostThreadProc proc, void * param, const char * name);
bool HostThreadWait(HostThread * thread, u32 ms);  // false: still running
void HostThreadClose(HostThread * thread);
u32 HostThreadCurrentId();
void HostThreadRaisePriority();  // raises the priority of the calling thread, if the user has that permission
void HostSleep(u32 ms);          // 0: yields to other threads

// Defers one call until the calling thread next sleeps or waits for a message.
void HostDefer(void (*proc)(void * param), void * param);  // null: cancels it
void HostRunDeferred();  // for functions that make the thread wait in another way

// An auto-reset event: one Set releases one Wait, also a later one; several Sets before a Wait count as one. The
// waiting thread may destroy the event as soon as Wait returns, even while Set is still running.
class HostEvent {
public:
    void Set();
    bool Wait(u32 ms);  // false: timeout

private:
    bool TryTakeBySpinning();
    std::atomic<u32> m_state{0};
};
