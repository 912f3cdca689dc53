// dx9mattext.h - writes material files from readable text.
//
//     ; Tinted glass. Where no program can run, the layer alone is drawn.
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
// A line is a word that says what it makes, then fields: a name and its values. Programs are written as in
// tools/compile/shadertext.h. A pass without a vertex program gets a generated one, which computes its coordinates:
// a vector, its space and what is done to it, as in "eye/view+reflect+three". Two passes of a technique
// are drawn one after the other.
//
// The material tool calls this while the program is built; the game itself only reads what it writes.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct MaterialCompiled {
    std::vector<u8> image;  // a whole "YMAT" file
    std::string error;      // with the line's number; empty: all is well
};

MaterialCompiled MaterialCompile(const std::string & text);
