#include "host/endsignal.h"
#include <csignal>
#include <thread>
#include <unistd.h>

void HostWatchEndRequests(void (*proc)()) {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    std::thread([signals, proc] {
        int signal;
        sigwait(&signals, &signal);
        proc();
        sigwait(&signals, &signal);
        _exit(1);
    }).detach();
}
