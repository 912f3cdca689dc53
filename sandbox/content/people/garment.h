// garment.h - the parameters of a garment: its wearer, its shape, its material and its openings.
//
// Dyeable parts are painted in the second layer, in red: rotating their hue by an angle gives the colour at
// that angle of the colour wheel.
#pragma once
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/head.h"

constexpr Color NIGHT = {0.17f, 0.15f, 0.20f};
constexpr Color ASH = {0.30f, 0.29f, 0.29f}, BONE = {0.72f, 0.67f, 0.56f}, STRAW = {0.68f, 0.54f, 0.28f};
constexpr Color SILVER = {0.74f, 0.77f, 0.82f}, SKY = {0.62f, 0.72f, 0.80f};

struct Wearer {
    Sex sex;
    const Coord3f * joints;
    SdfModel body;
    Head head;

    explicit Wearer(Sex sex) : sex(sex), joints(RIGS[sex].joints), body(BodyModel(sex)), head(sex) {}

    static f32 Height(const Coord3f & p) { return -p.z; }
    // Returns the position along the arm: 0 at the shoulder, 1 at the elbow, 2 at the wrist; below -1 on the
    // trunk.
    f32 PositionOnArm(Coord3f p) const {
        p.x = std::fabs(p.x);
        const Coord3f upper = joints[BONE_FOREARM_R] - joints[BONE_ARM_R],
                      lower = joints[BONE_HAND_R] - joints[BONE_FOREARM_R];
        const f32 forearmPosition = MathDot3(p - joints[BONE_FOREARM_R], lower) / MathDot3(lower, lower);
        const f32 upperArmPosition = MathDot3(p - joints[BONE_ARM_R], upper) / MathDot3(upper, upper);
        const Coord3f axis = forearmPosition > 0 ? joints[BONE_FOREARM_R] + lower * forearmPosition
                                                 : joints[BONE_ARM_R] + upper * upperArmPosition;
        if (Length(p - axis) > 4.2f + 1.4f * SmoothStep(0.5f, 0.2f, upperArmPosition) *
                                          (p.x > joints[BONE_ARM_R].x ? 1 : 0) ||
            upperArmPosition < -0.5f)
            return -9;
        return forearmPosition > 0 ? 1 + forearmPosition : std::min(upperArmPosition, 1.0f);
    }
    f32 HipHeight() const { return -joints[BONE_THIGH_R].z; }
    f32 WaistHeight() const { return -joints[BONE_SPINE].z + 1.2f; }
    f32 KneeHeight() const { return -joints[BONE_SHIN_R].z; }
    f32 AnkleHeight() const { return -joints[BONE_FOOT_R].z; }
    f32 NeckHeight() const { return -joints[BONE_NECK].z; }
    bool IsWoman() const { return sex == FEMALE; }
    Sdf Neckline() const {  // of women's coats and gowns
        return SdfEllipsoid(ZUp(0, 3.3f, NeckHeight() - 1.1f), {3.0f, 3.6f, 3.3f});
    }
};

struct Garment {
    Color lining = NIGHT;  // the second colour of a robe
    SdfModel model;
    SdfModel boneModel;  // overrides bone influences of the body
    std::vector<std::pair<Sdf, u8>> attached;
    MeshBounds bounds;
    std::vector<MeshClipPlane> openings = {MESH_MIRROR_PLANE};
    bool isClosed = false;  // up to the throat, also for women
    f32 cellSize = 0.5f;
    u32 maxTriangles = 400;  // of the right half
    u32 textureWidth = 256;
    u32 textureHeight = 256;
    f32 jointSoftness = 0.8f;
    f32 normalStep = 0.4f;
    Painter paint;

    void AddOpening(const Coord3f & point, const Coord3f & outward, f32 reach = 1e6f) {  // the mesh ends here
        openings.push_back({point, Normalize(outward), reach});
    }
    // Adds a part that follows a single bone and has its own painter, on both sides.
    void Attach(const Sdf & shape, f32 blend, u8 bone, const Painter & painter);
};

// Vertical folds of hanging cloth, and wrinkles across sleeves and legs at the joints
f32 FoldDisplacement(const Coord3f & p, f32 foldCount, f32 depth);
f32 WrinkleDisplacement(const Coord3f & p, f32 depth);

// Polished plates, which reflect the sky above a dark horizon, and a bright streak along their curve
Color ForgedMetalColor(const SurfacePoint & point, const Color & color);
// A plate's worn, bright edge above its shadow. distance: from the edge, positive on the plate
Color PlateEdgeColor(const Color & base, f32 distance);
// A golden line between two dark ones, engraved or sewn on
Color GoldTrimmedColor(const SurfacePoint & point, const Color & base, f32 position, f32 trimCentre,
                       f32 halfWidth);
f32 HemPattern(f32 along, f32 height);  // 1 on a row of diamonds along a hem; `height` is 0 in their middle

Mesh GarmentMakeMesh(Sex sex, const std::function<void(const Wearer & wearer, Garment * garment)> & design);
