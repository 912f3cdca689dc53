// thread.h - the library's own threads: a loop that sleeps between its passes, or waits to be woken.
#pragma once
#include "host/system/thread.h"

namespace qmix {

class ThreadObj {
public:
    using Body = void (*)(void * param);

    ThreadObj() = default;
    ~ThreadObj() { Stop(); }
    ThreadObj(const ThreadObj &) = delete;
    ThreadObj & operator=(const ThreadObj &) = delete;

    // periodMs 0: a pass for each Wake. urgent: before other threads, where the user may have that.
    bool Start(const char * name, Body body, void * param, u32 periodMs, bool urgent);
    void Wake() { m_wake.Set(); }
    bool IsRunning() const { return m_thread; }
    void Stop();  // after the pass that runs; harmless when there is none

private:
    static u32 Run(void * param);

    HostThread * m_thread = nullptr;
    HostEvent m_wake;
    std::atomic<bool> m_running{false};
    Body m_body = nullptr;
    void * m_param = nullptr;
    u32 m_periodMs = 0;
    bool m_urgent = false;
};

}  // namespace qmix
