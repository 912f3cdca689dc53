// The world map's frontier is calculated again when a town changes its owner, in at most one frame.
#include "bench.h"
#include "qv/ui/game/map/mapfrontier.h"
#include <chrono>

BENCH(Frontier) {
    constexpr f64 FRAME = 0.016;  // seconds
    constexpr u32 TOWNS = 40;
    u32 state = 1;
    const auto random = [&] {  // 0 to 1, the same numbers each time
        state = state * 1664525 + 1013904223;
        return static_cast<f32>(state >> 8) / 16777216.0f;
    };
    std::vector<FrontierTown> towns(TOWNS);
    for (FrontierTown & town : towns) town = {{random() * 4096, random() * 4096}, random() < 0.5f ? 0u : 1u};
    const auto start = std::chrono::steady_clock::now();
    u32 runs = 0;
    f64 seconds = 0;
    for (; seconds < BenchMaxSeconds(); ++runs) {
        DoNotOptimize(TraceFrontier(towns).size());
        seconds = std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    }
    BenchReport("frontier_40_towns_of_frame", runs / seconds, 1 / FRAME, 1);
}
