// typeface.h - renders the glyphs of a font file as greyscale images.
//
// For the tools that compile the program's fonts. Not thread-safe.
#pragma once
#include "host/types.h"

struct HostTypeface;

struct HostGlyph {
    i32 left;     // pixels from the pen position to the left edge
    i32 above;    // pixels from the baseline to the top edge
    i32 advance;  // movement of the pen in pixels
    u32 width;
    u32 height;
    u32 pitch;
    const u8 * pixels;  // coverage 0 to 255; valid until the next call
};

// Selects the largest size that needs at most these rows above and below the baseline. Null: the file is missing or
// is no font.
HostTypeface * HostTypefaceOpen(const char * path, u32 rowsAboveBaseline, u32 rowsBelowBaseline);
void HostTypefaceClose(HostTypeface * typeface);
// false: the font lacks the character.
bool HostTypefaceGetGlyph(HostTypeface * typeface, u32 character, HostGlyph * glyph);
