// fntgeo.h - letter spacing (kerning) from glyph shapes.
//
// A line is divided into four horizontal zones. A glyph's profile has the extent of its ink in each zone; the cursor
// has the end of the line's ink in each zone. So an 'o' is placed closer to a 'T' than an 'l' is, but letters overlap
// by at most a third of their width. Glyphs other than letters keep their full cell width, so that digits form
// columns.
#pragma once
#include "host/types.h"

constexpr u32 FONT_ZONES = 4;

// Base line of glyphs: only descenders reach into the lowest zone.
constexpr u32 FontBaseLine(u32 cellHeight) {
    return (cellHeight * (FONT_ZONES - 1) + FONT_ZONES - 1) / FONT_ZONES;
}

constexpr i32 FontLetterSpacing(u32 cellHeight) { return static_cast<i32>((cellHeight + 23) / 24); }
constexpr i32 FontSpaceWidth(u32 cellHeight) { return static_cast<i32>((cellHeight + 3) / 4); }

struct FontProfile {
    u8 inkLeft[FONT_ZONES];
    u8 inkWidth[FONT_ZONES];  // 0 for zones without ink
    bool isLetter;
};

constexpr bool FontIsLetter(u32 c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= 0xC0 && c <= 0x17F);
}

FontProfile FontMakeCellProfile(u32 width);
// Ink: pixels with at least the threshold's brightness. cellHeight: height of the line, at least top + height.
FontProfile FontMakeLetterProfile(const u8 * pixels, u32 top, u32 width, u32 height, u32 cellHeight,
                                  u32 threshold);

class FontCursor {
public:
    i32 AddBlank(i32 width);  // returns the blank's column
    // Returns the column of the next glyph. canKern: the previous character is a letter or a blank, so the glyph is
    // placed by its ink.
    i32 PlaceGlyph(const FontProfile & glyph, i32 spacing, bool canKern);
    // Call after PlaceGlyph. Returns the first column after all glyphs.
    i32 AdvancePast(const FontProfile & glyph, i32 spacing);

private:
    i32 GetMaxInkEdge() const;

    i32 m_pen = 0;  // minimum column of the next glyph
    i32 m_inkEdges[FONT_ZONES] = {};
};
