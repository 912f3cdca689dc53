// bench.h - each hot path beside what a user would pick instead, both timed in one run.
//
//     BENCH(Crc32) {
//         std::vector<u8> data(65536);
//         BenchCompare("crc32_64k", 0.8, [&] { DoNotOptimize(Crc32(data)); }, [&] { DoNotOptimize(libdeflate_crc32(...)); });
//     }
//
// The two take turns, and the fastest turn of each counts, so that a busy machine disturbs both
// alike. Prints "name ours reference ratio aim": nanoseconds a call, and how many times faster ours is.
// Each BENCH runs in a process of its own; one that ends badly or measures nothing makes ./bench fail.
#pragma once
#include "host/types.h"
#include <functional>

void BenchCompare(const char * name, f64 aim, const std::function<void()> & ours,
                  const std::function<void()> & reference);
// For what the caller has measured; more is better.
void BenchReport(const char * name, f64 ours, f64 reference, f64 aim);
f64 BenchMaxSeconds();  // what one path may take

template <class T>
inline void DoNotOptimize(const T & value) {  // the optimiser must compute it
    asm volatile("" : : "r,m"(value) : "memory");
}

bool BenchRegister(const char * name, void (*proc)());

#define BENCH(name)                                                                                          \
    static void Bench##name();                                                                               \
    static const bool s_bench##name = BenchRegister(#name, Bench##name);                                     \
    static void Bench##name()
