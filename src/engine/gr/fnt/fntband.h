// fntband.h - how a line of text is cut into pieces that fit into textures.
//
// A line is drawn in bands of up to 256 columns. Bands lie below each other in pages, so that even a long line
// takes few textures. Neighbours share a column, and filtering never needs one that is not there. The columns
// on both sides of the text belong to it, since effects reach there.
#pragma once
#include "host/types.h"

constexpr u32 FONT_MAX_CX = 256;  // of a band and of a page
constexpr u32 FONT_MAX_CY = 256;

struct FontRect {  // columns and rows of the text; right and bottom lie outside
    i32 left;
    i32 top;
    i32 right;
    i32 bottom;
    bool operator==(const FontRect &) const = default;
};

struct FontBand {
    FontRect rect;
    Coord2u dims;  // of its image: powers of two
    u32 page;
    u32 row;  // where it begins in the page

    i32 Columns() const { return rect.right - rect.left; }
    i32 Rows() const { return rect.bottom - rect.top; }
};

class FontBands {
public:
    explicit FontBands(const FontRect & visible);  // what is drawn of the text; at most 255 rows

    u32 Count() const { return m_count; }  // at least one
    u32 PageCount() const { return (m_count + m_perPage - 1) / m_perPage; }
    Coord2u PageDims(u32 page) const;
    FontBand Band(u32 index) const;
    u32 FirstOf(u32 page) const { return page < PageCount() ? page * m_perPage : m_count; }  // band
    FontRect Whole() const;  // all bands, with the columns on both sides of the text

private:
    FontRect m_visible;
    Coord2u m_dims;  // of every band but the last
    u32 m_perPage;
    u32 m_count;
};
