#include "sandbox/content/objects/housetrim.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

constexpr u32 TEXTURE_SIDE = 1024;
constexpr f32 TEXELS_PER_UNIT = 4;
constexpr Color HOLE = {0.2f, 0.2f, 0.15f, 0};
constexpr Color IRON = {0.15f, 0.15f, 0.16f}, LEAF = {0.20f, 0.30f, 0.12f},
                TERRACOTTA = {0.58f, 0.30f, 0.18f};

struct Spot {  // a position on a part, in units from its top left corner, and the part's size
    f32 x, y, width, height;

    f32 FromCentre() const { return x - width / 2; }
};

f32 Grained(f32 x, f32 y, f32 seed) {  // wood with a vertical grain, about 1
    return 0.72f + 0.32f * Noise(Coord3f{x * 3.2f, y * 0.12f, seed}) +
           0.24f * Noise(Coord3f{x * 7, y * 0.3f, seed + 5});
}

// --- doors

Color DoorShadow(const Spot & spot, const Color & color) {  // from the lintel and the left jamb
    return color * ((0.45f + 0.55f * SmoothStep(0, 11, spot.y)) * (0.7f + 0.3f * SmoothStep(0, 4, spot.x)));
}

Color PlankDoor(const Spot & spot, const Color & paint) {
    constexpr f32 PLANKS = 6;
    const f32 plankWidth = spot.width / PLANKS, plank = spot.x / plankWidth,
              gap = std::fabs(std::remainder(plank, 1.0f)) * plankWidth, height = spot.height - spot.y,
              wear = SmoothStep(22, 0, height) * Noise(Coord3f{spot.x * 0.5f, height * 0.3f, 9});
    Color color =
        Mix(paint, Color{0.42f, 0.36f, 0.29f}, 0.6f * wear) *
        (Grained(spot.x, height, 0) * (0.86f + 0.26f * HashFraction(static_cast<u32>(plank), 3, 15)) *
         (0.35f + 0.65f * SmoothStep(0.1f, 0.75f, gap)));
    for (const f32 hingeHeight : {14.0f, spot.height - 13}) {
        const f32 across = std::fabs(height - hingeHeight), halfWidth = 1.9f - 0.035f * spot.x;
        if (spot.x > 27) continue;
        if (across < halfWidth)
            color = IRON * (std::hypot(std::remainder(spot.x, 7.0f), across) < 0.7f
                                ? 2.4f
                                : 1.2f + 0.5f * (height - hingeHeight) / halfWidth);
        else if (height < hingeHeight)
            color = color * (0.55f + 0.45f * SmoothStep(0, 1.3f, across - halfWidth));
    }
    const f32 ringX = spot.x - spot.width + 4.7f;
    if (std::fabs(std::hypot(ringX, height - 38) - 2.3f) < 0.55f || std::hypot(ringX, height - 40.6f) < 1.1f)
        color = IRON * 2;
    return DoorShadow(spot, color);
}

// Light falls from the upper left on a rectangle that is raised above its surroundings. distance: from the edge, inside
f32 BevelLight(f32 left, f32 top, f32 right, f32 bottom, f32 width) {
    const f32 nearest = std::min({left, top, right, bottom});
    if (nearest < 0 || nearest > width) return 1;
    return nearest == top ? 1.25f : nearest == left ? 1.12f : nearest == bottom ? 0.62f : 0.78f;
}

Color PanelDoor(const Spot & spot, const Color & paint) {
    constexpr f32 STILE = 3.4f;
    const f32 halfWidth = spot.width / 2, x = std::fmod(spot.x, halfWidth);  // two leaves
    constexpr f32 PANEL_TOPS[] = {5, 29, 53}, PANEL_HEIGHT = 20;
    f32 light = 1;
    for (const f32 top : PANEL_TOPS) {
        const f32 left = x - STILE, right = halfWidth - STILE - x, up = spot.y - top,
                  down = top + PANEL_HEIGHT - spot.y;
        light *= 2 - BevelLight(left, up, right, down, 1);  // sunk
        light *= BevelLight(left - 2.2f, up - 2.2f, right - 2.2f, down - 2.2f, 1);
    }
    const f32 gap = std::fabs(spot.FromCentre());
    Color color = Mix(paint, {0.50f, 0.43f, 0.34f},
                      0.75f * SmoothStep(0.62f, 0.8f, Noise(Coord3f{spot.x * 0.7f, spot.y * 0.16f, 2}))) *
                  (Grained(spot.x, spot.y, 7) * light * (0.3f + 0.7f * SmoothStep(0.2f, 0.7f, gap)));
    if (std::hypot(spot.FromCentre() - 2.6f, spot.y - 42) < 1.1f) color = GOLD;
    return DoorShadow(spot, color);
}

// --- windows

Color GlassColor(f32 x, f32 y, u32 pane) {  // each pane reflects a slightly different part of the sky
    const f32 tilt = HashFraction(pane, 0, 14) - 0.5f;
    const Color sky = Mix(Color{0.34f, 0.42f, 0.48f}, {0.08f, 0.10f, 0.12f}, Clamp(y + 0.6f * tilt));
    return sky * (std::fabs(y - 0.5f + 0.5f * x + 0.3f * tilt) < 0.1f ? 1.35f : 1.0f);
}

Color LatticeWindow(const Spot & spot, bool isLit) {  // small panes in lead, in a wooden frame
    constexpr f32 FRAME = 2.6f, PANE = 5.2f;
    const f32 fromEdge = std::min({spot.x, spot.y, spot.width - spot.x, spot.height - spot.y}),
              mullion = std::fabs(spot.FromCentre());
    if (fromEdge < FRAME || mullion < 1.1f)
        return BEAM * (Grained(spot.x, spot.y, 1) * (fromEdge < 0.5f ? 0.7f : 1.35f));
    const f32 a = (spot.x + spot.y * 0.8f) / PANE, b = (spot.x - spot.y * 0.8f) / PANE + 20;
    const f32 lead = std::min(std::fabs(std::remainder(a, 1.0f)), std::fabs(std::remainder(b, 1.0f))) * PANE;
    const u32 pane = Hash(static_cast<u32>(a + 0.5f), static_cast<u32>(b + 0.5f), 3);
    const f32 shadow = 0.45f + 0.55f * SmoothStep(FRAME, FRAME + 4, spot.y);
    Color glass = GlassColor(spot.x / spot.width, spot.y / spot.height, pane);
    if (isLit) {
        const f32 distance = std::hypot(spot.FromCentre(), spot.y - 0.6f * spot.height) / spot.width;
        glass = Mix(Color{0.72f, 0.50f, 0.26f}, {0.36f, 0.22f, 0.11f}, SmoothStep(0.05f, 0.7f, distance)) *
                (0.85f + 0.3f * HashFraction(pane, 1, 4));
    }
    return Mix(Color{0.10f, 0.10f, 0.10f}, glass * (isLit ? 1 : shadow), SmoothStep(0.25f, 0.6f, lead));
}

Color CasementWindow(const Spot & spot, const Color & paint,
                     bool hasCurtain) {  // two leaves with three panes each
    constexpr f32 FRAME = 1.9f;
    const f32 fromEdge = std::min({spot.x, spot.y, spot.width - spot.x, spot.height - spot.y}),
              mullion = std::fabs(spot.FromCentre()), paneHeight = (spot.height - 2 * FRAME) / 3,
              row = (spot.y - FRAME) / paneHeight, bar = std::fabs(std::remainder(row, 1.0f)) * paneHeight;
    const f32 shadow = (0.5f + 0.5f * SmoothStep(0, 7, spot.y)) * (0.75f + 0.25f * SmoothStep(0, 4, spot.x));
    if (fromEdge < FRAME || mullion < 1.3f || bar < 0.45f)
        return paint *
               (shadow * (mullion < 0.25f ? 0.5f : 1.0f) * (0.9f + 0.1f * Grained(spot.x, spot.y, 3)));
    Color glass = GlassColor(spot.x / spot.width, spot.y / spot.height,
                             static_cast<u32>(row) * 2 + (spot.FromCentre() > 0));
    const f32 opening = 1.5f + 0.42f * spot.width * SmoothStep(0.1f, 0.75f, spot.y / spot.height);
    if (hasCurtain && mullion > opening * 0.62f)
        glass = Color{0.66f, 0.62f, 0.54f} * (0.80f + 0.12f * std::sin(spot.x * 1.9f));
    return glass * shadow;
}

Color RoundWindow(const Spot & spot) {
    const f32 x = spot.FromCentre(), y = spot.y - spot.height / 2, radius = std::hypot(x, y),
              outerRadius = spot.height / 2 - 0.5f;
    if (radius > outerRadius) return HOLE;
    if (radius > outerRadius - 3.2f) {  // stones around it
        const f32 stone = std::atan2(x, y) * 12 / TWO_PI;
        return SANDSTONE *
               ((0.85f + 0.25f * HashFraction(static_cast<u32>(stone + 20), 0, 1)) *
                (std::fabs(std::remainder(stone, 1.0f)) < 0.04f ? 0.6f : 1.0f) * (y < 0 ? 1.1f : 0.85f));
    }
    if (std::min(std::fabs(x), std::fabs(y)) < 0.6f) return BEAM * 1.3f;
    return GlassColor(spot.x / spot.width, spot.y / spot.height, (x > 0) + 2 * (y > 0)) *
           (0.5f + 0.5f * SmoothStep(-outerRadius, 0, y));
}

Color Shutter(const Spot & spot, const Color & paint) {  // with slats
    constexpr f32 FRAME = 1.5f, SLAT = 1.75f;
    const f32 fromEdge = std::min({spot.x, spot.y, spot.width - spot.x, spot.height - spot.y}),
              middle = std::fabs(spot.y - spot.height / 2);
    const f32 fade = 0.86f + 0.3f * Noise(Coord3f{spot.x * 0.8f, spot.y * 0.25f, 3});
    if (fromEdge < FRAME || middle < 1.2f)
        return paint * (fade * (fromEdge < 0.35f ? 0.7f : 1.1f) * Grained(spot.x, spot.y, 2));
    const f32 slat = spot.y / SLAT - std::floor(spot.y / SLAT);
    return paint * (fade * (0.5f + 0.65f * SmoothStep(0.05f, 0.75f, slat)));
}

// --- plants and cloth

// Overlapping leaves. The density (0 to 1) shapes the plant.
template <class Density>
Color Foliage(f32 x, f32 y, const Color & blossom, f32 blossomFraction, u32 seed, const Density & density) {
    constexpr f32 CELL = 3.1f;
    for (u32 layer = 0; layer < 3; ++layer) {  // the uppermost first
        const f32 shift = static_cast<f32>(layer) * 1.3f;
        const f32 column = std::floor((x + shift) / CELL), row = std::floor((y + shift) / CELL);
        for (i32 dx = -1; dx <= 1; ++dx)
            for (i32 dy = -1; dy <= 1; ++dy) {
                const f32 cellX = column + static_cast<f32>(dx), cellY = row + static_cast<f32>(dy);
                const u32 key = Hash(static_cast<u32>(static_cast<i32>(cellX) + 99),
                                     static_cast<u32>(static_cast<i32>(cellY) + 99), seed + layer);
                const auto random = [key](u32 i) { return HashFraction(key, i, 6); };
                const f32 leafX = (cellX + random(0)) * CELL - shift,
                          leafY = (cellY + random(1)) * CELL - shift;
                if (random(2) > density(leafX, leafY)) continue;
                const bool isBlossom = layer < 2 && random(3) < blossomFraction;
                const f32 angle = random(4) * TWO_PI, cosine = std::cos(angle), sine = std::sin(angle),
                          along = (x - leafX) * cosine + (y - leafY) * sine,
                          across = (y - leafY) * cosine - (x - leafX) * sine;
                const f32 radius = std::hypot(along / (isBlossom ? 1.5f : 2.5f), across / 1.5f);
                if (radius > 1) continue;
                const f32 light = (1.15f - 0.27f * static_cast<f32>(layer)) * (0.7f + 0.5f * random(5)) *
                                  (across > 0 ? 0.82f : 1.1f);
                return isBlossom ? blossom * (light * (1.1f - 0.3f * radius))
                                 : Mix(LEAF, Color{0.34f, 0.40f, 0.14f}, random(6)) * light;
            }
    }
    return HOLE;
}

Color ClimbingPlant(const Spot & spot, const Color & blossom, f32 blossomFraction, u32 seed) {
    const auto density = [&](f32 x, f32 y) {
        const f32 edge = std::min({x, spot.width - x, y, spot.height - y}),
                  ragged = Noise(Coord3f{x * 0.11f, y * 0.11f, static_cast<f32>(seed)});
        return edge < 2.5f
                   ? 0
                   : SmoothStep(0.28f, 0.55f, ragged * SmoothStep(0, 0.36f * spot.width, edge + 7)) * 0.95f;
    };
    return Foliage(spot.x, spot.y, blossom, blossomFraction, seed, density);
}

Color FlowerBox(const Spot & spot) {
    constexpr f32 BOX_TOP = 15, MARGIN = 5;
    const f32 inside = std::min(spot.x - MARGIN, spot.width - MARGIN - spot.x);
    const Color plants = Foliage(spot.x, spot.y, {0.78f, 0.13f, 0.12f}, 0.42f, 5, [&](f32 x, f32 y) {
        const f32 edge = std::min(x, spot.width - x);
        return y < 3 || edge < 3 ? 0 : SmoothStep(2, 9, y) * SmoothStep(spot.height - 2, BOX_TOP + 3, y);
    });
    if (plants.a > 0 || inside < 0 || spot.y < BOX_TOP || spot.y > spot.height - 2) return plants;
    return TERRACOTTA * (0.8f + 0.3f * Noise(Coord3f{spot.x * 0.4f, spot.y, 0})) *
           (spot.y < BOX_TOP + 2 ? 1.2f : 0.9f);
}

Color Pots(const Spot & spot) {  // three pots on the ground
    constexpr f32 POT_HEIGHT = 12;
    const f32 potWidth = spot.width / 3, column = std::floor(spot.x / potWidth),
              x = spot.x - (column + 0.5f) * potWidth, height = spot.height - spot.y;
    const f32 size = 0.8f + 0.2f * HashFraction(static_cast<u32>(column), 1, 2),
              halfWidth = size * (height > POT_HEIGHT * size - 2.5f ? 6.2f : 3.9f + 0.13f * height);
    if (height < POT_HEIGHT * size && std::fabs(x) < halfWidth)
        return TERRACOTTA * ((1.1f - 0.5f * std::fabs(x + 1.5f) / halfWidth) *
                             (height > POT_HEIGHT * size - 2.5f ? 1.12f : 0.9f));
    constexpr Color BLOSSOMS[] = {{0.82f, 0.70f, 0.22f}, {0.80f, 0.20f, 0.34f}, {0.85f, 0.82f, 0.78f}};
    return Foliage(spot.x, spot.y, BLOSSOMS[static_cast<u32>(column) % 3], 0.25f,
                   9 + static_cast<u32>(column), [&](f32 leafX, f32 leafY) {
                       const f32 centreX = (std::floor(leafX / potWidth) + 0.5f) * potWidth;
                       const f32 radius = std::hypot((leafX - centreX) / 6.5f,
                                                     (leafY - spot.height + POT_HEIGHT * size + 8) / 9.5f);
                       return SmoothStep(1, 0.7f, radius);
                   });
}

Color Awning(const Spot & spot, const Color & stripe) {
    constexpr f32 STRIPE_WIDTH = 5.3333f, VALANCE = 7;
    const f32 scallop = std::fabs(std::sin(spot.x / STRIPE_WIDTH * TWO_PI / 2));
    if (spot.y > spot.height - 2.5f + 2.2f * scallop - 0.3f) return HOLE;
    const bool isStripe = std::fmod(spot.x / STRIPE_WIDTH, 2.0f) < 1;
    return (isStripe ? stripe : Color{0.86f, 0.81f, 0.70f}) *
           ((0.84f + 0.2f * Noise(Coord3f{spot.x * 0.3f, spot.y * 0.3f, 1})) *
            (spot.y > spot.height - VALANCE ? 0.8f : 1.0f) *
            (std::fabs(spot.y - spot.height + VALANCE) < 0.4f ? 0.7f : 1.0f));
}

Color Washing(const Spot & spot) {
    constexpr Color CLOTHS[] = {{0.84f, 0.82f, 0.76f}, {0.62f, 0.24f, 0.20f}, {0.82f, 0.78f, 0.68f},
                                {0.30f, 0.42f, 0.56f}, {0.86f, 0.84f, 0.80f}, {0.78f, 0.62f, 0.30f}};
    constexpr f32 LINE_Y = 1.5f, CLOTH_WIDTH = 10.666f;
    if (std::fabs(spot.y - LINE_Y) < 0.5f) return Color{0.55f, 0.50f, 0.42f};
    const u32 cloth = static_cast<u32>(spot.x / CLOTH_WIDTH) % 6;
    const f32 x = std::fmod(spot.x, CLOTH_WIDTH), length = 12 + 18 * HashFraction(cloth, 2, 3);
    if (x < 1 || x > CLOTH_WIDTH - 0.8f || spot.y < LINE_Y ||
        spot.y > LINE_Y + length + 0.8f * std::sin(spot.x * 0.9f))
        return HOLE;
    return CLOTHS[cloth] * (0.82f + 0.16f * std::sin(spot.x * 1.5f + 0.06f * spot.y));
}

// --- railings, signs, plain materials

Color IronRail(const Spot & spot) {
    constexpr f32 SPACING = 4;
    const f32 bar = std::fabs(std::remainder(spot.x, SPACING)),
              ring = std::fabs(std::hypot(std::remainder(spot.x + SPACING, 2 * SPACING), spot.y - 7) - 2.6f);
    const bool isIron =
        spot.y < 2 || std::fabs(spot.y - spot.height + 2) < 0.8f || bar < 0.55f || ring < 0.55f;
    return isIron ? IRON * (spot.y < 0.8f ? 1.8f : 1.2f) : HOLE;
}

Color WoodRail(const Spot & spot) {
    constexpr f32 SPACING = 5.3333f;
    const f32 bar = std::fabs(std::remainder(spot.x, SPACING)),
              belly = 0.8f + 0.9f * std::fabs(std::sin(spot.y * 0.3f));
    const bool isHorizontal = spot.y < 3.2f || spot.y > spot.height - 3;
    if (!isHorizontal && bar > belly) return HOLE;
    return WOOD * (Grained(isHorizontal ? spot.y : spot.x, isHorizontal ? spot.x : spot.y, 4) *
                   (isHorizontal ? spot.y < 1 ? 1.5f : 1.15f : 1.1f - 0.3f * bar));
}

template <class Symbol>
Color Sign(const Spot & spot, const Color & paint, const Symbol & hasSymbol) {
    const f32 x = spot.FromCentre() / spot.width * 2, y = spot.y / spot.height * 2 - 1,
              corner = std::pow(std::fabs(x), 5.0f) + std::pow(std::fabs(y), 5.0f);
    if (corner > 0.92f) return HOLE;
    if (corner > 0.6f) return BEAM * (1.5f * Grained(spot.x, spot.y, 2));
    return (hasSymbol(x, y) ? Color{0.90f, 0.76f, 0.42f} : paint) * Grained(spot.x, spot.y, 6);
}
bool IsAnchor(f32 x, f32 y) {
    const f32 arc = std::fabs(std::hypot(x, y - 0.02f) - 0.46f);
    return (std::fabs(x) < 0.07f && y > -0.4f && y < 0.5f) || (arc < 0.07f && y > 0.12f) ||
           std::fabs(std::hypot(x, y + 0.5f) - 0.11f) < 0.045f ||
           (std::fabs(y + 0.26f) < 0.05f && std::fabs(x) < 0.24f);
}
bool IsFish(f32 x, f32 y) {
    const bool isBody = std::fabs(y) < 0.27f * (1 - (x + 0.12f) * (x + 0.12f) / 0.25f),
               isTail = x > 0.25f && x < 0.62f && std::fabs(y) < (x - 0.2f) * 0.75f;
    return (isBody || isTail) && std::hypot(x + 0.42f, y + 0.04f) > 0.05f;
}
bool IsJug(f32 x, f32 y) {
    const f32 halfWidth =
        y < -0.15f ? 0.16f + 0.1f * std::fabs(y + 0.3f) : 0.3f - 0.5f * (y - 0.15f) * (y - 0.15f);
    return (std::fabs(y) < 0.55f && std::fabs(x + 0.05f) < halfWidth) ||
           (std::fabs(std::hypot(x - 0.22f, y + 0.1f) - 0.2f) < 0.05f && x > 0.15f);
}
bool IsKey(f32 x, f32 y) {
    return std::fabs(std::hypot(x, y + 0.36f) - 0.19f) < 0.07f ||
           (std::fabs(x) < 0.06f && y > -0.2f && y < 0.6f) ||
           (x > 0 && x < 0.25f && (std::fabs(y - 0.5f) < 0.06f || std::fabs(y - 0.3f) < 0.06f));
}

Color Beam(const Spot & spot, const Color & wood) {
    return wood * (Grained(spot.y, spot.x, 3) * (spot.y < 1                 ? 1.2f
                                                 : spot.y > spot.height - 1 ? 0.75f
                                                                            : 1.0f));
}
Color Ashlar(const Spot & spot, const Color & stone) {
    constexpr f32 LENGTH = 16;
    const f32 joint = std::fabs(std::remainder(spot.x, LENGTH)),
              grain = Grain({spot.x * 0.25f, spot.y * 0.25f, stone.r});
    return stone * ((0.72f + 0.5f * grain) * (0.6f + 0.4f * SmoothStep(0.1f, 0.6f, joint)) *
                    (0.92f + 0.16f * HashFraction(static_cast<u32>(spot.x / LENGTH + 0.5f), 1, 1)));
}

constexpr Color BLUE = {0.24f, 0.36f, 0.52f}, TEAL = {0.20f, 0.42f, 0.41f}, OLIVE = {0.36f, 0.42f, 0.28f},
                BROWN = {0.42f, 0.27f, 0.16f}, RED = {0.52f, 0.20f, 0.15f}, WHITE = {0.84f, 0.81f, 0.74f};

struct Part {
    u32 left, top, width, height;  // texels
    Color (*paint)(const Spot & spot);
};
constexpr Part PARTS[] = {
    {0, 0, 136, 316, [](const Spot & s) { return PlankDoor(s, {0.40f, 0.25f, 0.15f}); }},
    {136, 0, 136, 316, [](const Spot & s) { return PlankDoor(s, {0.24f, 0.33f, 0.27f}); }},
    {272, 0, 136, 316, [](const Spot & s) { return PlankDoor(s, {0.44f, 0.19f, 0.14f}); }},
    {408, 0, 136, 316, [](const Spot & s) { return PanelDoor(s, BLUE); }},
    {544, 0, 136, 316, [](const Spot & s) { return PanelDoor(s, TEAL); }},
    {680, 0, 136, 316, [](const Spot & s) { return PanelDoor(s, BROWN); }},
    {816, 0, 136, 316, [](const Spot & s) { return CasementWindow(s, WHITE, true); }},
    {952, 0, 72, 316, [](const Spot & s) { return ClimbingPlant(s, {0.85f, 0.60f, 0.62f}, 0.2f, 31); }},
    {0, 316, 128, 144, [](const Spot & s) { return LatticeWindow(s, false); }},
    {128, 316, 128, 144, [](const Spot & s) { return LatticeWindow(s, true); }},
    {256, 316, 128, 144, [](const Spot & s) { return CasementWindow(s, WHITE, false); }},
    {384, 316, 128, 144, [](const Spot & s) { return CasementWindow(s, WHITE, true); }},
    {512, 316, 64, 144, [](const Spot & s) { return Shutter(s, BLUE); }},
    {576, 316, 64, 144, [](const Spot & s) { return Shutter(s, TEAL); }},
    {640, 316, 64, 144, [](const Spot & s) { return Shutter(s, OLIVE); }},
    {704, 316, 64, 144, [](const Spot & s) { return Shutter(s, BROWN); }},
    {768, 316, 64, 144, [](const Spot & s) { return Shutter(s, RED); }},
    {832, 316, 144, 144, RoundWindow},
    {0, 460, 256, 128, IronRail},
    {256, 460, 256, 128, WoodRail},
    {512, 460, 256, 128, [](const Spot & s) { return Awning(s, {0.62f, 0.22f, 0.15f}); }},
    {768, 460, 256, 128, [](const Spot & s) { return Awning(s, {0.22f, 0.38f, 0.50f}); }},
    {0, 588, 256, 256, [](const Spot & s) { return ClimbingPlant(s, WHITE, 0.02f, 41); }},
    {256, 588, 256, 256, [](const Spot & s) { return ClimbingPlant(s, {0.72f, 0.16f, 0.44f}, 0.5f, 83); }},
    {512, 588, 256, 112, FlowerBox},
    {512, 700, 256, 144, Pots},
    {768, 588, 256, 144, Washing},
    {512, 844, 128, 128, [](const Spot & s) { return Sign(s, BLUE * 0.7f, IsAnchor); }},
    {640, 844, 128, 128, [](const Spot & s) { return Sign(s, TEAL * 0.7f, IsFish); }},
    {768, 844, 128, 128, [](const Spot & s) { return Sign(s, RED * 0.8f, IsJug); }},
    {896, 844, 128, 128, [](const Spot & s) { return Sign(s, OLIVE * 0.7f, IsKey); }},
    {0, 844, 512, 44, [](const Spot & s) { return Beam(s, BEAM * 1.15f); }},
    {0, 888, 512, 44, [](const Spot & s) { return Beam(s, {0.50f, 0.38f, 0.25f}); }},
    {0, 976, 512, 44, [](const Spot & s) { return Ashlar(s, {0.94f, 0.84f, 0.67f}); }},
    {512, 972, 512, 44, [](const Spot & s) { return IRON * (1.2f + 0.3f * Noise(Coord3f{s.x, s.y, 0})); }}};
static_assert(std::size(PARTS) == TRIM_PART_COUNT);

Color PaintPart(const Part & part, f32 x, f32 y) {  // texels
    return part.paint({(x - static_cast<f32>(part.left)) / TEXELS_PER_UNIT,
                       (y - static_cast<f32>(part.top)) / TEXELS_PER_UNIT,
                       static_cast<f32>(part.width) / TEXELS_PER_UNIT,
                       static_cast<f32>(part.height) / TEXELS_PER_UNIT});
}

}  // namespace

Color TrimGetColor(TrimPart part, f32 u, f32 v) {
    const Part & source = PARTS[part];
    return PaintPart(source, static_cast<f32>(source.left) + u * static_cast<f32>(source.width),
                     static_cast<f32>(source.top) + v * static_cast<f32>(source.height));
}

void WriteTrimTextures() {
    const auto paint = [](f32 u, f32 v) {
        const u32 x = static_cast<u32>(u * TEXTURE_SIDE), y = static_cast<u32>(v * TEXTURE_SIDE);
        const auto part = std::ranges::find_if(PARTS, [=](const Part & candidate) {
            return x - candidate.left < candidate.width && y - candidate.top < candidate.height;
        });
        return part == std::end(PARTS) ? BEAM : PaintPart(*part, u * TEXTURE_SIDE, v * TEXTURE_SIDE);
    };
    ImageWrite(TEXTURE_HOUSE_TRIM, ImagePaint(TEXTURE_SIDE, TEXTURE_SIDE, paint, IMAGE_NOT_DITHERED),
               IMAGE_COMPRESSED);
    // Only the lit window glows.
    const Part & lit = PARTS[TRIM_WINDOW_LIT];
    const auto paintGlow = [&](f32 u, f32 v) {
        constexpr f32 FRAME = 10;  // texels
        const f32 x = u * TEXTURE_SIDE - static_cast<f32>(lit.left),
                  y = v * TEXTURE_SIDE - static_cast<f32>(lit.top),
                  inside =
                      std::min({x, y, static_cast<f32>(lit.width) - x, static_cast<f32>(lit.height) - y});
        return inside > FRAME ? paint(u, v) * 0.6f : Color{0, 0, 0};
    };
    ImageWrite(TEXTURE_HOUSE_TRIM_GLOW,
               ImagePaint(TEXTURE_SIDE / 4, TEXTURE_SIDE / 4, paintGlow, IMAGE_NOT_DITHERED),
               IMAGE_COMPRESSED);
}

void TrimMesh::AddPanel(const Coord3f & topLeft, const Coord3f & topRight, const Coord3f & bottomLeft,
                        TrimPart part) {
    constexpr f32 BORDER = 2;  // texels; keeps out the adjacent part, also on the next mipmap levels
    const Part & source = PARTS[part];
    const Coord3f right = topRight - topLeft, down = bottomLeft - topLeft;
    const bool isOpaque = part <= TRIM_BALCONY_DOOR ||
                          (part >= TRIM_WINDOW_DARK && part <= TRIM_SHUTTER_RED) || part >= TRIM_WOOD_DARK;
    Mesh & mesh = isOpaque ? m_opaqueMesh : m_transparentMesh;
    m_hasLight = m_hasLight || part == TRIM_WINDOW_LIT;
    const u32 first = static_cast<u32>(mesh.vertices.size());
    // Railings and plain materials keep their scale.
    const bool keepsScale = part == TRIM_RAIL_IRON || part == TRIM_RAIL_WOOD || part >= TRIM_WOOD_DARK;
    const f32 usedWidth =
        keepsScale ? std::min(1.0f, Length(right) * TEXELS_PER_UNIT / static_cast<f32>(source.width)) : 1;
    for (u32 i = 0; i < 4; ++i) {
        const f32 u = static_cast<f32>(i % 2), v = static_cast<f32>(i / 2);
        const auto toTexture = [=](f32 from, f32 size, f32 fraction) {
            return (from + Mix(BORDER, size - BORDER, fraction)) / TEXTURE_SIDE;
        };
        mesh.vertices.push_back(
            {topLeft + right * u + down * v,
             Normalize(Cross(right, down)),
             {toTexture(static_cast<f32>(source.left), static_cast<f32>(source.width) * usedWidth, u),
              toTexture(static_cast<f32>(source.top), static_cast<f32>(source.height), v)},
             {},
             {}});
    }
    for (const u32 corner : {0u, 1u, 2u, 1u, 3u, 2u})
        mesh.indices.push_back(static_cast<u16>(first + corner));
}

void TrimMesh::AddBox(const Coord3f & centre, const Coord3f & outwards, f32 halfWidth, f32 halfHeight,
                      f32 halfDepth, TrimPart part) {
    const Coord3f right = Coord3f{-outwards.y, outwards.x, 0} * halfWidth, up = VEC_UP * halfHeight,
                  out = outwards * halfDepth;
    const auto corner = [&](f32 x, f32 y, f32 z) { return centre + right * x + up * y + out * z; };
    AddPanel(corner(-1, 1, 1), corner(1, 1, 1), corner(-1, -1, 1), part);
    AddPanel(corner(-1, 1, -1), corner(1, 1, -1), corner(-1, 1, 1), part);    // top
    AddPanel(corner(-1, -1, 1), corner(1, -1, 1), corner(-1, -1, -1), part);  // bottom
    AddPanel(corner(-1, 1, -1), corner(-1, 1, 1), corner(-1, -1, -1), part);
    AddPanel(corner(1, 1, 1), corner(1, 1, -1), corner(1, -1, 1), part);
}

void TrimMesh::AddTo(ModelFile * model) const {
    const u32 texture = model->file.textures.Count();
    model->file.textures.Add(TEXTURE_HOUSE_TRIM);
    std::vector<MdlLayer> layers = {{.texture = texture, .blit = MDL_NONE, .op = GR_TEXOP_LOAD}};
    if (!m_transparentMesh.indices.empty()) {
        const u32 material = model->AddMaterial(
            {GR_TEXOP_LOAD_IF_ALPHA, GR_MATERIAL_DISABLE_CULLING, GR_SORT_DEFAULT, true, MDL_NONE, 0},
            layers);
        constexpr u32 HIDDEN_LEVEL = 2;
        model->AddMesh(m_transparentMesh, material);
        model->AddMesh({.vertices = {m_transparentMesh.vertices[0]}, .indices = {}}, material,
                       HIDDEN_LEVEL * MDL_MESH_LOD_UNIT);
    }
    if (m_opaqueMesh.indices.empty()) return;
    if (m_hasLight) {
        model->file.textures.Add(TEXTURE_HOUSE_TRIM_GLOW);
        layers.push_back({texture + 1, MDL_NONE, GR_TEXOP_ADD, MDL_LAYER_EMISSIVE, 0, 0, {}});
    }
    model->AddMesh(m_opaqueMesh,
                   model->AddMaterial({GR_TEXOP_LOAD, 0, GR_SORT_DEFAULT, true, MDL_NONE, 0}, layers),
                   MDL_MESH_NEAR_ONLY);
}
