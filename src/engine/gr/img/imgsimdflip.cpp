/*
 * Swaps two runs of pixels, blocks or bytes in vector steps and mirrors what it swaps on the way.
 * The finders at the end choose an instance of one loop by format or pixel size, and that loop
 * takes its mirroring from a policy type. Pixels of 3 bytes have loops of their own, since they do
 * not divide a vector evenly. A swap returns how many items it has done, counted from the start of
 * the first run, and the caller does the few that are left. Without AVX2 the finders return null
 * and the byte swap returns 0.
 */
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgsimd.h"
#include <algorithm>
#include <array>
#include <immintrin.h>

namespace {

using ByteOrder = std::array<u8, 16>;

// Reorders the bytes in each half of the vector.
IMG_AVX2_INLINE __m256i ReorderBytes(__m256i bytes, const ByteOrder & order) {
    __m128i indices = _mm_loadu_si128(reinterpret_cast<const __m128i *>(order.data()));
    return _mm256_shuffle_epi8(bytes, _mm256_broadcastsi128_si256(indices));
}

// Reverses the pixels of a vector in two steps, as the byte shuffle cannot cross the middle of a
// vector: ORDER reverses them within each half, then 0x4E exchanges the halves.
template <u32 UNIT_BYTES>
struct MirrorPixels {
    static constexpr usize BYTES = UNIT_BYTES;
    static constexpr bool FLIP_X = true;

    static constexpr ByteOrder MakeByteOrder() {
        ByteOrder order = {};
        // With 2 bytes a pixel, bytes 0 and 1 come from 14 and 15, bytes 2 and 3 from 12 and 13:
        // pixels are reversed, but the bytes within a pixel keep their order.
        for (u32 i = 0; i < 16; i++) order[i] = static_cast<u8>(16 - BYTES - i / BYTES * BYTES + i % BYTES);
        return order;
    }
    static constexpr ByteOrder ORDER = MakeByteOrder();

    static IMG_AVX2_INLINE __m256i MirrorVector(__m256i pixels) {
        return _mm256_permute4x64_epi64(ReorderBytes(pixels, ORDER), 0x4E);
    }
};

// Layout of a block half (8 bytes): endpoints in the low bits, 16 texels in the high ones.
struct HalfLayout {
    u32 texelBits;
    u32 firstBit;

    // Runs that fill whole bytes can be moved by the byte shuffle, others need shifts. Two texels
    // take 8 bits as explicit alphas, but 4 as colours and 6 as interpolated alphas.
    constexpr bool AreWholeBytes(u32 texels) const { return texels * texelBits % 8 == 0; }

    // Mask of the fields of this many bits that are swapped with the next higher field.
    constexpr u64 LowerFieldMask(u32 bits) const {
        // For COLORS and fields of 2 bits this gives 0x33333333 in the upper 32 bits. Endpoint
        // bits stay out of the mask.
        u64 fields = 0;
        for (u32 bit = 0; bit < 64 - firstBit; bit++) fields |= u64{bit / bits % 2 == 0} << (firstBit + bit);
        return fields;
    }

    // Source index of a byte when runs of this many texels are swapped.
    constexpr u32 GetSwappedByte(u32 byte, u32 texels) const {
        // For INTERPOLATED_ALPHAS and 8 texels the first byte is 2 and the distance 3, so bytes 2
        // to 4 trade places with 5 to 7. Endpoint bytes keep their index.
        u32 first = firstBit / 8, distance = texels * texelBits / 8;
        if (byte < first || !AreWholeBytes(texels)) return byte;
        return (byte - first) / distance % 2 ? byte - distance : byte + distance;
    }
};
// Texels fill the rest of the half exactly: 32 + 16 * 2, 0 + 16 * 4 and 16 + 16 * 3 are all 64, so
// every field has a partner to swap with.
constexpr HalfLayout COLORS = {2, 32}, EXPLICIT_ALPHAS = {4, 0}, INTERPOLATED_ALPHAS = {3, 16};

enum Axis : u32 {
    X_AXIS = 1,
    Y_AXIS = 2
};

// Mirrors by swapping neighbouring texels, then pairs, rows and pairs of rows. Swaps of complete bytes are combined
// into one shuffle. The block halves alternate in the four 64-bit lanes of a vector, and each lane is shifted by its
// own distance.
template <HalfLayout FIRST, HalfLayout SECOND, usize UNIT_BYTES, u32 FLIPPED_AXES>
struct MirrorBlocks {
    static constexpr usize BYTES = UNIT_BYTES;
    static constexpr bool FLIP_X = FLIPPED_AXES & X_AXIS, FLIP_Y = FLIPPED_AXES & Y_AXIS;

    static constexpr ByteOrder MakeByteOrder() {
        constexpr HalfLayout LAYOUTS[2] = {FIRST, SECOND};
        ByteOrder order = {};
        for (u32 i = 0; i < 16; i++) {
            const HalfLayout & layout = LAYOUTS[i / 8];
            u32 byte = i % 8;
            if (FLIP_X) byte = layout.GetSwappedByte(byte, 2);
            // Swapping runs of 4 texels and then of 8 reverses the four rows. For COLORS byte 4
            // becomes 5 and then 7, so row 0 is read from row 3.
            if (FLIP_Y) byte = layout.GetSwappedByte(layout.GetSwappedByte(byte, 4), 8);
            order[i] = static_cast<u8>(i / 8 * 8 + byte);
        }
        return order;
    }
    static constexpr ByteOrder ORDER = MakeByteOrder();

    static IMG_AVX2_INLINE __m256i AlternateLanes(u64 first, u64 second) {
        i64 a = static_cast<i64>(first), b = static_cast<i64>(second);
        return _mm256_setr_epi64x(a, b, a, b);
    }

    // Swaps runs of this many texels with the next ones, unless the shuffle already did.
    template <u32 TEXELS>
    static IMG_AVX2_INLINE __m256i SwapTexels(__m256i halves) {
        // A shift of 0 marks a half whose runs of this length are whole bytes. With a full mask
        // both terms of the OR are the unchanged half, so it passes through while the other half
        // is swapped.
        constexpr u32 SHIFT0 = FIRST.AreWholeBytes(TEXELS) ? 0 : FIRST.texelBits * TEXELS;
        constexpr u32 SHIFT1 = SECOND.AreWholeBytes(TEXELS) ? 0 : SECOND.texelBits * TEXELS;
        if constexpr (!SHIFT0 && !SHIFT1) return halves;
        const __m256i distances = AlternateLanes(SHIFT0, SHIFT1);
        const __m256i lower = AlternateLanes(SHIFT0 ? FIRST.LowerFieldMask(SHIFT0) : ~u64{0},
                                             SHIFT1 ? SECOND.LowerFieldMask(SHIFT1) : ~u64{0});
        // Lower fields move up and upper ones move down. Endpoint bits of a shifted half come out
        // as zero, since the mask leaves them out; MirrorVector puts them back.
        return _mm256_or_si256(_mm256_sllv_epi64(_mm256_and_si256(halves, lower), distances),
                               _mm256_and_si256(_mm256_srlv_epi64(halves, distances), lower));
    }

    // Each row of indices is one byte, which is mirrored by a lookup table per nibble.
    static IMG_AVX2_INLINE __m256i MirrorColorRows(__m256i halves) {
        // Entry n swaps the two texels in nibble n, and the nibbles change places as well. The
        // byte 0xE4, texels 0, 1, 2, 3 from the low bits up, gives 0x10 for its low nibble 4 and
        // 0x0B for its high nibble 14, together 0x1B, which is 3, 2, 1, 0.
        const __m256i toLow =
            _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
        // Entries are below 16, so shifting whole words by 4 carries nothing into the next byte.
        const __m256i toHigh = _mm256_slli_epi16(toLow, 4);
        const __m256i nibbles = _mm256_set1_epi8(15);
        return _mm256_or_si256(
            _mm256_shuffle_epi8(toHigh, _mm256_and_si256(halves, nibbles)),
            _mm256_shuffle_epi8(toLow, _mm256_and_si256(_mm256_srli_epi16(halves, 4), nibbles)));
    }

    static IMG_AVX2_INLINE __m256i MirrorVector(__m256i blocks) {
        constexpr bool HAS_ONLY_COLORS = FIRST.texelBits == COLORS.texelBits;
        // Without a vertical flip, ORDER moves bytes only for explicit alphas, where two texels
        // fill a byte, so the other layouts skip the shuffle.
        __m256i mirrored = FLIP_Y || FIRST.AreWholeBytes(2) ? ReorderBytes(blocks, ORDER) : blocks;
        if constexpr (FLIP_X)
            mirrored = HAS_ONLY_COLORS ? MirrorColorRows(mirrored) : SwapTexels<2>(SwapTexels<1>(mirrored));
        // Only interpolated alphas are shifted here: their rows of 12 bits share bytes, so ORDER
        // could swap just the pairs of rows.
        if constexpr (FLIP_Y) mirrored = SwapTexels<4>(mirrored);
        // Endpoints fill two 16-bit words before colours, one before interpolated alphas and none
        // before explicit ones. INTERPOLATED_ALPHAS with COLORS gives 0x01 | 0x30 = 0x31, which
        // the blend applies to both 128-bit halves.
        constexpr i32 ENDPOINT_WORDS = ((1 << FIRST.firstBit / 16) - 1) | ((1 << SECOND.firstBit / 16) - 1)
                                                                              << 4;
        // The steps above may clear endpoints or mirror them like texels, so they are taken from
        // the input again.
        mirrored = _mm256_blend_epi16(mirrored, blocks, ENDPOINT_WORDS);
        // Blocks in a row change places too: two of 16 bytes are exchanged, four of 8 bytes are
        // reversed.
        if constexpr (FLIP_X) return _mm256_permute4x64_epi64(mirrored, BYTES == 16 ? 0x4E : 0x1B);
        return mirrored;
    }
};

struct KeepBytes {
    static constexpr usize BYTES = 1;
    static constexpr bool FLIP_X = false;

    static IMG_AVX2_INLINE __m256i MirrorVector(__m256i bytes) { return bytes; }
};

// With FLIP_X the start of the first run goes with the end of the last one, so after a return of i
// the first i items of one and the last i of the other are done. The runs must not overlap: if
// both were the same run, the second half of the loop would swap everything back.
template <class MIRROR>
IMG_AVX2 usize SwapMirroredRuns(u8 * first, u8 * last, usize count) {
    constexpr usize ITEMS_PER_VECTOR = 32 / MIRROR::BYTES;
    usize i = 0;
    for (; i + ITEMS_PER_VECTOR <= count; i += ITEMS_PER_VECTOR) {
        __m256i * a = reinterpret_cast<__m256i *>(first + i * MIRROR::BYTES);
        __m256i * b = reinterpret_cast<__m256i *>(last + (MIRROR::FLIP_X ? count - ITEMS_PER_VECTOR - i : i) *
                                                             MIRROR::BYTES);
        __m256i mirroredA = MIRROR::MirrorVector(_mm256_loadu_si256(a));
        __m256i mirroredB = MIRROR::MirrorVector(_mm256_loadu_si256(b));
        // Both vectors are loaded before either store, as each store overwrites the other's
        // source.
        _mm256_storeu_si256(a, mirroredB);
        _mm256_storeu_si256(b, mirroredA);
    }
    return i;
}

// 16 pixels of 3 bytes fill three 128-bit vectors.
constexpr u32 RGB_PIXELS = 16, RGB_BYTES = 3;

struct RgbOrders {
    ByteOrder to[3][3];  // shuffle order for each destination and source vector
};

constexpr RgbOrders MakeRgbOrders() {
    // An index with the top bit set makes the shuffle write zero, so the parts taken from
    // different vectors can be combined by OR.
    constexpr u8 ZERO_BYTE = 0x80;
    RgbOrders orders = {};
    for (u32 i = 0; i < RGB_PIXELS * RGB_BYTES; i++) {
        // Destination byte 0 is the first byte of pixel 15, source byte 45, which is byte 13 of
        // vector 2. Only to[0][2] gets an index for it.
        u32 sourceByte = (RGB_PIXELS - 1 - i / RGB_BYTES) * RGB_BYTES + i % RGB_BYTES;
        for (u32 k = 0; k < 3; k++)
            orders.to[i / 16][k][i % 16] =
                sourceByte / 16 == k ? static_cast<u8>(sourceByte % 16) : ZERO_BYTE;
    }
    return orders;
}
constexpr RgbOrders RGB_ORDERS = MakeRgbOrders();

// Two runs of pixels to be swapped: one in the lower halves of the vectors, the other in the upper halves.
struct RgbVectors {
    __m256i v[3];

    static IMG_AVX2_INLINE __m128i * At(u8 * bits, u32 vector) {
        return reinterpret_cast<__m128i *>(bits + 16 * usize{vector});
    }
    static IMG_AVX2_INLINE __m256i Load(u8 * low, u8 * high, u32 vector) {
        return _mm256_loadu2_m128i(At(high, vector), At(low, vector));
    }
    // No loop, since the compiler would keep the array in memory.
    static IMG_AVX2_INLINE RgbVectors Load(u8 * low, u8 * high) {
        return {{Load(low, high, 0), Load(low, high, 1), Load(low, high, 2)}};
    }
    // Adds the bytes that destination vector TO takes from source vector FROM. Vector 0 takes
    // nothing from 0 and vector 2 nothing from 2, so these two shuffles are dropped when
    // compiling.
    template <u32 TO, u32 FROM>
    IMG_AVX2_INLINE __m256i CollectBytes(__m256i collected) const {
        constexpr ByteOrder ORDER = RGB_ORDERS.to[TO][FROM];
        constexpr bool HAS_ANY = std::ranges::any_of(ORDER, [](u8 index) { return index < 16; });
        if constexpr (!HAS_ANY) return collected;
        return _mm256_or_si256(collected, ReorderBytes(v[FROM], ORDER));
    }
    template <u32 TO>
    IMG_AVX2_INLINE void StoreMirrored(u8 * low, u8 * high) const {
        const __m256i mirrored =
            CollectBytes<TO, 2>(CollectBytes<TO, 1>(CollectBytes<TO, 0>(_mm256_setzero_si256())));
        _mm256_storeu2_m128i(At(high, TO), At(low, TO), mirrored);
    }
};

// AVX-512 VBMI selects bytes from two vectors at once, so 64 pixels are mirrored as three complete cache lines.
constexpr u32 LINE_BYTES = 64;

struct MirrorIndices {
    // For each destination line: indices into two source vectors.
    alignas(LINE_BYTES) u8 vector[3][LINE_BYTES];
};

// Indices count from the first of the two vectors: destination byte 0 comes from source byte 189,
// which is 125 after subtracting a line. Byte 62 of the middle line needs source byte 63, which
// lies before both of its vectors. That index wraps to 255, and StoreMirrored replaces what it
// picks.
constexpr MirrorIndices MakeMirrorIndices() {
    constexpr u32 FIRST_OF_TWO[3] = {LINE_BYTES, LINE_BYTES, 0};
    MirrorIndices indices = {};
    for (u32 i = 0; i < 3 * LINE_BYTES; i++)
        indices.vector[i / LINE_BYTES][i % LINE_BYTES] = static_cast<u8>(
            (LINE_BYTES - 1 - i / RGB_BYTES) * RGB_BYTES + i % RGB_BYTES - FIRST_OF_TWO[i / LINE_BYTES]);
    return indices;
}
constexpr MirrorIndices MIRROR_INDICES = MakeMirrorIndices();

struct RgbLines {
    __m512i v[3];

    static IMG_AVX512_INLINE RgbLines Load(const u8 * bits) {
        return {{_mm512_loadu_si512(bits), _mm512_loadu_si512(bits + LINE_BYTES),
                 _mm512_loadu_si512(bits + 2 * LINE_BYTES)}};
    }
    IMG_AVX512_INLINE void StoreMirrored(u8 * bits) const {
        // The middle line also needs one byte of the third vector.
        constexpr u64 THIRD_VECTOR_BYTE = u64{1} << 62;
        const __m512i top = _mm512_load_si512(MIRROR_INDICES.vector[0]);
        const __m512i middle = _mm512_load_si512(MIRROR_INDICES.vector[1]);
        const __m512i bottom = _mm512_load_si512(MIRROR_INDICES.vector[2]);
        _mm512_storeu_si512(bits, _mm512_permutex2var_epi8(v[1], top, v[2]));
        _mm512_storeu_si512(bits + LINE_BYTES,
                            _mm512_mask_permutexvar_epi8(_mm512_permutex2var_epi8(v[1], middle, v[2]),
                                                         THIRD_VECTOR_BYTE, _mm512_set1_epi8(LINE_BYTES - 1),
                                                         v[0]));
        _mm512_storeu_si512(bits + 2 * LINE_BYTES, _mm512_permutex2var_epi8(v[0], bottom, v[1]));
    }
};

IMG_AVX512 usize SwapRgbAvx512(u8 * first, u8 * last, usize count) {
    usize i = 0;
    for (; i + LINE_BYTES <= count; i += LINE_BYTES) {
        u8 * a = first + i * RGB_BYTES;
        u8 * b = last + (count - LINE_BYTES - i) * RGB_BYTES;
        const RgbLines linesA = RgbLines::Load(a), linesB = RgbLines::Load(b);
        linesA.StoreMirrored(b);
        linesB.StoreMirrored(a);
    }
    return i;
}

IMG_AVX2 usize SwapRgb(u8 * first, u8 * last, usize count) {
    // The loop below goes on at the i where the AVX-512 loop stopped, as both pair the runs in the
    // same way.
    usize i = ImgCpuSupports(IMG_CPU_AVX512) ? SwapRgbAvx512(first, last, count) : 0;
    for (; i + RGB_PIXELS <= count; i += RGB_PIXELS) {
        u8 * a = first + i * RGB_BYTES;
        u8 * b = last + (count - RGB_PIXELS - i) * RGB_BYTES;
        const RgbVectors pixels = RgbVectors::Load(a, b);
        // The addresses are given the other way round than to Load, which makes this a swap. All
        // three vectors are loaded by now, so the stores may overwrite both sources.
        pixels.StoreMirrored<0>(b, a);
        pixels.StoreMirrored<1>(b, a);
        pixels.StoreMirrored<2>(b, a);
    }
    return i;
}

// At least one axis must be asked for: with neither, this gives the vertical swap.
template <HalfLayout FIRST, HalfLayout SECOND, usize BYTES>
ImgSwapProc FindBlockSwap(bool flipX, bool flipY) {
    if (!flipX) return SwapMirroredRuns<MirrorBlocks<FIRST, SECOND, BYTES, Y_AXIS>>;
    return flipY ? SwapMirroredRuns<MirrorBlocks<FIRST, SECOND, BYTES, X_AXIS | Y_AXIS>>
                 : SwapMirroredRuns<MirrorBlocks<FIRST, SECOND, BYTES, X_AXIS>>;
}

}  // namespace

// The swap counts in blocks. Formats not named here are treated as interpolated alphas followed by
// colours, so only block formats may be passed.
ImgSwapProc ImgSimdFindBlockSwap(GrFormat format, bool flipX, bool flipY) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return nullptr;
    switch (format) {
    case GR_FORMAT_DXT1: return FindBlockSwap<COLORS, COLORS, 8>(flipX, flipY);
    case GR_FORMAT_DXTA: return FindBlockSwap<INTERPOLATED_ALPHAS, INTERPOLATED_ALPHAS, 8>(flipX, flipY);
    case GR_FORMAT_DXT2:
    case GR_FORMAT_DXT3: return FindBlockSwap<EXPLICIT_ALPHAS, COLORS, 16>(flipX, flipY);
    default: return FindBlockSwap<INTERPOLATED_ALPHAS, COLORS, 16>(flipX, flipY);
    }
}

// Does a multiple of 32 bytes, so up to 31 remain for the caller.
usize ImgSimdSwapBytes(u8 * a, u8 * b, usize count) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? SwapMirroredRuns<KeepBytes>(a, b, count) : 0;
}

ImgSwapProc ImgSimdFindPixelSwap(u32 bytes) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return nullptr;
    switch (bytes) {
    case 1: return SwapMirroredRuns<MirrorPixels<1>>;
    case 2: return SwapMirroredRuns<MirrorPixels<2>>;
    case 3: return SwapRgb;
    case 4: return SwapMirroredRuns<MirrorPixels<4>>;
    default: return nullptr;
    }
}
