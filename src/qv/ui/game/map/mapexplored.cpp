#include "qv/ui/game/map/mapexplored.h"
#include "base/rtl/rtlmath.h"

bool GmMapExplored::HasPoint(const Coord2f & point) const {
    constexpr f32 BLOCK = MAP_BLOCK_PIXELS;
    const bool isNumber = point.x == point.x && point.y == point.y;
    return isNumber && Has(MathFloorToInt(point.x / BLOCK), MathFloorToInt(point.y / BLOCK));
}

u32 GmMapExplored::Neighbourhood(i32 x, i32 y) const {
    u32 mask = 0;
    for (i32 row = 0; row < 3; ++row)
        for (i32 column = 0; column < 3; ++column)
            mask |= static_cast<u32>(Has(x - 1 + column, y - 1 + row)) << (3 * row + column);
    return mask;
}

GmMapCorners GmMapExplored::Corners(i32 x, i32 y) const {
    const u32 mask = Neighbourhood(x, y);
    const auto part = [=](u32 four) { return static_cast<f32>(__builtin_popcount(mask & four)) / 4; };
    return {part(0x1B), part(0x36), part(0xD8), part(0x1B0)};
}
