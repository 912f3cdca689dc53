// cmpio.h - the bit stream of the compression.
//
// It consists of little-endian 32-bit words, each filled from the top bit down; values begin with their highest bit.
// Up to three bytes after the last complete word are ignored.
#pragma once
#include "host/types.h"
#include <bit>
#include <cstring>

// Never writes past the end of its buffer: words that do not fit are dropped, and IsFull returns true.
class CmpBitWriter {
public:
    CmpBitWriter(void * buffer, u32 bytes)
        : m_start(static_cast<u8 *>(buffer)), m_cursor(m_start), m_end(m_start + (bytes & ~3u)) {}

    // bits: at most 32. The value must fit.
    void Write(u32 value, u32 bits) {
        m_rack = m_rack << bits | value;
        m_rackBits += bits;
        if (m_rackBits >= 32) {
            m_rackBits -= 32;
            Store(static_cast<u32>(m_rack >> m_rackBits));
        }
    }

    // Pads the last word with zeros, and returns the number of bytes written.
    u32 Finish() {
        if (m_rackBits) Write(0, 32 - m_rackBits);
        return static_cast<u32>(m_cursor - m_start);
    }

    bool IsFull() const { return m_cursor == m_end; }

private:
    void Store(u32 word) {
        if (m_cursor == m_end) return;
        std::memcpy(m_cursor, &word, sizeof(word));
        m_cursor += sizeof(word);
    }

    u8 * m_start;
    u8 * m_cursor;
    u8 * m_end;
    u64 m_rack = 0;      // the last bits written are the lowest
    u32 m_rackBits = 0;  // number of bits in m_rack that are not stored yet, below 32
};

// Never reads past the end of its data: zeros follow, and IsOverrun returns true.
class CmpBitReader {
public:
    CmpBitReader(const void * data, u32 bytes)
        : m_data(static_cast<const u8 *>(data)), m_bytes(bytes & ~3u) {}

    // Afterwards at least 32 bits can be skipped.
    void Refill() {
        // The load adds more bits than m_rackBits counts. They are loaded again next time, which does not change
        // them.
        m_rack |= Load() >> m_rackBits;
        m_next += (~m_rackBits & 32) / 8;
        m_rackBits |= 32;
    }

    u64 Peek() const { return m_rack; }  // the next bit is the highest
    void Skip(u32 bits) { m_rack <<= bits, m_rackBits -= bits; }

    u32 Read(u32 bits) {  // bits: 1 to 32
        Refill();
        const u32 value = static_cast<u32>(m_rack >> (64 - bits));
        Skip(bits);
        return value;
    }

    bool IsOverrun() const { return u64{m_next} * 8 - m_rackBits > u64{m_bytes} * 8; }

private:
    u64 Load() const {
        u64 words = 0;
        if (m_next + u64{8} <= m_bytes)
            std::memcpy(&words, m_data + m_next, 8);
        else if (m_next < m_bytes)
            std::memcpy(&words, m_data + m_next, 4);
        return std::rotl(words, 32);
    }

    const u8 * m_data;
    u32 m_bytes;
    u32 m_next = 0;  // offset of the first word that m_rackBits does not count
    u64 m_rack = 0;
    u32 m_rackBits = 0;  // number of valid bits in m_rack, below 64
};
