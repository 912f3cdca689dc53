/*
 * Converts rows between 32-bit ARGB and narrower formats, blends one ARGB row over another and
 * averages two rows into one of half the width. The entry points at the end test the processor and
 * return how many pixels from the left are done, 0 without AVX2, and the caller does the rest.
 * Conversions share ConvertRow, which gets the work on one group of pixels as a template argument.
 * Halving passes its position between loops for uniform and for varying alpha. Many instructions
 * work on 128-bit lanes separately, so quarters of vectors have to be put in order before or after
 * them.
 */
#include "engine/gr/img/imgwide.h"
#include "engine/gr/img/imgcpu.h"
#include <immintrin.h>

namespace {

IMG_AVX2_INLINE __m256i Load(const u8 * bits) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i *>(bits));
}
IMG_AVX2_INLINE void Store(u8 * bits, __m256i value) {
    _mm256_storeu_si256(reinterpret_cast<__m256i *>(bits), value);
}
// The factor 0x10001 copies the value into both halves of 32 bits, so it must fit into 16.
IMG_AVX2_INLINE __m256i Words(u32 value) { return _mm256_set1_epi32(static_cast<i32>(value * 0x10001)); }
IMG_AVX2_INLINE __m256i Pixels(u32 value) { return _mm256_set1_epi32(static_cast<i32>(value)); }

IMG_AVX2_INLINE __m256i InEachLane(__m128i order) { return _mm256_broadcastsi128_si256(order); }

// Two vectors packed lane by lane come out as quarters 0, 2, 1, 3.
IMG_AVX2_INLINE __m256i InOrder(__m256i packed) { return _mm256_permute4x64_epi64(packed, 0xD8); }

// Where more is read than written, large images wait for their source: the processor looks ahead within a page
// only. The place may lie outside of the image.
IMG_AVX2_INLINE void FetchAhead(const u8 * bits, uptr distance) {
    // Added as integers, since pointer arithmetic must not leave the image. A prefetch from an
    // address that is not mapped does nothing.
    __builtin_prefetch(reinterpret_cast<const void *>(reinterpret_cast<uptr>(bits) + distance));
}

// ---- Conversions ----

// Converts a row in steps of PIXELS, whose loads may reach AHEAD more, and returns how many it did. Stores that
// cross a cache line cost double, so all but the first and the last step begin at a multiple of a vector; the
// pixels where two steps meet are converted twice.
template <u32 DEST_BYTES, u32 SOURCE_BYTES, u32 PIXELS, auto STEP, u32 AHEAD = 0>
IMG_AVX2 u32 ConvertRow(u8 * dest, const u8 * source, u32 width) {
    constexpr u32 VECTOR = 32, INVERSE_OF_3 = 11;  // 3 * 11 is 1 more than a vector
    constexpr u32 PAGE = 4096;
    // A row too narrow for one step and its loads is left to the caller as a whole.
    if (width < PIXELS + AHEAD) return 0;
    const u32 end = width - AHEAD, last = end - PIXELS;
    const u32 bytes = static_cast<u32>(-reinterpret_cast<uptr>(dest) % VECTOR);
    // The number of pixels after which `dest` reaches a multiple of 32. With 3 bytes a pixel and
    // 16 bytes to go, 16 * 11 % 32 = 16 pixels take 48 bytes, which also end at such a multiple.
    // The result is below PIXELS, so no gap is left after the first step.
    const u32 pixels = DEST_BYTES == 3 ? bytes * INVERSE_OF_3 % VECTOR : bytes / DEST_BYTES;
    // With 2 bytes a pixel, a width of 40 and 12 bytes to the next multiple of 32, steps start at
    // pixels 0, 6 and 22, and a last one at 24. As some pixels are converted twice, `dest` must
    // not overlap `source`.
    STEP(dest, source);
    u32 x = pixels ? pixels : PIXELS;
    for (; x <= last; x += PIXELS) {
        if constexpr (SOURCE_BYTES > DEST_BYTES) FetchAhead(source + usize{x} * SOURCE_BYTES, PAGE);
        STEP(dest + usize{x} * DEST_BYTES, source + usize{x} * SOURCE_BYTES);
    }
    if (x < end) STEP(dest + usize{last} * DEST_BYTES, source + usize{last} * SOURCE_BYTES);
    return end;
}

// Narrowing a channel to 5 bits is (31 * channel + 159) / 256, to 6 bits (63 * channel + 191) / 256.
IMG_AVX2_INLINE void To565(u8 * dest, const u8 * source) {
    // Gathers blue and green of four pixels in the lower half of a lane and red in the upper half,
    // with a zero byte above each red. Alpha is dropped.
    const __m256i order = InEachLane(_mm_setr_epi8(0, 1, 4, 5, 8, 9, 12, 13, 2, -1, 6, -1, 10, -1, 14, -1));
    __m256i first = _mm256_shuffle_epi8(Load(source), order);
    __m256i second = _mm256_shuffle_epi8(Load(source + 32), order);
    __m256i blueGreen = _mm256_unpacklo_epi64(first, second);
    // Words(31) multiplies the low byte by 31 and the high byte by 0, so green drops out of this
    // sum. The next line drops blue in the same way.
    __m256i blue = _mm256_add_epi16(_mm256_maddubs_epi16(blueGreen, Words(31)), Words(159));
    __m256i green = _mm256_add_epi16(_mm256_maddubs_epi16(blueGreen, Words(63 << 8)), Words(191));
    // Red is kept 8 times as large, so its quotient by 256 lies at bit 11 without a shift. The
    // largest value, (31 * 255 + 159) * 8 = 64512, still fits into 16 bits.
    __m256i red = _mm256_mullo_epi16(_mm256_unpackhi_epi64(first, second), Words(31 << 3));
    blue = _mm256_srli_epi16(blue, 8);
    // Shifting by 3 instead of 8 leaves the quotient by 256 at bit 5, and the mask removes the
    // remainder.
    green = _mm256_and_si256(_mm256_srli_epi16(green, 3), Words(0x07E0));
    red = _mm256_and_si256(_mm256_add_epi16(red, Words(159 << 3)), Words(0xF800));
    Store(dest, InOrder(_mm256_or_si256(_mm256_or_si256(blue, red), green)));
}

IMG_AVX2_INLINE __m256i Fields1555Of(__m256i pixels) {  // 16 bits in each of 8 lanes
    // Taking off its top three bits scales a channel down, so that adding 4 to round cannot
    // overflow: 255 - 7 + 4 = 252, whose upper five bits are 31. Alpha is not rounded; its top bit
    // decides.
    __m256i top = _mm256_and_si256(_mm256_srli_epi16(pixels, 5), Pixels(0x00070707));
    __m256i rounded = _mm256_add_epi8(_mm256_sub_epi8(pixels, top), Pixels(0x00040404));
    __m256i fields = _mm256_and_si256(rounded, Pixels(0x80F8F8F8));
    // Green times 32 lands right above blue, and alpha times 2 right above red. The next line
    // lifts red and alpha by 10 bits, adds both pairs and shifts them down by 3, which leaves
    // alpha at bit 15.
    __m256i pairs = _mm256_maddubs_epi16(fields, Pixels(0x02012001));  // blue and green; red and alpha
    return _mm256_srli_epi32(_mm256_madd_epi16(pairs, Pixels(0x04000001)), 3);
}

IMG_AVX2_INLINE void To1555(u8 * dest, const u8 * source) {
    Store(dest, InOrder(_mm256_packus_epi32(Fields1555Of(Load(source)), Fields1555Of(Load(source + 32)))));
}

IMG_AVX2_INLINE __m256i NibblesOf(__m256i pixels) {  // 8 bits in each of 16 lanes
    // Works like Fields1555Of, but for 4 bits and with alpha rounded too: 255 - 15 + 8 = 248 gives
    // 15, and 128 - 8 + 8 = 128 gives 8.
    __m256i top = _mm256_and_si256(_mm256_srli_epi16(pixels, 4), Pixels(0x0F0F0F0F));
    __m256i rounded = _mm256_add_epi8(_mm256_sub_epi8(pixels, top), Pixels(0x08080808));
    __m256i fields = _mm256_and_si256(rounded, Pixels(0xF0F0F0F0));
    // Blue and 16 times green, shifted down by 4, are the two nibbles of one byte; the same goes
    // for red and alpha.
    return _mm256_srli_epi16(_mm256_maddubs_epi16(fields, Pixels(0x10011001)), 4);
}

IMG_AVX2_INLINE void To4444(u8 * dest, const u8 * source) {
    Store(dest, InOrder(_mm256_packus_epi16(NibblesOf(Load(source)), NibblesOf(Load(source + 32)))));
}

// The 24 bytes of 8 pixels without alpha, as words of 4 bytes at the places that they have in the result.
IMG_AVX2_INLINE __m256i DropAlpha(const u8 * source, __m256i places) {
    // Leaves the last word of each lane zero, so the lists of places use word 3 as a filler.
    const __m128i colors = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
    return _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(Load(source), _mm256_broadcastsi128_si256(colors)),
                                       places);
}

IMG_AVX2_INLINE void To888(u8 * dest, const u8 * source) {  // four vectors fill three
    // The six words of each 8 pixels are rotated to where the output needs them. Words 0 and 1 of
    // b go to places 6 and 7, behind the 24 bytes of a, and its other four to the start of the
    // second vector. The blends then pick by place.
    __m256i a = DropAlpha(source, _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 3, 3));
    __m256i b = DropAlpha(source + 32, _mm256_setr_epi32(2, 4, 5, 6, 3, 3, 0, 1));
    __m256i c = DropAlpha(source + 64, _mm256_setr_epi32(5, 6, 3, 3, 0, 1, 2, 4));
    __m256i d = DropAlpha(source + 96, _mm256_setr_epi32(3, 3, 0, 1, 2, 4, 5, 6));
    Store(dest, _mm256_blend_epi32(a, b, 0xC0));
    Store(dest + 32, _mm256_blend_epi32(b, c, 0xF0));
    Store(dest + 64, _mm256_blend_epi32(c, d, 0xFC));
}

struct ColorPlaces {
    alignas(64) u8 of[3][64];  // for each line what it takes of its two vectors
};

constexpr ColorPlaces MakeColorPlaces() {
    ColorPlaces places = {};
    for (u32 i = 0; i < 3 * 64; i++)
        places.of[i / 64][i % 64] = static_cast<u8>(i / 3 * 4 + i % 3 - i / 64 * 64);
    return places;
}
constexpr ColorPlaces COLOR_PLACES = MakeColorPlaces();

IMG_AVX512 u32 ArgbTo888Lines(u8 * dest, const u8 * source, u32 width) {
    constexpr u32 PIXELS = 64;
    const __m512i first = _mm512_load_si512(COLOR_PLACES.of[0]);
    const __m512i second = _mm512_load_si512(COLOR_PLACES.of[1]);
    const __m512i third = _mm512_load_si512(COLOR_PLACES.of[2]);
    u32 x = 0;
    // x does not exceed `width`, so the difference cannot wrap.
    for (; width - x >= PIXELS; x += PIXELS) {
        const u8 * pixels = source + usize{x} * 4;
        u8 * colors = dest + usize{x} * 3;
        __m512i a = _mm512_loadu_si512(pixels), b = _mm512_loadu_si512(pixels + 64);
        __m512i c = _mm512_loadu_si512(pixels + 128), d = _mm512_loadu_si512(pixels + 192);
        _mm512_storeu_si512(colors, _mm512_permutex2var_epi8(a, first, b));
        _mm512_storeu_si512(colors + 64, _mm512_permutex2var_epi8(b, second, c));
        _mm512_storeu_si512(colors + 128, _mm512_permutex2var_epi8(c, third, d));
    }
    return x;
}

// Writes 16 pixels, given blue and green in the low bytes, red and alpha in the high ones.
IMG_AVX2_INLINE void StoreHalves(u8 * dest, __m256i blueGreen, __m256i redAlpha) {
    Store(dest, _mm256_unpacklo_epi16(blueGreen, redAlpha));
    Store(dest + 32, _mm256_unpackhi_epi16(blueGreen, redAlpha));
}

// Fields are widened by multiplying them at the top of a word: 8.25 is 5 to 8 bits, 4.0625 is 6 to 8.
IMG_AVX2_INLINE void From565(u8 * dest, const u8 * source) {
    // The quarters are exchanged beforehand, because StoreHalves unpacks within lanes: its first
    // result then holds pixels 0 to 7 and its second one 8 to 15.
    __m256i pixels = InOrder(Load(source));
    // Blue at the top of a word is blue * 2048. Times 264 and divided by 65536 this is blue *
    // 8.25, so 31 gives 255.75, cut to 255.
    __m256i blue = _mm256_mulhi_epu16(_mm256_slli_epi16(pixels, 11), Words(264));
    // Green stays at bit 5 and needs a larger factor: 32 * 8320 / 65536 = 4.0625, which turns 63
    // into 255.
    __m256i green = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Words(0x07E0)), Words(8320));
    __m256i red = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Words(0xF800)), Words(264));
    StoreHalves(dest, _mm256_or_si256(blue, _mm256_slli_epi16(green, 8)),
                _mm256_or_si256(red, Words(0xFF00)));
}

IMG_AVX2_INLINE void From1555(u8 * dest, const u8 * source) {
    __m256i pixels = InOrder(Load(source));
    __m256i blue = _mm256_mulhi_epu16(_mm256_slli_epi16(pixels, 11), Words(264));
    // The lower a field lies, the larger its factor: 32 * 16896 and 1024 * 528 are both 8.25 *
    // 65536.
    __m256i green = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Words(0x03E0)), Words(16896));
    __m256i red = _mm256_mulhi_epu16(_mm256_and_si256(pixels, Words(0x7C00)), Words(528));
    // The arithmetic shift spreads the top bit over the whole word, so alpha becomes 0 or 255.
    __m256i alpha = _mm256_slli_epi16(_mm256_srai_epi16(pixels, 15), 8);
    StoreHalves(dest, _mm256_or_si256(blue, _mm256_slli_epi16(green, 8)), _mm256_or_si256(red, alpha));
}

IMG_AVX2_INLINE void From4444(u8 * dest, const u8 * source) {
    __m256i pixels = InOrder(Load(source));
    __m256i blueRed = _mm256_and_si256(pixels, Words(0x0F0F));
    __m256i greenAlpha = _mm256_and_si256(pixels, Words(0xF0F0));
    // Repeating a nibble multiplies it by 17, so 15 becomes 255.
    blueRed = _mm256_or_si256(blueRed, _mm256_slli_epi16(blueRed, 4));
    greenAlpha = _mm256_or_si256(greenAlpha, _mm256_srli_epi16(greenAlpha, 4));
    Store(dest, _mm256_unpacklo_epi8(blueRed, greenAlpha));
    Store(dest + 32, _mm256_unpackhi_epi8(blueRed, greenAlpha));
}

IMG_AVX2_INLINE void AddAlpha(u8 * dest, const u8 * source) {  // 8 pixels, 24 bytes of the 32 that it loads
    const __m128i pixels = _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    // Pixel 4 starts at byte 12, so word 3 also opens the upper half. Each half then has its four
    // pixels in the first 12 bytes, where the shuffle expects them.
    __m256i halves = _mm256_permutevar8x32_epi32(Load(source), _mm256_setr_epi32(0, 1, 2, 3, 3, 4, 5, 6));
    __m256i colors = _mm256_shuffle_epi8(halves, _mm256_broadcastsi128_si256(pixels));
    Store(dest, _mm256_or_si256(colors, Pixels(0xFF000000)));
}

IMG_AVX2_INLINE void From888(u8 * dest, const u8 * source) {
    AddAlpha(dest, source);
    // This loads bytes 24 to 55, which is 8 more than the 48 of these 16 pixels. That is less than
    // 3 pixels, hence the AHEAD of 3 in ImgWide888ToArgb.
    AddAlpha(dest + 32, source + 24);
}

// ---- Blending ----

IMG_AVX2_INLINE __m256i Share(__m256i channel, __m256i weight) {  // (channel * weight + 8) / 15
    __m256i sum = _mm256_add_epi16(_mm256_mullo_epi16(channel, weight), Words(8));
    // 4370 / 65536 is slightly more than 1 / 15, and the quotient is exact for sums below 4681.
    // Shares of at most 7 keep the sum within 255 * 7 + 8 = 1793.
    return _mm256_mulhi_epu16(sum, Words(4370));
}

// Moves a share of `near`, the side with the larger weight, over to `far`. One channel a word.
IMG_AVX2_INLINE __m256i Move(__m256i near, __m256i far, __m256i share) {
    // Equal colours have equal shares, so blending them changes nothing.
    return _mm256_add_epi16(near, _mm256_sub_epi16(Share(far, share), Share(near, share)));
}

// Blends `source` over `dest`. Unlike ConvertRow it reads what it writes, so a pixel must not be
// done twice: it stops after the last full group of 8 and leaves up to 7 to the caller.
IMG_AVX2 u32 BlendArgb(u8 * dest, const u8 * source, u32 width) {
    const __m256i zero = _mm256_setzero_si256();
    // Copies the share of each pixel into four words, one per channel, for the pixels that
    // unpacking takes from the lower half of a lane.
    const __m256i lowPixels = _mm256_setr_epi8(0, -1, 0, -1, 0, -1, 0, -1, 4, -1, 4, -1, 4, -1, 4, -1, 0, -1,
                                               0, -1, 0, -1, 0, -1, 4, -1, 4, -1, 4, -1, 4, -1);
    const __m256i highPixels = _mm256_setr_epi8(8, -1, 8, -1, 8, -1, 8, -1, 12, -1, 12, -1, 12, -1, 12, -1, 8,
                                                -1, 8, -1, 8, -1, 8, -1, 12, -1, 12, -1, 12, -1, 12, -1);
    u32 x = 0;
    for (; x + 8 <= width; x += 8) {
        __m256i over = Load(source + usize{x} * 4);
        __m256i under = Load(dest + usize{x} * 4);
        __m256i alpha = _mm256_srli_epi32(over, 24);
        // This is alpha * 15, which the next line divides by 255 and rounds: 128 gives (1920 +
        // 129) * 257 / 65536 = 8, and 255 gives 15.
        __m256i weight = _mm256_sub_epi32(_mm256_slli_epi32(alpha, 4), alpha);
        weight = _mm256_mulhi_epu16(_mm256_add_epi32(weight, Pixels(129)), Pixels(257));  // as ImgBlendWeight
        // The smaller of the weights of both sides, at most 7. It is 0 for weights 0 and 15, where
        // one side is kept exactly.
        __m256i share = _mm256_min_epi16(weight, _mm256_sub_epi32(Pixels(15), weight));
        __m256i mostlyOver = _mm256_cmpgt_epi32(weight, Pixels(7));
        __m256i near = _mm256_blendv_epi8(under, over, mostlyOver);
        __m256i far = _mm256_blendv_epi8(over, under, mostlyOver);

        __m256i low = Move(_mm256_unpacklo_epi8(near, zero), _mm256_unpacklo_epi8(far, zero),
                           _mm256_shuffle_epi8(share, lowPixels));
        __m256i high = Move(_mm256_unpackhi_epi8(near, zero), _mm256_unpackhi_epi8(far, zero),
                            _mm256_shuffle_epi8(share, highPixels));
        __m256i colors = _mm256_and_si256(_mm256_packus_epi16(low, high), Pixels(0x00FFFFFF));
        // Alpha is not blended: the larger one of both is kept.
        __m256i alphas = _mm256_and_si256(_mm256_max_epu8(over, under), Pixels(0xFF000000));
        Store(dest + usize{x} * 4, _mm256_or_si256(colors, alphas));
    }
    return x;
}

// ---- Mip levels ----

struct Square {  // two rows of 16 pixels, for 8 of the next level
    __m256i upper[2], lower[2];
};

// The same channel of two neighbours in the two words of each lane, so that one multiplication weighs both.
struct Pairs {
    __m256i blue, green, red, alpha;
};

IMG_AVX2_INLINE Pairs PairUp(const __m256i (&row)[2]) {
    // Puts blue and green of four pixels before their red and alpha, so that neighbours share 32
    // bits once the channels are separated.
    const __m256i order = InEachLane(_mm_setr_epi8(0, 1, 4, 5, 8, 9, 12, 13, 2, 3, 6, 7, 10, 11, 14, 15));
    __m256i first = _mm256_shuffle_epi8(row[0], order);
    __m256i second = _mm256_shuffle_epi8(row[1], order);
    __m256i blueGreen = _mm256_unpacklo_epi64(first, second);
    __m256i redAlpha = _mm256_unpackhi_epi64(first, second);
    return {_mm256_and_si256(blueGreen, Words(0xFF)), _mm256_srli_epi16(blueGreen, 8),
            _mm256_and_si256(redAlpha, Words(0xFF)), _mm256_srli_epi16(redAlpha, 8)};
}

// Sum of color * alpha over sum of alpha, rounded down. The factor is larger by less than what separates a
// quotient from the next whole number, and by more than floats blur it.
constexpr f32 ABOVE_ONE = 1 + 1.0f / (1 << 20);

IMG_AVX2_INLINE __m256i Weigh(__m256i colors0, __m256i alphas0, __m256i colors1, __m256i alphas1,
                              __m256 factor) {
    // At most 4 * 255 * 255 = 260100, which a float holds exactly.
    __m256i sum = _mm256_add_epi32(_mm256_madd_epi16(colors0, alphas0), _mm256_madd_epi16(colors1, alphas1));
    return _mm256_cvttps_epi32(_mm256_mul_ps(_mm256_cvtepi32_ps(sum), factor));
}

IMG_AVX2_INLINE __m256i AverageWeighted(const Pairs & a, const Pairs & b) {
    __m256i alphas = _mm256_madd_epi16(_mm256_add_epi16(a.alpha, b.alpha), Words(1));
    // If all four alphas are 0, the factor is infinite and the products with it are not numbers.
    // HalveSoft replaces such results, as four zeros count as equal.
    __m256 factor = _mm256_div_ps(_mm256_set1_ps(ABOVE_ONE), _mm256_cvtepi32_ps(alphas));
    __m256i blue = Weigh(a.blue, a.alpha, b.blue, b.alpha, factor);
    __m256i green = Weigh(a.green, a.alpha, b.green, b.alpha, factor);
    __m256i red = Weigh(a.red, a.alpha, b.red, b.alpha, factor);
    // Alpha is the sum divided by 4, rounded down. After packing, a lane holds four bytes each of
    // blue, green, red and alpha, which the shuffle regroups into pixels.
    __m256i planes = _mm256_packus_epi16(_mm256_packus_epi32(blue, green),
                                         _mm256_packus_epi32(red, _mm256_srli_epi32(alphas, 2)));
    return _mm256_shuffle_epi8(
        planes, InEachLane(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15)));
}

IMG_AVX2_INLINE __m256i Every2nd(const __m256i (&row)[2], bool odd) {
    __m256 a = _mm256_castsi256_ps(row[0]), b = _mm256_castsi256_ps(row[1]);
    return _mm256_castps_si256(odd ? _mm256_shuffle_ps(a, b, 0xDD) : _mm256_shuffle_ps(a, b, 0x88));
}

struct Even {
    __m256i average;
    __m256i differences;  // zero in bytes where all four are equal
};

// (a + b + c + d + 2) / 4 of every byte: two means of two round up too often, which the last bits tell.
IMG_AVX2_INLINE Even AverageEvenly(const Square & square) {
    __m256i a = Every2nd(square.upper, false), b = Every2nd(square.upper, true);
    __m256i c = Every2nd(square.lower, false), d = Every2nd(square.lower, true);
    __m256i first = _mm256_avg_epu8(a, b);
    __m256i second = _mm256_avg_epu8(c, d);
    __m256i inPairs = _mm256_or_si256(_mm256_xor_si256(a, b), _mm256_xor_si256(c, d));
    __m256i ofPairs = _mm256_xor_si256(first, second);
    // For 0, 1, 0, 0 the means are 1 and 0, and their mean is 1, although (1 + 2) / 4 is 0. Both
    // last bits tested here are set, so 1 is taken off. For 0, 1, 1, 1 both means are 1 and
    // nothing is.
    __m256i tooMuch = _mm256_and_si256(_mm256_and_si256(inPairs, ofPairs), Pixels(0x01010101));
    return {_mm256_sub_epi8(_mm256_avg_epu8(first, second), tooMuch), _mm256_or_si256(inPairs, ofPairs)};
}

// The rows that all halving loops share. `width` counts pixels of the result, and each is made of
// 2 x 2 source pixels, so a step of 1 in x is 8 bytes in the source rows and 4 in `dest`.
struct Halving {
    u8 * dest;
    const u8 * upper;
    const u8 * lower;
    u32 width;

    bool HasMore(u32 x) const { return x + 8 <= width; }

    IMG_AVX2_INLINE Square LoadSquare(u32 x) const {
        const u8 * above = upper + usize{x} * 8;
        const u8 * below = lower + usize{x} * 8;
        // Leads to the same place in the next pair of rows, provided that rows are evenly spaced.
        const uptr twoRows = 2 * static_cast<uptr>(lower - upper);
        FetchAhead(above, twoRows);
        FetchAhead(below, twoRows);
        return {{Load(above), Load(above + 32)}, {Load(below), Load(below + 32)}};
    }
    IMG_AVX2_INLINE void StoreAverage(u32 x, __m256i average) const {
        Store(dest + usize{x} * 4, InOrder(average));
    }
};

// Regions of one alpha and soft ones go on for a while: each has a loop of its own, which ends where the other
// one may be faster.
IMG_AVX2 u32 HalveEven(const Halving halving, u32 x) {
    for (; halving.HasMore(x); x += 8) {
        Even even = AverageEvenly(halving.LoadSquare(x));
        if (!_mm256_testz_si256(even.differences, Pixels(0xFF000000))) break;
        halving.StoreAverage(x, even.average);
    }
    return x;
}

// Does at least one group of 8 if there is one, which guarantees that the loop in HalveArgb ends.
IMG_AVX2 u32 HalveSoft(const Halving halving, u32 x) {
    while (halving.HasMore(x)) {
        Square square = halving.LoadSquare(x);
        Pairs upper = PairUp(square.upper);
        Pairs lower = PairUp(square.lower);
        __m256i weighted = AverageWeighted(upper, lower);
        // Compares the two upper alphas of a square with the two below at once. This must hold if
        // all four are equal but does not prove it, so the full test is made only then.
        __m256i maybeEqual = _mm256_cmpeq_epi32(upper.alpha, lower.alpha);
        if (!_mm256_testz_si256(maybeEqual, maybeEqual)) {
            Even even = AverageEvenly(square);
            __m256i equal =
                _mm256_cmpeq_epi32(_mm256_srli_epi32(even.differences, 24), _mm256_setzero_si256());
            // Decided for each pixel of the result: the weighted average stays wherever the four
            // alphas differ.
            halving.StoreAverage(x, _mm256_blendv_epi8(weighted, even.average, equal));
            // Goes back to HalveArgb, which tries HalveEven next.
            return x + 8;
        }
        halving.StoreAverage(x, weighted);
        x += 8;
    }
    return x;
}

struct ChannelPlaces {
    alignas(64) u8 of[4][64];  // of a channel of 32 pixels, in the lower half of a word each
};

constexpr ChannelPlaces MakeChannelPlaces() {
    ChannelPlaces places = {};
    // Both bytes of a word get the same index, and Channel zeroes the upper one. Word 1 of green
    // takes byte 1 * 4 + 1 = 5.
    for (u32 i = 0; i < 4 * 64; i++) places.of[i / 64][i % 64] = static_cast<u8>(i % 64 / 2 * 4 + i / 64);
    return places;
}
constexpr ChannelPlaces CHANNEL_PLACES = MakeChannelPlaces();

struct Row {  // 32 pixels, for 16 of the next level
    __m512i first, second;

    static IMG_AVX512_INLINE Row Load(const u8 * bits) {
        return {_mm512_loadu_si512(bits), _mm512_loadu_si512(bits + 64)};
    }
    IMG_AVX512_INLINE __m512i Channel(u32 channel) const {
        constexpr u64 LOWER_HALVES = 0x5555555555555555;
        return _mm512_maskz_permutex2var_epi8(LOWER_HALVES, first,
                                              _mm512_load_si512(CHANNEL_PLACES.of[channel]), second);
    }
};

IMG_AVX512_INLINE __m512i WeighLine(const Row & upper, const Row & lower, u32 channel, __m512i upperAlphas,
                                    __m512i lowerAlphas, __m512 factor) {
    __m512i sum = _mm512_add_epi32(_mm512_madd_epi16(upper.Channel(channel), upperAlphas),
                                   _mm512_madd_epi16(lower.Channel(channel), lowerAlphas));
    return _mm512_cvttps_epi32(_mm512_mul_ps(_mm512_cvtepi32_ps(sum), factor));
}

// As HalveSoft, up to the first pixels that might all have one alpha.
IMG_AVX512 u32 HalveSoftLines(const Halving halving, u32 x) {
    constexpr u32 PIXELS = 16;
    for (; x + PIXELS <= halving.width; x += PIXELS) {
        const Row upper = Row::Load(halving.upper + usize{x} * 8);
        const Row lower = Row::Load(halving.lower + usize{x} * 8);
        const __m512i upperAlphas = upper.Channel(3), lowerAlphas = lower.Channel(3);
        // Stops before the division, which therefore has no sum of 0: four alphas of 0 would have
        // been equal here.
        if (_mm512_cmpeq_epi32_mask(upperAlphas, lowerAlphas)) break;
        const __m512i alphas =
            _mm512_madd_epi16(_mm512_add_epi16(upperAlphas, lowerAlphas), _mm512_set1_epi16(1));
        const __m512 factor = _mm512_div_ps(_mm512_set1_ps(ABOVE_ONE), _mm512_cvtepi32_ps(alphas));
        const __m512i blue = WeighLine(upper, lower, 0, upperAlphas, lowerAlphas, factor);
        const __m512i green = WeighLine(upper, lower, 1, upperAlphas, lowerAlphas, factor);
        const __m512i red = WeighLine(upper, lower, 2, upperAlphas, lowerAlphas, factor);
        // Values do not exceed 255, so shifts and ORs can place them without packing. The pixels
        // are in order already, since these indices reach across whole vectors.
        const __m512i blueGreen = _mm512_or_si512(blue, _mm512_slli_epi32(green, 8));
        const __m512i redAlpha = _mm512_or_si512(red, _mm512_slli_epi32(_mm512_srli_epi32(alphas, 2), 8));
        _mm512_storeu_si512(halving.dest + usize{x} * 4,
                            _mm512_or_si512(blueGreen, _mm512_slli_epi32(redAlpha, 16)));
    }
    return x;
}

u32 HalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width) {
    const Halving halving = {dest, upper, lower, width};
    const bool hasLines = ImgCpuSupports(IMG_CPU_AVX512);
    u32 x = 0;
    // Each loop starts where the one before stopped and may do nothing, except for HalveSoft,
    // which makes progress in every round.
    while (halving.HasMore(x)) {
        x = HalveEven(halving, x);
        if (hasLines) x = HalveSoftLines(halving, x);
        x = HalveSoft(halving, x);
    }
    return x;
}

}  // namespace

// Both `width` and the result count pixels of the new level, so the source rows need twice as
// many. Up to 7 pixels remain for the caller.
u32 ImgWideHalveArgb(u8 * dest, const u8 * upper, const u8 * lower, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? HalveArgb(dest, upper, lower, width) : 0;
}
u32 ImgWideArgbTo565(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, To565>(dest, source, width) : 0;
}
u32 ImgWideArgbTo1555(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, To1555>(dest, source, width) : 0;
}
u32 ImgWideArgbTo4444(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<2, 4, 16, To4444>(dest, source, width) : 0;
}
u32 ImgWideArgbTo888(u8 * dest, const u8 * source, u32 width) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return 0;
    u32 x = ImgCpuSupports(IMG_CPU_AVX512) ? ArgbTo888Lines(dest, source, width) : 0;
    // Fewer than 64 pixels are left after the AVX-512 loop. If they are fewer than 32, ConvertRow
    // adds 0 and they remain for the caller.
    return x + ConvertRow<3, 4, 32, To888>(dest + usize{x} * 3, source + usize{x} * 4, width - x);
}
u32 ImgWide565ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, From565>(dest, source, width) : 0;
}
u32 ImgWide1555ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, From1555>(dest, source, width) : 0;
}
u32 ImgWide4444ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 2, 16, From4444>(dest, source, width) : 0;
}
// Leaves at least the last 3 pixels to the caller, because the loads reach beyond the pixels that
// they convert.
u32 ImgWide888ToArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? ConvertRow<4, 3, 16, From888, 3>(dest, source, width) : 0;
}
u32 ImgWideBlendArgb(u8 * dest, const u8 * source, u32 width) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? BlendArgb(dest, source, width) : 0;
}
