// mschunk.h - binary format of a map's layers: a reader with bounds checks, and functions for chunks.
//
// The data of a layer starts with a magic number and a version. Chunks follow: a tag, the length of the body, and the
// body. In downloaded maps, chunks have no length: the code that reads a tag must know the size of the body.
//
//     MsReader reader(data, bytes), body;
//     if (reader.Get<u32>() != MAGIC || !MsChunkRead(&reader, TAG_POINTS, &body)) return false;
//     const u32 count = body.Get<u16>();
//     body.GetArray(&points, count);
//     return body.IsGood();
//
// Map files are not trusted. After reading past the end, the reader returns zeros and IsGood() is false, so one check
// at the end is sufficient.
#pragma once
#include "base/rtl/array.h"

constexpr u32 MS_TAG_END = 255;  // last chunk of a layer; has no body

class MsReader {
public:
    MsReader() = default;
    MsReader(const void * data, u32 bytes)
        : m_position(static_cast<const u8 *>(data)), m_end(m_position + bytes) {}

    bool IsGood() const { return m_isGood; }
    bool IsAtEnd() const { return m_position == m_end; }
    u32 RemainingBytes() const { return static_cast<u32>(m_end - m_position); }
    const u8 * Data() const { return m_position; }  // the remaining bytes
    bool Fail() {                                   // marks the data as invalid, and skips the rest
        m_position = m_end;
        return m_isGood = false;
    }

    // Returns a pointer to the next bytes, and skips them; null if there are fewer.
    const u8 * ReadBytes(u64 bytes) {
        if (bytes > RemainingBytes()) Fail();
        return m_isGood ? std::exchange(m_position, m_position + bytes) : nullptr;
    }
    MsReader TakeReader(u64 bytes) {  // returns a reader for the next bytes, and skips them
        const u8 * data = ReadBytes(bytes);
        MsReader part(data, data ? static_cast<u32>(bytes) : 0);
        part.m_isGood = m_isGood;
        return part;
    }

    template <class T>
    T Get() {  // T must match the stored layout, without padding
        const u8 * data = ReadBytes(sizeof(T));
        return data ? MemLoad<T>(data) : T{};
    }
    // Fails if the value is NaN or out of range.
    f32 GetFloat(f32 lowest, f32 highest) {
        const f32 value = Get<f32>();
        if (!(value >= lowest && value <= highest)) Fail();
        return m_isGood ? value : 0;
    }
    // Fails if the value is not below the limit. For indices and counts.
    template <class T>
    u32 GetBelow(u32 limit) {
        const u32 value = Get<T>();
        if (value >= limit) Fail();
        return m_isGood ? value : 0;
    }
    template <class T>
    bool GetArray(TArray<T> * array, u64 count) {  // appends
        if (count > RemainingBytes() / sizeof(T)) return Fail();
        const u8 * data = ReadBytes(count * sizeof(T));
        if (!data || !count) return m_isGood;
        MemCopy(array->AddUninit(static_cast<u32>(count)), data, count * sizeof(T));
        return true;
    }

private:
    const u8 * m_position = nullptr;
    const u8 * m_end = nullptr;
    bool m_isGood = true;
};

// Reads a chunk with a length, and continues after it. Returns false and leaves the reader unchanged if the tag
// differs, or if the body is incomplete.
bool MsChunkRead(MsReader * reader, u32 tag, MsReader * body);
bool MsChunkReadNext(MsReader * reader, u32 * tag, MsReader * body);
// Reads a tag without a length, as in downloaded maps: the reader continues with the body. False leaves it unchanged.
bool MsTagRead(MsReader * reader, u32 tag);

// Everything appended between Begin and End becomes the body of the chunk. Chunks can be nested.
u32 MsChunkWriteBegin(TArray<u8> * output, u32 tag);  // returns the argument for MsChunkWriteEnd
void MsChunkWriteEnd(TArray<u8> * output, u32 lengthPosition);
void MsChunkWrite(TArray<u8> * output, u32 tag, const void * body, u32 bytes);
void MsTagWrite(TArray<u8> * output, u32 tag);

template <class T>
inline void MsWrite(TArray<u8> * output, const T & value) {
    MemStore(output->AddUninit(sizeof(T)), value);
}
