// gctrans.h - sends requests to the login server, and reports each result by one event.
//
// A request is a message (net/const/loginmsg.h) and the event that reports its result. It waits here until the login
// connection is ready; after a lost connection, a new one resumes the session first. The event is posted once: with
// the result of the reply, or because the player cancelled, the server did not reply in time, or the connection was
// lost.
//
//     static constexpr GcRequestKind DELETE_REQUEST = {GC_REQUEST_DELETE, GC_EVENT_DELETE, ApplyDeleteReply};
//     GcQueueRequest(DELETE_REQUEST, DeleteCharacterRequest{...}, GcCharacterResult{...});
//
// A reply may still arrive after the player has cancelled: its changes are applied, without another event. The
// handlers of replies are registered with the messages of their channel, as MsgReceived<GcOnReply<ResultMsg<14>>>().
#pragma once
#include "base/rtl/list.h"
#include "base/rtl/mem.h"
#include "net/msg/msgconn.h"
#include "net/msg/msgrecord.h"
#include "qv/net/cli/gcevent.h"

// Applies a reply. event: the event to post; its result is set already, its other fields are those given to
// GcQueueRequest.
using GcApplyProc = void (*)(const void * reply, void * event);

enum GcRequestFlags : u32 {
    GC_WITHOUT_SESSION = 1,  // can be sent before the login
    GC_SAVES_DATA = 2,       // like GC_IS_REPEATABLE; log-out and exit wait for it, too
    GC_LOGS_IN = 4,          // its reply starts the session
    GC_IS_PRIVATE = 8,       // contains payment data: wiped after sending
    GC_WAITS_FOR_BANK = 16,  // the server waits for a bank: longer timeout
    GC_IS_REPEATABLE = 32,   // may be executed twice: sent again after a lost connection
};

struct GcRequestKind {
    u32 request;        // GcRequest, for GcCancel
    u32 event;          // GcEvent; 0: no event
    GcApplyProc apply;  // may be null
    u32 flags = 0;
};

constexpr u32 GC_EVENT_MAX_BYTES = 4096;

// A secret text, which is encrypted with the server's public key before it is sent. Until then it is stored masked,
// so that memory dumps do not show it.
class GcSecret {
public:
    GcSecret() = default;
    GcSecret(const char16_t * text, const char16_t * secondText = nullptr);  // with `secondText`: "text:more"
    ~GcSecret() { MemWipe(this, sizeof(*this)); }
    GcSecret(const GcSecret &) = delete;
    GcSecret & operator=(const GcSecret &) = delete;

    bool IsEmpty() const { return !m_bytes; }
    void Seal(MsgConn * conn, MsgArray<u8, SEALED_BYTES> * field) const;
    void MoveTo(GcSecret * other);

private:
    static constexpr u32 MAX_BYTES = 380;  // fits two sealed blocks

    u32 m_bytes = 0;
    u8 m_data[MAX_BYTES];
    u8 m_mask[MAX_BYTES];
};

// secretOffset: offset of the field for the sealed secret in the message
void GcTransactionQueue(const GcRequestKind & kind, u32 requestBytes, const void * request, u32 eventBytes,
                        const void * event, GcSecret * secret, u32 secretOffset);

template <class Request, class Event>
void GcQueueRequest(const GcRequestKind & kind, const Request & request, const Event & event) {
    static_assert(sizeof(event) <= GC_EVENT_MAX_BYTES && std::is_trivially_copyable_v<Event>);
    GcTransactionQueue(kind, sizeof(request), &request, sizeof(event), &event, nullptr, 0);
}
template <class Request, class Event>
void GcQueueRequest(const GcRequestKind & kind, const Request & request, const Event & event,
                    GcSecret * secret, MsgArray<u8, SEALED_BYTES> Request::* field) {
    GcTransactionQueue(kind, sizeof(request), &request, sizeof(event), &event, secret,
                       static_cast<u32>(MemberOffset(field)));
}

void GcTransactionReply(u32 transactionId, u32 result, const void * reply);

template <class Reply>
bool GcOnReply(const Reply & reply) {
    GcTransactionReply(reply.transactionId, reply.result, &reply);
    return true;
}

// For messages without a reply: they are sent immediately, or dropped if there is no connection.
MsgConn * GcLoginGetConn();  // null if not connected

template <class Message>
void GcLoginSend(const Message & message) {
    if (MsgConn * conn = GcLoginGetConn()) {
        MsgSend(conn, message);
        MsgConnFlush(conn);
    }
}

// Posts an event that is not the result of a request.
void GcPostEvent(u32 event, const void * record, u32 bytes);

template <class Record>
void GcPost(u32 event, const Record & record) {
    GcPostEvent(event, &record, sizeof(record));
}
