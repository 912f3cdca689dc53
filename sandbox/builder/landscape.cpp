#include "sandbox/builder/landscape.h"
#include <algorithm>
#include <cmath>

static f32 RidgeNoise(f32 x, u32 seed) {  // fractal noise, 0 to 1
    f32 sum = 0, amplitude = 0.5f;
    for (u32 octave = 0; octave < 7; ++octave, x *= 2, amplitude /= 2) {
        const f32 cell = std::floor(x);
        const u32 i = static_cast<u32>(static_cast<i32>(cell));
        sum += amplitude * Mix(HashFraction(i, 0, seed + octave), HashFraction(i + 1, 0, seed + octave),
                               SmoothStep(0, 1, x - cell));
    }
    return sum;
}

// Height of the firs above a ridge, 0 to 1: two rows of trees, with gaps between groves.
static f32 FirHeight(f32 u, f32 treesPerWidth, u32 seed) {
    f32 height = 0;
    for (u32 row = 0; row < 2; ++row) {
        const f32 x = u * treesPerWidth + static_cast<f32>(row) * 0.5f, cell = std::floor(x);
        const u32 tree = static_cast<u32>(static_cast<i32>(cell)) * 2 + row;
        const f32 grove = SmoothStep(0.34f, 0.56f, RidgeNoise(u * 5, seed + 50));
        if (HashFraction(tree, 1, seed) > 0.85f * grove) continue;
        const f32 size = (0.45f + 0.55f * HashFraction(tree, 2, seed)) * (0.6f + 0.4f * grove),
                  trunkPosition = 0.5f + 0.24f * (HashFraction(tree, 3, seed) - 0.5f);
        const f32 distance = std::fabs(x - cell - trunkPosition) / (0.42f * size),
                  teeth = distance * 4 - std::floor(distance * 4);
        height = std::max(height, size * (1 - distance - 0.12f * teeth));
    }
    return height;
}

LandscapePainter::LandscapePainter(const Landscape & landscape)
    : m_landscape(landscape), m_sunX(0.25f + 0.5f * HashFraction(1, 0, landscape.seed)) {
    constexpr f32 MAX_FIR_HEIGHT[RIDGE_COUNT] = {0, 0, 0, 0.014f, 0.030f, 0.055f},
                  FIRS_PER_WIDTH[RIDGE_COUNT] = {1, 1, 1, 190, 96, 50};
    for (u32 ridge = 0; ridge < RIDGE_COUNT; ++ridge)
        for (u32 column = 0; column < COLUMN_COUNT; ++column) {
            const f32 u = static_cast<f32>(column) / COLUMN_COUNT,
                      nearness = static_cast<f32>(ridge + 1) / RIDGE_COUNT;
            const u32 seed = landscape.seed + ridge * 31;
            const f32 hill = RidgeNoise(u * (2.2f + 2 * nearness), seed) - 0.45f;
            const f32 top =
                0.60f - 0.46f * nearness + landscape.steepness * (0.30f - 0.18f * nearness) * hill;
            const f32 treeFraction = landscape.lakeHeight > 0 ? SmoothStep(landscape.lakeHeight,
                                                                           landscape.lakeHeight + 0.012f, top)
                                                              : 1;
            m_ridgeHeights[ridge].push_back(top + treeFraction * MAX_FIR_HEIGHT[ridge] *
                                                      FirHeight(u, FIRS_PER_WIDTH[ridge], seed));
        }
}

Color LandscapePainter::GetSkyColor(f32 u, f32 height) const {
    const f32 distance = std::hypot((u - m_sunX) * 1.4f, height - 0.52f);
    Color color = Mix(m_landscape.horizon, m_landscape.sky, Clamp((height - 0.46f) * 2.1f));
    color = Mix(Hex(0xFFF4D8), color, Clamp(0.35f + distance * 2.2f));
    // Long clouds, lit from below.
    const f32 coarse = Noise(u * 5, height * 24, 64, m_landscape.seed + 90),
              fine = Noise(u * 13, height * 60, 64, m_landscape.seed + 91);
    const f32 cloud = SmoothStep(0.56f, 0.80f, 0.68f * coarse + 0.32f * fine) *
                      SmoothStep(0.50f, 0.60f, height) * SmoothStep(0.98f, 0.74f, height);
    color = Mix(color, Mix(m_landscape.horizon, WHITE, 0.25f), cloud * Clamp(0.62f - 0.35f * distance));
    if (height > 0.62f &&  // stars
        HashFraction(static_cast<u32>(u * 1023), static_cast<u32>(height * 511), m_landscape.seed) > 0.9985f)
        color = Mix(color, WHITE, Clamp((height - 0.6f) * 2));
    return color;
}

Color LandscapePainter::GetLandColor(f32 u, f32 height) const {
    constexpr i32 SAMPLES = 4;  // columns averaged per texel, against aliasing
    Color color = GetSkyColor(u, height);
    const i32 column = static_cast<i32>(u * COLUMN_COUNT);
    for (u32 ridge = 0; ridge < RIDGE_COUNT; ++ridge) {
        f32 coverage = 0;
        for (i32 i = 0; i < SAMPLES; ++i)
            coverage +=
                Clamp((GetRidgeHeight(ridge, column + i - SAMPLES / 2) - height) * 512 + 0.5f) / SAMPLES;
        if (coverage <= 0) continue;
        const f32 nearness = static_cast<f32>(ridge + 1) / RIDGE_COUNT,
                  depth = GetRidgeHeight(ridge, column) - height;
        Color hill = Mix(Mix(m_landscape.horizon, m_landscape.ground, 0.25f + 0.75f * nearness),
                         m_landscape.horizon, std::clamp(depth * 2.5f, 0.0f, 0.3f) * (1 - nearness));
        hill = Mix(hill, Hex(0x05070A), nearness * nearness * 0.45f);
        const f32 meadow = 0.6f * Noise(u * 34, height * 110, 128, m_landscape.seed + ridge) +
                           0.4f * Noise(u * 90, height * 300, 512, m_landscape.seed + ridge);
        color = Mix(color, hill * (1 + (0.04f + 0.14f * nearness) * (meadow - 0.5f)), coverage);
    }
    return color;
}

Color LandscapePainter::operator()(f32 u, f32 v) const {
    const f32 height = 1 - v, depth = m_landscape.lakeHeight - height;
    if (depth <= 0) return GetLandColor(u, height);
    const f32 wave = 0.006f * std::sin(depth * 900 / (1 + depth * 12)) *
                     (0.4f + HashFraction(static_cast<u32>(v * 511), 0, m_landscape.seed));
    const Color mirrored =
        GetLandColor(Clamp(u + wave), std::min(m_landscape.lakeHeight + depth * 1.7f, 0.98f));
    return Mix(mirrored, m_landscape.sky, Clamp(0.25f + depth * 1.5f));
}

void LandscapePainter::Fill(const Brush & brush) const {
    const Box & bounds = brush.Bounds();
    const u32 width = static_cast<u32>(std::ceil(bounds.w)), height = static_cast<u32>(std::ceil(bounds.h));
    const f32 aspectRatio = static_cast<f32>(bounds.w / (2 * bounds.h)),
              visibleWidth = std::min(1.0f, aspectRatio), visibleHeight = std::min(1.0f, 1 / aspectRatio);
    Image image = ImagePaint(width, height, [&](f32 u, f32 v) {
        return (*this)((1 - visibleWidth) / 2 + u * visibleWidth,
                       (1 - visibleHeight) * 0.55f + v * visibleHeight);
    });
    cairo_surface_t * const surface = cairo_image_surface_create_for_data(
        reinterpret_cast<u8 *>(image.argb.data()), CAIRO_FORMAT_RGB24, static_cast<i32>(width),
        static_cast<i32>(height), static_cast<i32>(width * sizeof(u32)));
    cairo_set_source_surface(brush.Cairo(), surface, bounds.x, bounds.y);
    cairo_paint(brush.Cairo());
    cairo_surface_destroy(surface);
}
