// grtexddi.h - access of device back ends to textures: these functions are callbacks in DdiCallbackTable.
//
// The back end creates its copy from the description, in the first candidate format that it supports. Then it has
// each level written to its locked surface. Textures without pixels have a placeholder of 4 x 4 pixels instead.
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
void DdiTextureNoteVisible(u32 texture, bool isVisible);

// Substitute number `candidate` (from 1) for a format. GR_FORMATS: no more substitutes.
GrFormat GrTextureCandidateFormat(GrFormat format, u32 candidate);
