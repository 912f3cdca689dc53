/*
 * Decodes rows of DXT1, DXT3 and DXT5 blocks to ARGB 8888 with AVX2. ImgSimdDecodeDxt selects a
 * DecodeRow by format, which passes eight blocks at a time to DecodeGroup. That builds the
 * palettes of all eight together, then looks up the 16 texels of each block separately. For
 * formats with an alpha half, palette alpha stays 0, so that the decoded alphas can be merged with
 * a bitwise or. An incomplete last group goes through padded buffers on the stack.
 */
#include "base/rtl/mem.h"
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgsimd.h"
#include <algorithm>
#include <immintrin.h>

namespace {

constexpr u32 GROUP_BLOCKS = 8;  // number of blocks whose endpoints fill a vector

struct Palettes {
    // One row per block, aligned because MakePalettes uses aligned stores.
    alignas(32) u32 colors[GROUP_BLOCKS][4];
};

IMG_AVX2_INLINE __m256i Broadcast32(u32 value) { return _mm256_set1_epi32(static_cast<i32>(value)); }

IMG_AVX2_INLINE __m256i Expand565(__m256i color) {  // alpha 0
    __m256i red = _mm256_slli_epi32(_mm256_and_si256(color, Broadcast32(0xF800)), 8);
    __m256i green = _mm256_slli_epi32(_mm256_and_si256(color, Broadcast32(0x07E0)), 5);
    __m256i blue = _mm256_slli_epi32(_mm256_and_si256(color, Broadcast32(0x001F)), 3);
    __m256i high = _mm256_or_si256(_mm256_or_si256(red, green), blue);
    // Fills the low bits of each byte with the upper bits of the field: three bits for red and
    // blue, two for green. Blue 16 becomes 128 + 4 = 132.
    __m256i low = _mm256_or_si256(_mm256_and_si256(_mm256_srli_epi32(high, 5), Broadcast32(0x070007)),
                                  _mm256_and_si256(_mm256_srli_epi32(high, 6), Broadcast32(0x000300)));
    return _mm256_or_si256(high, low);
}

IMG_AVX2_INLINE __m256i InterpolateThird16(__m256i nearColor, __m256i farColor) {  // (2 * near + far + 1) / 3
    __m256i sum = _mm256_add_epi16(_mm256_add_epi16(nearColor, nearColor),
                                   _mm256_add_epi16(farColor, _mm256_set1_epi16(1)));
    // The sum is at most 766, so the rounded factor still gives the exact quotient. Near 255 and
    // far 0 yield 511 / 3 = 170.
    return _mm256_mulhi_epu16(sum, _mm256_set1_epi16(21846));  // 65536 / 3, rounded up
}

// Interpolates each channel at one third of the way from nearColor to farColor.
IMG_AVX2_INLINE __m256i InterpolateThird(__m256i nearColor, __m256i farColor) {
    const __m256i evenBytes = Broadcast32(0x00FF00FF);
    // Splits the bytes into 16-bit elements, because the sums exceed 8 bits. The alpha byte is
    // calculated along with green and stays 0: (0 + 0 + 1) / 3.
    __m256i redBlue =
        InterpolateThird16(_mm256_and_si256(nearColor, evenBytes), _mm256_and_si256(farColor, evenBytes));
    __m256i green = InterpolateThird16(_mm256_srli_epi16(nearColor, 8), _mm256_srli_epi16(farColor, 8));
    return _mm256_or_si256(redBlue, _mm256_slli_epi16(green, 8));
}

// With an alpha half, alpha is 0 in all palette colours. Otherwise it is 255, and 0 for the transparent index 3 of
// three-colour blocks.
IMG_AVX2_INLINE void MakePalettes(__m256i endpoints, bool hasAlphaHalf, Palettes * palettes) {
    __m256i color0 = _mm256_and_si256(endpoints, Broadcast32(0xFFFF));
    __m256i color1 = _mm256_srli_epi32(endpoints, 16);
    // The order of the endpoints selects the block type. Both are zero-extended to 32 bits, so the
    // signed comparison is correct. Equal endpoints give a three-colour block.
    __m256i fourColors = _mm256_cmpgt_epi32(color0, color1);
    __m256i firstColor = Expand565(color0);
    __m256i secondColor = Expand565(color1);
    __m256i middleColor = _mm256_avg_epu8(firstColor, secondColor);
    __m256i thirdColor =
        _mm256_blendv_epi8(middleColor, InterpolateThird(firstColor, secondColor), fourColors);
    __m256i fourthColor =
        _mm256_blendv_epi8(middleColor, InterpolateThird(secondColor, firstColor), fourColors);
    __m256i opaque = Broadcast32(0xFF000000);
    __m256i colors = Broadcast32(0x00FFFFFF);
    thirdColor = _mm256_and_si256(thirdColor, colors);
    fourthColor = _mm256_and_si256(fourthColor, colors);
    if (!hasAlphaHalf) {
        firstColor = _mm256_or_si256(firstColor, opaque);
        secondColor = _mm256_or_si256(secondColor, opaque);
        thirdColor = _mm256_or_si256(thirdColor, opaque);
        // The mask is zero for three-colour blocks, which leaves their fourth colour transparent.
        fourthColor = _mm256_or_si256(fourthColor, _mm256_and_si256(opaque, fourColors));
    }

    // So far each vector holds one palette entry of eight blocks. These steps transpose them, so
    // that the four entries of a block are next to each other.
    __m256i low01 = _mm256_unpacklo_epi32(firstColor, secondColor);  // blocks 0 and 1, 4 and 5
    __m256i high01 = _mm256_unpackhi_epi32(firstColor, secondColor);
    __m256i low23 = _mm256_unpacklo_epi32(thirdColor, fourthColor);
    __m256i high23 = _mm256_unpackhi_epi32(thirdColor, fourthColor);
    __m256i pairs[4] = {_mm256_unpacklo_epi64(low01, low23), _mm256_unpackhi_epi64(low01, low23),
                        _mm256_unpacklo_epi64(high01, high23), _mm256_unpackhi_epi64(high01, high23)};
    for (u32 i = 0; i < 4; i++) {  // block i, and i + 4
        _mm_store_si128(reinterpret_cast<__m128i *>(palettes->colors[i]), _mm256_castsi256_si128(pairs[i]));
        _mm_store_si128(reinterpret_cast<__m128i *>(palettes->colors[i + 4]),
                        _mm256_extracti128_si256(pairs[i], 1));
    }
}

// Weights that derive the eight alphas of an interpolated half from its two endpoints.
struct AlphaMode {
    // For each index, the weights of the first and the second endpoint.
    alignas(32) i16 weights[8][2];
    u16 rounding;
    u16 reciprocal;                // 65536 / 7 or 5
    alignas(32) u32 constants[8];  // constant alphas, which are not interpolated
};

// Indices 6 and 7 have no weights: (0 + 2) / 5 is 0, and the constants add alpha 0 and 255.
constexpr AlphaMode SIX_VALUES = {{{5, 0}, {0, 5}, {4, 1}, {3, 2}, {2, 3}, {1, 4}, {0, 0}, {0, 0}},
                                  2,
                                  13108,
                                  {0, 0, 0, 0, 0, 0, 0, 0xFF000000}};
constexpr AlphaMode EIGHT_VALUES = {
    {{7, 0}, {0, 7}, {6, 1}, {5, 2}, {4, 3}, {3, 4}, {2, 5}, {1, 6}}, 3, 9363, {}};

struct Texels {
    __m256i upper, lower;  // two rows each
};

IMG_AVX2_INLINE Texels DecodeInterpolatedAlpha(u64 alphaHalf) {
    u32 alpha0 = alphaHalf & 0xFF;
    u32 alpha1 = alphaHalf >> 8 & 0xFF;
    // Equal alphas select the mode with six interpolated values.
    const AlphaMode & mode = alpha0 > alpha1 ? EIGHT_VALUES : SIX_VALUES;
    // Each element contains both endpoints as 16-bit halves, so one instruction calculates the
    // weighted sums for all eight indices.
    __m256i sums = _mm256_madd_epi16(Broadcast32(alpha0 | alpha1 << 16),
                                     _mm256_load_si256(reinterpret_cast<const __m256i *>(mode.weights)));
    // Example: alphas 200 and 60 at index 2 give (6 * 200 + 60 + 3) / 7 = 180. The reciprocals are
    // rounded up, and the sums are small enough for exact quotients.
    __m256i values =
        _mm256_mulhi_epu16(_mm256_add_epi32(sums, Broadcast32(mode.rounding)), Broadcast32(mode.reciprocal));
    __m256i palette = _mm256_or_si256(_mm256_slli_epi32(values, 24),
                                      _mm256_load_si256(reinterpret_cast<const __m256i *>(mode.constants)));

    const __m256i shifts = _mm256_setr_epi32(0, 3, 6, 9, 12, 15, 18, 21);
    // The 48 index bits start at bit 16, three per texel; eight texels, or two rows, take 24 bits.
    // The bits above each index need no mask, because the permutation only uses the lowest three.
    __m256i upper = _mm256_srlv_epi32(Broadcast32(static_cast<u32>(alphaHalf >> 16)), shifts);
    __m256i lower = _mm256_srlv_epi32(Broadcast32(static_cast<u32>(alphaHalf >> 40)), shifts);
    return {_mm256_permutevar8x32_epi32(palette, upper), _mm256_permutevar8x32_epi32(palette, lower)};
}

IMG_AVX2_INLINE __m256i ExpandNibbles(u32 nibbles) {
    const __m256i shifts = _mm256_setr_epi32(0, 4, 8, 12, 16, 20, 24, 28);
    // The left shift removes all other nibbles and puts this one at the top. The next line repeats
    // it below, so 0xA becomes alpha 0xAA.
    __m256i alphas = _mm256_slli_epi32(_mm256_srlv_epi32(Broadcast32(nibbles), shifts), 28);
    return _mm256_or_si256(alphas, _mm256_srli_epi32(alphas, 4));
}

IMG_AVX2_INLINE Texels DecodeExplicitAlpha(u64 alphaHalf) {
    return {ExpandNibbles(static_cast<u32>(alphaHalf)), ExpandNibbles(static_cast<u32>(alphaHalf >> 32))};
}

IMG_AVX2_INLINE void StoreTexels(u8 * dest, usize pitch, const Texels & texels) {
    __m128i rows[4] = {_mm256_castsi256_si128(texels.upper), _mm256_extracti128_si256(texels.upper, 1),
                       _mm256_castsi256_si128(texels.lower), _mm256_extracti128_si256(texels.lower, 1)};
    for (u32 y = 0; y < 4; y++) _mm_storeu_si128(reinterpret_cast<__m128i *>(dest + y * pitch), rows[y]);
}

template <GrFormat FORMAT>
IMG_AVX2_INLINE void DecodeGroup(u8 * dest, usize pitch, const u8 * blocks) {
    constexpr bool HAS_ALPHA_HALF = FORMAT != GR_FORMAT_DXT1;
    constexpr u32 BLOCK_BYTES = HAS_ALPHA_HALF ? 16 : 8;
    // The colour half is the last 8 bytes of a block: two endpoints, then 32 bits of indices. In
    // DXT1 it is the whole block.
    const u8 * colorHalves = blocks + BLOCK_BYTES - 8;
    alignas(32) u32 endpoints[GROUP_BLOCKS];
    for (u32 i = 0; i < GROUP_BLOCKS; i++) endpoints[i] = MemLoad<u32>(colorHalves + i * BLOCK_BYTES);
    Palettes palettes;
    MakePalettes(_mm256_load_si256(reinterpret_cast<const __m256i *>(endpoints)), HAS_ALPHA_HALF, &palettes);

    const __m256i upperShifts = _mm256_setr_epi32(0, 2, 4, 6, 8, 10, 12, 14);
    const __m256i lowerShifts = _mm256_setr_epi32(16, 18, 20, 22, 24, 26, 28, 30);
    for (u32 i = 0; i < GROUP_BLOCKS; i++) {
        // Both lanes need a copy of the palette, because the lookup works within lanes. It only
        // uses the lowest two bits of each shifted element, so the indices need no mask.
        __m256 palette = _mm256_broadcast_ps(reinterpret_cast<const __m128 *>(palettes.colors[i]));
        __m256i indices = Broadcast32(MemLoad<u32>(colorHalves + i * BLOCK_BYTES + 4));
        Texels texels = {
            _mm256_castps_si256(_mm256_permutevar_ps(palette, _mm256_srlv_epi32(indices, upperShifts))),
            _mm256_castps_si256(_mm256_permutevar_ps(palette, _mm256_srlv_epi32(indices, lowerShifts)))};
        if constexpr (HAS_ALPHA_HALF) {
            u64 alphaHalf = MemLoad<u64>(blocks + i * BLOCK_BYTES);
            Texels alphas = FORMAT == GR_FORMAT_DXT3 ? DecodeExplicitAlpha(alphaHalf)
                                                     : DecodeInterpolatedAlpha(alphaHalf);
            texels = {_mm256_or_si256(texels.upper, alphas.upper),
                      _mm256_or_si256(texels.lower, alphas.lower)};
        }
        // A block is four pixels wide, which are 16 bytes in each row.
        StoreTexels(dest + i * 16, pitch, texels);
    }
}

template <GrFormat FORMAT>
IMG_AVX2 void DecodeRow(u8 * dest, usize pitch, const u8 * blocks, u32 count) {
    constexpr u32 BLOCK_BYTES = FORMAT == GR_FORMAT_DXT1 ? 8 : 16;
    for (; count >= GROUP_BLOCKS;
         count -= GROUP_BLOCKS, dest += GROUP_BLOCKS * 16, blocks += GROUP_BLOCKS * BLOCK_BYTES)
        DecodeGroup<FORMAT>(dest, pitch, blocks);
    if (!count) return;
    // DecodeGroup always reads and writes eight blocks, which would exceed both buffers here. With
    // 11 blocks, three remain: they are decoded next to five zero blocks, and only their 48 bytes
    // per row are copied.
    u8 paddedBlocks[GROUP_BLOCKS * BLOCK_BYTES] = {};
    u8 pixels[4][GROUP_BLOCKS * 16];
    std::copy_n(blocks, count * BLOCK_BYTES, paddedBlocks);
    DecodeGroup<FORMAT>(pixels[0], sizeof pixels[0], paddedBlocks);
    for (u32 y = 0; y < 4; y++) std::copy_n(pixels[y], count * 16, dest + y * pitch);
}

}  // namespace

// Writes four full rows of count * 4 pixels without clipping, so dest must have room for them even
// if the image ends within a block.
bool ImgSimdDecodeDxt(GrFormat format, u8 * dest, usize pitch, const u8 * blocks, u32 count) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return false;
    switch (format) {
    case GR_FORMAT_DXT1: DecodeRow<GR_FORMAT_DXT1>(dest, pitch, blocks, count); return true;
    case GR_FORMAT_DXT3: DecodeRow<GR_FORMAT_DXT3>(dest, pitch, blocks, count); return true;
    case GR_FORMAT_DXT5: DecodeRow<GR_FORMAT_DXT5>(dest, pitch, blocks, count); return true;
    default: return false;
    }
}
