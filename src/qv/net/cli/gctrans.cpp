/*
 * Keeps requests in one list from queueing until they end, and sends them over a single login
 * connection. GcTransactionQueue copies a request into the list and calls GcTransactionsRun, which
 * connects if needed and sends what the session state allows. It runs again when the connection is
 * ready, after an accepted reply and after a loss. FinishTransaction ends a request: it posts the
 * event, unless that was done before, and deletes the entry. GcLoginOnTimer has to be called
 * regularly, because timeouts and later connection attempts depend on it.
 */
#include "qv/net/cli/gctrans.h"
#include "base/rtl/list.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/system.h"
#include "host/system/text.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>

// --- secrets ---

GcSecret::GcSecret(const char16_t * text, const char16_t * secondText) {
    char plainText[MAX_BYTES + 1];
    m_bytes = TextToUtf8(plainText, sizeof(plainText), text);
    // Adds the second text only if the colon still fits. With 379 bytes used, 380 < 381 holds: the
    // colon becomes byte 380, and one byte is left for the terminator. With 380 used, the second
    // text is dropped.
    if (secondText && m_bytes + 1 < sizeof(plainText)) {
        plainText[m_bytes++] = ':';
        m_bytes += TextToUtf8(plainText + m_bytes, sizeof(plainText) - m_bytes, secondText);
    }
    HostRandomBytes(m_mask, sizeof(m_mask));
    for (u32 i = 0; i < m_bytes; ++i) m_data[i] = static_cast<u8>(plainText[i]) ^ m_mask[i];
    MemWipe(plainText, sizeof(plainText));
}

void GcSecret::MoveTo(GcSecret * other) {
    // Data and mask move together, so the text stays masked on the way. Wiping the source also
    // clears m_bytes, which makes it empty.
    MemCopy(other, this, sizeof(*this));
    MemWipe(this, sizeof(*this));
}

void GcSecret::Seal(MsgConn * conn, MsgArray<u8, SEALED_BYTES> * field) const {
    u8 plainText[MAX_BYTES];
    TArray<u8> blocks;
    // XOR with the same mask a second time restores the text, which is in the clear only until the
    // wipe below.
    for (u32 i = 0; i < m_bytes; ++i) plainText[i] = m_data[i] ^ m_mask[i];
    MsgConnSeal(conn, plainText, m_bytes, &blocks);  // appends nothing in a playback
    MemWipe(plainText, sizeof(plainText));
    field->count = blocks.Count();
    MemCopy(field->items, blocks.Data(), blocks.Count());
}

// --- the requests ---

namespace {
// A request with its own copies of the message and the event. It stays in the list while it waits,
// while its reply is due, and after a cancellation until the reply comes or the connection is
// lost.
struct Transaction {
    TLink link;
    u32 transactionId;
    const GcRequestKind * kind;
    u32 startMs;
    bool isSent;
    bool isReported;  // The event is posted, but the reply may still arrive.
    bool isRetry;     // was sent again after a lost connection; there is no second retry
    TArray<u8> request;
    // Begins with the u32 result; the fields after it keep the caller's values unless `apply`
    // changes them.
    TArray<u8> event;
    GcSecret secret;
    u32 secretOffset;
};
}  // namespace

static TList<Transaction, &Transaction::link> s_transactions;
static u32 s_lastTransactionId;
// While this is set, requests do not time out.
static bool s_isAwaitingPlayer;

// Keeps the message number, which identifies the reply.
static void WipePrivateData(Transaction * transaction) {
    // The message number is still needed to match the reply. The rest is gone after sending, so a
    // private kind must not also be one that is sent again.
    if (transaction->kind->flags & GC_IS_PRIVATE)
        MemWipe(transaction->request.Data() + sizeof(u32), transaction->request.Count() - sizeof(u32));
}

static void DeleteTransaction(Transaction * transaction) {
    WipePrivateData(transaction);  // needed if it was never sent
    transaction->link.Unlink();
    delete transaction;
}

static void PostResult(Transaction * transaction, u32 result) {
    // A cancelled request comes here a second time when its reply arrives; the exchange lets only
    // the first call post.
    if (std::exchange(transaction->isReported, true)) return;
    // Written even for kinds without an event, so the event record needs at least the four bytes
    // of the result.
    MemStore(transaction->event.Data(), result);
    if (transaction->kind->event)
        GcPostEvent(transaction->kind->event, transaction->event.Data(), transaction->event.Count());
}

static void FinishTransaction(Transaction * transaction, u32 result) {
    // Any result but 0 is a failure. The session is told which message was not saved, which must
    // happen before the request is deleted.
    if (result && transaction->kind->flags & GC_SAVES_DATA)
        GcSessionOnUnsaved(MemLoad<u32>(transaction->request.Data()));
    PostResult(transaction, result);
    DeleteTransaction(transaction);
}

void GcTransactionQueue(const GcRequestKind & kind, u32 requestBytes, const void * request, u32 eventBytes,
                        const void * event, GcSecret * secret, u32 secretOffset) {
    auto * transaction = new Transaction{};
    transaction->transactionId = ++s_lastTransactionId;
    // Only the address is kept, so the kind must outlive the request; a static constant does.
    transaction->kind = &kind;
    transaction->startMs = GcGetClockMs();
    transaction->request.AddArray(static_cast<const u8 *>(request), requestBytes);
    transaction->event.AddArray(static_cast<const u8 *>(event), eventBytes);
    transaction->secretOffset = secretOffset;
    if (secret) secret->MoveTo(&transaction->secret);
    // The first request gets number 1, stored in bytes 4 to 7 of the message. The server's reply
    // has to carry the same number.
    MemStore(&transaction->request[sizeof(u32)], transaction->transactionId);  // follows the message number
    s_transactions.LinkTail(transaction);
    // May send the request at once, or even finish and delete it, so `transaction` must not be
    // used after this call.
    GcTransactionsRun();
}

static void SendTransaction(Transaction * transaction, MsgConn * conn) {
    if (!transaction->secret.IsEmpty()) {
        GcSecret secret;  // wiped at the end of this function
        transaction->secret.MoveTo(&secret);
        secret.Seal(conn, reinterpret_cast<MsgArray<u8, SEALED_BYTES> *>(
                              &transaction->request[transaction->secretOffset]));
    }
    transaction->isSent = true;
    if (transaction->kind->flags & GC_LOGS_IN) GcSessionOnLoginSent();
    MsgConnSend(conn, transaction->request.Count(), transaction->request.Data());
    WipePrivateData(transaction);
}

// --- the connection ---

static constexpr u32 LOGIN_HOST_CHARS = 256;

static struct {
    char16_t host[LOGIN_HOST_CHARS];  // empty: use addr
    NetAddr addr;
    MsgConn * conn;
    // Start of the latest attempt. It survives GcLoginClose, so GcLoginOnTimer can space out new
    // attempts.
    u32 connectStartMs;
    bool hasConnected;  // this server was reached before, so reconnecting makes sense
} s_login;

void GcLoginSetServer(const char16_t * host, const NetAddr & addr) {
    StrCopy(s_login.host, host, ArrayLength(s_login.host));
    s_login.addr = addr;
}

void GcLoginConnect() {
    GcLoginClose();
    s_login.connectStartMs = GcGetClockMs();
    s_login.conn = MsgConnOpen(MSG_PROTOCOL_LOGIN, MSG_DEFAULT_OWNER,
                               s_login.host[0] ? s_login.host : nullptr, s_login.addr, GcGetPostProc(), 0);
}

MsgConn * GcLoginGetConn() {
    // A connection that is still being set up counts as none here, so no request is sent before
    // encryption is active.
    return s_login.conn && MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENCRYPTED ? s_login.conn : nullptr;
}

bool GcLoginIsOpen() { return s_login.conn && MsgConnGetMode(s_login.conn) != MSGCONN_MODE_ENDED; }
bool GcIsLoginConn(const MsgConn * conn) { return conn == s_login.conn; }

void GcLoginClose() {
    // s_login.conn is already null when MsgConnClose runs.
    MsgConnClose(std::exchange(s_login.conn, nullptr));
    s_login.hasConnected = false;
}

static bool NeedsSession(const Transaction * transaction) {
    return !(transaction->kind->flags & GC_WITHOUT_SESSION);
}

// After a log-out, only saving requests are sent: the next login waits for them.
static bool IsDeferred(const Transaction * transaction) {
    // Requests without an event are not held back either.
    return GcSessionIsLoggingOut() && transaction->kind->event && !(transaction->kind->flags & GC_SAVES_DATA);
}

// Sends all requests that can be sent. Those that need a session wait for a pending login, or resume the session of
// the previous connection.
void GcTransactionsRun() {
    if (s_transactions.IsEmpty()) return;
    // Queueing a request is therefore enough to connect. Until the connection is ready the
    // function returns below, and GcLoginOnConnEvent calls it again.
    if (!s_login.conn) GcLoginConnect();
    MsgConn * conn = GcLoginGetConn();
    if (!conn) return;
    bool isWaitingForSession = false;
    for (Transaction * transaction : s_transactions) {
        if (transaction->isSent || IsDeferred(transaction)) continue;
        if (!NeedsSession(transaction) || GcSessionGet() == GC_SESSION_ACTIVE)
            SendTransaction(transaction, conn);
        else
            isWaitingForSession = true;
    }
    // With a pending login neither case applies: the requests stay queued until the login's reply
    // runs this function again.
    if (isWaitingForSession && GcSessionGet() == GC_SESSION_EXPIRED)
        GcTransactionsFinishSessionRequests(NET_SESSION_EXPIRED);
    if (isWaitingForSession && GcSessionGet() == GC_SESSION_NONE && !GcSessionResume())
        GcTransactionsFinishSessionRequests(NET_NO_CONNECTION);
    MsgConnFlush(conn);
}

void GcLoginDropConnection(u32 result) {
    // If the login or the connection itself failed, repeating the other requests would fail, too.
    const bool failsAllRequests = !s_login.hasConnected || GcSessionGet() == GC_SESSION_PENDING;
    // Must follow the check above, because closing resets hasConnected.
    GcLoginClose();
    GcSessionOnConnLost();
    s_isAwaitingPlayer = false;
    for (Transaction * transaction : s_transactions) {
        const bool canResend =
            transaction->kind->flags & (GC_SAVES_DATA | GC_IS_REPEATABLE) && !transaction->isReported;
        // The retry is used up only by a request that was sent. A save lost once is sent again; if
        // it is lost a second time, the exchange returns true and it fails.
        const bool willResend =
            transaction->isSent && canResend && !std::exchange(transaction->isRetry, true);
        if (failsAllRequests || (transaction->isSent && !willResend)) {
            FinishTransaction(transaction, result);
            continue;
        }
        // Only a resent request gets a new start time. Unsent ones keep theirs, so repeated losses
        // cannot extend their wait.
        if (willResend) transaction->startMs = GcGetClockMs();
        transaction->isSent = false;
    }
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
    GcTransactionsRun();
}

void GcLoginOnConnEvent(u32 code) {
    if (code == MSGCONN_CONNECTED) {
        s_login.hasConnected = true;
        GcTransactionsRun();
        // Resume the session also without requests: friends and news are reported on this connection.
        if (GcSessionGet() == GC_SESSION_NONE) GcSessionResume();
    } else if (MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENDED) {
        // Read before GcLoginDropConnection closes the connection.
        const u32 result = MsgConnGetResult(s_login.conn);
        if (code == MSGCONN_FAILED) {
            LogMsg(LOG_ERROR, "Cannot connect to the login server (%u)", result);
            GcPost(GC_EVENT_TERRITORY, GcTerritory{-1});  // no connection
        }
        GcLoginDropConnection(result);
    }
}

void GcLoginOnTimer() {
    if (!s_login.conn) {
        // Without a connection, a session that can be resumed causes a new attempt, but not before
        // the timeout since the last one began.
        if (GcSessionCanResume() && GcHasTimedOut(s_login.connectStartMs)) GcLoginConnect();
        return;
    }
    const bool isConnecting = MsgConnGetMode(s_login.conn) == MSGCONN_MODE_CONNECTING;
    bool hasTimedOut = isConnecting && GcHasTimedOut(s_login.connectStartMs);
    for (Transaction * transaction : s_transactions) {
        const bool isWaitingForBank = transaction->isSent && transaction->kind->flags & GC_WAITS_FOR_BANK;
        const u32 timeoutMs = isWaitingForBank ? GC_BANK_TIMEOUT_MS : GC_TIMEOUT_MS;
        if (transaction->isReported || s_isAwaitingPlayer || !GcHasTimedOut(transaction->startMs, timeoutMs))
            continue;
        // A sent request without a reply means that the connection is dead, so it is dropped for
        // all. An unsent one only fails itself.
        hasTimedOut |= transaction->isSent;
        if (!transaction->isSent) FinishTransaction(transaction, NET_NO_CONNECTION);
    }
    if (hasTimedOut) {
        if (isConnecting) GcPost(GC_EVENT_TERRITORY, GcTerritory{-1});  // no connection
        GcLoginDropConnection(NET_NO_CONNECTION);
    } else if (MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENDED) {
        GcLoginDropConnection(MsgConnGetResult(s_login.conn));
    } else if (isConnecting) {
        MsgConnTryNextAddr(s_login.conn);
    } else {
        MsgConnFlush(s_login.conn);
    }
}

void GcLoginReconnect() {
    if (!s_transactions.IsEmpty()) return;  // their timeout detects a lost connection
    GcSessionOnConnLost();
    GcLoginConnect();
}

// --- replies and ends ---

void GcTransactionReply(u32 transactionId, u32 result, const void * reply) {
    Transaction * transaction = s_transactions.Head();
    while (transaction && transaction->transactionId != transactionId)
        transaction = s_transactions.Next(transaction);
    // Ignore replies with another message id: they have another record type.
    const auto messageId = [](const void * record) { return MemLoad<u32>(record); };
    // A request that waits to be sent again is not marked as sent, so a late reply to its first
    // sending is ignored.
    if (!transaction || !transaction->isSent || messageId(reply) != messageId(transaction->request.Data()))
        return;
    transaction->link.Unlink();  // unlinked first, because `apply` may end all transactions
    MemStore(transaction->event.Data(), result);
    if (transaction->kind->apply) transaction->kind->apply(reply, transaction->event.Data());
    // Read back from the event, because `apply` may have replaced the result.
    FinishTransaction(transaction, MemLoad<u32>(transaction->event.Data()));
    GcTransactionsRun();  // sends requests that waited for this login
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
}

// Taking the head until the list is empty also ends requests that are added meanwhile.
void GcTransactionsFinishAll(u32 result) {
    while (Transaction * transaction = s_transactions.PopHead()) FinishTransaction(transaction, result);
}

void GcTransactionsFinishSessionRequests(u32 result) {
    for (Transaction * transaction : s_transactions)
        if (!transaction->isSent && NeedsSession(transaction)) FinishTransaction(transaction, result);
}

void GcTransactionsFinishAllButSaving(u32 result) {
    // Requests without an event are kept as long as a save is in the list, and end with the others
    // if there is none.
    const bool isSaving = GcTransactionsAreSaving();
    for (Transaction * transaction : s_transactions)
        if (!(transaction->kind->flags & GC_SAVES_DATA) && (transaction->kind->event || !isSaving))
            FinishTransaction(transaction, result);
}

void GcTransactionsSetAwaitingPlayer(bool isAwaiting) {
    s_isAwaitingPlayer = isAwaiting;
    // Restarts the clocks at both changes, so the time the player took does not count against any
    // request.
    for (Transaction * transaction : s_transactions) transaction->startMs = GcGetClockMs();
}

bool GcTransactionsAreSaving() {
    for (const Transaction * transaction : s_transactions)
        if (transaction->kind->flags & GC_SAVES_DATA) return true;
    return false;
}

// The server may have executed the request already, so its reply is still applied. A cancelled login would be active
// on the server, so the connection is closed.
bool GcCancel(u32 requestId) {
    bool isLogin = false, hasCancelled = false;
    for (Transaction * transaction : s_transactions) {
        if (transaction->kind->request != requestId || transaction->isReported || !transaction->kind->event)
            continue;
        hasCancelled = true;
        if (!transaction->isSent) {
            FinishTransaction(transaction, NET_CANCELLED);
            continue;
        }
        // The request stays in the list as reported, so GcTransactionReply can still find it and
        // apply the reply.
        PostResult(transaction, NET_CANCELLED);
        isLogin |= requestId == GC_REQUEST_LOGIN || requestId == GC_REQUEST_CREATE_ACCOUNT;
    }
    // Done after the loop, since it walks the same list and deletes from it. The login has its
    // event already; other requests that end here get NET_CONNECTION_LOST.
    if (isLogin) GcLoginDropConnection(NET_CONNECTION_LOST);
    return hasCancelled;
}
