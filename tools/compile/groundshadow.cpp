#include "tools/compile/groundshadow.h"
#include <cmath>

constexpr u32 BITS = TRN_SHADOW_BITS_PER_TILE;
constexpr f32 BIT_SIZE = MAP_TILE_SIZE / BITS;
constexpr f32 BIAS = 2;  // height; without it, flat ground would have stripes of shadow

GroundShadows::GroundShadows(const TrnData & ground)
    : m_width(ground.dims.x * BITS), m_height(ground.dims.y * BITS), m_ground(usize{m_width} * m_height) {
    for (u32 y = 0; y < m_height; ++y) {
        for (u32 x = 0; x < m_width; ++x) {
            const u32 tileX = x / BITS, tileY = y / BITS;
            const f32 fractionX = (static_cast<f32>(x % BITS) + 0.5f) / BITS,
                      fractionY = (static_cast<f32>(y % BITS) + 0.5f) / BITS;
            const auto heightAt = [&](u32 dx, u32 dy) { return ground.heights.At(tileX + dx, tileY + dy); };
            m_ground[usize{y} * m_width + x] =
                fractionX + fractionY > 1
                    ? heightAt(1, 1) + (heightAt(0, 1) - heightAt(1, 1)) * (1 - fractionX) +
                          (heightAt(1, 0) - heightAt(1, 1)) * (1 - fractionY)
                    : heightAt(0, 0) + (heightAt(1, 0) - heightAt(0, 0)) * fractionX +
                          (heightAt(0, 1) - heightAt(0, 0)) * fractionY;
        }
    }
    m_tops = m_ground;
}

// getTop: returns z for an offset from the centre and the current z there. Smaller z is higher.
template <class F>
void GroundShadows::RaiseTops(const Coord2f & centre, f32 radius, const F & getTop) {
    const f32 x = centre.x * BITS, y = centre.y * BITS, radiusBits = radius / BIT_SIZE + 1;
    const auto clip = [](f32 bit, u32 end) {
        return std::min(MathFloorToUnsigned(std::max(bit, 0.0f)), end);
    };
    for (u32 row = clip(y - radiusBits, m_height); row < clip(y + radiusBits + 1, m_height); ++row) {
        for (u32 column = clip(x - radiusBits, m_width); column < clip(x + radiusBits + 1, m_width);
             ++column) {
            f32 & top = Top(column, row);
            top = std::min(top, getTop((static_cast<f32>(column) + 0.5f - x) * BIT_SIZE,
                                       (static_cast<f32>(row) + 0.5f - y) * BIT_SIZE, top));
        }
    }
}
void GroundShadows::AddCone(const Coord2f & centre, f32 radius, f32 top) {
    RaiseTops(centre, radius, [=](f32 x, f32 y, f32 ground) {
        const f32 fraction = std::hypot(x, y) / radius;
        return fraction < 1 ? top + (ground - top) * fraction : ground;
    });
}
void GroundShadows::AddBox(const Coord2f & centre, const Coord2f & halfSize, f32 radians, f32 top) {
    const f32 c = std::cos(radians), s = std::sin(radians);
    RaiseTops(centre, std::hypot(halfSize.x, halfSize.y), [=](f32 x, f32 y, f32 ground) {
        return std::abs(x * c - y * s) < halfSize.x && std::abs(x * s + y * c) < halfSize.y ? top : ground;
    });
}

void GroundShadows::Bake(TrnData * ground) const {
    // The shadow's edge starts at the last top and falls along the light. Ground below it is in shadow.
    const f32 edgeDrop = std::tan(ground->sunAngle) * BIT_SIZE;
    std::vector<bool> isDark(m_ground.size());
    for (u32 y = 0; y < m_height; ++y) {
        f32 edge = m_tops[usize{y} * m_width];
        for (u32 x = 0; x < m_width; ++x, edge += edgeDrop) {
            const usize index = usize{y} * m_width + x;
            isDark[index] = m_ground[index] > std::min(edge, m_tops[index]) + BIAS;
            edge = std::min(edge, m_tops[index]);
        }
    }
    ground->shadows.Clear();
    const Coord2u chunks = ground->Chunks();
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        TrnShadowBitmap bitmap = {};
        for (u32 y = 0; y < TRN_SHADOW_SIDE; ++y) {
            for (u32 x = 0; x < TRN_SHADOW_SIDE; ++x) {
                // The bitmap's border copies the neighbouring chunks, or the outermost bits at the map's edge.
                const auto toBitIndex = [](u32 chunk, u32 bit, u32 end) {
                    const i32 index = static_cast<i32>(chunk * MAP_CHUNK_TILES * BITS + bit) -
                                      static_cast<i32>(TRN_SHADOW_BORDER);
                    return static_cast<usize>(std::clamp(index, 0, static_cast<i32>(end) - 1));
                };
                if (isDark[toBitIndex(i / chunks.x, y, m_height) * m_width +
                           toBitIndex(i % chunks.x, x, m_width)])
                    bitmap.Set(x, y);
            }
        }
        ground->shadows.Add(bitmap);
    }
}
