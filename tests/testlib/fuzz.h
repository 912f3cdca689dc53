// fuzz.h - defines fuzz targets for parsers.
//
//     FUZZ_TARGET(ProfileParse) {
//         ProfileDestroy(ProfileParse(data, bytes));
//     }
//
// ./check runs a target on all files in tests/corpus/ProfileParse, and for one second on random mutations of them.
// ./check fuzz ProfileParse runs it under libFuzzer.
#pragma once
#include "testlib/test.h"

using FuzzProc = void (*)(const u8 * data, usize bytes);

void FuzzRegister(const char * name, FuzzProc proc);
void FuzzRun(const char * name, FuzzProc proc);

#ifdef FUZZ
#define FUZZ_TARGET_RUN(name) static const bool s_fuzz##name = (FuzzRegister(#name, Fuzz##name), true);
#else
#define FUZZ_TARGET_RUN(name)                                                                                \
    TEST(Fuzz, name) { FuzzRun(#name, Fuzz##name); }
#endif

#define FUZZ_TARGET(name)                                                                                    \
    static void Fuzz##name(const u8 * data, usize bytes);                                                    \
    FUZZ_TARGET_RUN(name)                                                                                    \
    static void Fuzz##name([[maybe_unused]] const u8 * data, [[maybe_unused]] usize bytes)
