// The skill bars of the player and seven heroes during a fight, with all their animations.
#include "bench.h"
#include "benchcontent.h"
#include "benchmarks/engine/benchframes.h"
#include "engine/frame/frameint.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include <algorithm>
#include <chrono>
#include <vector>

BENCH(SkillBars) {
    constexpr u32 BARS = 8, SLOTS = 8, FRAMES = 400;
    constexpr f32 STEP = 0.016f, SIDE = 56;
    constexpr f64 TARGET = 1e-3;  // 1/16 of a frame
    BenchContent content;
    BenchFramesStart();
    // Each of the 64 images gets its own child number and place. Image 10 is in column 2 of row 1,
    // at (112, 56).
    for (u32 i = 0; i < BARS * SLOTS; ++i) {
        const FrameId image =
            FrameCreate(FRAME_ROOT, GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS, i, GmSkillImageProc);
        FrameSetRect(image, {SIDE * static_cast<f32>(i % SLOTS), SIDE * static_cast<f32>(i / SLOTS)},
                     {SIDE, SIDE});
        // The skills 1 to 60 are used in turn, and image 60 starts again with 1.
        GmSkillImageSetSkill(image, 1 + i % 60);
        GmSkillImageSetKey(image, '1' + i % SLOTS);
        GmSkillImageSetShowReady(image, true);
        // Of the 64 images, 16 recharge, 16 charge, 8 are pending and 24 have none of these, so
        // different animations run side by side.
        if (i % 4 == 0) GmSkillImageSetRecharge(image, {1000, 1000});
        if (i % 4 == 1) GmSkillImageSetCharge(image, 50, 100);
        if (i % 8 == 2) GmSkillImageSetPending(image, true);
    }
    std::vector<f64> times;
    for (u32 i = 0; i < FRAMES; ++i) {
        const auto start = std::chrono::steady_clock::now();
        FrameBroadcastSystem<FrameMsgTime>({STEP, STEP});
        FrameLayoutPass();
        FrameContentUpdate(STEP);
        times.push_back(std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
        // Outside the measured time, after the frame's work is done.
        FrameRecycleIds();
    }
    std::ranges::sort(times);
    // Element 380 of the 400 sorted times is reported, so only 19 frames were slower. An average
    // would hide such slow frames.
    BenchReport("skill_bar_pictures_per_second", 1 / times[FRAMES * 95 / 100], 1 / TARGET, 1);
}
