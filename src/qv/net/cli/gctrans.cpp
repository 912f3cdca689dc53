#include "qv/net/cli/gctrans.h"
#include "base/rtl/list.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/system.h"
#include "host/system/text.h"
#include "qv/net/cli/gcconn.h"
#include <algorithm>

// --- secrets ---

GcSecret::GcSecret(const char16_t * text, const char16_t * more) {
    char plain[MAX_BYTES + 1];
    m_bytes = TextToUtf8(plain, sizeof(plain), text);
    if (more && m_bytes + 1 < sizeof(plain)) {
        plain[m_bytes++] = ':';
        m_bytes += TextToUtf8(plain + m_bytes, sizeof(plain) - m_bytes, more);
    }
    HostRandomBytes(m_mask, sizeof(m_mask));
    for (u32 i = 0; i < m_bytes; ++i) m_data[i] = static_cast<u8>(plain[i]) ^ m_mask[i];
    MemWipe(plain, sizeof(plain));
}

void GcSecret::MoveTo(GcSecret * other) {
    MemCopy(other, this, sizeof(*this));
    MemWipe(this, sizeof(*this));
}

void GcSecret::Seal(MsgConn * conn, MsgArray<u8, SEALED_BYTES> * field) const {
    u8 plain[MAX_BYTES];
    TArray<u8> blocks;
    for (u32 i = 0; i < m_bytes; ++i) plain[i] = m_data[i] ^ m_mask[i];
    MsgConnSeal(conn, plain, m_bytes, &blocks);  // in a playback there is nobody to seal it for
    MemWipe(plain, sizeof(plain));
    field->count = blocks.Count();
    MemCopy(field->items, blocks.Data(), blocks.Count());
}

// --- the requests ---

namespace {
struct Transaction {
    TLink link;
    u32 transactionId;
    const GcRequestKind * kind;
    u32 sinceMs;
    bool isSent;
    bool isOver;    // its event is posted; a reply may come yet
    bool isSecond;  // try: there is no third one
    TArray<u8> ask;
    TArray<u8> event;
    GcSecret secret;
    u32 secretAt;
};
}  // namespace

static TList<Transaction, &Transaction::link> s_transactions;
static u32 s_lastSerial;
static bool s_isAwaitingPerson;

// All but the number, which finds the reply.
static void WipePrivate(Transaction * transaction) {
    if (transaction->kind->flags & GC_IS_PRIVATE)
        MemWipe(transaction->ask.Data() + sizeof(u32), transaction->ask.Count() - sizeof(u32));
}

static void Forget(Transaction * transaction) {
    WipePrivate(transaction);  // it may not have been sent
    transaction->link.Unlink();
    delete transaction;
}

static void Tell(Transaction * transaction, u32 result) {
    if (std::exchange(transaction->isOver, true)) return;
    MemStore(transaction->event.Data(), result);
    if (transaction->kind->event)
        GcPostEvent(transaction->kind->event, transaction->event.Data(), transaction->event.Count());
}

static void End(Transaction * transaction, u32 result) {
    if (result && transaction->kind->flags & GC_SAVES)
        GcSessionOnUnsaved(MemLoad<u32>(transaction->ask.Data()));
    Tell(transaction, result);
    Forget(transaction);
}

void GcTransactionQueue(const GcRequestKind & kind, u32 askBytes, const void * ask, u32 eventBytes,
                        const void * event, GcSecret * secret, u32 secretAt) {
    auto * transaction = new Transaction{};
    transaction->transactionId = ++s_lastSerial;
    transaction->kind = &kind;
    transaction->sinceMs = GcGetListenedMs();
    transaction->ask.AddArray(static_cast<const u8 *>(ask), askBytes);
    transaction->event.AddArray(static_cast<const u8 *>(event), eventBytes);
    transaction->secretAt = secretAt;
    if (secret) secret->MoveTo(&transaction->secret);
    MemStore(&transaction->ask[sizeof(u32)], transaction->transactionId);  // behind the message's number
    s_transactions.LinkTail(transaction);
    GcTransactionsRun();
}

static void Send(Transaction * transaction, MsgConn * conn) {
    if (!transaction->secret.IsEmpty()) {
        GcSecret secret;  // is gone with this call
        transaction->secret.MoveTo(&secret);
        secret.Seal(conn,
                    reinterpret_cast<MsgArray<u8, SEALED_BYTES> *>(&transaction->ask[transaction->secretAt]));
    }
    transaction->isSent = true;
    if (transaction->kind->flags & GC_LOGS_IN) GcSessionOnAsked();
    MsgConnSend(conn, transaction->ask.Count(), transaction->ask.Data());
    WipePrivate(transaction);
}

// --- the connection ---

static constexpr u32 LOGIN_HOST_CHARS = 256;

static struct {
    char16_t host[LOGIN_HOST_CHARS];  // empty: the address
    NetAddr addr;
    MsgConn * conn;
    u32 sinceMs;    // it is being made
    bool hasStood;  // the connection: it can be made again
} s_login;

void GcLoginSetServer(const char16_t * host, const NetAddr & addr) {
    StrCopy(s_login.host, host, ArrayLength(s_login.host));
    s_login.addr = addr;
}

void GcLoginConnect() {
    GcLoginClose();
    s_login.sinceMs = GcGetListenedMs();
    s_login.conn = MsgConnOpen(MSG_PROTOCOL_LOGIN, 0, s_login.host[0] ? s_login.host : nullptr, s_login.addr,
                               GcGetPostProc(), 0);
}

MsgConn * GcLoginGetConn() {
    return s_login.conn && MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENCRYPTED ? s_login.conn : nullptr;
}

bool GcLoginIsOpen() { return s_login.conn && MsgConnGetMode(s_login.conn) != MSGCONN_MODE_ENDED; }
bool GcLoginOwns(const MsgConn * conn) { return conn == s_login.conn; }

void GcLoginClose() {
    MsgConnClose(std::exchange(s_login.conn, nullptr));
    s_login.hasStood = false;
}

static bool NeedsSession(const Transaction * one) { return !(one->kind->flags & GC_WITHOUT_SESSION); }

// Whoever has logged out is not there any more; but what he left behind must be saved before somebody else comes.
static bool IsHeld(const Transaction * one) {
    return GcSessionIsLeaving() && one->kind->event && !(one->kind->flags & GC_SAVES);
}

// Those that need a session wait for a login that is on its way, or resume the one of the connection before.
void GcTransactionsRun() {
    if (s_transactions.IsEmpty()) return;
    if (!s_login.conn) GcLoginConnect();
    MsgConn * conn = GcLoginGetConn();
    if (!conn) return;
    bool isWaiting = false;
    for (Transaction * one : s_transactions) {
        if (one->isSent || IsHeld(one)) continue;
        if (!NeedsSession(one) || GcSessionGet() == GC_SESSION_STANDS)
            Send(one, conn);
        else
            isWaiting = true;
    }
    if (isWaiting && GcSessionGet() == GC_SESSION_EXPIRED) GcTransactionsEndSession(NET_SESSION_EXPIRED);
    if (isWaiting && GcSessionGet() == GC_SESSION_NONE && !GcSessionResume())
        GcTransactionsEndSession(NET_NO_CONNECTION);
    MsgConnFlush(conn);
}

void GcLoginDrop(u32 result) {
    // Without a session, or even a connection, trying again for those that wait would have the same end.
    const bool isHopeless = !s_login.hasStood || GcSessionGet() == GC_SESSION_ASKED;
    GcLoginClose();
    GcSessionOnConnLost();
    s_isAwaitingPerson = false;
    for (Transaction * one : s_transactions) {
        const bool isHarmless = one->kind->flags & (GC_SAVES | GC_REPEATS) && !one->isOver;
        const bool isAgain = one->isSent && isHarmless && !std::exchange(one->isSecond, true);
        if (isHopeless || (one->isSent && !isAgain)) {
            End(one, result);
            continue;
        }
        if (isAgain) one->sinceMs = GcGetListenedMs();
        one->isSent = false;
    }
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
    GcTransactionsRun();
}

void GcLoginOnConn(u32 code) {
    if (code == MSGCONN_CONNECTED) {
        s_login.hasStood = true;
        GcTransactionsRun();
        // Whoever is logged in hears of his friends, and of news, on this line.
        if (GcSessionGet() == GC_SESSION_NONE) GcSessionResume();
    } else if (MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENDED) {
        const u32 result = MsgConnGetResult(s_login.conn);
        if (code == MSGCONN_FAILED) {
            LogMsg(LOG_ERROR, "The login server cannot be reached (%u)", result);
            GcPost(GC_EVENT_TERRITORY, GcTerritory{-1});
        }
        GcLoginDrop(result);
    }
}

void GcLoginOnTimer() {
    if (!s_login.conn) {
        if (GcSessionCanResume() && GcIsSilent(s_login.sinceMs)) GcLoginConnect();
        return;
    }
    const bool isConnecting = MsgConnGetMode(s_login.conn) == MSGCONN_MODE_CONNECTING;
    bool isSilent = isConnecting && GcIsSilent(s_login.sinceMs);
    for (Transaction * one : s_transactions) {
        const bool isWithBank = one->isSent && one->kind->flags & GC_ASKS_A_BANK;
        const u32 patience = isWithBank ? GC_BANK_PATIENCE_MS : GC_PATIENCE_MS;
        if (one->isOver || s_isAwaitingPerson || !GcIsSilent(one->sinceMs, patience)) continue;
        isSilent |= one->isSent;
        if (!one->isSent) End(one, NET_NO_CONNECTION);
    }
    if (isSilent) {
        if (isConnecting) GcPost(GC_EVENT_TERRITORY, GcTerritory{-1});
        GcLoginDrop(NET_NO_CONNECTION);
    } else if (MsgConnGetMode(s_login.conn) == MSGCONN_MODE_ENDED) {
        GcLoginDrop(MsgConnGetResult(s_login.conn));
    } else if (isConnecting) {
        MsgConnTryNextAddr(s_login.conn);
    } else {
        MsgConnFlush(s_login.conn);
    }
}

void GcLoginRenew() {
    if (!s_transactions.IsEmpty()) return;  // their end will tell
    GcSessionOnConnLost();
    GcLoginConnect();
}

// --- replies and ends ---

void GcTransactionReply(u32 transactionId, u32 result, const void * reply) {
    Transaction * transaction = s_transactions.Head();
    while (transaction && transaction->transactionId != transactionId)
        transaction = s_transactions.Next(transaction);
    // A reply of another kind, whatever the server means by it, is no record that could be read here.
    const auto number = [](const void * record) { return MemLoad<u32>(record); };
    if (!transaction || !transaction->isSent || number(reply) != number(transaction->ask.Data())) return;
    transaction->link.Unlink();  // what it applies may end all others
    MemStore(transaction->event.Data(), result);
    if (transaction->kind->apply) transaction->kind->apply(reply, transaction->event.Data());
    End(transaction, MemLoad<u32>(transaction->event.Data()));
    GcTransactionsRun();  // some may have waited for this login
    if (!GcTransactionsAreSaving()) GcSessionOnSaved();
}

void GcTransactionsEnd(u32 result) {
    while (Transaction * one = s_transactions.PopHead()) End(one, result);
}

void GcTransactionsEndSession(u32 result) {
    for (Transaction * one : s_transactions)
        if (!one->isSent && NeedsSession(one)) End(one, result);
}

void GcTransactionsKeepSaving(u32 result) {
    const bool isSaving = GcTransactionsAreSaving();
    for (Transaction * one : s_transactions)
        if (!(one->kind->flags & GC_SAVES) && (one->kind->event || !isSaving)) End(one, result);
}

void GcTransactionsAwaitPerson(bool on) {
    s_isAwaitingPerson = on;
    for (Transaction * one : s_transactions) one->sinceMs = GcGetListenedMs();
}

bool GcTransactionsAreSaving() {
    for (const Transaction * one : s_transactions)
        if (one->kind->flags & GC_SAVES) return true;
    return false;
}

// The server may already have done what is cancelled: its reply is still listened to. But a login that is on its
// way would stand on the other side, and ends with the connection.
bool GcCancel(u32 request) {
    bool isLogin = false, isAny = false;
    for (Transaction * one : s_transactions) {
        if (one->kind->request != request || one->isOver || !one->kind->event) continue;
        isAny = true;
        if (!one->isSent) {
            End(one, NET_CANCELLED);
            continue;
        }
        Tell(one, NET_CANCELLED);
        isLogin |= request == GC_REQUEST_LOGIN || request == GC_REQUEST_CREATE_ACCOUNT;
    }
    if (isLogin) GcLoginDrop(NET_CONNECTION_LOST);
    return isAny;
}
