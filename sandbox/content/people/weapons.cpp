#include "sandbox/content/people/weapons.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/icon.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/files.h"
#include "sandbox/content/people/sequences.h"
#include <algorithm>

namespace {

// Weapons lie along y with the grip at 0; the edge points along z, in the direction of the knuckles, and both
// sides of x are equal. WriteWeapon rotates them into the hand at the end.
struct Weapon {
    SdfModel model;
    f32 extentY[2];  // begin and end
    f32 width = 4;
    f32 cellSize = 0.22f;
    u32 maxTriangles = 130;
    Painter paint;
    u32 attachKey = AV_ATTACH_HAND_RIGHT;
    f32 trailY[2] = {};  // the part that leaves a trail
    Finish finish = FINISH_PLAIN;
};

constexpr Coord3f PointYz(f32 y, f32 z = 0, f32 x = 0) { return {x, y, z}; }

// Staffs, scythes and spears touch the ground when the hand is at rest.
constexpr f32 SHAFT_FOOT = 1.4f - RESTING_HAND_HEIGHT;

Color BladeColor(SurfacePoint point,
                 const Color & color) {  // its sides reflect the sky, its edges the forest
    point.normal = {point.normal.y, point.normal.z, -std::fabs(point.normal.x)};
    return MetalColor(point, color);
}

Color GripColor(const SurfacePoint & point) {  // wrapped with a strap
    const f32 strapPosition =
        point.position.y * 1.6f + std::atan2(point.position.x, point.position.z) / 6.283f;
    return LeatherColor(point, DARK_HIDE) *
           (0.75f +
            0.5f * SmoothStep(0.1f, 0.5f, std::fabs(strapPosition - std::floor(strapPosition) - 0.5f) * 2));
}

Weapon MakeSword() {
    Weapon weapon = {.model = {}, .extentY = {-4, 28}};
    // Loft sections: position, half width, depth to the front and to the back, offset to the front, exponent.
    weapon.model.Add(SdfLoft(PointYz(2.2f), PointYz(27.5f), {0, 0, 1},
                             {{0, 0.26f, 1.15f, 1.15f, 0, 1.35f},
                              {18, 0.22f, 0.95f, 0.95f, 0, 1.35f},
                              {23.5f, 0.16f, 0.7f, 0.7f, 0, 1.35f},
                              {25.2f, 0.05f, 0.08f, 0.08f, 0, 1.35f}},
                             0.1f));
    weapon.model.Add(SdfBox(PointYz(2.1f), {0.45f, 0.4f, 2.9f}, 0.25f));
    for (const f32 z : {2.9f, -2.9f}) weapon.model.Add(SdfSphere(PointYz(2.2f, z), 0.55f), 0.2f);
    weapon.model.Add(SdfRoundCone(PointYz(2), PointYz(-2.6f), 0.5f, 0.42f));
    weapon.model.Add(SdfSphere(PointYz(-3.2f), 0.8f), 0.1f);
    weapon.paint = [](const SurfacePoint & point) {
        const f32 y = point.position.y;
        if (y > 2.6f)
            return LayerColors{BladeColor(
                point, STEEL * (1.12f - 0.3f * SmoothStep(0.3f, 0.15f, std::fabs(point.position.z))))};
        return LayerColors{y < 1.6f && y > -2.5f ? GripColor(point) : MetalColor(point, GOLD)};
    };
    weapon.trailY[0] = 6, weapon.trailY[1] = 27;
    return weapon;
}

Weapon MakeAxe() {
    Weapon weapon = {.model = {}, .extentY = {-7, 21}};
    weapon.width = 7;
    weapon.model.Add(SdfRoundCone(PointYz(-6), PointYz(19.5f), 0.5f, 0.6f));
    weapon.model.Add(SdfIntersect(SdfEllipsoid(PointYz(16.5f, 2.2f), {0.85f, 4.6f, 5.2f}),
                                  SdfIntersect(SdfPlane(PointYz(0, 0.1f), {0, 0, -1}),
                                               SdfEllipsoid(PointYz(16.2f, -3.8f), {9, 7.6f, 9.8f}))));
    weapon.model.Subtract(SdfEllipsoid(PointYz(10.4f, 3.2f), {4, 3.0f, 2.9f}), 0.2f);
    weapon.model.Add(SdfBox(PointYz(16.6f, -1.2f), {0.6f, 1.2f, 1.5f}, 0.3f));
    weapon.paint = [](const SurfacePoint & point) {
        if (std::fabs(point.position.z) > 0.75f || point.position.y > 12.4f)
            return LayerColors{
                BladeColor(point, Mix(STEEL * 0.8f, STEEL * 1.25f, SmoothStep(4.2f, 5, point.position.z)))};
        return LayerColors{point.position.y < 3 && point.position.y > -3 ? GripColor(point)
                                                                         : WoodColor(point, WOOD, VEC_FRONT)};
    };
    weapon.trailY[0] = 12, weapon.trailY[1] = 21;
    return weapon;
}

Weapon MakeHammer() {
    Weapon weapon = {.model = {}, .extentY = {-10, 29}};
    weapon.width = 6, weapon.cellSize = 0.28f;
    weapon.model.Add(SdfRoundCone(PointYz(-9), PointYz(26), 0.6f, 0.62f));
    weapon.model.Add(SdfBox(PointYz(24), {2.3f, 2.4f, 4.6f}, 0.5f));
    weapon.model.Subtract(SdfTorus(PointYz(24, 2.4f), {0, 0, 1}, 3.6f, 0.45f), 0.1f);
    weapon.model.Subtract(SdfTorus(PointYz(24, -2.4f), {0, 0, 1}, 3.6f, 0.45f), 0.1f);
    weapon.model.Add(SdfRoundCone(PointYz(26), PointYz(28.4f), 0.8f, 0.15f), 0.2f);
    weapon.model.Add(SdfSphere(PointYz(-9.2f), 0.95f), 0.1f);
    weapon.paint = [](const SurfacePoint & point) {
        const f32 y = point.position.y;
        if (y > 20.8f)
            return LayerColors{Mix(BladeColor(point, STEEL * 0.85f), BladeColor(point, GOLD),
                                   SmoothBand(std::fabs(point.position.z), 1.9f, 2.9f))};
        return LayerColors{y < -8.3f ? MetalColor(point, GOLD)
                           : (y > -3 && y < 3) || (y > 7 && y < 12)
                               ? GripColor(point)
                               : WoodColor(point, WOOD * 0.8f, VEC_FRONT)};
    };
    weapon.trailY[0] = 20, weapon.trailY[1] = 28;
    return weapon;
}

// The ends of a bow are bent toward the archer, -z, with the string between them.
constexpr f32 STRING_HALF_LENGTH = 22.4f;
constexpr Coord3f STRING_CENTRE = PointYz(0, -5.7f);

Weapon MakeBow() {
    Weapon weapon = {.model = {}, .extentY = {-25, 25}};
    weapon.width = 9, weapon.cellSize = 0.3f, weapon.maxTriangles = 190,
    weapon.attachKey = AV_ATTACH_HAND_LEFT;
    const Coord3f limb[6] = {PointYz(0, 0),      PointYz(4, 0.4f),      PointYz(11, -0.3f),
                             PointYz(18, -2.8f), PointYz(22.2f, -5.6f), PointYz(24.2f, -5.4f)};
    for (const f32 side : {1.0f, -1.0f})
        for (u32 i = 0; i < 5; ++i) {
            const Coord3f a = {0, limb[i].y * side, limb[i].z}, b = {0, limb[i + 1].y * side, limb[i + 1].z};
            const f32 segment = static_cast<f32>(i);
            weapon.model.Add(SdfRoundCone(a, b, 0.78f - 0.1f * segment, 0.68f - 0.1f * segment), 0.2f);
        }
    weapon.paint = [](const SurfacePoint & point) {
        const f32 y = std::fabs(point.position.y);
        if (y > 21.6f) return LayerColors{LINEN * 0.9f};  // the loops of the string
        const f32 band = std::max(SmoothBand(y, 3, 3.6f), SmoothBand(y, 17.2f, 17.8f));
        return LayerColors{y < 3 ? GripColor(point)
                                 : Mix(WoodColor(point, Mix(WOOD, HIDE, 0.4f) * 1.15f, VEC_FRONT),
                                       MetalColor(point, GOLD), band)};
    };
    return weapon;
}

// Two halves, which meet at bone 1. The colour is that of the bow's ends.
Mesh MakeBowString(const Mesh & bow) {
    constexpr f32 RADIUS = 0.28f;
    constexpr u32 SIDES = 3, HALVES = 2;
    Mesh string = MeshGrid(SIDES, HALVES, [](f32 u, f32 v) {
        return STRING_CENTRE + Coord3f{RADIUS * std::cos(u * TWO_PI), STRING_HALF_LENGTH * (1 - 2 * v),
                                       RADIUS * std::sin(u * TWO_PI)};
    });
    const Coord2f uv = std::ranges::max_element(bow.vertices, {}, [](const MeshVertex & vertex) {
                           return vertex.position.y;
                       })->uv;
    for (MeshVertex & vertex : string.vertices) {
        vertex.uv = uv;
        if (std::fabs(vertex.position.y) < 1) std::ranges::fill(vertex.bones, u8{1});
    }
    return string;
}

// Returns the position of the right hand relative to what the left hand holds.
Coord3f GetRightHandFromLeft(const Rig & rig, const std::vector<BonePose> & pose) {
    Coord3f positions[BONE_COUNT] = {rig.joints[BONE_ROOT]};
    Rotation rotations[BONE_COUNT];
    for (u32 bone = 1; bone < BONE_COUNT; ++bone) {
        const u32 parent = BONE_PARENTS[bone];
        positions[bone] = positions[parent] + rotations[parent] * (rig.joints[bone] - rig.joints[parent] +
                                                                   pose[bone].translation);
        rotations[bone] = rotations[parent] * pose[bone].rotation;
    }
    const HandGrip right = GetHandGrip(rig, BONE_HAND_R), left = GetHandGrip(rig, BONE_HAND_L);
    const Coord3f hand =
        positions[BONE_HAND_R] + rotations[BONE_HAND_R] * (right.position - rig.joints[BONE_HAND_R]);
    const Coord3f axis = Cross(VEC_FRONT, left.thumb);
    return Inverse(RotationBetween(VEC_FRONT, axis, left.thumb, axis)) *
           (Inverse(rotations[BONE_HAND_L]) * (hand - positions[BONE_HAND_L]) -
            (left.position - rig.joints[BONE_HAND_L]));
}

// The string follows the right hand until the arrow leaves it.
Sequence MakeBowSequence(const Coord3f & stringCentre) {
    constexpr f32 BEGIN = 0.26f, END = 0.61f;  // seconds
    Sequence sequence;
    for (const Sex sex : {MALE, FEMALE}) {
        const std::vector<Sequence> sequences = PeopleMakeSequences(sex, false);
        const Sequence & attack = *std::ranges::find(sequences, AvSeqKey(AV_SEQ_ATTACK, 'b'), &Sequence::id);
        sequence.id = attack.id, sequence.seconds = attack.seconds;
        sequence.keys.resize(attack.keys.size(), std::vector<BonePose>(2));
        for (usize i = 0; i < attack.keys.size(); ++i) {
            const f32 time = attack.seconds * static_cast<f32>(i) / static_cast<f32>(attack.keys.size() - 1);
            if (time > BEGIN && time < END)  // the mean of both sexes
                sequence.keys[i][1].translation =
                    sequence.keys[i][1].translation +
                    (GetRightHandFromLeft(RIGS[sex], attack.keys[i]) - stringCentre) * 0.5f;
        }
    }
    return sequence;
}

Weapon MakeStaff() {
    Weapon weapon = {.model = {}, .extentY = {-RESTING_HAND_HEIGHT, 33}};
    weapon.width = 5, weapon.cellSize = 0.34f, weapon.maxTriangles = 200, weapon.finish = FINISH_GLOWING;
    weapon.model.Add(SdfRoundCone(PointYz(SHAFT_FOOT), PointYz(25), 0.55f, 0.8f));
    weapon.model.Add(SdfSphere(PointYz(29.2f), 1.7f));
    for (const f32 z : {1.0f, -1.0f}) {
        weapon.model.Add(SdfRoundCone(PointYz(24.5f), PointYz(28.2f, 2.5f * z), 0.7f, 0.45f), 0.3f);
        weapon.model.Add(SdfRoundCone(PointYz(28.2f, 2.5f * z), PointYz(32.4f, 1.2f * z), 0.45f, 0.15f),
                         0.3f);
    }
    weapon.model.Displace([](const Coord3f & p) {
        return 0.12f * std::sin(p.y * 0.9f + std::atan2(p.x, p.z)) * SmoothStep(24, 20, p.y);
    });
    weapon.paint = [](const SurfacePoint & point) {
        const bool isStone = Length(point.position - PointYz(29.2f)) < 1.78f;
        const f32 shine =
            0.35f + 0.65f * SmoothStep(-0.3f, 0.9f, point.normal.z * 0.5f + point.normal.y * 0.6f);
        if (isStone)
            return LayerColors{Color{0.15f, 0.35f, 0.5f} * shine,
                               {0.10f * shine, 0.42f * shine, 0.62f * shine}};
        return LayerColors{std::fabs(point.position.y) < 3 ? GripColor(point)
                           : point.position.y > 23.4f      ? MetalColor(point, GOLD)
                                                           : WoodColor(point, WOOD * 0.9f, VEC_FRONT),
                           {0, 0, 0}};
    };
    return weapon;
}

Weapon MakeWand() {
    Weapon weapon = {.model = {}, .extentY = {-3, 15}};
    weapon.width = 3, weapon.cellSize = 0.16f, weapon.maxTriangles = 90, weapon.finish = FINISH_GLOWING;
    weapon.model.Add(SdfRoundCone(PointYz(-2.4f), PointYz(12), 0.5f, 0.26f));
    weapon.model.Add(SdfEllipsoid(PointYz(13), {0.65f, 1.5f, 0.65f}), 0.1f);
    weapon.model.Add(SdfTorus(PointYz(2.3f), VEC_FRONT, 0.55f, 0.25f), 0.1f);
    weapon.paint = [](const SurfacePoint & point) {
        if (point.position.y > 11.7f) return LayerColors{{0.5f, 0.25f, 0.1f}, {0.55f, 0.28f, 0.08f}};
        return LayerColors{point.position.y < 2      ? GripColor(point)
                           : point.position.y < 2.7f ? MetalColor(point, GOLD)
                                                     : WoodColor(point, DARK_HIDE * 1.6f, VEC_FRONT),
                           {0, 0, 0}};
    };
    return weapon;
}

Weapon MakeDagger() {
    Weapon weapon = {.model = {}, .extentY = {-3, 13}};
    weapon.width = 3, weapon.cellSize = 0.16f, weapon.maxTriangles = 100;
    // Loft sections: position, half width, depth to the front and to the back, offset to the front, exponent.
    weapon.model.Add(SdfLoft(PointYz(1.6f), PointYz(12), {0, 0, 1},
                             {{0, 0.2f, 0.85f, 0.7f, 0, 1.3f},
                              {6, 0.17f, 0.85f, 0.6f, 0.1f, 1.3f},
                              {10.2f, 0.04f, 0.06f, 0.06f, 0.4f, 1.3f}},
                             0.1f));
    weapon.model.Add(SdfBox(PointYz(1.6f), {0.38f, 0.3f, 1.5f}, 0.2f));
    weapon.model.Add(SdfRoundCone(PointYz(1.5f), PointYz(-2.2f), 0.42f, 0.45f));
    weapon.paint = [](const SurfacePoint & point) {
        return LayerColors{point.position.y > 2      ? BladeColor(point, STEEL * 1.1f)
                           : point.position.y > 1.2f ? MetalColor(point, GOLD)
                                                     : GripColor(point)};
    };
    weapon.trailY[0] = 2, weapon.trailY[1] = 12;
    return weapon;
}

Weapon MakeLeftDagger() {
    Weapon weapon = MakeDagger();
    weapon.attachKey = AV_ATTACH_HAND_LEFT;
    return weapon;
}

Weapon MakeScythe() {
    Weapon weapon = {.model = {}, .extentY = {-RESTING_HAND_HEIGHT, 30}};
    weapon.width = 22, weapon.cellSize = 0.36f, weapon.maxTriangles = 220;
    weapon.model.Add(SdfRoundCone(PointYz(SHAFT_FOOT), PointYz(28), 0.55f, 0.65f));
    for (u32 i = 0; i < 6; ++i) {
        const f32 segment = static_cast<f32>(i), fromFraction = segment / 6, toFraction = (segment + 1) / 6;
        weapon.model.Add(
            SdfIntersect(SdfRoundCone(PointYz(27.5f - 8 * fromFraction * fromFraction, 19 * fromFraction),
                                      PointYz(27.5f - 8 * toFraction * toFraction, 19 * toFraction),
                                      1.7f - 1.3f * fromFraction, 1.7f - 1.3f * toFraction),
                         SdfBox(PointYz(22, 10), {0.24f, 12, 14}, 0.1f)),
            0.05f);
    }
    weapon.paint = [](const SurfacePoint & point) {
        if (point.position.z > 0.95f) return LayerColors{BladeColor(point, STEEL)};
        return LayerColors{std::fabs(point.position.y) < 3 ? GripColor(point)
                                                           : WoodColor(point, WOOD * 0.85f, VEC_FRONT)};
    };
    weapon.trailY[0] = 18, weapon.trailY[1] = 29;
    return weapon;
}

Weapon MakeSpear() {
    Weapon weapon = {.model = {}, .extentY = {-RESTING_HAND_HEIGHT, 36}};
    weapon.width = 3, weapon.cellSize = 0.28f, weapon.maxTriangles = 150;
    weapon.model.Add(SdfRoundCone(PointYz(SHAFT_FOOT), PointYz(27), 0.5f, 0.52f));
    // Loft sections: position, half width, depth to the front and to the back, offset to the front, exponent.
    weapon.model.Add(SdfLoft(PointYz(26), PointYz(35), {0, 0, 1},
                             {{0, 0.5f, 0.6f, 0.6f, 0, 1.4f},
                              {2.2f, 0.36f, 1.5f, 1.5f, 0, 1.3f},
                              {8.8f, 0.05f, 0.06f, 0.06f, 0, 1.3f}},
                             0.1f));
    weapon.paint = [](const SurfacePoint & point) {
        const f32 tassel = SmoothBand(point.position.y, 24.2f, 26.2f);
        Color overlay = ClothColor(point, DYE);
        overlay.a = tassel;
        return LayerColors{point.position.y > 26.2f             ? BladeColor(point, STEEL * 1.1f)
                           : std::fabs(point.position.y) < 3.5f ? GripColor(point)
                                                                : WoodColor(point, WOOD, VEC_FRONT),
                           overlay};
    };
    weapon.trailY[0] = 24, weapon.trailY[1] = 34, weapon.finish = FINISH_DYED;
    return weapon;
}

Weapon MakeShield() {  // its face points along y
    Weapon weapon = {.model = {}, .extentY = {-2, 4}};
    weapon.width = 13, weapon.cellSize = 0.42f, weapon.maxTriangles = 190,
    weapon.attachKey = AV_ATTACH_SHIELD, weapon.finish = FINISH_DYED;
    const Sdf frontEllipsoid = SdfEllipsoid(PointYz(-11), {17, 13.6f, 17});
    weapon.model.Add(SdfIntersect(SdfShell(frontEllipsoid, 0.7f),
                                  SdfIntersect(SdfEllipsoid(PointYz(0, -1.5f), {9.6f, 30, 10.5f}),
                                               SdfPlane(PointYz(-1.5f), {0, -1, 0}))));
    weapon.model.Add(SdfEllipsoid(PointYz(2.6f, -1), {2.4f, 1.5f, 2.4f}), 0.2f);
    weapon.paint = [](const SurfacePoint & point) {
        const f32 x = std::fabs(point.position.x), z = point.position.z + 1.5f,
                  relativeRadius = std::hypot(x / 9.6f, z / 10.5f),
                  boss = SmoothStep(2.6f, 2.4f, std::hypot(x, point.position.z + 1));
        if (point.normal.y < 0) return LayerColors{WoodColor(point, WOOD, {0, 0, 1})};
        const f32 rim = SmoothStep(0.84f, 0.86f, relativeRadius),
                  cross =
                      std::max(SmoothStep(0.9f, 0.75f, x), SmoothStep(0.9f, 0.75f, std::fabs(z))) * (1 - rim);
        Color overlay = ClothColor(point, DYE);
        overlay.a = 1 - std::max({rim, boss, cross});
        return LayerColors{Mix(MetalColor(point, STEEL), MetalColor(point, GOLD), std::max(cross, boss)),
                           overlay};
    };
    return weapon;
}

Weapon MakeBundle() {  // reeds, tied twice, with some brown heads
    Weapon weapon = {.model = {}, .extentY = {-15, 23}};
    weapon.width = 6, weapon.cellSize = 0.4f, weapon.maxTriangles = 220;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    weapon.model.Add(SdfLoft(
        PointYz(-14), PointYz(16), {0, 0, 1},
        {{0, 3.4f, 3.4f, 3.4f}, {8, 2.3f, 2.3f, 2.3f}, {20, 2.3f, 2.3f, 2.3f}, {30, 3.6f, 3.6f, 3.6f}},
        0.1f));
    weapon.model.Displace([](const Coord3f & p) {
        return 0.3f * std::cos(7 * std::atan2(p.x, p.z)) * SmoothStep(1, 2.4f, std::hypot(p.x, p.z));
    });
    constexpr struct {
        f32 endY, x, z;
    } HEADS[] = {{22, 0, 0.6f}, {20, 1.9f, -1.8f}, {18.5f, 1.5f, 2.9f}, {19, 0, -3.4f}};
    for (const auto & [endY, x, z] : HEADS) {
        weapon.model.Add(
            SdfRoundCone(PointYz(12, 0.6f * z, 0.6f * x), PointYz(endY - 5, z, x), 0.45f, 0.45f));
        weapon.model.Add(
            SdfRoundCone(PointYz(endY - 4.5f, z, x), PointYz(endY, 1.1f * z, 1.1f * x), 0.85f, 0.8f));
    }
    weapon.paint = [](const SurfacePoint & point) {
        const f32 y = point.position.y, angle = std::atan2(point.position.x, point.position.z),
                  stalk = 0.75f + 0.25f * std::cos(21 * angle),
                  string = std::max(SmoothBand(y, -5.2f, -3.8f), SmoothBand(y, 3.8f, 5.2f));
        if (y > 16.3f) return LayerColors{WoodColor(point, {0.36f, 0.21f, 0.11f}, VEC_FRONT)};
        const Color reed =
            Mix(Color{0.66f, 0.60f, 0.30f}, Color{0.45f, 0.55f, 0.24f}, SmoothStep(-12, 14, y));
        return LayerColors{Mix(ClothColor(point, reed * stalk), LeatherColor(point, DARK_HIDE), string)};
    };
    return weapon;
}

Weapon MakeTambourine() {  // held at its rim
    Weapon weapon = {.model = {}, .extentY = {-6, 6}};
    weapon.width = 11, weapon.cellSize = 0.24f, weapon.maxTriangles = 170,
    weapon.attachKey = AV_ATTACH_HAND_LEFT;
    const Coord3f centre = PointYz(0, 5);
    weapon.model.Add(SdfIntersect(SdfShell(SdfInfiniteCylinder(centre, VEC_RIGHT, 5), 0.35f),
                                  SdfBox(centre, {1.1f, 6, 6}, 0.2f)));
    weapon.model.Add(
        SdfIntersect(SdfInfiniteCylinder(centre, VEC_RIGHT, 5), SdfBox(centre, {0.22f, 6, 6}, 0.1f)), 0.1f);
    for (u32 i = 0; i < 5; ++i) {  // jingles, none at the hand
        const f32 angle = 3.1416f + (static_cast<f32>(i) + 1) * 1.0472f;
        weapon.model.Add(SdfEllipsoid(centre + PointYz(5.1f * std::sin(angle), 5.1f * std::cos(angle)),
                                      {0.5f, 0.95f, 0.95f}));
    }
    weapon.paint = [](const SurfacePoint & point) {
        const f32 distance = std::hypot(point.position.y, point.position.z - 5);
        if (distance < 4.55f)
            return LayerColors{Mix(LINEN, DYE * 0.9f, SmoothBand(distance, 2.6f, 3.4f)) *
                               (0.75f + 0.25f * point.ambientOcclusion)};
        return LayerColors{distance > 5.4f ? MetalColor(point, GOLD) : WoodColor(point, WOOD, VEC_FRONT)};
    };
    return weapon;
}

Weapon MakeFan() {  // half open
    Weapon weapon = {.model = {}, .extentY = {-2, 12}};
    weapon.width = 10, weapon.cellSize = 0.2f, weapon.maxTriangles = 130, weapon.finish = FINISH_DYED;
    weapon.model.Add(SdfIntersect(SdfIntersect(SdfInfiniteCylinder(PointYz(-1), VEC_RIGHT, 11.5f),
                                               SdfBox(PointYz(6), {0.28f, 8, 10}, 0.1f)),
                                  SdfIntersect(SdfPlane(PointYz(-1.6f), Normalize({0, -0.75f, 0.66f})),
                                               SdfPlane(PointYz(-1.6f), Normalize({0, -0.75f, -0.66f})))));
    weapon.paint = [](const SurfacePoint & point) {
        const f32 distance = std::hypot(point.position.y + 1, point.position.z),
                  foldPosition = std::atan2(point.position.z, point.position.y + 1) * 9,
                  fold = std::fabs(foldPosition - std::round(foldPosition)) * 2;
        Color overlay = ClothColor(point, DYE) * (0.65f + 0.45f * fold);
        overlay.a = distance > 4.5f ? 1 - SmoothBand(distance, 10, 10.6f) : 0;
        return LayerColors{distance > 4.5f ? MetalColor(point, GOLD)
                                           : WoodColor(point, WOOD * (0.5f + 0.7f * fold), VEC_FRONT),
                           overlay};
    };
    return weapon;
}

constexpr u32 TAMBOURINE = 60, FAN = 61, LEFT_DAGGER = 62;  // above the values of item types
constexpr struct {
    u32 itemType;
    Weapon (*make)();
} WEAPONS[] = {{2, MakeAxe},     {5, MakeBow},
               {6, MakeBundle},  {15, MakeHammer},
               {22, MakeWand},   {24, MakeShield},
               {26, MakeStaff},  {27, MakeSword},
               {32, MakeDagger}, {35, MakeScythe},
               {36, MakeSpear},  {TAMBOURINE, MakeTambourine},
               {FAN, MakeFan},   {LEFT_DAGGER, MakeLeftDagger}};

// Objects that the views attach by their own ids: weapons carried or put away, and props of dancers.
constexpr struct {
    u32 fileId;
    u32 itemType;
} HELD[] = {{153621, 2},          {153624, 5},   {153627, 15},         {153630, 22},
            {153633, 26},         {153636, 27},  {164529, 32},         {265607, 35},
            {265608, 36},         {369360, 36},  {369359, 27},         {369356, 24},
            {14392, 22},          {158394, 32},  {175885, 24},         {230701, 32},
            {144776, TAMBOURINE}, {144779, FAN}, {144780, TAMBOURINE}, {144781, TAMBOURINE},
            {144782, FAN},        {175337, FAN}, {175338, TAMBOURINE}, {175343, FAN},
            {275021, TAMBOURINE}, {275022, FAN}, {272495, TAMBOURINE}, {272500, FAN}};

Mesh MakeWeaponMesh(const Weapon & weapon) {
    const MeshBounds box = {{-1, weapon.extentY[0] - 1, -weapon.width - 1},
                            {weapon.attachKey == AV_ATTACH_SHIELD ? 11
                             : weapon.cellSize > 0.26f            ? 6.0f
                                                                  : 3.0f,
                             weapon.extentY[1] + 1, weapon.width + 1}};
    TriangleMesh surface = TriangleMeshMake(weapon.model, box, weapon.cellSize, {MESH_MIRROR_PLANE});
    TriangleMeshSimplify(&surface, weapon.maxTriangles, [](const Coord3f &) { return 1.0f; });
    MeshParams params = {};
    params.model = &weapon.model, params.width = 128, params.height = 128, params.painter = weapon.paint,
    params.normalStep = 0.12f, params.occlusionRange = 1;
    return MeshMake(surface, params);
}

// Rotates the weapon into the hand, its edge along the arm.
Rotation GetHandRotation(u32 attachKey) {
    const Coord3f * joints = RIGS[MALE].joints;
    Coord3f armDirection = joints[BONE_HAND_R] - joints[BONE_FOREARM_R];
    if (attachKey == AV_ATTACH_SHIELD) return {};
    if (attachKey == AV_ATTACH_HAND_LEFT) armDirection.x = -armDirection.x;
    return RotationBetween(VEC_FRONT, {0, 0, 1}, VEC_FRONT, {armDirection.x, 0, armDirection.z});
}

// A long shaft would be a thin line in the icon, so it is shortened.
void ShortenShaft(Mesh * mesh) {
    constexpr f32 END_Y = 16, LENGTH_FRACTION = 0.2f;
    for (MeshVertex & vertex : mesh->vertices)
        if (vertex.position.y < END_Y)
            vertex.position.y = END_Y + (vertex.position.y - END_Y) * LENGTH_FRACTION;
}

// Adds the second dagger of a pair, along the icon's other diagonal.
void AddCrossedDagger(Mesh * mesh) {
    constexpr Coord3f CENTRE = PointYz(4), OFFSET = PointYz(0, 0, 1);
    const Rotation rotation = RotationAbout(VEC_RIGHT, -77);
    Mesh other = *mesh;
    for (MeshVertex & vertex : other.vertices)
        vertex.position = CENTRE + OFFSET + rotation * (vertex.position - CENTRE),
        vertex.normal = rotation * vertex.normal;
    MeshAppend(mesh, other);
}

}  // namespace

void WriteWeaponModels() {
    constexpr u32 COUNT = std::size(WEAPONS);
    Mesh meshes[COUNT];
    std::vector<std::function<void()>> jobs;
    for (u32 i = 0; i < COUNT; ++i)
        jobs.push_back([&meshes, i] { meshes[i] = MakeWeaponMesh(WEAPONS[i].make()); });
    RunInParallel(jobs);
    for (u32 i = 0; i < COUNT; ++i) {
        const Weapon weapon = WEAPONS[i].make();
        const Rotation handRotation = GetHandRotation(weapon.attachKey);
        const bool isBow = WEAPONS[i].make == MakeBow;
        Mesh string = isBow ? MakeBowString(meshes[i]) : Mesh{}, iconMesh = meshes[i];
        MeshAppend(&iconMesh, string);
        if (weapon.extentY[0] == -RESTING_HAND_HEIGHT) ShortenShaft(&iconMesh);
        if (WEAPONS[i].make == MakeDagger) AddCrossedDagger(&iconMesh);
        IconWrite(WeaponFileId(WEAPONS[i].itemType), iconMesh, weapon.finish,
                  weapon.attachKey == AV_ATTACH_SHIELD || WEAPONS[i].itemType == 6 ? Rotation{}
                                                                                   : IconDiagonalRotation());
        for (Mesh * mesh : {&meshes[i], &string})
            for (MeshVertex & vertex : mesh->vertices)
                vertex.position = handRotation * vertex.position,
                vertex.normal = handRotation * vertex.normal;
        std::vector<MdlBone> bones = {{MDL_NONE, {}}};
        const Coord3f stringCentre = handRotation * STRING_CENTRE;
        if (isBow) bones.push_back({0, stringCentre});
        ModelFile model(WeaponFileId(WEAPONS[i].itemType), bones);
        model.file.header.attachKey = weapon.attachKey;
        model.AddTexturedMesh(meshes[i], weapon.finish);
        if (isBow) model.AddMesh(string, 0);
        model.AddAttachPoint(AV_ATTACH_CHEST, 0, {});
        if (weapon.trailY[1] > 0)
            for (const f32 y : weapon.trailY) model.AddAttachPoint(AV_ATTACH_STREAK, 0, PointYz(y));
        // On the ground it lies on its side.
        const bool isShield = weapon.attachKey == AV_ATTACH_SHIELD;
        const Rotation groundRotation =
            isShield ? RotationAbout(VEC_RIGHT, -90) : RotationAbout(VEC_FRONT, 90) * Inverse(handRotation);
        std::vector<Sequence> sequences = {
            {.id = AV_SEQ_FIRST, .seconds = 1, .keys = {{{Rotation{}}}}},
            {.id = AV_SEQ_ITEM, .seconds = 1, .keys = {{{groundRotation, ZUp(0, 0, isShield ? 2 : 1)}}}}};
        if (isBow) sequences.push_back(MakeBowSequence(stringCentre));
        SequencesWrite(sequences, &model.file);
        model.Write();
    }
    for (const auto & [fileId, itemType] : HELD) ContentLink(fileId, WeaponFileId(itemType));
}
