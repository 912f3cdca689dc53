// msg.h - what client and servers say to each other: numbered messages of fixed fields.
//
// A message goes over the wire as its number and its fields, back to back; only the definition, which both
// sides have, tells where it ends. Decoded, it is a record: the number, then each field in 32-bit words. A
// message is declared once, as the struct of its record (msgrecord.h), and its definition follows from that.
//
// Each module registers the messages that it sends and those that it handles on a channel. From then on
// it sends with MsgSend, and its handlers are called with what arrives:
//
//     static void OnAgentRemove(const AgentRemoveMsg & message) { ... }
//     static constexpr MsgDef SENT[] = {MsgSent<AgentClockStalled>()};
//     static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAgentRemove>()};
//     MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
//
// Everything here belongs to the event thread. Whoever opens and closes connections reads msgconn.h.
#pragma once
#include "host/types.h"

struct MsgConn;

enum MsgProtocol : u32 {
    MSG_PROTOCOL_GAME = 0,
    MSG_PROTOCOL_LOGIN = 3,
};

// --- definitions: the number of the message, then a word for each field ---

enum MsgField : u32 {           // bits 0 to 3 of the word
    MSG_FIELD_NUMBER = 0,       // 4 bytes
    MSG_FIELD_WORD = 1,         // 4, 8 and 12 bytes as they are: floats, points
    MSG_FIELD_TWO_WORDS = 2,    //
    MSG_FIELD_THREE_WORDS = 3,  //
    MSG_FIELD_INTEGER = 4,      // of `count` bytes, 1 to 4; the record has it in a whole word
    MSG_FIELD_BLOCK = 5,        // `count` bytes, always all of them
    MSG_FIELD_TEXT = 7,    // u16 length, characters; terminated in the record, which has room for `count`
    MSG_FIELD_BYTES = 8,   // u16 length, bytes; in the record a word with the length, and room for `count`
    MSG_FIELD_ARRAY = 11,  // the same for elements
};
constexpr u32 MsgFieldWord(MsgField type, u32 count = 0, u32 elementShift = 0) {
    return type | elementShift << 4 | count << 8;
}
constexpr MsgField MsgFieldType(u32 word) { return static_cast<MsgField>(word & 0xF); }
constexpr u32 MsgFieldCount(u32 word) { return word >> 8; }
constexpr u32 MsgFieldElementShift(u32 word) {  // an element has 1 << that many bytes
    const MsgField type = MsgFieldType(word);
    return type == MSG_FIELD_TEXT || type == MSG_FIELD_ARRAY ? word >> 4 & 0xF : 0;
}
constexpr u32 MsgFieldRecordBytes(u32 word) {  // 0: there is no such field
    const u64 bytes = u64{MsgFieldCount(word)} << MsgFieldElementShift(word);
    const u64 padded = (bytes + 3) / 4 * 4;
    if (padded > 0xFFFF) return 0;
    switch (MsgFieldType(word)) {
    case MSG_FIELD_NUMBER:
    case MSG_FIELD_WORD: return 4;
    case MSG_FIELD_TWO_WORDS: return 8;
    case MSG_FIELD_THREE_WORDS: return 12;
    case MSG_FIELD_INTEGER: return MsgFieldCount(word) - 1 < 4 ? 4 : 0;
    case MSG_FIELD_BLOCK: return (MsgFieldCount(word) + 3) / 4 * 4;
    case MSG_FIELD_TEXT: return static_cast<u32>(padded);
    case MSG_FIELD_BYTES: return 4 + (MsgFieldCount(word) + 3) / 4 * 4;
    case MSG_FIELD_ARRAY: return 4 + static_cast<u32>(padded);
    default: return 0;
    }
}

// False drops the connection. The record stays until the call returns.
using MsgDispatch = bool (*)(const void * record, uptr user);

struct MsgDef {
    const u32 * words;     // these stay
    u32 count;             // of words, the number included
    MsgDispatch dispatch;  // null for messages that are sent
};

// --- channels ---

constexpr u32 MSG_MAX_BUFFER_SIZE = 8192;  // of a record

// Each number is registered once for a channel, which all connections with its protocol and owner use.
void MsgChannelRegister(u32 protocol, u32 owner, const MsgDef * sent, u32 sentCount, const MsgDef * received,
                        u32 receivedCount);
void MsgChannelUnregister(u32 protocol, u32 owner);  // all its messages

// The bytes of the record; 0 when a field is none, or larger than the limit.
u32 MsgDefValidate(const u32 * words, u32 count, u32 fieldLimit);

// --- sending ---

// The record begins with the number of its message. It leaves within some milliseconds, together with others.
// Without a connection, and before it is enciphered, nothing is sent.
void MsgConnSend(MsgConn * conn, u32 bytes, const void * record);

template <class Record>
void MsgSend(MsgConn * conn, const Record & record) {
    MsgConnSend(conn, sizeof(record), &record);
}

u32 MsgPerfGetRate(u32 counter);  // bytes a second of late; 0: received, 1: sent
