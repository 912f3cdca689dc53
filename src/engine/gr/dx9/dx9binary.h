// dx9binary.h - parser of the "DX9S" chunk of material files: GPU programs, samplers, techniques.
//
// The chunk has several techniques for devices of different capability. Each is a list of passes that draws the
// material. Files are untrusted, so everything is validated before use: sizes in 64 bits, alignment, terminators,
// indices, masks and counts.
//
//     header       { reserved, bytes after these 8, samplers, ->table, programs, ->table, techniques, ->table }
//     sampler      { texture layer, values, -> block of sampler states }
//     program      { reserved, bytes after these 8, tokens, ->tokens, constants, ->register words, ->names }
//     technique    { "TECH", reserved, ->name, reserved, passes, ->table, u16 pixel version, u16 vertex version }
//     pass         { "PASS", reserved, state words, ->states, samplers, ->list, pixel program, vertex program,
//                    coordinates, ->words, ->transforms, features, flags }
//
// All fields are 32-bit words, aligned to 4 bytes. "->" is a link: a signed offset in bytes, relative to its own
// position. A table is an array of links.
#pragma once
#include "engine/gr/dx9/dx9cache.h"

const u32 DX9S_CHUNK = 0x53395844;                 // "DX9S"
const u32 YMAT_DATA_CHUNK_TECHNIQUE = 0x48434554;  // "TECH"
const u32 YMAT_DATA_CHUNK_PASS = 0x53534150;       // "PASS"

struct Dx9sBlock {  // state block (dx9state.h)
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
    u32 vertexProgram;  // DX_NO_PROGRAM: generate one
    u32 coordCount;
    const u32 * coords;      // EVsTexWord
    const u32 * transforms;  // low byte: index of the material's texture transform; -1: none
    u32 features;
    u32 flags;  // EDxPass
};

struct Dx9sTechnique {
    const char * name;  // the first letter is the quality: h, m or l
    u32 pixelVersion;
    u32 vertexVersion;
    std::vector<Dx9sPass> passes;
};

struct Dx9sFile {
    std::vector<u32> data;  // the other members point into it
    std::vector<Dx9sSampler> samplers;
    std::vector<DxProgramSource> programs;
    std::vector<Dx9sTechnique> techniques;
};

bool Dx9sParse(const void * data, u32 bytes, Dx9sFile * file);
