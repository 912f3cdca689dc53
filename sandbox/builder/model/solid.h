// solid.h - forms that melt into each other: what bodies, clothes and stones are modelled from.
//
// A form is a distance: below 0 inside, 0 on its skin, above 0 outside, about as many units as it is far. A
// solid is a list of forms, each added to those before it or cut out of them; `blend` says how wide the seam
// is rounded. Each form follows a bone, so that whatever lies near the solid's skin knows how to bend.
#pragma once
#include "sandbox/builder/model/vec.h"
#include <functional>
#include <vector>

struct Sdf {
    std::function<f32(const Coord3f &)> distance;
    Coord3f center;  // of a ball that holds the form
    f32 radius;
};

Sdf SdfSphere(const Coord3f & center, f32 radius);
Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii);  // along the axes of the model
Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii,
                  const Coord3f & turn);                                            // radians about x, y, z
Sdf SdfRoundCone(const Coord3f & a, const Coord3f & b, f32 radiusA, f32 radiusB);  // round at both ends
Sdf SdfBox(const Coord3f & center, const Coord3f & halfSides, f32 edge, const Coord3f & turn = {});
Sdf SdfTorus(const Coord3f & center, const Coord3f & axis, f32 radius, f32 thickness);
Sdf SdfPlane(const Coord3f & point, const Coord3f & out);  // everything behind the plane

Sdf SdfSlab(f32 low, f32 high);                                                        // between two heights
Sdf SdfInfiniteCylinder(const Coord3f & point, const Coord3f & unitAxis, f32 radius);  // without ends

// A tube along a line whose cross-section changes: what limbs and trunks are made of. Between the sections all
// values run smoothly. Its ends are domes; `ends` is their height, in half widths.
struct LoftSection {
    f32 position;    // units from `from`
    f32 halfWidth;  // half the width
    f32 frontDepth;
    f32 backDepth;
    f32 frontOffset = 0;   // of the middle, to the front
    f32 exponent = 2;  // 2 round, more is squarer
    f32 sideOffset = 0;
};
Sdf SdfLoft(const Coord3f & from, const Coord3f & to, const Coord3f & front,
             const std::vector<LoftSection> & sections, f32 ends = 1);

Sdf SdfShell(const Sdf & form, f32 thickness);
Sdf SdfIntersect(const Sdf & a, const Sdf & b);  // where both are

constexpr u8 BONE_NONE = 0xFF;

class SdfModel {
public:
    void Add(const Sdf & form, f32 blend = 0, u8 bone = BONE_NONE);
    void AddBoneInfluence(const Sdf & form, u8 bone);  // shows nothing; what is near it follows the bone
    void Subtract(const Sdf & form, f32 blend = 0);
    void Intersect(const Sdf & form, f32 blend = 0);  // only what lies inside the form
    // Moves the skin of all that is there so far outwards, by what the function gives at a point near it: folds,
    // scales, strands. What is cut off afterwards has a straight edge.
    void Displace(std::function<f32(const Coord3f &)> by) {
        m_parts.push_back({{std::move(by), {}, 0}, 0, SWELL, BONE_NONE});
    }

    bool IsEmpty() const { return m_parts.empty(); }
    f32 Distance(const Coord3f & p) const;
    Coord3f Normal(const Coord3f & p, f32 step = 0.05f) const;
    Coord3f SnapToSurface(Coord3f p) const;  // to the skin nearby
    // How much light reaches a place of the skin, 0 to 1; `reach` is the size of what throws shadow.
    f32 AmbientOcclusion(const Coord3f & p, const Coord3f & normal, f32 reach) const;

    // Weights of the bones at a place, summing to 1. softness: units over which a joint bends.
    void ComputeBoneWeights(const Coord3f & p, f32 softness, f32 (&weights)[32]) const;

private:
    enum Kind : u8 {
        ADD,
        CUT,
        KEEP,
        GUIDE,
        SWELL
    };
    struct Part {
        Sdf form;
        f32 blend;
        Kind kind;
        u8 bone;
    };
    std::vector<Part> m_parts;
};
