/*
 * Answers questions about pixel formats from one table indexed by GrFormat, and converts single
 * pixels. Channel masks are not stored but derived from the field widths, apart from a few formats
 * handled separately. A conversion splits the source pixel into fields, widens them to 8 bits,
 * adjusts them between colour and luminance, and narrows them to the fields of the destination.
 */
#include "engine/gr/img/imgfmt.h"
#include "engine/gr/img/imgprec.h"

namespace {

// A PACKED flag promises that widths describes the pixel, which ImgFmtConvertPixel relies on. R
// 32F, P 8, VU 88 and the DXT formats lack it and cannot be converted here.
constexpr u32 COLOR = IMG_FMT_PACKED_COLOR | IMG_FMT_COLOR;
constexpr u32 LUMINANCE = IMG_FMT_PACKED_LUMINANCE | IMG_FMT_LUMINANCE;
constexpr u32 ALPHA_1BIT = IMG_FMT_ALPHA | IMG_FMT_ALPHA_1BIT;
constexpr u32 ALPHA = IMG_FMT_ALPHA | IMG_FMT_ALPHA_MULTIBIT;
constexpr u32 DXT = IMG_FMT_COMPRESSED;

struct Format {
    const char16_t * name;
    u8 bitCount;
    u8 alphaBits;  // number of alpha bits as reported to callers: 8 for XRGB 8888, which has no alpha field
    u8 widths[4];  // bits of blue, green, red and alpha, from bit 0 upward
    u16 flags;
};

// The enum value is the index, so the entries must stay in the order of GrFormat.
constexpr Format FORMATS[GR_FORMATS] = {
    {u"ARGB 8888", 32, 8, {8, 8, 8, 8}, COLOR | ALPHA},
    {u"XRGB 8888", 32, 8, {8, 8, 8, 0}, COLOR},
    {u"ARGB 4444", 16, 4, {4, 4, 4, 4}, COLOR | ALPHA},
    {u"ARGB 1555", 16, 1, {5, 5, 5, 1}, COLOR | ALPHA_1BIT},
    {u"RGB 888", 24, 0, {8, 8, 8, 0}, COLOR},
    {u"RGB 565", 16, 0, {5, 6, 5, 0}, COLOR},
    {u"RGB 555", 16, 0, {5, 5, 5, 0}, COLOR},
    {u"R 32F", 32, 0, {0, 0, 32, 0}, IMG_FMT_LUMINANCE},
    {u"AL 88", 16, 8, {0, 0, 8, 8}, LUMINANCE | ALPHA},
    {u"AL 44", 8, 4, {0, 0, 4, 4}, LUMINANCE | ALPHA},
    {u"AL 8", 8, 8, {0, 0, 8, 0}, LUMINANCE | ALPHA},
    {u"L 8", 8, 0, {0, 0, 8, 0}, LUMINANCE},
    {u"A 8", 8, 8, {0, 0, 0, 8}, IMG_FMT_PACKED_COLOR | ALPHA},
    {u"P 8", 8, 1, {}, IMG_FMT_PALETTED | IMG_FMT_COLOR | ALPHA_1BIT},
    {u"VU 88", 16, 0, {}, IMG_FMT_VU},
    {u"DXT1", 4, 1, {}, DXT | IMG_FMT_COLOR | ALPHA_1BIT},
    {u"DXT2", 8, 4, {}, DXT | IMG_FMT_COLOR | ALPHA},
    {u"DXT3", 8, 4, {}, DXT | IMG_FMT_COLOR | ALPHA},
    {u"DXT4", 8, 4, {}, DXT | IMG_FMT_COLOR | ALPHA},
    {u"DXT5", 8, 4, {}, DXT | IMG_FMT_COLOR | ALPHA},
    {u"DXTA", 4, 4, {}, DXT | ALPHA},
    {u"DXTL", 8, 0, {}, DXT | IMG_FMT_COLOR},
    {u"DXTN", 8, 0, {}, DXT | IMG_FMT_BLOCK_PAIR},
};

constexpr ImgMasks MasksFromWidths(GrFormat format) {
    if (format == GR_FORMAT_R32F) return {};  // a float, no bit fields
    u32 masks[4] = {};
    u32 shift = 0;
    // Fields are stacked from bit 0 upward. For RGB 565, the widths 5, 6 and 5 give 0x1F, 0x7E0
    // and 0xF800; a width of 0 gives an empty mask and does not move the next field.
    for (u32 i = 0; i < 4; i++) {
        u32 width = FORMATS[format].widths[i];
        masks[i] = static_cast<u32>((u64{1} << width) - 1) << shift;
        shift += width;
    }
    return {masks[0], masks[1], masks[2], masks[3]};
}

constexpr ImgMasks GetMasks(GrFormat format) {
    // The widths cannot express these two: AL 8 uses the same byte for two channels, and VU 88 has
    // no widths in the table.
    switch (format) {
    case GR_FORMAT_AL8: return {.blue = 0, .green = 0, .red = 0xFF, .alpha = 0xFF};
    case GR_FORMAT_VU88: return {.blue = 0, .green = 0xFF00, .red = 0xFF, .alpha = 0};
    default: return MasksFromWidths(format);
    }
}

// The field must already be cut to its width, because it indexes one of several tables that share
// an array. Full intensity for missing channels makes pixels without alpha opaque.
u32 ExpandTo8Bits(u32 field, u32 width) {
    switch (width) {
    case 0: return 0xFF;  // a missing channel has full intensity
    case 1: return field ? 0xFF : 0;
    case 4: return g_imgPrecTable[IMG_PREC_4_TO_8 + field];
    case 5: return g_imgPrecTable[IMG_PREC_5_TO_8 + field];
    case 6: return g_imgPrecTable[IMG_PREC_6_TO_8 + field];
    default: return field;
    }
}

u32 ReduceFrom8Bits(u32 value, u32 width) {
    switch (width) {
    case 0: return 0;
    // The bit is set from 128 upward.
    case 1: return value >> 7;
    case 4: return g_imgPrecTable[IMG_PREC_8_TO_4 + value];
    case 5: return g_imgPrecTable[IMG_PREC_8_TO_5 + value];
    case 6: return g_imgPrecTable[IMG_PREC_8_TO_6 + value];
    default: return value;
    }
}

constexpr u32 PACKED_FLAGS = IMG_FMT_PACKED_COLOR | IMG_FMT_PACKED_LUMINANCE;

}  // namespace

u32 ImgFmtClassify(GrFormat format) { return VERIFY(format < GR_FORMATS) ? FORMATS[format].flags : 0; }

u32 ImgFmtGetBitCount(GrFormat format) { return VERIFY(format < GR_FORMATS) ? FORMATS[format].bitCount : 0; }

u32 ImgFmtGetAlphaBits(GrFormat format) {
    return VERIFY(format < GR_FORMATS) ? FORMATS[format].alphaBits : 0;
}

const char16_t * ImgFmtGetName(GrFormat format) {
    return VERIFY(format < GR_FORMATS) ? FORMATS[format].name : u"";
}

Coord2u ImgFmtGetBlockSize(GrFormat format) {
    // An invalid format has no flags, so it gets {1, 1}.
    if (!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED)) return {1, 1};
    return {DXT_BLOCK_CX, DXT_BLOCK_CY};
}

ImgMasks ImgFmtGetMasks(GrFormat format) {
    return VERIFY(format < GR_FORMATS) ? GetMasks(format) : ImgMasks{};
}

GrFormat ImgFmtFromMasks(const ImgMasks & masks, bool isLuminance) {
    u32 requiredFlag = isLuminance ? IMG_FMT_PACKED_LUMINANCE : IMG_FMT_PACKED_COLOR;
    // Masks alone do not tell colour from luminance, so the caller chooses the group to search. VU
    // 88 has masks but is in neither group, and is not found.
    for (u32 i = 0; i < GR_FORMATS; i++) {
        const auto format = static_cast<GrFormat>(i);
        if ((FORMATS[i].flags & requiredFlag) && GetMasks(format) == masks) return format;
    }
    return GR_FORMATS;
}

u32 ImgFmtConvertPixel(GrFormat destFormat, GrFormat sourceFormat, u32 value) {
    u32 destFlags = ImgFmtClassify(destFormat);
    u32 sourceFlags = ImgFmtClassify(sourceFormat);
    if (!VERIFY(destFlags & PACKED_FLAGS) || !VERIFY(sourceFlags & PACKED_FLAGS)) return 0;

    u32 channels[4];  // blue, green, red, alpha
    for (u32 i = 0, shift = 0; i < 4; i++) {
        u32 width = FORMATS[sourceFormat].widths[i];
        channels[i] = ExpandTo8Bits(value >> (shift & 31) & ((1u << width) - 1), width);
        shift += width;
    }
    // The widths of AL 8 only yield luminance, and its missing alpha was expanded to 255. Alpha
    // has to be taken from the shared byte.
    if (sourceFormat == GR_FORMAT_AL8) channels[3] = channels[2];

    // From luminance to colour, the value in red replaces the 255 of the missing blue and green.
    // In the other direction the mean goes to red: blue 30, green 60 and red 90 give 60. Within
    // one group nothing changes.
    if ((sourceFlags & ~destFlags) & IMG_FMT_PACKED_LUMINANCE)
        channels[0] = channels[1] = channels[2];
    else if ((destFlags & ~sourceFlags) & IMG_FMT_PACKED_LUMINANCE)
        channels[0] = channels[1] = channels[2] = (channels[0] + channels[1] + channels[2]) / 3;

    u32 result = 0;
    for (u32 i = 0, shift = 0; i < 4; i++) {
        u32 width = FORMATS[destFormat].widths[i];
        // Channels that the destination lacks are dropped, so the top byte of XRGB 8888 becomes 0.
        if (width) result |= ReduceFrom8Bits(channels[i], width) << shift;
        shift += width;
    }
    return result;
}
