// bench.h - compares hot code paths with a common alternative, both timed in one run.
//
//     BENCH(Crc32) {
//         std::vector<u8> data(65536);
//         BenchCompare("crc32_64k", 0.8, [&] { DoNotOptimize(Crc32(data)); }, [&] { DoNotOptimize(libdeflate_crc32(...)); });
//     }
//
// The two run in alternate rounds, and the fastest round of each counts, so that other load affects both equally. Prints "name
// ours reference ratio target": nanoseconds per call, and how many times faster ours is. Each BENCH runs in its own process. If
// one fails or measures nothing, ./bench fails.
#pragma once
#include "host/types.h"
#include <functional>

void BenchCompare(const char * name, f64 target, const std::function<void()> & ours,
                  const std::function<void()> & reference);
// Reports the caller's own measurements. Higher values are better.
void BenchReport(const char * name, f64 ours, f64 reference, f64 target);
f64 BenchMaxSeconds();  // time limit for measuring one path

template <class T>
inline void DoNotOptimize(const T & value) {  // keeps the compiler from removing the calculation
    asm volatile("" : : "r,m"(value) : "memory");
}

bool BenchRegister(const char * name, void (*proc)());

#define BENCH(name)                                                                                          \
    static void Bench##name();                                                                               \
    static const bool s_bench##name = BenchRegister(#name, Bench##name);                                     \
    static void Bench##name()
