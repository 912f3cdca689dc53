// icon.h - renders inventory icons of items from their meshes.
//
// The icon is a side stream of the model file (qv/composite/cps.h), with the dyeable parts next to the others.
#pragma once
#include "sandbox/builder/model/modelfile.h"

// The item is seen from the front, after `rotation`, and scaled to fill the icon.
void IconWrite(u32 fileId, const Mesh & mesh, Finish finish, const Rotation & rotation = {},
               const SourceLocation & location = SourceLocation::current());

// For items that extend along y and are flat in z, such as weapons: the tip points to the upper right.
Rotation IconDiagonalRotation();
