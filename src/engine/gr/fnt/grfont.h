// grfont.h - fonts, and models of text lines.
//
// Fonts use the program's own glyphs (grey images of one size), not the system's fonts. Each file has a range of
// characters. It is read when a text first needs it, and freed after five minutes without use. Characters whose range
// is missing are blank; if the file is in the archive, it may still be downloaded. Code that keeps text models must
// rebuild them when GrFontCountLateRanges changes. GrFontCreateDefault creates the font that is built into the
// program.
//
// Letters are kerned by their shapes, so the width of a text is not the sum of its letters. GrFontMeasure tells how
// much of a text fits; GrFontBuildModel builds the model of one line. A model has its own pixels: build it once, and
// draw it until the text changes.
//
//     HGrFont font = GrFontCreateDefault();
//     HGrModel line = GrFontBuildModel(font, u"Hello", 5, 21, {10, 10, 0}, screen, 0xFFFFFFFF, GR_FONT_SHADOW);
//
// Sizes are in the caller's units, with y upwards; `height` is the line height. Text is sharpest if one font pixel
// covers one screen pixel.
//
// Interactive thread only. The caller closes the handles of fonts and models.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"

// Text styles. Only one of BOLD, INVERSE, OUTLINE, SHADOW, SHADOW_ABOVE and GLOW at a time.
constexpr u32 GR_FONT_BOLD = 0x001;
constexpr u32 GR_FONT_ACCELERATOR = 0x002;  // "_x" underlines the x; "__" draws '_'
constexpr u32 GR_FONT_INVERSE = 0x004;
constexpr u32 GR_FONT_OUTLINE = 0x008;
constexpr u32 GR_FONT_SHADOW = 0x010;        // shadow at the lower right of the text
constexpr u32 GR_FONT_SHADOW_ABOVE = 0x020;  // shadow at the upper left of the text
constexpr u32 GR_FONT_GLOW = 0x040;
constexpr u32 GR_FONT_STRIKE = 0x080;
constexpr u32 GR_FONT_UNDERLINE = 0x100;

// Which greys of the glyphs are edge, body and highlight of a letter.
enum GrFontThresholds : bool {
    GR_FONT_LINEAR,           // none: grey is opacity
    GR_FONT_AUTO_THRESHOLDS,  // calculated from the glyphs
};

// cell: width of the widest glyph and line height, in font pixels.
HGrFont GrFontCreate(GrFontThresholds thresholds, Coord2u cell);
HGrFont GrFontCreateDefault();
// Adds the characters from first to endChar - 1. The file is not opened yet. lineHeight: if the glyphs were made for
// a smaller line height, they are enlarged, except Latin letters.
void GrFontAddRange(HGrFont font, u32 first, u32 endChar, const char16_t * filename, u32 lineHeight = 0);
Coord2u GrFontGetMetrics(HGrFont font);  // returns the cell size

// Returns how many characters fit into maxWidth, and their width; either output may be null. The text ends at its
// first 0 character, or after charCount.
void GrFontMeasure(HGrFont font, const char16_t * text, u32 charCount, f32 maxWidth, f32 height, u32 flags,
                   u32 * chars, f32 * width);

// position: the lower left corner. clip: nothing is drawn outside of this rectangle. color: ARGB.
HGrModel GrFontBuildModel(HGrFont font, const char16_t * text, u32 charCount, f32 height,
                          const Coord3f & position, const Rect2f & clip, u32 color, u32 flags);

u32 GrFontCountLateRanges();  // number of ranges that were loaded after a text had needed them

void GrFontPurgeRanges();  // frees ranges that were not used for five minutes

// Call once per frame, and when the device is destroyed.
void GrFontFrameEnd();
