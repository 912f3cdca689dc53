// Items on the ground, and projectiles.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/icon.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

void WriteItem(u32 fileId, const Mesh & mesh, Finish finish = FINISH_PLAIN) {
    ModelFile model(fileId);
    model.AddTexturedMesh(mesh, finish);
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 4));
    SequencesWrite({{.id = AV_SEQ_FIRST, .seconds = 1, .keys = {{{}}}},
                    {.id = AV_SEQ_ITEM, .seconds = 1, .keys = {{{}}}}},
                   &model.file);
    model.Write();
    IconWrite(fileId, mesh, finish, RotationAbout(VEC_RIGHT, 25));  // seen slightly from above
}

void WritePouch() {
    SdfModel pouch;
    pouch.Add(SdfEllipsoid(ZUp(0, 0, 4.6f), {6, 5.4f, 5}));
    pouch.Add(SdfRoundCone(ZUp(0, 0, 8), ZUp(0, 0, 12), 1.7f, 3.1f), 0.8f);
    pouch.Intersect(SdfPlane(ZUp(0, 0, 12.6f), VEC_UP));
    pouch.Displace([](const Coord3f & p) {
        return 0.35f * std::sin(std::atan2(p.x, p.y) * 8) * SmoothStep(5, 10, -p.z);
    });
    WriteItem(ITEM_POUCH, MeshMakeRigid(pouch, {{-8, -8, -14}, {8, 8, 2}},
                                        {.cellSize = 0.7f,
                                         .maxTriangles = 130,
                                         .width = 64,
                                         .height = 64,
                                         .painter = [](const SurfacePoint & point) {
                                             return LayerColors{Mix(
                                                 LeatherColor(point, HIDE * 1.2f), MetalColor(point, GOLD),
                                                 SmoothBand(-point.position.z, 8.2f, 9.1f))};
                                         }}));
}

void WriteCoins() {
    SdfModel coins;
    for (u32 i = 0; i < 9; ++i) {  // coins in the centre are on top and lean
        const f32 angle = static_cast<f32>(i) * 2.4f, distance = 0.4f + 0.62f * static_cast<f32>(i);
        const Coord3f centre = ZUp(std::sin(angle) * distance, std::cos(angle) * distance,
                                   i < 2   ? 2.9f
                                   : i < 5 ? 1.8f
                                           : 0.7f);
        const Coord3f up =
            Normalize({0.4f * (HashFraction(i, 1, 3) - 0.5f), 0.4f * (HashFraction(i, 2, 3) - 0.5f), -1});
        coins.Add(SdfIntersect(
            SdfInfiniteCylinder(centre, up, 2.5f),
            SdfIntersect(SdfPlane(centre + up * 0.5f, up), SdfPlane(centre - up * 0.5f, up * -1.0f))));
    }
    WriteItem(
        ITEM_COINS,
        MeshMakeRigid(coins, {{-9, -9, -4}, {9, 9, 1}},
                      {.cellSize = 0.35f, .maxTriangles = 560, .painter = [](const SurfacePoint & point) {
                           const f32 topWeight = SmoothStep(-0.5f, -0.8f, point.normal.z);
                           return LayerColors{
                               Mix(Color{0.62f, 0.40f, 0.12f}, Color{1.12f, 0.86f, 0.36f}, topWeight) *
                               (0.55f + 0.45f * point.ambientOcclusion)};
                       }}));
}

void WriteBottle() {
    SdfModel bottle;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    bottle.Add(SdfLoft(ZUp(0, 0, 0.5f), ZUp(0, 0, 13), VEC_FRONT,
                       {{0, 3.2f, 3.2f, 3.2f},
                        {5, 4, 4, 4},
                        {8, 2, 2, 2},
                        {9.5f, 1.2f, 1.2f, 1.2f},
                        {12.5f, 1.3f, 1.3f, 1.3f}},
                       0.1f));
    bottle.Add(SdfRoundCone(ZUp(0, 0, 13), ZUp(0, 0, 14.4f), 1, 0.9f));
    // The glass has the colour of its content, which may be dyed.
    WriteItem(ITEM_BOTTLE,
              MeshMakeRigid(bottle, {{-5, -5, -16}, {5, 5, 1}},
                            {.cellSize = 0.6f,
                             .maxTriangles = 130,
                             .width = 64,
                             .height = 64,
                             .painter =
                                 [](const SurfacePoint & point) {
                                     const f32 height = -point.position.z,
                                               shine = SmoothStep(
                                                   0.75f, 0.95f,
                                                   MathDot3(point.normal, Normalize({-0.4f, 0.6f, -0.6f}))),
                                               contentOpacity = SmoothStep(8.2f, 7.8f, height);
                                     Color overlay =
                                         DYE * (0.75f + 0.5f * SmoothStep(0, 8, height) + 1.2f * shine);
                                     overlay.a = contentOpacity;
                                     return LayerColors{height > 13 ? WoodColor(point, WOOD, VEC_UP)
                                                                    : Color{0.42f, 0.50f, 0.50f} *
                                                                          (SurfaceLight(point) + shine),
                                                        overlay};
                                 }}),
              FINISH_DYED);
}

enum ProjectileFire {
    NOT_BURNING,
    BURNING
};

// Projectiles point along y. sound: played at the target; 0 for sounds that the burning target makes itself
void WriteProjectile(u32 fileId, const Mesh & mesh, Finish finish, f32 length, ProjectileFire fire,
                     u32 sound) {
    ModelFile model(fileId);
    model.AddTexturedMesh(mesh, finish);
    for (const f32 side : {1.0f, -1.0f}) model.AddAttachPoint(AV_ATTACH_STREAK, 0, {side * 0.8f, -length, 0});
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, {});
    if (sound) model.AddSound(AV_SOUND_IMPACT, sound);
    if (fire == BURNING)
        model.AddCloud({.material = model.AddGlowMaterial(ImagePaint(
                            32, 32,
                            [](f32 u, f32 v) {
                                return Color{1, 1, 1,
                                             std::pow(Clamp(1 - std::hypot(u - 0.5f, v - 0.5f) * 2), 1.5f)};
                            })),
                        .bone = MDL_NONE,
                        .size = 1,
                        .acceleration = {0, 0, -12},
                        .drag = 0.5f,
                        .lifetime = {0.2f, 0.45f},
                        .flags = GR_CLOUD_QUAD_GEOMETRY},
                       {{.switchIndex = MDL_NONE,
                         .def = {.shape = GR_CLOUD_SHAPE_BALL,
                                 .period = 0.008f,
                                 .extent = {0, 2},
                                 .inherit = {0.1f, 0.3f},
                                 .randomVelocity = {0, 9},
                                 .mass = {1, 1}}}},
                       {{0, 0xFFFFE0A0}, {0.15f, 0xD0FF9030}, {0.45f, 0x00A02010}}, {{0, 9}, {0.45f, 3}});
    SequencesWrite({{.id = AV_SEQ_FIRST, .seconds = 1, .keys = {{{}}}},
                    {.id = AV_SEQ_PROJECTILE, .seconds = 1, .keys = {{{}}}}},
                   &model.file);
    model.Write();
}

void WriteArrow() {
    SdfModel arrow;
    arrow.Add(SdfRoundCone({0, -16, 0}, {0, 12, 0}, 0.28f, 0.28f));
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    arrow.Add(SdfLoft({0, 11.5f, 0}, {0, 16, 0}, VEC_UP,
                      {{0, 0.9f, 0.25f, 0.25f}, {4.5f, 0.08f, 0.08f, 0.08f}}, 0.1f));
    for (u32 i = 0; i < 3; ++i)
        arrow.Add(SdfBox({1.0f * std::sin(static_cast<f32>(i) * 2.094f), -13.4f,
                          1.0f * std::cos(static_cast<f32>(i) * 2.094f)},
                         {0.2f, 2.4f, 1.2f}, 0.05f, {0, static_cast<f32>(i) * 2.094f, 0}));
    WriteProjectile(PROJECTILE_ARROW,
                    MeshMakeRigid(arrow, {{-3, -18, -3}, {3, 18, 3}},
                                  {.cellSize = 0.26f,
                                   .maxTriangles = 90,
                                   .width = 32,
                                   .height = 64,
                                   .painter =
                                       [](const SurfacePoint & point) {  // steel tip, feathers, wooden shaft
                                           return LayerColors{
                                               point.position.y > 11.6f ? MetalColor(point, STEEL)
                                               : point.position.y < -10.8f &&
                                                       std::hypot(point.position.x, point.position.z) > 0.4f
                                                   ? ClothColor(point, {0.74f, 0.70f, 0.62f})
                                                   : WoodColor(point, WOOD * 1.2f, VEC_FRONT)};
                                       }}),
                    FINISH_PLAIN, 14, NOT_BURNING, 0);
}

void WriteFireBolt() {
    SdfModel bolt;
    bolt.Add(SdfRoundCone({0, -5, 0}, {0, 2, 0}, 0.6f, 2.6f));
    WriteProjectile(PROJECTILE_FIRE,
                    MeshMakeRigid(bolt, {{-4, -7, -4}, {4, 6, 4}},
                                  {.cellSize = 0.7f,
                                   .maxTriangles = 60,
                                   .width = 32,
                                   .height = 32,
                                   .painter =
                                       [](const SurfacePoint & point) {  // brightest at the front
                                           return LayerColors{{0.9f, 0.5f, 0.2f},
                                                              Mix(Color{1, 0.45f, 0.12f},
                                                                  Color{1, 0.9f, 0.6f},
                                                                  SmoothStep(-2, 4, point.position.y))};
                                       }}),
                    FINISH_GLOWING, 4, BURNING, 0);
}

void WriteSpearGleam() {  // the tip of a thrown spear; the spear itself stays in the hand
    SdfModel gleam;
    gleam.Add(SdfRoundCone({0, -10, 0}, {0, 3, 0}, 0.15f, 0.8f));
    WriteProjectile(PROJECTILE_GLEAM,
                    MeshMakeRigid(gleam, {{-2, -12, -2}, {2, 5, 2}},
                                  {.cellSize = 0.3f,
                                   .maxTriangles = 60,
                                   .width = 32,
                                   .height = 32,
                                   .painter =
                                       [](const SurfacePoint & point) {  // brightest at the front
                                           return LayerColors{{0.5f, 0.48f, 0.42f},
                                                              Color{0.85f, 0.80f, 0.62f} *
                                                                  SmoothStep(-10, 2, point.position.y)};
                                       }}),
                    FINISH_GLOWING, 4, NOT_BURNING, 0);
}

void WriteCatapultStone() {
    SdfModel stone;
    stone.Add(SdfEllipsoid({}, {7, 7.6f, 6.4f}));
    stone.Displace([](const Coord3f & p) { return 1.5f * (Noise(p * 0.3f) - 0.5f); });
    WriteProjectile(PROJECTILE_STONE,
                    MeshMakeRigid(stone, {{-10, -10, -10}, {10, 10, 10}},
                                  {.cellSize = 1.2f,
                                   .maxTriangles = 90,
                                   .width = 64,
                                   .height = 64,
                                   .painter =
                                       [](const SurfacePoint & point) {
                                           return LayerColors{STONE *
                                                              (SurfaceLight(point) *
                                                               (0.7f + 0.5f * Grain(point.position * 0.5f)))};
                                       }}),
                    FINISH_PLAIN, 5, NOT_BURNING, SOUND_EARTH);
}

}  // namespace

void WriteItemModels() {
    WritePouch(), WriteCoins(), WriteBottle();
    WriteArrow(), WriteFireBolt(), WriteSpearGleam(), WriteCatapultStone();
}
