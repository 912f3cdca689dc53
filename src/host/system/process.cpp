#include "host/system/process.h"
#include "host/system/file.h"
#include "host/system/thread.h"
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

HOST_WITHOUT_ASAN void HostProcessEnd(int code) { _exit(code); }
u32 HostProcessId() { return static_cast<u32>(getpid()); }

static u32 AwaitChild(void * param) {  // otherwise the child stays a zombie
    while (waitpid(static_cast<pid_t>(reinterpret_cast<iptr>(param)), nullptr, 0) < 0 && errno == EINTR) {
    }
    return 0;
}

bool HostProcessStart(const char * const * arguments) {
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_t fileActions;
    sigset_t signals;
    pid_t child = 0;
    posix_spawn_file_actions_init(&fileActions);
    // Also closes descriptors that this process has inherited.
    posix_spawn_file_actions_addclosefrom_np(&fileActions, STDERR_FILENO + 1);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    const int error = posix_spawnp(&child, arguments[0], &fileActions, &attributes,
                                   const_cast<char * const *>(arguments), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&fileActions);
    if (error) {
        HostSetError(HostErrorFromSystem(error));
        return false;
    }
    if (HostThread * const thread =
            HostThreadCreate(AwaitChild, reinterpret_cast<void *>(iptr{child}), "AwaitChild"))
        HostThreadClose(thread);
    return true;
}

usize HostProcessReadInput(void * dest, usize bytes) {
    usize totalRead = 0;
    while (totalRead < bytes) {
        const ssize_t bytesRead = read(STDIN_FILENO, static_cast<u8 *>(dest) + totalRead, bytes - totalRead);
        if (bytesRead < 0 && errno == EINTR) continue;
        if (bytesRead <= 0) break;
        totalRead += static_cast<usize>(bytesRead);
    }
    return totalRead;
}

void HostProcessWriteError(const char * text) {
    pollfd output = {.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
    if (poll(&output, 1, 0) > 0) std::fprintf(stderr, "%s\n", text);
}
