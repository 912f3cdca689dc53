// hair.h - what grows on heads. It is painted grey: who wears it gives the colour.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

Skin HairMake(Sex sex, u32 style);
