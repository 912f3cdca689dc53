#include "sandbox/content/people/monsters.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/furnish.h"
#include <algorithm>

namespace {

constexpr Color BONE = {0.76f, 0.70f, 0.57f};

void WriteMonster(u32 fileId, const SdfModel & body, const SdfModel & boneModel, u32 maxTriangles,
                  f32 cellSize, u32 voiceIndex, const Painter & painter) {
    TriangleMesh surface =
        TriangleMeshMake(body, {{-1, -12, -76}, {32, 13, 2}}, cellSize, {MESH_MIRROR_PLANE});
    const auto detailAt = [](const Coord3f & p) { return p.z < -58 && p.y > 0 ? 3.0f : 1.0f; };
    TriangleMeshSimplify(&surface, maxTriangles, detailAt);
    MeshParams params = {};
    params.model = &body, params.boneModel = &boneModel, params.mirrorBones = MIRROR_BONES,
    params.texelDensity = detailAt, params.painter = painter;
    params.width = 512, params.normalStep = 0.35f, params.occlusionRange = 3;
    ModelFile model(fileId, PeopleMakeBones(MALE));
    model.AddTexturedMesh(MeshMake(surface, params), FINISH_GLOWING);
    constexpr u32 SOUNDS_PER_VOICE = 10;
    PeopleSetUpModel(&model, MALE, AV_FILE_MONSTER_SOUNDS + voiceIndex * SOUNDS_PER_VOICE, MONSTER_SEQUENCES);
    model.AddAttachPoint(AV_ATTACH_PORTRAIT, BONE_HEAD, ZUp(0, 0, 66));
    model.file.header.framingRadius = 20;
    model.Write();
}

// A heavy, bent creature
void WriteBrute() {
    const Coord3f * joints = RIGS[MALE].joints;
    SdfModel body = BodyModel(MALE);
    BodyAddHand(&body, MALE), BodyAddFoot(&body, MALE);
    body.Add(SdfEllipsoid(ZUp(0, 1.6f, 44.5f), {7.8f, 6.6f, 8}), 3, BONE_SPINE);
    body.Add(SdfEllipsoid(ZUp(0, -2.2f, 55), {9.5f, 6.8f, 7}), 3, BONE_CHEST);
    AddMirroredPair(
        &body,
        SdfEllipsoid(Mix(joints[BONE_ARM_R], joints[BONE_FOREARM_R], 0.25f), {4.3f, 4.3f, 5}, {0, 0.68f, 0}),
        2, BONE_ARM_R);
    AddMirroredPair(
        &body,
        SdfEllipsoid(Mix(joints[BONE_FOREARM_R], joints[BONE_HAND_R], 0.38f), {3.4f, 3.4f, 6}, {0, 0.72f, 0}),
        2, BONE_FOREARM_R);
    AddMirroredPair(
        &body, SdfEllipsoid(joints[BONE_HAND_R] + ZUp(2, 0.6f, -2.4f), {2.3f, 2.6f, 3.2f}, {0, 0.72f, 0}), 1,
        BONE_HAND_R);
    AddMirroredPair(&body,
                    SdfEllipsoid(Mix(joints[BONE_THIGH_R], joints[BONE_SHIN_R], 0.4f), {4.6f, 4.9f, 8.4f}), 2,
                    BONE_THIGH_R);
    AddMirroredPair(&body,
                    SdfEllipsoid(Mix(joints[BONE_SHIN_R], joints[BONE_FOOT_R], 0.35f) + ZUp(0, -0.8f, 0),
                                 {3.3f, 3.6f, 6}),
                    2, BONE_SHIN_R);
    // A small head, pushed forward between the shoulders
    const auto addToHead = [&](const Sdf & shape, f32 blend, u8 bone = BONE_HEAD) {
        body.Add(shape, blend, bone);
    };
    addToHead(SdfEllipsoid(ZUp(0, 1.2f, 66.4f), {3.7f, 4.3f, 3.9f}), 1.5f);
    addToHead(SdfEllipsoid(ZUp(0, 3.4f, 63.2f), {3.5f, 3.0f, 2.5f}), 1.2f, BONE_JAW);
    addToHead(SdfRoundCone(ZUp(-2.4f, 4.7f, 67.1f), ZUp(2.4f, 4.7f, 67.1f), 0.85f, 0.85f), 0.7f);
    addToHead(SdfEllipsoid(ZUp(0, 5.4f, 65), {1.3f, 1.1f, 0.9f}), 0.4f);
    for (const f32 side : {1.0f, -1.0f})
        body.Subtract(SdfEllipsoid(ZUp(side * 1.7f, 5.6f, 66), {0.9f, 0.8f, 0.5f}), 0.4f);
    AddMirroredPair(&body, SdfSphere(ZUp(1.7f, 4.3f, 66), 0.75f), 0.1f, BONE_HEAD);
    AddMirroredPair(&body, SdfRoundCone(ZUp(1.7f, 5.9f, 63.2f), ZUp(2.1f, 6.9f, 66), 0.55f, 0.12f), 0.1f,
                    BONE_JAW);  // tusks
    AddMirroredPair(&body, SdfEllipsoid(ZUp(4.4f, 0.2f, 66.4f), {1.8f, 0.5f, 1.1f}, {0, -0.5f, 0.3f}), 0.4f,
                    BONE_HEAD);
    const SdfModel boneModel = body;
    const f32 waist = 41.5f;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    body.Add(SdfLoft(ZUp(0, 0, 25), ZUp(0, 0, 42), VEC_FRONT,
                     {{0, 9, 7, 7.6f}, {12, 8.4f, 6.6f, 6.8f}, {17, 7.8f, 6.8f, 6}}, 0.05f),
             0.3f);  // a piece of hide around the hips
    const Coord3f shoulder = joints[BONE_ARM_R];
    AddMirroredPair(&body, SdfEllipsoid(shoulder + ZUp(0.4f, 0, 1.8f), {4.6f, 4.8f, 3.2f}, {0, 0.6f, 0}),
                    0.1f, BONE_ARM_R);
    for (u32 i = 0; i < 3; ++i)
        AddMirroredPair(
            &body,
            SdfRoundCone(
                shoulder + ZUp(-1.6f + 2.2f * static_cast<f32>(i), 0, 4 - 0.7f * static_cast<f32>(i)),
                shoulder + ZUp(-1.2f + 3.4f * static_cast<f32>(i), 0, 8.4f - 1.3f * static_cast<f32>(i)),
                0.8f, 0.1f),
            0.2f, BONE_ARM_R);
    body.Displace([=](const Coord3f & p) {  // a belt, and folds below it
        const f32 height = -p.z;
        return 0.5f * SmoothBand(height, waist - 1.2f, waist + 1, 0.12f) * (std::fabs(p.x) < 9.5f ? 1 : 0) +
               (height < 36 && height > 24 && std::fabs(p.x) < 9.6f
                    ? 0.5f * std::sin(std::atan2(std::fabs(p.x), p.y) * 9)
                    : 0);
    });
    constexpr u32 MAX_TRIANGLES = 1050, VOICE = 2;
    constexpr f32 CELL_SIZE = 0.55f;
    WriteMonster(
        MONSTER_BRUTE, body, boneModel, MAX_TRIANGLES, CELL_SIZE, VOICE, [=](const SurfacePoint & point) {
            const Coord3f & p = point.position;
            const f32 height = -p.z, x = std::fabs(p.x),
                      light = SurfaceLight(point) * (0.8f + 0.4f * Grain(p * 0.5f));
            Color overlay = {0, 0, 0, 1}, skin = Mix(Color{0.42f, 0.47f, 0.33f}, Color{0.52f, 0.48f, 0.38f},
                                                     SmoothStep(0.3f, 0.8f, point.normal.y));
            const f32 spots =
                SmoothStep(0.62f, 0.72f, Noise(p * 0.35f)) * SmoothStep(0, -0.5f, point.normal.y);
            skin = Mix(skin, Color{0.28f, 0.33f, 0.24f}, spots) * light;
            if (height > 24 && height < waist + 1.1f && x < 9.8f)
                return LayerColors{Mix(LeatherColor(point, {0.36f, 0.27f, 0.18f}),
                                       LeatherColor(point, DARK_HIDE),
                                       SmoothBand(height, waist - 1.3f, waist + 1.1f, 0.08f)),
                                   overlay};
            const Coord3f from = Coord3f{x, p.y, p.z} - shoulder;
            if (height < 62 && from.x > -3.8f && from.x < 6 && Length(from - ZUp(0.4f, 0, 1.8f)) < 5.1f &&
                from.z < 1.6f)
                return LayerColors{Length(from - ZUp(0.4f, 0, 1.8f)) > 3.9f && from.z < -4.6f
                                       ? BONE * SurfaceLight(point)
                                       : MetalColor(point, {0.36f, 0.33f, 0.32f}),
                                   overlay};
            const f32 arm = std::fabs(from.x * 0.66f + from.z * 0.74f - 16);
            if (x > 14 && arm < 1.9f) return LayerColors{LeatherColor(point, DARK_HIDE), overlay};
            if (x > 24 || (height < 3 && p.y > 6)) skin = Mix(skin, Color{0.2f, 0.18f, 0.15f} * light, 0.35f);
            if (height > 60 && p.y > 2.5f) {
                const f32 eye = std::hypot(x - 1.7f, height - 66);
                if (eye < 0.62f && p.y > 4)
                    return LayerColors{Color{0.75f, 0.42f, 0.10f} * (eye < 0.25f ? 0.1f : 1),
                                       eye < 0.25f ? overlay : Color{0.25f, 0.10f, 0.02f}};
                if (x > 1.1f && x < 2.8f && p.y > 5.75f && height > 63.4f && height < 66.2f)
                    return LayerColors{BONE * (SurfaceLight(point) * 1.1f), overlay};
                skin = Mix(skin, {0.13f, 0.07f, 0.06f},
                           0.85f * SmoothStep(0.3f, 0.12f, std::fabs(height - 63.3f - 0.05f * x * x)) *
                               SmoothStep(2.9f, 2.4f, x));
                // War paint
                skin = Mix(skin, Color{0.55f, 0.12f, 0.08f} * light,
                           0.8f * SmoothBand(height, 64.5f, 65.1f, 0.08f) * SmoothStep(0.6f, 1.2f, x));
            }
            return LayerColors{skin, overlay};
        });
}

void WriteSkeleton() {
    const Coord3f * joints = RIGS[MALE].joints;
    SdfModel bones;
    const auto addMirroredPair = [&](const Sdf & shape, f32 blend, u8 bone) {
        AddMirroredPair(&bones, shape, blend, bone);
    };
    // With thick ends. spacing: between two parallel bones, or 0 for one
    const auto addBone = [&](u8 from, u8 to, f32 thickness, f32 spacing, u8 bone) {
        const Coord3f a = joints[from], b = joints[to];
        addMirroredPair(SdfSphere(a, thickness * 1.75f), 0.4f, bone),
            addMirroredPair(SdfSphere(Mix(a, b, 0.96f), thickness * 1.5f), 0.4f, bone);
        for (const f32 y : {spacing, -spacing})  // with spacing: two parallel bones
            if (spacing > 0 || y == spacing)
                addMirroredPair(
                    SdfRoundCone(a + ZUp(0, y, 0), b + ZUp(0, y * 0.7f, 0), thickness, thickness * 0.85f),
                    0.5f, bone);
    };
    addBone(BONE_ARM_R, BONE_FOREARM_R, 0.78f, 0, BONE_ARM_R),
        addBone(BONE_FOREARM_R, BONE_HAND_R, 0.5f, 0.75f, BONE_FOREARM_R);
    addBone(BONE_THIGH_R, BONE_SHIN_R, 1.05f, 0, BONE_THIGH_R),
        addBone(BONE_SHIN_R, BONE_FOOT_R, 0.72f, 0.7f, BONE_SHIN_R);
    SdfModel hand;
    BodyAddHand(&hand, MALE), BodyAddFoot(&hand, MALE);
    bones.Add({[hand](const Coord3f & p) { return hand.Distance(p) + 0.22f; }, ZUp(0, 0, 20), 60}, 0.4f);
    for (const u8 bone : {BONE_HAND_R, BONE_HAND_L})
        bones.AddBoneInfluence(SdfSphere(joints[bone] + (joints[bone] - joints[bone - 1]) * 0.35f, 3.6f),
                               bone);
    for (const u8 bone : {BONE_FOOT_R, BONE_FOOT_L}) {
        bones.AddBoneInfluence(SdfEllipsoid(joints[bone] + ZUp(0, 1, -2), {2, 3, 2}), bone);
        bones.AddBoneInfluence(SdfEllipsoid(joints[bone + 1] + ZUp(0, 1.5f, 0), {2, 2, 1}),
                               static_cast<u8>(bone + 1));
    }
    // Spine, ribs, hips, collarbones
    for (u32 i = 0; i < 13; ++i) {
        const f32 height = 39 + 1.75f * static_cast<f32>(i),
                  y = -2.4f - 1.3f * std::sin(static_cast<f32>(i) * 0.27f);
        bones.Add(SdfEllipsoid(ZUp(0, y, height), {1.25f, 1.3f, 0.8f}), 0.25f,
                  height < 43   ? BONE_PELVIS
                  : height < 48 ? BONE_SPINE
                                : BONE_CHEST);
        bones.Add(SdfRoundCone(ZUp(0, y - 0.8f, height), ZUp(0, y - 2.1f, height - 0.5f), 0.4f, 0.25f), 0.2f,
                  height < 43   ? BONE_PELVIS
                  : height < 48 ? BONE_SPINE
                                : BONE_CHEST);
    }
    for (u32 i = 0; i < 4; ++i)
        bones.Add(SdfEllipsoid(ZUp(0, -1.8f + 0.25f * static_cast<f32>(i), 60 + 1.2f * static_cast<f32>(i)),
                               {1.0f, 1.0f, 0.7f}),
                  0.25f, BONE_NECK);
    for (u32 i = 0; i < 6; ++i) {
        const f32 rib = static_cast<f32>(i), h = 57.4f - 2.35f * rib,
                  halfWidth = 4.4f + 2.3f * std::sin(0.45f + rib * 0.42f),
                  halfDepth = 3.3f + 1.1f * std::sin(0.5f + rib * 0.4f);
        const Sdf ribModel = {[=](const Coord3f & p) {  // an oval ring, lower at the front
                                  const f32 heightOffset = -p.z - h + (p.y + 0.3f) * 0.34f,
                                            relativeRadius =
                                                std::hypot(p.x / halfWidth, (p.y + 0.3f) / halfDepth),
                                            ringDistance =
                                                (relativeRadius - 1) * std::min(halfWidth, halfDepth);
                                  return std::hypot(heightOffset, ringDistance) - 0.46f;
                              },
                              ZUp(0, 0, h), 9};
        bones.Add(i < 5 ? ribModel : SdfIntersect(ribModel, SdfPlane(ZUp(0, 0.6f, 0), VEC_FRONT)), 0.25f,
                  BONE_CHEST);
    }
    bones.Add(SdfBox(ZUp(0, 3.9f, 51.6f), {0.9f, 0.45f, 4.2f}, 0.4f, {0.16f, 0, 0}), 0.3f, BONE_CHEST);
    addMirroredPair(
        SdfRoundCone(ZUp(0.8f, 2.4f, 57.4f), joints[BONE_ARM_R] + ZUp(-0.6f, 0.6f, 0.9f), 0.5f, 0.6f), 0.3f,
        BONE_COLLAR_R);
    addMirroredPair(SdfEllipsoid(ZUp(4.4f, -4.2f, 53.6f), {2.3f, 0.5f, 3.4f}, {0, 0.2f, 0.3f}), 0.2f,
                    BONE_COLLAR_R);
    addMirroredPair(SdfIntersect(SdfShell(SdfEllipsoid(ZUp(2.8f, -0.6f, 39), {3.4f, 3.3f, 3.6f}), 0.9f),
                                 SdfPlane(ZUp(0, 1.2f, 40), Normalize({0, 1, -0.4f}))),
                    0.4f, BONE_PELVIS);
    // Skull
    bones.Add(SdfEllipsoid(ZUp(0, -0.4f, 68.2f), {3.2f, 4.1f, 3.8f}), 0, BONE_HEAD);
    bones.Add(SdfEllipsoid(ZUp(0, 2.2f, 65.8f), {2.2f, 1.7f, 2.4f}), 0.8f, BONE_HEAD);
    addMirroredPair(SdfRoundCone(ZUp(1.0f, 3.1f, 66.2f), ZUp(2.9f, 0.6f, 66), 0.5f, 0.4f), 0.5f, BONE_HEAD);
    for (const f32 side : {1.0f, -1.0f})
        bones.Subtract(SdfEllipsoid(ZUp(side * 1.35f, 3.9f, 67.4f), {0.95f, 1.9f, 0.85f}), 0.25f);
    bones.Subtract(SdfEllipsoid(ZUp(0, 4, 65.7f), {0.5f, 1.1f, 0.75f}), 0.2f);
    addMirroredPair(SdfRoundCone(ZUp(2.2f, 0.2f, 64.6f), ZUp(1, 3.2f, 62.9f), 0.5f, 0.6f), 0.3f, BONE_JAW);
    bones.Add(SdfRoundCone(ZUp(-1, 3.2f, 62.9f), ZUp(1, 3.2f, 62.9f), 0.65f, 0.65f), 0.3f, BONE_JAW);
    bones.Add(SdfBox(ZUp(0, 3.2f, 63.7f), {1.3f, 0.5f, 0.4f}, 0.2f), 0.1f, BONE_JAW);
    // A rag at the hips
    const SdfModel boneModel = bones;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    bones.Add(SdfIntersect(SdfShell(SdfLoft(ZUp(0, -0.3f, 26), ZUp(0, -0.3f, 41), VEC_FRONT,
                                            {{0, 6.9f, 4.6f, 5}, {15, 6.3f, 4.2f, 4.6f}}, 0.01f),
                                    0.7f),
                           SdfSlab(26.5f, 40.6f)),
              0);
    bones.Displace([](const Coord3f & p) {  // folds of the loincloth
        return -p.z < 40.4f && -p.z > 26 && std::fabs(p.x) < 7.4f
                   ? 0.35f * std::sin(std::atan2(std::fabs(p.x), p.y) * 11) * SmoothStep(40, 34, -p.z)
                   : 0;
    });
    constexpr u32 MAX_TRIANGLES = 1350, VOICE = 3;
    constexpr f32 CELL_SIZE = 0.4f;
    WriteMonster(
        MONSTER_SKELETON, bones, boneModel, MAX_TRIANGLES, CELL_SIZE, VOICE, [](const SurfacePoint & point) {
            const Coord3f & p = point.position;
            const f32 height = -p.z, x = std::fabs(p.x), radius = std::hypot(p.x / 6.5f, (p.y + 0.3f) / 4.7f);
            if (height > 26 && height < 40.8f && radius > 0.88f && x < 7.6f) {
                const f32 clothFraction =
                    SmoothStep(27.5f, 31, height + 4 * Noise({x * 0.9f, p.y * 0.9f, 0}));
                return LayerColors{ClothColor(point, Mix(Color{0.12f, 0.09f, 0.08f},
                                                         Color{0.34f, 0.13f, 0.12f}, clothFraction)),
                                   {0, 0, 0}};
            }
            const Color boneColor =
                Mix(BONE, Color{0.42f, 0.34f, 0.22f}, SmoothStep(0.45f, 0.75f, Grain(p * 0.6f)) * 0.7f) *
                ((0.30f + 0.70f * point.ambientOcclusion) * point.detailLight);
            if (height > 62 && p.y > 0.5f) {
                const f32 eye = std::hypot(x - 1.35f, height - 67.4f),
                          teeth = height > 63.2f && height < 64.5f && p.y > 2.6f && x < 1.7f ? 1.0f : 0.0f;
                if (eye < 0.85f && p.y < 3.1f)
                    return LayerColors{{0.04f, 0.03f, 0.03f},
                                       Color{0.20f, 0.75f, 0.85f} * SmoothStep(0.55f, 0.1f, eye)};
                if (teeth > 0)
                    return LayerColors{boneColor * (std::fabs(std::fmod(x + 0.2f, 0.5f) - 0.25f) > 0.2f ||
                                                            std::fabs(height - 63.85f) < 0.1f
                                                        ? 0.25f
                                                        : 1.15f),
                                       {0, 0, 0}};
            }
            return LayerColors{boneColor, {0, 0, 0}};
        });
}

}  // namespace

void WriteMonsterModels() {
    WriteBrute(), WriteSkeleton();
    // creatures that accompany dancers
    constexpr u32 MEN_PARTNER_FILES[] = {193187, 193192}, WOMEN_PARTNER_FILES[] = {193193, 193194};
    for (const u32 fileId : MEN_PARTNER_FILES) ContentLink(fileId, MONSTER_BRUTE);
    for (const u32 fileId : WOMEN_PARTNER_FILES) ContentLink(fileId, MONSTER_SKELETON);
}
