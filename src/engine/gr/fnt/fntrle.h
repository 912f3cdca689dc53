// fntrle.h - the code that glyphs are stored in: small grey pictures as runs of four-bit units.
//
// A glyph begins on a byte; its units are the low half of each byte, then the high half. First come the empty
// rows above it, its width and its height, each less than 128, then the type: black and white pictures
// (FONT_RLE_BLACK, FONT_RLE_WHITE: named after the first pixel) are runs that take turns, grey ones are single
// pixels with runs of only black and white. The next glyph follows at once.
//
// Glyphs come from files, so each is checked once, by FontRleParse, before anything else is done with it. What
// it found is decoded without further checks.
#pragma once
#include "base/rtl/array.h"

enum : u8 {
    FONT_RLE_BLACK = 0,
    FONT_RLE_GREY = 1,
    FONT_RLE_WHITE = 15,
};

struct FontGlyph {
    u32 pixels;  // the unit where they start
    u8 top;      // empty rows above
    u8 width;    // 0: no glyph
    u8 height;
    u8 type;
};

constexpr u32 FONT_GLYPH_MAX_SIDE = 128;
constexpr u32 FONT_GLYPH_SLACK = 32;     // how far FontRleDecode writes behind the last pixel
constexpr u32 FONT_GLYPH_DATA_PAD = 16;  // how far it reads behind the last glyph

// Of the glyph at `offset`; gives the offset of the next one, 0 if the code is broken.
u32 FontRleParse(const u8 * data, u32 bytes, u32 offset, FontGlyph * glyph);

// width * height pixels, rows from the top, without gaps.
void FontRleDecode(const u8 * data, const FontGlyph & glyph, u8 * pixels);

// Appends a glyph. Pixels take the nearest of the 16 greys that the code knows.
void FontRleEncode(u32 top, u32 width, u32 height, const u8 * pixels, TArray<u8> * data);
