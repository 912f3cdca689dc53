/*
 * Decides which vector code paths may run, by combining CPU detection with a global limit that
 * starts at the highest level.
 */
#include "engine/gr/img/imgcpu.h"

static ImgCpu s_maxInstructionSet = IMG_CPU_AVX512;

bool ImgCpuSupports(ImgCpu instructionSet) {
    if (instructionSet > s_maxInstructionSet) return false;
    if (instructionSet == IMG_CPU_AVX512) return __builtin_cpu_supports("avx512vbmi");
    return instructionSet == IMG_CPU_BASELINE || __builtin_cpu_supports("avx2");
}

void ImgCpuSetLimit(ImgCpu limit) { s_maxInstructionSet = limit; }
