// The brute of the bogs: a hump between broad shoulders, arms down to the knees, and a mane like old reeds.
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/monsters.h"
#include <algorithm>

namespace {

constexpr f32 WAIST = 41.5f;  // height

SdfModel MakeBody() {
    const Coord3f * joints = RIGS[MALE].joints;
    SdfModel body = BodyModel(MALE);
    BodyAddHand(&body, MALE), BodyAddFoot(&body, MALE);
    // Belly, chest, hump
    body.Add(SdfEllipsoid(ZUp(0, 2.2f, 44.5f), {8.6f, 7.4f, 8}), 3, BONE_SPINE);
    body.Add(SdfEllipsoid(ZUp(0, -1.8f, 54.5f), {10.5f, 7.6f, 7.5f}), 3, BONE_CHEST);
    body.Add(SdfEllipsoid(ZUp(0, -4.5f, 59.5f), {8, 5, 4.5f}), 3, BONE_CHEST);
    // fraction: position between this joint and the next
    const auto addMuscle = [&](u8 bone, f32 fraction, const Coord3f & radii, f32 turn = 0) {
        AddMirroredPair(
            &body, SdfEllipsoid(Mix(joints[bone], joints[bone + 1], fraction), radii, {0, turn, 0}), 2, bone);
    };
    addMuscle(BONE_ARM_R, 0.15f, {5, 5, 5.6f}, 0.68f), addMuscle(BONE_ARM_R, 0.6f, {3.7f, 3.8f, 5}, 0.68f);
    addMuscle(BONE_FOREARM_R, 0.4f, {3.8f, 3.8f, 6}, 0.72f);
    addMuscle(BONE_THIGH_R, 0.4f, {4.8f, 5.1f, 8.4f}), addMuscle(BONE_SHIN_R, 0.4f, {3.6f, 3.9f, 7});
    const auto addPair = [&](const Sdf & shape, f32 blend, u8 bone) {
        AddMirroredPair(&body, shape, blend, bone);
    };
    addPair(SdfEllipsoid(joints[BONE_HAND_R] + ZUp(2, 0.6f, -2.4f), {2.1f, 2.6f, 3}, {0, 0.72f, 0}), 1,
            BONE_HAND_R);
    addPair(SdfEllipsoid(joints[BONE_TOES_R] + ZUp(0, -1, 0.8f), {3, 4.2f, 1.8f}), 1, BONE_FOOT_R);
    // Skull, a jaw that is wider, brow, flat nose
    body.Add(SdfEllipsoid(ZUp(0, 0.8f, 66), {3.7f, 4.4f, 3.5f}), 1.5f, BONE_HEAD);
    body.Add(SdfEllipsoid(ZUp(0, 3.2f, 62.4f), {4.3f, 4.1f, 2.6f}), 1, BONE_JAW);
    body.Add(SdfRoundCone(ZUp(-2.5f, 4.5f, 67), ZUp(2.5f, 4.5f, 67), 0.85f, 0.85f), 0.9f, BONE_HEAD);
    body.Add(SdfEllipsoid(ZUp(0, 5.5f, 65), {1.5f, 1.2f, 0.9f}), 0.5f, BONE_HEAD);
    // Eye sockets, eyes, tusks, ears
    for (const f32 side : {1.0f, -1.0f})
        body.Subtract(SdfEllipsoid(ZUp(side * 1.8f, 5.6f, 65.8f), {1, 1, 0.55f}), 0.4f);
    addPair(SdfSphere(ZUp(1.75f, 4.2f, 65.8f), 0.6f), 0.1f, BONE_HEAD);
    addPair(SdfRoundCone(ZUp(2.3f, 6.1f, 62.8f), ZUp(2.9f, 7, 66.4f), 0.75f, 0.12f), 0.2f, BONE_JAW);
    addPair(SdfEllipsoid(ZUp(3.9f, -0.8f, 65.4f), {0.5f, 1.8f, 1}, {0.5f, 0, -0.5f}), 0.3f, BONE_HEAD);
    return body;
}

f32 HemHeight(const Coord3f & p) {  // of the hide around the hips, which is ragged
    return 22.5f + 5 * Noise({std::fabs(std::atan2(p.x, p.y)) * 3.5f, 0, 0});
}

void AddHide(SdfModel * body) {
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    const Sdf hide = SdfLoft(ZUp(0, 0, 22), ZUp(0, 0, 42), VEC_FRONT,
                             {{0, 9.6f, 7.8f, 8}, {15, 9, 7.4f, 7.2f}, {20, 8.4f, 7.4f, 6.4f}}, 0.05f);
    body->Add({[=](const Coord3f & p) { return std::max(hide.distance(p), 0.7f * (HemHeight(p) + p.z)); },
               hide.center, hide.radius},
              0.3f);
    body->Displace([](const Coord3f & p) {  // a belt, and folds below it
        const f32 height = -p.z;
        if (std::fabs(p.x) > 10) return 0.0f;
        return 0.5f * SmoothBand(height, WAIST - 1.2f, WAIST + 1, 0.12f) +
               (height < 36 && height > 24 ? 0.5f * std::sin(std::atan2(std::fabs(p.x), p.y) * 9) : 0);
    });
}

LayerColors PaintBrute(const SurfacePoint & point) {
    const Coord3f & p = point.position;
    const f32 height = -p.z, x = std::fabs(p.x),
              light = SurfaceLight(point) * (0.7f + 0.6f * Grain(p * 0.5f));
    const Color overlay = {0, 0, 0, 1};
    if (height > HemHeight(p) && height < WAIST + 1.1f && x < 10.2f)
        return {Mix(LeatherColor(point, {0.36f, 0.27f, 0.18f}), LeatherColor(point, DARK_HIDE),
                    SmoothBand(height, WAIST - 1.3f, WAIST + 1.1f, 0.08f)),
                overlay};
    // Skin like wet peat, paler on the belly, with moss where rain collects
    Color skin = Mix(Color{0.33f, 0.32f, 0.24f}, Color{0.50f, 0.44f, 0.34f},
                     SmoothStep(0.3f, 0.8f, point.normal.y) * (height < 60 ? 1.0f : 0.4f));
    skin = Mix(skin, Color{0.20f, 0.18f, 0.14f}, 0.8f * SmoothStep(0.35f, 0.8f, Grain(p * 0.3f)));
    skin = Mix(skin, Color{0.24f, 0.29f, 0.12f},
               0.85f * SmoothStep(0.2f, 0.5f, Grain(p * 0.6f) - 0.5f - 0.45f * point.normal.z) *
                   SmoothStep(44, 52, height));
    // The colour of the mane below it, for gaps, and for distances where it is not drawn
    const f32 scalp = SmoothStep(3, 1, p.y) * SmoothStep(64, 65.5f, height),
              back = SmoothStep(-1, -3, p.y) * SmoothStep(46, 50, height) * SmoothStep(8, 6.5f, x);
    skin = Mix(skin, Color{0.21f, 0.18f, 0.10f}, std::max(scalp, back));
    if (height < 4 && p.y > 4)  // gaps between the toes
        skin = skin * (1 - 0.7f * SmoothStep(0.3f, 0.1f, std::fabs(std::remainder(x - 5.2f, 1.5f))));
    if (height > 59 && p.y > 2.5f) {
        const f32 eye = std::hypot(x - 1.75f, height - 65.8f),
                  mouth = std::fabs(height - 63.7f + 0.06f * x * x);
        if (eye < 0.42f && p.y > 4) return {{0.85f, 0.50f, 0.12f}, {0.35f, 0.15f, 0.02f}};
        if (x > 1.4f && x < 3.8f && p.y > 5.9f && height > 63.6f && height < 66.8f)  // tusks
            return {Color{0.76f, 0.70f, 0.57f} * (SurfaceLight(point) * 1.1f), overlay};
        skin = Mix(skin, {0.10f, 0.06f, 0.05f},
                   std::max(0.8f * SmoothStep(1.1f, 0.5f, eye),
                            0.9f * SmoothStep(0.3f, 0.12f, mouth) * SmoothStep(3.6f, 3, x)));
    }
    return {skin * light, overlay};
}

Mesh MakeMane(const SdfModel & body, const Mesh & surface) {
    constexpr u32 COLORS = 4, TUFTS_PER_ROW = 7;
    Fur mane(body, surface,
             {{0.22f, 0.18f, 0.10f}, {0.32f, 0.27f, 0.14f}, {0.22f, 0.23f, 0.11f}, {0.17f, 0.14f, 0.09f}},
             {.contrast = 0.5f, .tipBrightness = 0.3f, .taper = 0.7f});
    // Tufts grow away from the centre. tilt, spacing: angles from the top backwards, and between two tufts
    const auto addRow = [&](u32 row, const Coord3f & centre, f32 tilt, f32 spacing, f32 length) {
        for (u32 i = 0; i < TUFTS_PER_ROW; ++i) {
            const f32 turn = (static_cast<f32>(i) - 3) * spacing, upwards = std::cos(turn);
            mane.AddTuft({centre, ZUp(std::sin(turn), -std::sin(tilt) * upwards, std::cos(tilt) * upwards),
                          ZUp(0.5f * std::sin(turn), -0.7f, -0.7f), length, 0.25f, (i * 5 + row) % COLORS});
        }
    };
    for (u32 row = 0; row < 4; ++row)  // from the forehead over the crown
        addRow(row, ZUp(0, 0, 65), -0.5f + 0.5f * static_cast<f32>(row), 0.42f, 6);
    for (u32 row = 0; row < 7; ++row)  // from the neck down to the shoulder blades
        addRow(row, ZUp(0, -1, 53), 0.1f + 0.25f * static_cast<f32>(row), 0.26f, 8.5f);
    return mane.mesh;
}

// Widens the shoulders, lengthens the arms, and moves a larger head forward between them.
Coord3f ReshapeToBrute(u8 bone, const Coord3f & p) {
    constexpr f32 EXTRA_ARM_LENGTH = 0.28f;
    switch (bone) {
    case BONE_NECK: return p + ZUp(0, 1.5f, -2);
    case BONE_HEAD:
    case BONE_JAW: return ZUp(0, 4.2f, 62) + (p - ZUp(0, 0, 65)) * 1.2f;
    case BONE_COLLAR_R: return p + ZUp(1.5f, 0, 0);
    case BONE_ARM_R:
    case BONE_FOREARM_R:
    case BONE_HAND_R: {
        const Coord3f shoulder = RIGS[MALE].joints[BONE_ARM_R],
                      arm = RIGS[MALE].joints[BONE_HAND_R] - shoulder;
        const f32 positionOnArm = Clamp(MathDot3(p - shoulder, arm) / MathDot3(arm, arm));
        return p + ZUp(3, 0, 0) + arm * (EXTRA_ARM_LENGTH * positionOnArm);
    }
    case BONE_COLLAR_L:
    case BONE_ARM_L:
    case BONE_FOREARM_L:
    case BONE_HAND_L: {
        const Coord3f mirrored = ReshapeToBrute(MIRROR_BONES[bone], {-p.x, p.y, p.z});
        return {-mirrored.x, mirrored.y, mirrored.z};
    }
    default: return p;
    }
}

}  // namespace

void WriteBruteModel() {
    constexpr u32 MAX_TRIANGLES = 1050, VOICE = 2;
    constexpr f32 CELL_SIZE = 0.55f;
    const SdfModel boneModel = MakeBody();
    SdfModel body = boneModel;
    AddHide(&body);
    MonsterWrite(MONSTER_BRUTE, body, boneModel, MAX_TRIANGLES, CELL_SIZE, VOICE, PaintBrute,
                 {.makeTufts = [&](const Mesh & surface) { return MakeMane(body, surface); },
                  .reshape = ReshapeToBrute});
}
