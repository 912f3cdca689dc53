#include "sandbox/content/island/pictures.h"
#include <algorithm>

static constexpr f32 PI = 3.14159265f;

// --- the ground

static Paint PaintGrass(f32 u, f32 v) {
    const f32   patches = Clouds(u, v, 4, 4, 11), blades = Clouds(u, v, 64, 2, 12);
    const Paint moss = {0.13f, 0.20f, 0.07f}, fresh = {0.30f, 0.38f, 0.13f}, dry = {0.42f, 0.38f, 0.19f};
    return Mix(Mix(moss, fresh, Smooth(0.2f, 0.8f, blades)), dry, Smooth(0.55f, 0.85f, patches) * 0.7f);
}

static Paint PaintRock(f32 u, f32 v) {
    const f32 layers = Clouds(u + 0.1f * Clouds(u, v, 4, 3, 21), v, 6, 5, 22);
    const f32 cracks = std::abs(Clouds(u, v, 5, 4, 23) - 0.5f) * 2;
    return Mix({0.24f, 0.22f, 0.23f}, {0.56f, 0.51f, 0.47f}, layers) *
           (0.45f + 0.55f * Smooth(0, 0.12f, cracks));
}

static Paint PaintSand(f32 u, f32 v) {
    const f32 ripples = 0.5f + 0.5f * std::sin((v * 14 + Clouds(u, v, 3, 3, 31) * 1.6f) * 2 * PI);
    const f32 grains = Clouds(u, v, 64, 2, 32);
    return Mix({0.52f, 0.43f, 0.31f}, {0.75f, 0.65f, 0.48f}, 0.45f * ripples + 0.55f * grains);
}

// --- what stands on it

static Paint PaintStone(f32 u, f32 v) {
    const f32   grain = Clouds(u, v, 8, 5, 41), lichen = Clouds(u, v, 5, 4, 42);
    const f32   cracks = std::abs(Clouds(u, v, 3, 5, 43) - 0.5f) * 2;
    const Paint stone = Mix({0.30f, 0.30f, 0.33f}, {0.62f, 0.60f, 0.58f}, grain);
    return Mix(stone, {0.35f, 0.40f, 0.22f}, Smooth(0.58f, 0.72f, lichen) * 0.7f) *
           (0.4f + 0.6f * Smooth(0, 0.05f, cracks));
}

// How near (u, v) is to the line from a to b.
static f32 Stroke(f32 u, f32 v, const Coord2f & a, const Coord2f & b) {
    const f32 dx = b.x - a.x, dy = b.y - a.y;
    const f32 along = Clamp(((u - a.x) * dx + (v - a.y) * dy) / (dx * dx + dy * dy));
    return std::hypot(u - a.x - along * dx, v - a.y - along * dy);
}

// Four signs, one above the other, that shine out of the stones.
static Paint PaintRunes(f32 u, f32 v) {
    static constexpr struct {
        Coord2f from;
        Coord2f to;
    } STROKES[] = {
        {{0.50f, 0.06f}, {0.50f, 0.22f}}, {{0.50f, 0.06f}, {0.62f, 0.12f}}, {{0.50f, 0.13f}, {0.62f, 0.19f}},
        {{0.40f, 0.30f}, {0.40f, 0.46f}}, {{0.60f, 0.30f}, {0.60f, 0.46f}}, {{0.40f, 0.33f}, {0.60f, 0.43f}},
        {{0.50f, 0.54f}, {0.38f, 0.62f}}, {{0.50f, 0.54f}, {0.62f, 0.62f}}, {{0.38f, 0.62f}, {0.50f, 0.70f}},
        {{0.62f, 0.62f}, {0.50f, 0.70f}}, {{0.50f, 0.78f}, {0.50f, 0.94f}}, {{0.38f, 0.84f}, {0.50f, 0.78f}},
        {{0.62f, 0.84f}, {0.50f, 0.78f}}};
    f32 nearest = 1;
    for (const auto & stroke : STROKES) nearest = std::min(nearest, Stroke(u, v, stroke.from, stroke.to));
    const f32 light = Smooth(0.014f, 0.006f, nearest) + 0.35f * Smooth(0.06f, 0, nearest);
    return Paint{0.25f, 0.85f, 1.0f} * Clamp(light);
}

static Paint PaintWood(f32 u, f32 v) {
    const f32 grain = Clouds(u, v * 0.25f, 16, 4, 51), plank = 0.8f + 0.2f * Clouds(u, v, 2, 1, 52);
    return Mix({0.20f, 0.13f, 0.08f}, {0.48f, 0.33f, 0.20f}, grain) * plank;
}

static Paint PaintNeedles(f32 u, f32 v) {
    const f32 needles = Clouds(u, v * 0.5f, 32, 2, 61), shade = Clouds(u, v, 4, 3, 62);
    return Mix({0.08f, 0.18f, 0.11f}, {0.36f, 0.58f, 0.30f}, needles * 0.7f + shade * 0.3f) *
           (0.55f + 0.6f * v);
}

// A golden sun over waves on dark red.
static Paint PaintBanner(f32 u, f32 v) {
    const Paint red = {0.45f, 0.05f, 0.07f}, gold = {0.95f, 0.72f, 0.25f};
    const f32   weave = 0.9f + 0.1f * Clouds(u, v, 64, 1, 71);
    const f32   x = u - 0.5f, y = (v - 0.38f) * 1.5f, distance = std::hypot(x, y);
    const f32   rays = 0.27f + 0.06f * std::cos(std::atan2(y, x) * 12);
    f32         shape = Smooth(0.17f, 0.16f, distance);
    if (distance > 0.19f) shape = std::max(shape, Smooth(rays, rays - 0.01f, distance));
    const f32 wave = v - 0.70f - 0.02f * std::sin(u * 6 * PI);
    for (const f32 offset : {0.0f, 0.06f, 0.12f})
        shape = std::max(shape, Smooth(0.014f, 0.008f, std::abs(wave - offset)));
    const f32 border = std::min(std::min(u, 1 - u), std::min(v, 1 - v) * 1.5f);
    shape = std::max(shape, Smooth(0.05f, 0.045f, border) * Smooth(0.02f, 0.025f, border));
    return Mix(red, gold, shape) * weave;
}

// --- water and light

static f32   WaveHeight(f32 u, f32 v) { return Clouds(u, v, 6, 4, 81) + 0.35f * Clouds(v, u, 14, 2, 82); }
static Paint PaintWaves(f32 u, f32 v) {  // which way the surface leans, around one half
    constexpr f32 STEP = 1.0f / 256, STRENGTH = 0.06f;
    const f32     here = WaveHeight(u, v);
    return {0.5f + (WaveHeight(u + STEP, v) - here) / STEP * STRENGTH,
            0.5f + (WaveHeight(u, v + STEP) - here) / STEP * STRENGTH, 1};
}

static Paint PaintGlow(f32 u, f32 v) {
    const f32 light = Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2);
    return {1, 1, 1, light * light};
}

static Paint PaintSmoke(f32 u, f32 v) {
    const f32 edge = Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2.1f);
    return {1, 1, 1, Smooth(0, 0.8f, edge) * Smooth(0.15f, 0.8f, Clouds(u, v, 4, 4, 91) + 0.25f * edge)};
}

static Paint PaintRibbon(f32, f32 v) {  // bright along its middle
    const f32 light = Clamp(1 - std::abs(v - 0.5f) * 2);
    return {1, 1, 1, light * light};
}

// --- the sky

static const Coord3f SUN = {0.577f, -0.803f, 0.150f};
static const Coord3f MOON = {-0.62f, -0.62f, 0.48f};

static f32 Dot(const Coord3f & a, const Coord3f & b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// One at most in each of many cells, somewhere near its middle.
static f32 Stars(const Coord3f & direction) {
    constexpr f32 ROWS = 90;
    const f32     up = std::asin(std::min(direction.z, 1.0f)) / (PI / 2) * ROWS, row = std::floor(up);
    const f32     columns = std::floor(std::cos((row + 0.5f) / ROWS * PI / 2) * ROWS * 4) + 1;
    const f32     around = (std::atan2(direction.y, direction.x) / (2 * PI) + 0.5f) * columns;
    const u32     a = static_cast<u32>(around), b = static_cast<u32>(std::max(row, 0.0f));
    const f32     brightness = HashShare(a, b, 101);
    if (brightness < 0.94f) return 0;
    const f32 x = around - std::floor(around) - 0.3f - 0.4f * HashShare(a, b, 102);
    const f32 y = up - row - 0.3f - 0.4f * HashShare(a, b, 103);
    return Smooth(0.22f, 0, std::hypot(x, y)) * (brightness - 0.92f) * 14;
}

Paint PaintSky(const Coord3f & direction) {
    const f32 up = std::max(direction.z, 0.0f), toSun = std::max(Dot(direction, SUN), 0.0f);
    const f32 warmth = std::pow(0.5f + 0.5f * Dot(direction, {0.58f, -0.81f, 0}), 2.5f);

    const Paint zenith = {0.045f, 0.075f, 0.19f}, middle = {0.21f, 0.23f, 0.42f};
    const Paint horizon = Mix({0.40f, 0.33f, 0.45f}, {1.0f, 0.58f, 0.30f}, warmth);
    Paint       sky = Mix(Mix(horizon, middle, Smooth(0, 0.32f, up)), zenith, Smooth(0.15f, 0.85f, up));

    sky = sky + Paint{0.9f, 0.92f, 1} * (Stars(direction) * Smooth(0.3f, 0.8f, up));

    const f32 moon = Dot(direction, MOON) / std::sqrt(Dot(MOON, MOON));
    sky = sky + Paint{0.95f, 0.92f, 0.82f} *
                    (Smooth(0.99915f, 0.9994f, moon) * 0.85f + std::pow(std::max(moon, 0.0f), 400.0f) * 0.3f);

    // Clouds on a ceiling far above, lit from below on the sun's side.
    const f32   reach = 1 / (up + 0.12f), x = direction.x * reach, y = direction.y * reach;
    const f32   cover = Clouds(x / 16 + 0.5f, y / 9 + 0.5f, 16, 5, 111);
    const f32   cloud = Smooth(0.48f, 0.78f, cover) * Smooth(0.02f, 0.16f, up) * 0.85f;
    const Paint lit = Mix({0.30f, 0.27f, 0.40f}, {1.0f, 0.52f, 0.38f}, warmth * (1 - 0.6f * up));
    sky = Mix(sky, lit, cloud);

    return sky + Paint{1.0f, 0.62f, 0.30f} * (std::pow(toSun, 24.0f) * 0.45f) +
           Paint{1.0f, 0.90f, 0.70f} * Smooth(0.9994f, 0.9999f, toSun);
}

static Paint PaintSkyAround(f32 u, f32 v) {  // once around, from the zenith down to the horizon
    const f32 angle = u * 2 * PI, up = (1 - v) * PI / 2;
    return PaintSky({std::cos(angle) * std::cos(up), std::sin(angle) * std::cos(up), std::sin(up)});
}

static constexpr u32 POINTER_SIZE = 32;

// How far a point lies inside the pointer's arrow, in pixels; negative outside.
static f32 InsideArrow(f32 x, f32 y) {
    static constexpr Coord2f CORNERS[] = {{0, -0.5f},  {0, 25},     {6, 19.5f}, {10.5f, 29},
                                          {16, 26.5f}, {11.8f, 18}, {18.5f, 18}};
    f32                      nearest = POINTER_SIZE;
    bool                     isInside = false;
    for (u32 i = 0; i < ArrayLength(CORNERS); ++i) {
        const Coord2f from = CORNERS[i], to = CORNERS[(i + 1) % ArrayLength(CORNERS)];
        const Coord2f edge = {to.x - from.x, to.y - from.y}, point = {x - from.x, y - from.y};
        const f32 along = Clamp((point.x * edge.x + point.y * edge.y) / (edge.x * edge.x + edge.y * edge.y));
        nearest = std::min(nearest, std::hypot(point.x - edge.x * along, point.y - edge.y * along));
        if ((from.y > y) != (to.y > y) && point.x < edge.x * point.y / edge.y) isInside = !isInside;
    }
    return isInside ? nearest : -nearest;
}

// Gold with a ridge along its middle, in a dark rim that shows on any ground. A pointer has no soft edge.
static Paint PaintPointer(f32 u, f32 v) {
    const f32   x = u * POINTER_SIZE, y = v * POINTER_SIZE, inside = InsideArrow(x, y);
    const Paint rim = {0.12f, 0.07f, 0.03f}, lit = {1, 0.93f, 0.66f}, shaded = {0.85f, 0.6f, 0.2f};
    if (inside < 0) return {0, 0, 0, 0};
    const Paint gold = Mix(lit, shaded, Smooth(-0.7f, 0.7f, x - y * 0.47f)) * (1.05f - 0.25f * v);
    return Mix(rim, gold, Smooth(0.7f, 1.6f, inside));
}

const IslandPicture PICTURES[] = {
    {FILE_GRASS, 256, 256, PICTURE_LEVELS, PaintGrass},
    {FILE_ROCK, 256, 256, PICTURE_LEVELS, PaintRock},
    {FILE_SAND, 256, 256, PICTURE_LEVELS, PaintSand},
    {FILE_STONE, 256, 256, PICTURE_SURFACE, PaintStone},
    {FILE_RUNES, 128, 256, PICTURE_SURFACE, PaintRunes},
    {FILE_WOOD, 128, 128, PICTURE_SURFACE, PaintWood},
    {FILE_NEEDLES, 128, 128, PICTURE_SURFACE, PaintNeedles},
    {FILE_BANNER, 128, 256, PICTURE_SURFACE, PaintBanner},
    {FILE_WAVES, 256, 256, PICTURE_LEVELS, PaintWaves},
    {FILE_GLOW, 64, 64, PICTURE_LEVELS, PaintGlow},
    {FILE_SMOKE, 64, 64, PICTURE_LEVELS, PaintSmoke},
    {FILE_RIBBON, 4, 64, PICTURE_LEVELS, PaintRibbon},
    {FILE_SKY, 1024, 256, PICTURE_LEVELS, PaintSkyAround},
    {FILE_POINTER, POINTER_SIZE, POINTER_SIZE, PICTURE_LEVELS, PaintPointer},
};
const u32 PICTURE_COUNT = ArrayLength(PICTURES);
