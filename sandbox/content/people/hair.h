// hair.h - what grows on heads. It is painted grey: who wears it gives the colour.
#pragma once
#include "sandbox/content/people/body.h"

constexpr u32 HAIR_STYLES = 5;  // of each sex

Skin HairMake(Sex sex, u32 style);
