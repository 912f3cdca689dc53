#include "engine/gr/img/imgflip.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgdxt.h"
#include <algorithm>
#include <bit>
#include <smmintrin.h>

namespace {

struct Flip {
    bool x, y;
};

// ---- Packed formats ----

// Exchanges pixel i of the first run with pixel count - 1 - i of the last one.
template <u32 BYTES>
void ExchangeMirrored(u8 * first, u8 * last, usize count) {
    usize i = 0;
    if constexpr (BYTES != 3) {
        constexpr usize PER_VECTOR = 16 / BYTES;
        alignas(16) u8  order[16];
        for (u32 k = 0; k < 16; k++) order[k] = static_cast<u8>(16 - BYTES - k / BYTES * BYTES + k % BYTES);
        const __m128i mirror = _mm_load_si128(reinterpret_cast<const __m128i *>(order));
        for (; i + PER_VECTOR <= count; i += PER_VECTOR) {
            __m128i * a = reinterpret_cast<__m128i *>(first + i * BYTES);
            __m128i * b = reinterpret_cast<__m128i *>(last + (count - i - PER_VECTOR) * BYTES);
            __m128i   fromA = _mm_shuffle_epi8(_mm_loadu_si128(a), mirror);
            __m128i   fromB = _mm_shuffle_epi8(_mm_loadu_si128(b), mirror);
            _mm_storeu_si128(a, fromB);
            _mm_storeu_si128(b, fromA);
        }
    }
    for (; i < count; i++)
        std::swap_ranges(first + i * BYTES, first + (i + 1) * BYTES, last + (count - 1 - i) * BYTES);
}

template <u32 BYTES>
void MirrorRow(u8 * row, usize width) {
    ExchangeMirrored<BYTES>(row, row + (width - width / 2) * BYTES, width / 2);
}

void ExchangeRows(u8 * a, u8 * b, usize bytes) {
    usize i = 0;
    for (; i + 64 <= bytes; i += 64) {  // stays in registers
        struct Piece {
            __m128i quarters[4];
        };
        Piece fromA = MemLoad<Piece>(a + i);
        MemStore(a + i, MemLoad<Piece>(b + i));
        MemStore(b + i, fromA);
    }
    std::swap_ranges(a + i, a + bytes, b + i);
}

template <u32 BYTES>
void FlipPixels(u8 * bits, Coord2u dims, Flip flip) {
    usize pitch = usize{dims.x} * BYTES;
    if (!flip.y) {
        for (u32 y = 0; y < dims.y; y++) MirrorRow<BYTES>(bits + y * pitch, dims.x);
        return;
    }
    for (u32 y = 0; y < dims.y / 2; y++) {
        u8 * upper = bits + y * pitch;
        u8 * lower = bits + (dims.y - 1 - y) * pitch;
        if (flip.x)
            ExchangeMirrored<BYTES>(upper, lower, dims.x);
        else
            ExchangeRows(upper, lower, pitch);
    }
    if (flip.x && dims.y % 2) MirrorRow<BYTES>(bits + dims.y / 2 * pitch, dims.x);
}

// ---- Blocks ----

// The texels that count: all 16, or fewer where a level is smaller than a block.
struct Area {
    u32  width, height;
    bool IsWhole() const { return width == 4 && height == 4; }
};

// Mirrors the texels of a half, BITS for each, texel 0 lowest. Those outside of the area stay.
template <u32 BITS>
u64 MirrorIndices(u64 indices, Area area, Flip flip) {
    constexpr u64 MASK = (1 << BITS) - 1;
    u64           result = indices;
    for (u32 y = 0; y < area.height; y++)
        for (u32 x = 0; x < area.width; x++) {
            u32 from = BITS * (4 * y + x);
            u32 to = BITS * (4 * (flip.y ? area.height - 1 - y : y) + (flip.x ? area.width - 1 - x : x));
            result = (result & ~(MASK << to)) | (indices >> from & MASK) << to;
        }
    return result;
}

// The same for whole blocks: fields change places in pairs, then pairs of them. T is one half or a vector of
// halves.
template <u32 BITS, class T>
T MirrorWhole(T indices, Flip flip) {
    constexpr u64 TEXEL = (1 << BITS) - 1;
    constexpr u64 ROW = (u64{1} << 4 * BITS) - 1;
    constexpr u64 ROWS = BITS == 4 ? ~u64{0} : (u64{1} << 16 * BITS) - 1;
    constexpr u64 EACH_ROW = ROWS / ROW;
    constexpr u64 EVEN_TEXELS = (TEXEL | TEXEL << 2 * BITS) * EACH_ROW;
    constexpr u64 LEFT_HALVES = (TEXEL | TEXEL << BITS) * EACH_ROW;
    constexpr u64 EVEN_ROWS = ROW | ROW << 8 * BITS;
    constexpr u64 UPPER_HALF = ROW | ROW << 4 * BITS;
    auto          exchange = [&](u64 mask, u32 distance) {
        indices = (indices & mask) << distance | (indices >> distance & mask);
    };
    if (flip.x) {
        exchange(EVEN_TEXELS, BITS);
        exchange(LEFT_HALVES, 2 * BITS);
    }
    if (flip.y) {
        exchange(EVEN_ROWS, 4 * BITS);
        exchange(UPPER_HALF, 8 * BITS);
    }
    return indices;
}

template <u32 BITS, class T>
T Mirror(T indices, Area area, Flip flip) {
    if constexpr (std::is_same_v<T, u64>)
        if (!area.IsWhole()) return MirrorIndices<BITS>(indices, area, flip);
    return MirrorWhole<BITS>(indices, flip);
}

// End colours and end values stay.
template <class T>
T MirrorColorHalf(T half, Area area, Flip flip) {
    return (half & 0xFFFFFFFF) | Mirror<2>(half >> 32, area, flip) << 32;
}
template <ImgDxtAlpha KIND, class T>
T MirrorAlphaHalf(T half, Area area, Flip flip) {
    if constexpr (KIND == IMG_DXT_ALPHA_EXPLICIT) return Mirror<4>(half, area, flip);
    return (half & 0xFFFF) | Mirror<3>(half >> 16, area, flip) << 16;
}

// Blocks of one make: with an alpha half, a colour half or both. FLIP_X and FLIP_Y are known to the compiler,
// so that it drops what is not asked for.
template <ImgDxtAlpha KIND, bool HAS_COLOR, bool FLIP_X, bool FLIP_Y>
class BlockFlipper {
public:
    static void Run(u8 * bits, Coord2u dims) {
        Area  area = {std::min(dims.x, 4u), std::min(dims.y, 4u)};
        usize across = (dims.x + 3) / 4;
        usize down = (dims.y + 3) / 4;
        for (usize y = 0; y < (FLIP_Y ? down / 2 : 0); y++)
            Exchange(bits + y * across * BYTES, bits + (down - 1 - y) * across * BYTES, across, area);
        for (usize y = FLIP_Y ? down / 2 : 0; y < (FLIP_Y ? (down + 1) / 2 : down); y++)
            FlipRow(bits + y * across * BYTES, across, area);
    }

private:
    static constexpr Flip  FLIP = {FLIP_X, FLIP_Y};
    static constexpr bool  HAS_ALPHA = KIND != IMG_DXT_ALPHA_INDEX;
    static constexpr usize BYTES = HAS_ALPHA && HAS_COLOR ? 16 : 8;
    using Vector = u64 __attribute__((vector_size(16)));

    struct Pair {  // two neighbours
        Vector v[BYTES / 8];
    };

    static void MirrorInPlace(u8 * block, Area area) {
        if constexpr (HAS_ALPHA) MemStore(block, MirrorAlphaHalf<KIND>(MemLoad<u64>(block), area, FLIP));
        u8 * color = block + BYTES - 8;
        if constexpr (HAS_COLOR) MemStore(color, MirrorColorHalf(MemLoad<u64>(color), area, FLIP));
    }

    static Vector Low(Vector a, Vector b) { return (Vector)_mm_unpacklo_epi64((__m128i)a, (__m128i)b); }
    static Vector High(Vector a, Vector b) { return (Vector)_mm_unpackhi_epi64((__m128i)a, (__m128i)b); }

    static Pair MirrorPair(const Pair & pair) {
        constexpr Area WHOLE = {4, 4};
        constexpr u32  FIRST = FLIP_X, SECOND = !FLIP_X;  // they change places too
        if constexpr (BYTES == 8) {
            Vector halves = FLIP_X ? High(pair.v[0], Low(pair.v[0], pair.v[0])) : pair.v[0];
            if constexpr (HAS_COLOR) return {{MirrorColorHalf(halves, WHOLE, FLIP)}};
            return {{MirrorAlphaHalf<KIND>(halves, WHOLE, FLIP)}};
        } else {
            Vector alphas = MirrorAlphaHalf<KIND>(Low(pair.v[FIRST], pair.v[SECOND]), WHOLE, FLIP);
            Vector colors = MirrorColorHalf(High(pair.v[FIRST], pair.v[SECOND]), WHOLE, FLIP);
            return {{Low(alphas, colors), High(alphas, colors)}};
        }
    }

    // Two runs of blocks change places; to mirror in x, the first one with the last one.
    static void Exchange(u8 * first, u8 * last, usize count, Area area) {
        usize i = 0;
        for (; area.IsWhole() && i + 2 <= count; i += 2) {
            u8 * a = first + i * BYTES;
            u8 * b = last + (FLIP_X ? count - 2 - i : i) * BYTES;
            Pair fromA = MirrorPair(MemLoad<Pair>(a));
            MemStore(a, MirrorPair(MemLoad<Pair>(b)));
            MemStore(b, fromA);
        }
        for (; i < count; i++) {
            u8 * a = first + i * BYTES;
            u8 * b = last + (FLIP_X ? count - 1 - i : i) * BYTES;
            std::swap_ranges(a, a + BYTES, b);
            MirrorInPlace(a, area);
            MirrorInPlace(b, area);
        }
    }

    static void FlipRow(u8 * row, usize across, Area area) {
        usize half = FLIP_X ? across / 2 : 0;
        if constexpr (FLIP_X) Exchange(row, row + (across - half) * BYTES, half, area);
        for (usize i = half; i < across - half; i++) MirrorInPlace(row + i * BYTES, area);
    }
};

template <ImgDxtAlpha KIND, bool HAS_COLOR>
void FlipBlocks(u8 * bits, Coord2u dims, Flip flip) {
    if (flip.x && flip.y)
        BlockFlipper<KIND, HAS_COLOR, true, true>::Run(bits, dims);
    else if (flip.x)
        BlockFlipper<KIND, HAS_COLOR, true, false>::Run(bits, dims);
    else
        BlockFlipper<KIND, HAS_COLOR, false, true>::Run(bits, dims);
}

void FlipFormat(u8 * bits, u32 format, Coord2u dims, Flip flip) {
    switch (ImgDxtGetCoding(format).alpha) {
    case IMG_DXT_ALPHA_INDEX: return FlipBlocks<IMG_DXT_ALPHA_INDEX, true>(bits, dims, flip);
    case IMG_DXT_ALPHA_EXPLICIT: return FlipBlocks<IMG_DXT_ALPHA_EXPLICIT, true>(bits, dims, flip);
    case IMG_DXT_ALPHA_INTERPOLATED:
        if (format == GR_FORMAT_DXTA) return FlipBlocks<IMG_DXT_ALPHA_INTERPOLATED, false>(bits, dims, flip);
        return FlipBlocks<IMG_DXT_ALPHA_INTERPOLATED, true>(bits, dims, flip);
    }
}

// ---- Levels ----

void FlipPacked(u8 * bits, u32 bitCount, Coord2u dims, Flip flip) {
    switch (bitCount) {
    case 8: return FlipPixels<1>(bits, dims, flip);
    case 16: return FlipPixels<2>(bits, dims, flip);
    case 24: return FlipPixels<3>(bits, dims, flip);
    case 32: return FlipPixels<4>(bits, dims, flip);
    default: ASSERT_NO_CASE(bitCount);
    }
}

// Blocks that end inside the level cannot change places without their texels changing blocks.
void FlipDecoded(u8 * bits, u32 format, Coord2u dims, Flip flip) {
    ImgBits pixels = ImgAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
    if (!pixels) return;
    ImgBlt({pixels, nullptr, GR_FORMAT_ARGB8888, nullptr}, {&bits, nullptr, format, nullptr}, dims, 1, 0);
    FlipPixels<4>(pixels[0], dims, flip);
    ImgBlt({&bits, nullptr, format, nullptr}, {pixels, nullptr, GR_FORMAT_ARGB8888, nullptr}, dims, 1, 0);
    MemFree(pixels);
}

bool EndsOnBlocks(u32 side) { return side % 4 == 0 || side < 4; }

}  // namespace

void ImgFlip(u8 * const levels[], u32 format, Coord2u dims, u32 levelCount, bool flipX, bool flipY) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(dims.x) || !VERIFY(dims.y) || (!flipX && !flipY)) return;
    Flip flip = {flipX, flipY};
    u32  bitCount = ImgFmtGetBitCount(format);
    for (u32 level = 0; level < levelCount; level++) {
        Coord2u side = ImgCalcLevelDims(dims, level);
        if (!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED))
            FlipPacked(levels[level], bitCount, side, flip);
        else if ((flipX && !EndsOnBlocks(side.x)) || (flipY && !EndsOnBlocks(side.y)))
            FlipDecoded(levels[level], format, side, flip);
        else
            FlipFormat(levels[level], format, side, flip);
    }
}
