// fpu.h - the precision of the processor's old floating-point unit.
//
// Our own arithmetic does not depend on it, but drivers and window procedures of others set it as they like,
// and long double calculations would feel that: whoever calls them puts the previous precision back.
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

inline u32 FpuSetPrecision(u32 precision) {  // gives the previous one
    u16 word;
    asm volatile("fnstcw %0" : "=m"(word));
    const u32 previous = word & FPU_PRECISION_64;
    if (previous == precision) return previous;
    word = static_cast<u16>((word & ~FPU_PRECISION_64) | precision);
    asm volatile("fldcw %0" : : "m"(word));
    return previous;
}
