// fntcolor.h - colour ramps: the pixel for each grey level of a glyph.
//
// A font has four thresholds. Greys up to the first one are transparent. Opacity rises up to the second one, where
// the colour is slightly darker than the text colour. At the third one it is the text colour, at the fourth one it is
// lighter. So glyphs can have their own shading.
//
// Effects draw the text over black. For them, a ramp has 16 more levels: the same greys over black of increasing
// strength. Converting a glyph then only takes table lookups.
//
// Ramps are cached. Interactive thread only.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct FontThresholds {
    u8 value[4];
    bool operator==(const FontThresholds &) const = default;
};
constexpr FontThresholds FONT_LINEAR_THRESHOLDS = {{0, 255, 255, 255}};  // the grey level is the opacity

constexpr u32 FONT_RAMP_GREYS = 256;
constexpr u32 FONT_RAMP_NORMAL = 0;  // first ramp entry for text without black, by grey level
// First ramp entry for text over black of strength 0, 16, ... 240.
constexpr u32 FONT_RAMP_BLENDED_BLACK = 256;
constexpr u32 FONT_RAMP_BLACKS = 16;
constexpr u32 FONT_RAMP_ENTRIES = FONT_RAMP_GREYS * (1 + FONT_RAMP_BLACKS);

// Returns FONT_RAMP_ENTRIES pixels, one per u32, in its low bits. Valid until the end of the frame.
const u32 * FontGetRamp(GrFormat format, u32 color, const FontThresholds & thresholds);

// Sets the function that converts ARGB to pixels for new ramps. Default: ImgFmtConvertPixel.
using FontPixelProc = u32 (*)(GrFormat format, u32 argb);
FontPixelProc FontSetPixelProc(FontPixelProc proc);  // returns the previous function

void FontPurgeRamps();  // call once per frame: frees ramps unused for 6000 frames
void FontClearRamps();
u32 FontRampCount();
