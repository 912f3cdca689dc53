#include "net/msg/msgconn.h"
#include "base/os/exe/ops.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "base/rtl/time.h"
#include "net/const/netresult.h"
#include "net/msg/msgcodec.h"
#include "net/msg/msgperf.h"
#include "net/services/handshake.h"
#include "net/services/netconfig.h"
#include "net/services/netlink.h"
#include <optional>

static constexpr u32 SEND_BUFFER_BYTES =
    1460 - CIPHER_OVERHEAD_BYTES;                   // with its seal one packet of most lines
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

// --- the line's side ---

static std::atomic<u32> s_linkCount;

namespace {
class MsgLink final : public NetLink {
public:
    MsgLink(u32 key, u32 protocol, const RsaKey & serverKey, MsgConnPostProc post)
        : m_key(key), m_protocol(protocol), m_serverKey(serverKey), m_post(post) {
        ++s_linkCount;
    }

    void Send(u32 bytes, const u8 * data);
    bool Seal(u32 bytes, const void * data, TArray<u8> * blocks);

    std::atomic<u32> waitingBytes{0};  // posted and not handled yet

private:
    ~MsgLink() override {
        MemWipe(m_session, sizeof(m_session));
        --s_linkCount;
    }

    bool OnConnected() override;
    bool OnReceived(u32 bytes, const u8 * data) override;
    void OnEnded() override;

    void PostEnd(u32 code, u32 result);
    bool OnSealed(u32 bytes, const u8 * data);
    bool PostReceived(const TArray<u8> & plain);

    const u32 m_key;
    const u32 m_protocol;
    const RsaKey m_serverKey;
    const MsgConnPostProc m_post;  // with the lock held, and not when the connection is closed

    std::unique_ptr<ConnectionCipher> m_sender;  // with the lock held, like the next
    u8 m_session[HANDSHAKE_SESSION_BYTES] = {};

    std::optional<Handshake> m_handshake;  // the line's thread alone, like all that follows
    std::unique_ptr<ConnectionCipher> m_receiver;
};
}  // namespace

void MsgLink::PostEnd(u32 code, u32 result) {
    const MsgConnEndEvent event = {{m_key}, result, m_addr};
    CritSectGuard guard(&m_lock);
    if (!IsClosed()) m_post(code, &event, sizeof(event));
}

bool MsgLink::OnConnected() {
    TArray<u8> hello;
    m_handshake.emplace(m_protocol, m_serverKey, &hello);
    CritSectGuard guard(&m_lock);
    return !IsClosed() && Write(hello.Data(), hello.Count());
}

bool MsgLink::OnReceived(u32 bytes, const u8 * data) {
    if (!m_handshake) return OnSealed(bytes, data);
    u32 used;
    TArray<u8> answer;
    const HandshakeStep step = m_handshake->Receive(bytes, data, &used, &answer);
    {
        CritSectGuard guard(&m_lock);
        if (answer.Count()) Write(answer.Data(), answer.Count());
        if (step != HandshakeStep::DONE) return step == HandshakeStep::MORE;
        m_sender = m_handshake->TakeSender();
        MemCopy(m_session, m_handshake->GetSession(), sizeof(m_session));
    }
    m_receiver = m_handshake->TakeReceiver();
    m_handshake.reset();
    PostEnd(MSGCONN_CONNECTED, NET_SUCCESS);
    return OnSealed(bytes - used, data + used);
}

bool MsgLink::OnSealed(u32 bytes, const u8 * data) {
    TArray<u8> plain;
    if (m_receiver->Open(bytes, data, &plain)) return PostReceived(plain);
    LogMsg(LOG_ERROR, "What a server said was changed on the way");
    return false;
}

bool MsgLink::PostReceived(const TArray<u8> & plain) {
    struct {
        MsgConnEventHeader header;
        u8 data[MSGCONN_MAX_EVENT_BYTES - sizeof(MsgConnEventHeader)];
    } event;
    event.header.key = m_key;
    CritSectGuard guard(&m_lock);
    for (u32 at = 0, bytes; at < plain.Count(); at += bytes) {
        bytes = std::min<u32>(plain.Count() - at, sizeof(event.data));
        if (IsClosed() || waitingBytes.fetch_add(bytes) > MAX_WAITING_BYTES) return false;
        MemCopy(event.data, plain.Data() + at, bytes);
        m_post(MSGCONN_RECEIVED, &event, sizeof(event.header) + bytes);
    }
    return true;
}

void MsgLink::OnEnded() {
    if (m_receiver) return PostEnd(MSGCONN_DISCONNECTED, NET_CONNECTION_LOST);
    const u32 error = m_handshake ? m_handshake->GetError() : 0;
    PostEnd(MSGCONN_FAILED, error ? error : u32{NET_NO_CONNECTION});
}

void MsgLink::Send(u32 bytes, const u8 * data) {
    TArray<u8> records;
    CritSectGuard guard(&m_lock);
    m_sender->Seal(bytes, data, &records);
    Write(records.Data(), records.Count());  // without a line, its end is on its way to the event thread
}

bool MsgLink::Seal(u32 bytes, const void * data, TArray<u8> * blocks) {
    CritSectGuard guard(&m_lock);
    if (!m_sender) return false;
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

void MsgConnTryNextAddr(MsgConn * conn) {
    if (conn->socket) conn->socket->TryNextAddr();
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
        LogMsg(LOG_ERROR, "A server's message is not understood: %u", conn->decoder.GetNumber());
        SetEnded(conn, NET_CONNECTION_LOST);
    }
    conn->isHandling = false;
}

MsgConn * MsgConnHandleEvent(u32 code, const void * data, u32 bytes) {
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
    if (conn->socket) conn->socket->Send(conn->sendBytes, conn->sendBuffer);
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
