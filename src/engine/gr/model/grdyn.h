// grdyn.h - geometry that changes with every frame: pieces of the interface, effects, cloth.
//
// Whoever draws locks the arrays, writes, unlocks and gives the box around the vertices. The device reads
// what the arrays hold when the frame is sent: a set that is drawn twice in a sub-frame shows its last
// state twice. A dynamic set stands wherever a geometry set does. One thread, the one that draws.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

HGrDynaset GrDynasetCreate(GrFvf fvf, u32 transform);  // transform: of the model, which places the set

void * GrDynasetLockVertices(HGrDynaset set, u32 vertexCount);  // keeps what the array held
void GrDynasetUnlockVertices(HGrDynaset set, const Coord3f & min, const Coord3f & max);
u16 * GrDynasetLockIndices(HGrDynaset set, u32 indexCount);
void GrDynasetUnlockIndices(HGrDynaset set);
void GrDynasetSetIndices(HGrDynaset set, u32 indexCount, const u16 * indices);
