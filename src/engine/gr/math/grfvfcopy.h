// grfvfcopy.h - converts vertices between formats if no value changes (used by grfvf.h).
//
// Common format pairs are copied with AVX2: each vector of the destination is assembled from as few loads as
// possible. All others are copied attribute by attribute.
#pragma once
#include "engine/gr/grtypes.h"

// Attributes that the source lacks become zero. Never accesses memory outside of the `count` vertices.
void GrFvfCopy(u8 * dest, GrFvf destFvf, const u8 * source, GrFvf sourceFvf, u32 count);
