// hair.h - hair. It is painted grey and gets its colour from the wearer.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

// looseStrands: locks over the forehead and at the neck; empty if the hair has none
Mesh HairMake(Sex sex, u32 style, Mesh * looseStrands);

Color HairColor(f32 light);  // warmer in dark places
// Alpha of texels without hair. With 0 a texel would lose its colour, and white hair would get a black
// outline.
constexpr f32 HAIR_MIN_ALPHA = 0.25f;
