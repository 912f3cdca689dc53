// thread.h - a thread that calls a function periodically, or once per Wake.
#pragma once
#include "host/system/thread.h"

namespace qmix {

enum ThreadPriority : bool {
    THREAD_NORMAL,
    THREAD_URGENT,  // runs with raised priority, if the system permits
};
constexpr u32 ON_WAKE_ONLY = 0;  // a period

class ThreadObj {
public:
    using Body = void (*)(void * param);

    ThreadObj() = default;
    ~ThreadObj() { Stop(); }
    ThreadObj(const ThreadObj &) = delete;
    ThreadObj & operator=(const ThreadObj &) = delete;

    // periodMs ON_WAKE_ONLY: one call per Wake.
    bool Start(const char * name, Body body, void * param, u32 periodMs, ThreadPriority priority);
    void Wake() { m_wake.Set(); }
    bool IsRunning() const { return m_thread; }
    void Stop();  // waits for the current call to return; harmless if the thread is not running

private:
    static u32 Run(void * param);

    HostThread * m_thread = nullptr;
    HostEvent m_wake;
    std::atomic<bool> m_running{false};
    Body m_body = nullptr;
    void * m_param = nullptr;
    u32 m_periodMs = 0;
    ThreadPriority m_priority = THREAD_NORMAL;
};

}  // namespace qmix
