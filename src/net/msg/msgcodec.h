// msgcodec.h - records into bytes and back, by the definitions of a channel.
//
// The decoder takes a connection's deciphered bytes in whatever pieces they arrive, and calls each message's
// handler as soon as its last byte is there. What comes from a server may be anything: a number that nobody
// handles, and a length above a field's maximum, end the connection.
#pragma once
#include "base/rtl/array.h"
#include "net/msg/msg.h"

struct MsgRow {
    const u32 * words;  // null: no such message
    u32 count;
    u32 recordBytes;
    MsgDispatch dispatch;
};

struct MsgChannel {
    u32 protocol;
    u32 owner;
    TArray<MsgRow> sent;  // by the message's number
    TArray<MsgRow> received;
};

const MsgChannel * MsgChannelFind(u32 protocol, u32 owner);  // null: nobody has registered anything

constexpr u32 MSG_MAX_WIRE_BYTES = 2 + MSG_MAX_BUFFER_SIZE;  // a length takes less than the word it becomes

// Gives the bytes written, 0 for a record that the channel does not send.
u32 MsgEncode(const MsgChannel & channel, u32 bytes, const void * record, u8 (&dest)[MSG_MAX_WIRE_BYTES]);

class MsgDecoder {
public:
    // False: the connection must end. A handler may Stop the decoder, which forgets the rest then.
    bool Receive(const MsgChannel & channel, u32 bytes, const void * data, uptr user);
    void Stop() { m_isStopped = true; }
    u32 GetNumber() const { return MemLoad<u32>(m_record); }  // of the message that came last

private:
    static constexpr u32 MAX_FIELD_BYTES = 2 + 4096;

    bool Take(const MsgChannel & channel, const u8 * piece, uptr user);

    const MsgRow * m_row = nullptr;  // of the message that has begun
    u32 m_field = 0;                 // the next one's place in the definition
    u32 m_recordBytes = 0;
    u32 m_partBytes = 0;
    bool m_isStopped = false;
    u8 m_part[MAX_FIELD_BYTES];  // the beginning of a field whose end has not arrived
    alignas(8) u8 m_record[MSG_MAX_BUFFER_SIZE];
};
