// A second monitor, which this machine lacks: a faster and larger one beside the first.
#include "base/os/input/osinput.h"
#include "engine/gr/core/grdev.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/player.h"
#include <SDL.h>

static bool s_isBeside;  // the window is there

// In the place of SDL's.
extern "C" int SDL_GetWindowDisplayIndex(SDL_Window *) { return s_isBeside; }
extern "C" int SDL_GetDisplayBounds(int display, SDL_Rect * rect) {
    *rect = display ? SDL_Rect{1024, 0, 1920, 1200} : SDL_Rect{0, 0, 1024, 768};
    return 0;
}
extern "C" int SDL_GetDesktopDisplayMode(int display, SDL_DisplayMode * mode) {
    *mode = {.format = 0, .w = 0, .h = 0, .refresh_rate = display ? 144 : 60, .driverdata = nullptr};
    return 0;
}

TEST(Monitors, TheGameKeepsToTheOneThatShowsIt) {
    Player player;
    const auto get = [](GrMetric metric) { return GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, metric); };
    const Coord2u chosen = {get(GR_METRIC_CX), get(GR_METRIC_CY)};
    for (const bool isBeside : {true, false}) {
        s_isBeside = isBeside;
        OsInputPostEvent({.type = OS_INPUT_MOVED});
        player.Wait(100);
        EXPECT_EQ(get(GR_METRIC_FRAME_RATE_CAP), isBeside ? 162u : 67u);
        EXPECT_EQ((Coord2u{get(GR_METRIC_CX), get(GR_METRIC_CY)}), isBeside ? (Coord2u{1920, 1200}) : chosen);
    }
}

// Here the processor draws, and other programs need it, too.
TEST(Pace, IsSlowBehindOtherWindows) {
    Player player;
    constexpr u32 INACTIVE = 60, ACTIVE = 0;
    if (!GrDeviceGetMetric(nullptr, GR_METRIC_PCI_DEVICE)) GTEST_SKIP() << "a card draws here";
    EXPECT_EQ(UiGetFrameRate(INACTIVE), 20u);
    const u32 best = UiGetFrameRate(ACTIVE);
    EXPECT_TRUE(!best || best >= 60) << best;
}
