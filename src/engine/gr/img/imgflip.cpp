#include "engine/gr/img/imgflip.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgwide.h"
#include <algorithm>

namespace {

struct Flip {
    bool x, y;
};

// ---- Packed formats ----

// Exchanges pixel i of the first run with pixel count - 1 - i of the last one.
void ExchangeMirrored(u8 * first, u8 * last, usize count, usize pixelBytes) {
    ImgExchangeProc exchangeWide = ImgWideFindPixelExchange(static_cast<u32>(pixelBytes));
    for (usize i = exchangeWide ? exchangeWide(first, last, count) : 0; i < count; i++) {
        u8 * pixel = first + i * pixelBytes;
        std::swap_ranges(pixel, pixel + pixelBytes, last + (count - 1 - i) * pixelBytes);
    }
}

void MirrorRow(u8 * row, usize width, usize pixelBytes) {
    ExchangeMirrored(row, row + (width - width / 2) * pixelBytes, width / 2, pixelBytes);
}

void ExchangeRows(u8 * a, u8 * b, usize bytes) {
    usize done = ImgWideExchangeBytes(a, b, bytes);
    std::swap_ranges(a + done, a + bytes, b + done);
}

void FlipPixels(u8 * bits, usize pixelBytes, Coord2u dims, Flip flip) {
    usize pitch = dims.x * pixelBytes;
    if (!flip.y) {
        for (u32 y = 0; y < dims.y; y++) MirrorRow(bits + y * pitch, dims.x, pixelBytes);
        return;
    }
    for (u32 y = 0; y < dims.y / 2; y++) {
        u8 * upper = bits + y * pitch;
        u8 * lower = bits + (dims.y - 1 - y) * pitch;
        if (flip.x)
            ExchangeMirrored(upper, lower, dims.x, pixelBytes);
        else
            ExchangeRows(upper, lower, pitch);
    }
    if (flip.x && dims.y % 2) MirrorRow(bits + dims.y / 2 * pitch, dims.x, pixelBytes);
}

// ---- Blocks ----

// Mirrors the texels of a half, BITS for each, texel 0 lowest. Those outside of the area stay.
template <u32 BITS>
u64 MirrorIndices(u64 indices, Coord2u area, Flip flip) {
    constexpr u64 MASK = (1 << BITS) - 1;
    u64 result = indices;
    for (u32 y = 0; y < area.y; y++)
        for (u32 x = 0; x < area.x; x++) {
            u32 from = BITS * (4 * y + x);
            u32 to = BITS * (4 * (flip.y ? area.y - 1 - y : y) + (flip.x ? area.x - 1 - x : x));
            result = (result & ~(MASK << to)) | (indices >> from & MASK) << to;
        }
    return result;
}

class BlockFlipper {  // of one level
public:
    BlockFlipper(GrFormat format, Coord2u dims, Flip flip)
        : m_coding(ImgDxtGetCoding(format)), m_flip(flip), m_area{std::min(dims.x, 4u), std::min(dims.y, 4u)},
          m_bytes(ImgFmtGetBitCount(format) * 2), m_across((dims.x + 3) / 4), m_down((dims.y + 3) / 4) {
        if (m_area == Coord2u{4, 4}) m_exchangeWide = ImgWideFindBlockExchange(format, flip.x, flip.y);
    }

    void Run(u8 * bits) const {
        usize pitch = m_across * m_bytes;
        usize exchanged = m_flip.y ? m_down / 2 : 0;
        for (usize y = 0; y < exchanged; y++)
            Exchange(bits + y * pitch, bits + (m_down - 1 - y) * pitch, m_across);
        for (usize y = exchanged; y < m_down - exchanged; y++) FlipRow(bits + y * pitch);
    }

private:
    void FlipRow(u8 * row) const {
        usize half = m_flip.x ? m_across / 2 : 0;
        Exchange(row, row + (m_across - half) * m_bytes, half);
        for (usize i = half; i < m_across - half; i++) Mirror(row + i * m_bytes);
    }

    // Two runs of blocks change places; to mirror in x, the first one with the last one.
    void Exchange(u8 * first, u8 * last, usize count) const {
        for (usize i = m_exchangeWide ? m_exchangeWide(first, last, count) : 0; i < count; i++) {
            u8 * a = first + i * m_bytes;
            u8 * b = last + (m_flip.x ? count - 1 - i : i) * m_bytes;
            std::swap_ranges(a, a + m_bytes, b);
            Mirror(a);
            Mirror(b);
        }
    }

    void Mirror(u8 * block) const {  // end colours and end values stay
        u64 alphas = MemLoad<u64>(block);
        if (m_coding.alpha == IMG_DXT_ALPHA_EXPLICIT)
            MemStore(block, MirrorIndices<4>(alphas, m_area, m_flip));
        if (m_coding.alpha == IMG_DXT_ALPHA_INTERPOLATED)
            MemStore(block, (alphas & 0xFFFF) | MirrorIndices<3>(alphas >> 16, m_area, m_flip) << 16);
        if (m_coding.color == IMG_DXT_COLOR_NONE) return;
        u8 * indices = block + m_bytes - sizeof(u32);
        MemStore(indices, static_cast<u32>(MirrorIndices<2>(MemLoad<u32>(indices), m_area, m_flip)));
    }

    ImgDxtCoding m_coding;
    Flip m_flip;
    Coord2u m_area;  // texels that count: fewer than 4 x 4 where a level is smaller than a block
    usize m_bytes;
    usize m_across;
    usize m_down;
    ImgExchangeProc m_exchangeWide = nullptr;
};

// ---- Levels ----

// Blocks that end inside the level cannot change places without their texels changing blocks.
void FlipDecoded(u8 * bits, GrFormat format, Coord2u dims, Flip flip) {
    ImgBits pixels = ImgAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
    if (!pixels) return;
    ImgBlt({pixels, nullptr, GR_FORMAT_ARGB8888, nullptr}, {&bits, nullptr, format, nullptr}, dims, 1, 0);
    FlipPixels(pixels[0], sizeof(u32), dims, flip);
    ImgBlt({&bits, nullptr, format, nullptr}, {pixels, nullptr, GR_FORMAT_ARGB8888, nullptr}, dims, 1, 0);
    MemFree(pixels);
}

bool EndsOnBlocks(u32 side) { return side % 4 == 0 || side < 4; }

}  // namespace

void ImgFlip(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool flipX, bool flipY) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(dims.x) || !VERIFY(dims.y) || (!flipX && !flipY)) return;
    Flip flip = {flipX, flipY};
    for (u32 level = 0; level < levelCount; level++) {
        Coord2u side = ImgCalcLevelDims(dims, level);
        if (!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED))
            FlipPixels(levels[level], ImgFmtGetBitCount(format) / 8, side, flip);
        else if ((flipX && !EndsOnBlocks(side.x)) || (flipY && !EndsOnBlocks(side.y)))
            FlipDecoded(levels[level], format, side, flip);
        else
            BlockFlipper(format, side, flip).Run(levels[level]);
    }
}
