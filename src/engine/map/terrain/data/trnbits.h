// trnbits.h - streams of bits, the highest one of each byte first, as the ground's codecs store them.
//
// A reader gives zeros behind the end of its bytes; Left tells that it got there.
#pragma once
#include "base/rtl/array.h"

class TrnBitReader {
public:
    TrnBitReader(const void * data, u32 bytes)
        : m_data(static_cast<const u8 *>(data)), m_bytes(bytes), m_bits(u64{bytes} * 8) {}

    u64 Left() const { return m_bits - m_at; }
    u32 BytesRead() const { return static_cast<u32>((m_at + 7) / 8); }  // begun ones count
    u32 Peek(u32 bits) const {                                          // 1 to 32
        const u32 byte = static_cast<u32>(m_at / 8);
        u64 word = 0;
        if (m_bytes - byte >= sizeof(word)) [[likely]]
            word = __builtin_bswap64(MemLoad<u64>(m_data + byte));
        else
            for (u32 i = byte; i < m_bytes; ++i) word |= u64{m_data[i]} << (56 - 8 * (i - byte));
        return static_cast<u32>(word << m_at % 8 >> (64 - bits));
    }
    void Skip(u32 bits) { m_at = std::min(m_at + bits, m_bits); }
    u32 Read(u32 bits) {
        const u32 value = Peek(bits);
        Skip(bits);
        return value;
    }
    void Align() { m_at = (m_at + 7) & ~u64{7}; }  // to the next whole byte

private:
    const u8 * m_data;
    u32 m_bytes;
    u64 m_bits;
    u64 m_at = 0;
};

class TrnBitWriter {  // appends; bits that are no whole byte yet reach the array with Align
public:
    explicit TrnBitWriter(TArray<u8> * output) : m_output(output) {}
    void Write(u32 bits, u32 value) {  // 0 to 32; value has no more
        m_word = m_word << bits | value;
        for (m_held += bits; m_held >= 8; m_held -= 8) m_output->Add(static_cast<u8>(m_word >> (m_held - 8)));
    }
    void Align() { Write((8 - m_held) % 8, 0); }

private:
    TArray<u8> * m_output;
    u64 m_word = 0;
    u32 m_held = 0;  // below 8 between writes
};
