// dx9mattext.h - compiles material files from text, during the build.
//
//     ; Tinted glass. Devices without shaders draw only the layer.
//     material textures 1 sets 1 flags translucent ordered
//     layer load slot 0 set 0
//
//     sampler art slot 0 trilinear clamp
//     program tint
//         ps_2_0
//         use grModelColor, c0
//         dcl t0.xy
//         dcl_2d s0
//         texld r0, t0, s0
//         mul r0, r0, c0
//         mov oC0, r0
//     end
//     technique high ps_2_0 vs_1_1
//     pass pixel tint sampler art coords set0 blend srcalpha invsrcalpha
//
// A line is a keyword, followed by fields: a name and its values. Shaders are written as in tools/compile/shadertext.h. For a
// pass without a vertex shader, the engine generates one that computes its texture coordinates: a vector, its space, and the
// steps applied to it, as in "eye/view+reflect+three". The passes of a technique are drawn in order.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct MaterialCompiled {
    std::vector<u8> image;  // the complete "YMAT" file
    std::string error;      // begins with the line number; empty: none
};

MaterialCompiled MaterialCompile(const std::string & text);
