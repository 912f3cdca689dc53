// sightint.h - file format of the line-of-sight data.
//
// There are three chunks: nodes of the tree, placements of models, and the models' solids. Records refer to others by
// byte offset or index. All records are consecutive, without gaps, and nodes only refer to later nodes, so that
// damaged files cannot cause endless loops.
//
// Nodes split their area alternately by x and y. A node lists the placements that are too large for its halves. A
// leaf lists all of its placements.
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

struct SightNodeHeader {  // the indices of its placements follow
    u32 children[2];      // byte offsets of the halves below and above the split; 0: none
    f32 split;
    u32 count;
};
struct SightPlacement {
    u32 model;          // byte offset in the models chunk: solid count, offset of each solid, then the solids
    f32 toModel[3][4];  // transforms world to model coordinates
    u32 key;            // id of a prop that can open and close; SIGHT_NO_KEY: none
};
struct SightSolidHeader {  // the planes follow; their normals point outward
    u32 flags;             // MODEL_SOLID_...
    u32 planeCount;
};
static_assert(sizeof(SightNodeHeader) == 16 && sizeof(SightPlacement) == 56 &&
              sizeof(SightSolidHeader) == 8 && sizeof(GrPlane) == 16);
