#include "tools/compile/groundshadow.h"
#include <cmath>

constexpr u32 BITS = TRN_SHADOW_BITS_PER_TILE;
constexpr f32 BIT = MAP_TILE_SIZE / BITS;  // units
constexpr f32 BIAS = 2;  // what lies less below the shadow's edge is lit: flat ground has no stripes

GroundShadows::GroundShadows(const TrnData & ground)
    : m_width(ground.dims.x * BITS), m_height(ground.dims.y * BITS), m_ground(usize{m_width} * m_height) {
    for (u32 y = 0; y < m_height; ++y) {
        for (u32 x = 0; x < m_width; ++x) {
            const u32 tileX = x / BITS, tileY = y / BITS;
            const f32 right = (static_cast<f32>(x % BITS) + 0.5f) / BITS,
                      down = (static_cast<f32>(y % BITS) + 0.5f) / BITS;
            const auto at = [&](u32 dx, u32 dy) { return ground.heights.At(tileX + dx, tileY + dy); };
            m_ground[usize{y} * m_width + x] =
                right + down > 1
                    ? at(1, 1) + (at(0, 1) - at(1, 1)) * (1 - right) + (at(1, 0) - at(1, 1)) * (1 - down)
                    : at(0, 0) + (at(1, 0) - at(0, 0)) * right + (at(0, 1) - at(0, 0)) * down;
        }
    }
    m_tops = m_ground;
}

// topAt: of the distance from the centre, in units; above the ground it counts.
template <class F>
void GroundShadows::Raise(const Coord2f & centre, f32 reach, const F & topAt) {
    const f32 x = centre.x * BITS, y = centre.y * BITS, bits = reach / BIT + 1;
    const auto clip = [](f32 at, u32 end) { return std::min(MathFloorToUnsigned(std::max(at, 0.0f)), end); };
    for (u32 row = clip(y - bits, m_height); row < clip(y + bits + 1, m_height); ++row) {
        for (u32 column = clip(x - bits, m_width); column < clip(x + bits + 1, m_width); ++column) {
            f32 & top = Top(column, row);
            top = std::min(top, topAt((static_cast<f32>(column) + 0.5f - x) * BIT,
                                      (static_cast<f32>(row) + 0.5f - y) * BIT, top));
        }
    }
}
void GroundShadows::AddCone(const Coord2f & centre, f32 radius, f32 top) {
    Raise(centre, radius, [=](f32 x, f32 y, f32 ground) {
        const f32 share = std::hypot(x, y) / radius;
        return share < 1 ? top + (ground - top) * share : ground;
    });
}
void GroundShadows::AddBox(const Coord2f & centre, const Coord2f & half, f32 radians, f32 top) {
    const f32 c = std::cos(radians), s = std::sin(radians);
    Raise(centre, std::hypot(half.x, half.y), [=](f32 x, f32 y, f32 ground) {
        return std::abs(x * c - y * s) < half.x && std::abs(x * s + y * c) < half.y ? top : ground;
    });
}

void GroundShadows::Bake(TrnData * ground) const {
    // Along the light, the edge of the shadow sinks from the last top; what lies below it is dark.
    const f32 sinks = std::tan(ground->sunAngle) * BIT;
    std::vector<bool> isDark(m_ground.size());
    for (u32 y = 0; y < m_height; ++y) {
        f32 edge = m_tops[usize{y} * m_width];
        for (u32 x = 0; x < m_width; ++x, edge += sinks) {
            const usize at = usize{y} * m_width + x;
            isDark[at] = m_ground[at] > edge + BIAS;
            edge = std::min(edge, m_tops[at]);
        }
    }
    ground->shadows.Clear();
    const Coord2u chunks = ground->Chunks();
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        TrnShadowBitmap bitmap = {};
        for (u32 y = 0; y < TRN_SHADOW_SIDE; ++y) {
            for (u32 x = 0; x < TRN_SHADOW_SIDE; ++x) {
                // The border belongs to the neighbours; beside the map it is what lies on the edge.
                const auto place = [](u32 chunk, u32 bit, u32 end) {
                    const i32 at = static_cast<i32>(chunk * MAP_CHUNK_TILES * BITS + bit) -
                                   static_cast<i32>(TRN_SHADOW_BORDER);
                    return static_cast<usize>(std::clamp(at, 0, static_cast<i32>(end) - 1));
                };
                if (isDark[place(i / chunks.x, y, m_height) * m_width + place(i % chunks.x, x, m_width)])
                    bitmap.Set(x, y);
            }
        }
        ground->shadows.Add(bitmap);
    }
}
