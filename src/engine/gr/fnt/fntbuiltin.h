// fntbuiltin.h - the font that is built into the program: one range of glyphs, compiled during the build.
#pragma once
#include "host/types.h"

struct FontBuiltIn {
    u32 first;  // character
    u32 cellWidth;
    u32 cellHeight;
    u32 bytes;
    const u8 * data;  // as fntrle.h tells
};
extern const FontBuiltIn g_fontBuiltIn;
