// imgfmt.h - pixel formats and their properties.
//
// The values of GrFormat are stored in texture files, archives and logs: never renumber them. A pixel of a packed
// format is a little-endian number with the fields blue, green, red and alpha from bit 0 upward; luminance takes the
// place of red. DXT formats store blocks of 4 x 4 pixels (imgdxt.h).
//
// All functions are thread-safe. Invalid formats fail a VERIFY.
#pragma once
#include "host/types.h"

enum GrFormat : u32 {
    GR_FORMAT_ARGB8888,
    GR_FORMAT_XRGB8888,
    GR_FORMAT_ARGB4444,
    GR_FORMAT_ARGB1555,
    GR_FORMAT_RGB888,
    GR_FORMAT_RGB565,
    GR_FORMAT_RGB555,
    GR_FORMAT_R32F,
    GR_FORMAT_AL88,
    GR_FORMAT_AL44,
    GR_FORMAT_AL8,  // one byte is both luminance and alpha
    GR_FORMAT_L8,
    GR_FORMAT_A8,
    GR_FORMAT_P8,    // index into a palette of 256 ARGB 8888 entries
    GR_FORMAT_VU88,  // slopes of a bump map
    GR_FORMAT_DXT1,  // 1-bit alpha
    GR_FORMAT_DXT2,  // explicit alpha, colour premultiplied
    GR_FORMAT_DXT3,  // explicit alpha
    GR_FORMAT_DXT4,  // interpolated alpha, colour premultiplied
    GR_FORMAT_DXT5,  // interpolated alpha
    GR_FORMAT_DXTA,  // interpolated alpha alone
    GR_FORMAT_DXTL,  // opaque; the alpha half stores the brightness
    GR_FORMAT_DXTN,  // normal map; the alpha half stores red
    GR_FORMATS       // number of formats; as a format: none or unknown
};

constexpr u32 IMG_FMT_COMPRESSED = 0x001;  // stored in blocks of 4 x 4 pixels
constexpr u32 IMG_FMT_PACKED_COLOR = 0x002;
constexpr u32 IMG_FMT_PACKED_LUMINANCE = 0x004;
constexpr u32 IMG_FMT_PALETTED = 0x008;
constexpr u32 IMG_FMT_COLOR = 0x010;
constexpr u32 IMG_FMT_ALPHA = 0x020;
constexpr u32 IMG_FMT_ALPHA_1BIT = 0x040;
constexpr u32 IMG_FMT_ALPHA_MULTIBIT = 0x080;
constexpr u32 IMG_FMT_LUMINANCE = 0x100;
constexpr u32 IMG_FMT_BLOCK_PAIR = 0x200;  // has two block halves, but is neither colour nor alpha
constexpr u32 IMG_FMT_VU = 0x400;

constexpr u32 DXT_BLOCK_CX = 4;
constexpr u32 DXT_BLOCK_CY = 4;

// Bit masks of the channels of a pixel; all zero for formats without packed fields.
struct ImgMasks {
    u32 blue;
    u32 green;
    u32 red;
    u32 alpha;
    bool operator==(const ImgMasks &) const = default;
};

u32 ImgFmtClassify(GrFormat format);  // returns IMG_FMT_* flags
u32 ImgFmtGetBitCount(GrFormat format);
u32 ImgFmtGetAlphaBits(GrFormat format);
const char16_t * ImgFmtGetName(GrFormat format);  // for display: u"ARGB 8888"
Coord2u ImgFmtGetBlockSize(GrFormat format);      // {4, 4} for the DXT formats, else {1, 1}
ImgMasks ImgFmtGetMasks(GrFormat format);

inline bool ImgFmtIsPaletted(GrFormat format) { return ImgFmtClassify(format) & IMG_FMT_PALETTED; }

// The first packed format with these masks, or GR_FORMATS.
GrFormat ImgFmtFromMasks(const ImgMasks & masks, bool isLuminance = false);

// Converts a pixel between two packed formats. Luminance is the unweighted mean of the three colours.
u32 ImgFmtConvertPixel(GrFormat destFormat, GrFormat sourceFormat, u32 value);
