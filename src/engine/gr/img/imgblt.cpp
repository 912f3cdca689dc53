#include "engine/gr/img/imgblt.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgmip.h"
#include <algorithm>
#include <bit>

namespace {

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

ImgConvertProc FindConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags) {
    ImgConvertProc converter = ImgFindRowConverter(destFormat, sourceFormat, bltFlags);
    return converter ? converter : ImgFindBlockConverter(destFormat, sourceFormat, bltFlags);
}

bool IsSamePalette(const u32 * a, const u32 * b) {
    return a == b || (a && b && MemCmp(a, b, IMG_PALETTE_ENTRIES * sizeof *a) == 0);
}

// What all levels of a blit share: the converters, and what they need beside the pixels.
class Converters {
public:
    Converters(const ImgBltDest & dest, const ImgBltSource & source, u32 bltFlags)
        : m_destFormat(dest.format), m_sourceFormat(source.format),
          m_destPalette(dest.palette && ImgFmtIsPaletted(dest.format) ? dest.palette : nullptr),
          m_sourcePalette(source.palette && ImgFmtIsPaletted(source.format) ? source.palette : nullptr) {
        // Indices mean nothing under another palette.
        bool direct = dest.format != source.format || (bltFlags & GR_BLT_ALPHA_BLEND) ||
                      IsSamePalette(m_destPalette, m_sourcePalette);
        m_first = direct ? FindConverter(dest.format, source.format, bltFlags) : nullptr;
        if (!m_first) {
            m_second = FindConverter(dest.format, ARGB, bltFlags);
            m_first = m_second ? FindConverter(ARGB, source.format, 0) : nullptr;
        }
        bool writesColors = m_second || dest.format != source.format || bltFlags;
        if (m_first && m_destPalette && writesColors) m_inverse = ImgPalCreateInverse(m_destPalette);
    }
    ~Converters() {
        if (m_inverse) ImgPalDestroyInverse(m_inverse);
        MemFree(m_band);
    }
    Converters(const Converters &) = delete;
    Converters & operator=(const Converters &) = delete;

    u32 Passes() const { return !m_first ? 0 : m_second ? 2 : 1; }

    // Levels follow each other from the largest to the smallest.
    void Run(u8 * destBits, u32 destPitch, const u8 * sourceBits, u32 sourcePitch, Coord2u dims) {
        ImgConversion whole = {destBits,   m_destPalette,   m_inverse,   destPitch,
                               sourceBits, m_sourcePalette, sourcePitch, dims};
        if (m_second)
            RunInBands(whole);
        else
            m_first(whole);
    }

private:
    // The pixels between the two converters stay in the processor's cache: few rows at a time.
    void RunInBands(const ImgConversion & whole) {
        constexpr usize BAND_BYTES = 65536;
        const u32 destBlockRows = ImgFmtGetBlockSize(m_destFormat).y;
        const u32 sourceBlockRows = ImgFmtGetBlockSize(m_sourceFormat).y;
        usize pitch = usize{whole.dims.x} * sizeof(u32);
        u32 bandRows = std::max(static_cast<u32>(BAND_BYTES / pitch) / DXT_BLOCK_CY, 1u) * DXT_BLOCK_CY;
        usize bandBytes = std::max(BAND_BYTES, pitch * DXT_BLOCK_CY);
        if (!m_band && !VERIFY(bandBytes < MAX_ALLOC)) return;
        if (!m_band) m_band = static_cast<u8 *>(MemAlloc(bandBytes));
        for (u32 y = 0; y < whole.dims.y; y += bandRows) {
            ImgConversion read = whole;
            read.dims.y = std::min(bandRows, whole.dims.y - y);
            read.sourceBits += y / sourceBlockRows * whole.sourcePitch;
            read.destBits = m_band;
            read.destPitch = pitch;
            m_first(read);

            ImgConversion write = whole;
            write.dims.y = read.dims.y;
            write.sourceBits = m_band;
            write.sourcePitch = pitch;
            write.destBits += y / destBlockRows * whole.destPitch;
            m_second(write);
        }
    }

    GrFormat m_destFormat;
    GrFormat m_sourceFormat;
    const u32 * m_destPalette;
    const u32 * m_sourcePalette;
    const ImgInversePalette * m_inverse = nullptr;
    ImgConvertProc m_first = nullptr;
    ImgConvertProc m_second = nullptr;
    u8 * m_band = nullptr;
};

class Pitches {  // the caller's, or those of rows without padding
public:
    Pitches(const u32 * given, GrFormat format, u32 width, u32 levels) : m_used(given ? given : m_own) {
        if (!given) ImgBltCalcLevelPitches(format, width, levels, m_own);
    }
    Pitches(const Pitches &) = delete;
    Pitches & operator=(const Pitches &) = delete;
    u32 operator[](u32 level) const { return m_used[level]; }
    const u32 * From(u32 level) const { return m_used + level; }

private:
    const u32 * m_used;
    u32 m_own[MAX_LEVEL_COUNT];
};

bool ArePalettesThere(const ImgBltDest & dest, const ImgBltSource & source) {
    return VERIFY(dest.palette || !ImgFmtIsPaletted(dest.format)) &&
           VERIFY(source.palette || !ImgFmtIsPaletted(source.format));
}

// ---- A rectangle over all levels ----

// One direction of a rectangle. Both starts are level-0 pixels; on level n a block covers
// `block << n` of them, so that a start is exact on every level without fractions.
struct Span {
    u64 destStart, destEnd, sourceStart;
    u32 destBlock, sourceBlock;

    // What a level can copy, and the blocks around it that it covers in part.
    struct Level {
        u32 outerStart, outerEnd;  // destination blocks, touched
        u32 start, end;            // destination blocks, copied
        u32 sourceStart;           // source blocks
        bool copies;
    };

    Level At(u32 level) const {
        u64 destUnit = u64{destBlock} << level;
        u64 sourceUnit = u64{sourceBlock} << level;
        u64 fine = std::min(destUnit, sourceUnit);
        u64 coarse = std::max(destUnit, sourceUnit);
        u64 coarseStart = destUnit == coarse ? destStart : sourceStart;
        u64 skipped = (coarse - coarseStart % coarse) % coarse;  // up to the next whole block of both
        Level at = {static_cast<u32>(destStart / destUnit),
                    static_cast<u32>((destEnd + destUnit - 1) / destUnit),
                    static_cast<u32>((destStart + skipped) / destUnit),
                    static_cast<u32>(destEnd / destUnit),
                    static_cast<u32>((sourceStart + skipped) / sourceUnit),
                    false};
        bool inPhase = destStart % fine == sourceStart % fine;
        at.copies = inPhase && at.start < at.end;
        return at;
    }
};

struct DestLevels {
    const ImgBltDest & dest;
    Coord2u dims;
    const Pitches & pitches;
    Coord2u block;
    u32 blockBytes;

    u8 * Address(u32 level, u32 x, u32 y) const {
        return dest.bits[level] + usize{x} * blockBytes + usize{y} * pitches[level];
    }

    // Filters blocks of a level from those above them.
    void Rebuild(u32 level, const GrRectu & blocks) const {
        if (level == 0 || blocks.x0 >= blocks.x1 || blocks.y0 >= blocks.y1) return;
        Coord2u above = ImgCalcLevelDims(dims, level - 1);
        Coord2u size = {std::min((blocks.x1 - blocks.x0) * block.x * 2, above.x),
                        std::min((blocks.y1 - blocks.y0) * block.y * 2, above.y)};
        u8 * pair[2] = {Address(level - 1, blocks.x0 * 2, blocks.y0 * 2),
                        Address(level, blocks.x0, blocks.y0)};
        if (ImgMipHasFilter(dest.format))
            ImgMipGenerate(pair, dest.format, size, pitches.From(level - 1), 1, 2);
        else
            RebuildAsArgb(pair, size, pitches.From(level - 1));
    }

    // Indices and slopes have no mean of their own.
    void RebuildAsArgb(u8 * const pair[2], Coord2u size, const u32 * pairPitches) const {
        ImgBits work = ImgAlloc(ARGB, size, 2, nullptr);
        if (!work) return;
        ImgBlt({work, nullptr, ARGB, nullptr}, {pair, dest.palette, dest.format, pairPitches}, size, 1, 0);
        ImgMipGenerate(work, ARGB, size, nullptr, 1, 2);
        ImgBlt({pair + 1, dest.palette, dest.format, pairPitches + 1}, {work + 1, nullptr, ARGB, nullptr},
               ImgCalcLevelDims(size, 1), 1, 0);
        MemFree(work);
    }

    void RebuildAround(u32 level, const Span::Level & x, const Span::Level & y) const {
        Rebuild(level, {x.outerStart, y.outerStart, x.outerEnd, y.start});
        Rebuild(level, {x.outerStart, y.end, x.outerEnd, y.outerEnd});
        Rebuild(level, {x.outerStart, y.start, x.start, y.end});
        Rebuild(level, {x.end, y.start, x.outerEnd, y.end});
    }
};

u32 BlockBytes(GrFormat format) {
    Coord2u block = ImgFmtGetBlockSize(format);
    return ImgFmtGetBitCount(format) * block.x * block.y / 8;
}

bool IsOnBlocks(const GrRectu & rect, Coord2u block) {
    return VERIFY(((rect.x0 | rect.x1) & (block.x - 1)) == 0) &&
           VERIFY(((rect.y0 | rect.y1) & (block.y - 1)) == 0);
}

bool IsPow2(Coord2u dims) { return std::has_single_bit(dims.x) && std::has_single_bit(dims.y); }

bool AreFlagsPossible(GrFormat destFormat, u32 bltFlags) {
    u32 kinds = ImgFmtClassify(destFormat);
    return VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_RGB) || !(bltFlags & GR_BLT_PRESERVE_DEST_ALPHA)) &&
           VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_RGB) || (kinds & IMG_FMT_COLOR)) &&
           VERIFY(!(bltFlags & GR_BLT_PRESERVE_DEST_ALPHA) || (kinds & IMG_FMT_ALPHA));
}

}  // namespace

void ImgBltCalcLevelPitches(GrFormat format, u32 width, u32 levels, u32 pitches[]) {
    const Coord2u block = ImgFmtGetBlockSize(format);
    const u64 columnBits = ImgFmtGetBitCount(format) * block.y;  // of a row of blocks, one pixel wide
    for (u32 level = 0; level < levels; level++) {
        u32 covered = (ImgCalcLevelDims({width, 1}, level).x + block.x - 1) & ~(block.x - 1);
        pitches[level] = static_cast<u32>(covered * columnBits / 8);
    }
}

u32 ImgBlt(const ImgBltDest & dest, const ImgBltSource & source, Coord2u dims, u32 levels, u32 bltFlags) {
    if (!ArePalettesThere(dest, source) || !VERIFY(levels <= MAX_LEVEL_COUNT)) return 0;
    Converters converters(dest, source, bltFlags);
    if (!VERIFY(converters.Passes())) return 0;
    if (!dims.x || !dims.y) return converters.Passes();

    Pitches destPitches(dest.pitches, dest.format, dims.x, levels);
    Pitches sourcePitches(source.pitches, source.format, dims.x, levels);
    for (u32 level = 0; level < levels; level++) {
        if (!VERIFY(dest.bits[level]) || !VERIFY(source.bits[level])) break;
        converters.Run(dest.bits[level], destPitches[level], source.bits[level], sourcePitches[level],
                       ImgCalcLevelDims(dims, level));
    }
    return converters.Passes();
}

u32 ImgBltRect(const ImgBltDest & dest, Coord2u destPos, Coord2u destDims, const ImgBltSource & source,
               const GrRectu & sourceRect, Coord2u sourceDims, u32 levels, u32 bltFlags) {
    if (!ArePalettesThere(dest, source) || !VERIFY(levels) || !VERIFY(levels <= MAX_LEVEL_COUNT)) return 0;
    if (!VERIFY(IsPow2(destDims)) || !VERIFY(IsPow2(sourceDims))) return 0;
    if (!VERIFY(destPos.x <= destDims.x && destPos.y <= destDims.y)) return 0;
    if (!VERIFY(sourceRect.x0 <= sourceDims.x && sourceRect.y0 <= sourceDims.y)) return 0;
    if (!VERIFY(sourceRect.x1 >= sourceRect.x0 && sourceRect.y1 >= sourceRect.y0)) return 0;
    if (!AreFlagsPossible(dest.format, bltFlags)) return 0;

    Coord2u destBlock = ImgFmtGetBlockSize(dest.format);
    Coord2u sourceBlock = ImgFmtGetBlockSize(source.format);
    u32 width = std::min(std::min(sourceRect.x1, sourceDims.x) - sourceRect.x0, destDims.x - destPos.x);
    u32 height = std::min(std::min(sourceRect.y1, sourceDims.y) - sourceRect.y0, destDims.y - destPos.y);
    GrRectu destRect = {destPos.x, destPos.y, destPos.x + width, destPos.y + height};
    if (!IsOnBlocks({0, 0, destDims.x, destDims.y}, destBlock) ||
        !IsOnBlocks({0, 0, sourceDims.x, sourceDims.y}, sourceBlock) || !IsOnBlocks(destRect, destBlock) ||
        !IsOnBlocks({sourceRect.x0, sourceRect.y0, sourceRect.x0 + width, sourceRect.y0 + height},
                    sourceBlock))
        return 0;

    Converters converters(dest, source, bltFlags);
    if (!VERIFY(converters.Passes())) return 0;
    if (width == 0 || height == 0) return converters.Passes();

    Pitches destPitches(dest.pitches, dest.format, destDims.x, levels);
    Pitches sourcePitches(source.pitches, source.format, sourceDims.x, levels);
    DestLevels destLevels = {dest, destDims, destPitches, destBlock, BlockBytes(dest.format)};
    Span spanX = {destRect.x0, destRect.x1, sourceRect.x0, destBlock.x, sourceBlock.x};
    Span spanY = {destRect.y0, destRect.y1, sourceRect.y0, destBlock.y, sourceBlock.y};
    bool copies = true;
    for (u32 level = 0; level < levels; level++) {
        if (!VERIFY(dest.bits[level])) break;
        Span::Level x = spanX.At(level);
        Span::Level y = spanY.At(level);
        copies = copies && x.copies && y.copies && source.bits[level];  // its table ends with a null
        if (!copies) {
            if (!VERIFY(level)) break;
            destLevels.Rebuild(level, {x.outerStart, y.outerStart, x.outerEnd, y.outerEnd});
            continue;
        }
        const u8 * sourceBits = source.bits[level] + usize{x.sourceStart} * BlockBytes(source.format) +
                                usize{y.sourceStart} * sourcePitches[level];
        converters.Run(destLevels.Address(level, x.start, y.start), destPitches[level], sourceBits,
                       sourcePitches[level],
                       {(x.end - x.start) * destBlock.x, (y.end - y.start) * destBlock.y});
        destLevels.RebuildAround(level, x, y);
    }
    return converters.Passes();
}
