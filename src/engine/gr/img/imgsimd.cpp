/*
 * Converts rows between ARGB 8888 and the smaller uncompressed formats, blends one ARGB row over
 * another, and averages two rows into one of the next mip level. The functions at the end check
 * the CPU and then run a loop that handles 8 to 64 pixels per step. Conversions share ConvertRow,
 * which takes the code for one step as a template argument; blending and halving have their own
 * loops. In memory, an ARGB pixel is blue, green, red, alpha. Many AVX2 instructions work within
 * 128-bit lanes, so intermediate vectors are often out of order until FixLaneOrder or a matching
 * unpack restores them.
 */
#include "engine/gr/img/imgsimd.h"
#include "engine/gr/img/imgcpu.h"
#include <immintrin.h>

namespace {

// Accepts any address, like Store: rows may start anywhere, and the steps of a row may overlap.
IMG_AVX2_INLINE __m256i Load(const u8 * bits) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i *>(bits));
}
IMG_AVX2_INLINE void Store(u8 * bits, __m256i value) {
    _mm256_storeu_si256(reinterpret_cast<__m256i *>(bits), value);
}
// Multiplying by 0x10001 repeats the value in both halves of a 32-bit element, so it must be below
// 65536.
IMG_AVX2_INLINE __m256i Broadcast16(u32 value) {
    return _mm256_set1_epi32(static_cast<i32>(value * 0x10001));
}
IMG_AVX2_INLINE __m256i Broadcast32(u32 value) { return _mm256_set1_epi32(static_cast<i32>(value)); }

IMG_AVX2_INLINE __m256i BroadcastLane(__m128i order) { return _mm256_broadcastsi128_si256(order); }

// Pack instructions work per lane: restores the order of the 64-bit quarters (0, 2, 1, 3).
IMG_AVX2_INLINE __m256i FixLaneOrder(__m256i packed) { return _mm256_permute4x64_epi64(packed, 0xD8); }

// Prefetches source pixels, because hardware prefetching stops at page boundaries. The address may be outside of the
// image.
IMG_AVX2_INLINE void Prefetch(const u8 * bits, uptr distance) {
    // Adds the distance as an integer, because pointer arithmetic beyond an array is undefined.
    // The prefetch itself is only a hint and does not fault on an unmapped address.
    __builtin_prefetch(reinterpret_cast<const void *>(reinterpret_cast<uptr>(bits) + distance));
}

// --- Conversions -------------------------------------------------------------------------------------

// Converts a row in steps of PIXELS, and returns the number of converted pixels. Each step may read up to READ_AHEAD
// pixels beyond its own. Stores across a cache line cost twice as much, so all steps except the first and the last
// one write to aligned addresses; pixels where two steps overlap are converted twice.
template <u32 DEST_BYTES, u32 SOURCE_BYTES, u32 PIXELS, auto CONVERT, u32 READ_AHEAD = 0>
IMG_AVX2 u32 ConvertRow(u8 * dest, const u8 * source, u32 width) {
    constexpr u32 VECTOR_BYTES = 32, INVERSE_OF_3 = 11;  // 3 * 11 = VECTOR_BYTES + 1
    constexpr u32 PAGE_BYTES = 4096;
    // Shorter rows are left to the caller. This check also keeps the two subtractions below from
    // wrapping around.
    if (width < PIXELS + READ_AHEAD) return 0;
    const u32 convertiblePixels = width - READ_AHEAD, lastStart = convertiblePixels - PIXELS;
    // Number of bytes up to the next multiple of 32, or 0 if dest is already aligned.
    const u32 unalignedBytes = static_cast<u32>(-reinterpret_cast<uptr>(dest) % VECTOR_BYTES);
    // With three bytes per pixel, the aligned address may only be reached after a few vectors. One
    // unaligned byte gives 11 pixels, which are 33 bytes: that byte and one whole vector. The
    // result is always below PIXELS, so the first step leaves no gap before the second one.
    const u32 pixelsToAlignment =
        DEST_BYTES == 3 ? unalignedBytes * INVERSE_OF_3 % VECTOR_BYTES : unalignedBytes / DEST_BYTES;
    // The first step writes to dest as it is. As the next one may convert some of these pixels
    // again, source and dest must not share memory.
    CONVERT(dest, source);
    u32 x = pixelsToAlignment ? pixelsToAlignment : PIXELS;
    // Example for 16-bit pixels, width 40 and 8 unaligned bytes: steps start at pixels 0, 4 and
    // 20. Then x is 36, above lastStart (24), and the step below converts pixels 24 to 39.
    for (; x <= lastStart; x += PIXELS) {
        // Only done when the source is the larger side, and therefore crosses pages faster than
        // the destination.
        if constexpr (SOURCE_BYTES > DEST_BYTES) Prefetch(source + usize{x} * SOURCE_BYTES, PAGE_BYTES);
        CONVERT(dest + usize{x} * DEST_BYTES, source + usize{x} * SOURCE_BYTES);
    }
    // Moves the last step back so that it ends exactly at the last convertible pixel. If x has
    // already arrived there, nothing is left.
    if (x < convertiblePixels)
        CONVERT(dest + usize{lastStart} * DEST_BYTES, source + usize{lastStart} * SOURCE_BYTES);
    // The whole row, except for the READ_AHEAD pixels at its end.
    return convertiblePixels;
}

// Narrowing a channel to 5 bits is (31 * channel + 159) / 256, to 6 bits (63 * channel + 191) / 256.
IMG_AVX2_INLINE void ConvertTo565(u8 * dest, const u8 * source) {
    // Blue and red become (channel * 31 + 159) / 256, green (channel * 63 + 191) / 256.
    const __m256i byteOrder =
        BroadcastLane(_mm_setr_epi8(0, 1, 4, 5, 8, 9, 12, 13, 2, -1, 6, -1, 10, -1, 14, -1));
    // In each lane, gathers the blue and green bytes of four pixels in the lower half, and their
    // reds, widened to 16 bits, in the upper half. The unpack instructions below then join the
    // halves of both vectors.
    __m256i first = _mm256_shuffle_epi8(Load(source), byteOrder);
    __m256i second = _mm256_shuffle_epi8(Load(source + 32), byteOrder);
    __m256i blueGreen = _mm256_unpacklo_epi64(first, second);
    // The position of the weight selects the channel: 31 in the low byte multiplies blue, 63 in
    // the high byte multiplies green, and the zero in the other byte removes its neighbour.
    __m256i blue = _mm256_add_epi16(_mm256_maddubs_epi16(blueGreen, Broadcast16(31)), Broadcast16(159));
    __m256i green = _mm256_add_epi16(_mm256_maddubs_epi16(blueGreen, Broadcast16(63 << 8)), Broadcast16(191));
    // Red is calculated 8 times too large, which puts its five result bits at the top of the
    // element, where the format needs them. The largest value, (255 * 31 + 159) * 8 = 64512, still
    // fits into 16 bits.
    __m256i red = _mm256_mullo_epi16(_mm256_unpackhi_epi64(first, second), Broadcast16(31 << 3));
    blue = _mm256_srli_epi16(blue, 8);
    // Shifting by 3 instead of 8 leaves the six result bits at bit 5, and the mask removes the
    // fraction below them.
    green = _mm256_and_si256(_mm256_srli_epi16(green, 3), Broadcast16(0x07E0));
    red = _mm256_and_si256(_mm256_add_epi16(red, Broadcast16(159 << 3)), Broadcast16(0xF800));
    Store(dest, FixLaneOrder(_mm256_or_si256(_mm256_or_si256(blue, red), green)));
}

// Returns 8 pixels with 16 bits each, in 32-bit elements.
IMG_AVX2_INLINE __m256i Pack1555(__m256i pixels) {
    // The upper three bits of each colour byte. Alpha gets 0 here and in the rounding constant,
    // because only its top bit is kept.
    __m256i topBits = _mm256_and_si256(_mm256_srli_epi16(pixels, 5), Broadcast32(0x00070707));
    // Calculates channel - channel / 32 + 4, whose upper five bits are the rounded field. 255
    // becomes 252 and thus 31. Subtracting first keeps the sum within the byte; 255 + 4 would wrap
    // around to 3.
    __m256i rounded = _mm256_add_epi8(_mm256_sub_epi8(pixels, topBits), Broadcast32(0x00040404));
    __m256i fields = _mm256_and_si256(rounded, Broadcast32(0x80F8F8F8));
    // Multiplies green by 32 and alpha by 2, which moves each next to its neighbour: green to bits
    // 8 to 12 above blue, alpha to bit 8 above red.
    __m256i pairs = _mm256_maddubs_epi16(fields, Broadcast32(0x02012001));  // blue and green; red and alpha
    // Multiplies the upper half by 1024 and adds it to the lower one. All fields are then 3 bits
    // too high, which the shift corrects: blue at bit 0, green at 5, red at 10, alpha at 15.
    return _mm256_srli_epi32(_mm256_madd_epi16(pairs, Broadcast32(0x04000001)), 3);
}

IMG_AVX2_INLINE void ConvertTo1555(u8 * dest, const u8 * source) {
    // Elements are at most 0xFFFF, so the pack instruction does not saturate. It takes turns
    // between the lanes of both vectors, hence FixLaneOrder.
    Store(dest, FixLaneOrder(_mm256_packus_epi32(Pack1555(Load(source)), Pack1555(Load(source + 32)))));
}

// Returns 8 pixels as pairs of 4-bit fields: 8 bits in each of 16 elements.
IMG_AVX2_INLINE __m256i Pack4444(__m256i pixels) {
    __m256i topBits = _mm256_and_si256(_mm256_srli_epi16(pixels, 4), Broadcast32(0x0F0F0F0F));
    // Calculates channel - channel / 16 + 8, whose upper four bits are the field: 126 becomes 127
    // and yields 7, 127 becomes 128 and yields 8. The largest sum is 248, so no byte overflows
    // into the next.
    __m256i rounded = _mm256_add_epi8(_mm256_sub_epi8(pixels, topBits), Broadcast32(0x08080808));
    __m256i fields = _mm256_and_si256(rounded, Broadcast32(0xF0F0F0F0));
    // The weights 1 and 16 place the second field of each pair directly above the first one; the
    // shift moves both to the low byte.
    return _mm256_srli_epi16(_mm256_maddubs_epi16(fields, Broadcast32(0x10011001)), 4);
}

IMG_AVX2_INLINE void ConvertTo4444(u8 * dest, const u8 * source) {
    Store(dest, FixLaneOrder(_mm256_packus_epi16(Pack4444(Load(source)), Pack4444(Load(source + 32)))));
}

// Removes alpha from 8 pixels, and moves the remaining 24 bytes to the given 32-bit elements.
IMG_AVX2_INLINE __m256i DropAlpha(const u8 * source, __m256i laneOrder) {
    // Packs the 12 colour bytes of each lane together. The 32-bit elements 3 and 7 become zero,
    // and the callers use 3 as filler in laneOrder.
    const __m128i byteOrder = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
    return _mm256_permutevar8x32_epi32(
        _mm256_shuffle_epi8(Load(source), _mm256_broadcastsi128_si256(byteOrder)), laneOrder);
}

// Four source vectors yield three destination vectors.
IMG_AVX2_INLINE void ConvertTo888(u8 * dest, const u8 * source) {
    // Each order places the 24 bytes of a vector where they are needed in the destination, split
    // at vector borders. For example, elements 0 and 1 of b go to the end of the first destination
    // vector, and its other four to the start of the second one.
    __m256i a = DropAlpha(source, _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 3, 3));
    __m256i b = DropAlpha(source + 32, _mm256_setr_epi32(2, 4, 5, 6, 3, 3, 0, 1));
    __m256i c = DropAlpha(source + 64, _mm256_setr_epi32(5, 6, 3, 3, 0, 1, 2, 4));
    __m256i d = DropAlpha(source + 96, _mm256_setr_epi32(3, 3, 0, 1, 2, 4, 5, 6));
    // A set bit in the mask takes that 32-bit element from the second operand: here the last two,
    // in the next lines the last four and six.
    Store(dest, _mm256_blend_epi32(a, b, 0xC0));
    Store(dest + 32, _mm256_blend_epi32(b, c, 0xF0));
    Store(dest + 64, _mm256_blend_epi32(c, d, 0xFC));
}

struct RgbIndices {
    alignas(64) u8 vector[3][64];  // for each destination vector: indices into two source vectors
};

constexpr RgbIndices MakeRgbIndices() {
    RgbIndices indices = {};
    // Destination byte i is channel i % 3 of pixel i / 3. Subtracting i / 64 * 64 makes the index
    // relative to the first of the two source vectors. Byte 64 is channel 1 of pixel 21, source
    // byte 85, index 21 in the second source vector. All indices stay below 128, the range of a
    // permutation of two vectors.
    for (u32 i = 0; i < 3 * 64; i++)
        indices.vector[i / 64][i % 64] = static_cast<u8>(i / 3 * 4 + i % 3 - i / 64 * 64);
    return indices;
}
constexpr RgbIndices RGB_INDICES = MakeRgbIndices();

IMG_AVX512 u32 ArgbTo888Avx512(u8 * dest, const u8 * source, u32 width) {
    constexpr u32 PIXELS = 64;
    const __m512i first = _mm512_load_si512(RGB_INDICES.vector[0]);
    const __m512i second = _mm512_load_si512(RGB_INDICES.vector[1]);
    const __m512i third = _mm512_load_si512(RGB_INDICES.vector[2]);
    u32 x = 0;
    // The difference cannot wrap around, because x never exceeds width. Up to 63 pixels remain for
    // ConvertRow.
    for (; width - x >= PIXELS; x += PIXELS) {
        const u8 * pixels = source + usize{x} * 4;
        u8 * colors = dest + usize{x} * 3;
        __m512i a = _mm512_loadu_si512(pixels), b = _mm512_loadu_si512(pixels + 64);
        __m512i c = _mm512_loadu_si512(pixels + 128), d = _mm512_loadu_si512(pixels + 192);
        // Bit 6 of an index selects the second source. This byte permutation crosses lanes, so the
        // order needs no repair, unlike in the AVX2 version. It requires the VBMI extension of
        // AVX-512.
        _mm512_storeu_si512(colors, _mm512_permutex2var_epi8(a, first, b));
        _mm512_storeu_si512(colors + 64, _mm512_permutex2var_epi8(b, second, c));
        _mm512_storeu_si512(colors + 128, _mm512_permutex2var_epi8(c, third, d));
    }
    return x;
}

// Stores 16 pixels. Each 16-bit element has blue in the low and green in the high byte, or red and alpha.
IMG_AVX2_INLINE void StorePixels(u8 * dest, __m256i blueGreen, __m256i redAlpha) {
    // Unpacks within lanes, so pixels 0 to 3 and 8 to 11 must be in the lower lane. The callers
    // ensure that by applying FixLaneOrder to the pixels they load.
    Store(dest, _mm256_unpacklo_epi16(blueGreen, redAlpha));
    Store(dest + 32, _mm256_unpackhi_epi16(blueGreen, redAlpha));
}

// These two functions widen fields by multiplication at the top of a 16-bit element: by 8.25 for 5 to 8 bits, by 4.0625
// for 6 to 8 bits. This fills the low bits of a byte with the upper bits of the field.
IMG_AVX2_INLINE void ConvertFrom565(u8 * dest, const u8 * source) {
    __m256i pixels = FixLaneOrder(Load(source));
    // The left shift puts blue at the top of the element and removes the other fields. 264 / 65536
    // then undoes the shift by 11 and multiplies by 8.25: 16 becomes 132, and 31 becomes 255.
    __m256i blue = _mm256_mulhi_epu16(_mm256_slli_epi16(pixels, 11), Broadcast16(264));
    __m256i green = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Broadcast16(0x07E0)), Broadcast16(8320));
    __m256i red = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Broadcast16(0xF800)), Broadcast16(264));
    StorePixels(dest, _mm256_or_si256(blue, _mm256_slli_epi16(green, 8)),
                _mm256_or_si256(red, Broadcast16(0xFF00)));
}

IMG_AVX2_INLINE void ConvertFrom1555(u8 * dest, const u8 * source) {
    __m256i pixels = FixLaneOrder(Load(source));
    __m256i blue = _mm256_mulhi_epu16(_mm256_slli_epi16(pixels, 11), Broadcast16(264));
    // Green starts at bit 5 and red at bit 10, so their factors are 64 and 2 times that of blue;
    // each field is again multiplied by 8.25.
    __m256i green = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Broadcast16(0x03E0)), Broadcast16(16896));
    __m256i red = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Broadcast16(0x7C00)), Broadcast16(528));
    // The arithmetic shift copies the alpha bit to the whole element. The result is 0xFF00 or 0.
    __m256i alpha = _mm256_slli_epi16(_mm256_srai_epi16(pixels, 15), 8);
    StorePixels(dest, _mm256_or_si256(blue, _mm256_slli_epi16(green, 8)), _mm256_or_si256(red, alpha));
}

IMG_AVX2_INLINE void ConvertFrom4444(u8 * dest, const u8 * source) {
    __m256i pixels = FixLaneOrder(Load(source));
    __m256i blueRed = _mm256_and_si256(pixels, Broadcast16(0x0F0F));
    __m256i greenAlpha = _mm256_and_si256(pixels, Broadcast16(0xF0F0));
    // Repeats each field in the other half of its byte, so that 0xA becomes 0xAA. The masks above
    // have cleared these halves, and no bit leaves its byte.
    blueRed = _mm256_or_si256(blueRed, _mm256_slli_epi16(blueRed, 4));
    greenAlpha = _mm256_or_si256(greenAlpha, _mm256_srli_epi16(greenAlpha, 4));
    Store(dest, _mm256_unpacklo_epi8(blueRed, greenAlpha));
    Store(dest + 32, _mm256_unpackhi_epi8(blueRed, greenAlpha));
}

// Converts 8 pixels. Loads 32 bytes, but only uses 24.
IMG_AVX2_INLINE void AddAlpha(u8 * dest, const u8 * source) {
    const __m128i byteOrder = _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    // The byte shuffle cannot cross lanes, so each lane needs its own four pixels. Pixels 4 to 7
    // start at byte 12, which is why element 3 is used twice.
    __m256i halves = _mm256_permutevar8x32_epi32(Load(source), _mm256_setr_epi32(0, 1, 2, 3, 3, 4, 5, 6));
    __m256i colors = _mm256_shuffle_epi8(halves, _mm256_broadcastsi128_si256(byteOrder));
    Store(dest, _mm256_or_si256(colors, Broadcast32(0xFF000000)));
}

IMG_AVX2_INLINE void ConvertFrom888(u8 * dest, const u8 * source) {
    AddAlpha(dest, source);
    // Reads source bytes 24 to 55, although the 16 pixels end at byte 47. These 8 extra bytes are
    // the reason for a READ_AHEAD of 3 pixels.
    AddAlpha(dest + 32, source + 24);
}

// --- Blending ----------------------------------------------------------------------------------------

IMG_AVX2_INLINE __m256i MultiplyWeight(__m256i channel, __m256i weight) {  // (channel * weight + 8) / 15
    __m256i sum = _mm256_add_epi16(_mm256_mullo_epi16(channel, weight), Broadcast16(8));
    // 4370 is 65536 / 15, rounded up. With weights of at most 7, the sum is at most 1793, and the
    // error is too small to change the quotient.
    return _mm256_mulhi_epu16(sum, Broadcast16(4370));
}

// Blends 16-bit channels. `major` is the colour with the larger weight.
IMG_AVX2_INLINE __m256i BlendChannels(__m256i major, __m256i minor, __m256i minorWeight) {
    // Moves major towards minor by the difference of the two rounded products. With major 200,
    // minor 100 and weight 7, this is 200 + 47 - 93 = 154. Weight 0 returns major unchanged.
    return _mm256_add_epi16(
        major, _mm256_sub_epi16(MultiplyWeight(minor, minorWeight), MultiplyWeight(major, minorWeight)));
}

IMG_AVX2 u32 BlendArgb(u8 * dest, const u8 * source, u32 width) {
    const __m256i zero = _mm256_setzero_si256();
    // Repeats the weight of a pixel for its four channels, as 16-bit values. In each lane,
    // lowPixels covers the first two pixels, and highPixels the other two.
    const __m256i lowPixels = _mm256_setr_epi8(0, -1, 0, -1, 0, -1, 0, -1, 4, -1, 4, -1, 4, -1, 4, -1, 0, -1,
                                               0, -1, 0, -1, 0, -1, 4, -1, 4, -1, 4, -1, 4, -1);
    const __m256i highPixels = _mm256_setr_epi8(8, -1, 8, -1, 8, -1, 8, -1, 12, -1, 12, -1, 12, -1, 12, -1, 8,
                                                -1, 8, -1, 8, -1, 8, -1, 12, -1, 12, -1, 12, -1, 12, -1);
    u32 x = 0;
    // Steps must not overlap as they do in ConvertRow: dest is also an input, and a pixel blended
    // twice would be wrong. So up to 7 pixels remain for the caller.
    for (; x + 8 <= width; x += 8) {
        __m256i sourcePixels = Load(source + usize{x} * 4);
        __m256i destPixels = Load(dest + usize{x} * 4);
        __m256i alpha = _mm256_srli_epi32(sourcePixels, 24);
        // alpha * 15, which the next step divides by 255 with rounding. Alpha 127 yields weight 7,
        // 128 yields 8, and 255 yields 15.
        __m256i weight = _mm256_sub_epi32(_mm256_slli_epi32(alpha, 4), alpha);
        // Calculated like ImgBlendWeight.
        weight = _mm256_mulhi_epu16(_mm256_add_epi32(weight, Broadcast32(129)), Broadcast32(257));
        // Blending always uses the smaller one of the two weights, at most 7. Fully opaque and
        // fully transparent pixels get 0, and thus copy the source or keep the destination
        // exactly.
        __m256i minorWeight = _mm256_min_epi16(weight, _mm256_sub_epi32(Broadcast32(15), weight));
        __m256i isSourceMajor = _mm256_cmpgt_epi32(weight, Broadcast32(7));
        __m256i major = _mm256_blendv_epi8(destPixels, sourcePixels, isSourceMajor);
        __m256i minor = _mm256_blendv_epi8(sourcePixels, destPixels, isSourceMajor);

        __m256i low = BlendChannels(_mm256_unpacklo_epi8(major, zero), _mm256_unpacklo_epi8(minor, zero),
                                    _mm256_shuffle_epi8(minorWeight, lowPixels));
        __m256i high = BlendChannels(_mm256_unpackhi_epi8(major, zero), _mm256_unpackhi_epi8(minor, zero),
                                     _mm256_shuffle_epi8(minorWeight, highPixels));
        __m256i colors = _mm256_and_si256(_mm256_packus_epi16(low, high), Broadcast32(0x00FFFFFF));
        // Alpha is not blended: the larger one of both is kept. The blended alpha was removed by
        // the mask above.
        __m256i alphas = _mm256_and_si256(_mm256_max_epu8(sourcePixels, destPixels), Broadcast32(0xFF000000));
        Store(dest + usize{x} * 4, _mm256_or_si256(colors, alphas));
    }
    return x;
}

// --- Mip levels --------------------------------------------------------------------------------------

// Two rows of 16 pixels, which yield 8 pixels of the next level.
struct SourceRows {
    __m256i upper[2], lower[2];
};

// One channel of two neighbouring pixels in each 32-bit element, so that one multiplication weights both.
struct PixelPairs {
    __m256i blue, green, red, alpha;
};

IMG_AVX2_INLINE PixelPairs SplitIntoChannelPairs(const __m256i (&row)[2]) {
    const __m256i byteOrder =
        BroadcastLane(_mm_setr_epi8(0, 1, 4, 5, 8, 9, 12, 13, 2, 3, 6, 7, 10, 11, 14, 15));
    // Brings blue and green of four pixels to the lower half of each lane, red and alpha to the
    // upper one. Each lane finally holds four pixels of row[0], then four of row[1]; StoreAverage
    // corrects this order.
    __m256i first = _mm256_shuffle_epi8(row[0], byteOrder);
    __m256i second = _mm256_shuffle_epi8(row[1], byteOrder);
    __m256i blueGreen = _mm256_unpacklo_epi64(first, second);
    __m256i redAlpha = _mm256_unpackhi_epi64(first, second);
    return {_mm256_and_si256(blueGreen, Broadcast16(0xFF)), _mm256_srli_epi16(blueGreen, 8),
            _mm256_and_si256(redAlpha, Broadcast16(0xFF)), _mm256_srli_epi16(redAlpha, 8)};
}

// The sum of color * alpha, divided by the sum of alpha, rounded down. The factor is slightly above 1 to compensate
// for floating-point errors, but too small to reach the next integer.
constexpr f32 SLIGHTLY_ABOVE_ONE = 1 + 1.0f / (1 << 20);

IMG_AVX2_INLINE __m256i WeightedMean(__m256i colors0, __m256i alphas0, __m256i colors1, __m256i alphas1,
                                     __m256 factor) {
    // Each multiplication adds two neighbouring pixels of a row, so the sum covers all four. It is
    // at most 4 * 255 * 255 = 260100, which a float represents exactly.
    __m256i sum = _mm256_add_epi32(_mm256_madd_epi16(colors0, alphas0), _mm256_madd_epi16(colors1, alphas1));
    return _mm256_cvttps_epi32(_mm256_mul_ps(_mm256_cvtepi32_ps(sum), factor));
}

IMG_AVX2_INLINE __m256i WeightedAverage(const PixelPairs & a, const PixelPairs & b) {
    // Multiplying by 1 adds the two 16-bit halves, which gives the sum of four alphas.
    __m256i alphas = _mm256_madd_epi16(_mm256_add_epi16(a.alpha, b.alpha), Broadcast16(1));
    // If all four alphas are 0, this divides by zero, and the colours are meaningless.
    // HalveVaryingAlpha replaces such pixels with the unweighted average, because their alphas are
    // equal.
    __m256 factor = _mm256_div_ps(_mm256_set1_ps(SLIGHTLY_ABOVE_ONE), _mm256_cvtepi32_ps(alphas));
    __m256i blue = WeightedMean(a.blue, a.alpha, b.blue, b.alpha, factor);
    __m256i green = WeightedMean(a.green, a.alpha, b.green, b.alpha, factor);
    __m256i red = WeightedMean(a.red, a.alpha, b.red, b.alpha, factor);
    // Each lane now holds four bytes of each channel, one channel after the other. The shuffle
    // turns them back into pixels. Alpha is the plain mean, rounded down.
    __m256i planes = _mm256_packus_epi16(_mm256_packus_epi32(blue, green),
                                         _mm256_packus_epi32(red, _mm256_srli_epi32(alphas, 2)));
    return _mm256_shuffle_epi8(
        planes, BroadcastLane(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15)));
}

enum PixelParity : bool {
    EVEN_PIXELS,
    ODD_PIXELS,
};
IMG_AVX2_INLINE __m256i SelectAlternatePixels(const __m256i (&row)[2], PixelParity parity) {
    __m256 a = _mm256_castsi256_ps(row[0]), b = _mm256_castsi256_ps(row[1]);
    // Takes two pixels from each lane of a, then of b. This is the same order as in
    // WeightedAverage, so that HalveVaryingAlpha can mix both results.
    return _mm256_castps_si256(parity == ODD_PIXELS ? _mm256_shuffle_ps(a, b, 0xDD)
                                                    : _mm256_shuffle_ps(a, b, 0x88));
}

struct UnweightedAverage {
    __m256i average;
    __m256i differences;  // zero in each byte that is equal in all four pixels
};

// (a + b + c + d + 2) / 4 for each byte. Averaging two averages sometimes rounds up twice, which the lowest bits
// reveal.
IMG_AVX2_INLINE UnweightedAverage AverageUnweighted(const SourceRows & sourceRows) {
    __m256i a = SelectAlternatePixels(sourceRows.upper, EVEN_PIXELS),
            b = SelectAlternatePixels(sourceRows.upper, ODD_PIXELS);
    __m256i c = SelectAlternatePixels(sourceRows.lower, EVEN_PIXELS),
            d = SelectAlternatePixels(sourceRows.lower, ODD_PIXELS);
    __m256i first = _mm256_avg_epu8(a, b);
    __m256i second = _mm256_avg_epu8(c, d);
    __m256i differsInPairs = _mm256_or_si256(_mm256_xor_si256(a, b), _mm256_xor_si256(c, d));
    __m256i differsBetweenPairs = _mm256_xor_si256(first, second);
    // Example: for 0, 1, 0, 0 the averages are 1 and 0, and their average is 1, but (1 + 2) / 4 is
    // 0. Both differences have the lowest bit set, so 1 is subtracted.
    __m256i roundingError =
        _mm256_and_si256(_mm256_and_si256(differsInPairs, differsBetweenPairs), Broadcast32(0x01010101));
    return {_mm256_sub_epi8(_mm256_avg_epu8(first, second), roundingError),
            _mm256_or_si256(differsInPairs, differsBetweenPairs)};
}

struct HalveJob {
    u8 * dest;
    const u8 * upper;
    const u8 * lower;
    // Of the new row, in pixels. The source rows have twice as many.
    u32 width;

    bool HasMore(u32 x) const { return x + 8 <= width; }

    IMG_AVX2_INLINE SourceRows LoadRows(u32 x) const {
        // One new pixel comes from two source pixels per row, which are 8 bytes.
        const u8 * upperPixels = upper + usize{x} * 8;
        const u8 * lowerPixels = lower + usize{x} * 8;
        // The distance from one pair of rows to the next one, if the rows follow each other in
        // memory.
        const uptr twoRows = 2 * static_cast<uptr>(lower - upper);
        Prefetch(upperPixels, twoRows);
        Prefetch(lowerPixels, twoRows);
        return {{Load(upperPixels), Load(upperPixels + 32)}, {Load(lowerPixels), Load(lowerPixels + 32)}};
    }
    IMG_AVX2_INLINE void StoreAverage(u32 x, __m256i average) const {
        Store(dest + usize{x} * 4, FixLaneOrder(average));
    }
};

// Areas of uniform alpha and of varying alpha are usually large, so each has its own loop, which ends where the other
// one may be faster.
IMG_AVX2 u32 HalveUniformAlpha(const HalveJob job, u32 x) {
    for (; job.HasMore(x); x += 8) {
        UnweightedAverage unweighted = AverageUnweighted(job.LoadRows(x));
        // Leaves these 8 pixels unwritten; the loops for varying alpha calculate them again from
        // the same x.
        if (!_mm256_testz_si256(unweighted.differences, Broadcast32(0xFF000000))) break;
        job.StoreAverage(x, unweighted.average);
    }
    return x;
}

IMG_AVX2 u32 HalveVaryingAlpha(const HalveJob job, u32 x) {
    while (job.HasMore(x)) {
        SourceRows sourceRows = job.LoadRows(x);
        PixelPairs upper = SplitIntoChannelPairs(sourceRows.upper);
        PixelPairs lower = SplitIntoChannelPairs(sourceRows.lower);
        __m256i weighted = WeightedAverage(upper, lower);
        // Compares the alphas of two neighbours with those below them. Equality is necessary for
        // four equal alphas, but not sufficient: 10, 20 above 10, 20 also passes. It is only a
        // cheap test for whether the exact one is worthwhile.
        __m256i isMaybeEqual = _mm256_cmpeq_epi32(upper.alpha, lower.alpha);
        if (!_mm256_testz_si256(isMaybeEqual, isMaybeEqual)) {
            UnweightedAverage unweighted = AverageUnweighted(sourceRows);
            __m256i isEqual =
                _mm256_cmpeq_epi32(_mm256_srli_epi32(unweighted.differences, 24), _mm256_setzero_si256());
            // Pixels with four equal alphas take the rounded average, as in HalveUniformAlpha, so
            // the result does not depend on which loop handles a pixel.
            job.StoreAverage(x, _mm256_blendv_epi8(weighted, unweighted.average, isEqual));
            // Returns after storing, so that the caller tries the uniform loop again. At least one
            // group is converted per call if enough pixels are left.
            return x + 8;
        }
        job.StoreAverage(x, weighted);
        x += 8;
    }
    return x;
}

struct ChannelIndices {
    // For each channel: indices of its bytes in 32 pixels, one per 16-bit element.
    alignas(64) u8 vector[4][64];
};

constexpr ChannelIndices MakeChannelIndices() {
    ChannelIndices indices = {};
    for (u32 i = 0; i < 4 * 64; i++)
        indices.vector[i / 64][i % 64] = static_cast<u8>(i % 64 / 2 * 4 + i / 64);
    return indices;
}
constexpr ChannelIndices CHANNEL_INDICES = MakeChannelIndices();

// 32 pixels, which yield 16 pixels of the next level.
struct PixelRow {
    __m512i first, second;

    static IMG_AVX512_INLINE PixelRow Load(const u8 * bits) {
        return {_mm512_loadu_si512(bits), _mm512_loadu_si512(bits + 64)};
    }
    IMG_AVX512_INLINE __m512i GetChannel(u32 channel) const {
        constexpr u64 LOWER_HALVES = 0x5555555555555555;
        // The permutation keeps the pixels in their natural order, so the result is stored without
        // FixLaneOrder.
        return _mm512_maskz_permutex2var_epi8(LOWER_HALVES, first,
                                              _mm512_load_si512(CHANNEL_INDICES.vector[channel]), second);
    }
};

IMG_AVX512_INLINE __m512i WeightedMeanAvx512(const PixelRow & upper, const PixelRow & lower, u32 channel,
                                             __m512i upperAlphas, __m512i lowerAlphas, __m512 factor) {
    __m512i sum = _mm512_add_epi32(_mm512_madd_epi16(upper.GetChannel(channel), upperAlphas),
                                   _mm512_madd_epi16(lower.GetChannel(channel), lowerAlphas));
    return _mm512_cvttps_epi32(_mm512_mul_ps(_mm512_cvtepi32_ps(sum), factor));
}

// Like HalveVaryingAlpha, but stops at the first pixels that may have uniform alpha.
IMG_AVX512 u32 HalveVaryingAlphaAvx512(const HalveJob job, u32 x) {
    constexpr u32 PIXELS = 16;
    for (; x + PIXELS <= job.width; x += PIXELS) {
        const PixelRow upper = PixelRow::Load(job.upper + usize{x} * 8);
        const PixelRow lower = PixelRow::Load(job.lower + usize{x} * 8);
        const __m512i upperAlphas = upper.GetChannel(3), lowerAlphas = lower.GetChannel(3);
        // Breaks before writing anything, and leaves these pixels to HalveVaryingAlpha. Four zero
        // alphas also end up here, so the division below never has a zero divisor.
        if (_mm512_cmpeq_epi32_mask(upperAlphas, lowerAlphas)) break;
        const __m512i alphas =
            _mm512_madd_epi16(_mm512_add_epi16(upperAlphas, lowerAlphas), _mm512_set1_epi16(1));
        const __m512 factor = _mm512_div_ps(_mm512_set1_ps(SLIGHTLY_ABOVE_ONE), _mm512_cvtepi32_ps(alphas));
        const __m512i blue = WeightedMeanAvx512(upper, lower, 0, upperAlphas, lowerAlphas, factor);
        const __m512i green = WeightedMeanAvx512(upper, lower, 1, upperAlphas, lowerAlphas, factor);
        const __m512i red = WeightedMeanAvx512(upper, lower, 2, upperAlphas, lowerAlphas, factor);
        // All values are at most 255, so shifting is enough to assemble the pixels.
        const __m512i blueGreen = _mm512_or_si512(blue, _mm512_slli_epi32(green, 8));
        const __m512i redAlpha = _mm512_or_si512(red, _mm512_slli_epi32(_mm512_srli_epi32(alphas, 2), 8));
        _mm512_storeu_si512(job.dest + usize{x} * 4,
                            _mm512_or_si512(blueGreen, _mm512_slli_epi32(redAlpha, 16)));
    }
    return x;
}

u32 HalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width) {
    const HalveJob job = {dest, upper, lower, width};
    const bool hasAvx512 = ImgCpuSupports(IMG_CPU_AVX512);
    u32 x = 0;
    // Both of the first two functions may return x unchanged. The loop still ends, because
    // HalveVaryingAlpha always advances by at least 8 pixels.
    while (job.HasMore(x)) {
        x = HalveUniformAlpha(job, x);
        if (hasAvx512) x = HalveVaryingAlphaAvx512(job, x);
        x = HalveVaryingAlpha(job, x);
    }
    return x;
}

}  // namespace

u32 ImgSimdHalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? HalveArgb(dest, upper, lower, width) : 0;
}
u32 ImgSimdArgbTo565(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, ConvertTo565>(dest, source, width) : 0;
}
u32 ImgSimdArgbTo1555(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, ConvertTo1555>(dest, source, width) : 0;
}
u32 ImgSimdArgbTo4444(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, ConvertTo4444>(dest, source, width) : 0;
}
u32 ImgSimdArgbTo888(u8 * dest, const u8 * source, u32 width) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return 0;
    // AVX-512 converts multiples of 64 pixels. ConvertRow then handles the rest if it has at least
    // 32 pixels, and otherwise adds 0.
    u32 x = ImgCpuSupports(IMG_CPU_AVX512) ? ArgbTo888Avx512(dest, source, width) : 0;
    return x + ConvertRow<3, 4, 32, ConvertTo888>(dest + usize{x} * 3, source + usize{x} * 4, width - x);
}
u32 ImgSimd565ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, ConvertFrom565>(dest, source, width) : 0;
}
u32 ImgSimd1555ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, ConvertFrom1555>(dest, source, width) : 0;
}
u32 ImgSimd4444ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, ConvertFrom4444>(dest, source, width) : 0;
}
u32 ImgSimd888ToArgb(u8 * dest, const u8 * source, u32 width) {
    // The last three pixels of a row always remain for the caller, because of the bytes that
    // AddAlpha loads in excess.
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 3, 16, ConvertFrom888, 3>(dest, source, width) : 0;
}
u32 ImgSimdBlendArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? BlendArgb(dest, source, width) : 0;
}
