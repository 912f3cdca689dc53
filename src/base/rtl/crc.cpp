#include "base/rtl/crc.h"
#include <array>
#include <cstring>
#include <immintrin.h>

// A polynomial over GF(2) of degree below 32 lies in a word with the power 0 in bit 31, as the CRC
// itself does; so "times x" is a shift to the right.
static constexpr u32 POLYNOMIAL = 0xEDB88320;

static constexpr u32 TimesX(u32 value) { return (value >> 1) ^ (value & 1 ? POLYNOMIAL : 0); }

// TABLES[k][b]: what the byte b does to the CRC when k more bytes follow it.
static constexpr u32 SLICES = 8;
static constexpr auto TABLES = [] {
    std::array<std::array<u32, 256>, SLICES> tables = {};
    for (u32 b = 0; b < 256; ++b) {
        u32 value = b;
        for (u32 bit = 0; bit < 8; ++bit) value = TimesX(value);
        tables[0][b] = value;
    }
    for (u32 k = 1; k < SLICES; ++k)
        for (u32 b = 0; b < 256; ++b) {
            const u32 value = tables[k - 1][b];
            tables[k][b] = (value >> 8) ^ tables[0][value & 0xFF];
        }
    return tables;
}();

// The CRC without its first and last inversion.
static u32 CrcByTable(u32 crc, const u8 * data, usize bytes) {
    for (; bytes >= SLICES; bytes -= SLICES, data += SLICES) {
        u64 word;
        std::memcpy(&word, data, sizeof(word));
        word ^= crc;
        crc = 0;
        for (u32 k = 0; k < SLICES; ++k) crc ^= TABLES[SLICES - 1 - k][(word >> (8 * k)) & 0xFF];
    }
    for (; bytes; --bytes, ++data) crc = (crc >> 8) ^ TABLES[0][(crc ^ *data) & 0xFF];
    return crc;
}

// Folding: 16 bytes that lie D bits before others may be replaced by their product with x^D, added
// to those others; the remainder stays the same. A carry-less product of two words with the power 0
// on top comes out one place too low, hence the "- 1".
struct FoldBy {
    u64 low;   // for the 8 bytes that come first
    u64 high;  // for those behind them
};
static constexpr FoldBy FoldOver(u32 bytes) {
    u32 value = 0x80000000;
    for (u32 power = 0; power < 8 * bytes - 1; ++power) value = TimesX(value);
    const u64 high = u64{value} << 32;
    for (u32 power = 0; power < 64; ++power) value = TimesX(value);
    return {u64{value} << 32, high};
}

static constexpr u32 LANE = 16;
static constexpr u32 LANES = 8;  // enough to hide the multiplier's latency

__attribute__((target("pclmul,avx"))) static inline __m128i Fold(__m128i older, __m128i by, __m128i newer) {
    return _mm_xor_si128(
        newer, _mm_xor_si128(_mm_clmulepi64_si128(older, by, 0x00), _mm_clmulepi64_si128(older, by, 0x11)));
}

__attribute__((target("pclmul,avx"))) static u32 CrcByFolding(u32 crc, const u8 * data, usize bytes) {
    static constexpr FoldBy OVER_ALL = FoldOver(LANES * LANE), OVER_ONE = FoldOver(LANE);
    const auto load = [](const u8 * at) { return _mm_loadu_si128(reinterpret_cast<const __m128i *>(at)); };
    const auto by = [](FoldBy f) {
        return _mm_set_epi64x(static_cast<i64>(f.high), static_cast<i64>(f.low));
    };

    __m128i lanes[LANES];
#pragma GCC unroll 8
    for (u32 i = 0; i < LANES; ++i) lanes[i] = load(data + i * LANE);
    lanes[0] = _mm_xor_si128(lanes[0], _mm_cvtsi32_si128(static_cast<i32>(crc)));
    data += LANES * LANE, bytes -= LANES * LANE;

    for (const __m128i overAll = by(OVER_ALL); bytes >= LANES * LANE;
         data += LANES * LANE, bytes -= LANES * LANE)
#pragma GCC unroll 8
        for (u32 i = 0; i < LANES; ++i) lanes[i] = Fold(lanes[i], overAll, load(data + i * LANE));

    const __m128i overOne = by(OVER_ONE);
    __m128i sum = lanes[0];
#pragma GCC unroll 8
    for (u32 i = 1; i < LANES; ++i) sum = Fold(sum, overOne, lanes[i]);
    for (; bytes >= LANE; data += LANE, bytes -= LANE) sum = Fold(sum, overOne, load(data));

    u8 rest[LANE];
    _mm_storeu_si128(reinterpret_cast<__m128i *>(rest), sum);
    return CrcByTable(CrcByTable(0, rest, LANE), data, bytes);
}

u32 Crc32(u32 running, const void * data, usize bytes) {
    static const bool s_canFold = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("avx");
    ASSERT(data || !bytes);
    const u8 * at = static_cast<const u8 *>(data);
    return ~(s_canFold && bytes >= LANES * LANE ? CrcByFolding(~running, at, bytes)
                                                : CrcByTable(~running, at, bytes));
}
