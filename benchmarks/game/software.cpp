// Frames of the town without a GPU, with the settings that the game chooses initially.
#include "bench.h"
#include "benchgame.h"
#include "testlib/player/skipdraws.h"
#include <chrono>

BENCH(Software) {
    constexpr u32 FRAMES = 100;
    constexpr f64 TARGET_FRAMES_PER_SECOND = 45;  // with eight CPU cores
    Player player({.screen = {1280, 800}});
    EnterTown(player);
    TestSkipDraws(false);
    const auto measureFrames = [&] {
        const auto start = std::chrono::steady_clock::now();
        for (u32 i = 0; i < FRAMES; ++i) player.StepFrame();
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    measureFrames();
    BenchReport("town_software_frames_per_s", FRAMES / measureFrames(), TARGET_FRAMES_PER_SECOND, 1);
}
