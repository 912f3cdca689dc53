// dx9binary.h - the "DX9S" block of a material file: programs, samplers, techniques.
//
// A block holds the same material several times over, as techniques for better and weaker devices, each a
// list of passes. It comes out of files that were downloaded, so all of it is checked before any of it is
// used: extents in 64 bits, alignment, terminators, indexes, masks, and how many of everything there are.
//
//     header       { reserved, bytes behind these 8, samplers, ->table, programs, ->table, techniques, ->table }
//     sampler      { texture layer, values, -> block of sampler states }
//     program      { reserved, bytes behind these 8, tokens, ->tokens, constants, ->register words, ->names }
//     technique    { "TECH", reserved, ->name, reserved, passes, ->table, u16 pixel version, u16 vertex version }
//     pass         { "PASS", reserved, state words, ->states, samplers, ->list, pixel program, vertex program,
//                    coordinates, ->words, ->transforms, features, flags }
//
// All words are 32 bits. "->" is a signed distance in bytes from the place where it stands; a table is a row
// of these. Words lie on multiples of four.
#pragma once
#include "engine/gr/dx9/dx9cache.h"

const u32 DX9S_CHUNK = 0x53395844;                 // "DX9S"
const u32 YMAT_DATA_CHUNK_TECHNIQUE = 0x48434554;  // "TECH"
const u32 YMAT_DATA_CHUNK_PASS = 0x53534150;       // "PASS"

struct Dx9sBlock {  // of states
    const u32 * words = nullptr;
    u32 count = 0;
};

struct Dx9sSampler {
    u32 layer;
    Dx9sBlock states;
};

struct Dx9sPass {
    Dx9sBlock states;
    u32 samplerCount;
    const u32 * samplers;  // indexes
    u32 pixelProgram;
    u32 vertexProgram;  // DX_NO_PROGRAM: a generated one
    u32 coordCount;
    const u32 * coords;      // EVsTexWord
    const u32 * transforms;  // low byte: of the material's texture transforms; -1 none
    u32 features;
    u32 flags;  // EDxPass
};

struct Dx9sTechnique {
    const char * name;  // its first letter says for which quality: h, m or l
    u32 pixelVersion;
    u32 vertexVersion;
    std::vector<Dx9sPass> passes;
};

struct Dx9sFile {
    std::vector<u32> data;  // everything below points into it
    std::vector<Dx9sSampler> samplers;
    std::vector<DxProgramSource> programs;
    std::vector<Dx9sTechnique> techniques;
};

bool Dx9sParse(const void * data, u32 bytes, Dx9sFile * file);
