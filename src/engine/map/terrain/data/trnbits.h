// trnbits.h - bit streams of the terrain's codecs, most significant bit first.
//
// Past the end of the data a reader returns zeros; RemainingBits() is 0 then.
#pragma once
#include "base/rtl/array.h"

class TrnBitReader {
public:
    TrnBitReader(const void * data, u32 bytes)
        : m_data(static_cast<const u8 *>(data)), m_bytes(bytes), m_bitCount(u64{bytes} * 8) {}

    u64 RemainingBits() const { return m_bitCount - m_position; }
    u32 BytesRead() const { return static_cast<u32>((m_position + 7) / 8); }  // includes a partly read byte
    u32 Peek(u32 bits) const {                                                // bits: 1 to 32
        const u32 byte = static_cast<u32>(m_position / 8);
        u64 word = 0;
        if (m_bytes - byte >= sizeof(word)) [[likely]]
            word = __builtin_bswap64(MemLoad<u64>(m_data + byte));
        else
            for (u32 i = byte; i < m_bytes; ++i) word |= u64{m_data[i]} << (56 - 8 * (i - byte));
        return static_cast<u32>(word << m_position % 8 >> (64 - bits));
    }
    void Skip(u32 bits) { m_position = std::min(m_position + bits, m_bitCount); }
    u32 Read(u32 bits) {
        const u32 value = Peek(bits);
        Skip(bits);
        return value;
    }
    void Align() { m_position = (m_position + 7) & ~u64{7}; }  // skips to the next byte

private:
    const u8 * m_data;
    u32 m_bytes;
    u64 m_bitCount;
    u64 m_position = 0;
};

class TrnBitWriter {  // appends; call Align at the end to write the last, partly filled byte
public:
    explicit TrnBitWriter(TArray<u8> * output) : m_output(output) {}
    void Write(u32 bits, u32 value) {  // bits: 0 to 32; value must not have more
        m_pending = m_pending << bits | value;
        for (m_pendingBits += bits; m_pendingBits >= 8; m_pendingBits -= 8)
            m_output->Add(static_cast<u8>(m_pending >> (m_pendingBits - 8)));
    }
    void Align() { Write((8 - m_pendingBits) % 8, 0); }

private:
    TArray<u8> * m_output;
    u64 m_pending = 0;
    u32 m_pendingBits = 0;  // below 8 between writes
};
