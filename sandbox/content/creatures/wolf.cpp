// Wolves, and the body that they share with hounds.
#include "sandbox/content/creatures/wolf.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/creatures/creatures.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/creatures/gait.h"
#include <algorithm>

namespace {

constexpr u8 PARENTS[WOLF_BONES] = {ROOT,       ROOT,   PELVIS, SPINE,      CHEST,      NECK,   HEAD,
                                    PELVIS,     TAIL,   CHEST,  FORE_R,     FORE_R + 1, CHEST,  FORE_L,
                                    FORE_L + 1, PELVIS, HIND_R, HIND_R + 1, PELVIS,     HIND_L, HIND_L + 1};
constexpr Coord3f REST[WOLF_BONES] = {ZUp(0, 0, 0),        ZUp(0, -19, 37),     ZUp(0, -6, 37.5f),
                                      ZUp(0, 10, 37),      ZUp(0, 21, 41),      ZUp(0, 33, 49),
                                      ZUp(0, 36, 46.5f),   ZUp(0, -26, 39),     ZUp(0, -36, 33),
                                      ZUp(5.2f, 17, 33),   ZUp(6, 12.5f, 20),   ZUp(6, 15.5f, 6.5f),
                                      ZUp(-5.2f, 17, 33),  ZUp(-6, 12.5f, 20),  ZUp(-6, 15.5f, 6.5f),
                                      ZUp(5.4f, -19, 34),  ZUp(6.4f, -13, 21),  ZUp(6.4f, -24, 10.5f),
                                      ZUp(-5.4f, -19, 34), ZUp(-6.4f, -13, 21), ZUp(-6.4f, -24, 10.5f)};
constexpr Coord3f PAWS[4] = {ZUp(6, 18.5f, 0), ZUp(-6, 18.5f, 0), ZUp(6.4f, -20, 0), ZUp(-6.4f, -20, 0)};

constexpr u8 MirrorBone(u8 bone) {
    if (bone < FORE_R) return bone;
    return static_cast<u8>((bone - FORE_R) / 3 % 2 ? bone - 3 : bone + 3);
}

}  // namespace

void WolfAddMirroredPair(SdfModel * model, const Sdf & shape, f32 blend, u8 bone) {
    model->Add(shape, blend, bone);
    model->Add({[distance = shape.distance](const Coord3f & p) { return distance({-p.x, p.y, p.z}); },
                {-shape.center.x, shape.center.y, shape.center.z},
                shape.radius},
               blend, MirrorBone(bone));
}

SdfModel WolfMakeTrunk() {
    SdfModel wolf;
    // Arguments of Add: shape, blend radius, bone.
    // Loft sections: position, half width, depth to the front and to the back, offset to the front.
    const auto trunk = SdfLoft(ZUp(0, -29, 37), ZUp(0, 24, 37.5f), VEC_UP,
                               {{0, 4, 3.5f, 4.5f, 1},
                                {8, 7, 6, 7, 0.5f},
                                {24, 6.6f, 6.2f, 5.8f},
                                {38, 8, 7.2f, 9.5f, -0.2f},
                                {48, 6.8f, 6.4f, 8.5f, 1},
                                {53, 4.6f, 5, 5.5f, 2}});
    wolf.Add(trunk);
    const auto addInfluence = [&](f32 minY, f32 maxY, u8 bone) {
        wolf.AddBoneInfluence(
            {[=](const Coord3f & p) { return std::max({trunk.distance(p), minY - p.y, p.y - maxY}); },
             trunk.center, trunk.radius},
            bone);
    };
    addInfluence(-40, -12, PELVIS), addInfluence(-12, 2, SPINE), addInfluence(2, 40, CHEST);
    wolf.Add(SdfLoft(ZUp(0, 17, 39), ZUp(0, 34, 50), VEC_UP,
                     {{0, 6.2f, 6.5f, 8}, {10, 5.2f, 5.2f, 6}, {20, 4, 4, 4}}),
             2.5f, NECK);
    wolf.Add(SdfEllipsoid(ZUp(0, 36, 51), {4.6f, 5.6f, 4.3f}), 1.5f, HEAD);
    return wolf;
}

void WolfAddLegs(SdfModel * wolf) {
    const auto addLeg = [&](u8 firstBone, const Coord3f & paw, f32 upperRadius, f32 lowerRadius) {
        WolfAddMirroredPair(
            wolf, SdfRoundCone(REST[firstBone], REST[firstBone + 1], upperRadius, lowerRadius + 0.5f), 2.5f,
            firstBone);
        WolfAddMirroredPair(
            wolf,
            SdfRoundCone(REST[firstBone + 1], REST[firstBone + 2], lowerRadius + 0.4f, lowerRadius * 0.82f),
            0.8f, static_cast<u8>(firstBone + 1));
        WolfAddMirroredPair(
            wolf,
            SdfRoundCone(REST[firstBone + 2], paw + ZUp(0, -1, 2), lowerRadius * 0.85f, lowerRadius * 0.9f),
            0.6f, static_cast<u8>(firstBone + 2));
        WolfAddMirroredPair(wolf, SdfEllipsoid(paw + ZUp(0, 1, 1.5f), {2.3f, 3.3f, 1.7f}), 0.6f,
                            static_cast<u8>(firstBone + 2));
    };
    addLeg(FORE_R, PAWS[0], 5.2f, 2.35f), addLeg(HIND_R, PAWS[2], 6.4f, 2.4f);
}

static f32 DistanceToEye(const Coord3f & p) {
    if (std::fabs(p.x) <= 1.7f) return 1000;
    return std::hypot((p.y - 40.1f) * 0.8f, -p.z - 51.3f + (p.y - 40.1f) * 0.35f);
}
constexpr f32 PUPIL_RADIUS = 0.2f, IRIS_RADIUS = 0.48f;

bool WolfIsIris(const Coord3f & p) {
    return DistanceToEye(p) >= PUPIL_RADIUS && DistanceToEye(p) < IRIS_RADIUS;
}
void WolfPaintFace(const Coord3f & p, const Color & iris, Color * color) {
    const f32 nose = SmoothStep(1.4f, 1.0f, Length(p - ZUp(0, 49.3f, 48.2f))),
              mouth = SmoothBand(-p.z, 46.0f, 46.5f, 0.15f) * SmoothStep(37, 39, p.y),
              eyeDistance = DistanceToEye(p);
    *color = Mix(*color, {0.07f, 0.06f, 0.06f}, std::max(nose, mouth));
    *color = Mix(*color, {0.05f, 0.04f, 0.04f}, SmoothStep(1.0f, 0.5f, eyeDistance));
    if (eyeDistance < IRIS_RADIUS) *color = eyeDistance < PUPIL_RADIUS ? Color{0.03f, 0.03f, 0.03f} : iris;
}

namespace {

SdfModel MakeWolfBody() {
    SdfModel wolf = WolfMakeTrunk();
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    // Muzzle, ears, lower jaw.
    wolf.Add(SdfLoft(ZUp(0, 37, 50), ZUp(0, 49, 47), VEC_UP,
                     {{0, 3.2f, 2.8f, 2.4f}, {6, 2.1f, 1.9f, 1.7f}, {12, 1.6f, 1.5f, 1.3f}}),
             1.4f, HEAD);
    wolf.Add(SdfSphere(ZUp(0, 49.3f, 48.2f), 0.95f), 0.2f, HEAD);
    WolfAddMirroredPair(&wolf, SdfEllipsoid(ZUp(3.4f, 38, 50.6f), {2, 2.8f, 2.2f}), 1, HEAD);
    WolfAddMirroredPair(&wolf,
                        SdfIntersect(SdfRoundCone(ZUp(2.9f, 34.4f, 53), ZUp(4.3f, 33.8f, 59.6f), 2.7f, 0.15f),
                                     SdfEllipsoid(ZUp(3.5f, 34.5f, 55.5f), {3.2f, 1.2f, 6})),
                        0.4f, HEAD);
    wolf.Add(SdfLoft(ZUp(0, 37, 46.8f), ZUp(0, 47, 44.8f), VEC_UP,
                     {{0, 2.6f, 1, 1.3f}, {6, 1.5f, 0.7f, 0.9f}, {10, 1.1f, 0.6f, 0.7f}}),
             0.25f, JAW);
    // Tail.
    wolf.Add(
        SdfLoft(ZUp(0, -26, 39), ZUp(0, -37, 32), VEC_UP, {{0, 2.6f, 2.6f, 2.6f}, {13, 4.4f, 4.4f, 4.4f}}),
        1.5f, TAIL);
    wolf.Add(SdfRoundCone(ZUp(0, -37, 32), ZUp(0, -45, 17), 4.4f, 1.0f), 1, TIP);
    WolfAddLegs(&wolf);
    wolf.Displace([](const Coord3f & p) {  // a mane and thick fur
        const f32 mane = SmoothStep(4, 14, p.y) * SmoothStep(36, 24, p.y) * SmoothStep(30, 40, -p.z);
        const f32 coat = SmoothStep(14, 24, -p.z) * SmoothStep(37, 31, p.y);
        return 1.1f * coat + 1.6f * mane +
               (0.6f + 0.9f * mane) * (Noise({std::fabs(p.x) * 0.8f, p.y * 0.28f, p.z * 0.5f}) - 0.4f) *
                   SmoothStep(9, 20, -p.z) * SmoothStep(42, 35, p.y);
    });
    return wolf;
}

struct Pelt {
    u32 fileId;
    Color flank, back, belly, legs, iris;

    Color ColorAt(f32 downwards) const {  // -1 on the back, 1 on the belly
        return Mix(Mix(flank, back, 0.8f * SmoothStep(0.25f, -0.7f, downwards)), belly,
                   0.8f * SmoothStep(0.2f, 0.8f, downwards));
    }
};
constexpr Pelt PELTS[] = {{CREATURE_WOLF,
                           {0.54f, 0.48f, 0.40f},
                           {0.27f, 0.25f, 0.23f},
                           {0.72f, 0.66f, 0.56f},
                           {0.72f, 0.66f, 0.56f},
                           {0.86f, 0.60f, 0.16f}},
                          {CREATURE_DARK_WOLF,
                           {0.21f, 0.19f, 0.19f},
                           {0.09f, 0.08f, 0.09f},
                           {0.36f, 0.32f, 0.30f},
                           {0.12f, 0.11f, 0.11f},
                           {0.62f, 0.80f, 0.30f}},
                          {CREATURE_RED_WOLF,
                           {0.53f, 0.35f, 0.22f},
                           {0.31f, 0.18f, 0.12f},
                           {0.80f, 0.69f, 0.53f},
                           {0.20f, 0.12f, 0.09f},
                           {0.90f, 0.72f, 0.22f}}};

LayerColors PaintPelt(const Pelt & pelt, const SurfacePoint & point) {
    const Coord3f & p = point.position;
    // 1 on the legs, where fur points down
    const f32 height = -p.z, legWeight = SmoothStep(27, 20, height);
    const auto strands = [&](f32 frequency) {
        const f32 flowPosition = p.z + p.y * 0.3f;
        return Mix(Noise({p.x * frequency, p.y * 0.22f, flowPosition * frequency}),
                   Noise({p.x * frequency, p.y * frequency, p.z * 0.22f}), legWeight);
    };
    const f32 hair = 0.66f + 0.14f * strands(0.5f) + 0.26f * strands(1.7f) + 0.36f * strands(4.1f);
    Color color = Mix(pelt.ColorAt(point.normal.z), pelt.legs, SmoothStep(16, 8, height) * 0.45f);
    Color overlay = {0, 0, 0, 1};
    if (height < 2.6f && point.normal.y > 0.1f) {  // gaps between the toes, and claws
        const f32 across = std::fabs(std::fabs(p.x) - 6.2f);
        color = color * (1 - 0.7f * SmoothStep(0.35f, 0.1f, std::fabs(std::remainder(across, 1.1f))));
        color = Mix(color, {0.08f, 0.07f, 0.07f}, SmoothStep(0.9f, 0.4f, height));
    }
    if (p.y > 34) {  // face
        color = Mix(color, pelt.belly, SmoothStep(49.5f, 47, height) * 0.85f);
        WolfPaintFace(p, pelt.iris, &color);
        if (WolfIsIris(p)) overlay = pelt.iris * 0.18f;
        if (height > 54 && std::fabs(p.x) > 2 && point.normal.y > 0.45f)
            color = Mix(color, {0.58f, 0.42f, 0.36f}, 0.7f);
    }
    return {color * (hair * (0.45f + 0.55f * point.ambientOcclusion) * point.detailLight), overlay};
}

// Tufts of fur, except on the belly and the legs, and teeth.
Mesh MakeTufts(const SdfModel & wolf, const Pelt & pelt, const Mesh & coat) {
    constexpr u32 COLORS = 7, TEETH = COLORS;
    std::vector<Color> colors;  // from back to belly, as the coat at the tuft's position
    for (u32 i = 0; i < COLORS; ++i) {
        const f32 downwards = -1 + 2 * static_cast<f32>(i) / (COLORS - 1);
        colors.push_back(pelt.ColorAt(downwards) * (0.94f - 0.1f * SmoothStep(-0.2f, 0.8f, downwards)));
    }
    colors.push_back({0.80f, 0.74f, 0.60f});
    const auto colorAt = [](f32 downwards) {
        return static_cast<u32>(std::lround((Clamp(downwards, -1, 1) + 1) / 2 * (COLORS - 1)));
    };
    Fur fur(wolf, coat, colors, {.contrast = 0.26f, .tipBrightness = 0.25f, .taper = 0.8f});
    for (i32 row = -6; row <= 7; ++row) {
        const f32 y = static_cast<f32>(row) * 4.4f, mane = SmoothStep(2, 14, y);
        const i32 tuftsPerSide = mane > 0.4f ? 4 : 2;
        for (i32 i = -tuftsPerSide; i <= tuftsPerSide; ++i) {
            const f32 angle = (static_cast<f32>(i) + (row % 2 ? 0.5f : 0.0f)) * 0.58f;
            if (std::fabs(angle) > 2) continue;  // on the legs
            fur.AddTuft({ZUp(0, y, 37.5f + 9 * SmoothStep(16, 33, y)),
                         {std::sin(angle), 0, -std::cos(angle)},
                         ZUp(0, -1, -0.25f - 0.5f * std::fabs(std::sin(angle))),
                         5.5f + 3.5f * mane,
                         0.12f + 0.1f * mane,
                         colorAt(-std::cos(angle))});
        }
    }
    const Coord3f tailDirection = Normalize(ZUp(0, -0.55f, -0.83f)),
                  up = Normalize(Cross(VEC_RIGHT, tailDirection));
    for (u32 i = 0; i < 24; ++i) {  // tail
        const f32 ring = static_cast<f32>(i / 4), angle = static_cast<f32>(i) * 1.5708f + ring * 0.7f;
        fur.AddTuft({Mix(ZUp(0, -30, 37), ZUp(0, -43.5f, 20), ring / 5),
                     VEC_RIGHT * std::sin(angle) + up * std::cos(angle), tailDirection, 7, 0.2f,
                     colorAt(-0.4f * std::cos(angle))});
    }
    for (const f32 side : {1.0f, -1.0f}) {
        for (u32 i = 0; i < 3; ++i) {  // cheeks
            const f32 index = static_cast<f32>(i);
            fur.AddTuft({ZUp(0, 35 - index * 1.3f, 49 - index * 1.6f), Normalize({side, 0.1f, 0.2f}),
                         ZUp(0, -1, -0.7f), 5.5f, 0.2f, colorAt(0.2f)});
        }
        for (u32 i = 0; i < 5; ++i) {  // teeth, which the closed mouth hides
            const f32 y = 40 + 1.6f * static_cast<f32>(i), length = i == 4 ? 2.6f : 1.4f;
            fur.AddTuft({ZUp(0, y, 46.9f), {side, 0, 0}, ZUp(0, 0, -1), length, -0.2f, TEETH, 0.4f});
            fur.AddTuft(
                {ZUp(0, y + 0.8f, 45.4f), {side, 0, 0}, ZUp(0, 0, 1), length * 0.8f, -0.2f, TEETH, 0.4f});
        }
    }
    return fur.mesh;
}

struct WolfPose {
    Coord3f body = {};  // {right, forward, up}
    f32 pitch = 0;      // degrees, head down
    f32 roll = 0;
    f32 backBend = 0;   // of the back, upwards
    f32 neckPitch = 0;  // degrees, down
    f32 headTurn = 0;   // degrees, to the right
    f32 jawAngle = 0;
    f32 tailPitch = 0;  // degrees, up
    f32 tailYaw = 0;
    Coord3f feet[4] = {};  // {outwards, forward, up}, relative to the standing position
    f32 footPitches[4] = {};
};

std::vector<BonePose> SolvePose(const WolfPose & pose) {
    PoseBuilder wolf(REST, PARENTS, WOLF_BONES);
    const auto makeRotation = [](f32 downwards, f32 roll, f32 right) {
        return RotationFromEuler({downwards, roll, right});
    };
    const Rotation body = makeRotation(pose.pitch, pose.roll, 0);
    const Coord3f centre = ZUp(0, -4, 37);
    wolf.SetTransform(PELVIS, body * makeRotation(pose.backBend, 0, 0),
                      centre + body * (REST[PELVIS] - centre) + ZUp(pose.body.x, pose.body.y, pose.body.z));
    wolf.SetRotation(SPINE, body),
        wolf.SetRotation(CHEST, body * makeRotation(-pose.backBend, 0, pose.headTurn * 0.1f));
    wolf.SetRotation(NECK, body * makeRotation(pose.neckPitch, 0, pose.headTurn * 0.5f)),
        wolf.SetRotation(HEAD, body * makeRotation(pose.neckPitch * 0.3f, 0, pose.headTurn));
    wolf.SetRotation(JAW, wolf.BoneRotation(HEAD) * RotationAbout(VEC_RIGHT, pose.jawAngle));
    wolf.SetRotation(TAIL, wolf.BoneRotation(PELVIS) * makeRotation(pose.tailPitch, 0, pose.tailYaw)),
        wolf.SetRotation(TIP, wolf.BoneRotation(PELVIS) *
                                  makeRotation(pose.tailPitch * 1.5f, 0, pose.tailYaw * 1.7f));
    for (u32 i = 0; i < 4; ++i) {
        const u8 firstBone = static_cast<u8>(FORE_R + 3 * i);
        const f32 side = i % 2 ? -1.0f : 1.0f;
        const Coord3f paw = PAWS[i] + ZUp(pose.feet[i].x * side, pose.feet[i].y, pose.feet[i].z);
        const Rotation foot = RotationAbout(VEC_RIGHT, pose.footPitches[i]);
        Coord3f wrist = paw + foot * (REST[firstBone + 2] - PAWS[i]);
        wolf.SetRotation(firstBone, {});
        wolf.SolveLimb(firstBone, &wrist, i < 2 ? Coord3f{0, -1, 0} : Coord3f{0, 1, 0},
                       i < 2 ? Coord3f{0, -1, 0} : Coord3f{0, 1, 0});
        wolf.SetRotation(static_cast<u8>(firstBone + 2), foot);
    }
    return wolf.BuildKeyFrame();
}

Sequence SampleSequence(u32 id, f32 seconds, const std::function<WolfPose(f32)> & poseAt) {
    Sequence sequence = {id, seconds};
    constexpr f32 KEYS_PER_SECOND = 20;
    const u32 steps = static_cast<u32>(std::ceil(seconds * KEYS_PER_SECOND));
    for (u32 i = 0; i <= steps; ++i)
        sequence.keys.push_back(SolvePose(poseAt(static_cast<f32>(i) / static_cast<f32>(steps))));
    return sequence;
}

// speed: units per second; offsets: time at which each foot touches down, 0 to 1 of the cycle
WolfPose GaitPose(f32 t, f32 speed, f32 seconds, f32 dutyFactor, f32 stepHeight, const f32 (&phaseOffsets)[4],
                  f32 leap) {
    WolfPose pose;
    for (u32 i = 0; i < 4; ++i) {
        const FootStep step =
            StepAt(t - phaseOffsets[i], dutyFactor, speed * seconds * dutyFactor, stepHeight);
        pose.feet[i] = {-1.5f, step.forward, step.up};
        pose.footPitches[i] =
            34 * step.swing + 10 * SmoothStep(-0.2f, -0.5f, step.forward / (speed * seconds * dutyFactor));
    }
    const f32 beat = std::sin(t * TWO_PI), doubleBeat = std::sin(2 * TWO_PI * t);
    pose.body = {0, 0, -1.2f - leap * 1.4f + (leap > 0 ? beat * leap : doubleBeat * 0.5f)};
    pose.pitch = leap * 2.6f * std::cos(t * TWO_PI), pose.backBend = leap * 5 * beat,
    pose.neckPitch = 10 + leap * 4 + 2 * doubleBeat, pose.roll = leap > 0 ? 0 : beat * 2;
    pose.tailPitch = 6 + leap * 9, pose.tailYaw = beat * 6;
    return pose;
}

f32 Pulse(f32 t, f32 begin, f32 peak, f32 end) {
    return SmoothStep(begin, peak, t) * SmoothStep(end, peak, t);
}

WolfPose IdlePose(f32 t) {
    WolfPose pose;
    const f32 breath = std::sin(2 * TWO_PI * t);
    pose.body.z = -0.3f + 0.15f * breath, pose.backBend = breath * 0.7f, pose.neckPitch = 3 + 1.5f * breath,
    pose.headTurn = 16 * std::sin(t * TWO_PI), pose.tailYaw = 9 * std::sin(t * TWO_PI + 1),
    pose.jawAngle = 3 + breath;
    return pose;
}

WolfPose CombatPose(f32 t) {
    WolfPose pose;
    const f32 breath = std::sin(t * TWO_PI);
    pose.body = {0, -1.5f, -4.5f + 0.4f * breath}, pose.pitch = 5, pose.neckPitch = 26 + 2 * breath,
    pose.jawAngle = 15 + 4 * breath, pose.tailPitch = 22;
    for (Coord3f & foot : pose.feet) foot.x = 1.8f;
    pose.feet[0].y = 3, pose.feet[3].y = -3;
    return pose;
}

WolfPose AttackPose(f32 t) {  // leaps at the opponent's throat and bites
    WolfPose pose = CombatPose(0);
    const f32 crouch = Pulse(t, 0, 0.22f, 0.42f), spring = Pulse(t, 0.24f, 0.45f, 0.85f);
    pose.body = {0, -1.5f - 7 * crouch + 15 * spring, -4.5f - 4 * crouch + 13 * spring},
    pose.pitch = 5 + 6 * crouch - 27 * spring, pose.neckPitch = 26 + 6 * crouch - 22 * spring;
    pose.jawAngle = 14 + 30 * Pulse(t, 0.2f, 0.40f, 0.47f) - 12 * Pulse(t, 0.43f, 0.48f, 0.6f),
    pose.tailPitch = 22 + 14 * spring;
    for (u32 i : {0u, 1u})  // the front paws
        pose.feet[i].z = 15 * spring, pose.feet[i].y += 15 * spring, pose.footPitches[i] = 40 * spring;
    return pose;
}

WolfPose FlinchPose(f32 t) {
    WolfPose pose = CombatPose(0);
    const f32 hit = Pulse(t, 0, 0.25f, 1);
    pose.body = {1.5f * hit, -1.5f - 3 * hit, -4.5f - 2 * hit}, pose.headTurn = 30 * hit,
    pose.neckPitch = 26 + 12 * hit, pose.roll = 6 * hit, pose.tailPitch = 22 - 40 * hit;
    return pose;
}

WolfPose FallingPose(f32 t) {  // collapses and falls on its side
    WolfPose pose = CombatPose(0);
    const f32 sink = SmoothStep(0, 0.4f, t), fall = SmoothStep(0.3f, 0.8f, t);
    pose.body = {7 * fall, 0, Mix(-4.5f - 9 * sink, -29.5f, fall)}, pose.roll = 86 * fall,
    pose.pitch = 5 * (1 - fall), pose.neckPitch = 26 + 12 * sink * (1 - fall) - 16 * fall,
    pose.tailPitch = 22 - 30 * fall, pose.jawAngle = 12;
    // the feet of both sides end in front of the belly, one pair above the other
    for (u32 i = 0; i < 4; ++i) {
        const f32 side = i % 2 ? -1.0f : 1.0f;
        pose.feet[i] = Mix(
            pose.feet[i],
            Coord3f{i % 2 ? 29.0f : -26.0f, (i < 2 ? 5.0f : -5.0f) + side * 2, i % 2 ? 11.0f : 2.5f}, fall),
        pose.footPitches[i] = 30 * fall;
    }
    return pose;
}

std::vector<Sequence> MakeSequences() {
    std::vector<Sequence> sequences;
    const auto add = [&](u32 base, f32 seconds, const std::function<WolfPose(f32)> & poseAt) -> Sequence & {
        sequences.push_back(SampleSequence(AvSeqKey(base, 'u'), seconds, poseAt));
        return sequences.back();
    };
    const auto addGait = [&](u32 base, f32 seconds, const std::function<WolfPose(f32)> & poseAt) {
        add(base, seconds, poseAt).events = {{AV_EVENT_FOOT_RIGHT, 0.02f},
                                             {AV_EVENT_FOOT_LEFT, seconds * 0.5f}};
    };
    add(AV_SEQ_IDLE, 4, IdlePose);
    sequences.push_back(SampleSequence(AV_SEQ_FIRST, 4, IdlePose));
    add(AV_SEQ_COMBAT_IDLE, 1.2f, CombatPose);
    addGait(AV_SEQ_WALK, 0.72f,
            [](f32 t) { return GaitPose(t, 80, 0.72f, 0.62f, 4, {0, 0.5f, 0.75f, 0.25f}, 0); });
    addGait(AV_SEQ_RUN, 0.42f,
            [](f32 t) { return GaitPose(t, 240, 0.42f, 0.30f, 8, {0.06f, 0, 0.5f, 0.56f}, 1.8f); });
    add(AV_SEQ_ATTACK, 1, AttackPose).events = {{AV_EVENT_EXECUTE, 0.45f}};
    add(AV_SEQ_FLINCH, 0.5f, FlinchPose).boneMask = 1u << NECK | 1u << HEAD | 1u << JAW | 1u << TAIL |
                                                    1u << TIP;  // other bones continue to run or attack
    add(AV_SEQ_DIE, 1.5f, FallingPose), add(AV_SEQ_KNOCKED_DOWN, 0.7f, FallingPose);
    add(AV_SEQ_LIE, 1, [](f32) { return FallingPose(1); });
    add(AV_SEQ_GET_UP, 1, [](f32 t) { return FallingPose(1 - t); });
    return sequences;
}

}  // namespace

void WriteWolfBody(u32 fileId, const SdfModel & body, const Painter & painter,
                   const std::function<Mesh(const Mesh & coat)> & makeTufts, u32 voiceIndex) {
    TriangleMesh triangleMesh =
        TriangleMeshMake(body, {{-1, -48, -64}, {14, 53, 2}}, 0.55f, {MESH_MIRROR_PLANE});
    const auto detailAt = [](const Coord3f & p) { return p.y > 33 ? 3.0f : 1.0f; };
    TriangleMeshSimplify(&triangleMesh, 1000, detailAt);
    u8 mirrorBones[32];
    for (u8 i = 0; i < 32; ++i) mirrorBones[i] = i < WOLF_BONES ? MirrorBone(i) : i;
    MeshParams params = {};
    params.model = params.boneModel = &body, params.mirrorBones = mirrorBones, params.jointSoftness = 1.2f,
    params.texelDensity = detailAt, params.normalStep = 0.4f, params.occlusionRange = 4,
    params.painter = painter;
    std::vector<MdlBone> bones;
    for (u32 i = 0; i < WOLF_BONES; ++i) bones.push_back({i ? PARENTS[i] : MDL_NONE, REST[i]});
    ModelFile model(fileId, bones);
    params.width = 512;
    const Mesh coat = MeshMake(triangleMesh, params);
    model.AddTexturedMesh(coat, FINISH_GLOWING);
    if (makeTufts) model.AddTexturedMesh(makeTufts(coat), FINISH_ALPHA_TEST, MDL_MESH_NEAR_ONLY);
    model.file.header.fileFlags = MDL_FILE_PITCHES_ON_SLOPES;
    model.file.header.cylinders[1] = {.radius = 42, .top = 52};
    model.file.header.framingRadius = 20;
    model.AddAttachPoint(AV_ATTACH_CHEST, CHEST, ZUp(0, 12, 38)),
        model.AddAttachPoint(AV_ATTACH_HEAD, HEAD, ZUp(0, 38, 50));
    model.AddAttachPoint(AV_ATTACH_GROUND, ROOT, {}),
        model.AddAttachPoint(AV_ATTACH_PORTRAIT, HEAD, ZUp(0, 38, 49));
    model.AddAttachPoint(AV_ATTACH_LAUNCH, HEAD, ZUp(0, 48, 47));
    model.AddAttachPoint(AV_ATTACH_FOOT_RIGHT, FORE_R + 2, PAWS[0]),
        model.AddAttachPoint(AV_ATTACH_FOOT_LEFT, FORE_L + 2, PAWS[1]);
    for (const f32 x : {2.0f, -2.0f}) model.AddAttachPoint(AV_ATTACH_STREAK, JAW, ZUp(x, 47, 46));
    CreatureAddSounds(&model, voiceIndex);
    SequencesWrite(MakeSequences(), &model.file);
    model.Write();
}

void WriteWolfModels() {
    const SdfModel body = MakeWolfBody();
    for (const Pelt & pelt : PELTS)
        WriteWolfBody(
            pelt.fileId, body, [&](const SurfacePoint & point) { return PaintPelt(pelt, point); },
            [&](const Mesh & coat) { return MakeTufts(body, pelt, coat); });
}
