// icon.h - pictures of things as an inventory shows them, taken of the things' own surfaces.
//
// A side stream of the model's file keeps the picture (qv/composite/cps.h), with what can be dyed beside the rest.
#pragma once
#include "sandbox/builder/model/modelfile.h"

// It is seen from the front, as people are; `turn` brings it there. It fills the picture, whatever its size.
void IconWrite(u32 fileId, const Mesh & skin, Finish finish, const Rotation & turn = {},
               const SourceLocation & place = SourceLocation::current());

// For what was made along y and lies flat in z, as weapons are: its point to the upper right.
Rotation IconDiagonalRotation();
