#include "qmix/thread.h"

namespace qmix {

u32 ThreadObj::Run(void * param) {
    ThreadObj & thread = *static_cast<ThreadObj *>(param);
    if (thread.m_priority == THREAD_URGENT) HostThreadRaisePriority();
    // Periodic threads call the body before each wait, others after each wake-up.
    while (thread.m_running) {
        if (thread.m_periodMs) thread.m_body(thread.m_param);
        thread.m_wake.Wait(thread.m_periodMs ? thread.m_periodMs : HOST_INFINITE);
        if (!thread.m_periodMs && thread.m_running) thread.m_body(thread.m_param);
    }
    return 0;
}

bool ThreadObj::Start(const char * name, Body body, void * param, u32 periodMs, ThreadPriority priority) {
    Stop();
    m_body = body;
    m_param = param;
    m_periodMs = periodMs;
    m_priority = priority;
    m_running = true;
    m_thread = HostThreadCreate(Run, this, name);
    if (!m_thread) m_running = false;
    return m_thread;
}

void ThreadObj::Stop() {
    if (!m_thread) return;
    m_running = false;
    m_wake.Set();
    HostThreadWait(m_thread, HOST_INFINITE);
    HostThreadClose(m_thread);
    m_thread = nullptr;
}

}  // namespace qmix
