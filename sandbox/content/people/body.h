// body.h - bare people: their solid, and the skin of its regions.
#pragma once
#include "sandbox/builder/model/mesh.h"
#include "sandbox/content/people/rig.h"

SdfModel BodySolid(Sex sex);  // from the neck to the ankles
void BodyAddHand(SdfModel * model, Sex sex);
void BodyAddFoot(SdfModel * model, Sex sex);

constexpr Color BodySkin(f32 light) {
    return {light, light * 0.93f, light * 0.86f};
}  // before its own colour

void AddBoth(SdfModel * model, const Sdf & shape, f32 blend, u8 bone);  // both sides, each on its own bone
