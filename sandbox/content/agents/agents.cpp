// What the views of agents draw beside their models: bars, pointers, shadows, rings, streaks and footprints.
#include "sandbox/builder/picture.h"
#include <algorithm>

static Color Gray(f32 light, f32 alpha = 1) { return {light, light, light, alpha}; }

// Four bars, one below the other: as it is, selected, none, and what is lost. Grey, to take any colour.
static Color Bar(f32 u, f32 v) {
    const f32 x = u * 256, row = std::floor(v * 4), y = (v * 4 - row) * 32;
    const f32 edge = std::min({x - 2, 254 - x, y - 2, 30 - y});
    const f32 corner = std::min(std::hypot(std::max(8 - x, 0.0f), std::max(std::fabs(y - 16) - 6, 0.0f)),
                                std::hypot(std::max(x - 248, 0.0f), std::max(std::fabs(y - 16) - 6, 0.0f)));
    const f32 inside = SmoothStep(-0.5f, 0.5f, edge) * SmoothStep(10, 8, corner);
    const f32 rim = SmoothStep(4, 2.5f, edge),
              light = 0.72f + 0.28f * SmoothStep(22, 6, y) - 0.2f * SmoothStep(18, 28, y);
    if (row == 3) return Gray(0.16f * (1 - rim), 0.62f * inside);
    const f32 gleam = row == 1 ? 0.12f * SmoothStep(4, 0, std::fabs(y - 10)) : 0;
    return Gray(Mix(std::min(light + gleam, 1.0f), 0.12f, rim), inside);
}

static Color Pointer(f32 u, f32 v) {  // downward
    const f32 x = std::fabs(u - 0.5f) * 2, inside = 0.88f - v - x * 0.62f, above = v - 0.18f - x * 0.2f;
    const f32 depth = std::min(inside * 1.2f, above * 2.2f);
    return Gray(Mix(0.1f, 0.78f + 0.22f * SmoothStep(0.1f, -0.1f, u - 0.5f), SmoothStep(0.06f, 0.10f, depth)),
                SmoothStep(0, 0.04f, depth));
}

// Below people who have no shadow of their own shape. It reaches out on the side that the sun does not see, the east.
static Color Blob(f32 u, f32 v) {
    return Gray(SmoothStep(1, 0.66f, std::hypot((u - 0.52f) / 0.47f, (v - 0.5f) / 0.47f)));
}

static Color Ring(f32 u, f32 v, bool isOfFoe) {
    const f32 x = u - 0.5f, y = v - 0.5f, far = std::hypot(x, y) * 2, turn = std::atan2(y, x);
    const f32 band = SmoothStep(0.05f, 0.02f, std::fabs(far - 0.86f)),
              halo = 0.35f * SmoothStep(0.3f, 0, std::fabs(far - 0.86f));
    const f32 teeth =
        isOfFoe ? SmoothStep(0.12f, 0.08f, std::fabs(far - 0.74f)) * SmoothStep(0.6f, 0.75f, std::cos(turn * 4)) : 0;
    return Gray(1, std::min(std::max({band, halo * SmoothStep(1, 0.95f, far), teeth}), 1.0f));
}

// u along the way, v from the point of the blade to its hilt.
static Color Streak(f32 u, f32 v, bool isFire) {
    const f32 body = SmoothStep(0, 0.08f, v) * SmoothStep(1, 0.15f, v);
    const f32 strands = 0.55f + 0.45f * FractalNoise(u, v * (isFire ? 0.5f : 0.12f), 4, 3, isFire ? 5 : 9);
    const f32 heat = body * strands;
    if (!isFire)
        return {0.8f + 0.2f * heat, 0.28f + 0.3f * heat * heat, 0.25f + 0.3f * heat * heat,
                heat * 0.9f};  // red turns to any
    return {1, 0.35f + 0.6f * heat * heat, 0.1f + 0.5f * heat * heat * heat, heat};
}

// A broad sole and a heel, toes up: how high the ground is after the step. Its sides lean gently, else one sees their
// outline alone.
static f32 Trodden(f32 u, f32 v, f32 column, f32 row) {
    const f32 x = (u * 4 - column) * 2 - 1, y = (v * 2 - row) * 2 - 1;
    const f32 wide = column >= 2 ? 0.56f : 0.68f;  // a woman's, a man's
    const auto egg = [=](f32 cx, f32 cy, f32 rx, f32 ry) {
        return 1 - std::hypot((x - cx) / (rx * wide), (y - cy) / ry);
    };
    const f32 sole = std::max(egg(0, -0.30f, 1, 0.46f), egg(0.16f, -0.46f, 0.76f, 0.42f)),
              heel = egg(0.02f, 0.56f, 0.74f, 0.30f);
    const f32 arch = static_cast<u32>(column) & 1 ? -1 : egg(-0.12f, 0.14f, 0.5f, 0.5f) - 0.3f;
    const f32 depth = std::max({sole, heel, arch}), grain = Noise(u * 32, v * 32, 32, 3) - 0.5f;
    return 0.015f * SmoothStep(0.25f, 0, std::fabs(depth + 0.2f)) - 0.17f * SmoothStep(-0.1f, 0.85f, depth) +
           0.04f * grain * SmoothStep(-0.1f, 0.2f, depth);
}

// Grey changes nothing: darker is pressed in, lighter is pushed up around it.
static Color Print(f32 u, f32 v) {
    const f32 row = std::floor(v * 2), strength = row ? 0.4f : 1;
    return Gray(0.5f + strength * Trodden(u, v, std::floor(u * 4), row));
}
// Red: how it rises across the print, green: along it, half: not at all. Blue: how high; ash is deep.
static Color PrintLeaning(f32 u, f32 v) {
    constexpr f32 STEP = 1.0f / 256, STEEPEST = 2.5f, CELL_U = 8, CELL_V = 4;
    const f32 column = std::floor(u * 4), row = std::floor(v * 2);
    const f32 across = Trodden(u + STEP, v, column, row) - Trodden(u - STEP, v, column, row),
              along = Trodden(u, v + STEP, column, row) - Trodden(u, v - STEP, column, row);
    const auto lean = [](f32 rise, f32 cell) {
        return 0.503f + std::clamp(rise / (2 * STEP * cell * STEEPEST), -1.0f, 1.0f) * 0.5f;
    };
    return {lean(across, CELL_U), lean(along, CELL_V), row ? 1 : 0.1f, 1};
}

void ContentMake() {
    ImageWrite(95099, ImagePaint(256, 128, Bar));
    ImageWrite(104587, ImagePaint(64, 64, Pointer));
    ImageWrite(9087, ImagePaint(64, 64, Blob));
    ContentUseSet(CONTENT_BASE);
    ImageWrite(9089, ImagePaint(128, 128, [](f32 u, f32 v) { return Ring(u, v, true); }), IMAGE_MIPMAPPED);
    ImageWrite(9091, ImagePaint(128, 128, [](f32 u, f32 v) { return Ring(u, v, false); }), IMAGE_MIPMAPPED);
    ImageWrite(9192, ImagePaint(128, 64, [](f32 u, f32 v) { return Streak(u, v, false); }), IMAGE_MIPMAPPED);
    ImageWrite(85014, ImagePaint(128, 64, [](f32 u, f32 v) { return Streak(u, v, true); }), IMAGE_MIPMAPPED);
    ImageWrite(87548, ImagePaint(256, 256, Print), IMAGE_MIPMAPPED);
    ImageWrite(191423, ImagePaint(256, 256, PrintLeaning, false), IMAGE_MIPMAPPED);
}
