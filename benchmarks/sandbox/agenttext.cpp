// Names over a crowd that stands on one spot: each is lifted above all that it would cover.
#include "bench.h"
#include "qv/ui/game/agenttext/atbase.h"
#include <chrono>
#include <vector>

BENCH(AgentTexts) {
    constexpr u32 NAMES = 300, ROUNDS = 200;
    constexpr f64 WANTED = 1e-3;  // a sixteenth of a picture's time
    f64           best = 1;
    for (u32 round = 0; round < ROUNDS; ++round) {
        std::vector<Rect2f>   rects(NAMES, {500, 300, 580, 318});
        std::vector<Rect2f *> places;
        for (Rect2f & rect : rects) places.push_back(&rect);
        const auto start = std::chrono::steady_clock::now();
        AtSpread(NAMES, places.data());
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    BenchReport("crowds_named_per_second", 1 / best, 1 / WANTED, 1);
}
