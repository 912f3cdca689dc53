// mapexplored.h - which blocks of the world the character has explored, and the soft edge of the explored area.
//
// A block is 32 x 32 map pixels. The opacity at a corner is the explored fraction of the four blocks around it. All
// layers of the map use these values, so that they fade along the same edge. Objects are valid until the next
// ExploredChanged.
#pragma once
#include "qv/char/chclimap.h"

struct GmMapCorners {  // explored fraction around each corner of a block, 0 to 1
    f32 topLeft, topRight, bottomLeft, bottomRight;
};

class GmMapExploredArea {
public:
    GmMapExploredArea() : m_dims(CharCliMapGetDims()), m_exploredBits(CharCliMapGetBits(&m_wordCount)) {}
    // dims: of the world to show. The client only knows the explored blocks of the current world, so nothing is
    // explored if the dimensions differ.
    explicit GmMapExploredArea(Coord2u dims) : GmMapExploredArea() {
        if (dims.x != m_dims.x || dims.y != m_dims.y) m_dims = {0, 0};
    }

    Coord2u Dims() const { return m_dims; }
    bool IsBlockExplored(i32 x, i32 y) const {
        // negative numbers become too large
        const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);
        const u32 bit = column + row * m_dims.x;
        return column < m_dims.x && row < m_dims.y && bit / 32 < m_wordCount &&
               m_exploredBits[bit / 32] >> bit % 32 & 1;
    }
    bool IsPointExplored(const Coord2f & point) const;
    // Returns the explored blocks around a block, including itself: bit 3 * row + column.
    u32 GetNeighbourMask(i32 x, i32 y) const;
    GmMapCorners GetCornerFractions(i32 x, i32 y) const;

private:
    Coord2u m_dims;
    u32 m_wordCount = 0;
    const u32 * m_exploredBits;
};
