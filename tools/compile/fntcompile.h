// fntcompile.h - compiles ranges of glyphs from a font file, for the program's built-in font and for the content.
//
// Letters are cropped to their visible shape, because the game spaces them by their shapes. All other characters keep the
// font's advance width.
#pragma once
#include "engine/gr/fnt/fntrle.h"

struct FontCompileRange {
    const char * typeface;  // a font file of the host
    u32 cellHeight;         // at most FONT_GLYPH_MAX_SIDE
    u32 first;              // character
    u32 term;               // the last character + 1
    // Glyph size, relative to the size at which all glyphs fit into the cell. Above 100, the highest accents are clipped.
    u32 percent = 100;
};

struct FontCompiled {
    TArray<u8> data;  // format: fntrle.h
    u32 glyphs;       // characters that the font file has; the others are blank
    u32 maxWidth;     // pixels
};

// Returns false if the file is not a font, or the cell height is invalid.
bool FontCompile(const FontCompileRange & range, FontCompiled * compiled);
