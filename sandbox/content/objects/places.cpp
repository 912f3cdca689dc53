// Props of single locations: stairs, stands, huts on stilts, tents.
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/deck.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/housetrim.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

// A roof or a tent with its ridge along y.
Sdf SdfRidgeRoof(f32 halfWidth, f32 halfLength, f32 eavesHeight, f32 ridgeHeight) {
    const f32 rise = ridgeHeight - eavesHeight, slant = std::hypot(halfWidth, rise);
    return {[=](const Coord3f & p) {
                const f32 aboveEaves = -p.z - eavesHeight;
                return std::max({(std::fabs(p.x) * rise + aboveEaves * halfWidth - halfWidth * rise) / slant,
                                 std::fabs(p.y) - halfLength, -aboveEaves});
            },
            ZUp(0, 0, (eavesHeight + ridgeHeight) / 2), halfWidth + halfLength + rise};
}

void WriteStair(u32 fileId, const Color & stone) {
    constexpr u32 STEPS = 8;
    constexpr f32 HALF_LENGTH = STAIR_LENGTH / 2, STEP_DEPTH = STAIR_LENGTH / STEPS,
                  STEP_HEIGHT = STAIR_RISE / STEPS;
    constexpr f32 SIDE_HALF_WIDTH = 17;  // of the side walls that hold the steps
    SdfModel stair;
    for (u32 i = 0; i < STEPS; ++i) {
        const f32 edge = HALF_LENGTH - STEP_DEPTH * static_cast<f32>(i),
                  top = STEP_HEIGHT * (static_cast<f32>(i) + 1.1f - STEPS / 2.0f);
        stair.Add(SdfBox(ZUp(0, (edge - HALF_LENGTH) / 2, top - 12),
                         {STAIR_HALF_WIDTH + 1, (edge + HALF_LENGTH) / 2, 12}, 0.4f));
    }
    const f32 pitch = std::atan2(STAIR_RISE, STAIR_LENGTH);
    for (const f32 side : {1.0f, -1.0f})
        stair.Add(SdfBox(ZUp(side * (STAIR_HALF_WIDTH + SIDE_HALF_WIDTH), 0, -12),
                         {SIDE_HALF_WIDTH, 2 * HALF_LENGTH, 30}, 0.5f, {pitch, 0, 0}));
    for (const f32 end : {1.0f, -1.0f}) stair.Intersect(SdfPlane(ZUp(0, end * HALF_LENGTH, 0), {0, end, 0}));
    const Painter paint = [=](const SurfacePoint & point) {
        if (std::fabs(point.position.x) > STAIR_HALF_WIDTH + 1 || std::fabs(point.normal.x) > 0.7f) {
            if (point.normal.z > -0.7f) return LayerColors{MasonryColor(point, stone, 19)};
            SurfacePoint coping = point;  // slabs in a row along y
            coping.position.z = 0, coping.normal = VEC_RIGHT;
            return LayerColors{MasonryColor(coping, stone, 28)};
        }
        // Slabs with worn edges, and dirt behind them. No moss where people walk.
        constexpr f32 SLAB_LENGTH = 32;
        const Coord3f & p = point.position;
        const bool isTread = point.normal.y < 0.5f;
        const f32 distance = HALF_LENGTH + (isTread ? 0.0f : 1.0f) - p.y,
                  step = std::floor(distance / STEP_DEPTH), edge = isTread ? distance - step * STEP_DEPTH : 0,
                  slab = p.x / SLAB_LENGTH + 0.4f * step,
                  joint = std::fabs(std::remainder(slab, 1.0f)) * SLAB_LENGTH,
                  shade = HashFraction(static_cast<u32>(slab + 0.5f), static_cast<u32>(step), 5),
                  wear = SmoothStep(3, 0.5f, edge + 3 * Noise(p * 0.3f)),
                  dirt = SmoothStep(STEP_DEPTH - 4, STEP_DEPTH, edge + 2 * Noise(p * 0.4f));
        return LayerColors{stone *
                           ((0.80f + 0.18f * shade + 0.2f * Grain(p * 0.22f) + 0.16f * Noise(p * 1.1f)) *
                            (isTread ? 1 + 0.22f * wear - 0.3f * dirt : 0.74f) *
                            (0.55f + 0.45f * SmoothStep(0.2f, 1, joint)))};
    };
    ModelFile model(fileId);
    model.AddTexturedMesh(MeshMakeRigid(stair,
                                        {{-2, -HALF_LENGTH - 2, -60},
                                         {STAIR_HALF_WIDTH + 2 * SIDE_HALF_WIDTH + 2, HALF_LENGTH + 2, 75}},
                                        {.cellSize = 1.7f,
                                         .maxTriangles = 80,
                                         .width = 512,
                                         .height = 256,
                                         .isMirrored = true,
                                         .painter = paint}),
                          FINISH_PLAIN);
    model.AddSilhouette(STAIR_HALF_WIDTH, STAIR_RISE);
    model.Write();
}

constexpr f32 STANDS_HALF_WIDTH = 104, STANDS_BACK_Y = -68, AWNING_HEIGHT = 176;

Mesh MakeAwning() {
    Mesh awning = MeshGrid(8, 4, [](f32 u, f32 v) {
        return ZUp((0.5f - u) * 2 * (STANDS_HALF_WIDTH + 5),
                   STANDS_BACK_Y - 4 + 100 * std::min(v / 0.86f, 1.0f),
                   AWNING_HEIGHT - 20 * v - 5 * std::sin(u * 12.57f) * std::sin(u * 12.57f) -
                       (v > 0.9f ? 12.0f : 0.0f));
    });
    awning.baseImage = ImagePaint(
        128, 64,
        [](f32 u, f32 v) {
            Color cloth =
                (std::fmod(u * 13, 2.0f) < 1 ? Color{0.16f, 0.27f, 0.44f} : Color{0.80f, 0.75f, 0.63f}) *
                (0.86f + 0.2f * Noise({u * 80, v * 40, 0}));
            cloth.a = v > 0.93f + 0.06f * std::fabs(std::sin(u * 40.84f)) ? 0 : 1;
            return cloth;
        },
        IMAGE_NOT_DITHERED);
    return awning;
}

void WriteStands() {  // benches under an awning
    constexpr u32 ROWS = 5;
    constexpr f32 FRONT_Y = 62, ROW_HEIGHT = 18, ROW_DEPTH = (FRONT_Y - STANDS_BACK_Y) / ROWS;
    SdfModel stands;
    for (u32 i = 0; i < ROWS; ++i) {
        const f32 edge = FRONT_Y - ROW_DEPTH * static_cast<f32>(i),
                  top = ROW_HEIGHT * static_cast<f32>(i + 1);
        stands.Add(SdfBox(ZUp(0, (edge + STANDS_BACK_Y) / 2, top - 11),
                          {STANDS_HALF_WIDTH, (edge - STANDS_BACK_Y) / 2, 11}, 0.4f));
        stands.Add(SdfBox(ZUp(0, edge - 3, top - 1), {STANDS_HALF_WIDTH + 2, 5, 1.6f}, 0.3f));
    }
    stands.Add(SdfBox(ZUp(0, STANDS_BACK_Y + 2, 60), {STANDS_HALF_WIDTH, 2, 72}, 0.3f));
    for (const f32 x : {-STANDS_HALF_WIDTH + 4, STANDS_HALF_WIDTH - 4})
        for (const f32 y : {STANDS_BACK_Y + 3, 22.0f})
            stands.Add(SdfBox(ZUp(x, y, AWNING_HEIGHT / 2 - 8),
                              {2.6f, 2.6f, AWNING_HEIGHT / 2 + (y < 0 ? 6 : -8)}, 0.3f));
    const Painter paint = [](const SurfacePoint & point) {
        constexpr Color RED = {0.46f, 0.15f, 0.12f}, LIME = {0.66f, 0.60f, 0.48f};
        const f32 height = -point.position.z, plank = std::fabs(std::remainder(point.position.x, 13.0f));
        if (std::fabs(point.normal.z) > 0.6f) return LayerColors{WoodColor(point, WOOD * 1.3f, VEC_RIGHT)};
        if (height > ROW_HEIGHT * ROWS + 3 && point.position.y > STANDS_BACK_Y + 5)  // posts of the awning
            return LayerColors{WoodColor(point, WOOD, VEC_UP)};
        const bool isRed = static_cast<i32>(std::floor(height / ROW_HEIGHT)) % 2 == 0;
        return LayerColors{WoodColor(point, isRed ? RED : LIME, VEC_UP) *
                           (0.6f + 0.4f * SmoothStep(0.3f, 0.9f, plank))};
    };
    ModelFile model(PROP_STANDS);
    model.AddTexturedMesh(
        MeshMakeRigid(stands,
                      {{-2, STANDS_BACK_Y - 3, -AWNING_HEIGHT - 4}, {STANDS_HALF_WIDTH + 4, FRONT_Y + 5, 24}},
                      {.cellSize = 2,
                       .maxTriangles = 130,
                       .width = 256,
                       .height = 256,
                       .isMirrored = true,
                       .painter = paint}),
        FINISH_PLAIN);
    model.AddTexturedMesh(MakeAwning(), FINISH_ALPHA_TEST);
    model.AddObstacle({{-STANDS_HALF_WIDTH - 6, STANDS_BACK_Y - 12},
                       {STANDS_HALF_WIDTH + 6, STANDS_BACK_Y - 12},
                       {STANDS_HALF_WIDTH + 6, FRONT_Y + 12},
                       {-STANDS_HALF_WIDTH - 6, FRONT_Y + 12}});
    model.file.radii.Add({.key = 0, .radius = 130});
    model.AddSilhouette(STANDS_HALF_WIDTH, AWNING_HEIGHT);
    model.AddCollisionBox(ZUp(0, STANDS_BACK_Y / 2, 50), {STANDS_HALF_WIDTH, -STANDS_BACK_Y / 2, 50});
    model.Write();
}

// A hut of planks and reeds on eight posts. Its floor is as high above the water as the deck.
struct HutStyle {
    PropFile file;
    f32 roofEndY;  // the roof may cover the porch
    Color wood, reeds;
};
constexpr f32 HUT_FLOOR_HEIGHT = DECK_HEIGHT, HUT_EAVES_HEIGHT = HUT_FLOOR_HEIGHT + 80,
              HUT_RIDGE_HEIGHT = HUT_FLOOR_HEIGHT + 144, HUT_HALF_WIDTH = 52, HUT_HALF_DEPTH = 60,
              HUT_PORCH_END_Y = 106;

SdfModel MakeHut(const HutStyle & style) {
    SdfModel hut;
    hut.Add(SdfIntersect(
        SdfRidgeRoof(HUT_HALF_WIDTH + 22, style.roofEndY, HUT_EAVES_HEIGHT - 16, HUT_RIDGE_HEIGHT),
        SdfPlane(ZUp(0, -HUT_HALF_DEPTH - 18, 0), {0, -1, 0})));
    hut.Subtract(SdfRidgeRoof(HUT_HALF_WIDTH + 12, HUT_PORCH_END_Y + 30, HUT_EAVES_HEIGHT - 30,
                              HUT_RIDGE_HEIGHT - 14));
    if (style.roofEndY > HUT_PORCH_END_Y)
        hut.Add(SdfBox(ZUp(62, HUT_PORCH_END_Y - 6, HUT_FLOOR_HEIGHT + 34), {3, 3, 38}, 0.3f));
    for (const f32 y : {-70.0f, -12.0f, 46.0f, HUT_PORCH_END_Y - 6})
        hut.Add(SdfBox(ZUp(62, y, (HUT_FLOOR_HEIGHT - 130) / 2),
                       {3.4f, 3.4f, (HUT_FLOOR_HEIGHT + 130) / 2 - 3}, 0.3f));
    hut.Add(SdfBox(ZUp(0, (HUT_PORCH_END_Y - 76) / 2, HUT_FLOOR_HEIGHT - 3),
                   {70, (HUT_PORCH_END_Y + 76) / 2, 3}, 0.3f));
    hut.Add(SdfBox(ZUp(0, -8, (HUT_FLOOR_HEIGHT + HUT_EAVES_HEIGHT) / 2),
                   {HUT_HALF_WIDTH, HUT_HALF_DEPTH, (HUT_EAVES_HEIGHT - HUT_FLOOR_HEIGHT) / 2 + 2}, 0.4f));
    hut.Subtract(SdfBox(ZUp(0, HUT_HALF_DEPTH - 8, HUT_FLOOR_HEIGHT + 40), {17, 5, 39}, 0.3f));
    hut.Add(SdfRidgeRoof(HUT_HALF_WIDTH, HUT_HALF_DEPTH - 6, HUT_EAVES_HEIGHT - 2, HUT_RIDGE_HEIGHT - 12));
    return hut;
}

Color HutColor(const HutStyle & style, const SurfacePoint & point) {
    const f32 height = -point.position.z, across = std::fabs(point.position.x);
    if (height > HUT_EAVES_HEIGHT - 18 && point.position.y < style.roofEndY - 4 &&
        across * 64 / 74 + height > HUT_RIDGE_HEIGHT - 16 - (height > HUT_RIDGE_HEIGHT - 14 ? 40 : 0) &&
        std::fabs(point.normal.y) < 0.8f) {  // layers of reeds
        const f32 layer = std::fmod(height * 1.1f + 2 * Noise(point.position * 0.2f), 11.0f);
        return WoodColor(point, style.reeds, {0.7f, 0, 0.7f}) * (0.62f + 0.4f * SmoothStep(0, 5, layer));
    }
    if (point.position.y > HUT_HALF_DEPTH - 15 && point.position.y < HUT_HALF_DEPTH - 9 && across < 17.5f &&
        height > HUT_FLOOR_HEIGHT &&
        height < HUT_FLOOR_HEIGHT + 79) {  // a mat of reeds hangs in the dark doorway
        const f32 reed = std::fabs(std::remainder(height, 4.0f)) / 2, cord = SmoothBand(across, 9, 10.2f),
                  mat = SmoothStep(11, 12, height - HUT_FLOOR_HEIGHT);
        const Color reeds = WoodColor(point, Color{0.50f, 0.42f, 0.24f} * Mix(1, 0.6f, cord), VEC_RIGHT);
        return Mix({0.07f, 0.055f, 0.045f}, reeds * (1 - 0.5f * reed * reed), mat);
    }
    const f32 plank = std::fabs(
        std::remainder(point.normal.x * point.normal.x > 0.5f ? point.position.y : point.position.x, 9.0f));
    return WoodColor(point, style.wood * (height < HUT_FLOOR_HEIGHT - 7 ? 0.75f : 1.05f), VEC_UP) *
           (height > HUT_FLOOR_HEIGHT - 1 && height < HUT_RIDGE_HEIGHT
                ? 0.55f + 0.45f * SmoothStep(4.5f, 4.1f, plank)
                : 1.0f);
}

// Railings on both sides of the entrance, and a ladder to the boats.
Mesh MakeHutRails() {
    SdfModel rails;
    for (const f32 side : {1.0f, -1.0f}) {
        for (const f32 x : {24.0f, 64.0f})
            rails.Add(SdfBox(ZUp(side * x, HUT_PORCH_END_Y - 5, HUT_FLOOR_HEIGHT + 12), {2, 2, 13}, 0.2f));
        for (const f32 height : {12.0f, 23.0f})
            rails.Add(SdfBox(ZUp(side * 44, HUT_PORCH_END_Y - 5, HUT_FLOOR_HEIGHT + height), {23, 1.5f, 1.8f},
                             0.2f));
    }
    constexpr f32 LEAN = 0.16f, LADDER_X = 74;  // the ladder's foot is further out
    for (const f32 y : {72.0f, 92.0f})
        rails.Add(SdfBox(ZUp(LADDER_X + 6, y, HUT_FLOOR_HEIGHT - 32), {1.8f, 1.8f, 47}, 0.2f, {0, LEAN, 0}));
    for (f32 height = -56; height < 12; height += 13)
        rails.Add(SdfBox(ZUp(LADDER_X + 6 - (height + 32) * LEAN, 82, HUT_FLOOR_HEIGHT + height),
                         {1.5f, 11, 1.5f}, 0.2f));
    const Painter paint = [](const SurfacePoint & point) {
        return LayerColors{
            WoodColor(point, WOOD * 1.1f, -point.position.z > HUT_FLOOR_HEIGHT + 9 ? VEC_RIGHT : VEC_UP)};
    };
    return MeshMakeRigid(rails, {{-70, 68, -HUT_FLOOR_HEIGHT - 30}, {94, HUT_PORCH_END_Y + 2, 46}},
                         {.cellSize = 1.3f, .maxTriangles = 330, .painter = paint});
}

TrimMesh MakeHutTrims() {
    TrimMesh trims;
    const auto addPanel = [&](const Coord3f & centre, const Coord3f & outwards, f32 halfWidth, f32 halfHeight,
                              TrimPart part) {
        const Coord3f right = Coord3f{-outwards.y, outwards.x, 0} * halfWidth, up = VEC_UP * halfHeight;
        trims.AddPanel(centre - right + up, centre + right + up, centre - right - up, part);
    };
    constexpr f32 WINDOW_HEIGHT = HUT_FLOOR_HEIGHT + 46;
    for (const f32 side : {1.0f, -1.0f}) {
        const Coord3f outwards = VEC_RIGHT * side, wall = VEC_RIGHT * (side * HUT_HALF_WIDTH);
        for (const f32 y : {-36.0f, 16.0f}) {
            const Coord3f centre = wall + ZUp(0, y, WINDOW_HEIGHT);
            addPanel(centre + outwards * 0.6f, outwards, 10, 11.5f,
                     y * side > 0 ? TRIM_WINDOW_LIT : TRIM_WINDOW_DARK);
            trims.AddBox(centre + ZUp(side * 2, 0, -13), outwards, 13, 1.4f, 2, TRIM_WOOD_DARK);
        }
    }
    addPanel(ZUp(-35, HUT_HALF_DEPTH - 7, HUT_FLOOR_HEIGHT + 9), VEC_FRONT, 16, 9, TRIM_POTS);
    return trims;
}

void WriteHut(const HutStyle & style) {
    ModelFile model(style.file);
    MakeHutTrims().AddTo(&model);
    const Painter paint = [&](const SurfacePoint & point) { return LayerColors{HutColor(style, point)}; };
    model.AddTexturedMesh(MeshMakeRigid(MakeHut(style),
                                        {{-2, -82, -HUT_RIDGE_HEIGHT - 4}, {80, HUT_PORCH_END_Y + 4, 134}},
                                        {.cellSize = 2.2f,
                                         .maxTriangles = 230,
                                         .width = 512,
                                         .height = 256,
                                         .isMirrored = true,
                                         .painter = paint}),
                          FINISH_PLAIN);
    model.AddTexturedMesh(MakeHutRails(), FINISH_PLAIN);
    model.AddObstacle({{-84, -88}, {84, -88}, {84, 108}, {-84, 108}});
    model.file.radii.Add({.key = 0, .radius = 130});
    model.AddSilhouette(80, HUT_RIDGE_HEIGHT);
    model.AddCollisionBox(ZUp(0, -8, HUT_FLOOR_HEIGHT + 63), {72, 70, 71});
    model.Write();
}

void WriteTent(u32 fileId, const Color & cloth, const Color & stripe) {
    constexpr f32 HALF_WIDTH = 54, HALF_LENGTH = 62, HEIGHT = 92, THICKNESS = 4;
    const Sdf outside = SdfRidgeRoof(HALF_WIDTH, HALF_LENGTH, -8, HEIGHT);
    SdfModel tent;
    tent.Add(outside);
    tent.Subtract(SdfRidgeRoof(HALF_WIDTH - THICKNESS, HALF_LENGTH - THICKNESS, -20, HEIGHT - THICKNESS));
    // the entrance
    tent.Subtract(
        SdfIntersect(SdfRidgeRoof(24, HALF_LENGTH + 9, -20, HEIGHT - 18), SdfPlane({}, {0, -1, 0})));
    tent.Add(SdfRoundCone(ZUp(0, HALF_LENGTH + 3, -8), ZUp(0, HALF_LENGTH + 3, HEIGHT + 9), 2, 1.6f));
    tent.Add(SdfRoundCone(ZUp(0, -HALF_LENGTH - 3, -8), ZUp(0, -HALF_LENGTH - 3, HEIGHT + 9), 2, 1.6f));
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    // a bed
    tent.Add(SdfLoft(ZUp(26, -46, 5), ZUp(26, 36, 5), VEC_UP, {{0, 17, 5, 5}, {82, 17, 4, 4}}, 0.2f));
    const Painter paint = [=](const SurfacePoint & point) {
        const f32 height = -point.position.z;
        if (std::fabs(point.position.y) > HALF_LENGTH + 0.6f)  // tent poles
            return LayerColors{WoodColor(point, WOOD, VEC_UP)};
        if (height < 12 && point.position.x > 8 &&
            outside.distance(point.position) < -THICKNESS / 2)  // the bed
            return LayerColors{ClothColor(point, {0.36f, 0.22f, 0.16f})};
        const f32 seam = std::fabs(std::remainder(point.position.y, 31.0f)),
                  wear = 0.84f + 0.26f * Grain(point.position * 0.07f);
        const Color canvas = Mix(cloth, stripe, SmoothBand(height, 16, 27, 1));
        return LayerColors{ClothColor(point, canvas) *
                           (wear * (seam < 0.9f ? 0.7f : 1.0f) * (0.7f + 0.3f * SmoothStep(-4, 12, height)))};
    };
    ModelFile model(fileId);
    model.AddTexturedMesh(
        MeshMakeRigid(
            tent, {{-HALF_WIDTH - 8, -HALF_LENGTH - 8, -HEIGHT - 12}, {HALF_WIDTH + 8, HALF_LENGTH + 8, 12}},
            {.cellSize = 2, .maxTriangles = 240, .width = 256, .height = 256, .painter = paint}),
        FINISH_PLAIN);
    model.AddObstacle({{-HALF_WIDTH - 8, -HALF_LENGTH - 8},
                       {HALF_WIDTH + 8, -HALF_LENGTH - 8},
                       {HALF_WIDTH + 8, HALF_LENGTH + 8},
                       {-HALF_WIDTH - 8, HALF_LENGTH + 8}});
    model.file.radii.Add({.key = 0, .radius = 90});
    model.AddSilhouette(HALF_WIDTH, HEIGHT);
    model.AddCollisionBox(ZUp(0, 0, 30), {HALF_WIDTH - 12, HALF_LENGTH, 30});
    model.Write();
}

// A round tent with a pointed roof, open in front.
void WritePavilion() {
    constexpr f32 RADIUS = 50, EAVES_RADIUS = 57, EAVES_HEIGHT = 60, HEIGHT = 138, THICKNESS = 4;
    constexpr f32 STRIPES = 16;
    SdfModel tent;
    tent.Add(SdfIntersect(SdfShell(SdfInfiniteCylinder({}, VEC_UP, RADIUS - THICKNESS / 2), THICKNESS),
                          SdfSlab(-8, EAVES_HEIGHT + 9)));
    tent.Subtract(SdfIntersect(SdfRidgeRoof(21, 80, -20, 74), SdfPlane({}, {0, -1, 0})));  // the entrance
    const Sdf roof = SdfCone(ZUp(0, 0, EAVES_HEIGHT), ZUp(0, 0, HEIGHT), EAVES_RADIUS, 2.5f),
              below = SdfCone(ZUp(0, 0, EAVES_HEIGHT - 7), ZUp(0, 0, HEIGHT - 9), EAVES_RADIUS, 2);
    tent.Add({[=](const Coord3f & p) { return std::max(roof.distance(p), -below.distance(p)); }, roof.center,
              roof.radius});
    tent.Add(SdfRoundCone(ZUp(0, 0, -8), ZUp(0, 0, HEIGHT + 22), 2.2f, 1.6f));
    const Painter paint = [](const SurfacePoint & point) {
        const f32 height = -point.position.z, radius = std::hypot(point.position.x, point.position.y);
        if (radius < 3 && height > HEIGHT - 12) return LayerColors{WoodColor(point, WOOD, VEC_UP)};
        const f32 stripe = std::atan2(point.position.x, point.position.y) / TWO_PI * STRIPES + 40,
                  seam = std::fabs(std::remainder(stripe, 1.0f)) * radius / STRIPES * TWO_PI;
        const bool isGreen = std::fmod(stripe, 2.0f) < 1;
        const bool isBorder = radius > RADIUS + 1 && height < EAVES_HEIGHT + 9;
        const Color canvas = isGreen != isBorder ? Color{0.36f, 0.44f, 0.27f} : Color{0.80f, 0.73f, 0.56f};
        return LayerColors{ClothColor(point, canvas) *
                           ((0.86f + 0.24f * Grain(point.position * 0.07f)) * (seam < 0.6f ? 0.75f : 1.0f) *
                            (0.7f + 0.3f * SmoothStep(-4, 12, height)))};
    };
    ModelFile model(PROP_PAVILION);
    model.AddTexturedMesh(
        MeshMakeRigid(tent, {{-62, -62, -HEIGHT - 28}, {62, 62, 12}},
                      {.cellSize = 2.4f, .maxTriangles = 420, .width = 512, .height = 256, .painter = paint}),
        FINISH_PLAIN);
    model.AddRoundObstacle(RADIUS + 14);
    model.AddSilhouette(EAVES_RADIUS, HEIGHT);
    model.AddCollisionPillar({}, RADIUS, EAVES_HEIGHT);
    model.Write();
}

}  // namespace

void WriteLocationPropModels() {
    WriteStair(PROP_STAIR, STONE), WriteStair(PROP_STAIR_GOLD, SANDSTONE), WriteStands();
    WriteHut({.file = PROP_HUT, .roofEndY = 78, .wood = WOOD, .reeds = {0.58f, 0.49f, 0.29f}});
    WriteHut({.file = PROP_HUT_PORCH,
              .roofEndY = 108,
              .wood = {0.42f, 0.38f, 0.33f},
              .reeds = {0.46f, 0.40f, 0.28f}});
    WriteTent(PROP_TENT, {0.70f, 0.61f, 0.44f}, {0.36f, 0.40f, 0.26f});
    WriteTent(PROP_TENT_RED, {0.74f, 0.56f, 0.36f}, {0.46f, 0.20f, 0.15f});
    WritePavilion();
}
