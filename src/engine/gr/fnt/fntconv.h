// fntconv.h - drawn greys become coloured pixels, with their effects.
//
// A line of text is first drawn in greys, all of it, then converted piece by piece into pages of pixels. An effect
// says for each pixel which entry of the colour ramp (fntcolor.h) it takes, from the pixel's own grey and from
// those around it; since the whole line is there, nobody sees where pieces meet.
//
// Effects are the GR_FONT_... flags of grfont.h, one at a time: for several at once, and for pixels of another
// size than an effect knows, the text is converted plainly.
#pragma once
#include "base/rtl/array.h"

class FontGreyImage {  // a picture in a frame of nothing: effects look around without care
public:
    static constexpr i32 BORDER = 2;
    // Writers may touch so many bytes behind a row, and leave them as they are.
    static constexpr u32 SLACK = 32;

    FontGreyImage(i32 width, i32 height);  // all 0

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

struct FontPage {         // coloured pixels, and the same again at half the size, a quarter ...
    u8 * const * levels;  // without gaps between the rows
    u32 levelCount;
    u32 width;  // of the largest
    u32 bytesPerPixel;
};

// Converts `columns` of the picture, from the column `left` on and from top to bottom, to this place of the page.
// For each level of the page there is a picture of its size.
void FontConvert(const FontGreyImage * greys, i32 left, i32 columns, u32 flags, const u32 * ramp,
                 const FontPage & page, Coord2u at);
