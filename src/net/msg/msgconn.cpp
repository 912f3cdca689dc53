/*
 * Connects the event thread, which owns MsgConn, with the socket thread, on which MsgLink makes
 * the handshake and decrypts. The link posts its news as events; MsgConnHandleEvent finds the
 * connection by the key in them and feeds the decoder, which calls the handlers. In the other
 * direction, MsgConnSend encodes into a buffer, and MsgConnFlush hands that to the link to be
 * encrypted and written. The two threads share the sending cipher and the session secret under
 * m_lock, and a counter of bytes not handled yet.
 */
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

// With its overhead, it fits into one packet on most networks.
static constexpr u32 SEND_BUFFER_BYTES = 1460 - CIPHER_OVERHEAD_BYTES;
static constexpr u32 MAX_BYTES_WITHOUT_REPLY = 1 << 20;  // then the connection counts as lost
// 64 MiB, counted per link.
static constexpr u32 MAX_UNHANDLED_BYTES = 64 << 20;     // received, but not handled yet

// Events carry a key instead of a pointer, because the connection may be deleted while they wait;
// an unknown key is then ignored.
struct MsgConnEventHeader {  // first member of each event
    u32 key;
};
struct MsgConnStatusEvent {  // data of all events except MSGCONN_RECEIVED
    MsgConnEventHeader header;
    u32 result;
    NetAddr addr;
};

// --- socket thread ---

static std::atomic<u32> s_linkCount;

namespace {
class MsgLink final : public NetLink {
public:
    // Counted here and in the destructor, so that MsgConnShutdown can wait for the last link to
    // go.
    MsgLink(u32 key, u32 protocol, const RsaKey & serverKey, MsgConnPostProc post)
        : m_key(key), m_protocol(protocol), m_serverKey(serverKey), m_post(post) {
        ++s_linkCount;
    }

    void Send(u32 bytes, const u8 * data);
    bool Seal(u32 bytes, const void * data, TArray<u8> * blocks);

    // Raised by the socket thread and lowered by the event thread, therefore atomic.
    std::atomic<u32> unhandledBytes{0};  // posted, but not handled yet

private:
    // Private: MsgConn gives its link up with Close and cannot delete it.
    ~MsgLink() override {
        MemWipe(m_sessionSecret, sizeof(m_sessionSecret));
        --s_linkCount;
    }

    bool OnConnected() override;
    bool OnReceived(u32 bytes, const u8 * data) override;
    void OnEnded() override;

    void PostStatus(u32 code, u32 result);
    bool OnEncrypted(u32 bytes, const u8 * data);
    bool PostReceived(const TArray<u8> & plainText);

    const u32 m_key;
    const u32 m_protocol;
    const RsaKey m_serverKey;
    const MsgConnPostProc m_post;  // called with m_lock held, and never after Close

    std::unique_ptr<ConnectionCipher> m_sender;  // protected by m_lock, like m_sessionSecret
    u8 m_sessionSecret[HANDSHAKE_SESSION_BYTES] = {};

    std::optional<Handshake> m_handshake;  // the remaining members belong to the socket thread
    std::unique_ptr<ConnectionCipher> m_receiver;
};
}  // namespace

void MsgLink::PostStatus(u32 code, u32 result) {
    const MsgConnStatusEvent event = {{m_key}, result, m_addr};
    CritSectGuard guard(&m_lock);
    // The test and the post share one lock, otherwise Close could come between them.
    if (!IsClosed()) m_post(code, &event, sizeof(event));
}

bool MsgLink::OnConnected() {
    TArray<u8> hello;
    m_handshake.emplace(m_protocol, m_serverKey, &hello);
    CritSectGuard guard(&m_lock);
    return !IsClosed() && Write(hello.Data(), hello.Count());
}

bool MsgLink::OnReceived(u32 bytes, const u8 * data) {
    // The handshake object exists only until the handshake is done, and so tells which kind of
    // data arrives.
    if (!m_handshake) return OnEncrypted(bytes, data);
    u32 consumedBytes;
    TArray<u8> answer;
    const HandshakeStep step = m_handshake->Receive(bytes, data, &consumedBytes, &answer);
    {
        CritSectGuard guard(&m_lock);
        // Written before the step is judged, so an answer goes out even if the handshake ends in
        // failure.
        if (answer.Count()) Write(answer.Data(), answer.Count());
        if (step != HandshakeStep::DONE) return step == HandshakeStep::NEEDS_DATA;  // false: disconnects
        // Must be set before MSGCONN_CONNECTED is posted, because from then on the event thread
        // may call Send, which uses it without a test.
        m_sender = m_handshake->TakeSender();
        MemCopy(m_sessionSecret, m_handshake->GetSessionSecret(), sizeof(m_sessionSecret));
    }
    m_receiver = m_handshake->TakeReceiver();
    m_handshake.reset();
    // Comes before the first data, because HandleReceived drops what arrives before the connection
    // is in encrypted mode.
    PostStatus(MSGCONN_CONNECTED, NET_SUCCESS);
    // The same piece may already hold encrypted data: of 100 bytes with 60 consumed, 40 are
    // decrypted here.
    return OnEncrypted(bytes - consumedBytes, data + consumedBytes);
}

bool MsgLink::OnEncrypted(u32 bytes, const u8 * data) {
    TArray<u8> plainText;
    if (m_receiver->Decrypt(bytes, data, &plainText)) return PostReceived(plainText);
    LogMsg(LOG_ERROR, "Data from a server was manipulated or damaged in transit");
    return false;
}

bool MsgLink::PostReceived(const TArray<u8> & plainText) {
    struct {
        MsgConnEventHeader header;
        u8 data[MSGCONN_MAX_EVENT_BYTES - sizeof(MsgConnEventHeader)];
    } event;
    event.header.key = m_key;
    CritSectGuard guard(&m_lock);
    // Splits the text at event size without regard to messages, since the decoder takes pieces of
    // any size. Empty text posts nothing.
    for (u32 offset = 0, bytes; offset < plainText.Count(); offset += bytes) {
        bytes = std::min<u32>(plainText.Count() - offset, sizeof(event.data));
        // fetch_add returns the sum before this piece, so the limit can be exceeded by up to one
        // piece.
        if (IsClosed() || unhandledBytes.fetch_add(bytes) > MAX_UNHANDLED_BYTES) return false;
        MemCopy(event.data, plainText.Data() + offset, bytes);
        m_post(MSGCONN_RECEIVED, &event, sizeof(event.header) + bytes);
    }
    return true;
}

void MsgLink::OnEnded() {
    // A receiver exists only after a complete handshake, which separates a lost connection from
    // one that never came about.
    if (m_receiver) return PostStatus(MSGCONN_DISCONNECTED, NET_CONNECTION_LOST);
    const u32 error = m_handshake ? m_handshake->GetError() : 0;
    PostStatus(MSGCONN_FAILED, error ? error : u32{NET_NO_CONNECTION});
}

void MsgLink::Send(u32 bytes, const u8 * data) {
    TArray<u8> records;
    CritSectGuard guard(&m_lock);
    // m_sender exists here, because the buffer is filled only after MSGCONN_CONNECTED was handled.
    m_sender->Encrypt(bytes, data, &records);
    // If the socket is closed, the event about that is already posted.
    Write(records.Data(), records.Count());
}

bool MsgLink::Seal(u32 bytes, const void * data, TArray<u8> * blocks) {
    CritSectGuard guard(&m_lock);
    // Before the handshake is complete there is no session secret to seal with.
    if (!m_sender) return false;
    SealBytes(m_serverKey, sizeof(m_sessionSecret), m_sessionSecret, bytes, data, blocks);
    return true;
}

// --- event thread ---

struct MsgConn {
    TLink link;
    u32 key;
    const MsgChannel * channel;
    MsgLink * msgLink;  // null in a playback
    uptr userData;
    MsgConnMode mode;
    u32 result;
    NetAddr addr;
    bool isHandling;  // A handler is running: the connection must not be deleted before it returns.
    bool isClosed;

    u32 bufferStartMs;  // when the first byte was added to the empty buffer
    u32 sendBufferBytes;
    u32 bytesSinceReply;  // sent since the last received message
    u8 sendBuffer[SEND_BUFFER_BYTES];
    MsgDecoder decoder;
};

static TList<MsgConn, &MsgConn::link> s_conns;
static u32 s_lastKey;

// Only marks the end: the object stays, with its result, until MsgConnClose. Stopping the decoder
// matters if a handler causes the end, as the rest of the received bytes is then skipped.
static void EndConnection(MsgConn * conn, u32 result) {
    conn->mode = MSGCONN_MODE_ENDED;
    conn->result = result;
    conn->decoder.Stop();
}

MsgConn * MsgConnOpen(u32 protocol, u32 owner, const char16_t * host, const NetAddr & addr,
                      MsgConnPostProc post, uptr userData) {
    // The channel must be registered before the connection is opened.
    const MsgChannel * channel = MsgChannelFind(protocol, owner);
    if (!VERIFY(channel)) return nullptr;
    auto * conn = new MsgConn{.key = ++s_lastKey, .channel = channel, .userData = userData};
    s_conns.LinkTail(conn);
    if (!post) return conn;  // plays back a recorded session, without a network connection

    RsaKey serverKey;
    if (NetConfigGetServerKey(&serverKey)) {
        conn->msgLink = new MsgLink(conn->key, protocol, serverKey, post);
        conn->msgLink->Start(host, addr);
    } else {
        // Reported as an event like any other failure, so the caller needs no second path; the
        // connection is returned and must still be closed.
        const MsgConnStatusEvent event = {{conn->key}, NET_NO_SERVER_KEY, {}};
        post(MSGCONN_FAILED, &event, sizeof(event));
    }
    return conn;
}

// A handler may close its own connection. Then the first call ends and unlinks it but does not
// delete it, and MsgConnHandleEvent calls again after the handler has returned.
void MsgConnClose(MsgConn * conn) {
    if (!conn) return;
    if (!conn->isClosed) {
        // Must come before the end, because afterwards there is no link to send the buffered
        // bytes.
        MsgConnFlush(conn);
        EndConnection(conn, NET_SUCCESS);
        if (conn->msgLink) std::exchange(conn->msgLink, nullptr)->Close();
        conn->isClosed = true;
        conn->link.Unlink();
    }
    if (!conn->isHandling) delete conn;
}

void MsgConnTryNextAddr(MsgConn * conn) {
    if (conn->msgLink) conn->msgLink->TryNextAddr();
}

void MsgConnShutdown() {
    constexpr u32 TIMEOUT_MS = 1000;
    // Gives up after 1000 rounds, even if links remain.
    for (u32 ms = 0; s_linkCount && ms < TIMEOUT_MS; ++ms) ExeSleep(1);
}

static void HandleReceived(MsgConn * conn, const u8 * data, u32 bytes) {
    // Comes before the mode is tested, so that dropped data is subtracted too; otherwise the
    // link's count would never sink again.
    if (conn->msgLink) conn->msgLink->unhandledBytes -= bytes;
    if (conn->mode != MSGCONN_MODE_ENCRYPTED) return;
    MsgPerfAdd(MSG_PERF_RECEIVED, bytes);
    // Reset before the handlers run, so that what they send counts towards the next reply.
    conn->bytesSinceReply = 0;
    conn->isHandling = true;
    if (!conn->decoder.Receive(*conn->channel, bytes, data, conn->userData)) {
        LogMsg(LOG_ERROR, "Malformed or unknown message %u from a server", conn->decoder.GetMessageNumber());
        EndConnection(conn, NET_CONNECTION_LOST);
    }
    conn->isHandling = false;
}

// Returns null if no connection has the key, or if a handler closed it; the caller must then not
// use its pointer any more.
MsgConn * MsgConnHandleEvent(u32 code, const void * data, u32 bytes) {
    if (bytes < sizeof(MsgConnEventHeader)) return nullptr;
    const u32 key = MemLoad<MsgConnEventHeader>(data).key;
    MsgConn * conn = s_conns.Head();
    while (conn && conn->key != key) conn = s_conns.Next(conn);
    if (!conn) return nullptr;
    if (code == MSGCONN_RECEIVED) {
        constexpr u32 HEADER_BYTES = sizeof(MsgConnEventHeader);
        HandleReceived(conn, static_cast<const u8 *>(data) + HEADER_BYTES, bytes - HEADER_BYTES);
        // Still readable after a close, because isHandling kept the object alive.
        if (!conn->isClosed) return conn;
        MsgConnClose(conn);
        return nullptr;
    }
    // The first end is final: a late status event neither replaces its result nor revives the
    // connection.
    if (bytes != sizeof(MsgConnStatusEvent) || conn->mode == MSGCONN_MODE_ENDED) return conn;
    const auto event = MemLoad<MsgConnStatusEvent>(data);
    conn->addr = event.addr;
    if (code == MSGCONN_CONNECTED)
        conn->mode = MSGCONN_MODE_ENCRYPTED;
    else
        EndConnection(conn, event.result);
    return conn;
}

MsgConnMode MsgConnGetMode(const MsgConn * conn) { return conn->mode; }
u32 MsgConnGetResult(const MsgConn * conn) { return conn->result; }
const NetAddr & MsgConnGetAddr(const MsgConn * conn) { return conn->addr; }

// --- sending ---

void MsgConnFlush(MsgConn * conn, u32 minAgeMs) {
    // Young data waits for more: with a start at 5000 and minAgeMs 20, it goes out from 5020 on.
    if (!conn->sendBufferBytes || TimeIsBefore(TimeGetMs(), conn->bufferStartMs + minAgeMs)) return;
    if (conn->msgLink) conn->msgLink->Send(conn->sendBufferBytes, conn->sendBuffer);
    MsgPerfAdd(MSG_PERF_SENT, conn->sendBufferBytes);
    // Also counted without a link, so a playback reaches the same limits.
    conn->bytesSinceReply += conn->sendBufferBytes;
    MemWipe(conn->sendBuffer, conn->sendBufferBytes);
    conn->sendBufferBytes = 0;
}

void MsgConnSend(MsgConn * conn, u32 bytes, const void * record) {
    if (!conn || conn->mode != MSGCONN_MODE_ENCRYPTED) return;
    u8 wireData[MSG_MAX_WIRE_BYTES];
    const u32 wireBytes = MsgEncode(*conn->channel, bytes, record, wireData);
    // Messages may cross buffers: with 10 bytes free, a message of 25 puts 10 into this one and 15
    // into the next. If encoding failed, wireBytes is 0 and nothing is added.
    for (u32 copiedBytes = 0; copiedBytes < wireBytes;) {
        const u32 chunkBytes = std::min(wireBytes - copiedBytes, SEND_BUFFER_BYTES - conn->sendBufferBytes);
        if (!conn->sendBufferBytes) conn->bufferStartMs = TimeGetMs();
        MemCopy(conn->sendBuffer + conn->sendBufferBytes, wireData + copiedBytes, chunkBytes);
        conn->sendBufferBytes += chunkBytes;
        copiedBytes += chunkBytes;
        // The full buffer must be emptied here, otherwise the next chunk would have 0 bytes and
        // the loop would not end.
        if (conn->sendBufferBytes == SEND_BUFFER_BYTES) MsgConnFlush(conn);
    }
    MemWipe(wireData, wireBytes);
    // The count grows only when the buffer is flushed, and any received data sets it back to 0.
    if (conn->bytesSinceReply > MAX_BYTES_WITHOUT_REPLY) EndConnection(conn, NET_CONNECTION_LOST);
}

bool MsgConnSeal(MsgConn * conn, const void * data, u32 bytes, TArray<u8> * blocks) {
    // Fails in a playback, which has no link, and before the handshake is complete.
    return conn->msgLink && conn->msgLink->Seal(bytes, data, blocks);
}
