// What lies on both maps: clouds, paper, footsteps, frontiers, pointers; and the signs of all places (signs.cpp).
#include "qv/ui/game/map/mapart.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/worldmap/signs.h"
#include <algorithm>

static f32 Far(f32 u, f32 v) { return std::hypot(u - 0.5f, v - 0.5f) * 2; }

static Color Cover(f32 u, f32 v) { return {1, 1, 1, SmoothStep(0.05f, 0.95f, (u + v) / 2)}; }

static Color Cloud(f32 u, f32 v, u32 seed) {
    const f32 mist = FractalNoise(u, v, 4, 6, seed);
    return {0.96f, 0.95f, 0.91f, 0.75f * SmoothStep(0.50f, 0.78f, mist)};
}
static Color Darker(f32 by) { return {by, by, by * 0.92f}; }
static Color Shadow(f32 u, f32 v) { return Darker(0.22f * SmoothStep(0.46f, 0.72f, FractalNoise(u, v, 3, 5, 210))); }
static Color Grain(f32 u, f32 v) { return Darker(0.10f * FractalNoise(u, v, 24, 3, 220)); }

static Color Step(f32 u, f32 v) {
    const f32 inside = SmoothStep(0.62f, 0.30f, Far(u, v));
    return {0.98f, 0.90f, 0.66f, 0.85f * inside};
}
static Color Glow(f32 u, f32 v) {
    const f32 far = Far(u, v);
    return {1, 0.9f, 0.5f, SmoothStep(0.95f, 0.70f, far) * SmoothStep(0.42f, 0.66f, far)};
}

// v = 0 is the line itself: a stroke, then hatching that fades into the country.
static Color Frontier(f32 u, f32 v, const Color & color) {
    const f32 line = SmoothStep(0.20f, 0.12f, v), hatch = std::fabs(std::sin((u * 4 + v * 1.5f) * 3.14159f));
    Color paint = Mix(color, color * 0.55f, SmoothStep(0.14f, 0.04f, v));
    paint.a =
        std::max(line * 0.95f, 0.55f * SmoothStep(1, 0.1f, v) * (0.35f + 0.65f * SmoothStep(0.55f, 0.85f, hatch)));
    return paint;
}

static void Glass(const Brush & b, bool isNearer) {  // its middle is what is meant
    b.StrokeLine({{17, 17}, {28, 28}}, OUTLINE, 6.5);
    b.StrokeLine({{17.5, 17.5}, {27, 27}}, BRONZE, 3.6);
    b.FillCircle({11, 11}, 10.5, OUTLINE);
    b.FillCircle({11, 11}, 9.3, GOLD_RIM);
    b.FillCircle({11, 11}, 7.2, {Hex(0xB9D4DC), Hex(0x6E94A4)});
    b.StrokeLine({{7, 11}, {15, 11}}, OUTLINE, 2.2);
    if (isNearer) b.StrokeLine({{11, 7}, {11, 15}}, OUTLINE, 2.2);
}

static void Hand(const Brush & b) {  // closed around the map
    b.FillRect({2, 4, 20, 17}, OUTLINE, 6);
    b.FillRect({3.2, 5.2, 17.6, 14.6}, ICON_GOLD, 5);
    for (const f64 x : {7.6, 12.0, 16.4}) b.StrokeLine({{x, 5}, {x, 11.5}}, OUTLINE, 1.2);
    b.StrokeLine({{3.5, 13}, {9, 14.5}}, OUTLINE, 1.2);
}

void ContentMake() {
    const auto paint = [](const SkinArt & art, const std::function<Color(f32, f32)> & look,
                          ImageKind kind = IMAGE_SINGLE_LEVEL) {
        ImageWrite(art.file, ImagePaint(art.dims.x, art.dims.y, look, false), kind);
    };
    paint(MAP_ART_COVER, Cover);
    paint(MAP_ART_CLOUDS, [](f32 u, f32 v) { return Cloud(u, v, 200); }, IMAGE_MIPMAPPED);
    paint(MAP_ART_CLOUDS_2, [](f32 u, f32 v) { return Cloud(u, v, 205); }, IMAGE_MIPMAPPED);
    paint(MAP_ART_SHADOWS, Shadow, IMAGE_MIPMAPPED), paint(MAP_ART_GRAIN, Grain, IMAGE_MIPMAPPED);
    paint(MAP_ART_STEP, Step), paint(MAP_ART_MARKER_GLOW, Glow);
    paint(MAP_ART_FRONTIER[0], [](f32 u, f32 v) { return Frontier(u, v, Hex(0x3C6FC4)); }, IMAGE_MIPMAPPED);
    paint(MAP_ART_FRONTIER[1], [](f32 u, f32 v) { return Frontier(u, v, Hex(0xC04030)); }, IMAGE_MIPMAPPED);
    SpriteWrite(MAP_CURSOR_DRAG, [](const Brush & b, u32) { Hand(b); });
    SpriteWrite(MAP_CURSOR_ZOOM_IN, [](const Brush & b, u32) { Glass(b, true); });
    SpriteWrite(MAP_CURSOR_ZOOM_OUT, [](const Brush & b, u32) { Glass(b, false); });
    SignsWrite();
}
