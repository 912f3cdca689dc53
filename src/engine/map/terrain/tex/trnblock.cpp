#include "engine/map/terrain/tex/trnblock.h"
#include <algorithm>
#include <array>
#include <smmintrin.h>

const TrnAlphaBlock g_trnClearBlock = {};

constexpr u64 OPAQUE = ~0ull;

namespace {
struct Texels {  // one byte per texel, in block order; blue and red 0 to 31, green 0 to 63
    __m128i blue;
    __m128i green;
    __m128i red;
};

// Expands the four 2-bit codes of a byte to one byte each.
constexpr auto UNPACKED_CODES = [] {
    std::array<u32, 256> codes = {};
    for (u32 i = 0; i < 256; ++i) codes[i] = (i & 3) | (i >> 2 & 3) << 8 | (i >> 4 & 3) << 16 | i >> 6 << 24;
    return codes;
}();

// Always uses a palette of four colours, also where DXT1 would have a transparent one.
Texels Decode(const TrnColorBlock & block) {
    const auto channels = [](u32 color) {
        return static_cast<i64>((color & 31) | u64{color >> 5 & 63} << 16 | u64{color >> 11} << 32);
    };
    const __m128i endpoints = _mm_set_epi64x(channels(block.colors[1]), channels(block.colors[0]));
    // (2 a + b + 1) / 3, for both ends. The shuffle 0x4E swaps them; 0x5556 is a third of 65536.
    const __m128i thirds = _mm_mulhi_epu16(
        _mm_add_epi16(_mm_add_epi16(_mm_add_epi16(endpoints, endpoints), _mm_shuffle_epi32(endpoints, 0x4E)),
                      _mm_set1_epi16(1)),
        _mm_set1_epi16(0x5556));
    const __m128i palette = _mm_packus_epi16(endpoints, thirds);  // one byte per channel, four per colour
    const __m128i code = _mm_set_epi32(static_cast<i32>(UNPACKED_CODES[block.codes >> 24]),
                                       static_cast<i32>(UNPACKED_CODES[block.codes >> 16 & 0xFF]),
                                       static_cast<i32>(UNPACKED_CODES[block.codes >> 8 & 0xFF]),
                                       static_cast<i32>(UNPACKED_CODES[block.codes & 0xFF]));
    const __m128i offset = _mm_slli_epi16(code, 2);
    return {_mm_shuffle_epi8(palette, offset),
            _mm_shuffle_epi8(palette, _mm_or_si128(offset, _mm_set1_epi8(1))),
            _mm_shuffle_epi8(palette, _mm_or_si128(offset, _mm_set1_epi8(2)))};
}

// Returns one byte per texel.
__m128i DecodeAlpha(u64 alpha) {
    const __m128i lowNibbles = _mm_set1_epi8(15), packed = _mm_cvtsi64_si128(static_cast<i64>(alpha));
    const __m128i nibbles = _mm_unpacklo_epi8(_mm_and_si128(packed, lowNibbles),
                                              _mm_and_si128(_mm_srli_epi16(packed, 4), lowNibbles));
    return _mm_or_si128(nibbles, _mm_slli_epi16(nibbles, 4));
}

__m128i Blend(__m128i bottom, __m128i top, __m128i alpha) {
    const __m128i inverse = _mm_xor_si128(alpha, _mm_set1_epi8(-1));
    const __m128i reciprocalOf255 = _mm_set1_epi16(258);
    // Interleaves the weights and the channels that they apply to.
    const __m128i low = _mm_maddubs_epi16(_mm_unpacklo_epi8(alpha, inverse), _mm_unpacklo_epi8(top, bottom));
    const __m128i high = _mm_maddubs_epi16(_mm_unpackhi_epi8(alpha, inverse), _mm_unpackhi_epi8(top, bottom));
    return _mm_packus_epi16(_mm_mulhi_epu16(low, reciprocalOf255), _mm_mulhi_epu16(high, reciprocalOf255));
}

struct Extreme {
    u32 key;
    u32 texel;
};
Extreme FindMin(__m128i low, __m128i high) {
    // _mm_minpos_epu16 returns the smallest value in the low 16 bits, and its index in the next ones.
    const u32 a = static_cast<u32>(_mm_cvtsi128_si32(_mm_minpos_epu16(low)));
    const u32 b = static_cast<u32>(_mm_cvtsi128_si32(_mm_minpos_epu16(high)));
    return (b & 0xFFFF) < (a & 0xFFFF) ? Extreme{b & 0xFFFF, (b >> 16) + 8} : Extreme{a & 0xFFFF, a >> 16};
}

// 3 / range as a fixed-point number. Multiplied by a key's distance from the darkest, it gives a step from 0 to 3.
constexpr u32 KEY_SHIFT = 12;
constexpr u32 MAX_KEYS = 440;
constexpr auto STEP_SCALES = [] {
    std::array<u16, MAX_KEYS> steps = {};
    for (u32 i = 1; i < MAX_KEYS; ++i) steps[i] = static_cast<u16>((3 * (1 << KEY_SHIFT) + i / 2) / i);
    return steps;
}();

// Finds the darkest and the brightest texel, and expresses the others as steps between them. The key is mostly
// brightness.
TrnColorBlock Encode(const Texels & texels) {
    const __m128i zero = _mm_setzero_si128(), weights = _mm_set1_epi16(5 << 8 | 1);
    const auto key = [&](__m128i blueGreen, __m128i red) {
        return _mm_add_epi16(_mm_maddubs_epi16(blueGreen, weights), _mm_mullo_epi16(red, _mm_set1_epi16(3)));
    };
    const __m128i low =
        key(_mm_unpacklo_epi8(texels.blue, texels.green), _mm_unpacklo_epi8(texels.red, zero));
    const __m128i high =
        key(_mm_unpackhi_epi8(texels.blue, texels.green), _mm_unpackhi_epi8(texels.red, zero));
    const __m128i allBits = _mm_set1_epi16(-1);
    const Extreme dark = FindMin(low, high);
    const Extreme bright = FindMin(_mm_xor_si128(low, allBits), _mm_xor_si128(high, allBits));
    const u32 range = 0xFFFF - bright.key - dark.key;

    alignas(16) u8 blue[16], green[16], red[16];
    _mm_store_si128(reinterpret_cast<__m128i *>(blue), texels.blue);
    _mm_store_si128(reinterpret_cast<__m128i *>(green), texels.green);
    _mm_store_si128(reinterpret_cast<__m128i *>(red), texels.red);
    const auto color = [&](u32 i) { return static_cast<u16>(blue[i] | green[i] << 5 | red[i] << 11); };
    const u16 darkColor = color(dark.texel), brightColor = color(bright.texel);
    if (!range) return {{darkColor, darkColor}, 0};

    const __m128i darkKey = _mm_set1_epi16(static_cast<i16>(dark.key));
    const __m128i scale = _mm_set1_epi16(static_cast<i16>(STEP_SCALES[range]));
    const __m128i half = _mm_set1_epi16(1 << (KEY_SHIFT - 1));
    const auto toSteps = [&](__m128i keys) {
        return _mm_srli_epi16(_mm_add_epi16(_mm_mullo_epi16(_mm_sub_epi16(keys, darkKey), scale), half),
                              KEY_SHIFT);
    };
    // In DXT1, colours in descending order select the palette of four.
    const bool isDarkFirst = darkColor > brightColor;
    const __m128i stepToCode = _mm_cvtsi32_si128(isDarkFirst ? 0x01030200 : 0x00020301);
    const __m128i codes = _mm_shuffle_epi8(stepToCode, _mm_packus_epi16(toSteps(low), toSteps(high)));
    const __m128i pairs = _mm_maddubs_epi16(codes, _mm_set1_epi16(4 << 8 | 1));
    const __m128i quads = _mm_madd_epi16(pairs, _mm_set1_epi32(16 << 16 | 1));
    const __m128i packed = _mm_shuffle_epi8(quads, _mm_cvtsi32_si128(0x0C080400));
    return {{std::max(darkColor, brightColor), std::min(darkColor, brightColor)},
            static_cast<u32>(_mm_cvtsi128_si32(packed))};
}

// In DXT3 the two colours may be in any order, but in DXT1 ascending order means that some texels are transparent.
TrnColorBlock ToOpaqueBlock(const TrnColorBlock & block) {
    if (block.colors[0] > block.colors[1]) return block;
    if (block.colors[0] == block.colors[1]) return {{block.colors[0], block.colors[0]}, 0};
    constexpr u32 SWAP_ENDPOINTS = 0x55555555;  // in the codes
    return {{block.colors[1], block.colors[0]}, block.codes ^ SWAP_ENDPOINTS};
}
}  // namespace

TrnColorBlock TrnBlockCompose(const TrnAlphaBlock * const (&layers)[TRN_BLOCK_LAYERS]) {
    u32 first = TRN_BLOCK_LAYERS - 1, last = TRN_BLOCK_LAYERS - 1;
    while (last && !layers[last]->alpha) --last;
    for (first = last; first && layers[first]->alpha != OPAQUE;) --first;
    if (first == last) return ToOpaqueBlock(layers[first]->color);

    Texels texels = Decode(layers[first]->color);
    for (u32 i = first + 1; i <= last; ++i) {
        if (!layers[i]->alpha) continue;
        const Texels top = Decode(layers[i]->color);
        const __m128i alpha = DecodeAlpha(layers[i]->alpha);
        texels = {Blend(texels.blue, top.blue, alpha), Blend(texels.green, top.green, alpha),
                  Blend(texels.red, top.red, alpha)};
    }
    return Encode(texels);
}

TrnColorBlock TrnBlockReduce(const TrnColorBlock (&upper)[2], const TrnColorBlock (&lower)[2]) {
    const Texels quarters[4] = {Decode(upper[0]), Decode(upper[1]), Decode(lower[0]), Decode(lower[1])};
    const auto reduce = [&](__m128i Texels::* channel) {
        const __m128i ones = _mm_set1_epi8(1);
        __m128i means[4];  // two words per row, for the two rows of each quarter
        for (u32 i = 0; i < 4; ++i) {
            // Two per row, for four rows.
            const __m128i pairs = _mm_maddubs_epi16(quarters[i].*channel, ones);
            const __m128i sums = _mm_add_epi16(pairs, _mm_srli_epi64(pairs, 32));
            // Rounded, because truncation would darken each level.
            means[i] = _mm_srli_epi16(_mm_add_epi16(_mm_shuffle_epi32(sums, 0x08), _mm_set1_epi16(2)), 2);
        }
        return _mm_packus_epi16(_mm_unpacklo_epi32(means[0], means[1]),
                                _mm_unpacklo_epi32(means[2], means[3]));
    };
    return Encode({reduce(&Texels::blue), reduce(&Texels::green), reduce(&Texels::red)});
}
