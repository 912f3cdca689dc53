// wolf.h - the build of a wolf, for the wolf itself and for hounds: bones, movements, and the parts that they share.
#pragma once
#include "sandbox/builder/model/skin.h"

enum WolfBone : u8 {
    ROOT,
    PELVIS,
    SPINE,
    CHEST,
    NECK,
    HEAD,
    JAW,
    TAIL,
    TIP,
    FORE_R,
    FORE_L = FORE_R + 3,
    HIND_R = FORE_L + 3,
    HIND_L = HIND_R + 3,
    WOLF_BONES = HIND_L + 3
};

SdfModel WolfTrunk();  // with neck and skull
void WolfAddLegs(SdfModel * wolf);
void WolfAddPair(SdfModel * solid, const Sdf & form, f32 blend, u8 bone);  // the form, and its mirror image

void WolfPaintFace(const Coord3f & p, const Color & iris, Color * color);  // nose, mouth and eyes
bool WolfIsIris(const Coord3f & p);

// makeTufts: fur that stands out; may be empty.
void WolfModelWrite(u32 fileId, const SdfModel & body, const Painter & paint,
                    const std::function<Mesh(const Mesh & coat)> & makeTufts = {});
