// shadertext.h - assembles vertex and pixel shaders from text.
//
//     vs_1_1                      ; version, always the first line
//     use grWorldViewProj, c0, 4  ; registers that the engine fills, by name
//     def c4, 0.5, 1, 0, 0
//     dcl_position v0
//     dcl_texcoord1 v1
//     m4x4 oPos, v0, c0
//     mad oT0.xy, v1, c4.x, -c4.x
//     mov oD0, c[a0.x + 5].wzyx
//
//     vs_2_0
//     defi i0, 4, 8, 1, 0         ; four iterations, with aL = 8, 9, 10, 11
//     defb b0, true
//     loop aL, i0
//         add r0, r0, c[aL]
//     endloop
//     callnz l0, !b1              ; also if, else, endif; rep, endrep; call
//     ret                         ; subroutines follow the main part
//     label l0
//         mov oD0, r0
//     ret
//
//     ps_2_0
//     dcl t0.xy
//     dcl_2d s0
//     texld r0, t0, s0            ; texldp divides by w, texldb uses w as level bias
//     mul_sat r0, r0, v0
//     mov oC0, r0
//
// Each line is one instruction. A semicolon or // begins a comment. The result is checked by ShaderDecode.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct ShaderUse {  // constant registers that the engine fills
    std::string name;
    u32 first;
    u32 count;
};

struct ShaderAssembled {
    std::vector<u32> tokens;
    std::vector<ShaderUse> uses;
    std::string error;  // begins with the line number; empty: none
};

ShaderAssembled ShaderAssemble(const char * text);
