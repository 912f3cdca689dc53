// mapexplored.h - which blocks of the world the character knows, for pictures that end in a soft edge there.
//
// A block is 32 x 32 pixels of the map. Each of its corners shows as much as of the four blocks around it is known: all
// layers of the map use these same corners, so that they fade along one edge. Good until something is explored.
#pragma once
#include "qv/char/chclimap.h"

struct GmMapCorners {  // 0 to 1
    f32 topLeft, topRight, bottomLeft, bottomRight;
};

class GmMapExplored {
public:
    GmMapExplored() : m_dims(CharCliMapGetDims()), m_bits(CharCliMapGetBits(&m_words)) {}
    explicit GmMapExplored(Coord2u dims) : GmMapExplored() {  // of another world: nothing of it is known
        if (dims.x != m_dims.x || dims.y != m_dims.y) m_dims = {0, 0};
    }

    Coord2u Dims() const { return m_dims; }
    bool Has(i32 x, i32 y) const {
        const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);  // negative: too large
        const u32 bit = column + row * m_dims.x;
        return column < m_dims.x && row < m_dims.y && bit / 32 < m_words && m_bits[bit / 32] >> bit % 32 & 1;
    }
    bool HasPoint(const Coord2f & point) const;
    u32 Neighbourhood(i32 x, i32 y) const;  // bit 3 * row + column of the nine blocks; 4: itself
    GmMapCorners Corners(i32 x, i32 y) const;

private:
    Coord2u m_dims;
    u32 m_words = 0;
    const u32 * m_bits;
};
