// PCX images with 8 bits per plane. DCX files contain several PCX images (pages), which are used as mip levels here.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

// Copied to and from the file as raw bytes, so the order and sizes of the fields must not change.
struct Header {
    u8 manufacturer;
    u8 version;
    u8 encoding;
    u8 bitsPerPlane;
    u16 minX, minY, maxX, maxY;
    u16 resolutionX, resolutionY;
    u8 colors[48];
    u8 reserved;
    u8 planes;
    u16 rowBytes;
    u16 paletteInfo;
    u8 filler[58];
};
static_assert(sizeof(Header) == 128);

constexpr u8 MANUFACTURER = 10, VERSION = 5, RUN_LENGTHS = 1;
constexpr u16 COLORS = 1, GREYS = 2;  // paletteInfo
constexpr u8 PALETTE_MARK = 12;
constexpr u32 PALETTE_BYTES = 1 + 3 * IMG_PALETTE_ENTRIES;
constexpr u8 RUN_FLAG = 0xC0;
constexpr u32 MAX_RUN = 63;

// Returns GR_FORMATS for unsupported files, which ImgPcxProbe rejects. The size is checked before
// the palette mark is read, because the subtraction would wrap around in a short file.
GrFormat GetFormat(const ImgFileData & file, const Header & header) {
    if (header.planes == 3) return GR_FORMAT_RGB888;
    if (header.planes != 1) return GR_FORMATS;
    if (header.paletteInfo == GREYS) return GR_FORMAT_L8;
    bool hasPalette = file.Size() >= sizeof header + PALETTE_BYTES &&
                      file.Get<u8>(file.Size() - PALETTE_BYTES) == PALETTE_MARK;
    return hasPalette ? GR_FORMAT_P8 : GR_FORMATS;
}

// Expands one row of one plane and advances the offset, which the next plane continues from. The
// bytes C5 07 give five pixels of value 7. A run is cut at the end of the row and its rest is
// dropped; a run of length 0 takes two bytes and writes nothing. If the data ends early, the
// remaining pixels are not written.
void DecodePlaneRow(const ImgFileData & pixels, u64 * offset, u8 * dest, u32 width, u32 pixelStride) {
    u32 x = 0;
    while (x < width && *offset < pixels.Size()) {
        u8 value = pixels.Get<u8>((*offset)++);
        u32 runLength = 1;
        if (value >= RUN_FLAG) {
            runLength = value - RUN_FLAG;
            value = pixels.Get<u8>((*offset)++);
        }
        for (runLength = std::min(runLength, width - x); runLength; runLength--)
            dest[x++ * pixelStride] = value;
    }
}

// The length of a run has 6 bits, so 100 equal pixels become runs of 63 and 37. A single value
// from C0 upwards would look like a run, so it is written as a run of one: C8 becomes C1 C8. Runs
// end with the row, as DecodePlaneRow expects.
void EncodePlaneRow(const u8 * source, u32 width, u32 pixelStride, TArray<u8> * file) {
    for (u32 x = 0; x < width;) {
        u8 value = source[x * pixelStride];
        u32 runLength = 1;
        while (runLength < MAX_RUN && x + runLength < width && source[(x + runLength) * pixelStride] == value)
            runLength++;
        if (runLength > 1 || value >= RUN_FLAG) file->Add(static_cast<u8>(RUN_FLAG | runLength));
        file->Add(value);
        x += runLength;
    }
}

void WritePalette(const ImgFileImage & image, TArray<u8> * file) {
    file->Add(PALETTE_MARK);
    for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
        // For grey images, this writes a ramp in which entry i has red, green and blue of i.
        u32 color = image.format == GR_FORMAT_P8 ? image.palette[i] : i * 0x010101;
        u8 rgb[3] = {static_cast<u8>(color >> 16), static_cast<u8>(color >> 8), static_cast<u8>(color)};
        file->AddArray(rgb, sizeof rgb);
    }
}

}  // namespace

bool ImgPcxProbe(const ImgFileData & file, ImgFileInfo * info) {
    Header header = file.Get<Header>(0);  // all zeros if the file is truncated
    if (header.manufacturer != MANUFACTURER || header.version < VERSION || header.encoding != RUN_LENGTHS ||
        header.bitsPerPlane != 8 || header.reserved)
        return false;
    if (header.maxX < header.minX || header.maxY < header.minY) return false;
    Coord2u dims = {header.maxX - header.minX + 1u, header.maxY - header.minY + 1u};
    // The decoder knows no padding, so files whose rows are padded, for example to an even length,
    // are refused.
    if (header.rowBytes != dims.x || (header.paletteInfo != COLORS && header.paletteInfo != GREYS))
        return false;

    *info = {.format = GetFormat(file, header), .dims = dims, .levels = 1};
    // A lower bound: each row of each plane takes at least one byte, as DecodePlaneRow never
    // carries a run over.
    u64 minBytes =
        sizeof header + u64{header.planes} * dims.y + (info->format == GR_FORMAT_P8 ? PALETTE_BYTES : 0);
    return info->format != GR_FORMATS && file.Size() >= minBytes;
}

// Needs the info of a successful ImgPcxProbe, which ensures that the palette fits into the file.
// The palette pointer may be null; the pixels are decoded all the same.
void ImgPcxDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    bool hasPalette = info.format == GR_FORMAT_P8;
    u64 paletteOffset = file.Size() - (hasPalette ? PALETTE_BYTES : 0);
    for (u32 i = 0; palette && hasPalette && i < IMG_PALETTE_ENTRIES; i++)
        palette[i] = 0xFF000000 | u32{file.Get<u8>(paletteOffset + 1 + 3 * i)} << 16 |
                     u32{file.Get<u8>(paletteOffset + 2 + 3 * i)} << 8 |
                     file.Get<u8>(paletteOffset + 3 + 3 * i);

    // Without the palette, so that truncated pixel data cannot run into it.
    ImgFileData pixels = file.SubRange(0, paletteOffset);
    u64 offset = sizeof(Header);
    u32 planeCount = ImgFmtGetBitCount(info.format) / 8;
    for (u32 y = 0; y < info.dims.y; y++)
        // Planes are stored red first, but red is the last byte of a pixel.
        for (u32 plane = planeCount; plane--;)
            DecodePlaneRow(pixels, &offset, image[0] + usize{y} * info.dims.x * planeCount + plane,
                           info.dims.x, planeCount);
}

// Appends to the file, because DCX files have several pages.
bool ImgPcxWrite(const ImgFileImage & image, TArray<u8> * file) {
    bool isSupported =
        image.format == GR_FORMAT_RGB888 || image.format == GR_FORMAT_L8 || image.format == GR_FORMAT_P8;
    if (image.levels != 1 || !isSupported || !image.HasSidesOf16Bits()) return false;
    u32 planes = ImgFmtGetBitCount(image.format) / 8;
    // The worst case is two bytes per pixel, when each one needs its own run. Checking this before
    // the first write means that a failure leaves the file unchanged.
    u64 maxBytes = u64{2} * image.dims.x * image.dims.y * planes + sizeof(Header) + PALETTE_BYTES;
    if (file->Count() + maxBytes >= MAX_ALLOC) return false;

    Header header = {};
    header.manufacturer = MANUFACTURER;
    header.version = VERSION;
    header.encoding = RUN_LENGTHS;
    header.bitsPerPlane = 8;
    // The minimum stays 0, so the maximum is the side minus 1.
    header.maxX = static_cast<u16>(image.dims.x - 1);
    header.maxY = static_cast<u16>(image.dims.y - 1);
    header.resolutionX = header.resolutionY = 72;
    header.planes = static_cast<u8>(planes);
    header.rowBytes = static_cast<u16>(image.dims.x);
    header.paletteInfo = image.format == GR_FORMAT_L8 ? GREYS : COLORS;

    // Kept as an index, because the array may move while it grows.
    u32 start = file->Count();
    file->AddArray(reinterpret_cast<const u8 *>(&header), sizeof header);
    for (u32 y = 0; y < image.dims.y; y++)
        for (u32 plane = planes; plane--;)
            EncodePlaneRow(image.bits[0] + usize{y} * image.dims.x * planes + plane, image.dims.x, planes,
                           file);
    if (planes == 1) {
        WritePalette(image, file);
        // Readers that only support 16 colours get the last ones of the palette.
        u8 * lastColors = file->end() - sizeof header.colors;
        MemCopy(file->Data() + start + offsetof(Header, colors), lastColors, sizeof header.colors);
    }
    return true;
}

// --- Pages -------------------------------------------------------------------------------------------

namespace {

constexpr u32 DCX_MAGIC = 0x3ADE68B1;
constexpr u32 MAX_PAGES = 1024;

u32 CountPages(const ImgFileData & file) {
    // A table of page offsets follows the magic number; a 0 ends it.
    u32 pageCount = 0;
    while (pageCount < MAX_PAGES && file.Get<u32>(4 + u64{pageCount} * 4)) pageCount++;
    return pageCount;
}

// Returns an empty range if the page's offset is invalid.
ImgFileData GetPage(const ImgFileData & file, u32 page, u32 pageCount) {
    // A page extends to the start of the next one, so offsets must ascend. The end has to be
    // exact, as the palette is located from there. With offsets 16 and 1000 in a file of 1500
    // bytes, the pages have 984 and 500 bytes.
    u64 start = file.Get<u32>(4 + u64{page} * 4);
    u64 end = page + 1 < pageCount ? file.Get<u32>(8 + u64{page} * 4) : file.Size();
    if (start < 4 + u64{pageCount} * 4 || end <= start || end > file.Size()) return {nullptr, 0};
    return file.SubRange(start, end - start);
}

}  // namespace

bool ImgDcxProbe(const ImgFileData & file, ImgFileInfo * info) {
    if (file.Get<u32>(0) != DCX_MAGIC) return false;
    u32 pageCount = CountPages(file);
    if (!pageCount) return false;
    for (u32 page = 0; page < pageCount; page++) {
        ImgFileInfo level;
        if (!ImgPcxProbe(GetPage(file, page, pageCount), &level)) return false;
        if (page == 0) *info = level;
        if (level.format != info->format || level.dims != ImgCalcLevelDims(info->dims, std::min(page, 31u)))
            return false;
    }
    // Surplus pages are checked above, but not decoded.
    info->levels = std::min(pageCount, ImgCalcLevelCount(info->dims));
    return true;
}

void ImgDcxDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    // Counted again because info.levels may be smaller, and GetPage would then extend the last
    // level to the end of the file.
    u32 pageCount = CountPages(file);
    // All levels share the palette of the first page; those of the other pages are ignored.
    for (u32 level = 0; level < info.levels; level++)
        ImgPcxDecode(GetPage(file, level, pageCount), {info.format, ImgCalcLevelDims(info.dims, level), 1},
                     image + level, level == 0 ? palette : nullptr);
}

// Starts the file anew, unlike ImgPcxWrite, since the offsets count from its beginning. If a page
// fails, the table and the earlier pages remain in the array.
bool ImgDcxWrite(const ImgFileImage & image, TArray<u8> * file) {
    if (!image.levels || image.levels > MAX_PAGES) return false;
    // The magic number and the pages' offsets. A 0 ends the table, unless it is full.
    file->SetCountZero(4 + 4 * image.levels + (image.levels < MAX_PAGES ? 4 : 0));
    MemStore(file->Data(), DCX_MAGIC);
    for (u32 level = 0; level < image.levels; level++) {
        // Must precede the write of the page, while the count still equals the page's start. With
        // one level, the table takes 4 + 4 + 4 bytes and the page starts at 12.
        MemStore(file->Data() + 4 + 4 * level, file->Count());
        if (!ImgPcxWrite(
                {image.bits + level, image.palette, image.format, ImgCalcLevelDims(image.dims, level), 1},
                file))
            return false;
    }
    return true;
}
