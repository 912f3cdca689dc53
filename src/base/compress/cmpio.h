// cmpio.h - the bit stream that everything compressed is written in.
//
// Little-endian words of 32 bits, each filled from its top bit downwards; a value's highest bit goes
// first. A stream is a whole number of words: up to three bytes behind the last are ignored.
#pragma once
#include "host/types.h"
#include <bit>
#include <cstring>

// Never writes past its buffer: words that do not fit are dropped, and IsFull tells.
class CmpBitWriter {
public:
    CmpBitWriter(void * buffer, u32 bytes)
        : m_start(static_cast<u8 *>(buffer)), m_cursor(m_start), m_end(m_start + (bytes & ~3u)) {}

    // The value fits in its bits, at most 32.
    void Write(u32 value, u32 bits) {
        m_rack = m_rack << bits | value;
        m_held += bits;
        if (m_held >= 32) {
            m_held -= 32;
            Store(static_cast<u32>(m_rack >> m_held));
        }
    }

    // Completes the last word with zeros; gives the bytes written.
    u32 Finish() {
        if (m_held) Write(0, 32 - m_held);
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
    u64 m_rack = 0;  // the newest bits at the bottom
    u32 m_held = 0;  // how many of them wait for their word, below 32
};

// Never reads past its data: zeros follow it, and IsOverrun tells.
class CmpBitReader {
public:
    CmpBitReader(const void * data, u32 bytes)
        : m_data(static_cast<const u8 *>(data)), m_bytes(bytes & ~3u) {}

    // At least 32 bits may be skipped after it.
    void Refill() {
        // The load brings more bits than are counted; bringing them again changes nothing.
        m_rack |= Load() >> m_held;
        m_next += (~m_held & 32) / 8;
        m_held |= 32;
    }

    u64 Peek() const { return m_rack; }  // the next bit on top
    void Skip(u32 bits) { m_rack <<= bits, m_held -= bits; }

    u32 Read(u32 bits) {  // 1 to 32
        Refill();
        const u32 value = static_cast<u32>(m_rack >> (64 - bits));
        Skip(bits);
        return value;
    }

    bool IsOverrun() const { return u64{m_next} * 8 - m_held > u64{m_bytes} * 8; }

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
    u32 m_next = 0;  // where the first word begins that is not counted in m_held
    u64 m_rack = 0;
    u32 m_held = 0;  // below 64
};
