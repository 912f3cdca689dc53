// Props of streets and squares.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>
#include <span>

namespace {

constexpr Color IRON = {0.26f, 0.26f, 0.29f}, FLAME = {1.0f, 0.52f, 0.20f};

Image PaintSoftDisc() {
    return ImagePaint(32, 32, [](f32 u, f32 v) {
        return Color{1, 1, 1, std::pow(Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2), 1.6f)};
    });
}

void AddFire(ModelFile * model, const Coord3f & position, f32 size) {
    const u32 glow = model->AddGlowMaterial(PaintSoftDisc());
    model->AddCloud({.material = glow,
                     .bone = MDL_NONE,
                     .size = 1,
                     .acceleration = {0, 0, -34 * size},
                     .drag = 0.3f,
                     .lifetime = {0.4f, 0.8f},
                     .flags = GR_CLOUD_QUAD_GEOMETRY},
                    {{.position = position,
                      .switchIndex = MDL_NONE,
                      .def = {.shape = GR_CLOUD_SHAPE_DISC,
                              .period = 0.03f,
                              .extent = {0, 6 * size},
                              .velocity = {0, 0, -20 * size},
                              .randomVelocity = {0, 4 * size},
                              .mass = {1, 1}}}},
                    // colours and sizes by age
                    {{0, 0x00FFB050}, {0.1f, 0xC0FFA848}, {0.35f, 0xA0F06820}, {0.8f, 0x00802008}},
                    {{0, 6 * size}, {0.2f, 12 * size}, {0.8f, 4 * size}});
}

void WriteFence() {
    SdfModel fence;
    for (const f32 x : {-44.0f, 0.0f, 44.0f})
        fence.Add(SdfBox(ZUp(x, 0, 15), {3, 3, 21}, 0.8f, {0, x * 0.0006f, 0.1f}));
    for (const f32 height : {13.0f, 26.0f})
        fence.Add(SdfBox(ZUp(0, 3, height), {48, 1.5f, 3}, 0.5f, {0, height * 0.001f - 0.02f, 0}));
    ModelFile model(PROP_FENCE);
    model.AddTexturedMesh(MeshMakeRigid(fence, {{-50, -5, -38}, {50, 6, 7}},
                                        {.cellSize = 1.5f,
                                         .maxTriangles = 190,
                                         .width = 128,
                                         .height = 64,
                                         .painter =
                                             [](const SurfacePoint & point) {
                                                 const bool isRail = point.position.y > 1.3f;
                                                 return LayerColors{WoodColor(point, WOOD * 0.95f,
                                                                              isRail ? VEC_RIGHT : VEC_UP)};
                                             }}),
                          FINISH_PLAIN);
    model.AddObstacle({{-48, -5}, {48, -5}, {48, 6}, {-48, 6}});
    model.file.radii.Add({.key = 0, .radius = 48});
    model.AddSilhouette(48, 36);
    model.Write();
}

void WriteWell() {  // without a roof, which would hide much of the square from the camera
    SdfModel well;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    well.Add(SdfLoft(ZUp(0, 0, -6), ZUp(0, 0, 25), VEC_FRONT,
                     {{0, 28, 28, 28}, {26, 26, 26, 26}, {27, 28, 28, 28}, {31, 28, 28, 28}}, 0.001f));
    well.Subtract(SdfInfiniteCylinder({}, VEC_UP, 20));
    well.Add(SdfBox(ZUp(0, 0, 4), {20, 20, 6}, 1));
    for (const f32 side : {1.0f, -1.0f}) well.Add(SdfBox(ZUp(side * 24, 0, 42), {2.4f, 2.4f, 26}, 0.4f));
    well.Add(SdfRoundCone(ZUp(-24, 0, 62), ZUp(24, 0, 62), 3, 3));
    well.Add(SdfRoundCone(ZUp(0, 0, 60), ZUp(0, 0, 40), 1.4f, 1.4f));  // rope
    well.Add(SdfLoft(ZUp(0, 0, 30), ZUp(0, 0, 41), VEC_FRONT, {{0, 5, 5, 5}, {11, 6.2f, 6.2f, 6.2f}}, 0.05f));
    ModelFile model(PROP_WELL);
    model.AddTexturedMesh(
        MeshMakeRigid(
            well, {{-31, -31, -70}, {31, 31, 7}},
            {.cellSize = 1.8f,
             .maxTriangles = 560,
             .width = 512,
             .height = 256,
             .painter =
                 [](const SurfacePoint & point) {
                     const f32 height = -point.position.z,
                               radius = std::hypot(point.position.x, point.position.y);
                     if (height < 26 && radius > 19)  // the wall
                         return LayerColors{
                             DampStoneColor(point, MasonryColor(point, STONE, 13, ROUND_MASONRY), height)};
                     if (height < 13 && radius < 20.5f) return LayerColors{{0.05f, 0.10f, 0.13f}};  // water
                     if (radius < 2.4f && height > 41 && height < 59)  // the rope
                         return LayerColors{ClothColor(point, {0.62f, 0.54f, 0.38f})};
                     if (radius < 7.5f && height < 42)  // the bucket
                         return LayerColors{Mix(WoodColor(point, WOOD, VEC_UP), MetalColor(point, IRON),
                                                SmoothBand(height, 32, 34) + SmoothBand(height, 38, 40))};
                     return LayerColors{WoodColor(point, WOOD * 0.9f,
                                                  std::fabs(point.position.x) > 21 ? VEC_UP : VEC_RIGHT)};
                 }}),
        FINISH_PLAIN);
    model.AddRoundObstacle(31, 8);
    model.AddSilhouette(28, 68);
    model.AddCollisionPillar({}, 26, 25);
    model.Write();
}

void WriteBookcase() {
    constexpr f32 HALF_WIDTH = 19, DEPTH = 7, SHELF_HEIGHT = 22, TOP_HEIGHT = 2 * SHELF_HEIGHT + 4,
                  RECESS = 2;
    SdfModel bookcase;
    bookcase.Add(SdfBox(ZUp(0, 0, TOP_HEIGHT / 2 - 2), {HALF_WIDTH, DEPTH, TOP_HEIGHT / 2 + 2}, 0.3f));
    for (const f32 floor : {3.0f, 3 + SHELF_HEIGHT})
        bookcase.Subtract(SdfBox(ZUp(0, DEPTH, floor + 9.5f), {HALF_WIDTH - 2.5f, RECESS, 9.5f}, 0.1f));
    bookcase.Add(SdfBox(ZUp(-6, 0, TOP_HEIGHT + 2), {8, 5.5f, 2}, 0.3f, {0, 0, 0.2f}));
    bookcase.Add(SdfBox(ZUp(-5, 0, TOP_HEIGHT + 6), {7, 5, 2}, 0.3f, {0, 0, -0.15f}));
    ModelFile model(PROP_BOOKCASE);
    model.AddTexturedMesh(
        MeshMakeRigid(
            bookcase, {{-HALF_WIDTH - 3, -DEPTH - 3, -TOP_HEIGHT - 11}, {HALF_WIDTH + 3, DEPTH + 3, 5}},
            {.cellSize = 1.2f,
             .maxTriangles = 130,
             .painter =
                 [](const SurfacePoint & point) {
                     constexpr Color BINDINGS[] = {{0.46f, 0.12f, 0.10f}, {0.14f, 0.22f, 0.40f},
                                                   {0.60f, 0.44f, 0.18f}, {0.18f, 0.31f, 0.20f},
                                                   {0.66f, 0.58f, 0.44f}, {0.33f, 0.17f, 0.32f}};
                     const f32 height = -point.position.z;
                     if (height > TOP_HEIGHT + 0.3f)
                         return LayerColors{LeatherColor(point, BINDINGS[height > TOP_HEIGHT + 4])};
                     if (point.normal.y < 0.6f || point.position.y > DEPTH - RECESS / 2)
                         return LayerColors{WoodColor(point, WOOD, VEC_RIGHT)};
                     // Spines of books with different heights.
                     constexpr f32 BOOK_WIDTH = 3.7f;
                     const u32 row = height > 2 + SHELF_HEIGHT,
                               book = static_cast<u32>((point.position.x + HALF_WIDTH) / BOOK_WIDTH);
                     const f32 heightOnShelf = height - 3 - SHELF_HEIGHT * static_cast<f32>(row),
                               bookHeight = 12.5f + 5 * HashFraction(book, row, 1),
                               edge = std::fabs(
                                   std::remainder((point.position.x + HALF_WIDTH) / BOOK_WIDTH, 1.0f));
                     if (heightOnShelf > bookHeight) return LayerColors{WOOD * 0.25f};
                     const Color & binding = BINDINGS[(book * 5 + row * 3 + book / 4) % std::size(BINDINGS)];
                     return LayerColors{
                         Mix(binding, GOLD, SmoothBand(height, bookHeight - 4, bookHeight - 2.6f, 0.3f)) *
                         (0.45f + 0.75f * SmoothStep(0, 0.3f, edge))};
                 }}),
        FINISH_PLAIN);
    model.AddObstacle({{-HALF_WIDTH - 2, -DEPTH - 2},
                       {HALF_WIDTH + 2, -DEPTH - 2},
                       {HALF_WIDTH + 2, DEPTH + 2},
                       {-HALF_WIDTH - 2, DEPTH + 2}});
    model.file.radii.Add({.key = 0, .radius = 21});
    model.AddSilhouette(HALF_WIDTH, TOP_HEIGHT);
    model.Write();
}

// Returns the opacity of a banner's emblem, relative to its centre. Emblems have a radius of 0.33.
using EmblemMask = f32 (*)(f32 x, f32 y);

f32 RingEmblem(f32 x, f32 y) { return SmoothBand(std::hypot(x, y), 0.13f, 0.19f, 0.012f); }
f32 SunEmblem(f32 x, f32 y) {
    constexpr f32 RAYS = 8;
    const f32 distance = std::hypot(x, y), ray = std::cos(std::atan2(y, x) * RAYS);
    return std::max(SmoothStep(0.15f, 0.13f, distance),
                    SmoothBand(distance, 0.19f, 0.33f, 0.012f) * SmoothStep(0.2f, 0.5f, ray - distance));
}
f32 MountainEmblem(f32 x, f32 y) {  // a mountain in front of another one
    const f32 height = std::max(0.26f - 1.3f * std::fabs(x + 0.07f), 0.10f - 1.3f * std::fabs(x - 0.15f));
    return SmoothBand(y, -0.2f, height, 0.012f);
}
f32 ReedEmblem(f32 x, f32 y) {
    const f32 stalkIndex = std::round(std::clamp(x / 0.14f, -1.0f, 1.0f)),
              height = 0.28f - 0.12f * std::fabs(stalkIndex),
              stalkDistance = std::fabs(x - 0.14f * stalkIndex);
    return SmoothBand(y, -0.3f, height, 0.012f) *
           SmoothStep(0.012f, 0, stalkDistance - (std::fabs(y - height + 0.14f) < 0.08f ? 0.042f : 0.018f));
}
f32 WaveEmblem(f32 x, f32 y) {
    const f32 waveY = y - 0.035f * std::cos(x * 22),
              waveIndex = std::round(std::clamp(waveY / 0.15f, -1.0f, 1.0f));
    return SmoothStep(0.045f, 0.033f, std::fabs(waveY - 0.15f * waveIndex)) *
           SmoothStep(0.32f, 0.3f, std::fabs(x));
}

void WriteBanner(u32 fileId, const Color & dye, const Color & thread, EmblemMask emblem) {
    constexpr f32 POLE_X = -20;  // beside the cloth, so that the emblem is visible from both sides
    SdfModel pole;
    pole.Add(SdfRoundCone(ZUp(POLE_X, 0, -4), ZUp(POLE_X, 0, 124), 1.9f, 1.4f));
    pole.Add(SdfRoundCone(ZUp(POLE_X, 0, 118), ZUp(18, 0, 118), 1.2f, 1.2f), 0.3f);
    pole.Add(SdfRoundCone(ZUp(POLE_X, 0, 104), ZUp(POLE_X + 12, 0, 117), 1, 1), 0.3f);
    pole.Add(SdfEllipsoid(ZUp(POLE_X, 0, 128), {2, 2, 4}), 0.3f);
    pole.Add(SdfBox(ZUp(POLE_X, 0, 2), {7, 7, 4}, 1));
    ModelFile model(fileId);
    model.AddTexturedMesh(
        MeshMakeRigid(pole, {{POLE_X - 9, -9, -134}, {21, 9, 5}},
                      {.cellSize = 1.3f,
                       .maxTriangles = 200,
                       .width = 64,
                       .height = 128,
                       .painter =
                           [](const SurfacePoint & point) {
                               const f32 height = -point.position.z;
                               return LayerColors{
                                   height > 122.5f ? MetalColor(point, GOLD)
                                   : height < 6.5f
                                       ? RockColor(point, STONE)
                                       : WoodColor(point, WOOD * 0.85f, height > 116 ? VEC_RIGHT : VEC_UP)};
                           }}),
        FINISH_PLAIN);
    // A guild's tabard can replace this texture. It has the same size and is rotated by 90 degrees, too.
    const u32 cloth = model.AddTexture(
        ImagePaint(256, 128,
                   [&](f32 u, f32 v) {
                       const f32 x = std::fabs(v - 0.5f) * 2, downwards = 1 - u,
                                 trim = std::max(SmoothBand(x, 0.82f, 0.9f, 0.02f),
                                                 SmoothBand(downwards, 0.94f, 0.97f, 0.006f));
                       return Mix(dye, thread, std::max(trim, emblem(v - 0.5f, (0.36f - downwards) * 1.9f))) *
                              (0.86f + 0.2f * Noise({u * 120, v * 60, 0}));
                   }),
        IMAGE_MIPMAPPED);
    model.AddCloth(
        {.columns = 5,
         .rows = 8,
         .bone = 0,
         .material = model.AddMaterial(
             {.blend = GR_TEXOP_LOAD, .sortOrder = GR_SORT_DEFAULT, .isLit = true, .color = MDL_NONE},
             {{.texture = cloth, .blit = MODEL_BLIT_TABARD, .op = GR_TEXOP_LOAD}}),
         .position = [](f32 u, f32 v) { return ZUp(16 - 32 * u, 1.8f, 116.5f - 66 * v); },
         .uv = [](f32 u, f32 v) { return Coord2f{1 - v, u}; },
         .colliders = {{GR_CLOTH_PLANE, 0, {0, 1.4f, 0}, {0, 1, 0}, 0}},
         .stiffness = 12});
    model.AddObstacle({{POLE_X - 9, -9}, {POLE_X + 9, -9}, {POLE_X + 9, 9}, {POLE_X - 9, 9}});
    model.file.radii.Add({.key = 0, .radius = 30});
    model.AddSilhouette(20, 130);
    model.Write();
}

void WriteCampfire() {
    SdfModel fire;
    for (u32 i = 0; i < 9; ++i) {
        const f32 angle = static_cast<f32>(i) * 0.698f;
        fire.Add(
            SdfEllipsoid(ZUp(std::sin(angle) * 17, std::cos(angle) * 17, 1.5f), {5, 4.2f, 4}, {0, 0, angle}));
    }
    for (u32 i = 0; i < 5; ++i) {
        const f32 angle = static_cast<f32>(i) * 1.2566f;
        fire.Add(SdfRoundCone(ZUp(std::sin(angle) * 12, std::cos(angle) * 12, 2),
                              ZUp(std::sin(angle + 2.6f) * 3, std::cos(angle + 2.6f) * 3, 14), 2.4f, 1.7f));
    }
    ModelFile model(PROP_CAMPFIRE);
    model.AddTexturedMesh(
        MeshMakeRigid(fire, {{-23, -23, -18}, {23, 23, 4}},
                      {.cellSize = 1.5f,
                       .maxTriangles = 260,
                       .painter =
                           [](const SurfacePoint & point) {
                               const f32 radius = std::hypot(point.position.x, point.position.y),
                                         ember = SmoothStep(11, 2, radius) *
                                                 SmoothStep(0.4f, 0.7f, Grain(point.position * 0.5f));
                               return LayerColors{radius > 13.5f
                                                      ? RockColor(point, STONE * 0.8f)
                                                      : WoodColor(point, {0.13f, 0.09f, 0.07f}, VEC_UP),
                                                  FLAME * (0.9f * ember)};
                           }}),
        FINISH_GLOWING);
    AddFire(&model, ZUp(0, 0, 6), 1);
    model.AddRoundObstacle(21, 6);
    model.AddSilhouette(20, 30);
    model.Write();
}

void WriteBarrel() {
    SdfModel barrel;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    barrel.Add(SdfLoft(ZUp(0, 0, 0), ZUp(0, 0, 32), VEC_FRONT,
                       {{0, 9.5f, 9.5f, 9.5f}, {16, 12.4f, 12.4f, 12.4f}, {32, 9.5f, 9.5f, 9.5f}}, 0.001f));
    barrel.Subtract(SdfIntersect(SdfInfiniteCylinder({}, VEC_UP, 8.2f), SdfSlab(30, 40)));
    const auto hoops = [](f32 height) {
        return std::max({SmoothBand(height, 3, 5.4f), SmoothBand(height, 10, 12.4f),
                         SmoothBand(height, 20, 22.4f), SmoothBand(height, 27, 29.4f)});
    };
    barrel.Displace([=](const Coord3f & p) {
        return 0.35f * hoops(-p.z) * SmoothStep(8.8f, 9.2f, std::hypot(p.x, p.y));
    });
    ModelFile model(PROP_BARREL);
    model.AddTexturedMesh(
        MeshMakeRigid(barrel, {{-14, -14, -34}, {14, 14, 2}},
                      {.cellSize = 1.1f,
                       .maxTriangles = 190,
                       .width = 128,
                       .height = 64,
                       .painter =
                           [=](const SurfacePoint & point) {
                               const f32 stave = std::fabs(std::remainder(
                                             std::atan2(point.position.x, point.position.y) * 2.86f, 1.0f)),
                                         isSide = std::fabs(point.normal.z) < 0.7f ? 1.0f : 0.0f;
                               return LayerColors{
                                   Mix(WoodColor(point, WOOD, VEC_UP) *
                                           (0.55f + 0.45f * SmoothStep(0.5f, 0.44f, stave * isSide)),
                                       MetalColor(point, IRON), hoops(-point.position.z) * isSide)};
                           }}),
        FINISH_PLAIN);
    model.AddRoundObstacle(14, 6);
    model.AddSilhouette(12, 32);
    model.Write();
}

void WriteCrate() {
    SdfModel crate;
    crate.Add(SdfBox(ZUp(0, 0, 14), {13, 13, 13}, 0.3f));
    for (const f32 a : {1.0f, -1.0f})
        for (const f32 b : {1.0f, -1.0f}) {
            crate.Add(SdfBox(ZUp(a * 12, b * 12, 14), {2.4f, 2.4f, 14.3f}, 0.4f));
            crate.Add(SdfBox(ZUp(a * 12, 0, 14 + b * 12), {2.4f, 14.3f, 2.4f}, 0.4f));
            crate.Add(SdfBox(ZUp(0, a * 12, 14 + b * 12), {14.3f, 2.4f, 2.4f}, 0.4f));
        }
    ModelFile model(PROP_CRATE);
    model.AddTexturedMesh(
        MeshMakeRigid(
            crate, {{-16, -16, -30}, {16, 16, 2}},
            {.cellSize = 1.2f,
             .maxTriangles = 200,
             .width = 128,
             .height = 64,
             .painter =
                 [](const SurfacePoint & point) {
                     const f32 centreDistance =
                                   std::max({std::fabs(point.position.x), std::fabs(point.position.y),
                                             std::fabs(point.position.z + 14)}),
                               plank = std::fabs(
                                   std::fmod(point.position.x + point.position.y * 0.3f + 100, 5.2f) - 2.6f);
                     return LayerColors{
                         WoodColor(point, centreDistance > 13.6f ? WOOD * 1.1f : WOOD * 0.85f, VEC_UP) *
                         (centreDistance > 13.6f ? 1 : 0.6f + 0.4f * SmoothStep(2.6f, 2.2f, plank))};
                 }}),
        FINISH_PLAIN);
    model.AddObstacle({{-15, -15}, {15, -15}, {15, 15}, {-15, 15}});
    model.file.radii.Add({.key = 0, .radius = 20});
    model.AddSilhouette(14, 28);
    model.Write();
}

// A glow around a lamp, which always faces the camera.
void AddHalo(ModelFile * model, const Coord3f & lamp, f32 size, const Color & color) {
    Mesh halo =
        MeshGrid(1, 1, [=](f32 u, f32 v) { return Coord3f{(0.5f - u) * size, 0, (v - 0.5f) * size}; });
    model->file.bones.Add({0, lamp});
    constexpr u8 LAMP_BONE = 1;
    MeshTransform(&halo, lamp, UNROTATED, UNSCALED, LAMP_BONE);
    const u32 glow = model->AddGlowMaterial(ImagePaint(32, 32, [=](f32 u, f32 v) {
        return Color{color.r, color.g, color.b,
                     color.a * std::pow(Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2), 2.0f)};
    }));
    model->AddMesh(halo, glow, MDL_MESH_BILLBOARD);
}

void WriteLantern() {
    SdfModel post;
    post.Add(SdfBox(ZUp(0, 0, 42), {2.1f, 2.1f, 46}, 0.5f));
    post.Add(SdfBox(ZUp(0, 0, 2), {5, 5, 5}, 0.8f));
    post.Add(SdfBox(ZUp(0, 7, 86), {1.5f, 9, 1.5f}, 0.4f));
    post.Add(SdfBox(ZUp(0, 14, 73), {4.2f, 4.2f, 6}, 0.5f));
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    post.Add(
        SdfLoft(ZUp(0, 14, 79), ZUp(0, 14, 85), VEC_FRONT, {{0, 6, 6, 6, 0, 6}, {6, 1, 1, 1, 0, 6}}, 0.05f));
    ModelFile model(PROP_LANTERN);
    model.AddTexturedMesh(
        MeshMakeRigid(
            post, {{-1, -6, -92}, {7, 21, 4}},
            {.cellSize = 1.1f,
             .maxTriangles = 150,
             .width = 64,
             .height = 128,
             .isMirrored = true,
             .painter =
                 [](const SurfacePoint & point) {
                     const f32 height = -point.position.z;
                     // the panes of the lamp
                     if (height > 67.5f && height < 78.5f && point.position.y > 9 &&
                         std::fabs(point.position.x) < 3.3f + (std::fabs(point.normal.x) > 0.5f ? 9 : 0) &&
                         (std::fabs(point.normal.y) > 0.5f || std::fabs(point.position.y - 14) < 3.3f))
                         return LayerColors{{0.9f, 0.6f, 0.25f}, {0.9f, 0.58f, 0.22f}};
                     return LayerColors{point.position.y > 8 ? MetalColor(point, IRON)
                                        : height < 6.5f      ? RockColor(point, STONE)
                                                             : WoodColor(point, WOOD * 0.75f, VEC_UP)};
                 }}),
        FINISH_GLOWING);
    AddHalo(&model, ZUp(0, 14, 73), 56, {1.0f, 0.62f, 0.28f, 0.5f});
    model.AddRoundObstacle(7, 6);
    model.AddSilhouette(10, 90);
    model.Write();
}

void WriteReedLamp() {  // hangs from one of three reeds
    const Coord3f lamp = ZUp(0, 9, 41);
    SdfModel reeds;
    reeds.Add(SdfRoundCone(ZUp(0, 0, -5), ZUp(0, 1, 46), 1.1f, 0.8f));
    reeds.Add(SdfRoundCone(ZUp(0, 1, 46), ZUp(0, 9, 50), 0.8f, 0.6f), 1);
    reeds.Add(SdfRoundCone(ZUp(3, -2, -5), ZUp(7, -5, 58), 1.0f, 0.5f));
    reeds.Add(SdfRoundCone(ZUp(-4, 1, -5), ZUp(-9, -1, 49), 1.0f, 0.5f));
    reeds.Add(SdfEllipsoid(ZUp(7, -5, 56), {1.5f, 1.5f, 5}));
    reeds.Add(SdfEllipsoid(lamp, {2.6f, 2.6f, 3.4f}));
    reeds.Add(SdfRoundCone(lamp, ZUp(0, 9, 50), 0.6f, 0.6f));
    ModelFile model(PROP_REED_LAMP);
    model.AddTexturedMesh(
        MeshMakeRigid(reeds, {{-11, -8, -64}, {10, 13, 4}},
                      {.cellSize = 0.7f,
                       .maxTriangles = 260,
                       .width = 64,
                       .height = 64,
                       .painter =
                           [=](const SurfacePoint & point) {
                               if (Length(point.position - lamp) < 4)
                                   return LayerColors{{0.5f, 0.75f, 1}, {0.35f, 0.6f, 0.9f}};
                               const bool isHead = point.position.x > 4 && point.position.z < -50;
                               return LayerColors{WoodColor(
                                   point, isHead ? Color{0.30f, 0.19f, 0.10f} : Color{0.36f, 0.40f, 0.20f},
                                   VEC_UP)};
                           }}),
        FINISH_GLOWING);
    AddHalo(&model, lamp, 44, {0.45f, 0.72f, 1, 0.8f});
    model.AddRoundObstacle(7, 6);
    model.AddSilhouette(10, 60);
    model.Write();
}

// Ropes from the top of the mast. The mesh of the boat is too coarse for them.
Mesh MakeRigging(const Coord3f & mastTop, std::span<const Coord3f> ends) {
    constexpr f32 RADIUS = 0.7f;
    Mesh ropes;
    for (const Coord3f & end : ends) {
        const Coord3f along = end - mastTop, side = Normalize(Cross(along, VEC_FRONT)),
                      front = Normalize(Cross(side, along));
        MeshAppend(&ropes, MeshGrid(3, 1, [&](f32 u, f32 v) {
            const f32 angle = u * TWO_PI;
            return Mix(end, mastTop, v) + (side * std::sin(angle) + front * std::cos(angle)) * RADIUS;
        }));
    }
    ropes.baseImage = ImagePaint(8, 64, [](f32 u, f32 v) {
        const f32 strand = std::sin((u + v * 24) * TWO_PI);
        return Color{0.42f, 0.34f, 0.23f} * (0.85f + 0.15f * strand);
    });
    return ropes;
}

void WriteBoat() {  // with one mast and a furled sail
    constexpr f32 RIM_HEIGHT = 16, BOTTOM_HEIGHT = 4, YARD_HEIGHT = 100;
    const auto makeHull = [](f32 wallThickness, f32 top, f32 depthScale) {
        return SdfLoft(ZUp(0, -78, RIM_HEIGHT), ZUp(0, 80, RIM_HEIGHT), VEC_UP,
                       {{wallThickness, 15 - wallThickness, top, 18 * depthScale},
                        {36, 24 - wallThickness, top, 25 * depthScale},
                        {86, 25 - wallThickness, top, 25 * depthScale},
                        {130, 15 - wallThickness, top, 22 * depthScale},
                        {158 - wallThickness, 2, top, 12 * depthScale}},
                       0.05f);
    };
    SdfModel boat;
    boat.Add(makeHull(0, 1, 1)), boat.Subtract(makeHull(2.8f, 20, (RIM_HEIGHT - BOTTOM_HEIGHT) / 25));
    boat.Add(SdfRoundCone(ZUp(0, 79, 2), ZUp(0, 89, 38), 2.6f, 2.0f), 1);    // stem
    boat.Add(SdfRoundCone(ZUp(0, -77, 4), ZUp(0, -81, 27), 2.6f, 2.0f), 1);  // stern
    for (const f32 y : {-46.0f, -6.0f, 44.0f}) boat.Add(SdfBox(ZUp(0, y, 12), {21, 4.5f, 1.2f}, 0.3f));
    boat.Add(SdfRoundCone(ZUp(0, 16, 2), ZUp(0, 16, 122), 2.6f, 1.5f));
    boat.Add(SdfRoundCone(ZUp(3, -34, YARD_HEIGHT - 22), ZUp(3, 62, YARD_HEIGHT + 12), 1.5f, 1.2f));
    boat.Add(SdfRoundCone(ZUp(3, -30, YARD_HEIGHT - 27), ZUp(3, 56, YARD_HEIGHT + 4), 3.4f, 4.6f));
    boat.Displace(
        [](const Coord3f & p) { return -p.z > YARD_HEIGHT - 34 ? 1.2f * (Noise(p * 0.2f) - 0.5f) : 0.0f; });
    boat.Add(SdfRoundCone(ZUp(14, -62, 16), ZUp(6, 34, 17), 1, 1));  // an oar
    ModelFile model(PROP_BOAT);
    model.AddTexturedMesh(
        MeshMakeRigid(
            boat, {{-46, -86, -126}, {46, 94, 12}},
            {.cellSize = 1.7f,
             .maxTriangles = 900,
             .width = 256,
             .height = 256,
             .painter =
                 [](const SurfacePoint & point) {
                     const f32 height = -point.position.z, plank = std::fabs(std::remainder(height, 5.2f));
                     if (const f32 belowYard = YARD_HEIGHT - 10 + 0.354f * point.position.y - height;
                         belowYard > 1 && belowYard < 14 && point.position.x > -2.5f)  // the furled sail
                         return LayerColors{
                             ClothColor(point, {0.80f, 0.73f, 0.60f}) *
                             (std::fabs(std::remainder(point.position.y, 13.0f)) < 1 ? 0.55f : 1.0f)};
                     if (height > 24) return LayerColors{WoodColor(point, WOOD * 1.05f, VEC_UP)};  // the mast
                     if (height > 11.5f && std::fabs(point.normal.z) < 0.6f)  // a painted strip below the rim
                         return LayerColors{WoodColor(point, {0.20f, 0.33f, 0.40f}, VEC_FRONT)};
                     return LayerColors{WoodColor(point, WOOD * (height < 2 ? 0.55f : 0.95f), VEC_FRONT) *
                                        (0.6f + 0.4f * SmoothStep(0.1f, 0.7f, plank))};
                 }}),
        FINISH_PLAIN);
    const Coord3f ropeEnds[] = {ZUp(22, 2, RIM_HEIGHT), ZUp(-22, 2, RIM_HEIGHT), ZUp(0, 88, 36)};
    model.AddTexturedMesh(MakeRigging(ZUp(0, 16, 118), ropeEnds), FINISH_PLAIN);
    model.AddSilhouette(70, 120);
    model.Write();
}

}  // namespace

void WriteFurnitureModels() {
    WriteBanner(PROP_BANNER, {0.13f, 0.24f, 0.42f}, {0.84f, 0.78f, 0.62f}, RingEmblem);
    WriteBanner(PROP_BANNER_SUN, {0.46f, 0.12f, 0.10f}, {0.90f, 0.70f, 0.32f}, SunEmblem);
    WriteBanner(PROP_BANNER_PEAK, {0.80f, 0.80f, 0.78f}, {0.20f, 0.23f, 0.28f}, MountainEmblem);
    WriteBanner(PROP_BANNER_REED, {0.33f, 0.41f, 0.17f}, {0.88f, 0.82f, 0.60f}, ReedEmblem);
    WriteBanner(PROP_BANNER_WAVE, {0.74f, 0.45f, 0.12f}, {0.94f, 0.88f, 0.72f}, WaveEmblem);
    WriteFence(), WriteWell(), WriteCampfire(), WriteBarrel(), WriteCrate(), WriteBookcase(), WriteLantern(),
        WriteReedLamp(), WriteBoat();
}
