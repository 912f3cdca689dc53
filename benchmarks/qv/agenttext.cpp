#include "bench.h"
#include "qv/ui/game/agenttext/atbase.h"
#include <algorithm>
#include <chrono>

// Separates the names of a crowd that stands in one spot, in at most 1 ms per frame.
BENCH(AgentTexts) {
    constexpr f64 TARGET = 1e-3;
    constexpr u32 CROWD = 300;
    std::vector<Rect2f> rects(CROWD);
    std::vector<Rect2f *> positions;
    for (Rect2f & rect : rects) positions.push_back(&rect);
    f64 best = 1e9;
    for (u32 turn = 0; turn < 200; ++turn) {
        std::ranges::fill(rects, Rect2f{400, 300, 520, 318});
        const auto start = std::chrono::steady_clock::now();
        AtResolveOverlaps(CROWD, positions.data());
        const std::chrono::duration<f64> passed = std::chrono::steady_clock::now() - start;
        best = std::min(best, passed.count());
    }
    BenchReport("agenttexts_300", 1 / best, 1 / TARGET, 1);
}
