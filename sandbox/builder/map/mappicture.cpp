#include "sandbox/builder/map/mapfile.h"
#include "sandbox/builder/picture.h"
#include <algorithm>

static u32 PixelOf(const Color & paint) {
    const auto byte = [](f32 share) { return static_cast<u32>(Clamp(share) * 255 + 0.5f); };
    return 0xFF000000 | byte(paint.r) << 16 | byte(paint.g) << 8 | byte(paint.b);
}

// Ground with light from the upper left, water that is darker where it is deep, and on it roofs and trees.
void MapFile::PaintWorldMap(Image * world, Coord2u corner, const std::vector<Color> & colors) const {
    const u32 columns = m_ground.dims.x, rows = m_ground.dims.y;
    const auto put = [&](i32 x, i32 y, const Color & paint) {
        if (x < 0 || y < 0 || x >= static_cast<i32>(columns) || y >= static_cast<i32>(rows)) return;
        const u32 column = corner.x + static_cast<u32>(x), row = corner.y + static_cast<u32>(y);
        if (column < world->width && row < world->height)
            world->argb[usize{row} * world->width + column] = PixelOf(paint);
    };
    const auto height = [&](u32 x, u32 y) {
        return -m_ground.heights.At(std::min(x, columns - 1), std::min(y, rows - 1));
    };
    constexpr f32 DARKEST = 0.4f;  // a steep hill is no hole
    for (u32 y = 0; y < rows; ++y)
        for (u32 x = 0; x < columns; ++x) {
            const f32 here = height(x, y), slope = (height(x + 1, y + 1) - here) / 96;
            Color paint = colors[m_ground.tileIds.At(x, y) % colors.size()];
            paint = paint * std::max(DARKEST, Clamp(0.92f - 0.9f * slope + 0.00012f * here));
            if (here < 0) paint = Mix({0.42f, 0.58f, 0.60f}, {0.16f, 0.30f, 0.38f}, Clamp(-here / 300));
            put(static_cast<i32>(x), static_cast<i32>(y), paint);
        }
    constexpr f32 LOWEST = 86;  // of what one sees from so high: walls, not what stands on the market
    for (const Shadow & shadow : m_shadows) {
        if (shadow.top - GroundHeight(shadow.centre) < LOWEST) continue;
        const Coord2f at = Tile(shadow.centre);
        const bool isTree = !(shadow.half.y > 0);
        const i32 x = static_cast<i32>(at.x), y = static_cast<i32>(at.y);
        put(x, y, isTree ? Color{0.18f, 0.27f, 0.12f} : Color{0.52f, 0.24f, 0.16f});
        if (isTree) continue;
        put(x + 1, y, {0.42f, 0.19f, 0.13f});
        put(x, y + 1, {0.34f, 0.15f, 0.11f});
    }
}
