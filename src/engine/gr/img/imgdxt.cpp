/*
 * Encodes and decodes DXT blocks of 4x4 pixels, which have blue in the lowest byte and alpha in
 * the highest. ImgDxtEncodeBlock writes an alpha half if the coding has one, then a colour half.
 * The colour search fits a line through the block's colours in YCbCr, takes its ends as endpoints
 * and changes them step by step while the error falls. It measures errors with the same palette
 * function that decoding uses. Codings that scale colours by alpha do so with the decoded alpha,
 * so the alpha half must come first. Blocks of one colour get their endpoints directly, without a
 * search.
 */
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgprec.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <smmintrin.h>

namespace {

constexpr u32 BLOCK_TEXELS = 16;

// Indexed by the distance from GR_FORMAT_DXT1, so the rows must keep the order of the GrFormat
// values.
constexpr ImgDxtCoding CODINGS[] = {
    {IMG_DXT_ALPHA_1BIT, IMG_DXT_COLOR_PLAIN},                  // DXT1
    {IMG_DXT_ALPHA_EXPLICIT, IMG_DXT_COLOR_PREMULTIPLIED},      // DXT2
    {IMG_DXT_ALPHA_EXPLICIT, IMG_DXT_COLOR_PLAIN},              // DXT3
    {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_PREMULTIPLIED},  // DXT4
    {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_PLAIN},          // DXT5
    {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_NONE},           // DXTA
    {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_SCALED},         // DXTL
    {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_PLAIN},          // DXTN
};

constexpr u32 Blue(u32 pixel) { return pixel & 0xFF; }
constexpr u32 Green(u32 pixel) { return pixel >> 8 & 0xFF; }
constexpr u32 Red(u32 pixel) { return pixel >> 16 & 0xFF; }
constexpr u32 Alpha(u32 pixel) { return pixel >> 24; }
constexpr u32 Rgb(u32 red, u32 green, u32 blue) { return red << 16 | green << 8 | blue; }
constexpr u32 Make565(u32 red, u32 green, u32 blue) { return red << 11 | green << 5 | blue; }

// Keeps alpha. The function must return at most 255, or its result would spill into the
// neighbouring channel.
template <class Change>  // u32 Change(u32 channel)
u32 MapColorChannels(u32 pixel, Change change) {
    return (pixel & 0xFF000000) | Rgb(change(Red(pixel)), change(Green(pixel)), change(Blue(pixel)));
}

// --- YCbCr colours, 24 bits per channel, for perceptual distances ------------------------------------

struct Ycc {
    // Each is in the range 0 to 2^24 - 1, with 16 bits below the 8-bit channel value.
    u32 y, cb, cr;
};

// RGB colour with 8 bits per channel.
struct Rgb24 {
    u32 red, green, blue;
};

// Takes 32 fractional bits: 16 from the colour and 16 from the factors. Results outside the RGB
// range are clamped, since not every YCbCr triple is an RGB colour.
u32 ShiftAndClamp(i64 value) { return static_cast<u32>(std::clamp<i64>(value >> 32, 0, 255)); }

Rgb24 DxtYccToRgb(const Ycc & color) {
    // BT.709. All factors are in units of 1 / 65536.
    constexpr i64 RED_OFFSET = 0xC9'8E600000, GREEN_OFFSET = 0x53'E8400000, BLUE_OFFSET = 0xED'86500000;
    // Luma has the factor 1.0, which is 65536. The offsets remove the chroma midpoint of about
    // 2^23, already multiplied by the factors. Products reach about 2^41 and need 64 bits.
    i64 y = i64{color.y} * 65536;
    i64 cb = color.cb;
    i64 cr = color.cr;
    return {ShiftAndClamp(y + 103197 * cr - RED_OFFSET),
            ShiftAndClamp(y - 12272 * cb - 30688 * cr + GREEN_OFFSET),
            ShiftAndClamp(y + 121613 * cb - BLUE_OFFSET)};
}

// Four colours. Luma is doubled, because it has twice the weight in distances.
struct Ycc4 {
    __m128i y2, cb, cr;
};

Ycc4 ToYcc(__m128i pixels) {
    auto multiply = [](__m128i channel, i32 factor) {
        return _mm_mullo_epi32(channel, _mm_set1_epi32(factor));
    };
    __m128i byteMask = _mm_set1_epi32(0xFF);
    // BT.709. All factors are in units of 1 / 65536.
    __m128i chromaOffset = _mm_set1_epi32(8388480);
    __m128i blue = _mm_and_si128(pixels, byteMask);
    __m128i green = _mm_and_si128(_mm_srli_epi32(pixels, 8), byteMask);
    __m128i red = _mm_and_si128(_mm_srli_epi32(pixels, 16), byteMask);
    // The factors add up to 65793, so white gets 255 * 65793 = 2^24 - 1, the largest 24-bit value.
    __m128i y =
        _mm_add_epi32(_mm_add_epi32(multiply(red, 13992), multiply(green, 47053)), multiply(blue, 4748));
    // The negative factors add up to 32896, and 255 * 32896 is exactly chromaOffset. The smallest
    // chroma thus becomes 0, and the largest, 255 * 32897 + 8388480, becomes 2^24 - 1. The same
    // holds for the red chroma.
    __m128i cb =
        _mm_sub_epi32(multiply(blue, 32897), _mm_add_epi32(multiply(red, 7540), multiply(green, 25356)));
    __m128i cr =
        _mm_sub_epi32(multiply(red, 32897), _mm_add_epi32(multiply(green, 29881), multiply(blue, 3015)));
    return {_mm_slli_epi32(y, 1), _mm_add_epi32(cb, chromaOffset), _mm_add_epi32(cr, chromaOffset)};
}

// --- The colour half ---------------------------------------------------------------------------------

// The 16 pixels of a block, as needed by the search for its endpoint colours.
struct BlockColors {
    Ycc4 colors[4];
    __m128i opaque[4];  // all bits set for opaque pixels
    u32 transparent;    // indices with the value 3 for each transparent pixel
    // Number of opaque pixels. Less than 16 means that the block needs three-colour mode, which
    // has a transparent index.
    u32 count;
    i32 sums[3];  // blue, green and red of all opaque pixels
};

BlockColors MakeBlockColors(const u32 pixels[BLOCK_TEXELS], u32 threshold) {
    BlockColors blockColors = {};
    __m128i bluesAndReds = _mm_setzero_si128();  // two sums of 16 bits in each lane
    __m128i greens = _mm_setzero_si128();
    __m128i limit = _mm_set1_epi32(static_cast<i32>(threshold));
    __m128i masks[4];
    for (u32 i = 0; i < 4; i++) {
        __m128i fourPixels = _mm_loadu_si128(reinterpret_cast<const __m128i *>(pixels + 4 * i));
        blockColors.colors[i] = ToYcc(fourPixels);
        __m128i alpha = _mm_srli_epi32(fourPixels, 24);
        // SSE has no unsigned "greater or equal", but the maximum of alpha and limit equals alpha
        // exactly if alpha reaches the limit. A threshold of 0 makes all pixels opaque.
        masks[i] = blockColors.opaque[i] = _mm_cmpeq_epi32(_mm_max_epu32(alpha, limit), alpha);
        __m128i opaquePixels = _mm_and_si128(fourPixels, blockColors.opaque[i]);
        // Blue and red are added in separate 16-bit halves. A lane receives four pixels, at most 4
        // * 255 = 1020, so nothing carries from blue into red.
        bluesAndReds = _mm_add_epi16(bluesAndReds, _mm_and_si128(opaquePixels, _mm_set1_epi32(0xFF00FF)));
        greens = _mm_add_epi16(greens, _mm_and_si128(_mm_srli_epi32(opaquePixels, 8), _mm_set1_epi32(0xFF)));
    }
    // Signed saturation keeps the masks 0 and -1 intact while they shrink from 32 to 8 bits, which
    // leaves one bit per pixel in pixel order.
    __m128i bytes = _mm_packs_epi16(_mm_packs_epi32(masks[0], masks[1]), _mm_packs_epi32(masks[2], masks[3]));
    u32 opaque = static_cast<u32>(_mm_movemask_epi8(bytes));
    blockColors.count = static_cast<u32>(std::popcount(opaque));
    // A transparent pixel 2, for example, contributes 3 << 4 = 0x30.
    for (u32 i = 0; i < BLOCK_TEXELS; i++) blockColors.transparent |= (~opaque >> i & 1) * 3u << (2 * i);

    u32 blueRedLanes[4], greenLanes[4];
    _mm_storeu_si128(reinterpret_cast<__m128i *>(blueRedLanes), bluesAndReds);
    _mm_storeu_si128(reinterpret_cast<__m128i *>(greenLanes), greens);
    for (u32 i = 0; i < 4; i++) {
        blockColors.sums[0] += static_cast<i32>(blueRedLanes[i] & 0xFFFF);
        blockColors.sums[1] += static_cast<i32>(greenLanes[i]);
        blockColors.sums[2] += static_cast<i32>(blueRedLanes[i] >> 16);
    }
    return blockColors;
}

// A line through the colours of a block, from the minimum to the maximum of the widest channel.
struct ColorLine {
    Ycc low, high;
};

u32 ClampToU32(f64 value) { return static_cast<u32>(std::clamp(value, 0.0, 4294967295.0)); }

// Fits the two narrower channels to the widest one by least squares.
ColorLine DxtFitEndpoints(const BlockColors & blockColors) {
    // Needs at least one opaque pixel, since the minimum, the maximum and the mean do not exist
    // otherwise. DxtEncodeColor handles fully transparent blocks before it gets here.
    u32 channels[3][BLOCK_TEXELS];  // luma, chroma blue, chroma red of the opaque pixels
    u32 count = 0;
    for (u32 i = 0; i < BLOCK_TEXELS; i++) {
        const Ycc4 & fourPixels = blockColors.colors[i / 4];
        const u32 * y2 = reinterpret_cast<const u32 *>(&fourPixels.y2);
        const u32 * cb = reinterpret_cast<const u32 *>(&fourPixels.cb);
        const u32 * cr = reinterpret_cast<const u32 *>(&fourPixels.cr);
        channels[0][count] = y2[i % 4] / 2;
        channels[1][count] = cb[i % 4];
        channels[2][count] = cr[i % 4];
        // The slot only advances for opaque pixels, so the values of a transparent one are
        // overwritten by the next pixel or lie beyond the count.
        count += (blockColors.transparent >> (2 * i) & 3) == 0;
    }

    u32 lows[3], highs[3];
    for (u32 c = 0; c < 3; c++) {
        lows[c] = *std::min_element(channels[c], channels[c] + count);
        highs[c] = *std::max_element(channels[c], channels[c] + count);
    }
    u32 major = 0;
    // Luma counts twice, as in the distances, and wins ties against chroma.
    u32 range = 2 * (highs[0] - lows[0]);
    for (u32 c = 1; c < 3; c++) {
        if (highs[c] - lows[c] <= range) continue;
        range = highs[c] - lows[c];
        major = c;
    }

    f64 n = count;
    f64 sum = 0;
    for (u32 i = 0; i < count; i++) sum += channels[major][i];
    f64 mean = sum / n;

    u32 low[3], high[3];
    low[major] = lows[major];
    high[major] = highs[major];
    for (u32 minor = 0; minor < 3; minor++) {
        if (minor == major) continue;
        f64 squareSum = 0, productSum = 0, minorSum = 0;
        for (u32 i = 0; i < count; i++) {
            f64 distance = channels[major][i] - mean;
            squareSum += distance * distance;
            // The mean of the minor channel need not be subtracted, because the distances of the
            // major channel add up to zero.
            productSum += distance * channels[minor][i];
            minorSum += channels[minor][i];
        }
        constexpr f64 MAX_SLOPE = 100;
        // If all colours are equal, squareSum is 0 and the first test prevents the division. The
        // slope 0 then makes both ends the average of the minor channel.
        bool isStable = squareSum >= 1 && std::abs(productSum / squareSum) <= MAX_SLOPE;
        f64 slope = isStable ? productSum / squareSum : 0;
        f64 intercept = (minorSum - slope * sum) / n;
        // The line can leave the valid range at its ends, and converting a negative number to u32
        // would be undefined.
        low[minor] = ClampToU32(slope * lows[major] + intercept);
        high[minor] = ClampToU32(slope * highs[major] + intercept);
    }
    return {{low[0], low[1], low[2]}, {high[0], high[1], high[2]}};
}

struct Endpoints {
    u32 color0, color1;  // RGB 565
};

// The order of the endpoints selects the mode: four colours if color0 is greater, otherwise three.
// Equal endpoints always mean three colours, whatever is requested.
Endpoints OrderEndpoints(Endpoints endpoints, bool threeColors) {
    if ((endpoints.color0 < endpoints.color1) != threeColors) std::swap(endpoints.color0, endpoints.color1);
    return endpoints;
}

Endpoints EstimateEndpoints(const BlockColors & blockColors) {
    ColorLine line = DxtFitEndpoints(blockColors);
    Rgb24 lowRgb = DxtYccToRgb(line.low);
    Rgb24 highRgb = DxtYccToRgb(line.high);
    // The low end is rounded down and the high end up, so that quantization widens the line
    // instead of cutting off its extremes. Red 100 becomes 3100 / 255 = 12 at the low end and 3354
    // / 255 = 13 at the high end.
    u32 low = Make565(lowRgb.red * 31 / 255, lowRgb.green * 63 / 255, lowRgb.blue * 31 / 255);
    u32 high = Make565((highRgb.red * 31 + 254) / 255, (highRgb.green * 63 + 254) / 255,
                       (highRgb.blue * 31 + 254) / 255);
    // Equal endpoints could not select four-colour mode. Blue is lowered if it is at its maximum
    // 31 and raised otherwise, so the change never carries into green.
    if (low == high) {  // blue can make them differ
        if ((high & 31) == 31)
            low--;
        else
            high++;
    }
    return OrderEndpoints({low, high}, blockColors.count < BLOCK_TEXELS);
}

struct IndexFit {
    u32 error;
    u32 indices;
};

u32 PackIndices(const __m128i indices[4]) {
    __m128i bytes =
        _mm_packus_epi16(_mm_packs_epi32(indices[0], indices[1]), _mm_packs_epi32(indices[2], indices[3]));
    // Joins four indices of 2 bits each in a byte.
    __m128i pairs = _mm_maddubs_epi16(bytes, _mm_set1_epi16(0x0401));
    // Pairs are first + 4 * second, and quads are first pair + 16 * second pair. The indices 1, 2,
    // 3, 0 give the pairs 9 and 3, then 9 + 48 = 0x39. The shuffle below collects the low bytes of
    // the four lanes.
    __m128i quads = _mm_madd_epi16(pairs, _mm_set1_epi32(0x00100001));
    __m128i packed =
        _mm_shuffle_epi8(quads, _mm_setr_epi8(0, 4, 8, 12, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
    return static_cast<u32>(_mm_cvtsi128_si32(packed));
}

// Assigns the nearest palette colour to each opaque pixel, the first one if several are equally near. In three-colour
// mode the fourth colour equals the third, so it is never used for opaque pixels.
IndexFit DxtAssignIndices(const BlockColors & blockColors, const u32 palette[4]) {
    Ycc4 endpoints = ToYcc(_mm_loadu_si128(reinterpret_cast<const __m128i *>(palette)));
    // Each entry repeats one palette colour in all four lanes, to compare it with four pixels at
    // once.
    Ycc4 entries[4] = {{_mm_shuffle_epi32(endpoints.y2, 0x00), _mm_shuffle_epi32(endpoints.cb, 0x00),
                        _mm_shuffle_epi32(endpoints.cr, 0x00)},
                       {_mm_shuffle_epi32(endpoints.y2, 0x55), _mm_shuffle_epi32(endpoints.cb, 0x55),
                        _mm_shuffle_epi32(endpoints.cr, 0x55)},
                       {_mm_shuffle_epi32(endpoints.y2, 0xAA), _mm_shuffle_epi32(endpoints.cb, 0xAA),
                        _mm_shuffle_epi32(endpoints.cr, 0xAA)},
                       {_mm_shuffle_epi32(endpoints.y2, 0xFF), _mm_shuffle_epi32(endpoints.cb, 0xFF),
                        _mm_shuffle_epi32(endpoints.cr, 0xFF)}};
    __m128i indices[4];
    __m128i error = _mm_setzero_si128();
    for (u32 i = 0; i < 4; i++) {
        auto distance = [&](const Ycc4 & entry) {
            const Ycc4 & colors = blockColors.colors[i];
            __m128i chroma = _mm_add_epi32(_mm_abs_epi32(_mm_sub_epi32(colors.cb, entry.cb)),
                                           _mm_abs_epi32(_mm_sub_epi32(colors.cr, entry.cr)));
            return _mm_add_epi32(chroma, _mm_abs_epi32(_mm_sub_epi32(colors.y2, entry.y2)));
        };
        __m128i best = distance(entries[0]);
        __m128i index = _mm_setzero_si128();
        for (i32 k = 1; k < 4; k++) {
            __m128i next = distance(entries[k]);
            // The strict comparison keeps the earlier index on a tie, which is what keeps index 3
            // unused for opaque pixels in three-colour mode.
            index = _mm_blendv_epi8(index, _mm_set1_epi32(k), _mm_cmpgt_epi32(best, next));
            best = _mm_min_epi32(best, next);
        }
        indices[i] = index;
        error = _mm_add_epi32(error, _mm_and_si128(best, blockColors.opaque[i]));
    }
    // Adds up the four lanes. A distance is below 2^26, because doubled luma and both chromas
    // differ by less than 4 * 2^24 together, so 16 of them stay below 2^30 and fit in a signed
    // lane.
    error = _mm_add_epi32(error, _mm_shuffle_epi32(error, 0x4E));
    error = _mm_add_epi32(error, _mm_shuffle_epi32(error, 0xB1));
    // Transparent pixels also got a nearest colour above; setting both bits turns it into index 3.
    return {static_cast<u32>(_mm_cvtsi128_si32(error)), PackIndices(indices) | blockColors.transparent};
}

// Whether the opaque pixels are on average brighter in a channel than their palette colours.
bool IsPaletteTooDark(const BlockColors & blockColors, const u32 palette[4], u32 indices, u32 channel) {
    u32 lowBits = indices & LOW_INDEX_BITS;
    u32 highBits = indices >> 1 & LOW_INDEX_BITS;
    // Index 1 has only the low bit, index 2 only the high bit and index 3 both. With transparent
    // pixels in the block, index 3 marks just those and must not count as a colour.
    u32 indexCounts[4] = {0, static_cast<u32>(std::popcount(lowBits & ~highBits)),
                          static_cast<u32>(std::popcount(highBits & ~lowBits)),
                          blockColors.transparent ? 0 : static_cast<u32>(std::popcount(lowBits & highBits))};
    // Index 0 has no bit to count, so it gets the remaining opaque pixels.
    indexCounts[0] = blockColors.count - indexCounts[1] - indexCounts[2] - indexCounts[3];
    u32 sum = 0;
    for (u32 i = 0; i < 4; i++) sum += indexCounts[i] * (palette[i] >> (8 * channel) & 0xFF);
    // Both sums cover the same pixels, so comparing them is the same as comparing averages.
    return blockColors.sums[channel] > static_cast<i32>(sum);
}

// Keeps roughly the colour of the given pixel in the endpoints although no pixel shows it. For
// colour 0, subtracting 1 would wrap to 0xFFFF and select four-colour mode, so black is stored as
// the endpoints 0 and 1.
ImgDxtColorHalf MakeTransparentHalf(u32 pixel) {
    u32 color =
        Make565(g_imgPrecTable[IMG_PREC_8_TO_5 + Red(pixel)], g_imgPrecTable[IMG_PREC_8_TO_6 + Green(pixel)],
                g_imgPrecTable[IMG_PREC_8_TO_5 + Blue(pixel)]);
    // Index 3 is only transparent if the first colour is not above the second.
    if (color == 0) color = 1;
    return {static_cast<u16>(color - 1), static_cast<u16>(color), IMG_DXT_ALL_INDICES_3};
}

// Encodes a colour half. Pixels with alpha below the threshold become transparent.
ImgDxtColorHalf DxtEncodeColor(const u32 pixels[BLOCK_TEXELS], u32 threshold) {
    BlockColors blockColors = MakeBlockColors(pixels, threshold);
    if (blockColors.count == 0) return MakeTransparentHalf(pixels[0]);

    constexpr u32 ADJUSTMENTS = 6;  // blue, green and red of both endpoints
    constexpr u32 CHANNEL_STEPS[3] = {0x1, 0x20, 0x800};
    constexpr u32 CHANNEL_MASKS[3] = {0x1F, 0x7E0, 0xF800};
    bool threeColors = blockColors.count < BLOCK_TEXELS;
    // Allows an average distance of 2^19 per opaque pixel, about four grey levels, since one level
    // of doubled luma is 2 * 65793.
    u32 acceptableError = blockColors.count << 19;
    Endpoints candidate = EstimateEndpoints(blockColors);
    Endpoints best = candidate;
    // The largest error makes the first candidate win, so bestPalette is filled before
    // IsPaletteTooDark reads it.
    IndexFit bestFit = {0xFFFFFFFF, 0};
    u32 bestPalette[4] = {};
    // Each round rates the candidate made by the previous one, starting with the estimate. If
    // adjustment 0 helps, round 1 sets the counter back to 0 and applies it again; if not, round 1
    // goes on with adjustment 1. The loop ends after the last adjustment fails, and it must end
    // because each repetition requires a lower error.
    for (u32 adjustment = 0;; adjustment++) {
        u32 palette[4];
        ImgDxtGetPalette(palette,
                         {static_cast<u16>(candidate.color0), static_cast<u16>(candidate.color1), 0});
        IndexFit fit = DxtAssignIndices(blockColors, palette);
        if (fit.error < bestFit.error) {
            best = candidate;
            bestFit = fit;
            std::copy_n(palette, 4, bestPalette);
            if (fit.error < acceptableError) break;
            if (adjustment > 0) adjustment--;  // repeat a successful adjustment
        }
        if (adjustment == ADJUSTMENTS) break;

        u32 channel = adjustment / 2;
        // Moves the channel towards the average of the pixels. The negative step wraps in 32 bits,
        // but the mask below keeps only the bits of the channel.
        u32 step = IsPaletteTooDark(blockColors, bestPalette, bestFit.indices, channel)
                       ? CHANNEL_STEPS[channel]
                       : 0 - CHANNEL_STEPS[channel];
        u32 & endpoint = adjustment % 2 ? candidate.color1 : candidate.color0;
        // Restarts from the best endpoints, which discards a failed adjustment. The reference
        // above stays bound to the candidate, so the next line changes the fresh copy.
        candidate = best;
        // A channel wraps within its own bits, 31 + 1 to 0 for blue, without touching its
        // neighbours. Such a candidate is kept only if its error is lower.
        endpoint = (endpoint & ~CHANNEL_MASKS[channel]) | ((endpoint + step) & CHANNEL_MASKS[channel]);
        // A step can reverse the order of the endpoints and would then switch the mode, so the
        // order is restored.
        candidate = OrderEndpoints(candidate, threeColors);
    }
    return {static_cast<u16>(best.color0), static_cast<u16>(best.color1), bestFit.indices};
}

void Premultiply(u32 pixels[BLOCK_TEXELS]) {
    for (u32 i = 0; i < BLOCK_TEXELS; i++) {
        u32 alpha = Alpha(pixels[i]);
        pixels[i] = MapColorChannels(pixels[i], [=](u32 c) { return (c * alpha + 128) / 255; });
    }
}

// Alpha 0 would divide by zero and 255 changes nothing, so both are skipped. A channel can exceed
// alpha after lossy coding: 100 with alpha 50 gives 510 and is limited to 255.
void Unpremultiply(u32 pixels[BLOCK_TEXELS]) {
    for (u32 i = 0; i < BLOCK_TEXELS; i++) {
        u32 alpha = Alpha(pixels[i]);
        if (alpha == 0 || alpha == 255) continue;
        pixels[i] =
            MapColorChannels(pixels[i], [=](u32 c) { return std::min((c * 255 + alpha / 2) / alpha, 255u); });
    }
}

}  // namespace

// An unknown format falls back to the DXT1 row instead of reading outside the table.
ImgDxtCoding ImgDxtGetCoding(GrFormat format) {
    bool isKnown = VERIFY(format >= GR_FORMAT_DXT1 && format < GR_FORMATS);
    return CODINGS[isKnown ? format - GR_FORMAT_DXT1 : 0];
}

// Returns the number of bytes written: 8 for a single half, 16 for alpha and colour. Works on a
// copy of the pixels, because some codings change them before the colour search.
u32 ImgDxtEncodeBlock(u8 * block, const u32 source[BLOCK_TEXELS], ImgDxtCoding coding) {
    u32 pixels[BLOCK_TEXELS];
    std::copy_n(source, BLOCK_TEXELS, pixels);
    // The largest channel replaces alpha as a common scale, and the colours are later stretched by
    // it. Red 100, green 50 and blue 25 get the scale 100; if that survives coding exactly, they
    // become 255, 128 and 64.
    if (coding.color == IMG_DXT_COLOR_SCALED)
        for (u32 & pixel : pixels)
            pixel = (pixel & 0xFFFFFF) | std::max({Red(pixel), Green(pixel), Blue(pixel)}) << 24;

    u32 bytes = 0;
    if (coding.alpha >= IMG_DXT_ALPHA_EXPLICIT) {
        bool explicitAlpha = coding.alpha == IMG_DXT_ALPHA_EXPLICIT;
        u64 alphaHalf = explicitAlpha ? ImgDxtEncodeAlpha4(pixels) : ImgDxtEncodeAlpha8(pixels);
        std::memcpy(block, &alphaHalf, sizeof alphaHalf);
        bytes = sizeof alphaHalf;
        if (coding.color == IMG_DXT_COLOR_NONE) return bytes;
        // Derive the colours from the alpha that decoders will get.
        if (coding.color != IMG_DXT_COLOR_PLAIN) {
            if (explicitAlpha)
                ImgDxtDecodeAlpha4(pixels, alphaHalf);
            else
                ImgDxtDecodeAlpha8(pixels, alphaHalf);
        }
    }
    if (coding.color == IMG_DXT_COLOR_PREMULTIPLIED) Premultiply(pixels);
    if (coding.color == IMG_DXT_COLOR_SCALED) {
        Unpremultiply(pixels);
        // A scale of 0 decodes to black whatever the colour is, so the leftover colour is cleared
        // to keep it from influencing the endpoints.
        for (u32 & pixel : pixels)
            if (Alpha(pixel) == 0) pixel = 0;
    }

    // With 1-bit alpha, 127 becomes transparent and 128 opaque. The other codings store alpha
    // separately and pass 0, which makes all pixels take part in the colour search.
    constexpr u32 MIN_OPAQUE_ALPHA = 128;
    ImgDxtColorHalf colorHalf =
        DxtEncodeColor(pixels, coding.alpha == IMG_DXT_ALPHA_1BIT ? MIN_OPAQUE_ALPHA : 0);
    std::memcpy(block + bytes, &colorHalf, sizeof colorHalf);
    return bytes + sizeof colorHalf;
}

void ImgDxtGetPalette(u32 palette[4], const ImgDxtColorHalf & colorHalf) {
    // Uses 10 bits per channel, so that all three are interpolated at once.
    constexpr u32 ONE_PER_CHANNEL = 0x100401;
    // Repeats the high bits in the low ones, so that the full range is reached: 31 becomes 248 + 7
    // = 255.
    auto unpack565 = [](u32 color) {
        u32 red = color >> 11, green = color >> 5 & 63, blue = color & 31;
        return (red << 3 | red >> 2) << 20 | (green << 2 | green >> 4) << 10 | (blue << 3 | blue >> 2);
    };
    auto pack = [](u32 channels) {
        return 0xFF000000 | (channels >> 4 & 0xFF0000) | (channels >> 2 & 0xFF00) | (channels & 0xFF);
    };
    auto divideBy3 = [](u32 channels) {  // divides each channel by 3; exact for sums of three bytes
        constexpr u32 RECIPROCAL_OF_3 = 43691;
        return (channels >> 20) * RECIPROCAL_OF_3 >> 17 << 20 |
               (channels >> 10 & 1023) * RECIPROCAL_OF_3 >> 17 << 10 |
               (channels & 1023) * RECIPROCAL_OF_3 >> 17;
    };
    u32 color0 = unpack565(colorHalf.color0);
    u32 color1 = unpack565(colorHalf.color1);
    palette[0] = pack(color0);
    palette[1] = pack(color1);
    if (colorHalf.color0 > colorHalf.color1) {
        // Adding 1 before the division rounds to the nearest value. Between 255 and 0 this gives
        // 511 / 3 = 170 and 256 / 3 = 85. Sums are at most 766 and fit in 10 bits.
        palette[2] = pack(divideBy3(2 * color0 + color1 + ONE_PER_CHANNEL));
        palette[3] = pack(divideBy3(color0 + 2 * color1 + ONE_PER_CHANNEL));
    } else {
        // The shift moves the lowest bit of a channel into the top bit of the one below; the mask
        // removes these strays.
        palette[2] = pack((color0 + color1 + ONE_PER_CHANNEL) >> 1 & ~(ONE_PER_CHANNEL << 9));
        palette[3] = palette[2] & 0xFFFFFF;
    }
}

// If alpha0 is greater, six values are interpolated between the two; otherwise four, plus the
// constants 0 and 255. The endpoints 255 and 0 give 1533 / 7 = 219 as the third entry, while 0 and
// 255 give 257 / 5 = 51.
void ImgDxtGetAlphaPalette(u8 palette[8], u32 alpha0, u32 alpha1) {
    palette[0] = static_cast<u8>(alpha0);
    palette[1] = static_cast<u8>(alpha1);
    if (alpha0 > alpha1) {
        for (u32 i = 1; i < 7; i++) palette[i + 1] = static_cast<u8>(((7 - i) * alpha0 + i * alpha1 + 3) / 7);
    } else {
        for (u32 i = 1; i < 5; i++) palette[i + 1] = static_cast<u8>(((5 - i) * alpha0 + i * alpha1 + 2) / 5);
        palette[6] = 0;
        palette[7] = 255;
    }
}

// The colours come first and carry alpha from the palette. A separate alpha half then replaces it,
// and only after that can the colours be scaled by it.
void ImgDxtDecodeBlock(u32 pixels[BLOCK_TEXELS], const u8 * block, ImgDxtCoding coding) {
    if (coding.color == IMG_DXT_COLOR_NONE) {
        std::fill_n(pixels, BLOCK_TEXELS, 0);
    } else {
        ImgDxtColorHalf colorHalf;
        std::memcpy(&colorHalf, block + (coding.alpha >= IMG_DXT_ALPHA_EXPLICIT ? 8 : 0), sizeof colorHalf);
        u32 palette[4];
        ImgDxtGetPalette(palette, colorHalf);
        for (u32 i = 0; i < BLOCK_TEXELS; i++) pixels[i] = palette[colorHalf.indices >> (2 * i) & 3];
    }

    u64 alphaHalf;
    std::memcpy(&alphaHalf, block, sizeof alphaHalf);
    switch (coding.alpha) {
    case IMG_DXT_ALPHA_1BIT: break;
    case IMG_DXT_ALPHA_EXPLICIT: ImgDxtDecodeAlpha4(pixels, alphaHalf); break;
    case IMG_DXT_ALPHA_INTERPOLATED: ImgDxtDecodeAlpha8(pixels, alphaHalf); break;
    default: ASSERT_NO_CASE(alphaEnc);
    }

    if (coding.color == IMG_DXT_COLOR_PREMULTIPLIED) Unpremultiply(pixels);
    if (coding.color == IMG_DXT_COLOR_SCALED) {
        Premultiply(pixels);
        // Alpha was just the scale of the colours here, so the decoded pixels are opaque.
        for (u32 i = 0; i < BLOCK_TEXELS; i++) pixels[i] |= 0xFF000000;
    }
}

// --- Alpha halves ------------------------------------------------------------------------------------

u64 ImgDxtEncodeAlpha4(const u32 pixels[BLOCK_TEXELS]) {
    u64 alphaHalf = 0;
    // Rounds to the nearest of 16 levels: alpha 128 gives 2048 / 255 = 8.
    for (u32 i = 0; i < BLOCK_TEXELS; i++) alphaHalf |= u64{(Alpha(pixels[i]) * 15 + 128) / 255} << (4 * i);
    return alphaHalf;
}

void ImgDxtDecodeAlpha4(u32 pixels[BLOCK_TEXELS], u64 alphaHalf) {
    // The factor is 17 in the alpha byte, which maps 15 to 255 and 8 to 136.
    for (u32 i = 0; i < BLOCK_TEXELS; i++)
        pixels[i] = (pixels[i] & 0xFFFFFF) | static_cast<u32>(alphaHalf >> (4 * i) & 15) * 0x11000000;
}

u64 ImgDxtEncodeAlpha8(const u32 pixels[BLOCK_TEXELS]) {
    u32 inner0 = 255, inner1 = 0;  // range without 0 and 255: the mode with six values has them as constants
    u32 outer0 = 255, outer1 = 0;
    for (u32 i = 0; i < BLOCK_TEXELS; i++) {
        u32 alpha = Alpha(pixels[i]);
        outer0 = std::min(outer0, alpha);
        outer1 = std::max(outer1, alpha);
        if (alpha != 0) inner0 = std::min(inner0, alpha);
        if (alpha != 255) inner1 = std::max(inner1, alpha);
    }
    u32 low = outer0 == 0 ? 0 : inner0;
    u32 high = outer1 == 255 ? 255 : inner1;

    u64 indices = 0;
    // Compares the step sizes of both modes without division: a seventh of the full range against
    // a fifth of the inner range. For alphas of 0 and 100 to 200, 5 * 200 exceeds 7 * 100, so the
    // mode with constants is used. The first test also ensures that range is not 0.
    if (inner1 > inner0 && 5 * (high - low) <= 7 * (inner1 - inner0)) {
        constexpr u8 REMAP[8] = {1, 7, 6, 5, 4, 3, 2, 0};
        u32 range = high - low;
        // Adding range / 14, half a step, rounds to the nearest level, counted upwards from low.
        // REMAP turns it into an index, as the palette starts with high and low and then descends.
        // From 0 to 255, alpha 100 gives 118 * 7 / 255 = 3, thus index 5, which decodes to 109.
        for (u32 i = 0; i < BLOCK_TEXELS; i++)
            indices |= u64{REMAP[(Alpha(pixels[i]) - low + range / 14) * 7 / range]} << (3 * i);
        return high | low << 8 | indices << 16;
    }
    constexpr u8 REMAP[6] = {0, 2, 3, 4, 5, 1};
    constexpr u64 INDEX_OF_0 = 6, INDEX_OF_255 = 7;
    // Without inner values, inner0 is 255 and inner1 is 0, which gives 254 and 255. High is always
    // above low, so the division below is valid and the order selects the mode with constants.
    low = std::min(inner0, 254u);
    high = std::max(low + 1, inner1);
    u32 range = high - low;
    for (u32 i = 0; i < BLOCK_TEXELS; i++) {
        u32 alpha = Alpha(pixels[i]);
        u64 index = alpha == 0     ? INDEX_OF_0
                    : alpha == 255 ? INDEX_OF_255
                                   : REMAP[(alpha - low + range / 10) * 5 / range];
        indices |= index << (3 * i);
    }
    return low | high << 8 | indices << 16;
}

void ImgDxtDecodeAlpha8(u32 pixels[BLOCK_TEXELS], u64 alphaHalf) {
    u8 palette[8];
    ImgDxtGetAlphaPalette(palette, alphaHalf & 0xFF, alphaHalf >> 8 & 0xFF);
    for (u32 i = 0; i < BLOCK_TEXELS; i++)
        pixels[i] = (pixels[i] & 0xFFFFFF) | u32{palette[alphaHalf >> (16 + 3 * i) & 7]} << 24;
}

u32 ImgDxtGetUniformAlpha(u64 alphaHalf) {
    constexpr u64 ONE_PER_INDEX = 0x249249249249;  // alpha indices with the value 1 for every pixel
    u64 indices = alphaHalf >> 16;
    // Multiplying one index by the constant repeats it for all 16 pixels. Indices are compared,
    // not alphas, so different indices count as mixed even if they stand for the same value.
    if (indices != (indices & 7) * ONE_PER_INDEX) return IMG_DXT_MIXED_ALPHA;
    u8 palette[8];
    ImgDxtGetAlphaPalette(palette, alphaHalf & 0xFF, alphaHalf >> 8 & 0xFF);
    return palette[indices & 7];
}

// Both endpoints are the alpha and all indices are 0, which selects the first endpoint.
u64 ImgDxtEncodeSolidAlpha(u32 alpha) { return VERIFY(alpha <= 0xFF) ? alpha | alpha << 8 : 0; }

// --- One colour for all pixels -----------------------------------------------------------------------

namespace {

constexpr u32 POSITION_STEPS = 12;  // interpolated colours are at 0, 4, 6, 8 or 12 twelfths

struct ChannelEndpoints {
    u32 first, second;  // field values of the two endpoints
    u32 position;       // in twelfths from first to second; irrelevant if they are equal
};

ChannelEndpoints FindChannelEndpoints(u32 value, u32 bits) {
    auto to8Bits = [=](u32 code) { return code << (8 - bits) | code >> (2 * bits - 8); };
    u32 code = (value - (value >> bits)) >> (8 - bits);  // the largest code that does not exceed the value
    // For value 102 with 5 bits, code 12 is 99 and code 13 is 107, so the position is 3 * 12 / 8 =
    // 4. Only 255 reaches the top code; its position is 0, so the code above it is never returned.
    u32 position = (value - to8Bits(code)) * POSITION_STEPS / (to8Bits(code + 1) - to8Bits(code));
    // The first endpoint is the one nearer to the value.
    if (position < 2) return {code, code, 0};
    if (position < 6) return {code, code + 1, position};
    if (position < 10) return {code + 1, code, POSITION_STEPS - position};
    return {code + 1, code + 1, 0};
}

}  // namespace

// threeColors merely permits three-colour mode, which is used if its middle colour suits. All
// channels share one index, so their positions are averaged; having the nearer endpoint first in
// each channel keeps these positions between 2 and 6.
ImgDxtColorHalf ImgDxtEncodeSolid(u32 color, bool threeColors) {
    ChannelEndpoints blue = FindChannelEndpoints(Blue(color), 5);
    ChannelEndpoints green = FindChannelEndpoints(Green(color), 6);
    ChannelEndpoints red = FindChannelEndpoints(Red(color), 5);
    u32 color0 = Make565(red.first, green.first, blue.first);
    u32 color1 = Make565(red.second, green.second, blue.second);

    u32 sum = 0, interpolatedChannels = 0;
    for (const ChannelEndpoints & channel : {blue, green, red}) {
        if (channel.first == channel.second) continue;
        sum += channel.position;
        interpolatedChannels++;
    }
    u32 position = interpolatedChannels ? (sum + interpolatedChannels / 2) / interpolatedChannels : 0;
    bool isMiddle = position == 5 || position == 6 || interpolatedChannels == 0;
    threeColors = threeColors && isMiddle;
    if (interpolatedChannels == 0 && !threeColors) {  // equal endpoints would select three-colour mode
        // The exact colour stays in one endpoint and the position points to it. Colour 5 gets the
        // endpoints 5 and 6, which are swapped below to 6 and 5, with position 12 and thus index
        // 1. 0xFFFF cannot be raised, so the other endpoint is lowered.
        if (color1 == 0xFFFF) {
            color0--;
            position = POSITION_STEPS;
        } else {
            color1++;
            position = 0;
        }
    }
    if (threeColors != (color1 >= color0)) {
        std::swap(color0, color1);
        position = POSITION_STEPS - position;
    }
    // In four-colour mode, index 2 lies at 4 twelfths and index 3 at 8, while 0 and 1 are the
    // endpoints themselves. The limits lie halfway between these positions.
    u32 index = threeColors ? 2 : position < 2 ? 0 : position < 6 ? 2 : position < 10 ? 3 : 1;
    return {static_cast<u16>(color0), static_cast<u16>(color1), index * LOW_INDEX_BITS};
}
