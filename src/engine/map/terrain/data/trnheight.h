// trnheight.h - compresses the heights of a chunk: 4 x 4 blocks, each a mean and Huffman-coded differences.
//
// Lossy: a decoded height differs by up to 4 units. Compressing decoded heights again does not change them further.
#pragma once
#include "engine/map/map.h"
#include "engine/map/terrain/data/trnbits.h"

// Vertices of a chunk, without the last row and column, which belong to the next chunks.
constexpr u32 TRN_CHUNK_VERTICES = MAP_CHUNK_TILES * MAP_CHUNK_TILES;

constexpr f32 TRN_MAX_CODED_HEIGHT = 16000;  // heights are clamped to -16000 to 16000

// Row by row. Returns false if the data is truncated or invalid.
bool TrnHeightDecodeChunk(TrnBitReader * reader, f32 (&heights)[TRN_CHUNK_VERTICES]);
void TrnHeightEncodeChunk(const f32 (&heights)[TRN_CHUNK_VERTICES], TArray<u8> * output);
