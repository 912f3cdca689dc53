#include "engine/gr/img/imgcpu.h"

static ImgCpu s_maxKind = IMG_CPU_AVX512;

bool ImgCpuSupports(ImgCpu kind) {
    if (kind > s_maxKind) return false;
    if (kind == IMG_CPU_AVX512) return __builtin_cpu_supports("avx512vbmi");
    return kind == IMG_CPU_BASELINE || __builtin_cpu_supports("avx2");
}

void ImgCpuSetLimit(ImgCpu limit) { s_maxKind = limit; }
