// fntcolor.h - ramps: what pixel each grey of a glyph becomes in a colour.
//
// A font has four thresholds. Up to the first, a grey is transparent; it gains opacity up to the second, and is
// a little darker than the text there; it has the text's colour at the third, and is lighter at the fourth. So
// a glyph may bring its own shading.
//
// Effects lay the text over black. For them a ramp has sixteen more levels, each with the greys over a black of
// another strength. Whoever converts glyphs only looks pixels up.
//
// Ramps are kept while they are used. Interactive thread only.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct FontThresholds {
    u8 value[4];
    bool operator==(const FontThresholds &) const = default;
};
constexpr FontThresholds FONT_LINEAR_THRESHOLDS = {{0, 255, 255, 255}};  // grey is opacity

constexpr u32 FONT_RAMP_GREYS = 256;
constexpr u32 FONT_RAMP_NORMAL = 0;           // the text alone, by grey
constexpr u32 FONT_RAMP_BLENDED_BLACK = 256;  // over black of strength 0, 16, ... 240
constexpr u32 FONT_RAMP_BLACKS = 16;
constexpr u32 FONT_RAMP_ENTRIES = FONT_RAMP_GREYS * (1 + FONT_RAMP_BLACKS);

// FONT_RAMP_ENTRIES pixels of the format, each in the low bits of a word; good until the frame ends.
const u32 * FontGetRamp(GrFormat format, u32 color, const FontThresholds & thresholds);

// How ramps that are made from now on get their pixels from ARGB; the image library does it until then.
using FontPixelProc = u32 (*)(GrFormat format, u32 argb);
FontPixelProc FontSetPixelProc(FontPixelProc proc);  // gives the previous one

void FontPurgeRamps();  // once a frame: drops those that nobody asked for since 6000 frames
void FontClearRamps();  // all
u32 FontRampCount();
