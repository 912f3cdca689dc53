#include "base/archive/exegather.h"

constexpr u32 PIECE_BYTES = 256 << 10;  // and aligned to them: the system then needs the fewest pages
constexpr u32 PIECES_POSTED = 16;

ExeGather::~ExeGather() {  // what has gathered still, the disk failed to take
    BufferRelease(m_piece);
    for (ExeBuffer * piece : m_posted) BufferRelease(piece);
}

void ExeGather::Post() {
    if (!m_bytes) return;
    ExeBuffer * copy = BufferCopy(m_piece->Data(), m_bytes);  // a few bytes shall not keep a whole piece
    m_file->Write(copy, m_end - m_bytes, m_bytes);
    BufferRelease(copy);
    m_bytes = 0;
}

void ExeGather::PostFullPiece() {
    m_file->Write(m_piece, m_end - PIECE_BYTES, PIECE_BYTES);
    m_posted.Add(std::exchange(m_piece, nullptr));
    m_bytes = 0;
    m_hasFilled = true;
}

static ExeBuffer * TakeFreePiece(TArray<ExeBuffer *> * posted) {
    if (posted->IsEmpty() || (*posted)[0]->op != BufferOp::READY) return BufferCreate(PIECE_BYTES);
    ExeBuffer * piece = (*posted)[0];
    posted->Delete(0);
    return piece;
}

void ExeGather::KeepPace() {
    if (!std::exchange(m_hasFilled, false) || m_posted.Count() < PIECES_POSTED) return;
    const ExeBuffer * oldest = m_posted[0];
    if (oldest->op != BufferOp::READY) m_file->Wait(oldest->ioId);
}

void ExeGather::Append(const u8 * data, u64 bytes) {
    while (bytes) {
        const u32 room = PIECE_BYTES - static_cast<u32>(m_end % PIECE_BYTES);
        const u32 part = static_cast<u32>(std::min<u64>(bytes, room));
        if (!m_piece) m_piece = TakeFreePiece(&m_posted);
        u8 * end = m_piece->Data() + m_bytes;
        if (data)
            MemCopy(end, std::exchange(data, data + part), part);
        else
            MemZero(end, part);
        m_bytes += part;
        m_end += part;
        bytes -= part;
        if (m_bytes == PIECE_BYTES)
            PostFullPiece();
        else if (part == room)
            Post();
    }
}

// Only while its end still gathers is the block before surely its own: nothing is freed without a flush.
void ExeGather::Write(u64 offset, const void * data, u32 bytes, u32 blockSize) {
    if (m_bytes && offset >= m_end && offset - m_end < blockSize) {
        Append(nullptr, offset - m_end);  // the rest of the block before
    } else {
        Post();
        m_end = offset;
    }
    Append(static_cast<const u8 *>(data), bytes);
}
