#include "host/system/socket.h"
#include "host/system/file.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

static constexpr struct {
    int system;
    u32 error;
} ERRORS[] = {
    {EINPROGRESS, HOST_SOCKET_WOULD_BLOCK}, {EWOULDBLOCK, HOST_SOCKET_WOULD_BLOCK},
    {ECONNRESET, HOST_SOCKET_RESET},        {EPIPE, HOST_SOCKET_RESET},
    {ENOTCONN, HOST_SOCKET_NOT_CONNECTED},  {ETIMEDOUT, HOST_SOCKET_TIMED_OUT},
    {ECONNREFUSED, HOST_SOCKET_REFUSED},    {EHOSTUNREACH, HOST_SOCKET_UNREACHABLE},
    {ENETUNREACH, HOST_SOCKET_UNREACHABLE},
};

static u32 ToSocketError(int systemError) {
    for (const auto & entry : ERRORS)
        if (entry.system == systemError) return entry.error;
    return HOST_SOCKET_FAILED;
}

static bool CheckResult(int result) {
    if (result >= 0) return true;
    HostSetError(ToSocketError(errno));
    return false;
}

static int GetFd(HostSocket socket) { return static_cast<int>(socket); }

static void SetOption(HostSocket socket, int level, int option, int value) {
    setsockopt(GetFd(socket), level, option, &value, sizeof(value));
}

// Routers may silently drop idle connections. Keep-alive packets detect that before the connection is needed again.
static void EnableKeepAlive(HostSocket socket) {
    constexpr int IDLE_SECONDS = 60, INTERVAL_SECONDS = 10, TRIES = 3;
    SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, IDLE_SECONDS);
    SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, INTERVAL_SECONDS);
    SetOption(socket, IPPROTO_TCP, TCP_KEEPCNT, TRIES);
}

HostSocket HostSocketOpen(u32 sendBytes, u32 receiveBytes) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
    const HostSocket result = static_cast<HostSocket>(fd);
    if (!CheckResult(fd)) return HostSocket::NONE;
    EnableKeepAlive(result);
    if (sendBytes) SetOption(result, SOL_SOCKET, SO_SNDBUF, static_cast<int>(sendBytes));
    if (receiveBytes) SetOption(result, SOL_SOCKET, SO_RCVBUF, static_cast<int>(receiveBytes));
    return result;
}

HostSocket HostSocketListen(u16 port) {
    constexpr int MAX_PENDING_CONNECTIONS = 3;
    const HostSocket socket = HostSocketOpen();
    if (socket == HostSocket::NONE) return socket;
    sockaddr_in systemAddress = {};
    systemAddress.sin_family = AF_INET;
    systemAddress.sin_port = htons(port);
    systemAddress.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    SetOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
    if (CheckResult(
            bind(GetFd(socket), reinterpret_cast<sockaddr *>(&systemAddress), sizeof(systemAddress))) &&
        CheckResult(listen(GetFd(socket), MAX_PENDING_CONNECTIONS)))
        return socket;
    HostSocketClose(socket);
    return HostSocket::NONE;
}

HostSocket HostSocketAccept(HostSocket listener) {
    const int fd = accept4(GetFd(listener), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    return CheckResult(fd) ? static_cast<HostSocket>(fd) : HostSocket::NONE;
}

void HostSocketClose(HostSocket socket) {
    if (socket != HostSocket::NONE) close(GetFd(socket));
}

bool HostSocketConnect(HostSocket socket, HostSocketAddr addr) {
    sockaddr_in systemAddress = {};
    systemAddress.sin_family = AF_INET;
    systemAddress.sin_port = addr.port;
    systemAddress.sin_addr.s_addr = addr.address;
    return CheckResult(
        connect(GetFd(socket), reinterpret_cast<sockaddr *>(&systemAddress), sizeof(systemAddress)));
}

bool HostSocketGetPeer(HostSocket socket, HostSocketAddr * addr) {
    sockaddr_in systemAddress = {};
    socklen_t bytes = sizeof(systemAddress);
    if (!CheckResult(getpeername(GetFd(socket), reinterpret_cast<sockaddr *>(&systemAddress), &bytes)))
        return false;
    *addr = {systemAddress.sin_addr.s_addr, systemAddress.sin_port};
    return true;
}

u32 HostSocketTakeError(HostSocket socket) {
    int error = 0;
    socklen_t bytes = sizeof(error);
    if (getsockopt(GetFd(socket), SOL_SOCKET, SO_ERROR, &error, &bytes) != 0) error = errno;
    return error ? ToSocketError(error) : 0;
}

void HostSocketShutdown(HostSocket socket) { shutdown(GetFd(socket), SHUT_RDWR); }
void HostSocketSetNoDelay(HostSocket socket, bool on) { SetOption(socket, IPPROTO_TCP, TCP_NODELAY, on); }

i32 HostSocketSend(HostSocket socket, const void * data, u32 bytes) {
    u32 totalSent = 0;
    while (totalSent < bytes) {
        const ssize_t bytesSent =
            send(GetFd(socket), static_cast<const u8 *>(data) + totalSent, bytes - totalSent, MSG_NOSIGNAL);
        if (bytesSent < 0 && errno == EINTR) continue;
        if (bytesSent < 0 && errno == EWOULDBLOCK) break;
        if (!CheckResult(static_cast<int>(bytesSent))) return -1;
        totalSent += static_cast<u32>(bytesSent);
    }
    return static_cast<i32>(totalSent);
}

i32 HostSocketReceive(HostSocket socket, void * buffer, u32 bytes) {
    ssize_t bytesReceived;
    do bytesReceived = recv(GetFd(socket), buffer, bytes, 0);
    while (bytesReceived < 0 && errno == EINTR);
    CheckResult(static_cast<int>(bytesReceived));
    return static_cast<i32>(bytesReceived);
}

// --- waiting ---

static constexpr u64 WAKE_KEY = ~u64{0};  // keys of sockets have 32 bits

struct HostPoller {
    int epollFd;
    int wakeFd;
};

HostPoller * HostPollerCreate() {
    HostPoller * const poller =
        new HostPoller{epoll_create1(EPOLL_CLOEXEC), eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    epoll_event event = {};
    event.events = EPOLLIN;
    event.data.u64 = WAKE_KEY;
    if (CheckResult(poller->epollFd) && CheckResult(poller->wakeFd) &&
        CheckResult(epoll_ctl(poller->epollFd, EPOLL_CTL_ADD, poller->wakeFd, &event)))
        return poller;
    HostPollerDestroy(poller);
    return nullptr;
}

void HostPollerDestroy(HostPoller * poller) {
    if (poller->epollFd >= 0) close(poller->epollFd);
    if (poller->wakeFd >= 0) close(poller->wakeFd);
    delete poller;
}

static bool UpdateEpoll(HostPoller * poller, int operation, HostSocket socket, u32 key = 0, u32 flags = 0) {
    epoll_event event = {};
    event.data.u64 = key;
    if (flags & HOST_POLL_READ) event.events |= EPOLLIN;
    if (flags & HOST_POLL_WRITE) event.events |= EPOLLOUT;
    return CheckResult(epoll_ctl(poller->epollFd, operation, GetFd(socket), &event));
}

bool HostPollerAdd(HostPoller * poller, HostSocket socket, u32 key, u32 flags) {
    return UpdateEpoll(poller, EPOLL_CTL_ADD, socket, key, flags);
}
bool HostPollerChange(HostPoller * poller, HostSocket socket, u32 key, u32 flags) {
    return UpdateEpoll(poller, EPOLL_CTL_MOD, socket, key, flags);
}
void HostPollerRemove(HostPoller * poller, HostSocket socket) { UpdateEpoll(poller, EPOLL_CTL_DEL, socket); }

u32 HostPollerWait(HostPoller * poller, HostPollEvent * events, u32 capacity) {
    static constexpr u32 SYSTEM_EVENTS = 64;
    epoll_event ready[SYSTEM_EVENTS];
    int count;
    do count = epoll_wait(poller->epollFd, ready, static_cast<int>(std::min(capacity, SYSTEM_EVENTS)), -1);
    while (count < 0 && errno == EINTR);
    u32 eventCount = 0;
    for (int i = 0; i < count; ++i) {
        if (ready[i].data.u64 == WAKE_KEY) {
            eventfd_t wakes;
            eventfd_read(poller->wakeFd, &wakes);
            continue;
        }
        u32 flags = 0;
        // Errors are reported as ready, so that the next send or receive returns them.
        if (ready[i].events & (EPOLLIN | EPOLLHUP | EPOLLERR)) flags |= HOST_POLL_READ;
        if (ready[i].events & (EPOLLOUT | EPOLLHUP | EPOLLERR)) flags |= HOST_POLL_WRITE;
        events[eventCount++] = {static_cast<u32>(ready[i].data.u64), flags};
    }
    return eventCount;
}

void HostPollerWake(HostPoller * poller) { eventfd_write(poller->wakeFd, 1); }

bool HostSocketWait(HostSocket socket, u32 flags, u32 ms) {
    const int events = (flags & HOST_POLL_READ ? POLLIN : 0) | (flags & HOST_POLL_WRITE ? POLLOUT : 0);
    pollfd pollRequest = {GetFd(socket), static_cast<short>(events), 0};
    return poll(&pollRequest, 1, static_cast<int>(ms)) > 0;
}

// --- names ---

u32 HostLookupName(const char * name, u32 * addresses, u32 capacity) {
    addrinfo hints = {};
    addrinfo * addressList = nullptr;
    u32 count = 0;
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(name, nullptr, &hints, &addressList) != 0) return 0;
    for (const addrinfo * entry = addressList; entry && count < capacity; entry = entry->ai_next)
        addresses[count++] = reinterpret_cast<const sockaddr_in *>(entry->ai_addr)->sin_addr.s_addr;
    freeaddrinfo(addressList);
    return count;
}
