#include "sandbox/content/people/monsters.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/furnish.h"
#include <algorithm>

void MonsterWrite(u32 fileId, const SdfModel & body, const SdfModel & boneModel, u32 maxTriangles,
                  f32 cellSize, u32 voiceIndex, const Painter & painter, const MonsterShape & shape) {
    TriangleMesh surface =
        TriangleMeshMake(body, {{-1, -12, -76}, {32, 13, 2}}, cellSize, {MESH_MIRROR_PLANE});
    const auto detailAt = [](const Coord3f & p) { return p.z < -58 && p.y > 0 ? 3.0f : 1.0f; };
    TriangleMeshSimplify(&surface, maxTriangles, detailAt);
    MeshParams params = {};
    params.model = &body, params.boneModel = &boneModel, params.mirrorBones = MIRROR_BONES,
    params.texelDensity = detailAt, params.painter = painter;
    params.width = 512, params.normalStep = 0.35f, params.occlusionRange = 3;
    std::vector<Mesh> meshes = {MeshMake(surface, params)};
    if (shape.makeTufts) meshes.push_back(shape.makeTufts(meshes[0]));
    ModelFile model(fileId, PeopleMakeBones(MALE));
    constexpr u32 SOUNDS_PER_VOICE = 10;
    PeopleSetUpModel(&model, MALE, AV_FILE_MONSTER_SOUNDS + voiceIndex * SOUNDS_PER_VOICE, MONSTER_SEQUENCES);
    model.AddAttachPoint(AV_ATTACH_PORTRAIT, BONE_HEAD, ZUp(0, 0, 66));
    model.file.header.framingRadius = 20;
    if (shape.reshape) {
        model.file.header.cylinders[1].radius = 30;  // long arms have a wider shadow
        for (u8 i = 0; i < BONE_COUNT; ++i)
            model.file.bones[i].position = shape.reshape(i, model.file.bones[i].position);
        for (MdlAttachPoint & point : model.file.attachPoints)
            point.position = shape.reshape(static_cast<u8>(point.bone), point.position);
        for (Mesh & mesh : meshes)
            for (MeshVertex & vertex : mesh.vertices) {
                Coord3f sum = {};
                for (const u8 bone : vertex.bones) sum = sum + shape.reshape(bone, vertex.position);
                vertex.position = sum * (1.0f / ArrayLength(vertex.bones));
            }
    }
    model.AddTexturedMesh(meshes[0], FINISH_GLOWING);
    if (shape.makeTufts) model.AddTexturedMesh(meshes[1], FINISH_ALPHA_TEST, MDL_MESH_NEAR_ONLY);
    model.Write();
}

namespace {

constexpr Color BONE = {0.76f, 0.70f, 0.57f};

// A bone with thick ends, on both sides of the body. spacing: between two parallel bones, or 0 for one
void AddLongBone(SdfModel * bones, u8 bone, u8 nextBone, f32 thickness, f32 spacing) {
    const Coord3f a = RIGS[MALE].joints[bone], b = RIGS[MALE].joints[nextBone];
    AddMirroredPair(bones, SdfSphere(a, thickness * 1.75f), 0.4f, bone);
    AddMirroredPair(bones, SdfSphere(Mix(a, b, 0.96f), thickness * 1.5f), 0.4f, bone);
    for (const f32 y : {spacing, -spacing})
        if (spacing > 0 || y == spacing)
            AddMirroredPair(
                bones, SdfRoundCone(a + ZUp(0, y, 0), b + ZUp(0, y * 0.7f, 0), thickness, thickness * 0.85f),
                0.5f, bone);
}

void AddLimbs(SdfModel * bones) {
    AddLongBone(bones, BONE_ARM_R, BONE_FOREARM_R, 0.78f, 0);
    AddLongBone(bones, BONE_FOREARM_R, BONE_HAND_R, 0.5f, 0.75f);
    AddLongBone(bones, BONE_THIGH_R, BONE_SHIN_R, 1.05f, 0);
    AddLongBone(bones, BONE_SHIN_R, BONE_FOOT_R, 0.72f, 0.7f);
    SdfModel handAndFoot;  // those of a living man, but thinner
    BodyAddHand(&handAndFoot, MALE), BodyAddFoot(&handAndFoot, MALE);
    bones->Add(
        {[handAndFoot](const Coord3f & p) { return handAndFoot.Distance(p) + 0.22f; }, ZUp(0, 0, 20), 60},
        0.4f);
    const Coord3f * joints = RIGS[MALE].joints;
    for (const u8 bone : {BONE_HAND_R, BONE_HAND_L})
        bones->AddBoneInfluence(SdfSphere(joints[bone] + (joints[bone] - joints[bone - 1]) * 0.35f, 3.6f),
                                bone);
    for (const u8 bone : {BONE_FOOT_R, BONE_FOOT_L}) {
        bones->AddBoneInfluence(SdfEllipsoid(joints[bone] + ZUp(0, 1, -2), {2, 3, 2}), bone);
        bones->AddBoneInfluence(SdfEllipsoid(joints[bone + 1] + ZUp(0, 1.5f, 0), {2, 2, 1}),
                                static_cast<u8>(bone + 1));
    }
}

void AddSpine(SdfModel * bones) {
    for (u32 i = 0; i < 13; ++i) {
        const f32 height = 39 + 1.75f * static_cast<f32>(i),
                  y = -2.4f - 1.3f * std::sin(static_cast<f32>(i) * 0.27f);
        const u8 bone = height < 43 ? BONE_PELVIS : height < 48 ? BONE_SPINE : BONE_CHEST;
        bones->Add(SdfEllipsoid(ZUp(0, y, height), {1.25f, 1.3f, 0.8f}), 0.25f, bone);
        bones->Add(SdfRoundCone(ZUp(0, y - 0.8f, height), ZUp(0, y - 2.1f, height - 0.5f), 0.4f, 0.25f), 0.2f,
                   bone);
    }
    for (u32 i = 0; i < 4; ++i)
        bones->Add(SdfEllipsoid(ZUp(0, -1.8f + 0.25f * static_cast<f32>(i), 60 + 1.2f * static_cast<f32>(i)),
                                {1.0f, 1.0f, 0.7f}),
                   0.25f, BONE_NECK);
}

void AddRibCage(SdfModel * bones) {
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
        bones->Add(i < 5 ? ribModel : SdfIntersect(ribModel, SdfPlane(ZUp(0, 0.6f, 0), VEC_FRONT)), 0.25f,
                   BONE_CHEST);
    }
    bones->Add(SdfBox(ZUp(0, 3.9f, 51.6f), {0.9f, 0.45f, 4.2f}, 0.4f, {0.16f, 0, 0}), 0.3f, BONE_CHEST);
}

void AddShouldersAndPelvis(SdfModel * bones) {
    const Coord3f collarbone = RIGS[MALE].joints[BONE_ARM_R] + ZUp(-0.6f, 0.6f, 0.9f);
    AddMirroredPair(bones, SdfRoundCone(ZUp(0.8f, 2.4f, 57.4f), collarbone, 0.5f, 0.6f), 0.3f, BONE_COLLAR_R);
    AddMirroredPair(bones, SdfEllipsoid(ZUp(4.4f, -4.2f, 53.6f), {2.3f, 0.5f, 3.4f}, {0, 0.2f, 0.3f}), 0.2f,
                    BONE_COLLAR_R);
    AddMirroredPair(bones,
                    SdfIntersect(SdfShell(SdfEllipsoid(ZUp(2.8f, -0.6f, 39), {3.4f, 3.3f, 3.6f}), 0.9f),
                                 SdfPlane(ZUp(0, 1.2f, 40), Normalize({0, 1, -0.4f}))),
                    0.4f, BONE_PELVIS);
}

void AddSkull(SdfModel * bones) {
    bones->Add(SdfEllipsoid(ZUp(0, -0.4f, 68.2f), {3.2f, 4.1f, 3.8f}), 0, BONE_HEAD);
    bones->Add(SdfEllipsoid(ZUp(0, 2.2f, 65.8f), {2.2f, 1.7f, 2.4f}), 0.8f, BONE_HEAD);
    AddMirroredPair(bones, SdfRoundCone(ZUp(1.0f, 3.1f, 66.2f), ZUp(2.9f, 0.6f, 66), 0.5f, 0.4f), 0.5f,
                    BONE_HEAD);
    for (const f32 side : {1.0f, -1.0f})  // eye sockets
        bones->Subtract(SdfEllipsoid(ZUp(side * 1.35f, 3.9f, 67.4f), {0.95f, 1.9f, 0.85f}), 0.25f);
    bones->Subtract(SdfEllipsoid(ZUp(0, 4, 65.7f), {0.5f, 1.1f, 0.75f}), 0.2f);  // nose
    AddMirroredPair(bones, SdfRoundCone(ZUp(2.2f, 0.2f, 64.6f), ZUp(1, 3.2f, 62.9f), 0.5f, 0.6f), 0.3f,
                    BONE_JAW);
    bones->Add(SdfRoundCone(ZUp(-1, 3.2f, 62.9f), ZUp(1, 3.2f, 62.9f), 0.65f, 0.65f), 0.3f, BONE_JAW);
    bones->Add(SdfBox(ZUp(0, 3.2f, 63.7f), {1.3f, 0.5f, 0.4f}, 0.2f), 0.1f, BONE_JAW);  // teeth
}

void AddLoincloth(SdfModel * model) {
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    model->Add(SdfIntersect(SdfShell(SdfLoft(ZUp(0, -0.3f, 26), ZUp(0, -0.3f, 41), VEC_FRONT,
                                             {{0, 6.9f, 4.6f, 5}, {15, 6.3f, 4.2f, 4.6f}}, 0.01f),
                                     0.7f),
                            SdfSlab(26.5f, 40.6f)),
               0);
    model->Displace([](const Coord3f & p) {  // folds
        return -p.z < 40.4f && -p.z > 26 && std::fabs(p.x) < 7.4f
                   ? 0.35f * std::sin(std::atan2(std::fabs(p.x), p.y) * 11) * SmoothStep(40, 34, -p.z)
                   : 0;
    });
}

Color LoinclothColor(const SurfacePoint & point) {
    const Coord3f & p = point.position;
    const f32 clothFraction = SmoothStep(27.5f, 31, -p.z + 4 * Noise({std::fabs(p.x) * 0.9f, p.y * 0.9f, 0}));
    return ClothColor(point, Mix(Color{0.12f, 0.09f, 0.08f}, Color{0.34f, 0.13f, 0.12f}, clothFraction));
}

LayerColors PaintSkeleton(const SurfacePoint & point) {  // the second layer glows
    const Coord3f & p = point.position;
    const f32 height = -p.z, x = std::fabs(p.x), radius = std::hypot(p.x / 6.5f, (p.y + 0.3f) / 4.7f);
    if (height > 26 && height < 40.8f && radius > 0.88f && x < 7.6f)
        return {LoinclothColor(point), {0, 0, 0}};
    const Color boneColor =
        Mix(BONE, Color{0.42f, 0.34f, 0.22f}, SmoothStep(0.45f, 0.75f, Grain(p * 0.6f)) * 0.7f) *
        ((0.30f + 0.70f * point.ambientOcclusion) * point.detailLight);
    if (height > 62 && p.y > 0.5f) {
        const f32 eye = std::hypot(x - 1.35f, height - 67.4f);
        if (eye < 0.85f && p.y < 3.1f)
            return {{0.04f, 0.03f, 0.03f}, Color{0.20f, 0.75f, 0.85f} * SmoothStep(0.55f, 0.1f, eye)};
        if (height > 63.2f && height < 64.5f && p.y > 2.6f && x < 1.7f) {  // teeth
            const bool isGap =
                std::fabs(std::fmod(x + 0.2f, 0.5f) - 0.25f) > 0.2f || std::fabs(height - 63.85f) < 0.1f;
            return {boneColor * (isGap ? 0.25f : 1.15f), {0, 0, 0}};
        }
    }
    return {boneColor, {0, 0, 0}};
}

void WriteSkeleton() {
    SdfModel bones;
    AddLimbs(&bones), AddSpine(&bones), AddRibCage(&bones), AddShouldersAndPelvis(&bones), AddSkull(&bones);
    SdfModel skeleton = bones;
    AddLoincloth(&skeleton);
    constexpr u32 MAX_TRIANGLES = 1350, VOICE = 3;
    constexpr f32 CELL_SIZE = 0.4f;
    MonsterWrite(MONSTER_SKELETON, skeleton, bones, MAX_TRIANGLES, CELL_SIZE, VOICE, PaintSkeleton);
}

}  // namespace

void WriteMonsterModels() {
    WriteBruteModel(), WriteSkeleton();
    // creatures that accompany dancers
    constexpr u32 MEN_PARTNER_FILES[] = {193187, 193192}, WOMEN_PARTNER_FILES[] = {193193, 193194};
    for (const u32 fileId : MEN_PARTNER_FILES) ContentLink(fileId, MONSTER_BRUTE);
    for (const u32 fileId : WOMEN_PARTNER_FILES) ContentLink(fileId, MONSTER_SKELETON);
}
