#include "sandbox/builder/image.h"
#include "sandbox/builder/map/mapfile.h"
#include <algorithm>

static u32 ToArgb(const Color & color) {
    const auto toByte = [](f32 fraction) { return static_cast<u32>(Clamp(fraction) * 255 + 0.5f); };
    return 0xFF000000 | toByte(color.r) << 16 | toByte(color.g) << 8 | toByte(color.b);
}

// Paints shaded ground, water that darkens with its depth, and dots for buildings and trees.
void MapFile::PaintWorldMap(Image * worldImage, Coord2u topLeft, const std::vector<Color> & colors) const {
    const u32 columns = m_ground.dims.x, rows = m_ground.dims.y;
    const auto setPixel = [&](i32 x, i32 y, const Color & color) {
        if (x < 0 || y < 0 || x >= static_cast<i32>(columns) || y >= static_cast<i32>(rows)) return;
        const u32 imageX = topLeft.x + static_cast<u32>(x), imageY = topLeft.y + static_cast<u32>(y);
        if (imageX < worldImage->width && imageY < worldImage->height)
            worldImage->argb[usize{imageY} * worldImage->width + imageX] = ToArgb(color);
    };
    const auto heightAt = [&](u32 x, u32 y) {
        return -m_ground.heights.At(std::min(x, columns - 1), std::min(y, rows - 1));
    };
    constexpr f32 MIN_BRIGHTNESS = 0.4f;  // minimum brightness of steep slopes
    for (u32 y = 0; y < rows; ++y)
        for (u32 x = 0; x < columns; ++x) {
            const f32 groundHeight = heightAt(x, y), slope = (heightAt(x + 1, y + 1) - groundHeight) / 96;
            Color color = colors[m_ground.tileTypes.At(x, y) % colors.size()];
            color = color * std::max(MIN_BRIGHTNESS, Clamp(0.92f - 0.9f * slope + 0.00012f * groundHeight));
            if (groundHeight < 0)
                color = Mix({0.42f, 0.58f, 0.60f}, {0.16f, 0.30f, 0.38f}, Clamp(-groundHeight / 300));
            setPixel(static_cast<i32>(x), static_cast<i32>(y), color);
        }
    constexpr f32 MIN_HEIGHT = 86;  // lower objects, such as market stalls, are left out
    for (const Shadow & shadow : m_shadows) {
        if (shadow.top - GroundHeight(shadow.centre) < MIN_HEIGHT) continue;
        const Coord2f tile = ToTile(shadow.centre);
        const bool isTree = !(shadow.halfSize.y > 0);
        const i32 x = static_cast<i32>(tile.x), y = static_cast<i32>(tile.y);
        setPixel(x, y, isTree ? Color{0.18f, 0.27f, 0.12f} : Color{0.52f, 0.24f, 0.16f});
        if (isTree) continue;
        setPixel(x + 1, y, {0.42f, 0.19f, 0.13f});
        setPixel(x, y + 1, {0.34f, 0.15f, 0.11f});
    }
}
