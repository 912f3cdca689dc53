// trnheight.h - how the heights of the ground are stored: in blocks of 4 x 4, as a mean and what differs from it.
//
// Whole units, and not every block can be met exactly: a height comes back up to 4 units off. What came back once comes
// back the same from then on. Who makes a map puts things on the ground that comes back.
#pragma once
#include "engine/map/map.h"
#include "engine/map/terrain/data/trnbits.h"

// As stored: the last ones belong to the next chunk.
constexpr u32 TRN_CHUNK_VERTICES = MAP_CHUNK_TILES * MAP_CHUNK_TILES;

constexpr f32 TRN_MAX_CODED_HEIGHT = 16000;  // beyond it, either way, heights end there

// One chunk, row by row. False: the bits ran out, or are no heights.
bool TrnHeightDecodeChunk(TrnBitReader * reader, f32 (&heights)[TRN_CHUNK_VERTICES]);
void TrnHeightEncodeChunk(const f32 (&heights)[TRN_CHUNK_VERTICES], TArray<u8> * output);
