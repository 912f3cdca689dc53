// mschunk.h - how the layers of a map lie in its file: the one reader that checks every bound, and their chunks.
//
// Each layer of a map is a block of bytes: a magic, a version, then chunks, one behind the other. A chunk is a tag, the
// length of its body, and the body. As maps are downloaded they have no lengths: there, a tag stands alone, and who
// reads it knows how long the body is.
//
//     MsReader reader(data, bytes), body;
//     if (reader.Get<u32>() != MAGIC || !MsChunkRead(&reader, TAG_POINTS, &body)) return false;
//     const u32 count = body.Get<u16>();
//     body.GetArray(&points, count);
//     return body.IsGood();
//
// Maps come from outside: nothing in them is true until it was looked at. The reader gives zeros from the first byte
// on that is missing, and remembers it, so that one question at the end answers for all that was read.
#pragma once
#include "base/rtl/array.h"

constexpr u32 MS_TAG_END = 255;  // the last chunk of a layer; it has no body

class MsReader {
public:
    MsReader() = default;
    MsReader(const void * data, u32 bytes) : m_at(static_cast<const u8 *>(data)), m_end(m_at + bytes) {}

    bool IsGood() const { return m_isGood; }
    bool IsAtEnd() const { return m_at == m_end; }
    u32 Left() const { return static_cast<u32>(m_end - m_at); }
    const u8 * Data() const { return m_at; }  // what is left
    bool Fail() {                             // what was read makes no sense: nothing more comes
        m_at = m_end;
        return m_isGood = false;
    }

    // The next bytes, in place; null when there are fewer.
    const u8 * Take(u64 bytes) {
        if (bytes > Left()) Fail();
        return m_isGood ? std::exchange(m_at, m_at + bytes) : nullptr;
    }
    MsReader Part(u64 bytes) {  // the same, with bounds of its own
        const u8 * data = Take(bytes);
        MsReader part(data, data ? static_cast<u32>(bytes) : 0);
        part.m_isGood = m_isGood;
        return part;
    }

    template <class T>
    T Get() {  // as it lies there, without gaps
        const u8 * data = Take(sizeof(T));
        return data ? MemLoad<T>(data) : T{};
    }
    // Fails for what is no number, or outside its range.
    f32 GetFloat(f32 lowest, f32 highest) {
        const f32 value = Get<f32>();
        if (!(value >= lowest && value <= highest)) Fail();
        return m_isGood ? value : 0;
    }
    // For an index, or a count that something must hold.
    template <class T>
    u32 GetBelow(u32 limit) {
        const u32 value = Get<T>();
        if (value >= limit) Fail();
        return m_isGood ? value : 0;
    }
    template <class T>
    bool GetArray(TArray<T> * array, u64 count) {  // appends
        if (count > Left() / sizeof(T)) return Fail();
        const u8 * data = Take(count * sizeof(T));
        if (!data || !count) return m_isGood;
        MemCopy(array->AddUninit(static_cast<u32>(count)), data, count * sizeof(T));
        return true;
    }

private:
    const u8 * m_at = nullptr;
    const u8 * m_end = nullptr;
    bool m_isGood = true;
};

// A chunk with its length. False: there is none, it has another tag, or its body is cut off; the reader then stays
// where it was. Else it stands behind the chunk, whatever is read of the body.
bool MsChunkRead(MsReader * reader, u32 tag, MsReader * body);
bool MsChunkReadNext(MsReader * reader, u32 * tag, MsReader * body);
// A tag alone, as maps are downloaded: the body follows in the same reader. False leaves it where it was.
bool MsTagRead(MsReader * reader, u32 tag);

// The body is what is appended between begin and end. A chunk may lie in another one's body.
u32 MsChunkWriteBegin(TArray<u8> * output, u32 tag);  // gives the place of the length
void MsChunkWriteEnd(TArray<u8> * output, u32 place);
void MsChunkWrite(TArray<u8> * output, u32 tag, const void * body, u32 bytes);
void MsTagWrite(TArray<u8> * output, u32 tag);

template <class T>
inline void MsWrite(TArray<u8> * output, const T & value) {
    MemStore(output->AddUninit(sizeof(T)), value);
}
