// head.h - positions on a head, for its own model, hair and headgear.
//
// Coordinates are {sideward, forward, up} from the chin, scaled so that a head is 9.6 units high.
#pragma once
#include "sandbox/builder/model/sdf.h"
#include "sandbox/content/people/rig.h"

struct Head {
    Coord3f chin;
    f32 scale;

    explicit Head(Sex sex)
        : chin(ZUp(0, 0, sex == MALE ? 62.4f : 60.1f)), scale(sex == MALE ? 1.07f : 1.02f) {}

    Coord3f At(f32 x, f32 y, f32 height) const { return chin + ZUp(x, y, height) * scale; }
    Coord3f ToHeadSpace(const Coord3f & p) const {  // converts a model position to {x, y, h}
        const Coord3f local = (p - chin) * (1 / scale);
        return {local.x, local.y, -local.z};
    }
    f32 Height(const Coord3f & p) const { return (chin.z - p.z) / scale; }

    Sdf Ellipsoid(f32 x, f32 y, f32 height, f32 rx, f32 ry, f32 rz, const Coord3f & turn = {}) const {
        return SdfEllipsoid(At(x, y, height), Coord3f{rx, ry, rz} * scale, turn);
    }
    Sdf Cone(const Coord3f & a, const Coord3f & b, f32 ra, f32 rb) const {  // a, b: results of At
        return SdfRoundCone(a, b, ra * scale, rb * scale);
    }
    Sdf Loft(const Coord3f & from, const Coord3f & to, std::vector<LoftSection> sections,
             f32 ends = 0.4f) const {
        for (LoftSection & s : sections)
            for (f32 LoftSection::* field :
                 {&LoftSection::position, &LoftSection::halfWidth, &LoftSection::frontDepth,
                  &LoftSection::backDepth, &LoftSection::frontOffset})
                s.*field *= scale;
        return SdfLoft(from, to, VEC_FRONT, sections, ends);
    }
    Sdf Skull(f32 outset = 0) const {
        return Ellipsoid(0, -0.55f, 5.6f, 3.1f + outset, 4.1f + outset, 4.0f + outset);
    }
    // Binds nearby geometry to the head's bone.
    void AddBoneInfluence(SdfModel * model) const {
        model->AddBoneInfluence(Ellipsoid(0, 0, 5, 3.8f, 3.8f, 3.8f), BONE_HEAD);
    }
};
