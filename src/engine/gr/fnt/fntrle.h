// fntrle.h - run-length code of glyphs: small grey images as nibbles.
//
// A glyph begins at a byte boundary; the low half of each byte is the first nibble. It consists of the number of
// empty rows above it, its width and height (each less than 128), its type, and the pixels. Black and white glyphs
// (FONT_RLE_BLACK, FONT_RLE_WHITE: the colour of the first pixel) are alternating runs. Grey ones are single pixels,
// with runs of only black and white. The next glyph follows immediately.
//
// Glyphs come from files. FontRleParse validates each of them once, so that the other functions need no checks.
#pragma once
#include "base/rtl/array.h"

enum : u8 {
    FONT_RLE_BLACK = 0,
    FONT_RLE_GREY = 1,
    FONT_RLE_WHITE = 15,
};

struct FontGlyph {
    u32 firstNibble;  // index of the nibble where the pixels start
    u8 top;           // number of empty rows above the glyph
    u8 width;         // 0 if there is no glyph
    u8 height;
    u8 type;
};

constexpr u32 FONT_GLYPH_MAX_SIDE = 128;
constexpr u32 FONT_GLYPH_SLACK = 32;     // bytes that FontRleDecode may write after the last pixel
constexpr u32 FONT_GLYPH_DATA_PAD = 16;  // bytes that it may read after the last glyph

// Parses the glyph at `offset`. Returns the offset of the next one, or 0 if the data is invalid.
u32 FontRleParse(const u8 * data, u32 bytes, u32 offset, FontGlyph * glyph);

// Writes width * height pixels, from top to bottom, without padding.
void FontRleDecode(const u8 * data, const FontGlyph & glyph, u8 * pixels);

// Appends a glyph. Pixels are rounded to the nearest of the 16 supported greys.
void FontRleEncode(u32 top, u32 width, u32 height, const u8 * pixels, TArray<u8> * data);
