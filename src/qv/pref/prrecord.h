// prrecord.h - reads and writes the bytes of preference records.
//
// The reader handles data from a server: it never reads beyond the record, and after the first missing byte all
// further reads fail.
#pragma once
#include "base/rtl/array.h"

// Tags of the items in a record
constexpr char TAG_FLAGS = 'f';
constexpr char TAG_KEYS = 'K';
constexpr char TAG_SHORT_KEYS = 'k';  // with 8 instead of 16 bits per number
constexpr char TAG_STRINGS = 's';
constexpr char TAG_VALUES = 'v';
constexpr char TAG_WINDOWS = 'w';

class PrefReader {
public:
    PrefReader(const void * data, u32 bytes)
        : m_position(static_cast<const u8 *>(data)), m_end(m_position + bytes) {}

    u32 RemainingBytes() const { return static_cast<u32>(m_end - m_position); }
    const u8 * Position() const { return m_position; }
    bool HasFailed() const { return m_hasFailed; }

    const u8 * ReadBytes(u32 bytes) {  // null: not enough bytes
        if (m_hasFailed || bytes > RemainingBytes()) {
            m_hasFailed = true;
            return nullptr;
        }
        m_position += bytes;
        return m_position - bytes;
    }
    template <class T>
    T Read() {  // 0: not enough bytes
        const u8 * data = ReadBytes(sizeof(T));
        return data ? MemLoad<T>(data) : T{};
    }

private:
    const u8 * m_position;
    const u8 * m_end;
    bool m_hasFailed = false;
};

class PrefWriter {
public:
    explicit PrefWriter(TArray<u8> * output) : m_output(output) {}

    template <class T>
    void Write(T value) {
        MemStore(m_output->AddUninit(sizeof(T)), value);
    }
    void WriteBytes(const u8 * data, u32 bytes) { m_output->AddArray(data, bytes); }

    // Begin and end an item: a letter, the length of its data, its data.
    void BeginItem(char tag) {
        Write<u8>(static_cast<u8>(tag));
        Write<u16>(0);
        m_itemStart = m_output->Count();
    }
    void EndItem() {
        const u32 bytes = m_output->Count() - m_itemStart;
        ASSERT(bytes <= 0xFFFF);
        MemStore(&(*m_output)[m_itemStart - sizeof(u16)], static_cast<u16>(bytes));
    }
    TArray<u8> * Output() const { return m_output; }

private:
    TArray<u8> * m_output;
    u32 m_itemStart = 0;
};

// Bit number `id`, lowest bit first.
inline bool PrefMaskHas(const u8 * mask, u32 id) { return mask[id / 8] >> id % 8 & 1; }
