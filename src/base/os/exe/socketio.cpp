#include "base/os/exe/socketio.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"
#include "host/system/file.h"
#include "host/system/socket.h"
#include <algorithm>
#include <new>

// Callers queue their requests; one thread does all other work. Poller events and commands identify a socket by its
// id, so that a socket which was closed meanwhile is not accessed: its id is no longer found.
//
// References to a socket are held by the table, by its owner (from SOCKET_CONNECTED to IoSocketClose), and by code
// that is using it.

struct CompletedWrite {  // a write whose SOCKET_WRITE_DONE is pending
    uptr userData;
    const void * data;
    u32 bytes;
};

struct IoSocket {
    THashLink link;
    u32 id;
    HostSocket host;
    IoSocketNotifyProc notifyProc;
    uptr userData;  // passed to notifyProc as socketUser
    uptr connectUserData;
    u32 firstByte;
    std::atomic<u32> references;
    std::atomic<bool> isConnected;     // SOCKET_CONNECTED was handled by the owner
    std::atomic<bool> isShutDown;      // shut down by this side: data that still arrives is ignored
    std::atomic<bool> isDisconnected;  // SOCKET_DISCONNECTED was sent, or is being sent
    std::atomic<bool> isClosed;        // closed by its owner

    CritSect lock;      // guards the next three members
    TArray<u8> unsent;  // data that the system has not accepted yet
    u32 sentBytes;      // bytes at the start of `unsent` that were sent
    TArray<CompletedWrite> completedWrites;

    u32 unreadBytes;  // number of bytes in unreadData; only the socket thread uses both
    u8 unreadData[SOCKET_RECEIVE_BYTES];
};

enum SocketCommandType : u32 {
    COMMAND_FINISH_CONNECT,
    COMMAND_WRITE_DONE,
};
struct SocketCommand {
    SocketCommandType type;
    u32 id;
};

static CritSect s_lock;  // guards the table, the commands and the thread
static THash<IoSocket, &IoSocket::link, &IoSocket::id> s_sockets;
static TArray<SocketCommand> s_commands;
static u32 s_lastId;
static HostPoller * s_poller;  // never closed: other threads may still write during shutdown
static HostThread * s_thread;
static std::atomic<bool> s_isShuttingDown;

// --- references ---

static void SocketRelease(IoSocket * socket) {
    if (--socket->references) return;
    HostSocketClose(socket->host);
    delete socket;
}

class SocketRef {  // finds a socket by its id, and holds a reference to it
public:
    explicit SocketRef(u32 id) {
        CritSectGuard guard(&s_lock);
        m_socket = s_sockets.Find(id);
        if (m_socket) ++m_socket->references;
    }
    ~SocketRef() {
        if (m_socket) SocketRelease(m_socket);
    }
    SocketRef(const SocketRef &) = delete;
    SocketRef & operator=(const SocketRef &) = delete;
    IoSocket * Get() const { return m_socket; }

private:
    IoSocket * m_socket;
};

static void SocketUnregister(IoSocket * socket) {  // events and commands no longer find the socket
    {
        CritSectGuard guard(&s_lock);
        if (!socket->link.IsLinked()) return;
        s_sockets.Remove(socket);
        HostPollerRemove(s_poller, socket->host);
    }
    SocketRelease(socket);
}

static void SocketCommandAdd(SocketCommandType type, u32 id) {
    {
        CritSectGuard guard(&s_lock);
        s_commands.Add({type, id});
    }
    HostPollerWake(s_poller);
}

// --- sending ---

static void QueueUnsent(IoSocket * socket, const u8 * data, u32 bytes) {
    if (socket->sentBytes > socket->unsent.Count() / 2) {
        socket->unsent.Delete(0, socket->sentBytes);
        socket->sentBytes = 0;
    }
    socket->unsent.AddArray(data, bytes);
}

// Errors are ignored here: the socket thread gets them when it receives.
static void SendUnsent(IoSocket * socket) {
    CritSectGuard guard(&socket->lock);
    const u32 unsentBytes = socket->unsent.Count() - socket->sentBytes;
    const i32 sent =
        unsentBytes ? HostSocketSend(socket->host, socket->unsent.Data() + socket->sentBytes, unsentBytes)
                    : 0;
    socket->sentBytes += static_cast<u32>(std::max(0, sent));
    const bool hasMore = socket->sentBytes < socket->unsent.Count() && sent >= 0;
    if (!hasMore) {
        socket->unsent.Clear();
        socket->sentBytes = 0;
    }
    HostPollerChange(s_poller, socket->host, socket->id,
                     hasMore ? HOST_POLL_READ | HOST_POLL_WRITE : HOST_POLL_READ);
}

bool SocketIoWrite(IoSocket * socket, const void * data, u32 bytes) {
    CritSectGuard guard(&socket->lock);
    if (socket->isDisconnected) return false;
    const bool canSendNow = socket->isConnected && socket->unsent.IsEmpty();
    const u32 sent =
        canSendNow ? static_cast<u32>(std::max(0, HostSocketSend(socket->host, data, bytes))) : 0;
    if (sent == bytes) return true;
    QueueUnsent(socket, static_cast<const u8 *>(data) + sent, bytes - sent);
    if (canSendNow) HostPollerChange(s_poller, socket->host, socket->id, HOST_POLL_READ | HOST_POLL_WRITE);
    return true;
}

bool SocketIoWriteNotify(IoSocket * socket, const void * data, u32 bytes, uptr userData) {
    {
        CritSectGuard guard(&socket->lock);
        if (!SocketIoWrite(socket, data, bytes)) return false;
        socket->completedWrites.Add({userData, data, bytes});
    }
    SocketCommandAdd(COMMAND_WRITE_DONE, socket->id);
    return true;
}

// --- notifications, on the socket thread ---

static bool TakeCompletedWrite(IoSocket * socket, CompletedWrite * write) {
    CritSectGuard guard(&socket->lock);
    if (socket->completedWrites.IsEmpty()) return false;
    *write = socket->completedWrites[0];
    socket->completedWrites.Delete(0);
    return true;
}

static void ShutDownSocket(IoSocket * socket) {
    socket->isShutDown = true;
    HostSocketShutdown(socket->host);  // the poller then reports an event
}

static void NotifyWritesDone(IoSocket * socket) {
    CompletedWrite write;
    while (!socket->isClosed && TakeCompletedWrite(socket, &write)) {
        IoSocketBlock block = {
            .data = {.userData = write.userData, .data = write.data, .bytes = write.bytes, .consumed = 0}};
        if (!socket->notifyProc(socket, SOCKET_WRITE_DONE, &block, &socket->userData)) ShutDownSocket(socket);
    }
}

// False: already disconnected, or there are still writes to report.
static bool TrySetDisconnected(IoSocket * socket) {
    CritSectGuard guard(&socket->lock);
    if (socket->isDisconnected || !socket->completedWrites.IsEmpty()) return false;
    socket->isDisconnected = true;
    return true;
}

static void NotifyDisconnected(IoSocket * socket) {
    if (socket->isDisconnected || socket->isClosed) return;
    ShutDownSocket(socket);
    do NotifyWritesDone(socket);
    while (!TrySetDisconnected(socket));
    SocketUnregister(socket);
    socket->notifyProc(socket, SOCKET_DISCONNECTED, nullptr, &socket->userData);
}

static void NotifyConnectFailed(IoSocket * socket, IoSocketBlock * block) {
    SocketUnregister(socket);
    socket->notifyProc(nullptr, SOCKET_CONNECT_FAILED, block, &socket->userData);
    SocketRelease(socket);  // the owner's reference: it never gets the socket
}

static void FinishConnect(IoSocket * socket) {
    if (socket->isConnected) return;
    IoSocketBlock block = {.connect = {socket->connectUserData, {}, {}, socket->firstByte}};
    HostSocketAddr peer;
    if (socket->isShutDown || HostSocketTakeError(socket->host) || !HostSocketGetPeer(socket->host, &peer)) {
        NotifyConnectFailed(socket, &block);
        return;
    }
    block.connect.peer = {NET_ADDR_IPV4, peer.port, peer.address, {}};
    const bool isAccepted = socket->notifyProc(socket, SOCKET_CONNECTED, &block, &socket->userData);
    {
        CritSectGuard guard(&socket->lock);
        socket->isConnected = true;
        SendUnsent(socket);
    }
    if (!isAccepted) NotifyDisconnected(socket);
}

// One system call can receive data for many notifications. The new data is appended to the unread data of the
// previous call. The owner gets a window into the buffer, which advances by the number of bytes that it consumes.
static constexpr u32 RECEIVE_BYTES = 65536;
static u8 s_receiveBuffer[SOCKET_RECEIVE_BYTES + RECEIVE_BYTES];

static void DeliverReceived(IoSocket * socket, u32 bytes) {
    u32 consumedBytes = 0;
    u32 windowEnd = socket->unreadBytes;
    while (windowEnd < bytes) {
        windowEnd = std::min(consumedBytes + SOCKET_RECEIVE_BYTES, bytes);
        IoSocketBlock block = {.data = {0, s_receiveBuffer + consumedBytes, windowEnd - consumedBytes, 0}};
        const bool keepConnected = socket->notifyProc(socket, SOCKET_RECEIVED, &block, &socket->userData);
        consumedBytes += std::min(block.data.consumed, windowEnd - consumedBytes);
        const bool isFull = windowEnd - consumedBytes == SOCKET_RECEIVE_BYTES;
        if (!keepConnected || isFull) ShutDownSocket(socket);
        if (socket->isShutDown) return;
    }
    socket->unreadBytes = bytes - consumedBytes;
    MemCopy(socket->unreadData, s_receiveBuffer + consumedBytes, socket->unreadBytes);
}

static void ReceiveData(IoSocket * socket) {
    MemCopy(s_receiveBuffer, socket->unreadData, socket->unreadBytes);
    const i32 bytes =
        socket->isShutDown
            ? 0
            : HostSocketReceive(socket->host, s_receiveBuffer + socket->unreadBytes, RECEIVE_BYTES);
    if (bytes > 0)
        DeliverReceived(socket, socket->unreadBytes + static_cast<u32>(bytes));
    else if (bytes == 0 || HostError() != HOST_SOCKET_WOULD_BLOCK)
        NotifyDisconnected(socket);
}

static void HandleEvent(const HostPollEvent & event) {
    const SocketRef socketRef(event.key);
    IoSocket * const socket = socketRef.Get();
    if (!socket) return;
    if (!socket->isConnected) {
        FinishConnect(socket);
        return;
    }
    if (event.flags & HOST_POLL_WRITE) SendUnsent(socket);
    if (event.flags & HOST_POLL_READ) ReceiveData(socket);
}

static void HandleCommands() {
    TArray<SocketCommand> commands;
    {
        CritSectGuard guard(&s_lock);
        commands.Swap(s_commands);
    }
    for (const SocketCommand & command : commands) {
        const SocketRef socketRef(command.id);
        if (!socketRef.Get()) continue;
        if (command.type == COMMAND_FINISH_CONNECT) FinishConnect(socketRef.Get());
        if (command.type == COMMAND_WRITE_DONE && socketRef.Get()->isConnected)
            NotifyWritesDone(socketRef.Get());
    }
}

static u32 SocketThreadMain(void *) {
    HostPollEvent events[64];
    while (!s_isShuttingDown) {
        const u32 count = HostPollerWait(s_poller, events, ArrayLength(events));
        for (u32 i = 0; i < count; ++i) HandleEvent(events[i]);
        HandleCommands();
    }
    return 0;
}

// --- connecting and ending ---

static void StartSocketThread() {
    CritSectGuard guard(&s_lock);
    if (s_thread) return;
    if (!s_poller) s_poller = HostPollerCreate();
    if (!s_poller) ExeFatalPrintf("CreatePoller %#x", HostError());
    s_isShuttingDown = false;
    s_thread = ThreadCreate(SocketThreadMain, nullptr, u"W9xSock");
}

static void SocketAdd(IoSocket * socket, u32 * socketId) {
    CritSectGuard guard(&s_lock);
    do ++s_lastId;
    while (!s_lastId || s_sockets.Find(s_lastId));
    socket->id = s_lastId;
    *socketId = s_lastId;
    s_sockets.Add(socket);
}

u32 SocketIoConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr userData,
                    const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes) {
    StartSocketThread();
    IoSocket * const socket = new IoSocket{};
    socket->references = 3;  // for the table, the owner and this function
    socket->notifyProc = notifyProc;
    socket->connectUserData = userData;
    if (bytes) {
        socket->firstByte = *static_cast<const u8 *>(data);
        QueueUnsent(socket, static_cast<const u8 *>(data), bytes);
    }
    socket->host = HostSocketOpen(sendBytes, receiveBytes);
    const bool isOpen = socket->host != HostSocket::NONE;
    const u32 error = isOpen && HostSocketConnect(socket->host, {addr.address, addr.port}) ? 0 : HostError();
    SocketAdd(socket, socketId);
    // If connecting fails immediately, the poller sends no event, so a command reports the result.
    const bool isConnecting =
        isOpen && (!error || error == HOST_SOCKET_WOULD_BLOCK) &&
        HostPollerAdd(s_poller, socket->host, socket->id, HOST_POLL_READ | HOST_POLL_WRITE);
    if (!isConnecting) {
        socket->isShutDown = true;  // if it connects nevertheless, the connection is not used
        SocketCommandAdd(COMMAND_FINISH_CONNECT, socket->id);
    }
    SocketRelease(socket);
    return error;
}

void SocketIoFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId) {
    CritSectGuard guard(&s_lock);
    if (!s_poller) return;  // no connection was ever attempted
    if (socketId) {
        SocketCommandAdd(COMMAND_FINISH_CONNECT, socketId);
        return;
    }
    for (IoSocket * socket = s_sockets.Head(); socket; socket = s_sockets.Next(socket))
        if (socket->notifyProc == notifyProc) SocketCommandAdd(COMMAND_FINISH_CONNECT, socket->id);
}

void SocketIoDisconnect(IoSocket * socket) { ShutDownSocket(socket); }

void SocketIoClose(IoSocket * socket) {
    if (!socket) return;
    ASSERT(socket->isDisconnected || !socket->isConnected);
    socket->isClosed = true;
    SocketUnregister(socket);
    SocketRelease(socket);
}

void SocketIoSetNagle(IoSocket * socket, bool on) { HostSocketSetNoDelay(socket->host, !on); }

void SocketIoShutdown() {
    if (!s_thread) return;
    s_isShuttingDown = true;
    HostPollerWake(s_poller);
    ExeThreadWaitAndClose(s_thread);
    s_thread = nullptr;
    // Sockets that are still connecting have no owner who closes them.
    for (IoSocket *socket = s_sockets.Head(), *next; socket; socket = next) {
        next = s_sockets.Next(socket);
        if (socket->isConnected) continue;
        SocketUnregister(socket);
        SocketRelease(socket);
    }
}
