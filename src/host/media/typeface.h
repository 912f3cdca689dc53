// typeface.h - the glyphs of a font file as grey pictures.
//
// For the tools that compile the program's own fonts from a free typeface. One thread at a time.
#pragma once
#include "host/types.h"

struct HostTypeface;

struct HostGlyph {
    i32 left;     // columns from the pen to the picture
    i32 above;    // rows from the base line up to its top
    i32 advance;  // of the pen
    u32 width;
    u32 height;
    u32 pitch;
    const u8 * pixels;  // 0 to 255; until the next call
};

// At the largest size that needs no more rows above and below the base line. Null: no file, or no font.
HostTypeface * HostTypefaceOpen(const char * path, u32 rowsAbove, u32 rowsBelow);
void HostTypefaceClose(HostTypeface * typeface);
bool HostTypefaceGetGlyph(HostTypeface * typeface, u32 character, HostGlyph * glyph);  // false: it has none
