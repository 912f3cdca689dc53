#include "host/system/terminationsignal.h"
#include "host/system/thread.h"
#include "host/window/window.h"
#include <csignal>
#include <thread>
#include <unistd.h>

// A desktop session that ends sends two signals in a row. The second must not end the program before it has saved its
// data.
static constexpr u32 GRACE_PERIOD_MS = 2000;

static sigset_t GetUnignoredSignals() {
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
    const sigset_t signals = GetUnignoredSignals();
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

static void DiscardPending(const sigset_t & signals) {
    constexpr timespec NO_WAIT = {};
    while (sigtimedwait(&signals, nullptr, &NO_WAIT) > 0) {
    }
}

void HostWatchTerminationSignals(void (*onRequest)()) {
    std::thread([signals = GetUnignoredSignals(), onRequest] {
        int signal;
        sigwait(&signals, &signal);
        onRequest();
        HostSleep(GRACE_PERIOD_MS);
        DiscardPending(signals);     // repeated signals of the same request
        sigwait(&signals, &signal);  // a second request ends the process immediately
        HostWindowHideFullscreen();  // restores the monitor's refresh rate
        _exit(1);
    }).detach();
}

void HostTerminateGracefully() {
    kill(getpid(), SIGTERM);
    HostSleep(GRACE_PERIOD_MS);  // normally, the process ends meanwhile
    _exit(1);
}
