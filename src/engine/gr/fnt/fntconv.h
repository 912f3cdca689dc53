// fntconv.h - converts drawn grey levels to coloured pixels, with effects.
//
// A line of text is first drawn completely as a grey image, then converted band by band into pages of pixels. An
// effect selects the entry of the colour ramp (fntcolor.h) for each pixel, from its own grey level and those of its
// neighbours. As the complete line is available, there are no visible seams between bands.
//
// Effects are the GR_FONT_... flags of grfont.h, one at a time. Combinations of effects, and effects that do not
// support the pixel size, fall back to plain text.
#pragma once
#include "base/rtl/array.h"

// A grey image with an empty border, so that effects can read neighbours without bounds checks.
class FontGreyImage {
public:
    static constexpr i32 BORDER = 2;
    // Code that draws may read and rewrite this many bytes after a row, but must not change them.
    static constexpr u32 SLACK = 32;

    FontGreyImage(i32 width, i32 height);  // all pixels start as 0

    u8 * At(i32 x, i32 y) { return m_data.Data() + (y + BORDER) * m_pitch + x + BORDER; }
    const u8 * At(i32 x, i32 y) const { return m_data.Data() + (y + BORDER) * m_pitch + x + BORDER; }
    i32 Width() const { return m_pitch - 2 * BORDER; }
    i32 Height() const { return m_height; }
    i32 Pitch() const { return m_pitch; }

private:
    TArray<u8> m_data;
    i32 m_pitch;
    i32 m_height;
};

// Coloured pixels and their mip levels.
struct FontPage {
    u8 * const * levels;  // rows have no padding
    u32 levelCount;
    u32 width;  // width of the largest level
    u32 bytesPerPixel;
};

// Converts the columns from `sourceColumn` on, in full height, and writes them to `position` in the page. greyLevels:
// one image per level of the page.
void FontConvert(const FontGreyImage * greyLevels, i32 sourceColumn, i32 columnCount, u32 flags,
                 const u32 * ramp, const FontPage & page, Coord2u position);
