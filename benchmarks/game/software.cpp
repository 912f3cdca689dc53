// Who has no graphics card sees the town by the processor alone, at first with the settings that the game chooses for him.
#include "bench.h"
#include "benchgame.h"
#include "testlib/player/skipdraws.h"
#include <chrono>

BENCH(Software) {
    constexpr u32 FRAMES = 100;
    constexpr f64 WANTED_RATE = 45;  // on eight processors
    Player player({.screen = {1280, 800}});
    EnterTown(player);
    TestSkipDraws(false);
    const auto frames = [&] {
        const auto start = std::chrono::steady_clock::now();
        for (u32 i = 0; i < FRAMES; ++i) player.StepFrame();
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    frames();
    BenchReport("town_software_frames_per_s", FRAMES / frames(), WANTED_RATE, 1);
}
