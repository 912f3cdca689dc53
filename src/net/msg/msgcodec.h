// msgcodec.h - converts records to bytes and back, by the definitions of a channel.
//
// The decoder takes a connection's decrypted bytes in pieces of any size, and calls a message's handler as soon as
// its last byte has arrived. Data from a server may be malformed: an unknown message number, or a length above the
// field's maximum, ends the connection.
#pragma once
#include "base/rtl/array.h"
#include "net/msg/msg.h"

struct MsgEntry {
    const u32 * fields;  // the message number, then the fields; null: this message is not registered
    u32 fieldCount;      // including the number
    u32 recordBytes;
    MsgDispatch dispatch;
};

struct MsgChannel {
    u32 protocol;
    u32 owner;
    TArray<MsgEntry> sent;  // indexed by message number
    TArray<MsgEntry> received;
};

const MsgChannel * MsgChannelFind(u32 protocol, u32 owner);  // null: no message is registered

constexpr u32 MSG_MAX_WIRE_BYTES = 2 + MSG_MAX_BUFFER_SIZE;  // lengths take 2 bytes, but a word in the record

// Returns the bytes written, or 0 if the channel does not send this message.
u32 MsgEncode(const MsgChannel & channel, u32 bytes, const void * record, u8 (&dest)[MSG_MAX_WIRE_BYTES]);

class MsgDecoder {
public:
    // False: the data is malformed, or a handler wants to end the connection. When a handler calls Stop, the
    // remaining bytes are ignored.
    bool Receive(const MsgChannel & channel, u32 bytes, const void * data, uptr userData);
    void Stop() { m_isStopped = true; }
    u32 GetMessageNumber() const { return MemLoad<u32>(m_record); }  // number of the last message

private:
    static constexpr u32 MAX_FIELD_BYTES = 2 + 4096;

    bool DecodeNext(const MsgChannel & channel, const u8 * field, uptr userData);

    // Entry of the message that is being decoded; null: its number comes next.
    const MsgEntry * m_entry = nullptr;
    u32 m_fieldIndex = 0;  // index of the next field in the definition
    u32 m_recordBytes = 0;
    u32 m_partialBytes = 0;
    bool m_isStopped = false;
    u8 m_partialField[MAX_FIELD_BYTES];  // the received part of an incomplete field
    alignas(8) u8 m_record[MSG_MAX_BUFFER_SIZE];
};
