// grfont.h - fonts, and lines of text as models.
//
// A font is drawn with the program's own glyphs, grey pictures of one size, not with a typeface of the machine.
// They come in ranges, one file a range of characters: a file is read when a text first needs it, and given up
// when no text did for five minutes. Characters are blank while their range is missing; one in the archive may
// still be downloaded. Whoever keeps models of texts builds them anew when GrFontCountLateRanges moves.
// GrFontCreateDefault gives the font that is built into the program.
//
// Letters are set by their shapes, each as near to the one before as their ink allows, so a width is that of
// a text, not the sum of its letters. GrFontMeasure tells how much of a text fits; GrFontBuildModel makes the
// model of one line. A model holds its own pixels: build it once and draw it until the text changes.
//
//     HGrFont font = GrFontCreateDefault();
//     HGrModel line = GrFontBuildModel(font, u"Hello", 5, 21, {10, 10, 0}, screen, 0xFFFFFFFF, GR_FONT_SHADOW);
//
// Sizes are in units of the caller, with y upwards: `height` is that of a line, whatever the font's own is.
// At one screen pixel a pixel of the font, text is sharpest.
//
// Interactive thread only. Who makes a font or a model closes its handle.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"

// How a text looks. One of BOLD, INVERSE, OUTLINE, SHADOW, SHADOW_ABOVE and GLOW at a time.
constexpr u32 GR_FONT_BOLD = 0x001;
constexpr u32 GR_FONT_ACCELERATOR = 0x002;  // "_x" draws x with a line below; "__" draws '_'
constexpr u32 GR_FONT_INVERSE = 0x004;
constexpr u32 GR_FONT_OUTLINE = 0x008;
constexpr u32 GR_FONT_SHADOW = 0x010;        // below, to the right
constexpr u32 GR_FONT_SHADOW_ABOVE = 0x020;  // above, to the left
constexpr u32 GR_FONT_GLOW = 0x040;
constexpr u32 GR_FONT_STRIKE = 0x080;
constexpr u32 GR_FONT_UNDERLINE = 0x100;

// cell: the widest glyph and the height of a line, in pixels of the font. automatic: the font finds from its
// glyphs which greys are edge, body and highlight of a letter; otherwise grey is opacity.
HGrFont GrFontCreate(bool automatic, Coord2u cell);
HGrFont GrFontCreateDefault();
// Characters from `first` up to, but without, `term`. The file is not opened yet. One that was made for lower lines is
// drawn larger, but for Latin letters.
void GrFontAddRange(HGrFont font, u32 first, u32 term, const char16_t * filename, u32 lineHeight = 0);
Coord2u GrFontGetMetrics(HGrFont font);  // the cell

// How many characters fit into maxWidth, and how wide these are; either output may be null. A text ends at its
// first 0 character, or after charCount.
void GrFontMeasure(HGrFont font, const char16_t * text, u32 charCount, f32 maxWidth, f32 height, u32 flags,
                   u32 * chars, f32 * width);

// position: the lower left corner. What lies outside of the clip rectangle is not drawn. color: ARGB.
HGrModel GrFontBuildModel(HGrFont font, const char16_t * text, u32 charCount, f32 height,
                          const Coord3f & position, const Rect2f & clip, u32 color, u32 flags);

u32 GrFontCountLateRanges();  // that came after a text was built without them

void GrFontPurgeRanges();  // gives up what was not drawn for five minutes

// Once a frame, and when a device goes.
void GrFontFrameEnd();
