// Shared by both maps: clouds, paper, footsteps, frontiers and cursors, and the icons of locations (icons.cpp).
#include "qv/ui/game/map/mapart.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/worldmap/icons.h"
#include <algorithm>

static f32 DistanceFromCentre(f32 u, f32 v) { return std::hypot(u - 0.5f, v - 0.5f) * 2; }

static Color UnexploredColor(f32 u, f32 v) { return {1, 1, 1, SmoothStep(0.05f, 0.95f, (u + v) / 2)}; }

static Color CloudColor(f32 u, f32 v, u32 seed) {
    const f32 density = FractalNoise(u, v, 4, 6, seed);
    return {0.96f, 0.95f, 0.91f, 0.75f * SmoothStep(0.50f, 0.78f, density)};
}
static Color WarmGrey(f32 brightness) { return {brightness, brightness, brightness * 0.92f}; }
static Color CloudShadowColor(f32 u, f32 v) {
    return WarmGrey(0.22f * SmoothStep(0.46f, 0.72f, FractalNoise(u, v, 3, 5, 210)));
}
static Color PaperGrainColor(f32 u, f32 v) { return WarmGrey(0.10f * FractalNoise(u, v, 24, 3, 220)); }

static Color FootstepColor(f32 u, f32 v) {
    const f32 inside = SmoothStep(0.62f, 0.30f, DistanceFromCentre(u, v));
    return {0.98f, 0.90f, 0.66f, 0.85f * inside};
}
static Color MarkerGlowColor(f32 u, f32 v) {
    const f32 distance = DistanceFromCentre(u, v);
    return {1, 0.9f, 0.5f, SmoothStep(0.95f, 0.70f, distance) * SmoothStep(0.42f, 0.66f, distance)};
}

// A solid stroke along the border, then hatching that fades out.
static Color FrontierColor(f32 u, f32 borderDistance, const Color & color) {
    const f32 borderLine = SmoothStep(0.20f, 0.12f, borderDistance),
              hatching = std::fabs(std::sin((u * 4 + borderDistance * 1.5f) * 3.14159f));
    Color result = Mix(color, color * 0.55f, SmoothStep(0.14f, 0.04f, borderDistance));
    result.a = std::max(borderLine * 0.95f, 0.55f * SmoothStep(1, 0.1f, borderDistance) *
                                                (0.35f + 0.65f * SmoothStep(0.55f, 0.85f, hatching)));
    return result;
}

enum Zoom {
    ZOOM_OUT,
    ZOOM_IN
};

static void PaintMagnifier(const Brush & brush, Zoom zoom) {  // its centre is the hotspot
    brush.StrokeLine({{17, 17}, {28, 28}}, OUTLINE, 6.5);
    brush.StrokeLine({{17.5, 17.5}, {27, 27}}, BRONZE, 3.6);
    brush.FillCircle({11, 11}, 10.5, OUTLINE);
    brush.FillCircle({11, 11}, 9.3, GOLD_RIM);
    brush.FillCircle({11, 11}, 7.2, {Hex(0xB9D4DC), Hex(0x6E94A4)});
    brush.StrokeLine({{7, 11}, {15, 11}}, OUTLINE, 2.2);
    if (zoom == ZOOM_IN) brush.StrokeLine({{11, 7}, {11, 15}}, OUTLINE, 2.2);
}

static void PaintHand(const Brush & brush) {  // a closed hand
    brush.FillRect({2, 4, 20, 17}, OUTLINE, 6);
    brush.FillRect({3.2, 5.2, 17.6, 14.6}, ICON_GOLD, 5);
    for (const f64 x : {7.6, 12.0, 16.4}) brush.StrokeLine({{x, 5}, {x, 11.5}}, OUTLINE, 1.2);
    brush.StrokeLine({{3.5, 13}, {9, 14.5}}, OUTLINE, 1.2);
}

void ContentWriteAll() {
    const auto writeImage = [](const SkinArt & art, const std::function<Color(f32, f32)> & colorAt,
                               ImageKind kind = IMAGE_SINGLE_LEVEL) {
        ImageWrite(art.file, ImagePaint(art.dims.x, art.dims.y, colorAt, IMAGE_NOT_DITHERED), kind);
    };
    writeImage(MAP_ART_COVER, UnexploredColor);
    writeImage(MAP_ART_CLOUDS, [](f32 u, f32 v) { return CloudColor(u, v, 200); }, IMAGE_MIPMAPPED);
    writeImage(MAP_ART_CLOUDS_2, [](f32 u, f32 v) { return CloudColor(u, v, 205); }, IMAGE_MIPMAPPED);
    writeImage(MAP_ART_SHADOWS, CloudShadowColor, IMAGE_MIPMAPPED),
        writeImage(MAP_ART_GRAIN, PaperGrainColor, IMAGE_MIPMAPPED);
    writeImage(MAP_ART_STEP, FootstepColor), writeImage(MAP_ART_MARKER_GLOW, MarkerGlowColor);
    writeImage(
        MAP_ART_FRONTIER[0], [](f32 u, f32 v) { return FrontierColor(u, v, Hex(0x3C6FC4)); },
        IMAGE_MIPMAPPED);
    writeImage(
        MAP_ART_FRONTIER[1], [](f32 u, f32 v) { return FrontierColor(u, v, Hex(0xC04030)); },
        IMAGE_MIPMAPPED);
    SpriteWrite(MAP_CURSOR_DRAG, [](const Brush & brush, u32) { PaintHand(brush); });
    SpriteWrite(MAP_CURSOR_ZOOM_IN, [](const Brush & brush, u32) { PaintMagnifier(brush, ZOOM_IN); });
    SpriteWrite(MAP_CURSOR_ZOOM_OUT, [](const Brush & brush, u32) { PaintMagnifier(brush, ZOOM_OUT); });
    WriteLocationIcons();
}
