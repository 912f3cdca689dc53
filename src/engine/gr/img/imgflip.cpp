/*
 * Mirrors the levels of an image in place, taking one of three routes for each level. Packed
 * pixels are swapped directly. Blocks are swapped whole and the indices inside them rearranged, so
 * the endpoints survive unchanged. A level whose flipped side ends in a partly used block is
 * converted to ARGB 8888, flipped there and encoded again. The route depends on the level's own
 * size: a 12 pixel wide DXT1 image flipped in x is swapped at 12 and at 3 pixels, but encoded
 * again at 6.
 */
#include "engine/gr/img/imgflip.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgsimd.h"
#include <algorithm>

namespace {

struct Flip {
    bool x, y;
};

// --- Packed formats ----------------------------------------------------------------------------------

// Swaps pixel i of the first run with pixel count - 1 - i of the last one.
void SwapMirrored(u8 * first, u8 * last, usize count, usize pixelBytes) {
    // The SIMD routine, if one exists for this pixel size, returns how many pairs it has swapped
    // from the start of the first run. The loop does the rest.
    ImgSwapProc swapSimd = ImgSimdFindPixelSwap(static_cast<u32>(pixelBytes));
    for (usize i = swapSimd ? swapSimd(first, last, count) : 0; i < count; i++) {
        u8 * pixel = first + i * pixelBytes;
        std::swap_ranges(pixel, pixel + pixelBytes, last + (count - 1 - i) * pixelBytes);
    }
}

// With an odd width, the middle pixel belongs to neither run and stays: for 5 pixels, 0 and 1 are
// swapped with 4 and 3.
void MirrorRow(u8 * row, usize width, usize pixelBytes) {
    SwapMirrored(row, row + (width - width / 2) * pixelBytes, width / 2, pixelBytes);
}

void SwapRows(u8 * a, u8 * b, usize bytes) {
    usize simdBytes = ImgSimdSwapBytes(a, b, bytes);
    std::swap_ranges(a + simdBytes, a + bytes, b + simdBytes);
}

void FlipPixels(u8 * bits, usize pixelBytes, Coord2u dims, Flip flip) {
    usize pitch = dims.x * pixelBytes;
    if (!flip.y) {
        for (u32 y = 0; y < dims.y; y++) MirrorRow(bits + y * pitch, dims.x, pixelBytes);
        return;
    }
    // Each pass finishes two rows. Swapping them in mirrored order does both flips at once, so the
    // rows need no second pass.
    for (u32 y = 0; y < dims.y / 2; y++) {
        u8 * upper = bits + y * pitch;
        u8 * lower = bits + (dims.y - 1 - y) * pitch;
        if (flip.x)
            SwapMirrored(upper, lower, dims.x, pixelBytes);
        else
            SwapRows(upper, lower, pitch);
    }
    // The middle row of an odd height has no partner. It is already right for a flip in y, but
    // still has to be mirrored in x.
    if (flip.x && dims.y % 2) MirrorRow(bits + dims.y / 2 * pitch, dims.x, pixelBytes);
}

// --- Blocks ------------------------------------------------------------------------------------------

// Mirrors the indices of a block half: BITS per texel, texel 0 lowest. Texels outside of the area are preserved.
template <u32 BITS>
u64 MirrorIndices(u64 indices, Coord2u area, Flip flip) {
    constexpr u64 MASK = (1 << BITS) - 1;
    u64 result = indices;
    for (u32 y = 0; y < area.y; y++)
        for (u32 x = 0; x < area.x; x++) {
            // Reads come from the unmodified indices and writes go to result, so no texel is
            // overwritten before it is read. With BITS = 2 and a flip in x, texel 0 moves from
            // shift 0 to shift 6 in a full block, but only to shift 2 if the area is 2 texels
            // wide.
            u32 sourceShift = BITS * (4 * y + x);
            u32 destShift = BITS * (4 * (flip.y ? area.y - 1 - y : y) + (flip.x ? area.x - 1 - x : x));
            result = (result & ~(MASK << destShift)) | (indices >> sourceShift & MASK) << destShift;
        }
    return result;
}

// Flips one level without decoding it. A flipped side must be a multiple of 4 or shorter than 4,
// or texels would have to move between blocks.
class BlockFlipper {
public:
    BlockFlipper(GrFormat format, Coord2u dims, Flip flip)
        : m_coding(ImgDxtGetCoding(format)), m_flip(flip),
          m_texelArea{std::min(dims.x, 4u), std::min(dims.y, 4u)},
          m_blockBytes(ImgFmtGetBitCount(format) * 2), m_columns((dims.x + 3) / 4), m_rows((dims.y + 3) / 4) {
        // SIMD is only used when all 16 texels count. Smaller areas need the scalar code, which
        // leaves the unused texels alone.
        if (m_texelArea == Coord2u{4, 4}) m_swapSimd = ImgSimdFindBlockSwap(format, flip.x, flip.y);
    }

    void FlipLevel(u8 * bits) const {
        usize pitch = m_columns * m_blockBytes;
        usize swapCount = m_flip.y ? m_rows / 2 : 0;
        for (usize y = 0; y < swapCount; y++)
            SwapBlocks(bits + y * pitch, bits + (m_rows - 1 - y) * pitch, m_columns);
        // These are the rows without a partner: the middle one of an odd number, or all of them if
        // y is not flipped. FlipRow still mirrors the middle row's blocks in y through m_flip.
        for (usize y = swapCount; y < m_rows - swapCount; y++) FlipRow(bits + y * pitch);
    }

private:
    void FlipRow(u8 * row) const {
        usize swapCount = m_flip.x ? m_columns / 2 : 0;
        SwapBlocks(row, row + (m_columns - swapCount) * m_blockBytes, swapCount);
        // Without a flip in x this covers the whole row, since swapCount is 0; otherwise only the
        // middle block of an odd number.
        for (usize i = swapCount; i < m_columns - swapCount; i++) MirrorBlock(row + i * m_blockBytes);
    }

    // Swaps two runs of blocks, and mirrors each block. When mirroring in x, the order of the blocks is reversed,
    // too.
    void SwapBlocks(u8 * first, u8 * last, usize count) const {
        for (usize i = m_swapSimd ? m_swapSimd(first, last, count) : 0; i < count; i++) {
            u8 * a = first + i * m_blockBytes;
            u8 * b = last + (m_flip.x ? count - 1 - i : i) * m_blockBytes;
            std::swap_ranges(a, a + m_blockBytes, b);
            MirrorBlock(a);
            MirrorBlock(b);
        }
    }

    void MirrorBlock(u8 * block) const {  // the endpoints do not change
        // In formats without an alpha half this reads the colour half, and the value is not used.
        u64 alphas = MemLoad<u64>(block);
        if (m_coding.alpha == IMG_DXT_ALPHA_EXPLICIT)
            MemStore(block, MirrorIndices<4>(alphas, m_texelArea, m_flip));
        // The two endpoints fill the low 16 bits and are kept. The 48 bits above them are the
        // 3-bit indices.
        if (m_coding.alpha == IMG_DXT_ALPHA_INTERPOLATED)
            MemStore(block, (alphas & 0xFFFF) | MirrorIndices<3>(alphas >> 16, m_texelArea, m_flip) << 16);
        if (m_coding.color == IMG_DXT_COLOR_NONE) return;
        // The colour indices are the last 4 bytes in both block sizes: at offset 4 of 8, or 12 of
        // 16.
        u8 * indices = block + m_blockBytes - sizeof(u32);
        MemStore(indices, static_cast<u32>(MirrorIndices<2>(MemLoad<u32>(indices), m_texelArea, m_flip)));
    }

    ImgDxtCoding m_coding;
    Flip m_flip;
    Coord2u m_texelArea;  // used texels of a block: fewer than 4 x 4 if the level is smaller than a block
    // 16 texels times the bit count, divided by 8: 8 bytes for DXT1, 16 for DXT5.
    usize m_blockBytes;
    usize m_columns;
    usize m_rows;
    ImgSwapProc m_swapSimd = nullptr;
};

// --- Levels ------------------------------------------------------------------------------------------

// If the last block is incomplete, mirroring moves texels between blocks, so the level is encoded again.
void FlipDecoded(u8 * bits, GrFormat format, Coord2u dims, Flip flip) {
    ImgBits pixels = ImgAlloc(GR_FORMAT_ARGB8888, dims, 1);
    // Without memory for the copy, the level stays unflipped.
    if (!pixels) return;
    ImgBlt({.bits = pixels, .format = GR_FORMAT_ARGB8888}, {.bits = &bits, .format = format}, dims);
    FlipPixels(pixels[0], sizeof(u32), dims, flip);
    ImgBlt({.bits = &bits, .format = format}, {.bits = pixels, .format = GR_FORMAT_ARGB8888}, dims);
    MemFree(pixels);
}

// A side below 4 lies within one block, where MirrorIndices can limit itself to the used texels.
// So 8 and 3 pass, but 6 does not.
bool IsBlockAligned(u32 side) { return side % 4 == 0 || side < 4; }

}  // namespace

void ImgFlip(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount, bool flipX, bool flipY) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(dims.x) || !VERIFY(dims.y) || (!flipX && !flipY)) return;
    Flip flip = {flipX, flipY};
    for (u32 level = 0; level < levelCount; level++) {
        Coord2u levelDims = ImgCalcLevelDims(dims, level);
        // Only flipped directions have to be aligned: an 8 x 6 level is flipped in x without loss.
        if (!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED))
            FlipPixels(levels[level], ImgFmtGetBitCount(format) / 8, levelDims, flip);
        else if ((flipX && !IsBlockAligned(levelDims.x)) || (flipY && !IsBlockAligned(levelDims.y)))
            FlipDecoded(levels[level], format, levelDims, flip);
        else
            BlockFlipper(format, levelDims, flip).FlipLevel(levels[level]);
    }
}
