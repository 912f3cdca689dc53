#include "bench.h"
#include "engine/benchframes.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/skilllist/gmskilllist.h"
#include <algorithm>
#include <chrono>

// Opens the deck builder's list with all skills of the game, in at most six frames.
BENCH(SkillList) {
    constexpr f64 TARGET = 6.0 / 60;
    constexpr u32 LEARNED = 1300;
    BenchFramesStart();
    PrefInit();
    TextSetSecurity(CONST_TEXTS, ConstTextGetStringTable());
    f64 best = 1e9;
    for (u32 i = 0; i < 30; ++i) {
        const auto start = std::chrono::steady_clock::now();
        const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, GmSkillListProc);
        FrameSetRect(list, {100, 50}, {600, 500});
        for (u32 skill = 1; skill <= LEARNED; ++skill) GmSkillListAdd(list, {skill});
        FrameLayoutPass();
        FrameContentUpdate(0.016f);
        const std::chrono::duration<f64> passed = std::chrono::steady_clock::now() - start;
        best = std::min(best, passed.count());
        FrameDestroy(list);
        FrameRecycleIds();
    }
    BenchReport("skilllist_1300", 1 / best, 1 / TARGET, 1);
}
