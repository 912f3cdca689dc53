#include "net/msg/msgcodec.h"

static constexpr u32 LENGTH_BYTES = 2;  // before texts, bytes and arrays, as before the message its number
static constexpr u32 BROKEN = ~u32{0};

static u32 Padded(u32 bytes) { return (bytes + 3) / 4 * 4; }

// --- decoding ---

// The bytes of a field on the wire; at least LENGTH_BYTES while its length has not arrived.
static inline u32 Measure(u32 word, const u8 * field, u32 have) {
    const u32 count = MsgFieldCount(word);
    switch (MsgFieldType(word)) {
    case MSG_FIELD_NUMBER:
    case MSG_FIELD_WORD: return 4;
    case MSG_FIELD_TWO_WORDS: return 8;
    case MSG_FIELD_THREE_WORDS: return 12;
    case MSG_FIELD_INTEGER:
    case MSG_FIELD_BLOCK: return count;
    default: break;
    }
    if (have < LENGTH_BYTES) return LENGTH_BYTES;
    const u32 length = MemLoad<u16>(field);
    // It is terminated in the record.
    const u32 most = MsgFieldType(word) == MSG_FIELD_TEXT ? count - 1 : count;
    return length <= most ? LENGTH_BYTES + (length << MsgFieldElementShift(word)) : BROKEN;
}

static void CopyPadded(u8 * dest, const u8 * source, u32 bytes, u32 room) {
    MemCopy(dest, source, bytes);
    MemZero(dest + bytes, room - bytes);
}

// Writes a whole field into the record, and gives the bytes that it takes there.
static inline u32 DecodeField(u32 word, const u8 * field, u8 * dest) {
    const u32 count = MsgFieldCount(word), shift = MsgFieldElementShift(word);
    switch (MsgFieldType(word)) {
    case MSG_FIELD_NUMBER:
    case MSG_FIELD_WORD: MemCopy(dest, field, 4); return 4;
    case MSG_FIELD_TWO_WORDS: MemCopy(dest, field, 8); return 8;
    case MSG_FIELD_THREE_WORDS: MemCopy(dest, field, 12); return 12;
    case MSG_FIELD_INTEGER:
        MemStore(dest, count == 4   ? MemLoad<u32>(field)
                       : count == 2 ? MemLoad<u16>(field)
                       : count == 1 ? field[0]
                                    : field[0] | u32{field[1]} << 8 | u32{field[2]} << 16);
        return 4;
    case MSG_FIELD_BLOCK: CopyPadded(dest, field, count, Padded(count)); return Padded(count);
    case MSG_FIELD_TEXT: {
        const u32 room = Padded(count << shift);
        CopyPadded(dest, field + LENGTH_BYTES, u32{MemLoad<u16>(field)} << shift, room);
        return room;
    }
    default: {
        const u32 length = MemLoad<u16>(field), room = Padded(count << shift);
        MemStore(dest, length);
        CopyPadded(dest + 4, field + LENGTH_BYTES, length << shift, room);
        return 4 + room;
    }
    }
}

// A piece is the number of a message, or one of its fields. The last one calls the handler.
inline bool MsgDecoder::Take(const MsgChannel & channel, const u8 * piece, uptr user) {
    if (!m_row) {
        const u32 number = MemLoad<u16>(piece);
        MemStore(m_record, number);
        if (number >= channel.received.Count() || !channel.received[number].words) return false;
        m_row = &channel.received[number];
        m_recordBytes = sizeof(number);
        m_field = 1;
    } else {
        m_recordBytes += DecodeField(m_row->words[m_field++], piece, m_record + m_recordBytes);
    }
    if (m_field < m_row->count) return true;
    const MsgDispatch dispatch = m_row->dispatch;
    m_row = nullptr;
    return dispatch(m_record, user);
}

bool MsgDecoder::Receive(const MsgChannel & channel, u32 bytes, const void * data, uptr user) {
    const auto * at = static_cast<const u8 *>(data);
    const u8 * const end = at + bytes;
    const auto measure = [this](const u8 * piece, u32 have) {
        return m_row ? Measure(m_row->words[m_field], piece, have) : LENGTH_BYTES;
    };
    while (!m_isStopped) {
        if (m_partBytes) {  // goes on where the last call ended
            const u32 want = measure(m_part, m_partBytes);
            if (want == BROKEN) return false;
            const u32 more = std::min(want - m_partBytes, static_cast<u32>(end - at));
            MemCopy(m_part + m_partBytes, at, more);
            at += more;
            m_partBytes += more;
            if (m_partBytes < want) return true;
            if (measure(m_part, m_partBytes) != want) continue;  // its length has just arrived
            m_partBytes = 0;
            if (!Take(channel, m_part, user)) return false;
            continue;
        }
        const u32 have = static_cast<u32>(end - at), want = measure(at, have);
        if (want == BROKEN) return false;
        if (have < want) {
            MemCopy(m_part, at, have);
            m_partBytes = have;
            return true;
        }
        if (!Take(channel, at, user)) return false;
        at += want;
    }
    return true;
}

// --- encoding ---

static u32 TextLength(const u8 * text, u32 chars, u32 shift) {  // of at most chars elements
    for (u32 i = 0; i < chars; ++i) {
        const u8 * element = text + (i << shift);
        if (std::all_of(element, element + (1u << shift), [](u8 byte) { return !byte; })) return i;
    }
    return chars;
}

static u8 * EncodeCounted(u8 * dest, u32 length, const u8 * source, u32 shift) {
    MemStore(dest, static_cast<u16>(length));
    MemCopy(dest + LENGTH_BYTES, source, usize{length} << shift);
    return dest + LENGTH_BYTES + (length << shift);
}

static u8 * EncodeField(u8 * dest, u32 word, const u8 * source) {
    const u32 count = MsgFieldCount(word), shift = MsgFieldElementShift(word);
    switch (MsgFieldType(word)) {
    case MSG_FIELD_INTEGER:
    case MSG_FIELD_BLOCK: MemCopy(dest, source, count); return dest + count;
    case MSG_FIELD_TEXT: return EncodeCounted(dest, TextLength(source, count - 1, shift), source, shift);
    case MSG_FIELD_BYTES:
    case MSG_FIELD_ARRAY: {
        const u32 length = MemLoad<u32>(source);
        return EncodeCounted(dest, VERIFY(length <= count) ? length : 0, source + 4, shift);
    }
    default: break;
    }
    const u32 bytes = MsgFieldRecordBytes(word);
    MemCopy(dest, source, bytes);
    return dest + bytes;
}

u32 MsgEncode(const MsgChannel & channel, u32 bytes, const void * record, u8 (&dest)[MSG_MAX_WIRE_BYTES]) {
    const u32 number = MemLoad<u32>(record);
    const bool isKnown = number < channel.sent.Count() && channel.sent[number].words;
    if (!VERIFY(isKnown) || !VERIFY(bytes == channel.sent[number].recordBytes)) return 0;
    const MsgRow & row = channel.sent[number];
    const auto * source = static_cast<const u8 *>(record) + sizeof(number);
    MemStore(dest, static_cast<u16>(number));
    u8 * end = dest + LENGTH_BYTES;
    for (u32 i = 1; i < row.count; ++i) {
        end = EncodeField(end, row.words[i], source);
        source += MsgFieldRecordBytes(row.words[i]);
    }
    return static_cast<u32>(end - dest);
}
