#include "sandbox/content/people/body.h"

// The proportions of a sex. `shoulder`, `arm`, `thigh` and `calf` are thickness factors relative to a man.
struct Build {
    std::vector<LoftSection> trunk;  // heights above TRUNK_FOOT
    f32 neckBase, neckTop;
    f32 shoulder, arm, thigh, calf;
};
constexpr f32 TRUNK_FOOT = 34;

static const Build BUILDS[SEXES] = {{{{0.5f, 5.0f, 3.4f, 3.9f, -0.2f},
                                      {4, 6.3f, 3.9f, 4.2f, -0.2f},
                                      {9.5f, 5.5f, 3.7f, 3.1f, 0.1f, 2.1f},
                                      {12, 5.6f, 3.8f, 3.2f, 0.0f, 2.2f},
                                      {16, 6.7f, 4.3f, 4.1f, -0.3f, 2.3f},
                                      {20, 7.4f, 4.4f, 4.7f, -0.6f, 2.3f},
                                      {23, 6.5f, 3.5f, 4.4f, -0.9f, 2.2f},
                                      {25, 3.8f, 2.4f, 3.2f, -1.2f}},
                                     2.6f,
                                     2.25f,
                                     1,
                                     1,
                                     1,
                                     1},
                                    {{{2.4f, 5.9f, 3.4f, 4.4f, -0.2f},
                                      {4, 6.5f, 3.6f, 4.6f, -0.2f},
                                      {8, 5.0f, 3.1f, 3.3f, 0.1f},
                                      {10.8f, 3.9f, 2.8f, 2.5f, 0.2f},
                                      {15, 4.7f, 3.2f, 3.1f, -0.1f, 2.1f},
                                      {19.3f, 5.2f, 3.0f, 3.5f, -0.7f, 2.2f},
                                      {21.7f, 4.6f, 2.2f, 3.3f, -0.9f, 2.1f},
                                      {23.0f, 3.2f, 1.8f, 2.9f, -1.0f}},
                                     1.95f,
                                     1.7f,
                                     0.7f,
                                     0.76f,
                                     0.97f,
                                     0.88f}};

void AddMirroredPair(SdfModel * model, const Sdf & shape, f32 blend, u8 bone) {
    model->Add(shape, blend, bone);
    const Sdf mirrored = {
        [distance = shape.distance](const Coord3f & p) { return distance({-p.x, p.y, p.z}); },
        {-shape.center.x, shape.center.y, shape.center.z},
        shape.radius};
    model->Add(mirrored, blend, MIRROR_BONES[bone]);
}

static std::vector<LoftSection> ScaleSections(std::vector<LoftSection> sections, f32 factor) {
    for (LoftSection & s : sections) s.halfWidth *= factor, s.frontDepth *= factor, s.backDepth *= factor;
    return sections;
}

static void AddTrunkAndNeck(SdfModel * body, Sex sex) {
    const Build & build = BUILDS[sex];
    const Coord3f * joints = RIGS[sex].joints;
    const bool isMale = sex == MALE;
    const Sdf trunk =
        SdfLoft(ZUp(0, 0, TRUNK_FOOT), ZUp(0, 0, 60), VEC_FRONT, build.trunk, isMale ? 0.3f : 0.8f);
    body->Add(trunk);
    body->AddBoneInfluence(SdfIntersect(trunk, SdfSlab(30, -joints[BONE_SPINE].z - 1.5f)), BONE_PELVIS);
    body->AddBoneInfluence(
        SdfIntersect(trunk, SdfSlab(-joints[BONE_SPINE].z - 1.5f, -joints[BONE_CHEST].z - 2)), BONE_SPINE);
    body->AddBoneInfluence(SdfIntersect(trunk, SdfSlab(-joints[BONE_CHEST].z - 2, 62)), BONE_CHEST);
    if (isMale) {
        AddMirroredPair(body, SdfEllipsoid(ZUp(3.3f, 2.9f, 53.3f), {3.5f, 1.4f, 2.5f}, {0, 0.25f, 0}), 1.3f,
                        BONE_CHEST);
    } else {
        AddMirroredPair(body, SdfEllipsoid(ZUp(2.3f, 2.7f, 50.2f), {2.3f, 2.5f, 2.3f}), 1.1f, BONE_CHEST);
    }
    AddMirroredPair(body,
                    SdfEllipsoid(ZUp(3.0f, -2.7f, -joints[BONE_THIGH_R].z + 0.8f),
                                 isMale ? Coord3f{3.1f, 2.5f, 3.2f} : Coord3f{3.3f, 2.7f, 3.2f}),
                    1.8f, BONE_PELVIS);
    // The neck, and its slope to the shoulders
    const Coord3f neck = joints[BONE_NECK];
    body->Add(SdfRoundCone(neck + ZUp(0, -0.4f, -2.2f), joints[BONE_HEAD] + ZUp(0, -0.1f, 1.3f),
                           build.neckBase, build.neckTop),
              1.5f, BONE_NECK);
    AddMirroredPair(body,
                    SdfRoundCone(neck + ZUp(1, -0.8f, isMale ? 1.2f : 0.2f),
                                 joints[BONE_ARM_R] + ZUp(-1.0f, -0.5f, 0.5f), 1.8f * build.shoulder,
                                 1.6f * build.shoulder),
                    2.0f, BONE_COLLAR_R);
}

// A part of a limb, from its joint to the next one, on both sides. sections: relative to a man
static void AddLimb(SdfModel * body, const Coord3f * joints, u8 bone, f32 thickness, f32 blend,
                    const std::vector<LoftSection> & sections) {
    AddMirroredPair(body,
                    SdfLoft(joints[bone], joints[bone + 1], VEC_FRONT, ScaleSections(sections, thickness)),
                    blend, bone);
}

static void AddArms(SdfModel * body, const Build & build, const Coord3f * joints) {
    const Coord3f shoulder = joints[BONE_ARM_R], elbow = joints[BONE_FOREARM_R];
    AddMirroredPair(
        body,
        SdfEllipsoid(Mix(shoulder, elbow, 0.12f), Coord3f{2.8f, 2.8f, 3.4f} * build.shoulder, {0, 0.6f, 0}),
        2.0f * build.shoulder, BONE_ARM_R);
    const f32 arm = Length(elbow - shoulder), forearm = Length(joints[BONE_HAND_R] - elbow);
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    AddLimb(body, joints, BONE_ARM_R, build.arm, 1.5f,
            {{0, 2.4f, 2.4f, 2.4f}, {arm * 0.5f, 2.0f, 2.3f, 2.2f}, {arm, 1.7f, 1.7f, 1.7f}});
    AddLimb(body, joints, BONE_FOREARM_R, build.arm, 0.8f,
            {{0, 1.75f, 1.7f, 1.7f}, {forearm * 0.3f, 2.0f, 1.9f, 1.8f}, {forearm, 1.15f, 1.3f, 1.3f}});
}

static void AddLegs(SdfModel * body, const Build & build, const Coord3f * joints) {
    const f32 thigh = Length(joints[BONE_SHIN_R] - joints[BONE_THIGH_R]),
              shin = Length(joints[BONE_FOOT_R] - joints[BONE_SHIN_R]);
    AddLimb(body, joints, BONE_THIGH_R, build.thigh, 1.2f,
            {{-1, 3.5f, 3.6f, 3.8f, -0.1f},
             {thigh * 0.3f, 3.5f, 3.7f, 3.6f, 0.2f},
             {thigh * 0.7f, 2.7f, 2.9f, 2.7f, 0.2f},
             {thigh, 2.25f, 2.35f, 2.2f, 0.1f}});
    AddLimb(body, joints, BONE_SHIN_R, build.calf, 0.8f,
            {{0, 2.2f, 2.25f, 2.2f, 0.1f},
             {shin * 0.3f, 2.35f, 2.0f, 2.9f, -0.2f},
             {shin * 0.65f, 1.7f, 1.6f, 1.9f, -0.1f},
             {shin, 1.3f, 1.45f, 1.5f}});
}

SdfModel BodyModel(Sex sex) {
    SdfModel body;
    AddTrunkAndNeck(&body, sex);
    AddArms(&body, BUILDS[sex], RIGS[sex].joints);
    AddLegs(&body, BUILDS[sex], RIGS[sex].joints);
    return body;
}

void BodyAddHand(SdfModel * model, Sex sex) {
    const Coord3f * joints = RIGS[sex].joints;
    const f32 scale = sex == MALE ? 1 : 0.86f;
    const Coord3f armDirection = Normalize(joints[BONE_HAND_R] - joints[BONE_FOREARM_R]);
    // The palm faces the thigh; the thumb points forward. The fingers are half closed, for a grip.
    const Coord3f inwardAxis = Normalize(Cross(armDirection, VEC_FRONT)),
                  front = Normalize(Cross(armDirection, inwardAxis));
    const auto positionAt = [&](f32 down, f32 forward, f32 inward) {
        return joints[BONE_HAND_R] + (armDirection * down + front * forward + inwardAxis * inward) * scale;
    };
    const auto addFinger = [&](const Coord3f & a, const Coord3f & b, f32 ra, f32 rb, f32 blend) {
        AddMirroredPair(model, SdfRoundCone(a, b, ra * scale, rb * scale), blend, BONE_HAND_R);
    };
    AddMirroredPair(model,
                    SdfLoft(joints[BONE_HAND_R], joints[BONE_HAND_R] + armDirection, VEC_FRONT,
                            {{-0.8f * scale, 1.05f * scale, 1.25f * scale, 1.2f * scale},
                             {1.2f * scale, 0.95f * scale, 1.6f * scale, 1.5f * scale},
                             {3.0f * scale, 0.75f * scale, 1.75f * scale, 1.7f * scale},
                             {3.6f * scale, 0.6f * scale, 1.6f * scale, 1.6f * scale}},
                            0.5f),
                    0.8f, BONE_HAND_R);
    constexpr f32 LENGTHS[] = {0, 0.35f, 0.2f, -0.45f};  // compared with the forefinger
    for (u32 i = 0; i < 4; ++i) {
        const f32 offset = 1.32f - 0.88f * static_cast<f32>(i), length = LENGTHS[i];
        const Coord3f knuckle = positionAt(3.5f + 0.5f * length, offset, -0.15f),
                      joint = positionAt(5.0f + length, offset * 1.02f, 0.3f),
                      lastJoint = positionAt(5.85f + 1.2f * length, offset, 1.05f);
        addFinger(knuckle, joint, 0.46f, 0.41f, 0.12f);
        addFinger(joint, lastJoint, 0.41f, 0.36f, 0.05f);
        addFinger(lastJoint, positionAt(6.05f + 1.2f * length, offset * 0.95f, 1.85f), 0.36f, 0.3f, 0.05f);
    }
    addFinger(positionAt(0.9f, 1.1f, 0.3f), positionAt(2.7f, 2.1f, 1.0f), 0.75f, 0.55f, 0.5f);
    addFinger(positionAt(2.6f, 2.1f, 1.0f), positionAt(3.5f, 2.1f, 1.4f), 0.5f, 0.44f, 0.3f);
    addFinger(positionAt(3.5f, 2.1f, 1.4f), positionAt(4.4f, 1.85f, 1.7f), 0.44f, 0.34f, 0.05f);
}

void BodyAddFoot(SdfModel * model, Sex sex) {
    const Coord3f * joints = RIGS[sex].joints;
    const f32 scale = sex == MALE ? 1 : 0.9f;
    const Coord3f heel = joints[BONE_FOOT_R], toes = joints[BONE_TOES_R];
    AddMirroredPair(model, SdfEllipsoid({heel.x, heel.y - 0.7f, -1.3f}, Coord3f{1.5f, 1.7f, 1.5f} * scale),
                    1.0f, BONE_FOOT_R);
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    AddMirroredPair(
        model,
        SdfLoft({heel.x, heel.y - 0.5f, -1.4f}, {toes.x, toes.y, -1.0f}, VEC_UP,
                ScaleSections({{0, 1.4f, 1.9f, 1.4f}, {2.5f, 1.5f, 2.0f, 1.3f}, {5.0f, 1.9f, 1.0f, 1.0f}},
                              scale)),
        1.0f, BONE_FOOT_R);
    AddMirroredPair(model,
                    SdfEllipsoid({toes.x + 0.1f, toes.y + 1.0f, -0.75f}, Coord3f{1.9f, 2.3f, 0.8f} * scale),
                    0.8f, BONE_TOES_R);
}
