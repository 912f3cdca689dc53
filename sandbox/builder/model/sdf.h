// sdf.h - models bodies, clothes and stones by signed distance functions (SDF): the distance from a point to the
// surface, negative inside.
//
// An SdfModel combines shapes in the order in which they are added. `blend` is the width of the rounded seam between
// them, in units. Each shape can belong to a bone, so that the mesh gets its bone weights from the nearest shapes.
#pragma once
#include "sandbox/builder/model/vec.h"
#include <functional>
#include <vector>

struct Sdf {
    std::function<f32(const Coord3f &)> distance;
    Coord3f center;  // of a bounding sphere
    f32 radius;
};

Sdf SdfSphere(const Coord3f & center, f32 radius);
Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii);  // radii along the model's axes
// rotation: radians about x, y, z
Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii, const Coord3f & rotation);
Sdf SdfRoundCone(const Coord3f & a, const Coord3f & b, f32 radiusA, f32 radiusB);  // with spherical ends
Sdf SdfBox(const Coord3f & center, const Coord3f & halfSides, f32 edgeRadius, const Coord3f & rotation = {});
Sdf SdfTorus(const Coord3f & center, const Coord3f & axis, f32 radius, f32 thickness);
Sdf SdfPlane(const Coord3f & point, const Coord3f & outwards);  // solid on the side opposite to `outwards`

Sdf SdfSlab(f32 low, f32 high);  // between two heights
Sdf SdfInfiniteCylinder(const Coord3f & point, const Coord3f & unitAxis, f32 radius);

// A tube with a cross-section that changes along its axis, such as limbs and trunks. Values between the sections are
// interpolated smoothly. `ends`: height of the rounded ends, relative to the half width.
struct LoftSection {
    f32 position;  // units along the axis
    f32 halfWidth;
    f32 frontDepth;
    f32 backDepth;
    f32 frontOffset = 0;  // shifts the centre to the front
    f32 exponent = 2;     // of the superellipse: 2 is round, higher values are squarer
    f32 sideOffset = 0;
};
Sdf SdfLoft(const Coord3f & from, const Coord3f & to, const Coord3f & front,
            const std::vector<LoftSection> & sections, f32 ends = 1);
Sdf SdfCone(const Coord3f & from, const Coord3f & to, f32 fromRadius, f32 toRadius);  // with flat ends

Sdf SdfShell(const Sdf & shape, f32 thickness);
Sdf SdfIntersect(const Sdf & a, const Sdf & b);

constexpr u8 BONE_NONE = 0xFF;

class SdfModel {
public:
    void Add(const Sdf & shape, f32 blend = 0, u8 bone = BONE_NONE);
    void AddBoneInfluence(const Sdf & shape, u8 bone);  // invisible; the surface near it follows the bone
    void Subtract(const Sdf & shape, f32 blend = 0);
    void Intersect(const Sdf & shape, f32 blend = 0);  // keeps only the part inside the shape
    // Moves the surface of all shapes added so far outwards by a function of the position: folds, scales, strands.
    // Shapes subtracted later cut it with a clean edge.
    void Displace(std::function<f32(const Coord3f &)> offset) {
        m_operations.push_back({{std::move(offset), {}, 0}, 0, DISPLACE, BONE_NONE});
    }

    bool IsEmpty() const { return m_operations.empty(); }
    f32 Distance(const Coord3f & p) const;
    Coord3f Normal(const Coord3f & p, f32 step = 0.05f) const;
    Coord3f SnapToSurface(Coord3f p) const;
    // 0 to 1 (unoccluded). range: distance in which surfaces cast shadows, in units
    f32 AmbientOcclusion(const Coord3f & p, const Coord3f & normal, f32 range) const;

    // Computes the weights of all bones at a point, with a sum of 1. softness: units over which a joint bends
    void ComputeBoneWeights(const Coord3f & p, f32 softness, f32 (&weights)[32]) const;

private:
    enum Kind : u8 {
        ADD,
        SUBTRACT,
        INTERSECT,
        BONE_INFLUENCE,
        DISPLACE
    };
    struct Operation {
        Sdf shape;
        f32 blend;
        Kind kind;
        u8 bone;
    };
    std::vector<Operation> m_operations;
};
