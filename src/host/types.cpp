#include "host/types.h"
#include <atomic>
#include <cstdio>
#include <unistd.h>

static void PrintFailure(const char * expression, const char * file, u32 line) {
    std::fprintf(stderr, "%s(%u): %s\n", file, line, expression);
}

static std::atomic<AssertHook> s_assertHook;
static std::atomic<VerifyHook> s_verifyHook;
static std::atomic<bool> s_reportRepeatedFailures;

// Hash table of the locations that have already reported, with open addressing. Once it is full, new locations are
// not reported.
static constexpr u32 MAX_VERIFY_LOCATIONS = 4096;
static std::atomic<u64> s_verifyLocations[MAX_VERIFY_LOCATIONS];

static bool AddVerifyLocation(const char * file, u32 line) {
    const u64 locationHash = (reinterpret_cast<uptr>(file) * 0x9E3779B97F4A7C15u) ^ (u64{line} << 1) ^ 1;
    for (u32 i = 0; i < MAX_VERIFY_LOCATIONS; ++i) {
        std::atomic<u64> & slot = s_verifyLocations[(locationHash + i) % MAX_VERIFY_LOCATIONS];
        u64 storedHash = 0;
        if (slot.compare_exchange_strong(storedHash, locationHash)) return true;
        if (storedHash == locationHash) return false;
    }
    return false;
}

void AssertFail(const char * expression, const char * file, u32 line) {
    const AssertHook hook = s_assertHook.load();
    (hook ? hook : PrintFailure)(expression, file, line);
    _exit(1);
}

void VerifyReport(const char * expression, const char * file, u32 line) {
    const VerifyHook hook = s_verifyHook.load();
    // Each location is reported only once, unless the owner of the hook wants all failures.
    if (s_reportRepeatedFailures.load() || AddVerifyLocation(file, line))
        (hook ? hook : PrintFailure)(expression, file, line);
}

AssertHook AssertSetHook(AssertHook hook) { return s_assertHook.exchange(hook); }

VerifyHook VerifySetHook(VerifyHook hook, bool everyTime) {
    s_reportRepeatedFailures = everyTime;
    return s_verifyHook.exchange(hook);
}
