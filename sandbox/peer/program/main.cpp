// qvpeer - the sandbox's servers as a program, for ./run.
//
//     qvpeer FOLDER CONFIG CONTENT LIST INDEX KEY CLIENT [PROGRAM]
//
// It keeps accounts and the servers' key in FOLDER, writes the public keys into CONFIG, prints its port, and ends with the
// process CLIENT, however that ends. INDEX is what the maker has signed (release/main.cpp), KEY the public one by which
// clients know him, PROGRAM the client that he has published, if he has. When another one serves from the same folder
// already, it prints that one's port, and the other one stays until this CLIENT has ended, too. So it does for everybody who
// shares a lock (flock) of FOLDER: a client that has outlived its servers finds the next ones there, since they take the same
// port when they can. A client that was closed in the middle of a game looks for that game there, too.
//
// FILE_RATE=30000 ./run lets files come as slowly as they do to a newcomer on a poor line: so many bytes a second.
#include "sandbox/peer/server/peer.h"
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static int Fail(const std::string & what) {
    perror(("The sandbox's servers: " + what).c_str());
    return 1;
}

// In the lock's file a sign stands before the port: "-" when whoever serves there is about to end.
static int ToPort(const char * text) { return abs(atoi(text)); }

static int PrintPort(int port) {
    printf("%d\n", port);
    return fflush(stdout) ? 1 : 0;
}

// True: nobody else serves here, and none can until this process ends. The other one may hold the lock before it knows its
// port, or end without one, or still be saving.
static bool TakeLock(int file, char (&othersPort)[16]) {
    constexpr u32 STEP_US = 10000;
    for (; flock(file, LOCK_EX | LOCK_NB); usleep(STEP_US))
        if (pread(file, othersPort, sizeof(othersPort) - 1, 0) > 0 && *othersPort != '-') return false;
    return true;
}

static volatile std::sig_atomic_t s_isAskedToEnd;

// Interrupts what waits below, and does it again: the first time that may not have begun to wait.
static void AskToEnd(int) {
    s_isAskedToEnd = true;
    alarm(1);
}

static void WaitForEnd(pid_t process) {
    const int handle = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
    pollfd end = {handle, POLLIN, 0};
    if (handle >= 0)
        while (!s_isAskedToEnd && poll(&end, 1, -1) < 0) {
        }
    else
        while (!s_isAskedToEnd && !kill(process, 0)) usleep(200000);  // an older system
}

// The accounts live as long as the result. Null: it has said why.
static std::unique_ptr<Peer> Serve(char ** arguments, int lock) {
    const std::string folder = arguments[1], accounts = folder + "/accounts";
    char previous[16] = {};
    if (access(accounts.c_str(), R_OK) && errno != ENOENT)
        return Fail(accounts), nullptr;  // they would be replaced
    if (pread(lock, previous, sizeof(previous) - 1, 0) < 0 || ftruncate(lock, 0))
        return Fail(folder), nullptr;
    PeerOptions options = {.folder = folder,
                           .content = arguments[3],
                           .list = arguments[4],
                           .index = arguments[5],
                           .releaseKey = arguments[6],
                           .program = arguments[8] ? arguments[8] : "",
                           .maps = std::string(arguments[3]) + "/../prepared",
                           .port = static_cast<u16>(ToPort(previous))};
    auto peer = std::make_unique<Peer>(options);
    if (!peer->GetPort()) {  // somebody else has it by now
        options.port = 0;
        peer.reset();
        peer = std::make_unique<Peer>(options);
    }
    if (!peer->GetPort()) return Fail("no port"), nullptr;
    if (peer->ServerKey().PublicKeyText().empty()) return Fail(folder + "/server.pem"), nullptr;
    if (const char * rate = getenv("FILE_RATE")) peer->Files().bytesPerSecond = static_cast<u32>(atoi(rate));
    peer->WriteConfig(arguments[2]);
    const std::string port = "+" + std::to_string(peer->GetPort());
    if (write(lock, port.data(), port.size()) < 0 || PrintPort(peer->GetPort()))
        return Fail("its port"), nullptr;
    return peer;
}

int main(int count, char ** arguments) {
    if (count != 8 && count != 9) {
        fputs("usage: qvpeer FOLDER CONFIG CONTENT LIST INDEX KEY CLIENT [PROGRAM]\n", stderr);
        return 2;
    }
    for (const int ignored : {SIGINT, SIGHUP, SIGPIPE}) signal(ignored, SIG_IGN);  // the client's end is ours
    struct sigaction asked = {};
    asked.sa_handler = AskToEnd;
    for (const int signal : {SIGTERM, SIGALRM}) sigaction(signal, &asked, nullptr);

    const std::string folder = arguments[1];
    if (mkdir(folder.c_str(), 0700) && errno != EEXIST) return Fail(folder);
    const int lock = open((folder + "/port").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lock < 0) return Fail(folder);
    // All who are here share the folder. Who serves wants it for himself before he ends: so he is the last one.
    const int users = open(folder.c_str(), O_RDONLY | O_CLOEXEC);
    flock(users, LOCK_SH);
    char others[16] = {};
    std::unique_ptr<Peer> peer;
    if (TakeLock(lock, others) ? !(peer = Serve(arguments, lock)) : PrintPort(ToPort(others)) != 0) return 1;
    WaitForEnd(atoi(arguments[7]));
    if (!peer) return 0;
    if (!s_isAskedToEnd) flock(users, LOCK_EX);
    return pwrite(lock, "-", 1, 0) == 1 ? 0 : Fail(folder);
}
