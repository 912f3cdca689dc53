#include "base/archive/exegather.h"

constexpr u32 PIECE_BYTES = 256 << 10;  // and aligned to them: the system then needs the fewest pages

void ExeGather::Post() {
    ExeBuffer * buffer = std::exchange(m_buffer, nullptr);
    if (!buffer) return;
    m_file->Write(buffer, m_end - buffer->bytes, buffer->bytes);
    BufferRelease(buffer);
}

void ExeGather::Append(const u8 * data, u64 bytes) {
    while (bytes) {
        const u32 room = PIECE_BYTES - static_cast<u32>(m_end % PIECE_BYTES);
        const u32 part = static_cast<u32>(std::min<u64>(bytes, room));
        if (!m_buffer) {
            m_buffer = BufferCreate(room);
            m_buffer->bytes = 0;
        }
        u8 * end = m_buffer->Data() + m_buffer->bytes;
        if (data)
            MemCopy(end, std::exchange(data, data + part), part);
        else
            MemZero(end, part);
        m_buffer->bytes += part;
        m_end += part;
        bytes -= part;
        if (part == room) Post();
    }
}

// Only while its end still gathers is the block before surely its own: nothing is freed without a flush.
void ExeGather::Write(u64 offset, const void * data, u32 bytes, u32 blockSize) {
    if (m_buffer && offset >= m_end && offset - m_end < blockSize) {
        Append(nullptr, offset - m_end);  // the rest of the block before
    } else {
        Post();
        m_end = offset;
    }
    Append(static_cast<const u8 *>(data), bytes);
}
