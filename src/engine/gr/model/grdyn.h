// grdyn.h - dynamic geometry: interface elements, effects, cloth.
//
// Lock the arrays, write them, then unlock them with the bounding box of the vertices. The device reads the arrays at
// the end of the sub-frame: a set that is drawn twice shows its last state twice. Dynamic sets can be used wherever
// geometry sets can. Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// transform: index of the model's transform for the set.
HGrDynaset GrDynasetCreate(GrFvf fvf, u32 transform = 0);

void * GrDynasetLockVertices(HGrDynaset set, u32 vertexCount);  // the previous vertices are kept
void GrDynasetUnlockVertices(HGrDynaset set, const Coord3f & min, const Coord3f & max);
u16 * GrDynasetLockIndices(HGrDynaset set, u32 indexCount);
void GrDynasetUnlockIndices(HGrDynaset set);
void GrDynasetSetIndices(HGrDynaset set, u32 indexCount, const u16 * indices);
