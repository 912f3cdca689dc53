// imgcpu.h - vector instruction sets of the image module.
//
// The program is compiled for CPUs without AVX2. The functions of imgsimd.h are compiled for newer instruction sets
// and only called if ImgCpuSupports allows it. All variants produce identical results. Tests and benchmarks set a
// limit to run the code paths of older CPUs.
#pragma once
#include "host/types.h"

// Each level includes the previous ones.
enum ImgCpu : u32 {
    IMG_CPU_BASELINE,
    IMG_CPU_AVX2,
    IMG_CPU_AVX512,  // AVX-512 VBMI: 64-byte vectors, and byte permutations across two of them
};

bool ImgCpuSupports(ImgCpu instructionSet);
void ImgCpuSetLimit(ImgCpu limit);  // call only while no other thread uses the image module

#define IMG_AVX2 __attribute__((target("avx2")))
#define IMG_AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline
#define IMG_AVX512 __attribute__((target("avx512vbmi")))
#define IMG_AVX512_INLINE __attribute__((target("avx512vbmi"), always_inline)) inline
