// msg.h - messages between client and servers: numbered records of fixed fields.
//
// A message is sent as its number and its fields, without separators: the receiver finds the end by the definition,
// which both sides have. In memory it is a record: the number, then each field in 32-bit words. Each message is
// declared once, as the struct of its record (msgrecord.h), from which the definition is derived.
//
// A module registers the messages that it sends, and those that it handles, on a channel. Then it sends with MsgSend,
// and its handlers are called for received messages:
//
//     static void OnAgentRemove(const AgentRemoveMsg & message) { ... }
//     static constexpr MsgDef SENT[] = {MsgSent<AgentClockStalled>()};
//     static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAgentRemove>()};
//     MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
//
// All functions belong to the event thread. msgconn.h opens and closes connections.
#pragma once
#include "host/types.h"

struct MsgConn;

enum MsgProtocol : u32 {
    MSG_PROTOCOL_GAME = 0,
    MSG_PROTOCOL_LOGIN = 3,
};

// --- definitions: the number of the message, then one word per field ---

enum MsgField : u32 {           // bits 0 to 3 of the word
    MSG_FIELD_NUMBER = 0,       // 4 bytes
    MSG_FIELD_WORD = 1,         // 4 bytes, such as a float
    MSG_FIELD_TWO_WORDS = 2,    // 8 bytes, such as a 2D point
    MSG_FIELD_THREE_WORDS = 3,  // 12 bytes, such as a 3D point
    MSG_FIELD_INTEGER = 4,      // `count` bytes, 1 to 4; a whole word in the record
    MSG_FIELD_BLOCK = 5,        // exactly `count` bytes
    MSG_FIELD_TEXT = 7,    // u16 length, characters. In the record: `count` characters with the terminator
    MSG_FIELD_BYTES = 8,   // u16 length, bytes. In the record: a word with the length, and `count` bytes
    MSG_FIELD_ARRAY = 11,  // like MSG_FIELD_BYTES, with larger elements
};
constexpr u32 MsgFieldWord(MsgField type, u32 count = 0, u32 elementShift = 0) {
    return type | elementShift << 4 | count << 8;
}
constexpr MsgField MsgFieldType(u32 word) { return static_cast<MsgField>(word & 0xF); }
constexpr u32 MsgFieldCount(u32 word) { return word >> 8; }
constexpr u32 MsgFieldElementShift(u32 word) {  // log2 of an element's size in bytes
    const MsgField type = MsgFieldType(word);
    return type == MSG_FIELD_TEXT || type == MSG_FIELD_ARRAY ? word >> 4 & 0xF : 0;
}
constexpr u32 MsgFieldRecordBytes(u32 word) {  // 0: invalid field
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

// Returns false to end the connection. The record is valid during the call.
using MsgDispatch = bool (*)(const void * record, uptr user);

struct MsgDef {
    const u32 * words;     // must stay valid while the channel is registered
    u32 count;             // words, including the number
    MsgDispatch dispatch;  // null for sent messages
};

// --- channels ---

constexpr u32 MSG_DEFAULT_OWNER = 0;       // owner of a connection, if nothing tells them apart
constexpr u32 MSG_MAX_BUFFER_SIZE = 8192;  // maximum size of a record

// All connections with the same protocol and owner share a channel. Each message number is registered once.
void MsgChannelRegister(u32 protocol, u32 owner, const MsgDef * sent, u32 sentCount, const MsgDef * received,
                        u32 receivedCount);
void MsgChannelUnregister(u32 protocol, u32 owner);  // removes the channel

// Returns the size of the record in bytes, or 0 if a field is invalid or larger than fieldLimit.
u32 MsgDefValidate(const u32 * words, u32 count, u32 fieldLimit);

// --- sending ---

// The record begins with the message number. It is sent within some milliseconds, together with others. Does nothing
// while the connection is not encrypted yet, or has ended.
void MsgConnSend(MsgConn * conn, u32 bytes, const void * record);

template <class Record>
void MsgSend(MsgConn * conn, const Record & record) {
    MsgConnSend(conn, sizeof(record), &record);
}

u32 MsgPerfGetRate(u32 counterId);  // recent bytes per second; counter 0: received, 1: sent
