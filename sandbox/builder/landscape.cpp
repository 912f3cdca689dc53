#include "sandbox/builder/landscape.h"
#include <algorithm>
#include <cmath>

static f32 Ridge(f32 x, u32 seed) {  // 0 to 1
    f32 sum = 0, share = 0.5f;
    for (u32 octave = 0; octave < 7; ++octave, x *= 2, share /= 2) {
        const f32 cell = std::floor(x);
        const u32 i = static_cast<u32>(static_cast<i32>(cell));
        sum += share * Mix(HashFraction(i, 0, seed + octave), HashFraction(i + 1, 0, seed + octave),
                           SmoothStep(0, 1, x - cell));
    }
    return sum;
}

// How far firs stand out of a ridge: two rows of them, in groves.
static f32 Firs(f32 u, f32 count, u32 seed) {
    f32 most = 0;
    for (u32 row = 0; row < 2; ++row) {
        const f32 x = u * count + static_cast<f32>(row) * 0.5f, cell = std::floor(x);
        const u32 tree = static_cast<u32>(static_cast<i32>(cell)) * 2 + row;
        const f32 grove = SmoothStep(0.34f, 0.56f, Ridge(u * 5, seed + 50));
        if (HashFraction(tree, 1, seed) > 0.85f * grove) continue;
        const f32 size = (0.45f + 0.55f * HashFraction(tree, 2, seed)) * (0.6f + 0.4f * grove),
                  middle = 0.5f + 0.24f * (HashFraction(tree, 3, seed) - 0.5f);
        const f32 away = std::fabs(x - cell - middle) / (0.42f * size),
                  teeth = away * 4 - std::floor(away * 4);
        most = std::max(most, size * (1 - away - 0.12f * teeth));
    }
    return most;
}

LandscapePainter::LandscapePainter(const Landscape & land)
    : m_land(land), m_sun(0.25f + 0.5f * HashFraction(1, 0, land.seed)) {
    constexpr f32 FIRS[RANGES] = {0, 0, 0, 0.014f, 0.030f, 0.055f},
                  PER_PICTURE[RANGES] = {1, 1, 1, 190, 96, 50};
    for (u32 range = 0; range < RANGES; ++range)
        for (u32 column = 0; column < COLUMNS; ++column) {
            const f32 u = static_cast<f32>(column) / COLUMNS, near = static_cast<f32>(range + 1) / RANGES;
            const u32 seed = land.seed + range * 31;
            const f32 hill = Ridge(u * (2.2f + 2 * near), seed) - 0.45f;
            const f32 top = 0.60f - 0.46f * near + land.steepness * (0.30f - 0.18f * near) * hill;
            const f32 share = land.lake > 0 ? SmoothStep(land.lake, land.lake + 0.012f, top) : 1;
            m_tops[range].push_back(top + share * FIRS[range] * Firs(u, PER_PICTURE[range], seed));
        }
}

Color LandscapePainter::Sky(f32 u, f32 height) const {
    const f32 away = std::hypot((u - m_sun) * 1.4f, height - 0.52f);
    Color color = Mix(m_land.horizon, m_land.sky, Clamp((height - 0.46f) * 2.1f));
    color = Mix(Hex(0xFFF4D8), color, Clamp(0.35f + away * 2.2f));
    // Long clouds, lit from below
    const f32 long1 = Noise(u * 5, height * 24, 64, m_land.seed + 90),
              long2 = Noise(u * 13, height * 60, 64, m_land.seed + 91);
    const f32 cloud = SmoothStep(0.56f, 0.80f, 0.68f * long1 + 0.32f * long2) * SmoothStep(0.50f, 0.60f, height) *
                      SmoothStep(0.98f, 0.74f, height);
    color = Mix(color, Mix(m_land.horizon, WHITE, 0.25f), cloud * Clamp(0.62f - 0.35f * away));
    if (height > 0.62f &&
        HashFraction(static_cast<u32>(u * 1023), static_cast<u32>(height * 511), m_land.seed) > 0.9985f)
        color = Mix(color, WHITE, Clamp((height - 0.6f) * 2));
    return color;
}

Color LandscapePainter::Land(f32 u, f32 height) const {
    constexpr i32 FINE = 4;  // columns of a texel
    Color color = Sky(u, height);
    const i32 column = static_cast<i32>(u * COLUMNS);
    for (u32 range = 0; range < RANGES; ++range) {
        f32 cover = 0;
        for (i32 i = 0; i < FINE; ++i)
            cover += Clamp((Top(range, column + i - FINE / 2) - height) * 512 + 0.5f) / FINE;
        if (cover <= 0) continue;
        const f32 near = static_cast<f32>(range + 1) / RANGES, depth = Top(range, column) - height;
        Color hill = Mix(Mix(m_land.horizon, m_land.ground, 0.25f + 0.75f * near), m_land.horizon,
                         std::clamp(depth * 2.5f, 0.0f, 0.3f) * (1 - near));
        hill = Mix(hill, Hex(0x05070A), near * near * 0.45f);
        const f32 meadow = 0.6f * Noise(u * 34, height * 110, 128, m_land.seed + range) +
                           0.4f * Noise(u * 90, height * 300, 512, m_land.seed + range);
        color = Mix(color, hill * (1 + (0.04f + 0.14f * near) * (meadow - 0.5f)), cover);
    }
    return color;
}

Color LandscapePainter::operator()(f32 u, f32 v) const {
    const f32 height = 1 - v, depth = m_land.lake - height;
    if (depth <= 0) return Land(u, height);
    const f32 wave = 0.006f * std::sin(depth * 900 / (1 + depth * 12)) *
                     (0.4f + HashFraction(static_cast<u32>(v * 511), 0, m_land.seed));
    const Color mirrored = Land(Clamp(u + wave), std::min(m_land.lake + depth * 1.7f, 0.98f));
    return Mix(mirrored, m_land.sky, Clamp(0.25f + depth * 1.5f));
}

void LandscapePainter::Fill(const Brush & b) const {
    const Box & all = b.Bounds();
    const u32 width = static_cast<u32>(std::ceil(all.w)), height = static_cast<u32>(std::ceil(all.h));
    const f32 shape = static_cast<f32>(all.w / (2 * all.h)), across = std::min(1.0f, shape),
              down = std::min(1.0f, 1 / shape);
    Image picture = ImagePaint(width, height, [&](f32 u, f32 v) {
        return (*this)((1 - across) / 2 + u * across, (1 - down) * 0.55f + v * down);
    });
    cairo_surface_t * const surface = cairo_image_surface_create_for_data(
        reinterpret_cast<u8 *>(picture.argb.data()), CAIRO_FORMAT_RGB24, static_cast<i32>(width),
        static_cast<i32>(height), static_cast<i32>(width * sizeof(u32)));
    cairo_set_source_surface(b.Cairo(), surface, all.x, all.y);
    cairo_paint(b.Cairo());
    cairo_surface_destroy(surface);
}
