// body.h - bodies without clothes: their shape, and the skin of single regions.
#pragma once
#include "sandbox/builder/model/mesh.h"
#include "sandbox/content/people/rig.h"

SdfModel BodyModel(Sex sex);  // from the neck to the ankles
void BodyAddHand(SdfModel * model, Sex sex);
void BodyAddFoot(SdfModel * model, Sex sex);

constexpr Color BodySkinColor(f32 light) {
    return {light * 0.92f, light * 0.85f, light * 0.76f};
}  // multiplied by the skin colour

// on both sides, each with its own bone
void AddMirroredPair(SdfModel * model, const Sdf & shape, f32 blend, u8 bone);
