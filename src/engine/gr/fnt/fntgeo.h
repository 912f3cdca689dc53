// fntgeo.h - how letters are set beside each other.
//
// A line is cut into four zones from top to bottom. The profile of a glyph says where its ink begins and ends in
// each of them, the cursor where the ink of the line so far ends. So an 'o' comes nearer to a 'T' than an 'l'
// does, but never with more than a third of its width. Glyphs other than letters keep the whole of their cell,
// with the white that was drawn around them: digits stand in columns.
#pragma once
#include "host/types.h"

constexpr u32 FONT_ZONES = 4;

// Where a glyph should stand for that: only what hangs below the line reaches into the lowest zone.
constexpr u32 FontBaseLine(u32 cellHeight) {
    return (cellHeight * (FONT_ZONES - 1) + FONT_ZONES - 1) / FONT_ZONES;
}

constexpr i32 FontLetterSpacing(u32 cellHeight) { return static_cast<i32>((cellHeight + 23) / 24); }
constexpr i32 FontSpaceWidth(u32 cellHeight) { return static_cast<i32>((cellHeight + 3) / 4); }

struct FontProfile {
    u8 left[FONT_ZONES];
    u8 extent[FONT_ZONES];  // 0: no ink in the zone
    bool isLetter;
};

constexpr bool FontIsLetter(u32 c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= 0xC0 && c <= 0x17F);
}

FontProfile FontProfileOfCell(u32 width);
// Ink is what is at least as bright as the threshold. cellHeight: of the line, not less than top + height.
FontProfile FontProfileOfLetter(const u8 * pixels, u32 top, u32 width, u32 height, u32 cellHeight,
                                u32 threshold);

class FontCursor {
public:
    i32 Blank(i32 width);  // gives its column
    // The column of the next glyph. atInk: it follows a letter or a blank, and so is set by its ink.
    i32 Place(const FontProfile & glyph, i32 spacing, bool atInk);
    // After Place: the glyph is there. Gives the first column free of everything.
    i32 Commit(const FontProfile & glyph, i32 spacing);

private:
    i32 End() const;

    i32 m_pen = 0;  // no glyph starts before it
    i32 m_edges[FONT_ZONES] = {};
};
