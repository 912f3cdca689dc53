// dx9writer.h - writes the "DX9S" block of material files, for the material compiler and for tests. dx9binary.h reads it.
#pragma once
#include "engine/gr/dx9/dx9binary.h"
#include <map>
#include <string>

using Dx9sStates = std::map<u32, u32>;  // values by state

struct Dx9sSource {
    struct Sampler {
        u32 layer;
        Dx9sStates states;
    };
    struct Program {
        std::vector<u32> tokens;
        std::vector<std::pair<std::string, u32>> constants;  // name; register count << 16 | first register
    };
    struct Pass {
        Dx9sStates states;
        std::vector<u32> samplers;
        u32 pixelProgram = 0;
        u32 vertexProgram = DX_NO_PROGRAM;
        std::vector<u32> coords;
        std::vector<u32> transforms;  // one per element of coords
        u32 features = 0;
        u32 flags = 0;
    };
    struct Technique {
        std::string name;
        u32 pixelVersion;
        u32 vertexVersion;
        std::vector<Pass> passes;
    };
    std::vector<Sampler> samplers;
    std::vector<Program> programs;
    std::vector<Technique> techniques;
};

std::vector<u32> Dx9sWrite(const Dx9sSource & source);
