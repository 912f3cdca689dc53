// A faked second monitor, faster and larger, beside the first one or instead of it.
#include "base/os/input/osinput.h"
#include "engine/gr/core/grdev.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/player.h"
#include <SDL.h>

static bool s_isOnSecond;       // the window is on the second monitor
static bool s_isFirstReplaced;  // the first monitor was replaced by the larger one

// These replace SDL's functions.
extern "C" int SDL_GetWindowDisplayIndex(SDL_Window *) { return s_isOnSecond; }
extern "C" int SDL_GetDisplayBounds(int display, SDL_Rect * rect) {
    *rect = display || s_isFirstReplaced ? SDL_Rect{display ? 1024 : 0, 0, 1920, 1200}
                                         : SDL_Rect{0, 0, 1024, 768};
    return 0;
}
extern "C" int SDL_GetDesktopDisplayMode(int display, SDL_DisplayMode * mode) {
    *mode = {.format = 0,
             .w = 0,
             .h = 0,
             .refresh_rate = display || s_isFirstReplaced ? 144 : 60,
             .driverdata = nullptr};
    return 0;
}

static Coord2u FullScreen() {
    const auto get = [](GrMetric metric) { return GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, metric); };
    return {get(GR_METRIC_CX), get(GR_METRIC_CY)};
}

TEST(Monitors, FullScreenSizeFollowsMonitor) {
    Player player;
    const Coord2u chosen = FullScreen();
    const auto checkMonitor = [&] {
        OsInputPostEvent({.type = OS_INPUT_WINDOW_MOVED});
        player.Wait(100);
        const bool isLarge = s_isOnSecond || s_isFirstReplaced;
        EXPECT_EQ(GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_FRAME_RATE_CAP),
                  isLarge ? 162u : 67u);
        EXPECT_EQ(FullScreen(), isLarge ? (Coord2u{1920, 1200}) : chosen);
    };
    for (const bool isOnSecond : {true, false}) {
        s_isOnSecond = isOnSecond;
        checkMonitor();
    }
    for (const bool isFirstReplaced : {true, false}) {
        s_isFirstReplaced = isFirstReplaced;
        checkMonitor();
    }
}

// A size is only stored if it differs from the monitor's.
TEST(Monitors, DesktopSizeIsNotStored) {
    Player player;
    for (const Coord2u size : {Coord2u{800, 600}, Coord2u{1024, 768}}) {
        GrDeviceSetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CX, size.x);
        GrDeviceSetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_CY, size.y);
        GrDeviceSetMode(nullptr, GR_MODE_FULL_SCREEN);
        player.Wait(100);
        EXPECT_EQ(PrefGetValue(PREF_VALUE_SCREEN_SIZE_X), size.x == 1024 ? 0 : size.x);
    }
}

TEST(FrameRate, IsAtLeast60) {
    Player player;
    constexpr u32 INACTIVE = 60, ACTIVE = 0;
    for (const u32 requestedRate : {INACTIVE, ACTIVE}) {
        const u32 rate = UiCalcFrameRate(requestedRate);
        EXPECT_TRUE(!rate || rate >= 60) << rate;
    }
}
