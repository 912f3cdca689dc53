// Icons of items that are never equipped: bags, food, materials, tools. Each is rendered from a small model.
#include "sandbox/builder/model/icon.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/items/files.h"

namespace {

// Positions are as seen in the icon. Items fit into a cube with sides of 24.
constexpr Coord3f At(f32 right, f32 up, f32 front) { return {-right, front, -up}; }

constexpr Color PALE_LINEN = {0.86f, 0.79f, 0.64f}, PARCHMENT = {0.90f, 0.82f, 0.62f},
                BRASS = {0.86f, 0.65f, 0.27f}, PINE = {0.72f, 0.50f, 0.28f}, CORK = {0.70f, 0.50f, 0.31f},
                CLEAR_GLASS = {0.62f, 0.76f, 0.80f}, WHITE = {1, 1, 1};

Color TimberColor(const SurfacePoint & point, const Color & color) {
    return WoodColor(point, color, VEC_RIGHT);
}
Color StoneColor(const SurfacePoint & point, const Color & color) {
    return color * (SurfaceLight(point) * (0.7f + 0.6f * Grain(point.position * 0.6f)));
}
Color ShiningColor(const SurfacePoint &, const Color & color) { return color; }
// Reflects a window at the upper left.
Color GlassColor(const SurfacePoint & point, const Color & color) {
    const f32 window = MathDot3(point.normal, Normalize(At(-0.55f, 0.5f, 0.7f)));
    return Mix(color * (0.62f + 0.5f * Clamp(point.normal.y)), WHITE,
               0.85f * SmoothStep(0.90f, 0.96f, window));
}
Color PaneColor(const SurfacePoint & point, const Color & color) {  // with reflections across it
    const f32 across = -point.position.x - point.position.z;
    return Mix(color, WHITE,
               0.7f * std::max(SmoothBand(across, -2, 1.5f, 0.5f), SmoothBand(across, 3, 4, 0.5f)));
}
Color CrustColor(const SurfacePoint & point, const Color & color) {
    return Mix(color * 0.55f, color, SmoothStep(-3, 4, -point.position.z)) *
           (0.85f + 0.3f * Grain(point.position));
}

// with folds around a vertical axis
Sdf Pleated(const Sdf & shape) {
    return {[=](const Coord3f & p) {
                return shape.distance(p) -
                       0.35f * std::sin(std::atan2(p.x, p.y) * 11) * SmoothStep(-3, 4, -p.z);
            },
            shape.center, shape.radius + 1};
}

SolidParts MakeBackpack() {
    SolidParts parts = {
        {SdfBox(At(0, -2, 0), {8.5f, 4.5f, 9}, 3), LeatherColor, HIDE * 1.8f},
        {SdfBox(At(0, 3.5f, 0.6f), {9, 5, 4.8f}, 2.6f), LeatherColor, HIDE * 1.1f},
        {SdfBox(At(0, -6.5f, 4), {5.5f, 2, 3.4f}, 1.2f), LeatherColor, HIDE * 1.4f},
        {SdfRoundCone(At(-8, 10, 0), At(8, 10, 0), 2.8f, 2.8f), ClothColor, {0.34f, 0.44f, 0.30f}}};
    for (const f32 side : {4.6f, -4.6f}) {
        parts.push_back({SdfBox(At(side, 2, 1), {1, 5.4f, 9}, 0.5f), LeatherColor, DARK_HIDE});
        parts.push_back({SdfBox(At(side, -2.5f, 6.2f), {1.6f, 0.7f, 1.5f}, 0.4f), MetalColor, BRASS});
    }
    return parts;
}
SolidParts MakeBeltPouch() {
    return {{SdfBox(At(0, 6, -1), {9.6f, 1, 2.3f}, 0.5f), LeatherColor, DARK_HIDE * 1.4f},
            {SdfBox(At(0, -2.5f, 1), {7, 3.6f, 7.5f}, 3), LeatherColor, HIDE * 1.9f},
            {SdfBox(At(0, 2.5f, 1.6f), {7.5f, 4, 4}, 2.2f), LeatherColor, HIDE * 1.2f},
            {SdfSphere(At(0, -1, 5.6f), 1.4f), MetalColor, BRASS}};
}
SolidParts MakeBag() {
    return {{Pleated(SdfEllipsoid(At(0, -4, 0), {8.5f, 7, 7.5f})), ClothColor, PALE_LINEN},
            {Pleated(SdfCone(At(0, 3, 0), At(0, 9.5f, 0), 2.2f, 5)), ClothColor, PALE_LINEN, 3},
            {SdfTorus(At(0, 4, 0), VEC_UP, 2.7f, 0.8f), LeatherColor, HIDE * 1.3f},
            {SdfRoundCone(At(1, 4, 2.7f), At(3.5f, -2, 6.5f), 0.6f, 0.7f), LeatherColor, HIDE * 1.3f}};
}
SolidParts MakeDye() {
    return {{SdfSphere(At(0, -4, 0), 7), GlassColor, CLEAR_GLASS},
            {SdfIntersect(SdfSphere(At(0, -4, 0), 7.1f), SdfSlab(-12, -1.5f)), GlassColor, DYE, 0, true},
            {SdfCone(At(0, 1, 0), At(0, 8, 0), 2.6f, 2), GlassColor, CLEAR_GLASS, 2},
            {SdfTorus(At(0, 8, 0), VEC_UP, 2, 0.8f), GlassColor, CLEAR_GLASS},
            {SdfCone(At(0, 8, 0), At(0, 11.5f, 0), 1.6f, 2.1f), TimberColor, CORK}};
}
SolidParts MakePotion() {  // its shape is recognisable without colours, and at a glance
    constexpr Color GREEN = {0.16f, 0.56f, 0.24f};
    return {{SdfBox(At(0, -4, 0), {7.5f, 4.5f, 8}, 2.4f), GlassColor, GREEN},
            {SdfCone(At(0, 3, 0), At(0, 8.5f, 0), 2.8f, 2.3f), GlassColor, GREEN, 1.5f},
            {SdfTorus(At(0, 8.3f, 0), VEC_UP, 2.2f, 0.8f), GlassColor, GREEN},
            {SdfCone(At(0, 8, 0), At(0, 11.8f, 0), 1.8f, 2.3f), TimberColor, CORK},
            {SdfBox(At(0, -4, 4.5f), {1.6f, 0.5f, 5.2f}, 0.2f), ClothColor, PALE_LINEN * 1.15f},
            {SdfBox(At(0, -4, 4.5f), {5.2f, 0.5f, 1.6f}, 0.2f), ClothColor, PALE_LINEN * 1.15f}};
}
SolidParts MakeBread() {
    SolidParts parts = {{SdfEllipsoid(At(0, 0, 0), {11.5f, 6, 5.6f}), CrustColor, {0.86f, 0.54f, 0.22f}}};
    for (const f32 x : {-5.4f, 0.0f, 5.4f})
        parts.push_back({SdfEllipsoid(At(x, 3.4f - 0.03f * x * x, 3.4f - 0.02f * x * x), {1.1f, 3.4f, 2.6f},
                                      {0.7f, 0.4f, 0}),
                         ClothColor,
                         {0.98f, 0.84f, 0.55f}});
    return parts;
}
SolidParts MakeIron() {
    SolidParts parts;
    for (const Coord3f & centre : {At(-4.6f, -4, 0), At(4.6f, -4, 0), At(0, 1.6f, 0)}) {
        Sdf bar = SdfBox(centre, {4.5f, 11, 2.8f}, 0.4f);
        for (const f32 side : {1.0f, -1.0f})
            bar = SdfIntersect(bar, SdfPlane(centre + At(side * 3.7f, 0, 0), At(side, 0.4f, 0)));
        parts.push_back({bar, MetalColor, {0.5f, 0.48f, 0.48f}});
    }
    return parts;
}
SolidParts MakeSteel() {
    SolidParts parts;
    for (const Coord3f & end : {At(-4, -3.4f, -12), At(4, -3.4f, -12), At(0, 3.4f, -12)})
        parts.push_back({SdfCone(end, end + VEC_FRONT * 24, 3.7f, 3.7f), MetalColor, {0.62f, 0.74f, 0.88f}});
    return parts;
}
SolidParts MakeCloth() {  // a roll with a loose end
    return {{SdfCone(At(-10, 0, 0), At(10, 0, 0), 5.5f, 5.5f), ClothColor, PALE_LINEN},
            {SdfBox(At(0, -6, 4.9f), {10, 0.5f, 5}, 0.4f, {-0.1f, 0, 0}), ClothColor, PALE_LINEN, 1},
            {SdfCone(At(-11.5f, 0, 0), At(11.5f, 0, 0), 1.8f, 1.8f), TimberColor, PINE}};
}
SolidParts MakeWood() {
    SolidParts parts;
    for (i32 i = -1; i <= 1; ++i)
        parts.push_back({SdfBox(At(0, 4 * static_cast<f32>(i), 0), {4.6f, 12, 1.7f}, 0.3f,
                                {0, 0, 0.16f * static_cast<f32>(i)}),
                         [](const SurfacePoint & point, const Color & color) {
                             return WoodColor(point, color, VEC_FRONT);
                         },
                         PINE});
    return parts;
}
SolidParts MakeSalvageKit() {  // a hammer and a chisel
    return {{SdfRoundCone(At(-7, -10, 0), At(5, 6, 0), 1.5f, 1.2f), TimberColor, PINE},
            {SdfBox(At(5, 6, 0), {5.4f, 2.2f, 2.5f}, 0.5f, {0, 0.64f, 0}), MetalColor, STEEL},
            {SdfRoundCone(At(8, -10, 3), At(3, -4, 3), 1.8f, 1.5f), TimberColor, PINE * 0.7f},
            {SdfBox(At(-2.5f, 2.4f, 3), {1.2f, 0.7f, 8}, 0.2f, {0, -0.69f, 0}), MetalColor, STEEL}};
}
SolidParts MakeTome() {
    constexpr Color PURPLE = {0.36f, 0.22f, 0.56f};
    SolidParts parts = {{SdfBox(At(0, 0, 0), {8.3f, 2.6f, 10.6f}, 0.5f), ClothColor, PARCHMENT},
                        {SdfBox(At(-8.6f, 0, 0), {1, 3.4f, 11.4f}, 0.9f), LeatherColor, PURPLE},
                        {SdfTorus(At(0, 1, 3.5f), VEC_FRONT, 3.6f, 0.7f), MetalColor, BRASS},
                        {SdfSphere(At(0, 1, 3.4f), 1.5f), MetalColor, BRASS}};
    for (const f32 side : {3.0f, -3.0f})
        parts.push_back({SdfBox(At(0, 0, side), {9, 0.6f, 11.4f}, 0.3f), LeatherColor, PURPLE});
    for (const f32 x : {7.6f, -7.6f})
        for (const f32 y : {10.0f, -10.0f})
            parts.push_back({SdfBox(At(x, y, 3.3f), {1.8f, 0.7f, 1.8f}, 0.3f), MetalColor, BRASS});
    return parts;
}
SolidParts MakeHilt() {
    return {{SdfRoundCone(At(0, -5, 0), At(0, 6, 0), 1.7f, 1.4f), LeatherColor, HIDE},
            {SdfRoundCone(At(-8, 8, 0), At(8, 8, 0), 1.6f, 1.6f), MetalColor, BRASS},
            {SdfTorus(At(0, -5, 0), VEC_UP, 1.8f, 0.8f), MetalColor, BRASS},
            {SdfSphere(At(0, -8.4f, 0), 4.4f), GlassColor, {0.16f, 0.42f, 0.86f}}};
}
SolidParts MakeKey() {
    return {{SdfTorus(At(0, 7, 0), VEC_FRONT, 3.8f, 1.2f), MetalColor, BRASS},
            {SdfRoundCone(At(0, 3, 0), At(0, -11, 0), 1.2f, 1.2f), MetalColor, BRASS},
            {SdfTorus(At(0, 2, 0), VEC_UP, 1.2f, 0.8f), MetalColor, BRASS},
            {SdfBox(At(2.8f, -6, 0), {2.6f, 0.8f, 0.9f}, 0.2f), MetalColor, BRASS},
            {SdfBox(At(2.4f, -9.6f, 0), {2.2f, 0.8f, 0.9f}, 0.2f), MetalColor, BRASS}};
}
SolidParts MakeRune() {
    constexpr Color LIGHT = {0.62f, 0.93f, 1};
    SolidParts parts = {{SdfEllipsoid(At(0, 0, 0), {8.5f, 3.6f, 11.5f}), StoneColor, {0.36f, 0.41f, 0.47f}}};
    constexpr Coord2f LINES[][2] = {{{0, -7}, {0, 7}}, {{0, 7}, {4, 2.5f}}, {{0, 1}, {-4, 5.5f}}};
    for (const auto & [from, to] : LINES)
        parts.push_back(
            {SdfRoundCone(At(from.x, from.y, 2.9f), At(to.x, to.y, 2.9f), 0.9f, 0.9f), ShiningColor, LIGHT});
    return parts;
}
SolidParts MakeFirePot() {
    constexpr Color CLAY = {0.66f, 0.34f, 0.19f}, ORANGE = {1, 0.50f, 0.10f}, YELLOW = {1, 0.88f, 0.36f};
    return {{SdfEllipsoid(At(0, -5.5f, 0), {7.6f, 7.6f, 6.4f}), StoneColor, CLAY},
            {SdfTorus(At(0, 0, 0), VEC_UP, 4.4f, 1.2f), StoneColor, CLAY * 1.25f, 1},
            {SdfRoundCone(At(-0.5f, 2.5f, 0), At(1, 11.5f, 0), 3.6f, 0.3f), ShiningColor, ORANGE},
            {SdfRoundCone(At(-3, 2, 0), At(-4.6f, 8, 0), 1.8f, 0.2f), ShiningColor, ORANGE},
            {SdfRoundCone(At(3, 2, 0), At(5, 7, 0), 1.8f, 0.2f), ShiningColor, ORANGE},
            {SdfRoundCone(At(-0.4f, 2, 2.4f), At(0, 7, 2.4f), 2.2f, 0.2f), ShiningColor, YELLOW}};
}
SolidParts MakeLining() {  // quilted cloth
    const Sdf slab = SdfBox(At(0, 0, 0), {9, 1.8f, 11}, 1.6f);
    return {{{[=](const Coord3f & p) {
                  const f32 seam = std::min(std::fabs(std::remainder(p.x + p.z, 6.0f)),
                                            std::fabs(std::remainder(p.x - p.z, 6.0f)));
                  return slab.distance(p) - 1.1f * SmoothStep(0, 1.8f, seam);
              },
              slab.center, slab.radius + 1},
             ClothColor,
             PALE_LINEN}};
}
SolidParts MakeGlass() {
    SolidParts parts;
    for (const Coord3f & centre : {At(2.4f, 2, -1.5f), At(-2.4f, -2, 1.5f)}) {
        parts.push_back({SdfBox(centre, {7.2f, 0.5f, 8.6f}, 0.1f), PaneColor, {0.46f, 0.66f, 0.72f}});
        for (const f32 side : {1.0f, -1.0f}) {  // bright edges
            parts.push_back({SdfBox(centre + At(side * 7.2f, 0, 0), {0.4f, 0.7f, 8.6f}, 0.1f),
                             ShiningColor,
                             {0.84f, 0.96f, 0.96f}});
            parts.push_back({SdfBox(centre + At(0, side * 8.6f, 0), {7.2f, 0.7f, 0.4f}, 0.1f),
                             ShiningColor,
                             {0.84f, 0.96f, 0.96f}});
        }
    }
    return parts;
}
SolidParts MakeCandle() {
    return {{SdfCone(At(0, -9, 0), At(0, 4, 0), 3.1f, 3.1f), ClothColor, {0.96f, 0.82f, 0.48f}},
            {SdfRoundCone(At(2.4f, 3, 1.6f), At(2.5f, -1, 1.9f), 0.9f, 1.1f),
             ClothColor,
             {0.98f, 0.86f, 0.55f},
             0.5f},
            {SdfCone(At(0, -10.5f, 0), At(0, -9, 0), 6, 7.5f), MetalColor, BRASS},
            {SdfRoundCone(At(0, 4, 0), At(0, 6, 0), 0.4f, 0.4f), ShiningColor, {0.2f, 0.12f, 0.08f}},
            {SdfRoundCone(At(0, 7, 0), At(0.3f, 11.5f, 0), 1.7f, 0.2f), ShiningColor, {1, 0.66f, 0.16f}},
            {SdfRoundCone(At(0, 6.6f, 1.2f), At(0, 9, 1.2f), 0.9f, 0.2f), ShiningColor, {1, 0.95f, 0.66f}}};
}
SolidParts MakeAmber() {  // with an insect inside
    Sdf lump = SdfEllipsoid(At(0, 0, 0), {10, 7, 10.5f});
    for (u32 i = 0; i < 14; ++i) {
        const f32 up = 1 - (static_cast<f32>(i) + 0.5f) / 7, angle = static_cast<f32>(i) * 2.4f,
                  across = std::sqrt(1 - up * up);
        const Coord3f outwards = At(across * std::sin(angle), up, across * std::cos(angle));
        lump = SdfIntersect(lump, SdfPlane(outwards * (6.4f + 2 * HashFraction(i, 1, 1)), outwards));
    }
    const auto paint = [](const SurfacePoint & point, const Color & color) {
        const f32 x = std::fabs(point.position.x + point.position.z * 0.4f), y = -point.position.z + 1;
        const bool isBody = std::hypot(x / 1.3f, y / 3.4f) < 1,
                   isLeg =
                       x < 3.6f && std::fabs(y) < 3 && std::fabs(std::remainder(y - 0.5f * x, 2.0f)) < 0.35f;
        return GlassColor(point, isBody || isLeg ? Color{0.30f, 0.12f, 0.03f} : color);
    };
    return {{lump, paint, {0.98f, 0.56f, 0.10f}}};
}
SolidParts MakeScroll() {
    SolidParts parts = {{SdfBox(At(0, 0, 0), {7.5f, 0.5f, 9}, 0.3f), ClothColor, PARCHMENT}};
    for (const f32 y : {9.0f, -9.0f}) {
        parts.push_back({SdfCone(At(-8, y, 0.5f), At(8, y, 0.5f), 2.1f, 2.1f), ClothColor, PARCHMENT});
        parts.push_back(
            {SdfRoundCone(At(-9.8f, y, 0.5f), At(9.8f, y, 0.5f), 1.2f, 1.2f), TimberColor, HIDE * 1.5f});
    }
    for (const f32 y : {5.0f, 2.2f, -0.6f, -3.4f})
        parts.push_back({SdfBox(At(y < -3 ? -1.5f : 0, y, 0.5f), {y < -3 ? 4.0f : 5.5f, 0.2f, 0.5f}, 0.1f),
                         ClothColor,
                         {0.36f, 0.26f, 0.20f}});
    return parts;
}
SolidParts MakeBottledShip() {  // The front of the bottle is missing, so that the ship is visible.
    const Sdf bottle = SdfLoft(At(-9, 0, 0), At(11, 0, 0), VEC_FRONT,
                               {{0, 2.8f, 2.8f, 2.8f}, {3, 3, 3, 3}, {7, 9, 9, 9}, {20, 9, 9, 9}}, 0.1f);
    return {
        {SdfIntersect(SdfShell(bottle, 0.8f), SdfPlane({}, VEC_FRONT)), GlassColor, CLEAR_GLASS},
        {SdfCone(At(-11.5f, 0, 0), At(-8, 0, 0), 2.9f, 2.2f), TimberColor, CORK},
        {SdfIntersect(SdfEllipsoid(At(4.4f, -2, 0), {6, 2.4f, 4}), SdfSlab(-12, -2.6f)), TimberColor,
         HIDE * 1.5f},
        {SdfRoundCone(At(4.4f, -3, 0), At(4.4f, 7, 0), 0.5f, 0.4f), TimberColor, HIDE},
        {SdfRoundCone(At(7, 0.4f, 0.5f), At(4.8f, 5.4f, 0.5f), 2.2f, 0.4f), ClothColor, PALE_LINEN * 1.15f},
        {SdfRoundCone(At(1.8f, 0.2f, 0.5f), At(3.8f, 3.6f, 0.5f), 1.8f, 0.3f), ClothColor,
         PALE_LINEN * 1.15f}};
}
SolidParts MakeWhaleTooth() {
    // an engraved gull above waves
    const auto paint = [](const SurfacePoint & point, const Color & color) {
        const f32 x = std::fabs(-point.position.x + 2), y = -point.position.z,
                  gull = std::fabs(y - 2 * std::sin(std::min(x, 3.2f))),
                  wave = std::fabs(y + 7 - 0.6f * std::sin(3 * x));
        return ClothColor(point, color) *
               (0.35f + 0.65f * SmoothStep(0.3f, 0.6f, std::min(x < 3.2f ? gull : 1, wave)));
    };
    return {{SdfLoft(At(-2, -11, 0), At(-2, 11, 0), VEC_FRONT,
                     {{0, 4.6f, 3.6f, 3.6f},
                      {9, 4.8f, 3.6f, 3.6f, 0, 2, -0.6f},
                      {17, 3, 2.4f, 2.4f, 0, 2, -3.0f},
                      {22, 0.5f, 0.5f, 0.5f, 0, 2, -6}},
                     0.3f),
             paint,
             {0.95f, 0.89f, 0.74f}}};
}
SolidParts MakeMusicBox() {
    return {{SdfBox(At(0, -5, 0), {9.5f, 6, 5}, 0.5f), TimberColor, PINE * 0.9f},
            {SdfBox(At(0, 4.5f, -7), {9.5f, 0.8f, 5.4f}, 0.4f, {0.4f, 0, 0}), TimberColor, PINE * 0.6f},
            {SdfCone(At(-6, 0.4f, 0), At(6, 0.4f, 0), 2.6f, 2.6f), MetalColor, BRASS},
            {SdfRoundCone(At(9, -4, 0), At(11.6f, -4, 0), 0.6f, 0.6f), MetalColor, BRASS},
            {SdfRoundCone(At(11.6f, -4, 0), At(11.6f, 0, 0), 0.6f, 0.6f), MetalColor, BRASS}};
}

const struct {
    ItemIcon icon;
    SolidParts (*make)();
    Coord3f
        turn;  // degrees: until its top is visible, clockwise as seen in the icon, until its right side is visible
} ITEMS[] = {{ITEM_ICON_BACKPACK, MakeBackpack, {15, 0, 18}},
             {ITEM_ICON_BELT_POUCH, MakeBeltPouch, {15, 0, 0}},
             {ITEM_ICON_BAG, MakeBag, {15, 0, 0}},
             {ITEM_ICON_DYE, MakeDye, {15, 0, 0}},
             {ITEM_ICON_POTION, MakePotion, {12, 0, 12}},
             {ITEM_ICON_BREAD, MakeBread, {25, 30, 0}},
             {ITEM_ICON_IRON, MakeIron, {25, 0, 30}},
             {ITEM_ICON_CLOTH, MakeCloth, {20, 0, 25}},
             {ITEM_ICON_WOOD, MakeWood, {35, 0, 40}},
             {ITEM_ICON_SALVAGE_KIT, MakeSalvageKit, {}},
             {ITEM_ICON_TOME, MakeTome, {10, 0, 25}},
             {ITEM_ICON_HILT, MakeHilt, {10, 35, 0}},
             {ITEM_ICON_KEY, MakeKey, {0, 35, 20}},
             {ITEM_ICON_RUNE, MakeRune, {}},
             {ITEM_ICON_FIRE_POT, MakeFirePot, {10, 0, 0}},
             {ITEM_ICON_LINING, MakeLining, {0, 10, 20}},
             {ITEM_ICON_STEEL, MakeSteel, {25, 0, 30}},
             {ITEM_ICON_GLASS, MakeGlass, {10, 0, 28}},
             {ITEM_ICON_CANDLE, MakeCandle, {15, 0, 0}},
             {ITEM_ICON_AMBER, MakeAmber, {}},
             {ITEM_ICON_SCROLL, MakeScroll, {0, 0, 15}},
             {ITEM_ICON_BOTTLED_SHIP, MakeBottledShip, {0, 0, 0}},
             {ITEM_ICON_WHALE_TOOTH, MakeWhaleTooth, {}},
             {ITEM_ICON_MUSIC_BOX, MakeMusicBox, {25, 0, 25}}};
static_assert(std::size(ITEMS) == ITEM_ICON_TERM - ITEM_ICON_BACKPACK);

}  // namespace

void ContentWriteAll() {
    Mesh meshes[std::size(ITEMS)];
    std::vector<std::function<void()>> jobs;
    for (usize i = 0; i < std::size(ITEMS); ++i)
        jobs.push_back([&meshes, i] {
            meshes[i] = MeshMakeRigid(ITEMS[i].make(), {{-15, -15, -15}, {15, 15, 15}},
                                      {.cellSize = 0.4f, .maxTriangles = 3000, .width = 256, .height = 256});
        });
    RunInParallel(jobs);
    for (usize i = 0; i < std::size(ITEMS); ++i) {
        const Coord3f & turn = ITEMS[i].turn;
        IconWrite(ITEMS[i].icon, meshes[i], FINISH_DYED,
                  RotationAbout(VEC_FRONT, turn.y) * RotationAbout(VEC_RIGHT, turn.x) *
                      RotationAbout(VEC_UP, turn.z));
    }
}
