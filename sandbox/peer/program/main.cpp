// qvpeer - runs the sandbox's servers for ./run.
//
//     qvpeer FOLDER CONFIG CONTENT LIST INDEX KEY CLIENT [PROGRAM]
//
// FOLDER has the accounts and the servers' key. CONFIG is the file that gets the public keys. CONTENT, LIST and INDEX
// are the published content, its list and its signed index (release/main.cpp), KEY the public key of the publisher,
// PROGRAM the newest client, if it is published. The program prints its port, and ends with the process CLIENT.
//
// If other servers already use FOLDER, the program prints their port and waits for CLIENT. Those servers end only
// when all programs that hold a shared lock (flock) of FOLDER have ended, and the next ones use the same port if
// possible: so a client that outlives its servers can reconnect, and a closed client finds its game again.
//
// FILE_RATE=30000 ./run limits downloads to so many bytes per second.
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

enum : u32 {  // as in the usage text
    ARGUMENT_FOLDER = 1,
    ARGUMENT_CONFIG,
    ARGUMENT_CONTENT,
    ARGUMENT_LIST,
    ARGUMENT_INDEX,
    ARGUMENT_KEY,
    ARGUMENT_CLIENT,
    ARGUMENT_PROGRAM,
};

static int Fail(const std::string & what) {
    perror(("The sandbox's servers: " + what).c_str());
    return 1;
}

// The lock file has a sign before the port: "-" if its servers are about to end.
static int ParsePort(const char * text) { return abs(atoi(text)); }

static int PrintPort(int port) {
    printf("%d\n", port);
    return fflush(stdout) ? 1 : 0;
}

// Returns true when this process has the lock, and false if other servers are running. Waits while their port is
// unknown, and while they save and end.
static bool LockFolderOrReadPort(int lockFile, char (&otherPort)[16]) {
    constexpr u32 RETRY_US = 10000;
    // The running servers write their port into the file, and "-" before it when they are about to end.
    for (; flock(lockFile, LOCK_EX | LOCK_NB); usleep(RETRY_US))
        if (pread(lockFile, otherPort, sizeof(otherPort) - 1, 0) > 0 && *otherPort != '-') return false;
    return true;
}

static volatile std::sig_atomic_t s_wasEndRequested;

// Interrupts WaitForProcess. Repeats the signal every second, because the first one may arrive before the wait
// begins.
static void RequestEnd(int) {
    s_wasEndRequested = true;
    alarm(1);  // calls this function again after a second
}

static void WaitForProcess(pid_t process) {
    constexpr u32 POLL_INTERVAL_US = 200000;
    const int processFd = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
    pollfd processEnd = {processFd, POLLIN, 0};
    if (processFd >= 0)
        while (!s_wasEndRequested && poll(&processEnd, 1, -1) < 0) {
            // A signal has interrupted the wait.
        }
    // Kernels without pidfd_open.
    else
        while (!s_wasEndRequested && !kill(process, 0)) usleep(POLL_INTERVAL_US);
}

// The accounts are saved as long as the result exists. Prints the error and returns null if the servers cannot start.
static std::unique_ptr<Peer> StartServers(char ** arguments, int lock) {
    const std::string folder = arguments[ARGUMENT_FOLDER], accounts = folder + "/accounts";
    char previousPort[16] = {};
    if (access(accounts.c_str(), R_OK) && errno != ENOENT) {
        Fail(accounts);  // they would be overwritten
        return nullptr;
    }
    if (pread(lock, previousPort, sizeof(previousPort) - 1, 0) < 0 || ftruncate(lock, 0)) {
        Fail(folder);
        return nullptr;
    }
    PeerOptions options = {.dataFolder = folder,
                           .contentFolder = arguments[ARGUMENT_CONTENT],
                           .contentList = arguments[ARGUMENT_LIST],
                           .signedIndex = arguments[ARGUMENT_INDEX],
                           .releaseKey = arguments[ARGUMENT_KEY],
                           .programPath = arguments[ARGUMENT_PROGRAM] ? arguments[ARGUMENT_PROGRAM] : "",
                           .mapFolder = std::string(arguments[ARGUMENT_CONTENT]) + "/../prepared",
                           .port = static_cast<u16>(ParsePort(previousPort))};
    // Without them, clients would wait forever for the next map.
    for (const std::string & path :
         {options.contentFolder, options.contentList, options.signedIndex, options.mapFolder})
        if (access(path.c_str(), R_OK)) {
            Fail(path);
            return nullptr;
        }
    auto peer = std::make_unique<Peer>(options);
    if (!peer->GetPort()) {  // another program uses it
        options.port = 0;
        peer.reset();
        peer = std::make_unique<Peer>(options);
    }
    if (!peer->GetPort()) {
        Fail("no port");
        return nullptr;
    }
    if (peer->ServerKey().GetPublicKeyText().empty()) {
        Fail(folder + "/server.pem");
        return nullptr;
    }
    if (const char * fileRate = getenv("FILE_RATE"))
        peer->Files().bytesPerSecond = static_cast<u32>(atoi(fileRate));
    peer->WriteConfig(arguments[ARGUMENT_CONFIG]);
    const std::string port = "+" + std::to_string(peer->GetPort());
    if (write(lock, port.data(), port.size()) < 0 || PrintPort(peer->GetPort())) {
        Fail("its port");
        return nullptr;
    }
    return peer;
}

int main(int count, char ** arguments) {
    if (count != 8 && count != 9) {
        fputs("usage: qvpeer FOLDER CONFIG CONTENT LIST INDEX KEY CLIENT [PROGRAM]\n", stderr);
        return 2;
    }
    for (const int ignored : {SIGINT, SIGHUP, SIGPIPE})
        signal(ignored, SIG_IGN);  // the servers end with the client
    struct sigaction endAction = {};
    endAction.sa_handler = RequestEnd;
    for (const int signal : {SIGTERM, SIGALRM}) sigaction(signal, &endAction, nullptr);

    const std::string folder = arguments[ARGUMENT_FOLDER];
    if (mkdir(folder.c_str(), 0700) && errno != EEXIST) return Fail(folder);
    const int lockFile = open((folder + "/port").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lockFile < 0) return Fail(folder);
    // All users of the folder hold a shared lock. The servers wait for an exclusive one, so they end last.
    const int folderUsers = open(folder.c_str(), O_RDONLY | O_CLOEXEC);
    flock(folderUsers, LOCK_SH);
    char otherPort[16] = {};
    std::unique_ptr<Peer> peer;
    // Starts the servers, or prints the port of those that are already running.
    if (LockFolderOrReadPort(lockFile, otherPort) ? !(peer = StartServers(arguments, lockFile))
                                                  : PrintPort(ParsePort(otherPort)) != 0)
        return 1;
    WaitForProcess(atoi(arguments[ARGUMENT_CLIENT]));
    if (!peer) return 0;
    if (!s_wasEndRequested && flock(folderUsers, LOCK_EX | LOCK_NB)) {
        // Other clients still use these servers, but `./run 2>&1 | tail` must return.
        if (const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC); nowhere >= 0)
            dup2(nowhere, STDERR_FILENO);
        flock(folderUsers, LOCK_EX);
    }
    // "-" before the port tells new processes that these servers are about to end.
    return pwrite(lockFile, "-", 1, 0) == 1 ? 0 : Fail(folder);
}
