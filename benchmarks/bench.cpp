/*
 * Runs the registered benchmarks whose names match the argument, each in a forked child, and turns
 * their timings into printed lines and an exit status. Benchmarks register during static
 * initialization, before main reads the list. Inside a child, BenchCompare and BenchReport both
 * end in PrintLine, which sets two flags. These become the child's exit code, the only result that
 * the parent sees.
 */
#include "bench.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

struct Bench {
    const char * name;
    void (*proc)();
};

static bool s_hasFailed, s_hasMeasured;  // of this process's only benchmark

// The list is a local static, so it exists at the first registration, whichever source file is
// initialized first.
static std::vector<Bench> & Benches() {
    static std::vector<Bench> s_benches;
    return s_benches;
}

// The result only gives the BENCH macro a value to initialize a static with, which makes the call
// happen before main.
bool BenchRegister(const char * name, void (*proc)()) {
    Benches().push_back({name, proc});
    return true;
}

f64 BenchMaxSeconds() {
    const char * seconds = std::getenv("BENCH_SECONDS");
    return seconds ? std::atof(seconds) : 0.2;
}

static f64 MeasureSeconds(const std::function<void()> & proc, u64 calls) {
    const auto start = std::chrono::steady_clock::now();
    for (u64 i = 0; i < calls; ++i) proc();
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

// Returns how many calls take at least roundSeconds, so that the clock is exact enough.
static u64 CountCallsPerRound(const std::function<void()> & proc, f64 roundSeconds) {
    u64 calls = 1;
    for (;;) {
        const f64 elapsedSeconds = MeasureSeconds(proc, calls);
        // The upper limit ends the loop even if the measured time never reaches a round.
        if (elapsedSeconds >= roundSeconds || calls >= u64{1} << 40) return calls;
        // The factor 8 applies only far below the goal, so it can't overshoot. With rounds of 5 ms
        // and calls of 1 us, the counts are 1, 8, 64, 512, then 1024, 2048, 4096 and 8192, which
        // takes 8.2 ms.
        calls = elapsedSeconds < roundSeconds / 16 ? calls * 8 : calls * 2;
    }
}

static void PrintLine(const char * name, f64 ours, f64 reference, f64 ratio, f64 target) {
    const bool isMeasured = std::isfinite(ratio) && ratio > 0;
    // Only a ratio that is zero, negative, infinite or NaN fails the benchmark. Missing the target
    // just adds a note to the line.
    s_hasFailed |= !isMeasured;
    s_hasMeasured = true;
    std::printf("%-36s %10.4g %10.4g %7.2f %6.2f%s\n", name, ours, reference, ratio, target,
                isMeasured && ratio < target ? "  below target" : "");
    // Keeps this line if the benchmark crashes later, since output to a pipe would otherwise wait
    // in the buffer.
    std::fflush(stdout);
}

void BenchReport(const char * name, f64 ours, f64 reference, f64 target) {
    PrintLine(name, ours, reference, ours / reference, target);
}

void BenchCompare(const char * name, f64 target, const std::function<void()> & ours,
                  const std::function<void()> & reference) {
    const f64 budget = BenchMaxSeconds();
    const f64 roundSeconds = budget / 40;
    const u64 ourCalls = CountCallsPerRound(ours, roundSeconds);
    const u64 referenceCalls = CountCallsPerRound(reference, roundSeconds);
    f64 ourBest = 1e9, referenceBest = 1e9;
    for (f64 elapsed = 0; elapsed < budget;) {
        const f64 a = MeasureSeconds(ours, ourCalls);
        const f64 b = MeasureSeconds(reference, referenceCalls);
        ourBest = std::min(ourBest, a / static_cast<f64>(ourCalls));
        referenceBest = std::min(referenceBest, b / static_cast<f64>(referenceCalls));
        elapsed += a + b;
    }
    // Times are better when lower, so the ratio is the inverse of BenchReport's: 50 ns against 100
    // ns gives 2.
    PrintLine(name, ourBest * 1e9, referenceBest * 1e9, referenceBest / ourBest, target);
}

// Each benchmark runs in its own process, unaffected by the threads, devices and heap of others.
static bool RunInOwnProcess(const Bench & bench) {
    const pid_t child = fork();
    if (!child) {
        // The client always has several threads. In a process that never had a second one, the C library's heap, locks and
        // shared pointers skip their atomic operations.
        std::thread([] {}).join();
        bench.proc();
        // The child must exit here. If it returned, it would go on with the loop in main and run
        // the remaining benchmarks too.
        std::exit(s_hasFailed || !s_hasMeasured);
    }
    int status;
    // The status is 0 only after a normal exit with code 0, so a crash counts as failure, as does
    // a failed fork.
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

int main(int argc, char ** argv) {
    const char * requested = argc > 1 ? argv[1] : "";
    bool hasRun = false, hasFailed = false;
    for (const Bench & bench : Benches()) {
        // A part of the name is enough, in upper or lower case: "dx9" selects Dx9Draws and
        // Dx9OverOpenGl.
        if (!strcasestr(bench.name, requested)) continue;
        hasRun = true;
        if (RunInOwnProcess(bench)) continue;
        std::fprintf(stderr, "./bench: %s failed\n", bench.name);
        hasFailed = true;
    }
    if (hasRun) return hasFailed;
    std::fprintf(stderr, "./bench: no benchmark '%s'. Available:", requested);
    for (const Bench & bench : Benches()) std::fprintf(stderr, " %s", bench.name);
    std::fputc('\n', stderr);
    return 1;
}
