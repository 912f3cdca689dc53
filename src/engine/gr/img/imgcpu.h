// imgcpu.h - which vector instructions the image module uses.
//
// The program is compiled for processors without AVX2. The wide forms (imgwide.h) are compiled for more, function
// by function, and entered only where ImgCpuSupports says so. Every form gives the same bits; tests and benchmarks set
// a limit to walk the paths that a lesser processor would take.
#pragma once
#include "host/types.h"

enum ImgCpu : u32 {  // each has all that those before it have
    IMG_CPU_BASELINE,
    IMG_CPU_AVX2,
    IMG_CPU_AVX512,  // AVX-512 VBMI: vectors as long as a cache line, and any byte picked out of two of them
};

bool ImgCpuSupports(ImgCpu kind);
void ImgCpuSetLimit(ImgCpu most);  // while no thread works on an image

#define IMG_AVX2 __attribute__((target("avx2")))
#define IMG_AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline
#define IMG_AVX512 __attribute__((target("avx512vbmi")))
#define IMG_AVX512_INLINE __attribute__((target("avx512vbmi"), always_inline)) inline
