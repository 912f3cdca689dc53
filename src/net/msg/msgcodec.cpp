/*
 * Translates between the packed bytes of the wire and the padded records of the handlers, one
 * field at a time. MsgDecoder::Receive measures the next field, waits until all its bytes are
 * there, and lets DecodeNext append it to the record; after the last field, the handler runs. An
 * incomplete field is kept between calls. MsgEncode goes the other way in a single step, as its
 * record is always complete. Both trust the definitions, which were checked at registration.
 */
#include "net/msg/msgcodec.h"

// Size of the length before texts, bytes and arrays. The message number has the same size.
static constexpr u32 LENGTH_BYTES = 2;
// Larger than any real size, so it must be tested before a size is compared with the available
// bytes.
static constexpr u32 MALFORMED = ~u32{0};

static u32 PadToWord(u32 bytes) { return (bytes + 3) / 4 * 4; }

// --- decoding ---

// The size of a received field in bytes, or LENGTH_BYTES while its length is still missing.
static inline u32 MeasureField(u32 fieldDef, const u8 * field, u32 availableBytes) {
    const u32 count = MsgFieldCount(fieldDef);
    switch (MsgFieldType(fieldDef)) {
    case MSG_FIELD_NUMBER:
    case MSG_FIELD_WORD: return 4;
    case MSG_FIELD_TWO_WORDS: return 8;
    case MSG_FIELD_THREE_WORDS: return 12;
    case MSG_FIELD_INTEGER:
    case MSG_FIELD_BLOCK: return count;
    default: break;
    }
    if (availableBytes < LENGTH_BYTES) return LENGTH_BYTES;
    // For a text, count is at least 1, because registration rejects a field without size; count -
    // 1 below cannot wrap.
    const u32 length = MemLoad<u16>(field);
    // A text needs one character for the terminator in the record.
    const u32 maxLength = MsgFieldType(fieldDef) == MSG_FIELD_TEXT ? count - 1 : count;
    // A text with count 8 and 2-byte characters may have 7 characters. Length 3 gives 2 + 6 = 8
    // bytes, length 8 is malformed.
    return length <= maxLength ? LENGTH_BYTES + (length << MsgFieldElementShift(fieldDef)) : MALFORMED;
}

// Zeroes the rest of the field. This terminates texts, and removes what an earlier message left in
// the reused record.
static void CopyPadded(u8 * dest, const u8 * source, u32 bytes, u32 paddedBytes) {
    MemCopy(dest, source, bytes);
    MemZero(dest + bytes, paddedBytes - bytes);
}

// Writes a complete field into the record, and returns its size there.
static inline u32 DecodeField(u32 fieldDef, const u8 * field, u8 * dest) {
    const u32 count = MsgFieldCount(fieldDef), elementShift = MsgFieldElementShift(fieldDef);
    switch (MsgFieldType(fieldDef)) {
    case MSG_FIELD_NUMBER:
    case MSG_FIELD_WORD: MemCopy(dest, field, 4); return 4;
    case MSG_FIELD_TWO_WORDS: MemCopy(dest, field, 8); return 8;
    case MSG_FIELD_THREE_WORDS: MemCopy(dest, field, 12); return 12;
    case MSG_FIELD_INTEGER:
        // Widens to a whole word, lowest byte first: the 3 bytes 01 02 03 become 0x030201. The
        // type of the whole expression is u32, so four bytes are stored for each count.
        MemStore(dest, count == 4   ? MemLoad<u32>(field)
                       : count == 2 ? MemLoad<u16>(field)
                       : count == 1 ? field[0]
                                    : field[0] | u32{field[1]} << 8 | u32{field[2]} << 16);
        return 4;
    case MSG_FIELD_BLOCK: CopyPadded(dest, field, count, PadToWord(count)); return PadToWord(count);
    case MSG_FIELD_TEXT: {
        const u32 paddedBytes = PadToWord(count << elementShift);
        // The length of a text is not stored in the record; the handler finds the end by the
        // terminator.
        CopyPadded(dest, field + LENGTH_BYTES, u32{MemLoad<u16>(field)} << elementShift, paddedBytes);
        return paddedBytes;
    }
    default: {
        const u32 length = MemLoad<u16>(field), paddedBytes = PadToWord(count << elementShift);
        MemStore(dest, length);
        CopyPadded(dest + 4, field + LENGTH_BYTES, length << elementShift, paddedBytes);
        return 4 + paddedBytes;
    }
    }
}

// Decodes the message number or the next field. After the last field, calls the handler.
inline bool MsgDecoder::DecodeNext(const MsgChannel & channel, const u8 * field, uptr userData) {
    if (!m_entry) {
        const u32 messageNumber = MemLoad<u16>(field);
        // Stored before the check, so that GetMessageNumber can also name an unknown message.
        MemStore(m_record, messageNumber);
        if (messageNumber >= channel.received.Count() || !channel.received[messageNumber].fields)
            return false;
        m_entry = &channel.received[messageNumber];
        m_recordBytes = sizeof(messageNumber);
        m_fieldIndex = 1;  // the message number is field 0
    } else {
        // Stays within m_record, because registration limits the whole record to
        // MSG_MAX_BUFFER_SIZE.
        m_recordBytes += DecodeField(m_entry->fields[m_fieldIndex++], field, m_record + m_recordBytes);
    }
    // A message without fields has fieldCount 1, and is dispatched right after its number.
    if (m_fieldIndex < m_entry->fieldCount) return true;
    const MsgDispatch dispatch = m_entry->dispatch;
    // Reset before the handler runs, so the next bytes are read as a new message number.
    m_entry = nullptr;
    return dispatch(m_record, userData);
}

bool MsgDecoder::Receive(const MsgChannel & channel, u32 bytes, const void * data, uptr userData) {
    const auto * cursor = static_cast<const u8 *>(data);
    const u8 * const end = cursor + bytes;
    const auto measureNext = [this](const u8 * field, u32 availableBytes) {
        return m_entry ? MeasureField(m_entry->fields[m_fieldIndex], field, availableBytes) : LENGTH_BYTES;
    };
    // Checked again after each message, because its handler may have called Stop.
    while (!m_isStopped) {
        if (m_partialBytes) {  // completes the field that the last call left incomplete
            // A counted field may take two rounds. If a text of 8 bytes arrives as 1 + 7, the
            // first round asks for 2 bytes and copies 1; the second measures 8 and copies the
            // other 6.
            const u32 fieldBytes = measureNext(m_partialField, m_partialBytes);
            if (fieldBytes == MALFORMED) return false;
            const u32 copiedBytes = std::min(fieldBytes - m_partialBytes, static_cast<u32>(end - cursor));
            MemCopy(m_partialField + m_partialBytes, cursor, copiedBytes);
            cursor += copiedBytes;
            m_partialBytes += copiedBytes;
            if (m_partialBytes < fieldBytes) return true;
            // Only its length was complete: measure again.
            if (measureNext(m_partialField, m_partialBytes) != fieldBytes) continue;
            m_partialBytes = 0;
            if (!DecodeNext(channel, m_partialField, userData)) return false;
            continue;
        }
        const u32 availableBytes = static_cast<u32>(end - cursor),
                  fieldBytes = measureNext(cursor, availableBytes);
        if (fieldBytes == MALFORMED) return false;
        // Also the normal exit: each field needs at least one byte, so with none left this saves
        // nothing and returns. A saved part fits, since a field has at most 4096 bytes after its
        // length.
        if (availableBytes < fieldBytes) {
            MemCopy(m_partialField, cursor, availableBytes);
            m_partialBytes = availableBytes;
            return true;
        }
        if (!DecodeNext(channel, cursor, userData)) return false;
        cursor += fieldBytes;
    }
    return true;
}

// --- encoding ---

static u32 GetTextLength(const u8 * text, u32 maxLength, u32 elementShift) {
    for (u32 i = 0; i < maxLength; ++i) {
        const u8 * element = text + (i << elementShift);
        // Looks at all bytes of an element, so it works for each character size. Without a
        // terminator, the text is cut to maxLength.
        if (std::all_of(element, element + (1u << elementShift), [](u8 byte) { return !byte; })) return i;
    }
    return maxLength;
}

static u8 * EncodeCounted(u8 * dest, u32 length, const u8 * source, u32 elementShift) {
    MemStore(dest, static_cast<u16>(length));
    MemCopy(dest + LENGTH_BYTES, source, usize{length} << elementShift);
    return dest + LENGTH_BYTES + (length << elementShift);
}

static u8 * EncodeField(u8 * dest, u32 fieldDef, const u8 * source) {
    const u32 count = MsgFieldCount(fieldDef), elementShift = MsgFieldElementShift(fieldDef);
    switch (MsgFieldType(fieldDef)) {
    case MSG_FIELD_INTEGER:
    // Sends the low bytes of an integer's word: 0x1234 with count 2 goes out as 34 12.
    case MSG_FIELD_BLOCK: MemCopy(dest, source, count); return dest + count;
    case MSG_FIELD_TEXT:
        return EncodeCounted(dest, GetTextLength(source, count - 1, elementShift), source, elementShift);
    case MSG_FIELD_BYTES:
    case MSG_FIELD_ARRAY: {
        const u32 length = MemLoad<u32>(source);
        // A length above the maximum is sent as 0, so that the message stays well-formed for the
        // receiver.
        return EncodeCounted(dest, VERIFY(length <= count) ? length : 0, source + 4, elementShift);
    }
    default: break;
    }
    // The remaining types have the same size on the wire and in the record.
    const u32 bytes = MsgFieldRecordBytes(fieldDef);
    MemCopy(dest, source, bytes);
    return dest + bytes;
}

u32 MsgEncode(const MsgChannel & channel, u32 bytes, const void * record, u8 (&dest)[MSG_MAX_WIRE_BYTES]) {
    const u32 messageNumber = MemLoad<u32>(record);
    const bool isKnown = messageNumber < channel.sent.Count() && channel.sent[messageNumber].fields;
    // The exact size is required, because the loop below reads as far as the definition says.
    if (!VERIFY(isKnown) || !VERIFY(bytes == channel.sent[messageNumber].recordBytes)) return 0;
    const MsgEntry & entry = channel.sent[messageNumber];
    const auto * source = static_cast<const u8 *>(record) + sizeof(messageNumber);
    MemStore(dest, static_cast<u16>(messageNumber));
    u8 * end = dest + sizeof(u16);
    for (u32 i = 1; i < entry.fieldCount; ++i) {
        end = EncodeField(end, entry.fields[i], source);
        // The source advances by the padded size in the record, the destination only by the bytes
        // written.
        source += MsgFieldRecordBytes(entry.fields[i]);
    }
    return static_cast<u32>(end - dest);
}
