// shadertext.h - writes programs for vertices and pixels from readable text.
//
//     vs_1_1                      ; the version comes first
//     use grWorldViewProj, c0, 4  ; the caller fills these registers by their name
//     def c4, 0.5, 1, 0, 0
//     dcl_position v0
//     dcl_texcoord1 v1
//     m4x4 oPos, v0, c0
//     mad oT0.xy, v1, c4.x, -c4.x
//     mov oD0, c[a0.x + 5].wzyx
//
//     vs_2_0
//     defi i0, 4, 8, 1, 0         ; four turns, in which aL is 8, 9, 10, 11
//     defb b0, true
//     loop aL, i0
//         add r0, r0, c[aL]
//     endloop
//     callnz l0, !b1              ; also if, else, endif; rep, endrep; call
//     ret                         ; subroutines stand behind the main part
//     label l0
//         mov oD0, r0
//     ret
//
//     ps_2_0
//     dcl t0.xy
//     dcl_2d s0
//     texld r0, t0, s0            ; texldp divides by w, texldb biases the level by it
//     mul_sat r0, r0, v0
//     mov oC0, r0
//
// A line is an instruction; a semicolon or // begins a comment. What comes out has passed ShaderDecode.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct ShaderUse {  // a constant that is filled by its name
    std::string name;
    u32 first;
    u32 count;
};

struct ShaderAssembled {
    std::vector<u32> tokens;
    std::vector<ShaderUse> uses;
    std::string error;  // with the line's number; empty: all is well
};

ShaderAssembled ShaderAssemble(const char * text);
