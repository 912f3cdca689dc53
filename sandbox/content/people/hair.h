// hair.h - what grows on heads. It is painted grey: who wears it gives the colour.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

Mesh HairMake(Sex sex, u32 style);

Color HairPaint(f32 light);  // warmer where it is dark
// Alpha where there is no hair. With 0 a texel would lose its colour, and white hair would get a black edge.
constexpr f32 HAIR_CLEAR = 0.25f;
