// fntcompile.h - makes glyph ranges out of a typeface: for the build, and for whoever makes content.
//
// Letters become the picture of their ink alone, since lines set them by their shapes. Everything else keeps the
// white around it, as wide as the typeface would set it.
#pragma once
#include "base/rtl/array.h"

struct FontCompileRange {
    const char * typeface;  // a font file of the host
    u32          cellHeight;
    u32          first;  // character
    u32          term;   // one behind the last
};

// Characters that the typeface lacks become empty. False: there is no such typeface. widest: may be null.
bool FontCompile(const FontCompileRange & range, TArray<u8> * data, u32 * widest);
