#include "host/types.h"
#include <atomic>
#include <cstdio>
#include <unistd.h>

static void AssertPrint(const char * expression, const char * file, u32 line) {
    std::fprintf(stderr, "%s(%u): %s\n", file, line, expression);
}

static std::atomic<AssertHook> s_assertHook;
static std::atomic<VerifyHook> s_verifyHook;
static std::atomic<bool> s_verifyEveryTime;

// Places that have reported, open addressing by file and line. A full table reports nothing more.
static constexpr u32 VERIFY_PLACES = 4096;
static std::atomic<u64> s_verifyPlaces[VERIFY_PLACES];

static bool VerifyIsNewPlace(const char * file, u32 line) {
    const u64 place = (reinterpret_cast<uptr>(file) * 0x9E3779B97F4A7C15u) ^ (u64{line} << 1) ^ 1;
    for (u32 i = 0; i < VERIFY_PLACES; ++i) {
        std::atomic<u64> & slot = s_verifyPlaces[(place + i) % VERIFY_PLACES];
        u64 held = 0;
        if (slot.compare_exchange_strong(held, place)) return true;
        if (held == place) return false;
    }
    return false;
}

void AssertFail(const char * expression, const char * file, u32 line) {
    const AssertHook hook = s_assertHook.load();
    (hook ? hook : AssertPrint)(expression, file, line);
    _exit(1);
}

void VerifyReport(const char * expression, const char * file, u32 line) {
    const VerifyHook hook = s_verifyHook.load();
    if (s_verifyEveryTime.load() || VerifyIsNewPlace(file, line))
        (hook ? hook : AssertPrint)(expression, file, line);
}

AssertHook AssertSetHook(AssertHook hook) { return s_assertHook.exchange(hook); }

VerifyHook VerifySetHook(VerifyHook hook, bool everyTime) {
    s_verifyEveryTime = everyTime;
    return s_verifyHook.exchange(hook);
}
