/*
 * Decodes a row of DXT1, DXT3 or DXT5 blocks into four rows of 32-bit pixels with AVX2, eight
 * blocks at a time. The entry point checks the processor and picks a row decoder by format; that
 * one runs over whole groups and sends a shorter last group through buffers of its own. For a
 * group, the end colours are first expanded together into eight palettes held in memory. Each
 * block then looks up its sixteen texels in its palette, ORs in alphas if it has an alpha half,
 * and is stored as a 4 by 4 square.
 */
#include "base/rtl/mem.h"
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgwide.h"
#include <algorithm>
#include <immintrin.h>

namespace {

constexpr u32 GROUP = 8;  // blocks whose end colours fill a vector

// One row per block, indexed by the two-bit texel index. A row is 16 bytes, so with this alignment
// each can be written by an aligned 128-bit store.
struct Palettes {
    alignas(32) u32 colors[GROUP][4];
};

IMG_AVX2_INLINE __m256i Dwords(u32 value) { return _mm256_set1_epi32(static_cast<i32>(value)); }

IMG_AVX2_INLINE __m256i From565(__m256i color) {  // alpha 0
    // Each field moves to the top of its byte: red to bits 19-23, green to 10-15, blue to 3-7.
    __m256i red = _mm256_slli_epi32(_mm256_and_si256(color, Dwords(0xF800)), 8);
    __m256i green = _mm256_slli_epi32(_mm256_and_si256(color, Dwords(0x07E0)), 5);
    __m256i blue = _mm256_slli_epi32(_mm256_and_si256(color, Dwords(0x001F)), 3);
    __m256i high = _mm256_or_si256(_mm256_or_si256(red, green), blue);
    // The top bits of each field are repeated in the free low bits, three for red and blue and two
    // for green, so that full intensity gives 255: 0xF800 becomes 0xF80000, then 0xFF0000.
    __m256i low = _mm256_or_si256(_mm256_and_si256(_mm256_srli_epi32(high, 5), Dwords(0x070007)),
                                  _mm256_and_si256(_mm256_srli_epi32(high, 6), Dwords(0x000300)));
    return _mm256_or_si256(high, low);
}

// The high half of a product with 21846, which is 65536 / 3 rounded up, is the exact quotient
// here, since sums reach only 766. With near 255 and far 0 the sum is 511 and the result 170.
IMG_AVX2_INLINE __m256i ThirdOfWords(__m256i near, __m256i far) {  // (2 * near + far + 1) / 3
    __m256i sum = _mm256_add_epi16(_mm256_add_epi16(near, near), _mm256_add_epi16(far, _mm256_set1_epi16(1)));
    return _mm256_mulhi_epu16(sum, _mm256_set1_epi16(21846));
}

// Bytes are widened to words in two passes, as the sums don't fit in a byte. The second pass also
// carries alpha, which is 0 in both inputs and stays 0, because 1 / 3 rounds down.
IMG_AVX2_INLINE __m256i Third(__m256i near, __m256i far) {  // of every channel
    const __m256i even = Dwords(0x00FF00FF);
    __m256i redBlue = ThirdOfWords(_mm256_and_si256(near, even), _mm256_and_si256(far, even));
    __m256i green = ThirdOfWords(_mm256_srli_epi16(near, 8), _mm256_srli_epi16(far, 8));
    return _mm256_or_si256(redBlue, _mm256_slli_epi16(green, 8));
}

// Alpha is 255, and 0 for the last colour of three; all zero with an alpha half.
IMG_AVX2_INLINE void MakePalettes(__m256i ends, bool hasAlphaHalf, Palettes * palettes) {
    __m256i color0 = _mm256_and_si256(ends, Dwords(0xFFFF));
    __m256i color1 = _mm256_srli_epi32(ends, 16);
    // The signed comparison is right because both values are 16 bits extended with zeros.
    __m256i fourColors = _mm256_cmpgt_epi32(color0, color1);
    __m256i first = From565(color0);
    __m256i second = From565(color1);
    // The average rounds up: 0 and 255 give 128.
    __m256i middle = _mm256_avg_epu8(first, second);
    __m256i third = _mm256_blendv_epi8(middle, Third(first, second), fourColors);
    __m256i fourth = _mm256_blendv_epi8(middle, Third(second, first), fourColors);
    __m256i opaque = Dwords(0xFF000000);
    __m256i colors = Dwords(0x00FFFFFF);
    third = _mm256_and_si256(third, colors);
    fourth = _mm256_and_si256(fourth, colors);
    // With an alpha half the top byte has to stay zero, because DecodeGroup ORs the alphas into
    // it.
    if (!hasAlphaHalf) {
        first = _mm256_or_si256(first, opaque);
        second = _mm256_or_si256(second, opaque);
        third = _mm256_or_si256(third, opaque);
        fourth = _mm256_or_si256(fourth, _mm256_and_si256(opaque, fourColors));
    }

    // A 4 by 4 transposition within each 128-bit lane: from one vector per palette entry to one
    // palette per block.
    __m256i low01 = _mm256_unpacklo_epi32(first, second);  // blocks 0 and 1, 4 and 5
    __m256i high01 = _mm256_unpackhi_epi32(first, second);
    __m256i low23 = _mm256_unpacklo_epi32(third, fourth);
    __m256i high23 = _mm256_unpackhi_epi32(third, fourth);
    __m256i pairs[4] = {_mm256_unpacklo_epi64(low01, low23), _mm256_unpackhi_epi64(low01, low23),
                        _mm256_unpacklo_epi64(high01, high23), _mm256_unpackhi_epi64(high01, high23)};
    for (u32 i = 0; i < 4; i++) {  // block i, and i + 4
        _mm_store_si128(reinterpret_cast<__m128i *>(palettes->colors[i]), _mm256_castsi256_si128(pairs[i]));
        _mm_store_si128(reinterpret_cast<__m128i *>(palettes->colors[i + 4]),
                        _mm256_extracti128_si256(pairs[i], 1));
    }
}

// How the eight alphas of an interpolated half come from its two end values.
struct AlphaMode {
    alignas(32) i16 weights[8][2];
    u16 rounding;
    u16 reciprocal;            // 65536 / 7 or 5
    alignas(32) u32 added[8];  // what stands for itself
};

// Indices 6 and 7 have no weights: 6 gives 0, as the rounding alone divides to 0, and 7 gets its
// 255 from `added`.
constexpr AlphaMode SIX_VALUES = {{{5, 0}, {0, 5}, {4, 1}, {3, 2}, {2, 3}, {1, 4}, {0, 0}, {0, 0}},
                                  2,
                                  13108,
                                  {0, 0, 0, 0, 0, 0, 0, 0xFF000000}};
constexpr AlphaMode EIGHT_VALUES = {
    {{7, 0}, {0, 7}, {6, 1}, {5, 2}, {4, 3}, {3, 4}, {2, 5}, {1, 6}}, 3, 9363, {}};

struct Texels {
    __m256i upper, lower;  // two rows each
};

// Two end bytes come first, then sixteen three-bit indices. With ends 255 and 0, index 2 gives 6 *
// 255 + 3 = 1533, and 1533 * 9363 / 65536 is 219.
IMG_AVX2_INLINE Texels InterpolatedAlpha(u64 half) {
    u32 alpha0 = half & 0xFF;
    u32 alpha1 = half >> 8 & 0xFF;
    // Equal ends take the six-value mode.
    const AlphaMode & mode = alpha0 > alpha1 ? EIGHT_VALUES : SIX_VALUES;
    // The multiply-add pairs alpha0 in the low word with the first weight and alpha1 in the high
    // word with the second.
    __m256i sums = _mm256_madd_epi16(Dwords(alpha0 | alpha1 << 16),
                                     _mm256_load_si256(reinterpret_cast<const __m256i *>(mode.weights)));
    __m256i values =
        _mm256_mulhi_epu16(_mm256_add_epi32(sums, Dwords(mode.rounding)), Dwords(mode.reciprocal));
    __m256i palette = _mm256_or_si256(_mm256_slli_epi32(values, 24),
                                      _mm256_load_si256(reinterpret_cast<const __m256i *>(mode.added)));

    // Eight indices take 24 bits, so the lower rows start at bit 16 + 24 = 40. The permutation
    // reads only the low three bits of each element, so the bits above need no mask.
    const __m256i places = _mm256_setr_epi32(0, 3, 6, 9, 12, 15, 18, 21);
    __m256i upper = _mm256_srlv_epi32(Dwords(static_cast<u32>(half >> 16)), places);
    __m256i lower = _mm256_srlv_epi32(Dwords(static_cast<u32>(half >> 40)), places);
    return {_mm256_permutevar8x32_epi32(palette, upper), _mm256_permutevar8x32_epi32(palette, lower)};
}

IMG_AVX2_INLINE __m256i ExplicitAlphas(u32 nibbles) {
    const __m256i places = _mm256_setr_epi32(0, 4, 8, 12, 16, 20, 24, 28);
    // The shift to the top drops the neighbouring nibbles; the copy four bits lower widens the
    // value to a byte, so 0xA becomes 0xAA.
    __m256i alphas = _mm256_slli_epi32(_mm256_srlv_epi32(Dwords(nibbles), places), 28);
    return _mm256_or_si256(alphas, _mm256_srli_epi32(alphas, 4));
}

IMG_AVX2_INLINE Texels ExplicitAlpha(u64 half) {
    return {ExplicitAlphas(static_cast<u32>(half)), ExplicitAlphas(static_cast<u32>(half >> 32))};
}

IMG_AVX2_INLINE void StoreTexels(u8 * dest, usize pitch, const Texels & texels) {
    __m128i rows[4] = {_mm256_castsi256_si128(texels.upper), _mm256_extracti128_si256(texels.upper, 1),
                       _mm256_castsi256_si128(texels.lower), _mm256_extracti128_si256(texels.lower, 1)};
    // Unaligned stores, since neither `dest` nor `pitch` has to be a multiple of 16.
    for (u32 y = 0; y < 4; y++) _mm_storeu_si128(reinterpret_cast<__m128i *>(dest + y * pitch), rows[y]);
}

template <GrFormat FORMAT>
IMG_AVX2_INLINE void DecodeGroup(u8 * dest, usize pitch, const u8 * blocks) {
    constexpr bool HAS_ALPHA_HALF = FORMAT != GR_FORMAT_DXT1;
    constexpr u32 BYTES = HAS_ALPHA_HALF ? 16 : 8;
    // The colour half is the last 8 bytes of a block: two end colours, then 32 bits of indices.
    const u8 * halves = blocks + BYTES - 8;
    alignas(32) u32 ends[GROUP];
    for (u32 i = 0; i < GROUP; i++) ends[i] = MemLoad<u32>(halves + i * BYTES);
    Palettes palettes;
    MakePalettes(_mm256_load_si256(reinterpret_cast<const __m256i *>(ends)), HAS_ALPHA_HALF, &palettes);

    const __m256i upperPlaces = _mm256_setr_epi32(0, 2, 4, 6, 8, 10, 12, 14);
    const __m256i lowerPlaces = _mm256_setr_epi32(16, 18, 20, 22, 24, 26, 28, 30);
    for (u32 i = 0; i < GROUP; i++) {
        // The permutation below picks within a 128-bit lane, so both lanes need the palette. It
        // looks at the low two bits of each element, which again saves a mask.
        __m256 palette = _mm256_broadcast_ps(reinterpret_cast<const __m128 *>(palettes.colors[i]));
        __m256i indices = Dwords(MemLoad<u32>(halves + i * BYTES + 4));
        Texels texels = {
            _mm256_castps_si256(_mm256_permutevar_ps(palette, _mm256_srlv_epi32(indices, upperPlaces))),
            _mm256_castps_si256(_mm256_permutevar_ps(palette, _mm256_srlv_epi32(indices, lowerPlaces)))};
        if constexpr (HAS_ALPHA_HALF) {
            u64 half = MemLoad<u64>(blocks + i * BYTES);
            Texels alphas = FORMAT == GR_FORMAT_DXT3 ? ExplicitAlpha(half) : InterpolatedAlpha(half);
            texels = {_mm256_or_si256(texels.upper, alphas.upper),
                      _mm256_or_si256(texels.lower, alphas.lower)};
        }
        StoreTexels(dest + i * 16, pitch, texels);
    }
}

template <GrFormat FORMAT>
IMG_AVX2 void DecodeRow(u8 * dest, usize pitch, const u8 * blocks, u32 count) {
    constexpr u32 BYTES = FORMAT == GR_FORMAT_DXT1 ? 8 : 16;
    for (; count >= GROUP; count -= GROUP, dest += GROUP * 16, blocks += GROUP * BYTES)
        DecodeGroup<FORMAT>(dest, pitch, blocks);
    if (!count) return;
    // DecodeGroup reads and writes a whole group, which would run past the ends of a shorter one.
    // With 11 DXT1 blocks, 8 go straight to `dest`; the other 3 are copied as 24 bytes, padded
    // with zeros, and 48 bytes of each decoded row are kept.
    u8 rest[GROUP * BYTES] = {};
    u8 pixels[4][GROUP * 16];
    std::copy_n(blocks, count * BYTES, rest);
    DecodeGroup<FORMAT>(pixels[0], sizeof pixels[0], rest);
    for (u32 y = 0; y < 4; y++) std::copy_n(pixels[y], count * 16, dest + y * pitch);
}

}  // namespace

bool ImgWideDecodeDxt(GrFormat format, u8 * dest, usize pitch, const u8 * blocks, u32 count) {
    // Has to come before the decoders, whose AVX2 instructions a processor without them can't
    // execute.
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return false;
    switch (format) {
    case GR_FORMAT_DXT1: DecodeRow<GR_FORMAT_DXT1>(dest, pitch, blocks, count); return true;
    case GR_FORMAT_DXT3: DecodeRow<GR_FORMAT_DXT3>(dest, pitch, blocks, count); return true;
    case GR_FORMAT_DXT5: DecodeRow<GR_FORMAT_DXT5>(dest, pitch, blocks, count); return true;
    default: return false;
    }
}
