#include "bench.h"
#include "qv/ui/game/agenttext/atbase.h"
#include <algorithm>
#include <chrono>

// The names of a crowd that stands on one spot: a millisecond of each frame may go by.
BENCH(AgentTexts) {
    constexpr f64 WANTED = 1e-3;
    constexpr u32 CROWD = 300;
    std::vector<Rect2f> rects(CROWD);
    std::vector<Rect2f *> places;
    for (Rect2f & rect : rects) places.push_back(&rect);
    f64 best = 1e9;
    for (u32 turn = 0; turn < 200; ++turn) {
        std::ranges::fill(rects, Rect2f{400, 300, 520, 318});
        const auto start = std::chrono::steady_clock::now();
        AtResolveOverlaps(CROWD, places.data());
        const std::chrono::duration<f64> passed = std::chrono::steady_clock::now() - start;
        best = std::min(best, passed.count());
    }
    BenchReport("agenttexts_300", 1 / best, 1 / WANTED, 1);
}
