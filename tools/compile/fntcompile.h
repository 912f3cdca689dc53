// fntcompile.h - makes glyph ranges out of a typeface: for the build, and for whoever makes content.
//
// Letters become the picture of their ink alone, since lines set them by their shapes. Everything else keeps the
// white around it, as wide as the typeface would set it. All serve plain fonts as well as automatic ones.
#pragma once
#include "engine/gr/fnt/fntrle.h"

struct FontCompileRange {
    const char * typeface;  // a font file of the host
    u32 cellHeight;         // at most FONT_GLYPH_MAX_SIDE
    u32 first;              // character
    u32 term;               // one behind the last
    // Of the size at which the typeface says that everything fits: more cuts its highest accents.
    u32 percent = 100;
};

struct FontCompiled {
    TArray<u8> data;  // as fntrle.h tells
    u32 glyphs;       // that the typeface has; the others are blanks
    u32 widest;
};

// False: no such typeface, or no such size.
bool FontCompile(const FontCompileRange & range, FontCompiled * compiled);
