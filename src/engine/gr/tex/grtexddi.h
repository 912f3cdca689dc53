// grtexddi.h - how a device back end reads textures: the texture slots of the callback table.
//
// The back end builds its copy from the description and the first candidate format that it can use, then
// has each level written into its locked surface. A texture without pixels answers as a transparent one
// of 4 x 4, so there is always something to draw.
#pragma once
#include "engine/gr/ddi.h"

void DdiTextureDiscardBits(u32 texture);
void DdiTextureBlt(u32 texture, void * dest, GrFormat format, u32 pitch, u32 level);
void DdiTextureBltRect(u32 texture, void * const * destLevels, GrFormat format, const Coord2u & destPos,
                       const Coord2u & destDims, const u32 * destPitches, const GrRectu & sourceRect,
                       u32 levels);
void DdiTextureCubeBlt(u32 texture, u32 face, void * dest, GrFormat format, u32 pitch, u32 level);
void DdiTextureGetDescription(u32 texture, Coord2u * dims, u32 * levels, u32 * flags);
bool DdiTextureGetFormat(u32 texture, u32 candidate, GrFormat * format, u32 * bitsPerPixel);
DdiTextureType DdiTextureGetType(u32 texture);
bool DdiTextureIsValid(u32 texture);
void DdiTextureNoteVisible(u32 texture, bool isSeen);

// Candidate n > 0 for a format, GR_FORMATS past the end.
GrFormat GrTextureCandidateFormat(GrFormat format, u32 candidate);
