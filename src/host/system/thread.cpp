#include "host/system/thread.h"
#include "host/system/file.h"
#include <cerrno>
#include <cstring>
#include <ctime>
#include <linux/futex.h>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

struct HostThread {
    pthread_t handle;
    bool isJoined;
};

namespace {
struct ThreadStart {
    HostThread * thread;
    HostThreadProc proc;
    void * param;
    char name[16];
    HostEvent startReadEvent;
};
}  // namespace

static void * ThreadMain(void * param) {
    ThreadStart * const start = static_cast<ThreadStart *>(param);
    const HostThreadProc proc = start->proc;
    void * const procParam = start->param;
    pthread_setname_np(pthread_self(), start->name);
    start->startReadEvent.Set();  // the creator may destroy the start record now
    return reinterpret_cast<void *>(uptr{proc(procParam)});
}

HostThread * HostThreadCreate(HostThreadProc proc, void * param, const char * name) {
    HostThread * const thread = new HostThread{};
    ThreadStart start = {thread, proc, param, {}, {}};
    std::strncpy(start.name, name, sizeof(start.name) - 1);
    const int error = pthread_create(&thread->handle, nullptr, ThreadMain, &start);
    if (error) {
        delete thread;
        HostSetError(HostErrorFromSystem(error));
        return nullptr;
    }
    start.startReadEvent.Wait(HOST_INFINITE);
    return thread;
}

static timespec GetDeadline(clockid_t clock, u32 ms) {
    timespec time;
    clock_gettime(clock, &time);
    time.tv_sec += ms / 1000;
    time.tv_nsec += static_cast<long>(ms % 1000) * 1'000'000;
    if (time.tv_nsec >= 1'000'000'000) {
        ++time.tv_sec;
        time.tv_nsec -= 1'000'000'000;
    }
    return time;
}

bool HostThreadWait(HostThread * thread, u32 ms) {
    if (thread->isJoined) return true;
    const timespec deadline = GetDeadline(CLOCK_REALTIME, ms == HOST_INFINITE ? 0 : ms);
    const int error = ms == HOST_INFINITE ? pthread_join(thread->handle, nullptr)
                                          : pthread_timedjoin_np(thread->handle, nullptr, &deadline);
    thread->isJoined = error == 0;
    return thread->isJoined;
}

void HostThreadClose(HostThread * thread) {
    if (!thread->isJoined) pthread_detach(thread->handle);
    delete thread;
}

u32 HostThreadCurrentId() {
    static thread_local const u32 id = static_cast<u32>(syscall(SYS_gettid));
    return id;
}

void HostThreadRaisePriority() { setpriority(PRIO_PROCESS, HostThreadCurrentId(), -10); }

static thread_local struct {
    void (*proc)(void * param);
    void * param;
} t_deferred;

void HostDefer(void (*proc)(void * param), void * param) { t_deferred = {proc, param}; }

void HostRunDeferred() {
    if (!t_deferred.proc) return;
    const auto deferred = std::exchange(t_deferred, {});
    deferred.proc(deferred.param);
}

void HostSleep(u32 ms) {
    if (!ms) {
        sched_yield();
        return;
    }
    const timespec deadline = GetDeadline(CLOCK_MONOTONIC, ms);
    HostRunDeferred();
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR) {
    }
}

// --- events ---

// Bits of m_state: the event is set; one thread is spinning; from here on, the number of sleeping threads.
static constexpr u32 EVENT_SET = 1;
static constexpr u32 EVENT_SPINNER = 2;
static constexpr u32 EVENT_SLEEPER = 4;

static bool CallFutex(std::atomic<u32> * word, int operation, u32 value, const timespec * deadline) {
    return syscall(SYS_futex, word, operation | FUTEX_PRIVATE_FLAG, value, deadline, nullptr,
                   FUTEX_BITSET_MATCH_ANY) >= 0;
}

void HostEvent::Set() {
    // After this line the event may be destroyed. The futex call only uses its address.
    const u32 previous = m_state.fetch_or(EVENT_SET, std::memory_order_acq_rel);
    constexpr u32 WOKEN_THREADS = 1;
    // Wake a sleeping thread, unless a spinning one takes the event.
    if (previous >= EVENT_SLEEPER && !(previous & (EVENT_SET | EVENT_SPINNER)))
        CallFutex(&m_state, FUTEX_WAKE, WOKEN_THREADS, nullptr);
}

// Spins briefly before sleeping: most replies arrive within microseconds, but sleeping and waking takes longer, above
// all on virtual machines. Only one thread spins, and Set then wakes no sleeper. After giving up, the thread checks
// once more by trying to sleep.
bool HostEvent::TryTakeBySpinning() {
    static constexpr u32 SPIN_COUNT = 200;  // about ten microseconds
    if (m_state.fetch_or(EVENT_SPINNER) & EVENT_SPINNER) return false;
    for (u32 i = 0; i < SPIN_COUNT; ++i) {
        u32 state = m_state.load(std::memory_order_relaxed);
        if ((state & EVENT_SET) &&
            m_state.compare_exchange_strong(state, state & ~(EVENT_SET | EVENT_SPINNER),
                                            std::memory_order_acq_rel))
            return true;
        __builtin_ia32_pause();
    }
    m_state.fetch_and(~EVENT_SPINNER);
    return false;
}

bool HostEvent::Wait(u32 ms) {
    if (ms && TryTakeBySpinning()) return true;
    const timespec deadline = GetDeadline(CLOCK_MONOTONIC, ms == HOST_INFINITE ? 0 : ms);
    bool hasTimedOut = ms == 0;
    u32 state = m_state.fetch_add(EVENT_SLEEPER) + EVENT_SLEEPER;
    for (;;) {
        const bool isSet = state & EVENT_SET;
        if (isSet || hasTimedOut) {
            const u32 newState = state - EVENT_SLEEPER - (isSet ? EVENT_SET : 0);
            if (m_state.compare_exchange_weak(state, newState, std::memory_order_acq_rel)) return isSet;
            continue;
        }
        const bool isWoken =
            CallFutex(&m_state, FUTEX_WAIT_BITSET, state, ms == HOST_INFINITE ? nullptr : &deadline) ||
            errno != ETIMEDOUT;
        hasTimedOut = !isWoken;
        state = m_state.load(std::memory_order_acquire);
    }
}
