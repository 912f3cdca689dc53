// Who has no graphics card sees the town by the processor alone: with everything turned down it still moves.
#include "bench.h"
#include "benchgame.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "engine/model/post/postproc.h"
#include "qv/agentview/avapi.h"
#include "testlib/player/undrawn.h"
#include <chrono>

static void TurnDown() {  // as the options' lowest quality does
    for (const u32 mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN}) {
        GrDeviceSetParam(nullptr, mode, GR_METRIC_TEXTURE_DETAIL, 1);
        GrDeviceSetParam(nullptr, mode, GR_METRIC_SHADER_LEVEL, 1);
        GrDeviceSetParam(nullptr, mode, GR_METRIC_ANISOTROPIC, 0);
    }
    MapSetPref(MAP_PREF_TEX_QUALITY, 1);
    MapSetPref(MAP_PREF_REFLECTIONS, 0);
    AvPrefSet(AV_PREF_SHADOWS, 1);
    PostProcDisable();
    MapApplyTerrainPrefs();
}

BENCH(Software) {
    constexpr u32 FRAMES = 40;
    constexpr f64 WANTED_RATE = 20;
    Player player;
    EnterTown(player);
    TurnDown();
    UndrawnSet(false);
    const auto frames = [&] {
        const auto start = std::chrono::steady_clock::now();
        for (u32 i = 0; i < FRAMES; ++i) player.OneFrame();
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    frames();
    BenchReport("town_software_frames_per_s", FRAMES / frames(), WANTED_RATE, 1);
}
