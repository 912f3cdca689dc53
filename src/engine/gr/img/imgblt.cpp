/*
 * Copies images between formats, either complete with their levels or as a rectangle. Both ways
 * build one ConverterChain, which selects a direct converter or two passes through ARGB 8888, and
 * use it from the largest level down. For a rectangle, destination blocks that lie completely
 * inside it are copied from the same source level, and those it only touches are filtered from the
 * next larger destination level, which must therefore be finished first. The result is the number
 * of passes, or 0 if the arguments were refused or no converter exists.
 */
#include "engine/gr/img/imgblt.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgmip.h"
#include <algorithm>
#include <bit>

namespace {

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

// Asks the row converters first, then the block converters. Null means that neither has this pair
// of formats with exactly these flags.
ImgConvertProc FindConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags = 0) {
    ImgConvertProc converter = ImgFindRowConverter(destFormat, sourceFormat, bltFlags);
    return converter ? converter : ImgFindBlockConverter(destFormat, sourceFormat, bltFlags);
}

// Compares the contents, so equal palettes at different addresses count as the same. So do two
// null pointers, as for formats without a palette, but not a single one.
bool IsSamePalette(const u32 * a, const u32 * b) {
    return a == b || (a && b && MemCmp(a, b, IMG_PALETTE_ENTRIES * sizeof *a) == 0);
}

// The converters of a blit, and the palettes that they need. Used for all of its levels.
class ConverterChain {
public:
    ConverterChain(const ImgBltDest & dest, const ImgBltSource & source, u32 bltFlags)
        : m_destFormat(dest.format), m_sourceFormat(source.format),
          m_destPalette(dest.palette && ImgFmtIsPaletted(dest.format) ? dest.palette : nullptr),
          m_sourcePalette(source.palette && ImgFmtIsPaletted(source.format) ? source.palette : nullptr) {
        // With different palettes, the indices cannot be copied.
        bool canConvertDirectly = dest.format != source.format || (bltFlags & GR_BLT_ALPHA_BLEND) ||
                                  IsSamePalette(m_destPalette, m_sourcePalette);
        // Without a direct converter, the source is first converted to ARGB with flags 0. Only the
        // second pass writes to the destination, so only that one gets the flags.
        m_firstPass = canConvertDirectly ? FindConverter(dest.format, source.format, bltFlags) : nullptr;
        if (!m_firstPass) {
            m_secondPass = FindConverter(dest.format, ARGB, bltFlags);
            // If either pass is missing, m_firstPass ends as null, and PassCount returns 0
            // whatever m_secondPass holds.
            m_firstPass = m_secondPass ? FindConverter(ARGB, source.format) : nullptr;
        }
        // False only for a single pass within one format without flags, which copies palette
        // indices as they are. Otherwise colours must be turned into indices, which takes the
        // inverse palette.
        bool writesColors = m_secondPass || dest.format != source.format || bltFlags;
        if (m_firstPass && m_destPalette && writesColors)
            m_inversePalette = ImgPalCreateInverse(m_destPalette);
    }
    // The chain owns the inverse palette and the band buffer. The two palettes belong to the
    // caller and must outlive it.
    ~ConverterChain() {
        if (m_inversePalette) ImgPalDestroyInverse(m_inversePalette);
        MemFree(m_bandPixels);
    }
    // A copy would free the inverse palette and the band buffer a second time.
    ConverterChain(const ConverterChain &) = delete;
    ConverterChain & operator=(const ConverterChain &) = delete;

    // 0: no conversion possible, 1: direct, 2: through ARGB. Check it before ConvertLevel, which
    // calls m_firstPass without a test.
    u32 PassCount() const { return !m_firstPass ? 0 : m_secondPass ? 2 : 1; }

    // Call for the largest level first: it determines the size of the band buffer.
    void ConvertLevel(u8 * destBits, u32 destPitch, const u8 * sourceBits, u32 sourcePitch, Coord2u dims) {
        ImgConversion level = {.destBits = destBits,
                               .destPalette = m_destPalette,
                               .inversePalette = m_inversePalette,
                               .destPitch = destPitch,
                               .sourceBits = sourceBits,
                               .sourcePalette = m_sourcePalette,
                               .sourcePitch = sourcePitch,
                               .dims = dims};
        if (m_secondPass)
            ConvertInBands(level);
        else
            m_firstPass(level);
    }

private:
    // Converts a few rows at a time, so that the intermediate ARGB pixels stay in the CPU cache.
    void ConvertInBands(const ImgConversion & level) {
        constexpr usize BAND_BYTES = 65536;
        const u32 destBlockRows = ImgFmtGetBlockSize(m_destFormat).y;
        const u32 sourceBlockRows = ImgFmtGetBlockSize(m_sourceFormat).y;
        // The width must not be 0, because the next line divides by the pitch. ImgBlt and
        // ImgBltRect return early for empty sizes.
        usize pitch = usize{level.dims.x} * sizeof(u32);
        // Rounded down to whole blocks, but at least one row of them, so that no block is split
        // between bands. A width of 1920 has a pitch of 7680 and gives 8 rows; a width of 8192
        // would give 2 rows and is raised to 4.
        u32 bandRows = std::max(static_cast<u32>(BAND_BYTES / pitch) / DXT_BLOCK_CY, 1u) * DXT_BLOCK_CY;
        // A row of blocks can be larger than the usual band: at a width of 8192 it takes 4 x 32768
        // = 131072 bytes.
        usize bandBytes = std::max(BAND_BYTES, pitch * DXT_BLOCK_CY);
        // Only the first level allocates. Later levels are not wider, so their bands fit into the
        // same buffer. If the size is refused, the level stays unwritten.
        if (!m_bandPixels && !VERIFY(bandBytes < MAX_ALLOC)) return;
        if (!m_bandPixels) m_bandPixels = static_cast<u8 *>(MemAlloc(bandBytes));
        for (u32 y = 0; y < level.dims.y; y += bandRows) {
            ImgConversion firstPass = level;
            firstPass.dims.y = std::min(bandRows, level.dims.y - y);
            // The pitch covers a row of blocks: for a DXT source, y = 16 is 16 / 4 = 4 pitches
            // down. y is a multiple of the block height, so the division is exact.
            firstPass.sourceBits += y / sourceBlockRows * level.sourcePitch;
            firstPass.destBits = m_bandPixels;
            firstPass.destPitch = pitch;
            m_firstPass(firstPass);

            ImgConversion secondPass = level;
            secondPass.dims.y = firstPass.dims.y;
            secondPass.sourceBits = m_bandPixels;
            secondPass.sourcePitch = pitch;
            secondPass.destBits += y / destBlockRows * level.destPitch;
            // Must follow the first pass of the same band, as the next band overwrites the buffer.
            m_secondPass(secondPass);
        }
    }

    GrFormat m_destFormat;
    GrFormat m_sourceFormat;
    const u32 * m_destPalette;
    const u32 * m_sourcePalette;
    // Stays null when only indices are copied or the destination has no palette.
    const ImgInversePalette * m_inversePalette = nullptr;
    ImgConvertProc m_firstPass = nullptr;
    // Null if the first pass writes the destination directly.
    ImgConvertProc m_secondPass = nullptr;
    // Allocated by the first level that needs two passes, and kept until the chain is destroyed.
    u8 * m_bandPixels = nullptr;
};

// The caller's pitches, or those of rows without padding.
class LevelPitches {
public:
    // The array has room for MAX_LEVEL_COUNT entries, so callers check the level count before they
    // create this object.
    LevelPitches(const u32 * callerPitches, GrFormat format, u32 width, u32 levelCount)
        : m_pitches(callerPitches ? callerPitches : m_computed) {
        if (!callerPitches) ImgBltCalcLevelPitches(format, width, levelCount, m_computed);
    }
    // m_pitches can point into the object itself, so a copy would point into the original.
    LevelPitches(const LevelPitches &) = delete;
    LevelPitches & operator=(const LevelPitches &) = delete;
    u32 operator[](u32 level) const { return m_pitches[level]; }
    // Lets two neighbouring levels be passed on as levels 0 and 1 of a smaller image.
    const u32 * StartingAt(u32 level) const { return m_pitches + level; }

private:
    const u32 * m_pitches;
    u32 m_computed[MAX_LEVEL_COUNT];
};

// Only a missing palette is refused. One that comes with a format without palette is accepted, and
// ConverterChain ignores it.
bool HaveRequiredPalettes(const ImgBltDest & dest, const ImgBltSource & source) {
    return VERIFY(dest.palette || !ImgFmtIsPaletted(dest.format)) &&
           VERIFY(source.palette || !ImgFmtIsPaletted(source.format));
}

// --- A rectangle over all levels ---------------------------------------------------------------------

// One dimension of a rectangle, in pixels of level 0. On level n a block covers `block << n` of them, so that
// positions are exact on every level.
struct RectSpan {
    // 64 bits, so that the sums and shifts in GetLevel cannot overflow for 32-bit positions.
    u64 destStart, destEnd, sourceStart;
    u32 destBlock, sourceBlock;

    struct Level {
        // All ends are exclusive.
        u32 touchedStart, touchedEnd;  // destination blocks that the rectangle touches
        u32 start, end;                // destination blocks that can be copied
        u32 sourceStart;               // first source block to copy
        bool canCopy;
    };

    // Example for level 2, with a destination block of 4, a source block of 1, destination 8 to 40
    // and source start 24: the block sizes are 16 and 4, and the gap is 8. Blocks 0 to 3 are
    // touched, block 1 alone can be copied, and it starts at source block (24 + 8) / 4 = 8.
    Level GetLevel(u32 level) const {
        u64 destBlockSize = u64{destBlock} << level;
        u64 sourceBlockSize = u64{sourceBlock} << level;
        u64 smallerBlockSize = std::min(destBlockSize, sourceBlockSize);
        u64 largerBlockSize = std::max(destBlockSize, sourceBlockSize);
        u64 largerBlockStart = destBlockSize == largerBlockSize ? destStart : sourceStart;
        // From the start to the next block boundary of both images.
        u64 alignmentGap = (largerBlockSize - largerBlockStart % largerBlockSize) % largerBlockSize;
        Level result = {.touchedStart = static_cast<u32>(destStart / destBlockSize),
                        .touchedEnd = static_cast<u32>((destEnd + destBlockSize - 1) / destBlockSize),
                        .start = static_cast<u32>((destStart + alignmentGap) / destBlockSize),
                        .end = static_cast<u32>(destEnd / destBlockSize),
                        .sourceStart = static_cast<u32>((sourceStart + alignmentGap) / sourceBlockSize),
                        .canCopy = false};
        // Block sizes are powers of two, so the larger is a multiple of the smaller. If both
        // starts have the same remainder for the smaller size, the gap brings both images to a
        // block boundary. With 1-pixel blocks on level 3, starts 4 and 0 differ, and nothing can
        // be copied.
        bool isAligned = destStart % smallerBlockSize == sourceStart % smallerBlockSize;
        result.canCopy = isAligned && result.start < result.end;
        return result;
    }
};

// A view of the destination for the time of one ImgBltRect call. It holds references to the
// caller's image and pitches and owns nothing.
struct DestImage {
    const ImgBltDest & dest;
    Coord2u dims;
    const LevelPitches & pitches;
    Coord2u blockDims;
    u32 blockBytes;

    // x and y count blocks, not pixels, and a pitch spans one row of blocks.
    u8 * GetBlock(u32 level, u32 x, u32 y) const {
        return dest.bits[level] + usize{x} * blockBytes + usize{y} * pitches[level];
    }

    // Filters blocks of a level from the next larger one.
    void FilterFromLargerLevel(u32 level, const GrRectu & blocks) const {
        // Level 0 has no larger level. Empty ranges are normal, as FilterBorder passes all four
        // sides without checking them.
        if (level == 0 || blocks.x0 >= blocks.x1 || blocks.y0 >= blocks.y1) return;
        Coord2u largerDims = ImgCalcLevelDims(dims, level - 1);
        // Twice the size in each direction, but not beyond the larger level: one DXT block of a 2
        // x 2 level asks for 8 x 8 pixels and gets the 4 x 4 that exist.
        Coord2u sourceDims = {std::min((blocks.x1 - blocks.x0) * blockDims.x * 2, largerDims.x),
                              std::min((blocks.y1 - blocks.y0) * blockDims.y * 2, largerDims.y)};
        u8 * levelPair[2] = {GetBlock(level - 1, blocks.x0 * 2, blocks.y0 * 2),
                             GetBlock(level, blocks.x0, blocks.y0)};
        // Fills level 1 of the pair from its level 0.
        if (ImgMipHasFilter(dest.format))
            ImgMipGenerate(levelPair, dest.format, sourceDims, 1, 2, pitches.StartingAt(level - 1));
        else
            FilterAsArgb(levelPair, sourceDims, pitches.StartingAt(level - 1));
    }

    // Palette indices and bump map slopes cannot be averaged.
    void FilterAsArgb(u8 * const levelPair[2], Coord2u size, const u32 * levelPitches) const {
        // Two levels: the first receives the larger level as ARGB, the second the filtered result.
        // If there is no memory, the destination blocks stay as they are.
        ImgBits argb = ImgAlloc(ARGB, size, 2);
        if (!argb) return;
        ImgBlt({.bits = argb, .format = ARGB},
               {.bits = levelPair, .palette = dest.palette, .format = dest.format, .pitches = levelPitches},
               size);
        ImgMipGenerate(argb, ARGB, size, 1, 2);  // fills level 1 from level 0
        // Bits and pitches both move on by one entry, so that the smaller level becomes level 0 of
        // this blit.
        ImgBlt({.bits = levelPair + 1,
                .palette = dest.palette,
                .format = dest.format,
                .pitches = levelPitches + 1},
               {.bits = argb + 1, .format = ARGB}, ImgCalcLevelDims(size, 1));
        MemFree(argb);
    }

    // The first two strips take the full touched width, the other two only the rows between them,
    // so that no block is filtered twice. If 3 x 3 blocks are touched and the middle one is
    // copied, the strips have 3, 3, 1 and 1 blocks.
    void FilterBorder(u32 level, const RectSpan::Level & x, const RectSpan::Level & y) const {
        FilterFromLargerLevel(level, {x.touchedStart, y.touchedStart, x.touchedEnd, y.start});
        FilterFromLargerLevel(level, {x.touchedStart, y.end, x.touchedEnd, y.touchedEnd});
        FilterFromLargerLevel(level, {x.touchedStart, y.start, x.start, y.end});
        FilterFromLargerLevel(level, {x.end, y.start, x.touchedEnd, y.end});
    }
};

// DXT1 has 4 bits per pixel: 4 x 4 x 4 / 8 = 8 bytes. Formats without blocks give the bytes of one
// pixel.
u32 GetBlockBytes(GrFormat format) {
    Coord2u block = ImgFmtGetBlockSize(format);
    return ImgFmtGetBitCount(format) * block.x * block.y / 8;
}

// The OR tests both ends at once, which works because block sizes are powers of two: for 4 and 10
// with a block of 4, 14 & 3 = 2, so the rectangle is refused.
bool IsBlockAligned(const GrRectu & rect, Coord2u block) {
    return VERIFY(((rect.x0 | rect.x1) & (block.x - 1)) == 0) &&
           VERIFY(((rect.y0 | rect.y1) & (block.y - 1)) == 0);
}

// Also false for 0, so ImgBltRect refuses empty images.
bool IsPow2(Coord2u dims) { return std::has_single_bit(dims.x) && std::has_single_bit(dims.y); }

// Preserving both colour and alpha would leave nothing to write, and a part can only be preserved
// if the destination format has it.
bool AreFlagsValid(GrFormat destFormat, u32 bltFlags) {
    u32 formatFlags = ImgFmtClassify(destFormat);
    return VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_RGB) || !(bltFlags & GR_BLT_PRESERVE_DEST_ALPHA)) &&
           VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_RGB) || (formatFlags & IMG_FMT_COLOR)) &&
           VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_ALPHA) || (formatFlags & IMG_FMT_ALPHA));
}

}  // namespace

void ImgBltCalcLevelPitches(GrFormat format, u32 width, u32 levelCount, u32 pitches[]) {
    const Coord2u block = ImgFmtGetBlockSize(format);
    const u64 columnBits = ImgFmtGetBitCount(format) * block.y;  // bits per pixel column of a row of blocks
    for (u32 level = 0; level < levelCount; level++) {
        // Rounds the width up to whole blocks. DXT1 with a width of 10 is padded to 12, with 4 x 4
        // = 16 bits per column, so the pitch is 12 x 16 / 8 = 24 bytes.
        u32 paddedWidth = (ImgCalcLevelDims({width, 1}, level).x + block.x - 1) & ~(block.x - 1);
        pitches[level] = static_cast<u32>(paddedWidth * columnBits / 8);
    }
}

u32 ImgBlt(const ImgBltDest & dest, const ImgBltSource & source, Coord2u dims, u32 levelCount, u32 bltFlags) {
    if (!HaveRequiredPalettes(dest, source) || !VERIFY(levelCount <= MAX_LEVEL_COUNT)) return 0;
    ConverterChain chain(dest, source, bltFlags);
    if (!VERIFY(chain.PassCount())) return 0;
    // Comes after the search for converters, so a call with an empty size tells whether the
    // conversion is supported, without touching any bits.
    if (!dims.x || !dims.y) return chain.PassCount();

    LevelPitches destPitches(dest.pitches, dest.format, dims.x, levelCount);
    LevelPitches sourcePitches(source.pitches, source.format, dims.x, levelCount);
    for (u32 level = 0; level < levelCount; level++) {
        // Missing bits end the loop, but the levels done so far remain and the number of passes is
        // still returned.
        if (!VERIFY(dest.bits[level]) || !VERIFY(source.bits[level])) break;
        chain.ConvertLevel(dest.bits[level], destPitches[level], source.bits[level], sourcePitches[level],
                           ImgCalcLevelDims(dims, level));
    }
    return chain.PassCount();
}

u32 ImgBltRect(const ImgBltDest & dest, Coord2u destPos, Coord2u destDims, const ImgBltSource & source,
               const GrRectu & sourceRect, Coord2u sourceDims, u32 levelCount, u32 bltFlags) {
    if (!HaveRequiredPalettes(dest, source) || !VERIFY(levelCount) || !VERIFY(levelCount <= MAX_LEVEL_COUNT))
        return 0;
    if (!VERIFY(IsPow2(destDims)) || !VERIFY(IsPow2(sourceDims))) return 0;
    // This check and the next two keep the unsigned subtractions for width and height from going
    // below 0.
    if (!VERIFY(destPos.x <= destDims.x && destPos.y <= destDims.y)) return 0;
    if (!VERIFY(sourceRect.x0 <= sourceDims.x && sourceRect.y0 <= sourceDims.y)) return 0;
    if (!VERIFY(sourceRect.x1 >= sourceRect.x0 && sourceRect.y1 >= sourceRect.y0)) return 0;
    if (!AreFlagsValid(dest.format, bltFlags)) return 0;

    Coord2u destBlock = ImgFmtGetBlockSize(dest.format);
    Coord2u sourceBlock = ImgFmtGetBlockSize(source.format);
    // Clips to both images: a source from 100 to 300 in an image 256 wide has 156 pixels left, if
    // the destination has room for them.
    u32 width = std::min(std::min(sourceRect.x1, sourceDims.x) - sourceRect.x0, destDims.x - destPos.x);
    u32 height = std::min(std::min(sourceRect.y1, sourceDims.y) - sourceRect.y0, destDims.y - destPos.y);
    GrRectu destRect = {destPos.x, destPos.y, destPos.x + width, destPos.y + height};
    // Checked after clipping, as that can move the end. Whole blocks on level 0 ensure that this
    // level can be copied completely; smaller levels need not be aligned.
    if (!IsBlockAligned({0, 0, destDims.x, destDims.y}, destBlock) ||
        !IsBlockAligned({0, 0, sourceDims.x, sourceDims.y}, sourceBlock) ||
        !IsBlockAligned(destRect, destBlock) ||
        !IsBlockAligned({sourceRect.x0, sourceRect.y0, sourceRect.x0 + width, sourceRect.y0 + height},
                        sourceBlock))
        return 0;

    ConverterChain chain(dest, source, bltFlags);
    if (!VERIFY(chain.PassCount())) return 0;
    if (width == 0 || height == 0) return chain.PassCount();

    LevelPitches destPitches(dest.pitches, dest.format, destDims.x, levelCount);
    LevelPitches sourcePitches(source.pitches, source.format, sourceDims.x, levelCount);
    DestImage destImage = {dest, destDims, destPitches, destBlock, GetBlockBytes(dest.format)};
    RectSpan spanX = {destRect.x0, destRect.x1, sourceRect.x0, destBlock.x, sourceBlock.x};
    RectSpan spanY = {destRect.y0, destRect.y1, sourceRect.y0, destBlock.y, sourceBlock.y};
    bool canCopy = true;
    for (u32 level = 0; level < levelCount; level++) {
        if (!VERIFY(dest.bits[level])) break;
        RectSpan::Level x = spanX.GetLevel(level);
        RectSpan::Level y = spanY.GetLevel(level);
        // Null bits: the source has no more levels.
        canCopy = canCopy && x.canCopy && y.canCopy && source.bits[level];
        if (!canCopy) {
            // Level 0 has to come from the source, as there is no larger level to filter from.
            if (!VERIFY(level)) break;
            destImage.FilterFromLargerLevel(level,
                                            {x.touchedStart, y.touchedStart, x.touchedEnd, y.touchedEnd});
            continue;
        }
        const u8 * sourceBits = source.bits[level] + usize{x.sourceStart} * GetBlockBytes(source.format) +
                                usize{y.sourceStart} * sourcePitches[level];
        // Only whole destination blocks are converted here; FilterBorder then fills the blocks
        // around them from the larger level.
        chain.ConvertLevel(destImage.GetBlock(level, x.start, y.start), destPitches[level], sourceBits,
                           sourcePitches[level],
                           {(x.end - x.start) * destBlock.x, (y.end - y.start) * destBlock.y});
        destImage.FilterBorder(level, x, y);
    }
    return chain.PassCount();
}
