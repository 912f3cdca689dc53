// Images used by the views of agents: bars, pointers, shadows, rings, weapon trails and footprints.
#include "sandbox/builder/image.h"
#include <algorithm>

static Color GreyColor(f32 brightness, f32 alpha = 1) { return {brightness, brightness, brightness, alpha}; }

// Grey, since bars are tinted.
static Color HealthBarColor(f32 u, f32 v) {
    // Four bars: normal, selected, empty, and recently lost health.
    constexpr f32 SELECTED = 1, RECENTLY_LOST = 3;
    const f32 x = u * 256, row = std::floor(v * 4), y = (v * 4 - row) * 32;
    const f32 edgeDistance = std::min({x - 2, 254 - x, y - 2, 30 - y});
    const f32 cornerDistance =
        std::min(std::hypot(std::max(8 - x, 0.0f), std::max(std::fabs(y - 16) - 6, 0.0f)),
                 std::hypot(std::max(x - 248, 0.0f), std::max(std::fabs(y - 16) - 6, 0.0f)));
    const f32 inside = SmoothStep(-0.5f, 0.5f, edgeDistance) * SmoothStep(10, 8, cornerDistance);
    const f32 rim = SmoothStep(4, 2.5f, edgeDistance),
              brightness = 0.72f + 0.28f * SmoothStep(22, 6, y) - 0.2f * SmoothStep(18, 28, y);
    if (row == RECENTLY_LOST) return GreyColor(0.16f * (1 - rim), 0.62f * inside);
    const f32 highlight = row == SELECTED ? 0.12f * SmoothStep(4, 0, std::fabs(y - 10)) : 0;
    return GreyColor(Mix(std::min(brightness + highlight, 1.0f), 0.12f, rim), inside);
}

static Color PointerColor(f32 u, f32 v) {  // points downwards
    const f32 x = std::fabs(u - 0.5f) * 2, inside = 0.88f - v - x * 0.62f, above = v - 0.18f - x * 0.2f;
    const f32 depth = std::min(inside * 1.2f, above * 2.2f);
    return GreyColor(
        Mix(0.1f, 0.78f + 0.22f * SmoothStep(0.1f, -0.1f, u - 0.5f), SmoothStep(0.06f, 0.10f, depth)),
        SmoothStep(0, 0.04f, depth));
}

// A blurred shadow for agents without a real one. Shifted to the east, away from the sun.
static Color ShadowColor(f32 u, f32 v) {
    return GreyColor(SmoothStep(1, 0.85f, std::hypot((u - 0.51f) / 0.485f, (v - 0.5f) / 0.485f)));
}

enum RingKind {
    FRIENDLY,
    HOSTILE
};
static Color TargetRingColor(f32 u, f32 v, RingKind kind) {
    constexpr f32 RADIUS = 0.8f;  // relative to the agent's, which has room for its shadow
    const f32 x = u - 0.5f, y = v - 0.5f, distance = std::hypot(x, y) * 2, angle = std::atan2(y, x);
    const f32 band = SmoothStep(0.05f, 0.02f, std::fabs(distance - RADIUS)),
              halo = 0.35f * SmoothStep(0.3f, 0, std::fabs(distance - RADIUS));
    const f32 teeth = kind == HOSTILE ? SmoothStep(0.12f, 0.08f, std::fabs(distance - RADIUS + 0.12f)) *
                                            SmoothStep(0.6f, 0.75f, std::cos(angle * 4))
                                      : 0;
    return GreyColor(1, std::min(std::max({band, halo * SmoothStep(1, 0.95f, distance), teeth}), 1.0f));
}

// The trail of a weapon: a bright edge at the tip, and thin streaks that fade towards the hilt. u: along the
// movement; v: from the tip to the hilt.
enum TrailKind {
    PLAIN,
    FIRE
};
static Color WeaponTrailColor(f32 u, f32 v, TrailKind kind) {
    const bool isFire = kind == FIRE;
    const f32 streaks =
        SmoothStep(0.4f, 0.75f, FractalNoise(u, v * (isFire ? 0.6f : 2), 4, 3, isFire ? 5 : 9));
    const f32 edge = SmoothStep(0, 0.05f, v) * SmoothStep(0.25f, 0.08f, v),
              heat = std::max(edge, (1 - v) * (1 - v) * SmoothStep(0, 0.05f, v) * (0.3f + 0.7f * streaks));
    // Skills turn the hue of the plain trail by 126 degrees: from blue to gold.
    if (!isFire) return {0.6f + 0.3f * heat * heat, 0.55f + 0.35f * heat * heat, 1, heat};
    return {1, 0.35f + 0.6f * heat * heat, 0.1f + 0.5f * heat * heat * heat, heat};
}

// Height of a footprint's ground: a sole and a heel, with the toes at the top. The slopes are gentle, otherwise only
// the outline would be visible.
static f32 FootprintHeight(f32 u, f32 v, f32 column, f32 row) {
    const f32 x = (u * 4 - column) * 2 - 1, y = (v * 2 - row) * 2 - 1;
    const f32 width = column >= 2 ? 0.56f : 0.68f;  // a woman's or a man's
    const auto ellipse = [=](f32 cx, f32 cy, f32 rx, f32 ry) {
        return 1 - std::hypot((x - cx) / (rx * width), (y - cy) / ry);
    };
    const f32 sole = std::max(ellipse(0, -0.30f, 1, 0.46f), ellipse(0.16f, -0.46f, 0.76f, 0.42f)),
              heel = ellipse(0.02f, 0.56f, 0.74f, 0.30f);
    // Of two variants, the second one has no print of the arch.
    const f32 arch = static_cast<u32>(column) & 1 ? -1 : ellipse(-0.12f, 0.14f, 0.5f, 0.5f) - 0.3f;
    const f32 depth = std::max({sole, heel, arch}), grain = Noise(u * 32, v * 32, 32, 3) - 0.5f;
    return 0.015f * SmoothStep(0.25f, 0, std::fabs(depth + 0.2f)) - 0.17f * SmoothStep(-0.1f, 0.85f, depth) +
           0.04f * grain * SmoothStep(-0.1f, 0.2f, depth);
}

// Half grey leaves the ground unchanged; darker texels are pressed in, brighter ones are pushed up.
static Color FootprintColor(f32 u, f32 v) {
    const f32 row = std::floor(v * 2), strength = row ? 0.4f : 1;
    return GreyColor(0.5f + strength * FootprintHeight(u, v, std::floor(u * 4), row));
}
// A normal map: red and green are the slopes across and along the print, 0.5 if flat. Blue: depth, greatest in ash.
static Color FootprintNormalColor(f32 u, f32 v) {
    constexpr f32 STEP = 1.0f / 256, MAX_SLOPE = 2.5f, CELL_U = 8, CELL_V = 4;
    const f32 column = std::floor(u * 4), row = std::floor(v * 2);  // row 1: soft ground
    const f32 riseAcross =
                  FootprintHeight(u + STEP, v, column, row) - FootprintHeight(u - STEP, v, column, row),
              riseAlong =
                  FootprintHeight(u, v + STEP, column, row) - FootprintHeight(u, v - STEP, column, row);
    const auto encodeSlope = [](f32 rise, f32 cell) {
        return 0.503f + std::clamp(rise / (2 * STEP * cell * MAX_SLOPE), -1.0f, 1.0f) * 0.5f;
    };
    return {encodeSlope(riseAcross, CELL_U), encodeSlope(riseAlong, CELL_V), row ? 1 : 0.1f, 1};
}

void ContentWriteAll() {
    constexpr u32 HEALTH_BAR_FILE = 95099, POINTER_FILE = 104587, SHADOW_FILE = 9087,
                  HOSTILE_RING_FILE = 9089, FRIENDLY_RING_FILE = 9091, WEAPON_TRAIL_FILE = 9192,
                  FIRE_TRAIL_FILE = 85014, FOOTPRINT_FILE = 87548, FOOTPRINT_NORMAL_FILE = 191423;
    ImageWrite(HEALTH_BAR_FILE, ImagePaint(256, 128, HealthBarColor));
    ImageWrite(POINTER_FILE, ImagePaint(64, 64, PointerColor));
    ImageWrite(SHADOW_FILE, ImagePaint(64, 64, ShadowColor));
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    ImageWrite(HOSTILE_RING_FILE,
               ImagePaint(128, 128, [](f32 u, f32 v) { return TargetRingColor(u, v, HOSTILE); }),
               IMAGE_MIPMAPPED);
    ImageWrite(FRIENDLY_RING_FILE,
               ImagePaint(128, 128, [](f32 u, f32 v) { return TargetRingColor(u, v, FRIENDLY); }),
               IMAGE_MIPMAPPED);
    ImageWrite(WEAPON_TRAIL_FILE,
               ImagePaint(128, 64, [](f32 u, f32 v) { return WeaponTrailColor(u, v, PLAIN); }),
               IMAGE_MIPMAPPED);
    ImageWrite(FIRE_TRAIL_FILE,
               ImagePaint(128, 64, [](f32 u, f32 v) { return WeaponTrailColor(u, v, FIRE); }),
               IMAGE_MIPMAPPED);
    ImageWrite(FOOTPRINT_FILE, ImagePaint(256, 256, FootprintColor), IMAGE_MIPMAPPED);
    ImageWrite(FOOTPRINT_NORMAL_FILE, ImagePaint(256, 256, FootprintNormalColor, IMAGE_NOT_DITHERED),
               IMAGE_MIPMAPPED);
}
