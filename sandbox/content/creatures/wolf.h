// wolf.h - bones, animations and body parts shared by wolves, hounds and boars.
#pragma once
#include "sandbox/builder/model/mesh.h"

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

SdfModel WolfMakeTrunk();  // includes neck and skull
void WolfAddLegs(SdfModel * wolf);
// adds a shape and its mirror image
void WolfAddMirroredPair(SdfModel * model, const Sdf & shape, f32 blend, u8 bone);

void WolfPaintFace(const Coord3f & p, const Color & iris, Color * color);  // nose, mouth and eyes
bool WolfIsIris(const Coord3f & p);

// makeTufts: creates fur that stands out; optional
void WriteWolfBody(u32 fileId, const SdfModel & body, const Painter & paint,
                   const std::function<Mesh(const Mesh & bodyMesh)> & makeTufts = {}, u32 voiceIndex = 0);
