// randommessages.h - valid server messages with random content.
#pragma once
#include "engine/text/text.h"
#include "net/const/loginmsg.h"
#include "net/msg/msgcodec.h"
#include "qv/state/msg/mscli.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <string>
#include <vector>

// The test's random data decide on the messages' types and fields. Half of the numbers are below 8, so that messages often
// refer to objects of earlier messages.
class RandomMessages {
public:
    RandomMessages(const u8 * data, usize bytes) : m_data(data), m_end(data + bytes) {}

    bool IsAtEnd() const { return m_data == m_end; }
    u32 Write(const MsgChannel & channel, u8 * buffer) {  // returns the message's size in bytes
        // Not sent, because the client would connect to the random server address that they contain.
        const u32 travel = channel.protocol == MSG_PROTOCOL_GAME ? u32{MissionTravelMsg::ID} : TravelMsg::ID;
        std::vector<u32> & messageIds = s_messageIds[channel.protocol];
        if (messageIds.empty())
            for (u32 i = 0; i < channel.received.Count(); ++i)
                if (channel.received[i].fields && i != travel) messageIds.push_back(i);
        const u32 messageId = messageIds[(NextByte() | NextByte() << 8) % messageIds.size()];
        const MsgEntry & message = channel.received[messageId];
        m_out = buffer;
        ids[0] = ids[1] = 0;
        Append(messageId, 2);
        for (u32 i = 1; i < message.fieldCount; ++i) WriteField(message.fields[i], i - 1);
        return static_cast<u32>(m_out - buffer);
    }

    u32 ids[2];  // the first two fields of the last message: usually agent or item ids

private:
    u32 NextByte() { return IsAtEnd() ? 0 : *m_data++; }
    u32 NextNumber() {
        const u32 kind = NextByte();
        if (kind < 0x80) return kind % 8;
        if (kind < 0xC0) return kind << 8 | NextByte();
        return NextByte() | NextByte() << 8 | NextByte() << 16 | NextByte() << 24;
    }
    void Append(u32 value, u32 bytes) {
        std::memcpy(m_out, &value, bytes);
        m_out += bytes;
    }
    void AppendFloat() {
        const u32 kind = NextByte();
        const f32 small = static_cast<f32>(kind) * 10;
        Append(kind < 0xC0 ? std::bit_cast<u32>(small) : NextNumber(), sizeof(f32));
    }

    void WriteField(u32 word, u32 index) {
        const u32 count = MsgFieldCount(word);
        switch (const MsgField type = MsgFieldType(word)) {
        case MSG_FIELD_NUMBER:
        case MSG_FIELD_INTEGER: {
            const u32 value = NextNumber();
            if (index < 2) ids[index] = value;
            return Append(value, type == MSG_FIELD_NUMBER ? 4 : count);
        }
        case MSG_FIELD_WORD:
        case MSG_FIELD_TWO_WORDS:
        case MSG_FIELD_THREE_WORDS:
            for (u32 i = 0; i < static_cast<u32>(type); ++i) AppendFloat();
            return;
        case MSG_FIELD_BLOCK:
            for (u32 i = 0; i < count; ++i) Append(NextByte(), 1);
            return;
        case MSG_FIELD_TEXT: return WriteText(count);
        default: {
            const u32 elements = std::min(NextByte() % 16, count), bytes = 1u << MsgFieldElementShift(word);
            Append(elements, 2);
            for (u32 i = 0; i < elements * bytes; i += std::min(bytes, 4u))
                Append(NextNumber(), std::min(bytes, 4u));
        }
        }
    }
    void WriteText(u32 capacity) {
        static const std::u16string CODED(
            reinterpret_cast<const char16_t *>(TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Wolf"}})));
        const u32 kind = NextByte();
        std::u16string text = kind < 0x60 ? CODED : kind < 0xA0 ? u"Maren Tal" : u"";
        for (u32 i = kind & 7; kind >= 0xC0 && i; --i) text += static_cast<char16_t>(NextNumber());
        text.resize(std::min<usize>(text.size(), capacity - 1));
        Append(static_cast<u32>(text.size()), 2);
        for (const char16_t c : text) Append(c, 2);
    }

    const u8 * m_data;
    const u8 * m_end;
    u8 * m_out = nullptr;

    static inline std::map<u32, std::vector<u32>> s_messageIds;  // by protocol
};
