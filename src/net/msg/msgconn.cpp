#include "net/msg/msgconn.h"
#include "base/os/exe/dnslookup.h"
#include "base/os/exe/ops.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "base/rtl/time.h"
#include "net/const/netresult.h"
#include "net/msg/msgcodec.h"
#include "net/msg/msgperf.h"
#include "net/services/handshake.h"
#include "net/services/netconfig.h"
#include <optional>

static constexpr u32 SEND_BUFFER_BYTES = 1460;      // one packet of most lines
static constexpr u32 MAX_UNHEARD_BYTES = 1 << 20;   // sent to a server that says nothing
static constexpr u32 MAX_WAITING_BYTES = 64 << 20;  // received while the event thread is busy

struct MsgConnEventHeader {  // begins the data of each event
    u32 key;
};
struct MsgConnEndEvent {  // also the beginning
    MsgConnEventHeader header;
    u32 result;
    NetAddr addr;
};

// --- the socket's side ---
//
// It lives as long as the connection has it, or a look-up or socket of its own is open.

static std::atomic<u32> s_linkCount;

namespace {
class MsgLink {
public:
    MsgLink(u32 key, u32 protocol, const RsaKey & serverKey, MsgConnPostProc post)
        : m_key(key), m_protocol(protocol), m_serverKey(serverKey), m_post(post) {
        ++s_linkCount;
    }
    void Release() {
        if (!--m_references) delete this;
    }

    void Start(const char16_t * host, const NetAddr & addr);
    void Close();  // the connection lets go
    void Write(u32 bytes, const u8 * data);
    bool Seal(u32 bytes, const void * data, TArray<u8> * blocks);

    std::atomic<u32> waitingBytes{0};  // posted and not handled yet

private:
    ~MsgLink() {
        HandleCloseSafe(m_receiveKey);
        HandleCloseSafe(m_sendKey);
        MemWipe(m_session, sizeof(m_session));
        --s_linkCount;
    }

    static void OnLookup(void * user, const char16_t * name, u32 count, const NetAddr * addrs);
    static bool OnSocket(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * user);

    bool ConnectNext();
    void Fail(u32 result);
    void PostEnd(u32 code, u32 result);
    bool OnConnected(IoSocket * socket, const NetAddr & peer);
    bool OnReceived(u32 bytes, const u8 * data);
    bool OnPlain(u32 bytes, const u8 * data);
    void OnDisconnected();

    const u32 m_key;
    const u32 m_protocol;
    const RsaKey m_serverKey;
    std::atomic<u32> m_references{1};

    CritSect m_lock;         // over all that follows, but for what says whose it is
    MsgConnPostProc m_post;  // null when the connection is closed
    u32 m_lookupId = 0;
    u32 m_socketId = 0;
    IoSocket * m_socket = nullptr;
    HCryptKey m_sendKey = nullptr;
    u8 m_session[HANDSHAKE_SESSION_BYTES] = {};
    TArray<NetAddr> m_addrs;  // not tried yet, the next one last

    NetAddr m_addr = {};  // the socket thread's, like these
    std::optional<Handshake> m_handshake;
    HCryptKey m_receiveKey = nullptr;
    TArray<u8> m_plain;
};
}  // namespace

void MsgLink::Start(const char16_t * host, const NetAddr & addr) {
    CritSectGuard guard(&m_lock);
    ++m_references;
    if (host) {
        ExeLookupStart(&m_lookupId, OnLookup, host, AddrGetPort(addr), this);
        return;
    }
    m_addrs.Add(addr);
    ConnectNext();
}

void MsgLink::OnLookup(void * user, const char16_t *, u32 count, const NetAddr * addrs) {
    auto * link = static_cast<MsgLink *>(user);
    bool isTrying;
    {
        CritSectGuard guard(&link->m_lock);
        link->m_lookupId = 0;
        while (count) link->m_addrs.Add(addrs[--count]);
        isTrying = link->ConnectNext();
    }
    if (!isTrying) link->Fail(NET_NO_CONNECTION);
}

// With the lock held, so that nobody hears of the socket before its id is known.
bool MsgLink::ConnectNext() {
    if (!m_post || m_addrs.IsEmpty()) return false;
    m_addr = m_addrs.Pop();
    IoSocketConnect(&m_socketId, m_addr, OnSocket, reinterpret_cast<uptr>(this), nullptr, 0, 0, 0);
    return true;
}

void MsgLink::PostEnd(u32 code, u32 result) {
    const MsgConnEndEvent event = {{m_key}, result, m_addr};
    CritSectGuard guard(&m_lock);
    if (m_post) m_post(code, &event, sizeof(event));
}

void MsgLink::Fail(u32 result) {
    PostEnd(MSGCONN_FAILED, result);
    Release();
}

bool MsgLink::OnSocket(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * user) {
    if (code == SOCKET_CONNECTED || code == SOCKET_CONNECT_FAILED) *user = block->connect.user;
    auto * link = reinterpret_cast<MsgLink *>(*user);
    switch (code) {
    case SOCKET_CONNECT_FAILED: {
        CritSectEnter(&link->m_lock);
        const bool isTrying = link->ConnectNext();
        CritSectLeave(&link->m_lock);
        if (!isTrying) link->Fail(NET_NO_CONNECTION);
        return true;
    }
    case SOCKET_CONNECTED: return link->OnConnected(socket, block->connect.peer);
    case SOCKET_RECEIVED:
        block->data.consumed = block->data.bytes;
        return link->OnReceived(block->data.bytes, static_cast<const u8 *>(block->data.data));
    case SOCKET_DISCONNECTED: link->OnDisconnected(); return true;
    default: return true;
    }
}

bool MsgLink::OnConnected(IoSocket * socket, const NetAddr & peer) {
    TArray<u8> hello;
    m_addr = peer;
    m_handshake.emplace(m_protocol, m_serverKey, &hello);
    CritSectGuard guard(&m_lock);
    m_socket = socket;
    IoSocketSetNagle(socket, false);
    if (m_post) IoSocketWrite(socket, hello.Data(), hello.Count());
    return m_post != nullptr;
}

bool MsgLink::OnReceived(u32 bytes, const u8 * data) {
    if (!m_handshake) return OnPlain(bytes, data);
    u32 used;
    TArray<u8> answer;
    const HandshakeStep step = m_handshake->Receive(bytes, data, &used, &answer);
    {
        CritSectGuard guard(&m_lock);
        if (answer.Count()) IoSocketWrite(m_socket, answer.Data(), answer.Count());
        if (step != HandshakeStep::DONE) return step == HandshakeStep::MORE;
        m_sendKey = m_handshake->TakeSendKey();
        MemCopy(m_session, m_handshake->GetSession(), sizeof(m_session));
    }
    m_receiveKey = m_handshake->TakeReceiveKey();
    m_handshake.reset();
    PostEnd(MSGCONN_CONNECTED, NET_SUCCESS);
    return OnPlain(bytes - used, data + used);
}

bool MsgLink::OnPlain(u32 bytes, const u8 * data) {
    if (!bytes) return true;
    struct {
        MsgConnEventHeader header;
        u8 data[SOCKET_RECEIVE_BYTES];
    } event;
    static_assert(sizeof(event) <= MSGCONN_EVENT_BYTES);
    event.header.key = m_key;
    CryptProcess(m_receiveKey, &m_plain, bytes, data);
    MemCopy(event.data, m_plain.Data(), bytes);
    CritSectGuard guard(&m_lock);
    if (!m_post || waitingBytes.fetch_add(bytes) > MAX_WAITING_BYTES) return false;
    m_post(MSGCONN_RECEIVED, &event, sizeof(event.header) + bytes);
    return true;
}

void MsgLink::OnDisconnected() {
    IoSocket * socket;
    {
        CritSectGuard guard(&m_lock);
        socket = std::exchange(m_socket, nullptr);
    }
    IoSocketClose(socket);
    if (m_handshake) {
        const u32 error = m_handshake->GetError();
        Fail(error ? error : u32{NET_NO_CONNECTION});
        return;
    }
    PostEnd(MSGCONN_DISCONNECTED, NET_CONNECTION_LOST);
    Release();
}

void MsgLink::Close() {
    u32 lookupId;
    {
        CritSectGuard guard(&m_lock);
        m_post = nullptr;
        lookupId = m_lookupId;
        if (m_socket)
            IoSocketDisconnect(m_socket);
        else if (m_socketId)
            IoSocketFlushConnect(OnSocket, m_socketId);
    }
    if (lookupId) ExeLookupCancel(OnLookup, lookupId);
    Release();
}

void MsgLink::Write(u32 bytes, const u8 * data) {
    CritSectGuard guard(&m_lock);
    if (!m_socket) return;  // its end is on its way to the event thread
    TArray<u8> enciphered;
    CryptProcess(m_sendKey, &enciphered, bytes, data);
    IoSocketWrite(m_socket, enciphered.Data(), bytes);
}

bool MsgLink::Seal(u32 bytes, const void * data, TArray<u8> * blocks) {
    CritSectGuard guard(&m_lock);
    if (!m_sendKey) return false;
    SealBytes(m_serverKey, sizeof(m_session), m_session, bytes, data, blocks);
    return true;
}

// --- the event thread's side ---

struct MsgConn {
    TLink link;
    u32 key;
    const MsgChannel * channel;
    MsgLink * socket;  // null in a playback
    uptr user;
    MsgConnMode mode;
    u32 result;
    NetAddr addr;
    bool isHandling;  // a handler runs: the connection outlives it
    bool isClosed;

    u32 oldestMs;  // since when the first byte of the buffer waits
    u32 sendBytes;
    u32 unheardBytes;  // sent since the server has last said something
    u8 sendBuffer[SEND_BUFFER_BYTES];
    MsgDecoder decoder;
};

static TList<MsgConn, &MsgConn::link> s_conns;
static u32 s_lastKey;

static void SetEnded(MsgConn * conn, u32 result) {
    conn->mode = MSGCONN_MODE_ENDED;
    conn->result = result;
    conn->decoder.Stop();
}

MsgConn * MsgConnOpen(u32 protocol, u32 owner, const char16_t * host, const NetAddr & addr,
                      MsgConnPostProc post, uptr user) {
    const MsgChannel * channel = MsgChannelFind(protocol, owner);
    if (!VERIFY(channel)) return nullptr;
    auto * conn = new MsgConn{.key = ++s_lastKey, .channel = channel, .user = user};
    s_conns.LinkTail(conn);
    if (!post) return conn;

    RsaKey serverKey;
    if (NetConfigGetServerKey(&serverKey)) {
        conn->socket = new MsgLink(conn->key, protocol, serverKey, post);
        conn->socket->Start(host, addr);
    } else {
        const MsgConnEndEvent event = {{conn->key}, NET_NO_SERVER_KEY, {}};
        post(MSGCONN_FAILED, &event, sizeof(event));
    }
    return conn;
}

void MsgConnClose(MsgConn * conn) {
    if (!conn) return;
    if (!conn->isClosed) {
        MsgConnFlush(conn);
        SetEnded(conn, NET_SUCCESS);
        if (conn->socket) std::exchange(conn->socket, nullptr)->Close();
        conn->isClosed = true;
        conn->link.Unlink();
    }
    if (!conn->isHandling) delete conn;
}

void MsgConnShutdown() {
    constexpr u32 PATIENCE_MS = 1000;
    for (u32 ms = 0; s_linkCount && ms < PATIENCE_MS; ++ms) ExeSleep(1);
}

static void HandleReceived(MsgConn * conn, const u8 * data, u32 bytes) {
    if (conn->socket) conn->socket->waitingBytes -= bytes;
    if (conn->mode != MSGCONN_MODE_ENCRYPTED) return;
    MsgPerfAdd(MSG_PERF_RECEIVED, bytes);
    conn->unheardBytes = 0;
    conn->isHandling = true;
    if (!conn->decoder.Receive(*conn->channel, bytes, data, conn->user)) {
        LogMsg(LOG_ERROR, "A server's message is not understood");
        SetEnded(conn, NET_CONNECTION_LOST);
    }
    conn->isHandling = false;
}

MsgConn * MsgConnHandle(u32 code, const void * data, u32 bytes) {
    if (bytes < sizeof(MsgConnEventHeader)) return nullptr;
    const u32 key = MemLoad<MsgConnEventHeader>(data).key;
    MsgConn * conn = s_conns.Head();
    while (conn && conn->key != key) conn = s_conns.Next(conn);
    if (!conn) return nullptr;
    if (code == MSGCONN_RECEIVED) {
        constexpr u32 HEADER = sizeof(MsgConnEventHeader);
        HandleReceived(conn, static_cast<const u8 *>(data) + HEADER, bytes - HEADER);
        if (!conn->isClosed) return conn;
        MsgConnClose(conn);
        return nullptr;
    }
    if (bytes != sizeof(MsgConnEndEvent) || conn->mode == MSGCONN_MODE_ENDED) return conn;
    const auto event = MemLoad<MsgConnEndEvent>(data);
    conn->addr = event.addr;
    if (code == MSGCONN_CONNECTED)
        conn->mode = MSGCONN_MODE_ENCRYPTED;
    else
        SetEnded(conn, event.result);
    return conn;
}

MsgConnMode MsgConnGetMode(const MsgConn * conn) { return conn->mode; }
u32 MsgConnGetResult(const MsgConn * conn) { return conn->result; }
const NetAddr & MsgConnGetAddr(const MsgConn * conn) { return conn->addr; }

// --- sending ---

void MsgConnFlush(MsgConn * conn, u32 ms) {
    if (!conn->sendBytes || TimeIsBefore(TimeGetMs(), conn->oldestMs + ms)) return;
    if (conn->socket) conn->socket->Write(conn->sendBytes, conn->sendBuffer);
    MsgPerfAdd(MSG_PERF_SENT, conn->sendBytes);
    conn->unheardBytes += conn->sendBytes;
    MemWipe(conn->sendBuffer, conn->sendBytes);
    conn->sendBytes = 0;
}

void MsgConnSend(MsgConn * conn, u32 bytes, const void * record) {
    if (!conn || conn->mode != MSGCONN_MODE_ENCRYPTED) return;
    u8 wire[MSG_MAX_WIRE_BYTES];
    const u32 wireBytes = MsgEncode(*conn->channel, bytes, record, wire);
    for (u32 done = 0; done < wireBytes;) {
        const u32 part = std::min(wireBytes - done, SEND_BUFFER_BYTES - conn->sendBytes);
        if (!conn->sendBytes) conn->oldestMs = TimeGetMs();
        MemCopy(conn->sendBuffer + conn->sendBytes, wire + done, part);
        conn->sendBytes += part;
        done += part;
        if (conn->sendBytes == SEND_BUFFER_BYTES) MsgConnFlush(conn);
    }
    MemWipe(wire, wireBytes);
    if (conn->unheardBytes > MAX_UNHEARD_BYTES) SetEnded(conn, NET_CONNECTION_LOST);
}

bool MsgConnSeal(MsgConn * conn, const void * data, u32 bytes, TArray<u8> * blocks) {
    return conn->socket && conn->socket->Seal(bytes, data, blocks);
}
