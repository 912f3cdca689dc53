#include "qv/ui/game/map/mapexplored.h"
#include "base/rtl/rtlmath.h"

bool GmMapExplored::IsPointExplored(const Coord2f & point) const {
    constexpr f32 BLOCK_PIXELS = MAP_BLOCK_PIXELS;
    const bool isNumber = point.x == point.x && point.y == point.y;
    return isNumber &&
           IsBlockExplored(MathFloorToInt(point.x / BLOCK_PIXELS), MathFloorToInt(point.y / BLOCK_PIXELS));
}

u32 GmMapExplored::GetNeighbours(i32 x, i32 y) const {
    u32 mask = 0;
    for (i32 row = 0; row < 3; ++row)
        for (i32 column = 0; column < 3; ++column)
            mask |= static_cast<u32>(IsBlockExplored(x - 1 + column, y - 1 + row)) << (3 * row + column);
    return mask;
}

GmMapCorners GmMapExplored::GetCorners(i32 x, i32 y) const {
    const u32 mask = GetNeighbours(x, y);
    const auto getFraction = [=](u32 blocks) {
        return static_cast<f32>(__builtin_popcount(mask & blocks)) / 4;
    };
    return {getFraction(0x1B), getFraction(0x36), getFraction(0xD8), getFraction(0x1B0)};
}
