/*
 * Converts map pixels to blocks and explored blocks to opacities: GetNeighbourMask gathers a 3 x 3
 * neighbourhood through IsBlockExplored, and GetCornerFractions counts the explored bits around
 * each corner.
 */
#include "qv/ui/game/map/mapexplored.h"
#include "base/rtl/rtlmath.h"

bool GmMapExploredArea::IsPointExplored(const Coord2f & point) const {
    constexpr f32 BLOCK_PIXELS = MAP_BLOCK_PIXELS;
    // NaN is unequal to itself; it must not reach the conversion to an integer.
    const bool isNumber = point.x == point.x && point.y == point.y;
    return isNumber &&
           IsBlockExplored(MathFloorToInt(point.x / BLOCK_PIXELS), MathFloorToInt(point.y / BLOCK_PIXELS));
}

u32 GmMapExploredArea::GetNeighbourMask(i32 x, i32 y) const {
    u32 mask = 0;
    for (i32 row = 0; row < 3; ++row)
        for (i32 column = 0; column < 3; ++column)
            mask |= static_cast<u32>(IsBlockExplored(x - 1 + column, y - 1 + row)) << (3 * row + column);
    return mask;
}

GmMapCorners GmMapExploredArea::GetCornerFractions(i32 x, i32 y) const {
    constexpr f32 BLOCKS_AT_CORNER = 4;
    const u32 exploredMask = GetNeighbourMask(x, y);
    // The four blocks around each corner, as returned by GetNeighbourMask.
    constexpr u32 TOP_LEFT = 0x1B, TOP_RIGHT = 0x36, BOTTOM_LEFT = 0xD8, BOTTOM_RIGHT = 0x1B0;
    // With only the middle block explored, the mask is 0x10 and each corner gets 1 / 4.
    const auto getExploredFraction = [=](u32 cornerMask) {
        return static_cast<f32>(__builtin_popcount(exploredMask & cornerMask)) / BLOCKS_AT_CORNER;
    };
    return {getExploredFraction(TOP_LEFT), getExploredFraction(TOP_RIGHT), getExploredFraction(BOTTOM_LEFT),
            getExploredFraction(BOTTOM_RIGHT)};
}
