#include "base/rtl/crc.h"
#include <array>
#include <cstring>
#include <immintrin.h>

// Polynomials over GF(2) are stored with the coefficient of x^0 in bit 31, as in the CRC itself. So multiplying by x
// is a shift to the right.
static constexpr u32 POLYNOMIAL = 0xEDB88320;

static constexpr u32 MultiplyByX(u32 value) { return (value >> 1) ^ (value & 1 ? POLYNOMIAL : 0); }

// TABLES[k][b]: how the byte b changes the CRC if k more bytes follow it (slicing-by-8).
static constexpr u32 SLICES = 8;
static constexpr auto CRC_TABLES = [] {
    std::array<std::array<u32, 256>, SLICES> tables = {};
    for (u32 byte = 0; byte < 256; ++byte) {
        u32 crc = byte;
        for (u32 bit = 0; bit < 8; ++bit) crc = MultiplyByX(crc);
        tables[0][byte] = crc;
    }
    for (u32 slice = 1; slice < SLICES; ++slice)
        for (u32 byte = 0; byte < 256; ++byte) {
            const u32 crc = tables[slice - 1][byte];
            tables[slice][byte] = (crc >> 8) ^ tables[0][crc & 0xFF];
        }
    return tables;
}();

// `crc` and the result are the inverted form of the public CRC.
static u32 CalcCrcByTable(u32 crc, const u8 * data, usize bytes) {
    for (; bytes >= SLICES; bytes -= SLICES, data += SLICES) {
        u64 word;
        std::memcpy(&word, data, sizeof(word));
        word ^= crc;
        crc = 0;
        for (u32 slice = 0; slice < SLICES; ++slice)
            crc ^= CRC_TABLES[SLICES - 1 - slice][(word >> (8 * slice)) & 0xFF];
    }
    for (; bytes; --bytes, ++data) crc = (crc >> 8) ^ CRC_TABLES[0][(crc ^ *data) & 0xFF];
    return crc;
}

// Folding: 16 bytes that are D bits ahead of other 16 bytes can be multiplied by x^D and XORed into those; the
// remainder, which is the CRC, stays the same. In this bit order a carry-less product comes out one power too high,
// hence the "- 1".
struct FoldFactors {
    u64 low;   // multiplies the first 8 bytes
    u64 high;  // multiplies the last 8 bytes
};
static constexpr FoldFactors MakeFoldFactors(u32 distanceBytes) {
    u32 powerOfX = 0x80000000;  // x^0
    for (u32 exponent = 0; exponent < 8 * distanceBytes - 1; ++exponent) powerOfX = MultiplyByX(powerOfX);
    const u64 high = u64{powerOfX} << 32;  // x^(8 * distanceBytes - 1)
    for (u32 exponent = 0; exponent < 64; ++exponent) powerOfX = MultiplyByX(powerOfX);
    return {.low = u64{powerOfX} << 32, .high = high};
}

static constexpr u32 LANE_BYTES = 16;
static constexpr u32 LANES = 8;  // independent lanes hide the latency of the multiplication

__attribute__((target("pclmul,avx"))) static inline __m128i FoldLane(__m128i older, __m128i factors,
                                                                     __m128i newer) {
    // 0x00 multiplies the low halves, 0x11 the high halves.
    return _mm_xor_si128(newer, _mm_xor_si128(_mm_clmulepi64_si128(older, factors, 0x00),
                                              _mm_clmulepi64_si128(older, factors, 0x11)));
}

__attribute__((target("pclmul,avx"))) static u32 CrcByFolding(u32 crc, const u8 * data, usize bytes) {
    static constexpr FoldFactors ALL_LANES = MakeFoldFactors(LANES * LANE_BYTES),
                                 ONE_LANE = MakeFoldFactors(LANE_BYTES);
    const auto load = [](const u8 * source) {
        return _mm_loadu_si128(reinterpret_cast<const __m128i *>(source));
    };
    const auto loadFactors = [](FoldFactors pair) {
        return _mm_set_epi64x(static_cast<i64>(pair.high), static_cast<i64>(pair.low));
    };

    __m128i lanes[LANES];
#pragma GCC unroll 8
    for (u32 i = 0; i < LANES; ++i) lanes[i] = load(data + i * LANE_BYTES);
    lanes[0] = _mm_xor_si128(lanes[0], _mm_cvtsi32_si128(static_cast<i32>(crc)));
    data += LANES * LANE_BYTES, bytes -= LANES * LANE_BYTES;

    for (const __m128i allLanes = loadFactors(ALL_LANES); bytes >= LANES * LANE_BYTES;
         data += LANES * LANE_BYTES, bytes -= LANES * LANE_BYTES)
#pragma GCC unroll 8
        for (u32 i = 0; i < LANES; ++i) lanes[i] = FoldLane(lanes[i], allLanes, load(data + i * LANE_BYTES));

    const __m128i oneLane = loadFactors(ONE_LANE);
    __m128i sum = lanes[0];
#pragma GCC unroll 8
    for (u32 i = 1; i < LANES; ++i) sum = FoldLane(sum, oneLane, lanes[i]);
    for (; bytes >= LANE_BYTES; data += LANE_BYTES, bytes -= LANE_BYTES)
        sum = FoldLane(sum, oneLane, load(data));

    u8 remainder[LANE_BYTES];
    _mm_storeu_si128(reinterpret_cast<__m128i *>(remainder), sum);
    return CalcCrcByTable(CalcCrcByTable(0, remainder, LANE_BYTES), data, bytes);
}

u32 Crc32(u32 previousCrc, const void * data, usize bytes) {
    static const bool s_canFold = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("avx");
    ASSERT(data || !bytes);
    const u8 * source = static_cast<const u8 *>(data);
    return ~(s_canFold && bytes >= LANES * LANE_BYTES ? CrcByFolding(~previousCrc, source, bytes)
                                                      : CalcCrcByTable(~previousCrc, source, bytes));
}
