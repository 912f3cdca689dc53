// wildmessages.h - what a server might send that has lost its mind.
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

// Messages of all kinds in their right form. Half of what is in them comes from few small values, so that later ones
// speak of what earlier ones brought.
class RandomMessages {
public:
    RandomMessages(const u8 * data, usize bytes) : m_data(data), m_end(data + bytes) {}

    bool IsAtEnd() const { return m_data == m_end; }
    // Draws a message number and then a value for each field. Once the data runs out Byte() gives
    // zeros, so the message still gets its full form. The size of the buffer isn't passed in, so
    // it has to suffice for the longest message.
    u32 Write(const MsgChannel & channel, u8 * piece) {  // gives its bytes
        // These lead to whatever server they name.
        const u32 travel = channel.protocol == MSG_PROTOCOL_GAME ? u32{MissionTravelMsg::ID} : TravelMsg::ID;
        // Filled by the first channel of a protocol and then shared by all objects of this class,
        // so channels with the same protocol must have the same messages.
        std::vector<u32> & numbers = s_numbers[channel.protocol];
        if (numbers.empty())
            for (u32 i = 0; i < channel.received.Count(); ++i)
                if (channel.received[i].words && i != travel) numbers.push_back(i);
        const u32 number = numbers[(Byte() | Byte() << 8) % numbers.size()];
        const MsgEntry & row = channel.received[number];
        m_piece = piece;
        // A message with fewer than two numeric fields at the front leaves zeros here, not the ids
        // of the one before.
        ids[0] = ids[1] = 0;
        Put(number, 2);
        // Word 0 stands for the message number, which was just written, so field places count from
        // the word after it.
        for (u32 i = 1; i < row.count; ++i) WriteField(row.words[i], i - 1);
        return static_cast<u32>(m_piece - piece);
    }

    u32 ids[2];  // the first fields of the last one: whom it was about

private:
    u32 Byte() { return IsAtEnd() ? 0 : *m_data++; }
    // Half of all first bytes give 0 to 7, which makes ids meet again: 0x0D gives 5. A quarter
    // gives 0x8000 to 0xBFFF: 0x90 and 0x12 give 0x9012. The rest take four more bytes for any
    // value.
    u32 Number() {
        const u32 kind = Byte();
        if (kind < 0x80) return kind % 8;
        if (kind < 0xC0) return kind << 8 | Byte();
        return Byte() | Byte() << 8 | Byte() << 16 | Byte() << 24;
    }
    void Put(u32 value, u32 bytes) {
        std::memcpy(m_piece, &value, bytes);
        m_piece += bytes;
    }
    void PutFloat() {
        const u32 kind = Byte();
        // Gives round values from 0 to 1910. From 0xC0 on, the bits of a Number() are used as they
        // are, which may be infinite or not a number.
        const f32 small = static_cast<f32>(kind) * 10;
        Put(kind < 0xC0 ? std::bit_cast<u32>(small) : Number(), sizeof(f32));
    }

    void WriteField(u32 word, u32 place) {
        const u32 count = MsgFieldCount(word);
        switch (const MsgField type = MsgFieldType(word)) {
        case MSG_FIELD_NUMBER:
        case MSG_FIELD_INTEGER: {
            const u32 value = Number();
            if (place < 2) ids[place] = value;
            return Put(value, type == MSG_FIELD_NUMBER ? 4 : count);
        }
        case MSG_FIELD_WORD:
        case MSG_FIELD_TWO_WORDS:
        case MSG_FIELD_THREE_WORDS:
            // The value of the type is also its count of floats.
            for (u32 i = 0; i < static_cast<u32>(type); ++i) PutFloat();
            return;
        case MSG_FIELD_BLOCK:
            for (u32 i = 0; i < count; ++i) Put(Byte(), 1);
            return;
        case MSG_FIELD_TEXT: return WriteText(count);
        default: {
            const u32 elements = std::min(Byte() % 16, count), bytes = 1u << MsgFieldElementShift(word);
            Put(elements, 2);
            // Elements wider than four bytes are written in pieces of four: 3 elements of 8 bytes
            // take 6 numbers, 3 of 2 bytes take 3.
            for (u32 i = 0; i < elements * bytes; i += std::min(bytes, 4u))
                Put(Number(), std::min(bytes, 4u));
        }
        }
    }
    void WriteText(u32 room) {
        static const std::u16string CODED(
            reinterpret_cast<const char16_t *>(TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Wolf"}})));
        const u32 kind = Byte();
        // From 0xA0 on the text starts empty, and from 0xC0 on it gets up to 7 random characters:
        // 0xC5 gives 5.
        std::u16string text = kind < 0x60 ? CODED : kind < 0xA0 ? u"Maren Tal" : u"";
        for (u32 i = kind & 7; kind >= 0xC0 && i; --i) text += static_cast<char16_t>(Number());
        text.resize(std::min<usize>(text.size(), room - 1));
        Put(static_cast<u32>(text.size()), 2);
        for (const char16_t c : text) Put(c, 2);
    }

    const u8 * m_data;
    const u8 * m_end;
    u8 * m_piece = nullptr;

    static inline std::map<u32, std::vector<u32>> s_numbers;  // of each protocol's messages
};
