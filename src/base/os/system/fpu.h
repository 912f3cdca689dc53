// fpu.h - the precision setting of the x87 floating-point unit.
//
// It affects only long double. Drivers and foreign window procedures may change it, so code that calls them restores
// the previous precision.
#pragma once
#include "host/types.h"

constexpr u32 FPU_PRECISION_24 = 0;
constexpr u32 FPU_PRECISION_53 = 0x200;
constexpr u32 FPU_PRECISION_64 = 0x300;

inline u32 FpuGetPrecision() {
    u16 word;
    asm volatile("fnstcw %0" : "=m"(word));
    return word & FPU_PRECISION_64;
}

inline u32 FpuSetPrecision(u32 precision) {  // returns the previous precision
    u16 word;
    asm volatile("fnstcw %0" : "=m"(word));
    const u32 previous = word & FPU_PRECISION_64;
    if (previous == precision) return previous;
    word = static_cast<u16>((word & ~FPU_PRECISION_64) | precision);
    asm volatile("fldcw %0" : : "m"(word));
    return previous;
}
