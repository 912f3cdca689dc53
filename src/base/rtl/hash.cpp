#include "base/rtl/hash.h"
#include "base/rtl/str.h"

static constexpr u64 LENGTH_MULTIPLIER = 0x9E3779B97F4A7C15u, WORD_MULTIPLIER = 0xBF58476D1CE4E5B9u;

u32 HashBytes(const void * data, usize bytes) {
    const u8 * cursor = static_cast<const u8 *>(data);
    u64 hash = bytes * LENGTH_MULTIPLIER;
    for (; bytes >= 8; bytes -= 8, cursor += 8) {
        hash = (hash ^ MemLoad<u64>(cursor)) * WORD_MULTIPLIER;
        hash ^= hash >> 32;
    }
    u64 remainder = 0;
    MemCopy(&remainder, cursor, bytes);
    return HashU64(hash ^ remainder);
}

u32 HashKey(const char16_t * key) { return StrHashI(key); }
bool HashKeyEqual(const char16_t * a, const char16_t * b) { return StrCmpI(a, b) == 0; }
