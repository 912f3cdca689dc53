#include "bench.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <vector>

static std::vector<void (*)()> & Procs() {
    static std::vector<void (*)()> s_procs;
    return s_procs;
}

bool BenchRegister(void (*proc)()) {
    Procs().push_back(proc);
    return true;
}

f64 BenchSeconds() {
    const char * seconds = std::getenv("BENCH_SECONDS");
    return seconds ? std::atof(seconds) : 0.2;
}

static f64 Seconds(const std::function<void()> & proc, u64 calls) {
    const auto start = std::chrono::steady_clock::now();
    for (u64 i = 0; i < calls; ++i) proc();
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

// How many calls make a turn long enough for the clock.
static u64 TurnCalls(const std::function<void()> & proc, f64 turn) {
    u64 calls = 1;
    for (;;) {
        const f64 taken = Seconds(proc, calls);
        if (taken >= turn || calls >= u64{1} << 40) return calls;
        calls = taken < turn / 16 ? calls * 8 : calls * 2;
    }
}

void BenchReport(const char * name, f64 ours, f64 reference, f64 aim) {
    std::printf("%s %.4g %.4g %.2f %.2f\n", name, ours, reference, ours / reference, aim);
    std::fflush(stdout);
}

void BenchCompare(const char * name, f64 aim, const std::function<void()> & ours,
                  const std::function<void()> & reference) {
    const f64 budget = BenchSeconds();
    const f64 turn = budget / 40;
    const u64 oursCalls = TurnCalls(ours, turn);
    const u64 referenceCalls = TurnCalls(reference, turn);
    f64       oursBest = 1e9, referenceBest = 1e9;
    for (f64 spent = 0; spent < budget;) {
        const f64 a = Seconds(ours, oursCalls);
        const f64 b = Seconds(reference, referenceCalls);
        oursBest = std::min(oursBest, a / static_cast<f64>(oursCalls));
        referenceBest = std::min(referenceBest, b / static_cast<f64>(referenceCalls));
        spent += a + b;
    }
    std::printf("%s %.4g %.4g %.2f %.2f\n", name, oursBest * 1e9, referenceBest * 1e9,
                referenceBest / oursBest, aim);
    std::fflush(stdout);
}

int main() {
    for (void (*proc)() : Procs()) proc();
}
