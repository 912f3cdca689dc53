#include "engine/gr/img/imgcpu.h"

static ImgCpu s_limit = IMG_CPU_LINES;

bool ImgCpuUses(ImgCpu kind) {
    if (kind > s_limit) return false;
    if (kind == IMG_CPU_LINES) return __builtin_cpu_supports("avx512vbmi");
    return kind == IMG_CPU_PLAIN || __builtin_cpu_supports("avx2");
}

void ImgCpuSetLimit(ImgCpu most) { s_limit = most; }
