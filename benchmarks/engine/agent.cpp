// The time per frame for moving agents.
#include "engine/agent/agent.h"
#include "bench.h"
#include "engine/agent/agmsg.h"
#include <algorithm>
#include <chrono>
#include <vector>

// 300 walking agents, whose predicted positions are corrected by the server's, in at most 1/20 of a frame.
BENCH(Agents) {
    // The clock advances by 3 * 16 = 48 ms at every third frame. The target is 0.05 * 16 ms = 0.8
    // ms per frame.
    constexpr u32 AGENTS = 300, FRAME_MS = 16, TICK_FRAMES = 3, WARM_FRAMES = 1000;
    constexpr f64 TARGET_SECONDS = 0.05 * 0.016;
    // The fixed seed repeats the same walks in each run. A range of 8000 gives -4000 to 3999,
    // inside the world bounds. The shift drops the low bits, which repeat after few steps in such
    // a generator.
    auto random = [state = 1u](u32 range) mutable {
        state = state * 1664525 + 1013904223;
        return static_cast<f32>((state >> 8) % range) - static_cast<f32>(range / 2);
    };
    AgentSetWorldBounds({-6000, -6000, 6000, 6000});
    AgentSetClassFactory(AGENT_DEF_CHAR, [](u32, u32, AgentClient *) {});
    for (u32 id = 1; id <= AGENTS; ++id)
        AgentApply(AgentAddMsg{.agent = id,
                               .def = AGENT_DEF_CHAR,
                               .flags = 1,
                               .position = {random(8000), random(8000)},
                               .direction = {1, 0},
                               .facing = 1,
                               .maxSpeed = 250,
                               .moveSpeed = 1,
                               .boundingRadius = 14,
                               .teamRadius = 14});
    std::vector<f64> frameSeconds;
    f64 totalSeconds = 0;
    // At least 2000 frames run whatever the time limit, so there are always values for the median.
    for (u32 frame = 0; frame < 2 * WARM_FRAMES || totalSeconds < BenchMaxSeconds(); ++frame) {
        const auto start = std::chrono::steady_clock::now();
        if (frame % TICK_FRAMES == 0) AgentApply(AgentClockAdvanceMsg{.time = TICK_FRAMES * FRAME_MS});
        // Agents that have arrived get a new destination, so the crowd keeps walking. These
        // messages are part of the measured time.
        for (u32 id = 1; id <= AGENTS; ++id)
            if (!AgentIsServerMoving(id))
                AgentApply(AgentMoveToPointMsg{.agent = id, .position = {random(8000), random(8000)}});
        AgentUpdate(FRAME_MS);
        const f64 seconds = std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
        totalSeconds += seconds;
        if (frame > WARM_FRAMES) frameSeconds.push_back(seconds);
    }
    const auto median = frameSeconds.begin() + static_cast<i64>(frameSeconds.size() / 2);
    std::nth_element(frameSeconds.begin(), median, frameSeconds.end());
    // Times become rates, since BenchReport expects higher values to be better: a median of 0.4 ms
    // gives 2500 against 1250, a ratio of 2.
    BenchReport("agents_frames_per_s", 1 / *median, 1 / TARGET_SECONDS, 1);
}
