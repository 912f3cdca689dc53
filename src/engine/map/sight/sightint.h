// sightint.h - how the layer of sight lies in a map's file.
//
// Three chunks, in this order: the nodes of the tree, the things that stand in it, and the solids of their models. They
// name each other by byte offset or index, and each lies behind the one before it, without gaps: so the file is read in
// one go, and nothing in it can lead back.
//
// A node splits its area, first by x, then by y, and so on. It lists what is too large to lie in one half, or all that
// there is when that is little.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/map/sight/sight.h"

constexpr u32 SIGHT_MAGIC = 0x53474854;
constexpr u32 SIGHT_VERSION = 2;
constexpr u32 SIGHT_MAX_DEPTH = 24;
constexpr u32 SIGHT_NO_KEY = ~0u;

enum SightChunk : u32 {
    SIGHT_CHUNK_NODES,
    SIGHT_CHUNK_PLACEMENTS,
    SIGHT_CHUNK_MODELS,
};

struct SightNodeHeader {  // the indexes of its placements follow
    u32 children[2];      // byte offsets of the halves below and above the split; 0: none
    f32 split;
    u32 count;
};
struct SightPlacement {
    u32 model;          // byte offset: a count of solids, the offset of each, then the solids
    f32 toModel[3][4];  // from the world
    u32 key;            // by which the game opens and closes it; SIGHT_NO_KEY: never
};
struct SightSolidHeader {  // its planes follow; they point out
    u32 flags;             // MODEL_SOLID_...
    u32 planeCount;
};
static_assert(sizeof(SightNodeHeader) == 16 && sizeof(SightPlacement) == 56 &&
              sizeof(SightSolidHeader) == 8 && sizeof(GrPlane) == 16);
