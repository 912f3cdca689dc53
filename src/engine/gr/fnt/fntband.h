// fntband.h - splits a line of text into pieces that fit into textures.
//
// A line is split into bands of up to 256 columns. The bands are stacked in pages, so that even a long line needs few
// textures. Neighbouring bands share a column, so that filtering has no seams. One more column on each side of the
// text is included, because effects extend there.
#pragma once
#include "host/types.h"

constexpr u32 FONT_MAX_CX = 256;  // size limit of bands and pages
constexpr u32 FONT_MAX_CY = 256;

// A range of columns and rows of the text; right and bottom are exclusive.
struct FontRect {
    i32 left;
    i32 top;
    i32 right;
    i32 bottom;
    bool operator==(const FontRect &) const = default;
};

struct FontBand {
    FontRect rect;
    Coord2u dims;  // size of its image; powers of two
    u32 page;
    u32 pageRow;  // the band's first row in its page

    i32 Columns() const { return rect.right - rect.left; }
    i32 Rows() const { return rect.bottom - rect.top; }
};

class FontBands {
public:
    // visibleRect: the part of the text to draw; at most 255 rows.
    explicit FontBands(const FontRect & visibleRect);

    u32 Count() const { return m_bandCount; }  // number of bands, at least 1
    u32 GetPageCount() const { return (m_bandCount + m_bandsPerPage - 1) / m_bandsPerPage; }
    Coord2u GetPageDims(u32 page) const;
    FontBand GetBand(u32 index) const;
    u32 FirstBand(u32 page) const { return page < GetPageCount() ? page * m_bandsPerPage : m_bandCount; }
    FontRect GetBorderedRect() const;  // all bands, including the columns on both sides of the text

private:
    FontRect m_visibleRect;
    Coord2u m_bandDims;  // size of all bands except the last one
    u32 m_bandsPerPage;
    u32 m_bandCount;
};
