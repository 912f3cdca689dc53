/*
 * Exchanges two runs of texture data with AVX2 or AVX-512 and mirrors them on the way, for plain
 * bytes, pixels of 1 to 4 bytes or DXT blocks. The exported functions check the processor, then
 * run or hand out an exchange loop. A loop returns how many units it has done, and the caller has
 * to exchange the rest. The generic loop passes a vector of each run through Apply of a mirror
 * type and stores them crosswise. Byte orders are built at compile time; indices that do not fill
 * bytes need bit shifts as well.
 */
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgwide.h"
#include <algorithm>
#include <array>
#include <immintrin.h>

namespace {

using ByteOrder = std::array<u8, 16>;

IMG_AVX2_INLINE __m256i Reorder(__m256i bytes, const ByteOrder & order) {  // in each half of the vector
    __m128i places = _mm_loadu_si128(reinterpret_cast<const __m128i *>(order.data()));
    return _mm256_shuffle_epi8(bytes, _mm256_broadcastsi128_si256(places));
}

// Reverses the pixels of a vector and keeps the byte order within each. BYTES has to divide 16,
// since the shuffle cannot move bytes across the middle of the vector.
template <u32 BYTES_>
struct MirrorPixels {
    static constexpr usize BYTES = BYTES_;
    static constexpr bool FLIP_X = true;

    static constexpr ByteOrder MakeOrder() {
        ByteOrder order = {};
        // With BYTES = 4, place 5 takes byte 16 - 4 - 4 + 1 = 9: the second byte of pixel 1 comes
        // from the second byte of pixel 2.
        for (u32 i = 0; i < 16; i++) order[i] = static_cast<u8>(16 - BYTES - i / BYTES * BYTES + i % BYTES);
        return order;
    }
    static constexpr ByteOrder ORDER = MakeOrder();

    static IMG_AVX2_INLINE __m256i Apply(__m256i pixels) {
        // The shuffle reverses each 16-byte half on its own; 0x4E then swaps the halves.
        return _mm256_permute4x64_epi64(Reorder(pixels, ORDER), 0x4E);
    }
};

// Mirroring moves only the bits from firstBit on. The end values stay, because the moved indices
// still refer to them.
struct HalfShape {  // 8 bytes of a block: end values below, 16 texels at the top
    u32 texelBits;
    u32 firstBit;

    // Two 4-bit alphas fill a byte; four 3-bit ones have 12 bits and do not, but eight have 24 and
    // do.
    constexpr bool AreBytes(u32 texels) const { return texels * texelBits % 8 == 0; }

    // Those of the fields of so many bits that change places with the field above.
    constexpr u64 LowerFields(u32 bits) const {
        // For COLORS and bits = 4 the result is 0x0F0F0F0F'00000000, without any bit of the end
        // values.
        u64 fields = 0;
        for (u32 bit = 0; bit < 64 - firstBit; bit++) fields |= u64{bit / bits % 2 == 0} << (firstBit + bit);
        return fields;
    }

    constexpr u32 Exchange(u32 byte, u32 texels) const {  // where the byte of this place comes from
        u32 first = firstBit / 8, distance = texels * texelBits / 8;
        if (byte < first || !AreBytes(texels)) return byte;
        // For INTERPOLATED_ALPHAS and 8 texels, first is 2 and distance 3, so bytes 2, 3, 4 change
        // places with 5, 6, 7.
        return (byte - first) / distance % 2 ? byte - distance : byte + distance;
    }
};
constexpr HalfShape COLORS = {2, 32}, EXPLICIT_ALPHAS = {4, 0}, INTERPOLATED_ALPHAS = {3, 16};

// Neighbours change places, then pairs, rows and pairs of rows. Whole bytes do so in one step. The halves of a
// block lie in turn in the four lanes of a vector, each shifted by its own distances.
template <HalfShape FIRST, HalfShape SECOND, usize BYTES_, bool FLIP_X_, bool FLIP_Y>
struct MirrorBlocks {
    static constexpr usize BYTES = BYTES_;
    static constexpr bool FLIP_X = FLIP_X_;

    static constexpr ByteOrder MakeOrder() {
        constexpr HalfShape SHAPES[2] = {FIRST, SECOND};
        ByteOrder order = {};
        for (u32 i = 0; i < 16; i++) {
            const HalfShape & shape = SHAPES[i / 8];
            u32 byte = i % 8;
            if (FLIP_X) byte = shape.Exchange(byte, 2);
            // The exchange of single rows turns rows 0 1 2 3 into 1 0 3 2, that of pairs into 3 2
            // 1 0. Rows that are not whole bytes stay here and are left to SwapBits<4>.
            if (FLIP_Y) byte = shape.Exchange(shape.Exchange(byte, 4), 8);
            order[i] = static_cast<u8>(i / 8 * 8 + byte);
        }
        return order;
    }
    static constexpr ByteOrder ORDER = MakeOrder();

    static IMG_AVX2_INLINE __m256i InTurn(u64 first, u64 second) {
        i64 a = static_cast<i64>(first), b = static_cast<i64>(second);
        return _mm256_setr_epi64x(a, b, a, b);
    }

    template <u32 TEXELS>  // so many change places with the next ones, unless they are bytes
    static IMG_AVX2_INLINE __m256i SwapBits(__m256i halves) {
        // Zero marks a half for which ORDER has already done this step.
        constexpr u32 BITS0 = FIRST.AreBytes(TEXELS) ? 0 : FIRST.texelBits * TEXELS;
        constexpr u32 BITS1 = SECOND.AreBytes(TEXELS) ? 0 : SECOND.texelBits * TEXELS;
        if constexpr (!BITS0 && !BITS1) return halves;
        const __m256i distances = InTurn(BITS0, BITS1);
        // A half with distance 0 gets a full mask, so both terms below equal it and the OR leaves
        // it unchanged.
        const __m256i lower =
            InTurn(BITS0 ? FIRST.LowerFields(BITS0) : ~u64{0}, BITS1 ? SECOND.LowerFields(BITS1) : ~u64{0});
        // The masks clear the end values. Apply has to blend them in again.
        return _mm256_or_si256(_mm256_sllv_epi64(_mm256_and_si256(halves, lower), distances),
                               _mm256_and_si256(_mm256_srlv_epi64(halves, distances), lower));
    }

    // A row of indices is a byte, mirrored by tables of its nibbles.
    static IMG_AVX2_INLINE __m256i MirrorRowsOfColors(__m256i halves) {
        // Swaps the two texels of a nibble. The index byte 0x1B has the nibbles 1 and 11, which
        // become 4 and 14; with their places exchanged the result is 0xE4.
        const __m256i toLow =
            _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
        const __m256i toHigh = _mm256_slli_epi16(toLow, 4);
        // The 16-bit shift brings in bits of the neighbouring byte, so the indices have to be cut
        // to 4 bits before the lookup.
        const __m256i nibbles = _mm256_set1_epi8(15);
        return _mm256_or_si256(
            _mm256_shuffle_epi8(toHigh, _mm256_and_si256(halves, nibbles)),
            _mm256_shuffle_epi8(toLow, _mm256_and_si256(_mm256_srli_epi16(halves, 4), nibbles)));
    }

    static IMG_AVX2_INLINE __m256i Apply(__m256i blocks) {
        constexpr bool COLORS_ALONE = FIRST.texelBits == COLORS.texelBits;
        // Without FLIP_Y, only explicit alphas have pairs of texels that are whole bytes. For the
        // other shapes ORDER would leave each byte in place.
        __m256i mirrored = FLIP_Y || FIRST.AreBytes(2) ? Reorder(blocks, ORDER) : blocks;
        if constexpr (FLIP_X)
            mirrored = COLORS_ALONE ? MirrorRowsOfColors(mirrored) : SwapBits<2>(SwapBits<1>(mirrored));
        if constexpr (FLIP_Y) mirrored = SwapBits<4>(mirrored);
        // One bit for each 16-bit word of end values: interpolated alphas with colours give 1 | 3
        // << 4 = 0x31. The blend has to come before the blocks change places, as it takes the
        // words from the same places of the source.
        constexpr i32 END_WORDS = ((1 << FIRST.firstBit / 16) - 1) | ((1 << SECOND.firstBit / 16) - 1) << 4;
        mirrored = _mm256_blend_epi16(mirrored, blocks, END_WORDS);
        // 0x4E swaps two blocks of 16 bytes, 0x1B reverses four of 8 bytes.
        if constexpr (FLIP_X) return _mm256_permute4x64_epi64(mirrored, BYTES == 16 ? 0x4E : 0x1B);
        return mirrored;
    }
};

// Turns Exchange into a plain swap of two runs, both walked upwards.
struct KeepBytes {
    static constexpr usize BYTES = 1;
    static constexpr bool FLIP_X = false;

    static IMG_AVX2_INLINE __m256i Apply(__m256i bytes) { return bytes; }
};

// With FLIP_X the second run is walked from its end. For 20 pixels of 4 bytes, the steps exchange
// first[0..7] with last[12..19] and first[8..15] with last[4..11]. The result is 16; first[16..19]
// and last[0..3] remain. The runs should not overlap, or a step would load what an earlier one has
// stored.
template <class MIRROR>
IMG_AVX2 usize Exchange(u8 * first, u8 * last, usize count) {
    constexpr usize AT_ONCE = 32 / MIRROR::BYTES;
    usize i = 0;
    for (; i + AT_ONCE <= count; i += AT_ONCE) {
        __m256i * a = reinterpret_cast<__m256i *>(first + i * MIRROR::BYTES);
        __m256i * b =
            reinterpret_cast<__m256i *>(last + (MIRROR::FLIP_X ? count - AT_ONCE - i : i) * MIRROR::BYTES);
        __m256i fromA = MIRROR::Apply(_mm256_loadu_si256(a));
        __m256i fromB = MIRROR::Apply(_mm256_loadu_si256(b));
        _mm256_storeu_si256(a, fromB);
        _mm256_storeu_si256(b, fromA);
    }
    return i;
}

// Sixteen pixels of 3 bytes fill three vectors.
constexpr u32 TRIPLES = 16, TRIPLE_BYTES = 3;

struct TripleOrders {
    ByteOrder to[3][3];  // for each vector what it takes of each one
};

constexpr TripleOrders MakeTripleOrders() {
    constexpr u8 NOTHING = 0x80;
    TripleOrders orders = {};
    for (u32 i = 0; i < TRIPLES * TRIPLE_BYTES; i++) {
        // Byte 16 of the result is the second byte of pixel 5. It comes from pixel 10, byte 31,
        // which is place 15 of vector 1. The tables for the other two vectors get 0x80 there, for
        // which the shuffle writes zero, so the parts can be combined with OR.
        u32 from = (TRIPLES - 1 - i / TRIPLE_BYTES) * TRIPLE_BYTES + i % TRIPLE_BYTES;
        for (u32 k = 0; k < 3; k++)
            orders.to[i / 16][k][i % 16] = from / 16 == k ? static_cast<u8>(from % 16) : NOTHING;
    }
    return orders;
}
constexpr TripleOrders TRIPLE_ORDERS = MakeTripleOrders();

// Two runs that change places: one in the lower halves of the vectors, the other in the upper ones.
struct Triples {
    // v[k] holds bytes 16 * k to 16 * k + 15 of both runs. Shuffles stay within a half, so the
    // runs never mix.
    __m256i v[3];

    static IMG_AVX2_INLINE __m128i * At(u8 * bits, u32 vector) {
        return reinterpret_cast<__m128i *>(bits + 16 * usize{vector});
    }
    static IMG_AVX2_INLINE __m256i Load(u8 * low, u8 * high, u32 vector) {
        return _mm256_loadu2_m128i(At(high, vector), At(low, vector));
    }
    static IMG_AVX2_INLINE Triples Load(u8 * low, u8 * high) {  // a loop would go through memory
        return {{Load(low, high, 0), Load(low, high, 1), Load(low, high, 2)}};
    }
    template <u32 TO, u32 FROM>
    IMG_AVX2_INLINE __m256i Take(__m256i taken) const {
        constexpr ByteOrder ORDER = TRIPLE_ORDERS.to[TO][FROM];
        // Vector 0 takes nothing of itself, nor does vector 2. Their shuffles are dropped at
        // compile time.
        constexpr bool TAKES_ANY = std::ranges::any_of(ORDER, [](u8 place) { return place < 16; });
        if constexpr (!TAKES_ANY) return taken;
        return _mm256_or_si256(taken, Reorder(v[FROM], ORDER));
    }
    template <u32 TO>
    IMG_AVX2_INLINE void StoreMirrored(u8 * low, u8 * high) const {
        const __m256i mirrored = Take<TO, 2>(Take<TO, 1>(Take<TO, 0>(_mm256_setzero_si256())));
        _mm256_storeu2_m128i(At(high, TO), At(low, TO), mirrored);
    }
};

// Processors that pick bytes out of two vectors at once mirror 64 pixels in three whole cache lines.
constexpr u32 LINE = 64;

struct MirroredPlaces {
    // Each table fills one line, so all three are aligned as _mm512_load_si512 requires.
    alignas(LINE) u8 of[3][LINE];  // for each line what it takes of its two vectors
};

constexpr MirroredPlaces MakeMirroredPlaces() {
    // The permute numbers the bytes of its first vector from 0 and those of its second from 64.
    // Byte 0 of the result comes from byte 189, which is place 125 of v[1] and v[2].
    constexpr u32 FIRST_OF_TWO[3] = {LINE, LINE, 0};
    MirroredPlaces places = {};
    for (u32 i = 0; i < 3 * LINE; i++)
        places.of[i / LINE][i % LINE] = static_cast<u8>((LINE - 1 - i / TRIPLE_BYTES) * TRIPLE_BYTES +
                                                        i % TRIPLE_BYTES - FIRST_OF_TWO[i / LINE]);
    return places;
}
constexpr MirroredPlaces MIRRORED_PLACES = MakeMirroredPlaces();

struct Lines {
    __m512i v[3];

    static IMG_AVX512_INLINE Lines Load(const u8 * bits) {
        return {
            {_mm512_loadu_si512(bits), _mm512_loadu_si512(bits + LINE), _mm512_loadu_si512(bits + 2 * LINE)}};
    }
    IMG_AVX512_INLINE void StoreMirrored(u8 * bits) const {
        // Byte 126 of the result comes from byte 63, the last one of v[0]. Its table entry wraps
        // around to 255, and the mask replaces whatever that picks.
        constexpr u64 FROM_THIRD = u64{1} << 62;  // the byte that the middle line takes of a third vector
        const __m512i top = _mm512_load_si512(MIRRORED_PLACES.of[0]);
        const __m512i middle = _mm512_load_si512(MIRRORED_PLACES.of[1]);
        const __m512i bottom = _mm512_load_si512(MIRRORED_PLACES.of[2]);
        _mm512_storeu_si512(bits, _mm512_permutex2var_epi8(v[1], top, v[2]));
        _mm512_storeu_si512(bits + LINE,
                            _mm512_mask_permutexvar_epi8(_mm512_permutex2var_epi8(v[1], middle, v[2]),
                                                         FROM_THIRD, _mm512_set1_epi8(LINE - 1), v[0]));
        _mm512_storeu_si512(bits + 2 * LINE, _mm512_permutex2var_epi8(v[0], bottom, v[1]));
    }
};

// Must run only after ImgCpuSupports has confirmed IMG_CPU_AVX512.
IMG_AVX512 usize ExchangeLines(u8 * first, u8 * last, usize count) {
    usize i = 0;
    for (; i + LINE <= count; i += LINE) {
        u8 * a = first + i * TRIPLE_BYTES;
        u8 * b = last + (count - LINE - i) * TRIPLE_BYTES;
        const Lines fromA = Lines::Load(a), fromB = Lines::Load(b);
        fromA.StoreMirrored(b);
        fromB.StoreMirrored(a);
    }
    return i;
}

IMG_AVX2 usize ExchangeTriples(u8 * first, u8 * last, usize count) {
    // Both loops count from the same ends, so the second continues where the first stops. Of 100
    // pixels, the lines do 64 and the triples 32; the result is 96.
    usize i = ImgCpuSupports(IMG_CPU_AVX512) ? ExchangeLines(first, last, count) : 0;
    for (; i + TRIPLES <= count; i += TRIPLES) {
        u8 * a = first + i * TRIPLE_BYTES;
        u8 * b = last + (count - TRIPLES - i) * TRIPLE_BYTES;
        const Triples pixels = Triples::Load(a, b);
        // Loaded with a in the lower halves and stored with b there, which makes the exchange. All
        // three vectors are loaded before the first store.
        pixels.StoreMirrored<0>(b, a);
        pixels.StoreMirrored<1>(b, a);
        pixels.StoreMirrored<2>(b, a);
    }
    return i;
}

template <HalfShape FIRST, HalfShape SECOND, usize BYTES>
ImgExchangeProc FindForBlocks(bool flipX, bool flipY) {
    // flipY is not looked at here, so callers have to ask for at least one direction.
    if (!flipX) return Exchange<MirrorBlocks<FIRST, SECOND, BYTES, false, true>>;
    return flipY ? Exchange<MirrorBlocks<FIRST, SECOND, BYTES, true, true>>
                 : Exchange<MirrorBlocks<FIRST, SECOND, BYTES, true, false>>;
}

}  // namespace

ImgExchangeProc ImgWideFindBlockExchange(GrFormat format, bool flipX, bool flipY) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return nullptr;
    switch (format) {
    case GR_FORMAT_DXT1: return FindForBlocks<COLORS, COLORS, 8>(flipX, flipY);
    case GR_FORMAT_DXTA: return FindForBlocks<INTERPOLATED_ALPHAS, INTERPOLATED_ALPHAS, 8>(flipX, flipY);
    case GR_FORMAT_DXT2:
    case GR_FORMAT_DXT3: return FindForBlocks<EXPLICIT_ALPHAS, COLORS, 16>(flipX, flipY);
    // Any format not listed above is treated as 16-byte blocks of interpolated alphas and colours,
    // so only block formats may be passed.
    default: return FindForBlocks<INTERPOLATED_ALPHAS, COLORS, 16>(flipX, flipY);
    }
}

// Returns a multiple of 32, or 0 without AVX2; the bytes from there on are still to be exchanged.
usize ImgWideExchangeBytes(u8 * a, u8 * b, usize count) {
    return ImgCpuSupports(IMG_CPU_AVX2) ? Exchange<KeepBytes>(a, b, count) : 0;
}

ImgExchangeProc ImgWideFindPixelExchange(u32 bytes) {
    if (!ImgCpuSupports(IMG_CPU_AVX2)) return nullptr;
    switch (bytes) {
    case 1: return Exchange<MirrorPixels<1>>;
    case 2: return Exchange<MirrorPixels<2>>;
    case 3: return ExchangeTriples;
    case 4: return Exchange<MirrorPixels<4>>;
    // No loop for this size: the caller has to do all the pixels itself.
    default: return nullptr;
    }
}
