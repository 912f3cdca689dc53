#include "base/os/exe/socketio.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"
#include "host/system/file.h"
#include "host/system/socket.h"
#include <algorithm>
#include <new>

// Callers queue; one thread does the rest. What concerns a socket reaches that thread as its id, from the
// poller or as an order, so that nothing which was closed meanwhile is ever touched: its id finds nothing.
//
// A socket is counted by the table, by its owner (from SOCKET_CONNECTED to IoSocketClose), and by whoever
// works on it.

struct SocketDone {  // "write done", to be told
    uptr user;
    const void * data;
    u32 bytes;
};

struct IoSocket {
    THashLink link;
    u32 id;
    HostSocket host;
    IoSocketNotifyProc notifyProc;
    uptr user;  // the owner's word
    uptr connectUser;
    u32 firstByte;
    std::atomic<u32> references;
    std::atomic<bool> isConnected;     // told, and the owner has answered
    std::atomic<bool> isShut;          // by this side: what still arrives is not delivered
    std::atomic<bool> isDisconnected;  // being told, or told
    std::atomic<bool> isClosed;        // by its owner

    CritSect lock;      // over these three
    TArray<u8> unsent;  // what the system has not taken yet
    u32 sentBytes;      // of it, from the front
    TArray<SocketDone> dones;

    u32 waiting;  // bytes that the owner left unread; the socket thread's, like the buffer
    u8 received[SOCKET_RECEIVE_BYTES];
};

enum SocketOrder : u32 {
    ORDER_FINISH_CONNECT,
    ORDER_WRITE_DONE,
};
struct SocketCommand {
    SocketOrder order;
    u32 id;
};

static CritSect s_lock;  // over the table, the commands and the thread
static THash<IoSocket, &IoSocket::link, &IoSocket::id> s_sockets;
static TArray<SocketCommand> s_commands;
static u32 s_lastId;
static HostPoller * s_poller;  // stays: a late caller may still write
static HostThread * s_thread;
static std::atomic<bool> s_isEnding;

// --- life ---

static void SocketRelease(IoSocket * socket) {
    if (--socket->references) return;
    HostSocketClose(socket->host);
    delete socket;
}

class SocketUse {  // what an id stands for, kept as long as it is used
public:
    explicit SocketUse(u32 id) {
        CritSectGuard guard(&s_lock);
        m_socket = s_sockets.Find(id);
        if (m_socket) ++m_socket->references;
    }
    ~SocketUse() {
        if (m_socket) SocketRelease(m_socket);
    }
    SocketUse(const SocketUse &) = delete;
    SocketUse & operator=(const SocketUse &) = delete;
    IoSocket * Get() const { return m_socket; }

private:
    IoSocket * m_socket;
};

static void SocketForget(IoSocket * socket) {  // no event and no order finds it any more
    {
        CritSectGuard guard(&s_lock);
        if (!socket->link.IsLinked()) return;
        s_sockets.Remove(socket);
        HostPollerRemove(s_poller, socket->host);
    }
    SocketRelease(socket);
}

static void SocketCommandAdd(SocketOrder order, u32 id) {
    {
        CritSectGuard guard(&s_lock);
        s_commands.Add({order, id});
    }
    HostPollerWake(s_poller);
}

// --- sending ---

static void UnsentAdd(IoSocket * socket, const u8 * data, u32 bytes) {
    if (socket->sentBytes > socket->unsent.Count() / 2) {
        socket->unsent.Delete(0, socket->sentBytes);
        socket->sentBytes = 0;
    }
    socket->unsent.AddArray(data, bytes);
}

// An error is left to the socket thread, which meets it when it receives.
static void UnsentSend(IoSocket * socket) {
    CritSectGuard guard(&socket->lock);
    const u32 waiting = socket->unsent.Count() - socket->sentBytes;
    const i32 sent =
        waiting ? HostSocketSend(socket->host, socket->unsent.Data() + socket->sentBytes, waiting) : 0;
    socket->sentBytes += static_cast<u32>(std::max(0, sent));
    const bool isMore = socket->sentBytes < socket->unsent.Count() && sent >= 0;
    if (!isMore) {
        socket->unsent.Clear();
        socket->sentBytes = 0;
    }
    HostPollerChange(s_poller, socket->host, socket->id,
                     isMore ? HOST_POLL_READ | HOST_POLL_WRITE : HOST_POLL_READ);
}

bool SocketIoWrite(IoSocket * socket, const void * data, u32 bytes) {
    CritSectGuard guard(&socket->lock);
    if (socket->isDisconnected) return false;
    const bool isFirst = socket->isConnected && socket->unsent.IsEmpty();
    const u32 sent = isFirst ? static_cast<u32>(std::max(0, HostSocketSend(socket->host, data, bytes))) : 0;
    if (sent == bytes) return true;
    UnsentAdd(socket, static_cast<const u8 *>(data) + sent, bytes - sent);
    if (isFirst) HostPollerChange(s_poller, socket->host, socket->id, HOST_POLL_READ | HOST_POLL_WRITE);
    return true;
}

bool SocketIoWriteNotify(IoSocket * socket, const void * data, u32 bytes, uptr user) {
    {
        CritSectGuard guard(&socket->lock);
        if (!SocketIoWrite(socket, data, bytes)) return false;
        socket->dones.Add({user, data, bytes});
    }
    SocketCommandAdd(ORDER_WRITE_DONE, socket->id);
    return true;
}

// --- on the socket thread ---

static bool TakeDone(IoSocket * socket, SocketDone * done) {
    CritSectGuard guard(&socket->lock);
    if (socket->dones.IsEmpty()) return false;
    *done = socket->dones[0];
    socket->dones.Delete(0);
    return true;
}

static void Shut(IoSocket * socket) {
    socket->isShut = true;
    HostSocketShutdown(socket->host);  // which the poller reports
}

static void TellDones(IoSocket * socket) {
    SocketDone done;
    while (!socket->isClosed && TakeDone(socket, &done)) {
        IoSocketBlock block = {.data = {done.user, done.data, done.bytes, 0}};
        if (!socket->notifyProc(socket, SOCKET_WRITE_DONE, &block, &socket->user)) Shut(socket);
    }
}

static bool TakeDisconnect(IoSocket * socket) {  // true once, when nothing else is left to tell
    CritSectGuard guard(&socket->lock);
    if (socket->isDisconnected || !socket->dones.IsEmpty()) return false;
    socket->isDisconnected = true;
    return true;
}

static void TellDisconnect(IoSocket * socket) {
    if (socket->isDisconnected || socket->isClosed) return;
    Shut(socket);
    do TellDones(socket);
    while (!TakeDisconnect(socket));
    SocketForget(socket);
    socket->notifyProc(socket, SOCKET_DISCONNECTED, nullptr, &socket->user);
}

static void TellConnectFailed(IoSocket * socket, IoSocketBlock * block) {
    SocketForget(socket);
    socket->notifyProc(nullptr, SOCKET_CONNECT_FAILED, block, &socket->user);
    SocketRelease(socket);  // there is no owner who could
}

static void FinishConnect(IoSocket * socket) {
    if (socket->isConnected) return;
    IoSocketBlock block = {.connect = {socket->connectUser, {}, {}, socket->firstByte}};
    HostSocketAddr peer;
    if (socket->isShut || HostSocketTakeError(socket->host) || !HostSocketGetPeer(socket->host, &peer)) {
        TellConnectFailed(socket, &block);
        return;
    }
    block.connect.peer = {NET_ADDR_IPV4, peer.port, peer.address, {}};
    const bool isWanted = socket->notifyProc(socket, SOCKET_CONNECTED, &block, &socket->user);
    {
        CritSectGuard guard(&socket->lock);
        socket->isConnected = true;
        UnsentSend(socket);
    }
    if (!isWanted) TellDisconnect(socket);
}

// Many deliveries come out of one call of the system: its bytes lie behind those that were left unread, and
// the owner sees a window of them that moves on by what he takes.
static constexpr u32 BURST_BYTES = 65536;
static u8 s_burst[SOCKET_RECEIVE_BYTES + BURST_BYTES];

static void Deliver(IoSocket * socket, u32 bytes) {
    u32 taken = 0;
    u32 seen = socket->waiting;
    while (seen < bytes) {
        seen = std::min(taken + SOCKET_RECEIVE_BYTES, bytes);
        IoSocketBlock block = {.data = {0, s_burst + taken, seen - taken, 0}};
        const bool goOn = socket->notifyProc(socket, SOCKET_RECEIVED, &block, &socket->user);
        taken += std::min(block.data.consumed, seen - taken);
        const bool isFull = seen - taken == SOCKET_RECEIVE_BYTES;
        if (!goOn || isFull) Shut(socket);
        if (socket->isShut) return;
    }
    socket->waiting = bytes - taken;
    MemCopy(socket->received, s_burst + taken, socket->waiting);
}

static void Receive(IoSocket * socket) {
    MemCopy(s_burst, socket->received, socket->waiting);
    const i32 bytes =
        socket->isShut ? 0 : HostSocketReceive(socket->host, s_burst + socket->waiting, BURST_BYTES);
    if (bytes > 0)
        Deliver(socket, socket->waiting + static_cast<u32>(bytes));
    else if (bytes == 0 || HostError() != HOST_SOCKET_WOULD_BLOCK)
        TellDisconnect(socket);
}

static void HandleEvent(const HostPollEvent & event) {
    const SocketUse use(event.key);
    IoSocket * const socket = use.Get();
    if (!socket) return;
    if (!socket->isConnected) {
        FinishConnect(socket);
        return;
    }
    if (event.flags & HOST_POLL_WRITE) UnsentSend(socket);
    if (event.flags & HOST_POLL_READ) Receive(socket);
}

static void HandleCommands() {
    TArray<SocketCommand> commands;
    {
        CritSectGuard guard(&s_lock);
        commands.Swap(s_commands);
    }
    for (const SocketCommand & command : commands) {
        const SocketUse use(command.id);
        if (!use.Get()) continue;
        if (command.order == ORDER_FINISH_CONNECT) FinishConnect(use.Get());
        if (command.order == ORDER_WRITE_DONE && use.Get()->isConnected) TellDones(use.Get());
    }
}

static u32 SocketMain(void *) {
    HostPollEvent events[64];
    while (!s_isEnding) {
        const u32 count = HostPollerWait(s_poller, events, ArrayLength(events));
        for (u32 i = 0; i < count; ++i) HandleEvent(events[i]);
        HandleCommands();
    }
    return 0;
}

// --- connecting and ending ---

static void SocketStart() {
    CritSectGuard guard(&s_lock);
    if (s_thread) return;
    if (!s_poller) s_poller = HostPollerCreate();
    if (!s_poller) ExeFatalPrintf("CreatePoller %#x", HostError());
    s_isEnding = false;
    s_thread = ThreadCreate(SocketMain, nullptr, u"W9xSock");
}

static void SocketAdd(IoSocket * socket, u32 * socketId) {
    CritSectGuard guard(&s_lock);
    do ++s_lastId;
    while (!s_lastId || s_sockets.Find(s_lastId));
    socket->id = s_lastId;
    *socketId = s_lastId;
    s_sockets.Add(socket);
}

u32 SocketIoConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr user,
                    const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes) {
    SocketStart();
    IoSocket * const socket = new IoSocket{};
    socket->references = 3;  // the table's, the owner's, and this function's
    socket->notifyProc = notifyProc;
    socket->connectUser = user;
    if (bytes) {
        socket->firstByte = *static_cast<const u8 *>(data);
        UnsentAdd(socket, static_cast<const u8 *>(data), bytes);
    }
    socket->host = HostSocketOpen(sendBytes, receiveBytes);
    const bool isOpen = socket->host != HostSocket::NONE;
    const u32 error = isOpen && HostSocketConnect(socket->host, {addr.address, addr.port}) ? 0 : HostError();
    SocketAdd(socket, socketId);
    // A connect that failed at once gets no event, but its outcome like every other.
    const bool isOnItsWay =
        isOpen && (!error || error == HOST_SOCKET_WOULD_BLOCK) &&
        HostPollerAdd(s_poller, socket->host, socket->id, HOST_POLL_READ | HOST_POLL_WRITE);
    if (!isOnItsWay) {
        socket->isShut = true;  // should it connect after all, nobody would hear of it again
        SocketCommandAdd(ORDER_FINISH_CONNECT, socket->id);
    }
    SocketRelease(socket);
    return error;
}

void SocketIoFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId) {
    CritSectGuard guard(&s_lock);
    if (!s_poller) return;  // nobody has ever connected
    if (socketId) {
        SocketCommandAdd(ORDER_FINISH_CONNECT, socketId);
        return;
    }
    for (IoSocket * socket = s_sockets.Head(); socket; socket = s_sockets.Next(socket))
        if (socket->notifyProc == notifyProc) SocketCommandAdd(ORDER_FINISH_CONNECT, socket->id);
}

void SocketIoDisconnect(IoSocket * socket) { Shut(socket); }

void SocketIoClose(IoSocket * socket) {
    if (!socket) return;
    ASSERT(socket->isDisconnected || !socket->isConnected);
    socket->isClosed = true;
    SocketForget(socket);
    SocketRelease(socket);
}

void SocketIoSetNagle(IoSocket * socket, bool on) { HostSocketSetNoDelay(socket->host, !on); }

void SocketIoShutdown() {
    if (!s_thread) return;
    s_isEnding = true;
    HostPollerWake(s_poller);
    ExeThreadWaitAndClose(s_thread);
    s_thread = nullptr;
    // Who connects has no owner yet; the connected ones have.
    for (IoSocket *socket = s_sockets.Head(), *next; socket; socket = next) {
        next = s_sockets.Next(socket);
        if (socket->isConnected) continue;
        SocketForget(socket);
        SocketRelease(socket);
    }
}
