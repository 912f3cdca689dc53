// DDS files: a header of 128 bytes, then the levels of an image as in memory. A cube map has six images, each with
// all its levels.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

// Copied to and from files as raw bytes, so the order and width of the fields are the file format.
struct Header {
    u32 magic;
    u32 headerBytes;
    u32 flags;
    u32 height;
    u32 width;
    u32 pitchOrBytes;
    u32 depth;
    u32 levels;
    u32 reserved[11];
    u32 pixelFormatBytes;
    u32 pixelFlags;
    u32 fourCc;
    u32 bitCount;
    u32 redMask, greenMask, blueMask, alphaMask;
    u32 caps, caps2;
    u32 reserved2[3];
};
static_assert(sizeof(Header) == 128);

constexpr u32 MAGIC = ImgFourCc("DDS ");
constexpr u32 HEADER_BYTES = 124;  // header size without the magic number
constexpr u32 OLD_HEADER_BYTES = 120;
constexpr u32 PIXEL_FORMAT_BYTES = 32;

constexpr u32 REQUIRED_FLAGS = 0x1006;  // height, width, pixel format
constexpr u32 FLAG_CAPS = 1, FLAG_PITCH = 8, FLAG_LEVELS = 0x20000, FLAG_BYTES = 0x80000;
constexpr u32 PIXEL_ALPHA = 1, PIXEL_ALPHA_ONLY = 2, PIXEL_FOUR_CC = 4, PIXEL_RGB = 0x40,
              PIXEL_LUMINANCE = 0x20000, PIXEL_BUMP = 0x80000;
constexpr u32 CAPS_TEXTURE = 0x1000, CAPS_LEVELS = 0x400008;
constexpr u32 CAPS2_CUBE = 0x200, CAPS2_ALL_FACES = 0xFC00;

// A 32-bit size can be halved into at most 32 levels. The limit also keeps a huge count in a
// damaged header from driving the search loop in ProbeHeader.
constexpr u32 MAX_LEVELS = 32;

// GR_FORMATS means that the layout is not supported; ProbeHeader then rejects the file. A
// four-character code takes precedence over the masks.
GrFormat GetFormat(const Header & header) {
    u32 flags = header.pixelFlags;
    if (flags & PIXEL_FOUR_CC) return ImgFourCcToFormat(header.fourCc);
    if (flags & PIXEL_BUMP) {
        bool isSupported = header.bitCount == 16 && header.redMask == 0xFF && header.greenMask == 0xFF00;
        return isSupported ? GR_FORMAT_VU88 : GR_FORMATS;
    }
    ImgMasks masks = {header.blueMask, header.greenMask, header.redMask, header.alphaMask};
    // Masks that do not apply to the kind of pixel are cleared, so that leftover values in a
    // header cannot lead to a different format. Luminance is described by the red mask alone.
    if (flags & PIXEL_LUMINANCE) masks.blue = masks.green = 0;
    if (flags & PIXEL_ALPHA_ONLY) masks.blue = masks.green = masks.red = 0;
    if (!(flags & (PIXEL_ALPHA | PIXEL_ALPHA_ONLY))) masks.alpha = 0;
    GrFormat format = ImgFmtFromMasks(masks, flags & PIXEL_LUMINANCE);
    // RGB 888 and XRGB 8888 have the same masks.
    return format == GR_FORMAT_XRGB8888 && header.bitCount == 24 ? GR_FORMAT_RGB888 : format;
}

// The count that the header claims, which can exceed what the file holds. ImgDdsDecodeCube needs
// it for the distance between faces. Without FLAG_LEVELS there is one level.
u32 GetDeclaredLevels(const Header & header) {
    return header.flags & FLAG_LEVELS ? std::min(header.levels, MAX_LEVELS) : 1;
}

enum RequiredImage : bool {
    ANY_IMAGE,
    CUBE_ONLY,
};

// A truncated file only has the levels that it completely contains.
bool ProbeHeader(const ImgFileData & file, RequiredImage requiredImage, ImgFileInfo * info) {
    Header header = file.Get<Header>(0);
    if (header.magic != MAGIC || header.pixelFormatBytes != PIXEL_FORMAT_BYTES) return false;
    if (header.headerBytes != OLD_HEADER_BYTES && header.headerBytes < HEADER_BYTES) return false;
    if ((header.flags & REQUIRED_FLAGS) != REQUIRED_FLAGS || ((header.flags & FLAG_LEVELS) && !header.levels))
        return false;
    if (((header.pixelFlags & PIXEL_FOUR_CC) != 0) != (header.fourCc != 0)) return false;
    bool isCube = header.caps2 & CAPS2_CUBE;
    // A cube map with missing faces is refused even if any image would do.
    if ((isCube && (header.caps2 & CAPS2_ALL_FACES) != CAPS2_ALL_FACES) ||
        (requiredImage == CUBE_ONLY && !isCube))
        return false;

    *info = {.format = GetFormat(header), .dims = {header.width, header.height}, .levels = 0};
    if (info->format == GR_FORMATS || !info->dims.x || !info->dims.y) return false;
    // headerBytes does not count the magic number. The sum has 64 bits so that a value near 2^32
    // cannot wrap to a small offset.
    u64 pixelOffset = u64{header.headerBytes} + sizeof header.magic;
    u64 availableBytes = file.Size() > pixelOffset ? file.Size() - pixelOffset : 0;
    u32 declaredLevels = GetDeclaredLevels(header);
    // The last face is the first to suffer from truncation, so five complete faces are set aside
    // and only the sixth is tested for its levels.
    u64 previousFaceBytes =
        requiredImage == CUBE_ONLY
            ? (IMG_CUBE_FACES - 1) * ImgCalcChainSize(info->format, info->dims, declaredLevels)
            : 0;
    // Drops the smallest levels until the rest fits. A 4x4 image with 32-bit pixels needs 64 + 16
    // + 4 = 84 bytes for three levels; with 80 bytes available it keeps two. If no level fits, 0
    // is left and the probe fails.
    for (info->levels = declaredLevels; info->levels; info->levels--)
        if (previousFaceBytes + ImgCalcChainSize(info->format, info->dims, info->levels) <= availableBytes)
            break;
    info->levels = std::min(info->levels, ImgCalcLevelCount(info->dims));
    return info->levels != 0;
}

void DecodeFace(const ImgFileData & file, u64 offset, const ImgFileInfo & info, ImgBits image) {
    // Levels follow each other without gaps. The info must come from a probe of the same file,
    // which has compared the level sizes with the file size.
    for (u32 level = 0; level < info.levels; level++) {
        u64 bytes = ImgCalcFormatLevelSize(info.format, info.dims, level);
        file.Copy(image[level], offset, bytes);
        offset += bytes;
    }
}

u32 GetPixelFlags(GrFormat format) {
    u32 formatFlags = ImgFmtClassify(format);
    if (formatFlags & IMG_FMT_COMPRESSED) return PIXEL_FOUR_CC;
    if (formatFlags & IMG_FMT_VU) return PIXEL_BUMP;
    if ((formatFlags & IMG_FMT_ALPHA) && !(formatFlags & (IMG_FMT_COLOR | IMG_FMT_LUMINANCE)))
        return PIXEL_ALPHA_ONLY;
    return (formatFlags & IMG_FMT_COLOR ? PIXEL_RGB : 0) | (formatFlags & IMG_FMT_ALPHA ? PIXEL_ALPHA : 0) |
           (formatFlags & IMG_FMT_LUMINANCE ? PIXEL_LUMINANCE : 0);
}

}  // namespace

bool ImgDdsProbe(const ImgFileData & file, ImgFileInfo * info) { return ProbeHeader(file, ANY_IMAGE, info); }
bool ImgDdsProbeCube(const ImgFileData & file, ImgFileInfo * info) {
    return ProbeHeader(file, CUBE_ONLY, info);
}

void ImgDdsDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    if (!VERIFY(!palette)) return;
    DecodeFace(file, u64{file.Get<Header>(0).headerBytes} + sizeof(u32), info, image);
}

void ImgDdsDecodeCube(const ImgFileData & file, const ImgFileInfo & info, ImgCubeBits cube) {
    Header header = file.Get<Header>(0);
    u64 offset = u64{header.headerBytes} + sizeof header.magic;
    // Faces are spaced by the declared levels. Using info.levels instead would misplace the faces
    // after the first whenever the probe has reduced the count.
    u64 faceBytes = ImgCalcChainSize(info.format, info.dims, GetDeclaredLevels(header));
    for (u32 face = 0; face < IMG_CUBE_FACES; face++)
        DecodeFace(file, offset + face * faceBytes, info, cube[face]);
}

bool ImgDdsWrite(const ImgFileImage & image, TArray<u8> * file) {
    u32 formatFlags = ImgFmtClassify(image.format);
    u64 bytes = sizeof(Header) + ImgCalcChainSize(image.format, image.dims, image.levels);
    // Checked in 64 bits before the array is resized, because the size is narrowed to 32 bits
    // below. On failure the array is unchanged.
    if ((formatFlags & IMG_FMT_PALETTED) || bytes >= MAX_ALLOC) return false;

    bool isCompressed = formatFlags & IMG_FMT_COMPRESSED;
    bool hasMips = image.levels > 1;
    u32 bitCount = ImgFmtGetBitCount(image.format);
    ImgMasks masks = ImgFmtGetMasks(image.format);
    Header header = {};
    header.magic = MAGIC;
    header.headerBytes = HEADER_BYTES;
    header.flags =
        REQUIRED_FLAGS | FLAG_CAPS | (isCompressed ? FLAG_BYTES : FLAG_PITCH) | (hasMips ? FLAG_LEVELS : 0);
    header.height = image.dims.y;
    header.width = image.dims.x;
    // Size of the largest level for compressed formats, otherwise bytes per row: 100 pixels of 24
    // bits give 300.
    header.pitchOrBytes = static_cast<u32>(isCompressed ? ImgCalcFormatLevelSize(image.format, image.dims)
                                                        : u64{image.dims.x} * bitCount / 8);
    // A single level is written as 0 without FLAG_LEVELS, which GetDeclaredLevels reads back as 1.
    // ProbeHeader rejects the flag together with a count of 0.
    header.levels = hasMips ? image.levels : 0;
    header.pixelFormatBytes = PIXEL_FORMAT_BYTES;
    header.pixelFlags = GetPixelFlags(image.format);
    header.fourCc = ImgFormatToFourCc(image.format);
    header.bitCount = bitCount;
    header.redMask = masks.red;
    header.greenMask = masks.green;
    header.blueMask = masks.blue;
    header.alphaMask = masks.alpha;
    header.caps = CAPS_TEXTURE | (hasMips ? CAPS_LEVELS : 0);

    file->SetCount(static_cast<u32>(bytes));
    MemStore(file->Data(), header);
    u8 * out = file->Data() + sizeof header;
    for (u32 level = 0; level < image.levels; level++) {
        u64 size = ImgCalcFormatLevelSize(image.format, image.dims, level);
        MemCopy(out, image.bits[level], size);
        out += size;
    }
    return true;
}
