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

static bool s_hasFailed, s_hasMeasured;  // the one benchmark that this process runs

static std::vector<Bench> & Benches() {
    static std::vector<Bench> s_benches;
    return s_benches;
}

bool BenchRegister(const char * name, void (*proc)()) {
    Benches().push_back({name, proc});
    return true;
}

f64 BenchMaxSeconds() {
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

static void PrintLine(const char * name, f64 ours, f64 reference, f64 ratio, f64 aim) {
    const bool isMeasured = std::isfinite(ratio) && ratio > 0;
    s_hasFailed |= !isMeasured;
    s_hasMeasured = true;
    std::printf("%-36s %10.4g %10.4g %7.2f %6.2f%s\n", name, ours, reference, ratio, aim,
                isMeasured && ratio < aim ? "  behind" : "");
    std::fflush(stdout);
}

void BenchReport(const char * name, f64 ours, f64 reference, f64 aim) {
    PrintLine(name, ours, reference, ours / reference, aim);
}

void BenchCompare(const char * name, f64 aim, const std::function<void()> & ours,
                  const std::function<void()> & reference) {
    const f64 budget = BenchMaxSeconds();
    const f64 turn = budget / 40;
    const u64 oursCalls = TurnCalls(ours, turn);
    const u64 referenceCalls = TurnCalls(reference, turn);
    f64 oursBest = 1e9, referenceBest = 1e9;
    for (f64 spent = 0; spent < budget;) {
        const f64 a = Seconds(ours, oursCalls);
        const f64 b = Seconds(reference, referenceCalls);
        oursBest = std::min(oursBest, a / static_cast<f64>(oursCalls));
        referenceBest = std::min(referenceBest, b / static_cast<f64>(referenceCalls));
        spent += a + b;
    }
    PrintLine(name, oursBest * 1e9, referenceBest * 1e9, referenceBest / oursBest, aim);
}

// No benchmark meets the threads, devices or heap that another one left behind.
static bool RunAlone(const Bench & bench) {
    const pid_t child = fork();
    if (!child) {
        // The client always has several threads. With one alone, the library's heap, locks and pointers skip their
        // atomic operations.
        std::thread([] {}).join();
        bench.proc();
        std::exit(s_hasFailed || !s_hasMeasured);
    }
    int status;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

int main(int argc, char ** argv) {
    const char * wanted = argc > 1 ? argv[1] : "";
    bool isAnyRun = false, isAnyFailed = false;
    for (const Bench & bench : Benches()) {
        if (!strcasestr(bench.name, wanted)) continue;
        isAnyRun = true;
        if (RunAlone(bench)) continue;
        std::fprintf(stderr, "./bench: %s failed\n", bench.name);
        isAnyFailed = true;
    }
    if (isAnyRun) return isAnyFailed;
    std::fprintf(stderr, "./bench: no benchmark '%s'. There are:", wanted);
    for (const Bench & bench : Benches()) std::fprintf(stderr, " %s", bench.name);
    std::fputc('\n', stderr);
    return 1;
}
