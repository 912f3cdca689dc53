// fntbuiltin.h - the built-in font: one range of glyphs, compiled during the build.
#pragma once
#include "host/types.h"

struct FontBuiltIn {
    u32 first;  // first character of the range
    u32 cellWidth;
    u32 cellHeight;
    u32 bytes;
    const u8 * data;  // glyphs, encoded as described in fntrle.h
};
extern const FontBuiltIn g_fontBuiltIn;
