// The compass: its border, buttons, flags, and the icons on its map.
#include "qv/ui/game/compass/compassart.h"
#include "sandbox/builder/brush.h"
#include "sandbox/content/compass/files.h"
#include <algorithm>

constexpr f32 MAP_RADIUS = 0.8125f;  // radius of the map, relative to half the image

static f32 DistanceFromCentre(f32 u, f32 v) { return std::hypot(u - 0.5f, v - 0.5f) * 2; }
// 1 within `halfWidth` of the middle, 0 outside, with smooth edges
static f32 SmoothBand(f32 value, f32 centre, f32 halfWidth, f32 softness) {
    return SmoothStep(halfWidth + softness, halfWidth, std::fabs(value - centre));
}

// --- face

// shading of a round bronze ring, lit from above
static Color ShadeBronzeRing(f32 u, f32 v, f32 distance, f32 innerRadius, f32 outerRadius) {
    const f32 position = (distance - (innerRadius + outerRadius) / 2) / ((outerRadius - innerRadius) / 2);
    const f32 upwards = (0.5f - v) / std::max(distance / 2, 0.01f);
    const f32 brightness = Clamp(0.45f + 0.35f * position * upwards +
                                 0.25f * SmoothStep(0.6f, 0, std::fabs(position - 0.3f * upwards)));
    return Mix(Hex(0x2E2413), Hex(0xE9CF92), brightness);
}

static Color BorderColor(f32 u, f32 v) {  // narrow, since the buttons are close below it
    const f32 distance = DistanceFromCentre(u, v), band = SmoothBand(distance, 0.856f, 0.044f, 0.012f);
    Color color = ShadeBronzeRing(u, v, distance, 0.812f, 0.900f);
    color = Mix(color, Hex(0x171B22), SmoothBand(distance, 0.856f, 0.016f, 0.008f) * 0.9f);
    color.a = std::max(band, 0.5f * SmoothBand(distance, 0.905f, 0.012f, 0.014f));
    return color;
}

// The points of the compass: a golden one in the north, and three small ones.
static Color CompassPointColor(f32 u, f32 v) {
    const f32 x = u - 0.5f, y = 0.5f - v, distance = DistanceFromCentre(u, v), angle = std::atan2(x, y);
    const f32 quarter = angle / 1.5707963f,
              offset = std::fabs(quarter - std::round(quarter)) * 1.5707963f * distance;
    const bool isNorth = std::fabs(angle) < 0.7f;
    const f32 size = isNorth ? 0.075f : 0.035f;
    const f32 position = isNorth ? (distance - 0.875f) / 0.085f : (distance - 0.856f) / 0.035f;
    const f32 inside = size * (1 - std::fabs(position)) - offset;
    Color color = isNorth ? Mix(Hex(0xFFF0C4), Hex(0xC8963C), SmoothStep(-0.02f, 0.05f, x)) : Hex(0xD9BE7C);
    color = Mix(Hex(0x1A1208), color, SmoothStep(0.002f, 0.014f, inside));
    color.a = SmoothStep(-0.004f, 0.002f, inside);
    return color;
}

static Color MapShadeColor(f32 u, f32 v) {  // blended over the map: 0.5 leaves it unchanged
    const f32 distance = DistanceFromCentre(u, v);
    if (distance > MAP_RADIUS + 0.01f) return {0.5f, 0.5f, 0.5f};
    const f32 brightness = 0.5f + 0.05f * SmoothStep(0.7f, 0, std::hypot(u - 0.42f, v - 0.36f) * 2) -
                           0.14f * SmoothStep(0.55f, MAP_RADIUS, distance) -
                           0.08f * SmoothStep(MAP_RADIUS - 0.05f, MAP_RADIUS, distance);
    return {brightness, brightness, brightness * 0.98f};
}

static Color UnexploredColor(f32 u, f32 v) {
    const f32 weave = FractalNoise(u, v, 4, 3, 5);
    return Mix(Hex(0x1B2027), Hex(0x2A313B), weave);
}

// --- icons

// White with a dark edge. ringWidth: 0 for a disc
static Color DotColor(f32 u, f32 v, f32 radius, f32 ringWidth) {
    const f32 distance = DistanceFromCentre(u, v),
              bodyWeight = ringWidth > 0 ? SmoothBand(distance, radius - ringWidth / 2, ringWidth / 2, 0.1f)
                                         : SmoothStep(radius + 0.06f, radius - 0.08f, distance);
    const f32 outlineWeight = SmoothStep(radius + 0.26f, radius + 0.08f, distance);
    Color color = Mix({0.05f, 0.05f, 0.05f}, WHITE, bodyWeight);
    color.a = std::max(bodyWeight, ringWidth > 0 ? 0 : outlineWeight * 0.85f);
    return color;
}
static Color DotsColor(f32 u, f32 v) {
    if (v > 0.5f) return {1, 1, 1, 0};
    return u < 0.5f ? DotColor(u * 2, v * 2, 0.62f, 0) : DotColor(u * 2 - 1, v * 2, 0.72f, 0.34f);
}
static Color WhiteWithAlpha(f32 opacity) { return {1, 1, 1, Clamp(opacity)}; }

static Color QuestIconColor(f32 u, f32 v) {
    const bool isArrow = u > 0.5f;
    const f32 x = (isArrow ? u * 2 - 1 : u * 2) - 0.5f, y = 0.5f - v;
    f32 inside;  // distance from the edge, positive inside
    if (isArrow) {
        inside = std::min({0.42f - x - std::fabs(y) * 1.25f, x + 0.34f, 0.4f - std::fabs(y)});
    } else {  // a star with four points, which fills the image: it is only some ten pixels wide on the screen
        const f32 distance = std::hypot(x, y), angle = std::atan2(y, x);
        inside = 0.25f + 0.23f * std::pow(std::fabs(std::cos(2 * angle)), 2.0f) - distance;
    }
    Color color = Mix(Hex(0x2A1A04), Mix(Hex(0xFFB42E), Hex(0xFFF6C0), Clamp(0.5f + y)),
                      SmoothStep(0.02f, 0.06f, inside));
    color.a = SmoothStep(-0.02f, 0.03f, inside);
    return color;
}
static Color BurstColor(f32 u, f32 v) {
    const f32 x = std::fabs(u - 0.5f) * 2, y = std::fabs(v - 0.5f) * 2;
    const f32 brightness =
        std::pow(Clamp(1 - x), 2.0f) * std::exp(-y * 14) + std::pow(Clamp(1 - y), 2.0f) * std::exp(-x * 14);
    return WhiteWithAlpha(brightness + 0.5f * std::pow(Clamp(1 - DistanceFromCentre(u, v)), 3.0f));
}

static void PaintArrow(const Brush & brush, const Gradient & face) {  // points up
    brush.FillPolygon({{16, 3}, {27, 28}, {16, 22}, {5, 28}}, OUTLINE);
    brush.FillPolygon({{16, 6.5}, {24.5, 25.5}, {16, 20.5}, {7.5, 25.5}}, face);
}

// --- flags

constexpr Gradient FLAG_COLORS[] = {{Hex(0xFFE08A), Hex(0xC08A24)},
                                    {Hex(0xF0756A), Hex(0x9C2A24)},
                                    {Hex(0x8FDB7F), Hex(0x357A2E)},
                                    {Hex(0x86B8F2), Hex(0x2B5AA0)}};

// Paints a flag with its foot at this point. The number of bars identifies its owner without colours: 0 is the party's, 1
// that of the first hero.
static void PaintFlag(const Brush & brush, const Point & foot, f64 size, u32 barCount, const Gradient & cloth,
                      f32 opacity = 1) {
    const auto pointAt = [&](f64 x, f64 y) { return Point{foot.x + x * size, foot.y - y * size}; };
    brush.StrokeLine({pointAt(0, 0), pointAt(0, 1)}, Fade(OUTLINE, opacity), size * 0.17);
    brush.FillPolygon({pointAt(-0.06, 1.04), pointAt(0.86, 0.79), pointAt(-0.06, 0.44)},
                      Fade(Gradient(OUTLINE), opacity));
    brush.FillPolygon({pointAt(0.02, 0.95), pointAt(0.70, 0.78), pointAt(0.02, 0.54)}, Fade(cloth, opacity));
    for (u32 bar = 0; bar < barCount; ++bar) {
        const f64 x = 0.11 + 0.19 * bar;
        brush.StrokeLine({pointAt(x, 0.93 - 0.25 * x), pointAt(x, 0.57 + 0.35 * x)},
                         Fade(ICON_GOLD.top, opacity), size * 0.065);
    }
    brush.StrokeLine({pointAt(0, 0.04), pointAt(0, 0.98)}, Fade(GOLD, opacity), size * 0.08);
}

// The buttons' cells overlap. Each button is in the part of its cell that lies on the ring.
static void PaintButton(const Brush & brush, u32 cell) {
    constexpr Point CENTRES[] = {{30, 35}, {32, 42}, {32, 42}, {30, 31}}, CLEAR_CENTRE = {43, 22};
    const bool isClear = cell >= COMPASS_BUTTON_CLEAR;
    const u32 flag = cell % 4, state = cell - flag;
    const bool isHovered = state == COMPASS_BUTTON_HOVERED || state == COMPASS_BUTTON_PLACED_HOVERED ||
                           cell == COMPASS_BUTTON_CLEAR_HOVERED;
    const bool isPlaced = state == COMPASS_BUTTON_PLACED || state == COMPASS_BUTTON_PLACED_HOVERED;
    const bool isDisabled = state == COMPASS_BUTTON_DISABLED || cell == COMPASS_BUTTON_CLEAR_DISABLED;
    const Point position = isClear ? CLEAR_CENTRE : CENTRES[flag];
    const f64 radius = isClear ? 11 : 14;
    if (isHovered) brush.FillGlow(position, radius + 6, Hex(0xFFE9B0, 0.6f));
    if (state == COMPASS_BUTTON_PLACING && !isClear)
        brush.FillGlow(position, radius + 7, Hex(0xFFC050, 0.9f));
    brush.FillCircle(position, radius, OUTLINE);
    brush.FillCircle(position, radius - 1, isDisabled ? DISABLED_RIM : isHovered ? GOLD_RIM : BRONZE_RIM);
    brush.FillCircle(position, radius - 2.5,
                     isPlaced     ? PRESSED_FACE
                     : isDisabled ? DISABLED_FACE
                                  : RAISED_FACE);
    if (isClear) {
        const Color crossColor = isDisabled ? Hex(0x6B6E73) : Hex(0xE8705F);
        brush.StrokeLine({{position.x - 4, position.y - 4}, {position.x + 4, position.y + 4}}, crossColor,
                         2.6);
        brush.StrokeLine({{position.x - 4, position.y + 4}, {position.x + 4, position.y - 4}}, crossColor,
                         2.6);
    } else {
        PaintFlag(brush, {position.x - 5, position.y + 8.5}, 17, flag,
                  isDisabled ? DISABLED_RIM : FLAG_COLORS[flag], isPlaced ? 0.55f : 1);
    }
}

// The plate below the buttons, around the lower half of the compass.
static Color ButtonPlateColor(f32 u, f32 v) {
    const f32 x = u - 0.5f, y = 0.5f - v, distance = std::hypot(x, y),
              sineOfAngle = x / std::max(distance, 0.01f);
    const f32 sectorMask = SmoothStep(-0.62f, -0.56f, sineOfAngle) * SmoothStep(0.93f, 0.87f, sineOfAngle) *
                           SmoothStep(0, -0.02f, y);
    const f32 body = SmoothStep(0.066f, 0.060f, std::fabs(distance - 0.42f)) * sectorMask;
    const f32 rim = SmoothStep(0.048f, 0.054f, std::fabs(distance - 0.42f));
    Color color =
        Mix(Mix(Hex(0x2B323C), Hex(0x14181E), Clamp((0.42f - distance) * 8 + 0.5f)), Hex(0x8A7346), rim);
    color.a = body * 0.95f;
    return color;
}

// --- markers

static void WriteMarker(u32 fileId, const std::function<void(const Brush &)> & paintIcon) {
    SpriteWrite(SkinStretched(fileId, {32, 32}), [&](const Brush & brush, u32) {
        brush.FillCircle({16, 16}, 14, OUTLINE);
        brush.FillCircle({16, 16}, 13, BRONZE_RIM);
        brush.FillCircle({16, 16}, 11, {Hex(0x2E3948), Hex(0x161B22)});
        paintIcon(brush);
    });
}

static void WriteIcons() {
    const auto writeIcon = [](const SkinArt & art, Color (*colorAt)(f32, f32),
                              ImageKind kind = IMAGE_SINGLE_LEVEL) {
        ImageWrite(art.file, ImagePaint(art.dims.x, art.dims.y, colorAt, IMAGE_NOT_DITHERED), kind);
    };
    writeIcon(COMPASS_ART_RIM, BorderColor, IMAGE_MIPMAPPED),
        writeIcon(COMPASS_ART_ROSE, CompassPointColor, IMAGE_MIPMAPPED);
    writeIcon(COMPASS_ART_SHADE, MapShadeColor),
        writeIcon(COMPASS_ART_UNKNOWN, UnexploredColor, IMAGE_COMPRESSED);
    writeIcon(COMPASS_ART_BUTTON_RING, ButtonPlateColor, IMAGE_MIPMAPPED);
    writeIcon(COMPASS_ART_DOTS, DotsColor), writeIcon(COMPASS_ART_QUEST, QuestIconColor),
        writeIcon(COMPASS_ART_BURST, BurstColor);
    writeIcon(COMPASS_ART_TARGET, [](f32 u, f32 v) {
        return WhiteWithAlpha(SmoothBand(DistanceFromCentre(u, v), 0.82f, 0.05f, 0.12f));
    });
    writeIcon(COMPASS_ART_PING, [](f32 u, f32 v) {
        return WhiteWithAlpha(SmoothStep(0.5f, 0.3f, DistanceFromCentre(u, v)) +
                              0.6f * std::pow(Clamp(1 - DistanceFromCentre(u, v)), 1.5f));
    });
    writeIcon(COMPASS_ART_WAVE, [](f32 u, f32 v) {
        const f32 distance = DistanceFromCentre(u, v);
        return WhiteWithAlpha(0.8f * SmoothStep(0.55f, 0.9f, distance) * SmoothStep(0.98f, 0.92f, distance));
    });
    SpriteWrite(COMPASS_ART_ARROW, [](const Brush & brush, u32) { PaintArrow(brush, ICON_GOLD); });
    SpriteWrite(COMPASS_ART_ARROW_OTHER,
                [](const Brush & brush, u32) { PaintArrow(brush, {Hex(0xBFE0FF), Hex(0x4F86C0)}); });
}

void ContentWriteAll() {
    WriteIcons();
    SpriteWrite(COMPASS_ART_BUTTONS, PaintButton);
    SpriteWrite(COMPASS_ART_FLAGS, [](const Brush & brush, u32 cell) {
        if (cell >= 4) brush.StrokeCircle({16, 16}, 14.5, GOLD_RIM, 2);  // as shown on the map
        PaintFlag(brush, {16 + COMPASS_FLAG_ANCHOR.x, 16 - COMPASS_FLAG_ANCHOR.y}, 23, cell % 4,
                  FLAG_COLORS[cell % 4]);
    });
    const auto cursor = [](const SkinArt & art, u32 flag) {
        SpriteWrite(
            art, [=](const Brush & brush, u32) { PaintFlag(brush, {8, 30}, 26, flag, FLAG_COLORS[flag]); });
    };
    cursor(COMPASS_CURSOR_PARTY, 0);
    for (u32 hero = 0; hero < 3; ++hero) cursor(COMPASS_CURSOR_HERO[hero], hero + 1);

    WriteMarker(MARKER_SQUARE, [](const Brush & brush) {  // market stalls
        brush.FillPolygon({{8, 14}, {16, 8}, {24, 14}}, {Hex(0xF0756A), Hex(0x9C2A24)});
        brush.FillRect({10, 14, 12, 8}, ICON_GOLD);
    });
    WriteMarker(MARKER_GATE, [](const Brush & brush) {
        brush.FillRect({9, 9, 4, 14}, ICON_GOLD), brush.FillRect({19, 9, 4, 14}, ICON_GOLD),
            brush.FillRect({9, 9, 14, 4}, ICON_GOLD);
    });
    WriteMarker(MARKER_QUAY, [](const Brush & brush) {  // an anchor
        brush.StrokeCircle({16, 9.5}, 2.6, ICON_GOLD, 1.6);
        brush.StrokeLine({{16, 12}, {16, 23}}, ICON_GOLD.top, 2.2);
        brush.StrokeLine({{12, 14.5}, {20, 14.5}}, ICON_GOLD.top, 1.8);
        brush.StrokeLine({{9.5, 18}, {12, 22}, {16, 23.5}, {20, 22}, {22.5, 18}}, ICON_GOLD.top, 2.2);
    });
    WriteMarker(MARKER_BRIDGE, [](const Brush & brush) {
        brush.StrokeLine({{7, 15}, {12, 11.5}, {16, 10.5}, {20, 11.5}, {25, 15}}, ICON_GOLD.top, 2.6);
        for (const f64 x : {11.0, 16.0, 21.0}) brush.StrokeLine({{x, 12}, {x, 22}}, ICON_GOLD.top, 1.8);
    });
    WriteMarker(MARKER_LAKE, [](const Brush & brush) {
        for (const f64 y : {12.0, 16.5, 21.0})
            brush.StrokeLine({{8, y}, {12, y - 1.8}, {16, y}, {20, y + 1.8}, {24, y}}, ICON_GOLD.top, 2);
    });
}
