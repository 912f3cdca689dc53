#include "host/system/terminationsignal.h"
#include "host/system/thread.h"
#include <csignal>
#include <thread>
#include <unistd.h>

// A session that closes sends two signals in a row. The second must not cut the orderly end short.
static constexpr u32 SAME_REQUEST_MS = 2000;

static sigset_t EndSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action = {};
        sigaction(signal, nullptr, &action);
        if (action.sa_handler != SIG_IGN) sigaddset(&signals, signal);
    }
    return signals;
}

void HostBlockTerminationSignals() {
    const sigset_t signals = EndSignals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

static void DropPending(const sigset_t & signals) {
    constexpr timespec NO_WAIT = {};
    while (sigtimedwait(&signals, nullptr, &NO_WAIT) > 0) {
    }
}

void HostWatchTerminationSignals(void (*proc)()) {
    std::thread([signals = EndSignals(), proc] {
        int signal;
        sigwait(&signals, &signal);
        proc();
        HostSleep(SAME_REQUEST_MS);
        DropPending(signals);
        sigwait(&signals, &signal);
        _exit(1);
    }).detach();
}

void HostTerminateGracefully() {
    kill(getpid(), SIGTERM);
    HostSleep(SAME_REQUEST_MS);
    _exit(1);
}
