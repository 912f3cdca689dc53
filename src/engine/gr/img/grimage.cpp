/*
 * Turns image files into blocks of mip levels and back, and converts, copies and scales such
 * blocks. Decoding asks a table of probes in turn, checks the declared size, and only then
 * allocates the image for the matching decoder. Encoding picks a writer by extension and collects
 * the file in memory, so that saving touches the disk only after it has succeeded. The other
 * operations check their arguments and pass the pixels to ImgBlt, ImgBltRect or ImgScale, with
 * temporary ARGB 8888 images where the scaler needs them.
 */
#include "engine/gr/img/grimage.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/gr/img/imgfile.h"
#include "engine/gr/img/imgpal.h"
#include "engine/gr/img/imgscale.h"
#include <algorithm>
#include <utility>

namespace {

// One readable file type. decode runs only after probe has accepted the file and
// ClampAndValidateInfo has checked the info.
struct Reader {
    bool (*probe)(const ImgFileData & file, ImgFileInfo * info);
    void (*decode)(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
    bool fillsImage;  // also zeroes what the file lacks, so the image need not be cleared first
};

// In probing order: formats with a reliable signature first.
constexpr Reader READERS[] = {
    {ImgYtexProbe, ImgYtexDecode, true}, {ImgDdsProbe, ImgDdsDecode, false},
    {ImgBmpProbe, ImgBmpDecode, false},  {ImgDcxProbe, ImgDcxDecode, false},
    {ImgPcxProbe, ImgPcxDecode, false},  {ImgPsdProbe, ImgPsdDecode, false},
    {ImgTgaProbe, ImgTgaDecode, false},
};

struct Writer {
    const char16_t * extension;
    bool (*write)(const ImgFileImage & image, TArray<u8> * file);
};

constexpr Writer WRITERS[] = {
    {u"ytex", ImgYtexWriteYtex}, {u"yttx", ImgYtexWriteYttx}, {u"bmp", ImgBmpWrite}, {u"dcx", ImgDcxWrite},
    {u"dds", ImgDdsWrite},       {u"jpg", ImgJpegWrite},      {u"pcx", ImgPcxWrite}, {u"psd", ImgPsdWrite},
    {u"raw", ImgRawWrite},       {u"rle", ImgBmpWriteRle},    {u"tga", ImgTgaWrite},
};

// Checks the size that a file declares, and clamps its level count. Later code may multiply and allocate without
// checks.
bool ClampAndValidateInfo(ImgFileInfo * info, u32 faceCount = 1) {
    // Counts the full chain, not the levels in the file, because the decoded images are allocated
    // with IMG_ALL_LEVELS.
    if (!ImgIsSizeAllowed(info->format, info->dims, faceCount)) return false;
    info->levels = std::min(info->levels, ImgCalcLevelCount(info->dims));
    return info->levels != 0;
}

// The first probe that matches decides: if the size check then fails, the search ends with null
// and no later reader is tried.
const Reader * FindReader(const ImgFileData & file, ImgFileInfo * info) {
    for (const Reader & reader : READERS)
        if (reader.probe(file, info)) return ClampAndValidateInfo(info) ? &reader : nullptr;
    return nullptr;
}

// Converts a P 8 image to info.format, which needs no palette.
ImgBits RemovePalette(ImgBits image, const u32 * palette, const ImgFileInfo & info) {
    ImgBits result = ImgAlloc(info.format, info.dims, IMG_ALL_LEVELS);
    u32 passCount =
        ImgBlt({.bits = result, .format = info.format},
               {.bits = image, .palette = palette, .format = GR_FORMAT_P8}, info.dims, info.levels);
    GrImageReportSlowBlt("Depalettize()", passCount, info.format, GR_FORMAT_P8);
    return result;
}

// Lets callers pass null for outputs they do not need. Both arguments must give the same T, hence
// 0u for a u32 and the explicit type for a null pointer.
template <class T>
void SetOptional(T * out, T value) {
    if (out) *out = value;
}

}  // namespace

// Testing the sides first keeps zero out of the level count. Example: six ARGB 8888 faces of 4096
// x 4096 have 13 levels each and need 2^29 - 8 bytes, which just fits. A single 16384 x 8192 face
// needs 2^29 bytes for level 0 alone, so its smaller levels exceed the limit.
bool ImgIsSizeAllowed(GrFormat format, Coord2u dims, u32 faces) {
    if (!dims.x || !dims.y || dims.x > IMG_MAX_SIDE || dims.y > IMG_MAX_SIDE) return false;
    return ImgCalcChainSize(format, dims, ImgCalcLevelCount(dims)) * faces <= IMG_MAX_BYTES;
}

bool GrImageDecode(const void * data, usize bytes, ImgBits * bits, u32 ** palette, GrFormat * format,
                   Coord2u * dims, u32 * levelCount) {
    // The palette lies in the same heap block as the pixels, so without bits the caller would have
    // nothing to free it by.
    if (!VERIFY(bits || !palette)) return false;
    SetOptional(bits, ImgBits{});
    SetOptional<u32 *>(palette, nullptr);
    SetOptional(format, GR_FORMATS);
    SetOptional(dims, Coord2u{});
    SetOptional(levelCount, 0u);
    if (!data || !bytes) return false;

    ImgFileData file(data, bytes);
    ImgFileInfo info;
    const Reader * reader = FindReader(file, &info);
    if (!reader) return false;

    const bool removesPalette = ImgFmtIsPaletted(info.format) && !palette;
    // FindReader checked one byte per pixel, but the converted image may need four. A P 8 image of
    // 16384 x 8192 passes the first check and fails here.
    if (removesPalette && !ImgIsSizeAllowed(GR_FORMAT_ARGB8888, info.dims)) return false;

    if (bits || (format && removesPalette)) {  // the format depends on whether the palette is opaque
        u32 * filePalette = nullptr;
        ImgBits image = ImgAlloc(info.format, info.dims, IMG_ALL_LEVELS, &filePalette,
                                 reader->fillsImage ? 0 : MEM_FLAG_ZERO);
        reader->decode(file, info, image, filePalette);
        if (removesPalette) {
            info.format = ImgPalHasAlpha(filePalette) ? GR_FORMAT_ARGB8888 : GR_FORMAT_RGB888;
            // RemovePalette runs before exchange replaces image, so it still reads the P 8 pixels
            // and their palette; then MemFree releases that old block. If only the format was
            // wanted, image becomes null and nothing is left to free.
            MemFree(std::exchange(image, bits ? RemovePalette(image, filePalette, info) : nullptr));
        }
        SetOptional(bits, image);
        // After a removal filePalette points into freed memory, but then palette is null and
        // nothing is stored.
        SetOptional(palette, filePalette);
    }
    SetOptional(format, info.format);
    SetOptional(dims, info.dims);
    SetOptional(levelCount, info.levels);
    return true;
}

// A file that cannot be opened reaches GrImageDecode as null with 0 bytes, which clears the
// outputs and returns false.
bool GrImageLoad(const char16_t * fileName, ImgBits * bits, u32 ** palette, GrFormat * format, Coord2u * dims,
                 u32 * levelCount) {
    HFile file = FileOpen(fileName, FILE_OPEN_READ);
    u32 bytes = 0;
    const void * data = file ? FileLock(file, &bytes) : nullptr;
    bool isDecoded = GrImageDecode(data, bytes, bits, palette, format, dims, levelCount);
    // Decoding reads straight from the locked data, so the lock must last until it has finished.
    if (data) FileUnlock(file, data);
    if (file) HandleClose(file);
    return isDecoded;
}

bool GrImageDecodeCube(const void * data, usize bytes, ImgCubeBits * faces, GrFormat * format, Coord2u * dims,
                       u32 * levelCount) {
    SetOptional(faces, ImgCubeBits{});
    SetOptional(format, GR_FORMATS);
    SetOptional(dims, Coord2u{});
    SetOptional(levelCount, 0u);
    ImgFileData file(data, data ? bytes : 0);
    ImgFileInfo info;
    // Counts all six faces against the byte limit, as they share one heap block.
    if (!ImgDdsProbeCube(file, &info) || !ClampAndValidateInfo(&info, IMG_CUBE_FACES)) return false;
    if (faces) {
        *faces = ImgAllocCube(info.format, info.dims, IMG_ALL_LEVELS, MEM_FLAG_ZERO);
        ImgDdsDecodeCube(file, info, *faces);
    }
    SetOptional(format, info.format);
    SetOptional(dims, info.dims);
    SetOptional(levelCount, info.levels);
    return true;
}

bool GrImageEncode(TArray<u8> * file, const char16_t * fileName, ImgBits bits, const u32 * palette,
                   GrFormat format, Coord2u dims, u32 levelCount) {
    if (!VERIFY(file) || !VERIFY(format < GR_FORMATS) || !VERIFY(palette || !ImgFmtIsPaletted(format)))
        return false;
    levelCount = ImgClampLevelCount(dims, levelCount);
    if (!levelCount) return false;
    const char16_t * dot = StrRChr(fileName, u'.');
    const char16_t * extension = dot ? dot + 1 : fileName;
    for (const Writer & writer : WRITERS) {
        if (StrCmpI(extension, writer.extension) != 0) continue;
        constexpr u32 GROWTH_BYTES = 65536;
        // Emptied before writing and again after a failure, so the caller never gets half a file.
        // An unknown extension leaves the array as it was.
        file->SetCount(0);
        file->SetChunk(GROWTH_BYTES);
        if (writer.write({bits, palette, format, dims, levelCount}, file)) return true;
        file->SetCount(0);
        return false;
    }
    return false;
}

bool GrImageSave(const char16_t * fileName, ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims,
                 u32 levelCount) {
    TArray<u8> data;
    // Encoding comes first, so a failure here leaves an existing file of that name untouched.
    if (!GrImageEncode(&data, fileName, bits, palette, format, dims, levelCount)) return false;
    HFile file = FileOpen(fileName, FILE_OPEN_WRITE);
    if (!file) return false;
    // The flush counts as part of the write: if either fails, the file is closed and then deleted.
    bool isWritten = FileWrite(file, data.Data(), data.Count()) && FileFlush(file);
    HandleClose(file);
    if (!isWritten) FileDeletePath(fileName);
    return isWritten;
}

// --- Images ------------------------------------------------------------------------------------------

void GrImageReportSlowBlt(const char * operation, u32 passCount, GrFormat destFormat, GrFormat sourceFormat,
                          u32 bltFlags) {
    if (passCount < 2) return;
    LogMsgAt(LOG_INFO, __FILE__, __LINE__, "%s: slow conversion from %S to %S, flags %x", operation,
             ImgFmtGetName(sourceFormat), ImgFmtGetName(destFormat), bltFlags);
}

void GrImageBlt(ImgBits dest, const u32 * destPalette, GrFormat destFormat, ImgBits source,
                const u32 * sourcePalette, GrFormat sourceFormat, Coord2u dims, u32 levelCount,
                u32 bltFlags) {
    u32 passCount = ImgBlt({.bits = dest, .palette = destPalette, .format = destFormat},
                           {.bits = source, .palette = sourcePalette, .format = sourceFormat}, dims,
                           ImgClampLevelCount(dims, levelCount), bltFlags);
    GrImageReportSlowBlt("GrImageBlt()", passCount, destFormat, sourceFormat, bltFlags);
}

void GrImageBltRect(ImgBits dest, const u32 * destPalette, GrFormat destFormat, Coord2u destPos,
                    Coord2u destDims, ImgBits source, const u32 * sourcePalette, GrFormat sourceFormat,
                    const GrRectu & sourceRect, Coord2u sourceDims, u32 levelCount, u32 bltFlags) {
    // The mask needs block sides that are powers of two. A side of 4 gives mask 3, so an edge at 8
    // passes, while one at 6 leaves 2 and is refused. A side of 1 gives mask 0 and accepts every
    // edge.
    Coord2u blockMask = ImgFmtGetBlockSize(destFormat);
    blockMask = {blockMask.x - 1, blockMask.y - 1};
    if (!VERIFY(!((destPos.x | destDims.x) & blockMask.x)) ||
        !VERIFY(!((destPos.y | destDims.y) & blockMask.y)) ||
        !VERIFY(!((sourceRect.x0 | sourceRect.x1 | sourceDims.x) & blockMask.x)) ||
        !VERIFY(!((sourceRect.y0 | sourceRect.y1 | sourceDims.y) & blockMask.y)))
        return;
    // Only levels that both images have can be copied: if 0 is requested, 256 x 256 and 64 x 64
    // have 9 and 7 levels, so 7 are copied.
    levelCount =
        std::min(ImgClampLevelCount(destDims, levelCount), ImgClampLevelCount(sourceDims, levelCount));
    u32 passCount = ImgBltRect({.bits = dest, .palette = destPalette, .format = destFormat}, destPos,
                               destDims, {.bits = source, .palette = sourcePalette, .format = sourceFormat},
                               sourceRect, sourceDims, levelCount, bltFlags);
    GrImageReportSlowBlt("GrImageBltRect()", passCount, destFormat, sourceFormat, bltFlags);
}

void GrImageBuildMips(ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims, u32 levelsProvided,
                      u32 levelCount, f32 sharpness) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(levelsProvided)) return;
    levelCount = ImgClampLevelCount(dims, levelCount);
    if (levelsProvided >= levelCount) return;

    bool isArgb = format == GR_FORMAT_ARGB8888;
    ImgBits argbLevels = isArgb ? bits : ImgAlloc(GR_FORMAT_ARGB8888, dims, levelCount);
    if (!argbLevels) return;
    u32 sourceLevel = levelsProvided - 1;  // the smaller levels are scaled from it
    // Both level tables are advanced to the last provided level, so ImgBlt sees it as level 0 of a
    // smaller image. With 3 levels of 256 x 256 provided, that is level 2 with 64 x 64 pixels.
    if (!isArgb)
        ImgBlt({.bits = argbLevels + sourceLevel, .format = GR_FORMAT_ARGB8888},
               {.bits = bits + sourceLevel, .palette = palette, .format = format},
               ImgCalcLevelDims(dims, sourceLevel));
    // Each level is made from the one before it, so the loop must run from large to small.
    for (u32 level = levelsProvided; level < levelCount; level++)
        ImgScale(reinterpret_cast<u32 *>(argbLevels[level]), ImgCalcLevelDims(dims, level),
                 reinterpret_cast<u32 *>(argbLevels[level - 1]), ImgCalcLevelDims(dims, level - 1),
                 sharpness);
    if (isArgb) return;
    // Converts back only the new levels; the provided ones keep their exact pixels.
    ImgBlt({.bits = bits + levelsProvided, .palette = palette, .format = format},
           {.bits = argbLevels + levelsProvided, .format = GR_FORMAT_ARGB8888},
           ImgCalcLevelDims(dims, levelsProvided), levelCount - levelsProvided);
    MemFree(argbLevels);
}

void GrImageScale(u8 * dest, const u32 * destPalette, GrFormat destFormat, Coord2u destDims,
                  const u8 * source, const u32 * sourcePalette, GrFormat sourceFormat, Coord2u sourceDims,
                  f32 sharpness) {
    if (!VERIFY(destFormat < GR_FORMATS) || !VERIFY(destDims.x && destDims.y) ||
        !VERIFY(sourceFormat < GR_FORMATS) || !VERIFY(sourceDims.x && sourceDims.y))
        return;
    constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;
    // Null means either that no temporary is needed or that the allocation failed; the condition
    // below tells the two apart by the format.
    ImgBits argbSource = sourceFormat == ARGB ? nullptr : ImgAlloc(ARGB, sourceDims, 1);
    ImgBits argbDest = destFormat == ARGB ? nullptr : ImgAlloc(ARGB, destDims, 1);
    if ((argbSource || sourceFormat == ARGB) && (argbDest || destFormat == ARGB)) {
        // A single level comes without a level table, so the address of the pointer itself serves
        // as a table with one entry.
        if (argbSource)
            ImgBlt({.bits = argbSource, .format = ARGB},
                   {.bits = &source, .palette = sourcePalette, .format = sourceFormat}, sourceDims);
        ImgScale(reinterpret_cast<u32 *>(argbDest ? argbDest[0] : dest), destDims,
                 reinterpret_cast<const u32 *>(argbSource ? argbSource[0] : source), sourceDims, sharpness);
        if (argbDest)
            ImgBlt({.bits = &dest, .palette = destPalette, .format = destFormat},
                   {.bits = argbDest, .format = ARGB}, destDims);
    }
    MemFree(argbSource);
    MemFree(argbDest);
}
