// A faked second monitor, faster and larger, beside the first one or instead of it.
#include "base/os/input/osinput.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/gr/core/grdev.h"
#include "host/window/window.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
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

static int s_switchedRate;  // 0: the monitor has the desktop's refresh rate
extern "C" int SDL_GetCurrentDisplayMode(int display, SDL_DisplayMode * mode) {
    SDL_GetDesktopDisplayMode(display, mode);
    if (s_switchedRate) mode->refresh_rate = s_switchedRate;
    return 0;
}
static constexpr SDL_DisplayMode MODES[] = {
    {0, 1024, 768, 75, nullptr}, {0, 1024, 768, 60, nullptr}, {0, 800, 600, 60, nullptr}};
extern "C" int SDL_GetNumDisplayModes(int) { return std::size(MODES); }
extern "C" int SDL_GetDisplayMode(int, int index, SDL_DisplayMode * mode) {
    *mode = MODES[index];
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

TEST(Monitors, UnconfirmedRefreshRateIsReverted) {
    Player player;
    const auto check = [](u32 rate) {
        EXPECT_EQ(GrDeviceGetParam(nullptr, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE), rate);
        EXPECT_EQ(PrefGetValue(PREF_VALUE_REFRESH), rate);
    };
    FrameBroadcast(OptionsOpen{});
    player.Click("Graphics");
    EXPECT_FALSE(FrameIsEnabled(player.Find("DropRefresh"))) << "the window does not change it";
    player.ChooseInList("DropResolution", "Full screen, 1024 x 768");
    player.Click("Keep");
    check(0);
    player.ChooseInList("DropRefresh", "75 Hz");  // the monitor refuses
    player.Click("OK");
    check(0);
    s_switchedRate = 75;
    player.ChooseInList("DropRefresh", "75 Hz");
    check(75);
    player.TakeScreenshot("options_refresh");
    player.Wait(16000);
    check(0);
    EXPECT_EQ(CtlDropListGetSelection(player.Find("DropRefresh")), 0u);
    s_switchedRate = 0;
    player.ChooseInList("DropRefresh", "60 Hz");
    player.Click("Keep");
    player.Wait(16000);
    check(60);
    player.ChooseInList("DropResolution", "Full screen, 800 x 600");
    check(0);
    player.Wait(16000);
    check(60);
}

TEST(Monitors, OnlyNewDisplayModeMovesWindow) {
    Player player;
    const HWindow window = GrDeviceGetWindow(nullptr);
    const HostRect monitor = HostMonitorPrimary().rect, draggedTo = {100, 60, 1124, 828};
    HostWindowMove(window, draggedTo);
    FrameBroadcast(OptionsOpen{});
    player.Click("Graphics");
    player.ChooseInList("DropMultiSample", "2x");
    EXPECT_EQ(GrDeviceGetMetric(nullptr, GR_METRIC_MULTISAMPLE), 1u);
    EXPECT_EQ(HostWindowGetClient(window), draggedTo);
    player.ChooseInList("DropResolution", "Borderless full screen");
    EXPECT_EQ(HostWindowGetClient(window), monitor);
}

TEST(Monitors, RestoreButtonKeepsWindowSize) {
    Player player;
    const HWindow window = GrDeviceGetWindow(nullptr);
    HostWindowMove(window, {100, 60, 900, 660});
    player.Wait(100);
    FrameBroadcast(OptionsOpen{});
    player.Click("Graphics");
    player.ChooseInList("DropResolution", "Borderless full screen");
    player.Wait(100);
    player.Click("BtnRestore");
    player.Wait(100);
    EXPECT_EQ(HostWindowGetClient(window).Width(), 800);
    EXPECT_EQ(HostWindowGetClient(window).Height(), 600);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_WINDOW_SIZE_X), 800u);
}

TEST(FrameRate, IsAtLeast60) {
    Player player;
    constexpr u32 INACTIVE = 60, ACTIVE = 0;
    for (const u32 requestedRate : {INACTIVE, ACTIVE}) {
        const u32 rate = UiCalcFrameRate(requestedRate);
        EXPECT_TRUE(!rate || rate >= 60) << rate;
    }
}
