// gctrans.h - requests to the login server, for the modules that make them.
//
// A request is a message (net/const/loginmsg.h) and the event that will tell how it has ended. It waits here until
// the login connection stands; when that was lost, a new one resumes the session first. Then the request ends by
// one event: with the reply's result, or because the player cancelled it, nobody answered in time, or the
// connection broke.
//
//     static constexpr GcRequestKind DELETE = {GC_REQUEST_DELETE, GC_EVENT_DELETE, ApplyDelete};
//     GcTransact(DELETE, DeleteCharacterRequest{...}, GcCharacterResult{...});
//
// A reply may still come after the player has cancelled: what the server did is applied, and nobody is told. The
// handlers of replies are registered with the messages of their channel, as MsgReceived<GcOnReply<ResultMsg<14>>>().
#pragma once
#include "base/rtl/list.h"
#include "base/rtl/mem.h"
#include "net/msg/msgconn.h"
#include "net/msg/msgrecord.h"
#include "qv/net/cli/gcevent.h"

// Takes over what the reply says. The event has its result, and the rest as the request left it.
using GcApplyProc = void (*)(const void * reply, void * event);

enum GcRequestFlags : u32 {
    GC_WITHOUT_SESSION = 1,  // nobody needs to be logged in
    GC_SAVES = 2,            // the same as GC_REPEATS, and the end of the program waits for it
    GC_LOGS_IN = 4,          // its reply begins the session
    GC_IS_PRIVATE = 8,       // holds what a player pays with: it is wiped when it has left
    GC_ASKS_A_BANK = 16,     // which thinks longer than a server
    GC_REPEATS = 32,         // does no harm when it is done twice: is sent again after a lost connection
};

struct GcRequestKind {
    u32 request;        // GcRequest, for GcCancel
    u32 event;          // GcEvent; 0: nobody is told
    GcApplyProc apply;  // may be null
    u32 flags = 0;
};

constexpr u32 GC_EVENT_MAX_BYTES = 4096;

// Texts that are sealed to the server's key before they leave. Until the connection stands they lie here masked,
// so that no dump of the memory shows them.
class GcSecret {
public:
    GcSecret() = default;
    GcSecret(const char16_t * text, const char16_t * more = nullptr);  // both: "text:more"
    ~GcSecret() { MemWipe(this, sizeof(*this)); }
    GcSecret(const GcSecret &) = delete;
    GcSecret & operator=(const GcSecret &) = delete;

    bool IsEmpty() const { return !m_bytes; }
    void Seal(MsgConn * conn, MsgArray<u8, SEALED_BYTES> * field) const;
    void MoveTo(GcSecret * other);

private:
    static constexpr u32 MAX_BYTES = 380;  // two blocks

    u32 m_bytes = 0;
    u8 m_data[MAX_BYTES];
    u8 m_mask[MAX_BYTES];
};

// secretAt: where the message has the field for the sealed secret.
void GcTransactionQueue(const GcRequestKind & kind, u32 askBytes, const void * ask, u32 eventBytes,
                        const void * event, GcSecret * secret, u32 secretAt);

template <class Ask, class Event>
void GcTransact(const GcRequestKind & kind, const Ask & ask, const Event & event) {
    static_assert(sizeof(event) <= GC_EVENT_MAX_BYTES && std::is_trivially_copyable_v<Event>);
    GcTransactionQueue(kind, sizeof(ask), &ask, sizeof(event), &event, nullptr, 0);
}
template <class Ask, class Event>
void GcTransact(const GcRequestKind & kind, const Ask & ask, const Event & event, GcSecret * secret,
                MsgArray<u8, SEALED_BYTES> Ask::* field) {
    GcTransactionQueue(kind, sizeof(ask), &ask, sizeof(event), &event, secret,
                       static_cast<u32>(MemberOffset(field)));
}

void GcTransactionReply(u32 transactionId, u32 result, const void * reply);

template <class Reply>
bool GcOnReply(const Reply & reply) {
    GcTransactionReply(reply.transactionId, reply.result, &reply);
    return true;
}

// For messages without a reply: they leave at once, or not at all.
MsgConn * GcLoginGetConn();  // null when it does not stand

template <class Message>
void GcLoginSend(const Message & message) {
    if (MsgConn * conn = GcLoginGetConn()) {
        MsgSend(conn, message);
        MsgConnFlush(conn);
    }
}

// Tells the program of something that no request has asked for.
void GcPostEvent(u32 event, const void * record, u32 bytes);

template <class Record>
void GcPost(u32 event, const Record & record) {
    GcPostEvent(event, &record, sizeof(record));
}
