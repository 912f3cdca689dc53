// monsters.h - creatures with the bones of people. Their models are complete and take no clothes.
#pragma once
#include "sandbox/builder/model/mesh.h"

void WriteMonsterModels();
void WriteBruteModel();  // brute.cpp

struct MonsterShape {                                     // optional
    std::function<Mesh(const Mesh & surface)> makeTufts;  // creates fur that stands out
    // Moves a position on a man's body for another build, also joints. bone: which it follows
    std::function<Coord3f(u8 bone, const Coord3f & position)> reshape;
};
// maxTriangles: of the right half
void MonsterWrite(u32 fileId, const SdfModel & body, const SdfModel & boneModel, u32 maxTriangles,
                  f32 cellSize, u32 voiceIndex, const Painter & painter, const MonsterShape & shape = {});
