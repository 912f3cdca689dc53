// imgfmt.h - the pixel formats: what each one is made of.
//
// A format is a number below GR_FORMATS; texture files, archives and logs hold these numbers. Every
// pixel of a packed format is one little-endian number, its fields from bit 0 upward in the order
// blue, green, red, alpha; luminance stands in the place of red. The DXT formats store blocks of
// 4 x 4 pixels; their insides are told in imgdxt.h.
//
// All functions may run on any thread. A number that is no format fails a VERIFY.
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
    GR_FORMAT_AL8,  // one byte is luminance and alpha at once
    GR_FORMAT_L8,
    GR_FORMAT_A8,
    GR_FORMAT_P8,    // index into a palette of 256 ARGB 8888 entries
    GR_FORMAT_VU88,  // slopes of a bump map
    GR_FORMAT_DXT1,  // colour, or one transparent index
    GR_FORMAT_DXT2,  // explicit alpha, colour premultiplied
    GR_FORMAT_DXT3,  // explicit alpha
    GR_FORMAT_DXT4,  // interpolated alpha, colour premultiplied
    GR_FORMAT_DXT5,  // interpolated alpha
    GR_FORMAT_DXTA,  // interpolated alpha alone
    GR_FORMAT_DXTL,  // opaque; the alpha half holds the brightness of each pixel
    GR_FORMAT_DXTN,  // normal map; red in the alpha half
    GR_FORMATS       // also stands for "no format"
};

constexpr u32 IMG_FMT_COMPRESSED = 0x001;  // blocks of 4 x 4 pixels
constexpr u32 IMG_FMT_PACKED_COLOR = 0x002;
constexpr u32 IMG_FMT_PACKED_LUMINANCE = 0x004;
constexpr u32 IMG_FMT_PALETTED = 0x008;
constexpr u32 IMG_FMT_COLOR = 0x010;
constexpr u32 IMG_FMT_ALPHA = 0x020;
constexpr u32 IMG_FMT_ALPHA_1BIT = 0x040;
constexpr u32 IMG_FMT_ALPHA_MULTIBIT = 0x080;
constexpr u32 IMG_FMT_LUMINANCE = 0x100;
constexpr u32 IMG_FMT_BLOCK_PAIR = 0x200;  // two halves a block, though neither colour nor alpha
constexpr u32 IMG_FMT_VU = 0x400;

constexpr u32 DXT_BLOCK_CX = 4;
constexpr u32 DXT_BLOCK_CY = 4;

struct ImgMasks {  // the bits of each channel in a pixel; all zero for formats without packed fields
    u32 blue;
    u32 green;
    u32 red;
    u32 alpha;
    bool operator==(const ImgMasks &) const = default;
};

u32 ImgFmtClassify(GrFormat format);  // IMG_FMT_*
u32 ImgFmtGetBitCount(GrFormat format);
u32 ImgFmtGetAlphaBits(GrFormat format);
const char16_t * ImgFmtGetName(GrFormat format);  // for people: u"ARGB 8888"
Coord2u ImgFmtGetBlockSize(GrFormat format);      // {4, 4} for the DXT formats, else {1, 1}
ImgMasks ImgFmtGetMasks(GrFormat format);

inline bool ImgFmtIsPaletted(GrFormat format) { return ImgFmtClassify(format) & IMG_FMT_PALETTED; }

// The lowest packed format with these masks, GR_FORMATS if none has them.
GrFormat ImgFmtFromMasks(const ImgMasks & masks, bool luminance);

// One pixel of a packed format in another one. Luminance is the plain mean of the three colours.
u32 ImgFmtConvertPixel(GrFormat destFormat, GrFormat sourceFormat, u32 value);
