// Tests of the device's window: size, position, modes and cursor.
#include "base/os/input/osinput.h"
#include "dx9fixture.h"
#include <chrono>

class Dx9WindowTest : public Dx9Device {
protected:
    // Applies changed settings, like the core before a frame.
    void ApplySettings(u32 dirty = 0) {
        dirty |= std::exchange(core.dirty, 0);
        if (!dirty) return;
        commands.Add<DdiCmdApplyParameters>()->dirty = dirty;
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
    void PressAltEnter() { HostMessageSend(context->devWindow, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD); }
    void ExpectSameSize(const char * what) {
        const D3DPRESENT_PARAMETERS & device = DeviceRecordGetPresentation();
        const HostRect client = HostWindowGetClient(context->devWindow);
        ASSERT_EQ(device.Windowed, context->devMode == GR_MODE_WINDOWED) << what;
        if (!device.Windowed) return;  // the frame is scaled to the monitor
        ASSERT_EQ(device.BackBufferWidth, static_cast<u32>(client.Width())) << what;
        ASSERT_EQ(device.BackBufferHeight, static_cast<u32>(client.Height())) << what;
    }
};

TEST_F(Dx9WindowTest, BackBufferSizeFollowsTheWindow) {
    TestRandom random;
    for (u32 round = 0; round < 200 && !HasFailure(); round++) {
        const i32 x = static_cast<i32>(random.Below(300)), y = static_cast<i32>(random.Below(200));
        switch (random.Below(41) / 10) {  // minimises rarely, because that is slow
        case 0:
            if (context->devMode != GR_MODE_WINDOWED) break;
            HostWindowMove(context->devWindow, {x, y, x + 100 + static_cast<i32>(random.Below(500)),
                                                y + 100 + static_cast<i32>(random.Below(400))});
            ApplySettings();
            ExpectSameSize("sized by the player");
            break;
        case 1:
            core.metrics[{core.mode, GR_METRIC_CX}] = 64 + random.Below(700);
            core.metrics[{core.mode, GR_METRIC_CY}] = 64 + random.Below(500);
            ApplySettings(DDI_DIRTY_DIMS);
            ExpectSameSize("sized by the settings");
            break;
        case 2:
            PressAltEnter();
            ApplySettings();
            ExpectSameSize("Alt+Enter");
            break;
        case 4:
            HostWindowMinimize(context->devWindow);
            ApplySettings();
            HostWindowRestore(context->devWindow);
            ApplySettings();
            ExpectSameSize("minimised and back");
            break;
        case 3:
            HostMessageSend(context->devWindow, WM_DISPLAYCHANGE, 32, MessagePoint(1024, 768));
            ApplySettings();
            ExpectSameSize("the desktop has changed");
            break;
        }
        commands.Add<DdiCmdEndFrame>();
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
}

TEST_F(Dx9WindowTest, HoldingAltEnterChangesTheModeOnce) {
    PressAltEnter();
    HostMessageSend(context->devWindow, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD | KEY_WAS_DOWN);
    EXPECT_EQ(core.mode, u32{GR_MODE_FULL_SCREEN});
}

// The frame has half the monitor's resolution. The game must get coordinates in pixels of the frame.
TEST_F(Dx9WindowTest, FullScreenMouseCoordinatesAreScaled) {
    const HWindow window = context->devWindow;
    const HostRect monitor = HostMonitorPrimary().rect;
    const Coord2i frameSize = {monitor.Width() / 2, monitor.Height() / 2};
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_CX}] = static_cast<u32>(frameSize.x);
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_CY}] = static_cast<u32>(frameSize.y);
    PressAltEnter();
    const auto takeLastPosition = [] {
        Coord2i position = {};
        for (OsInputEvent event; OsInputGetEvent(&event);) position = {event.x, event.y};
        return position;
    };
    for (const u32 message : {WM_MOUSEMOVE, WM_MOUSEWHEEL}) {
        HostMessageSend(window, message, 0, MessagePoint(200, 100));
        EXPECT_EQ(takeLastPosition(), (Coord2i{100, 50})) << message;
    }
    HostWindowMinimize(window);
    HostWindowRestore(window);
    EXPECT_EQ(takeLastPosition(), frameSize) << "its size, when it is back";
    OsMouseLock();
    HostMessageSend(window, WM_MOTION, 0, MessagePoint(1, -1));
    EXPECT_EQ(takeLastPosition(), (Coord2i{1, -1})) << "the smallest way still turns the view";
}

TEST_F(Dx9WindowTest, SettingsAreDeferredWhileMinimised) {
    HostWindowMinimize(context->devWindow);
    core.mode = GR_MODE_FULL_SCREEN;
    ApplySettings(DDI_DIRTY_MODE);
    EXPECT_TRUE(DeviceRecordGetPresentation().Windowed);
    HostWindowRestore(context->devWindow);
    EXPECT_FALSE(DeviceRecordGetPresentation().Windowed);
    EXPECT_EQ(HostWindowGetClient(context->devWindow), HostMonitorPrimary().rect);
}

TEST_F(Dx9WindowTest, BorderlessModesFillTheMonitor) {
    const HostMonitor monitor = HostMonitorPrimary();
    for (const u32 border : {1u, 2u}) {
        core.metrics[{core.mode, GR_METRIC_BORDERLESS}] = border;
        ApplySettings(DDI_DIRTY_DIMS);
        EXPECT_EQ(HostWindowGetClient(context->devWindow), border == 1 ? monitor.workArea : monitor.rect);
        ExpectSameSize("without a frame");
    }
    HostMessageSend(context->devWindow, WM_SYSCOMMAND, SC_MAXIMIZE, 0);
    EXPECT_EQ(core.mode, u32{GR_MODE_FULL_SCREEN});
    ExpectSameSize("by the title bar's button");
}

// The hidden window has the size of the work area, and may keep its size and position when shown without borders.
TEST_F(Dx9WindowTest, ShowingAWindowReportsItsSize) {
    const HostRect work = HostMonitorPrimary().workArea;
    core.metrics[{core.mode, GR_METRIC_BORDERLESS}] = 1;
    ApplySettings(DDI_DIRTY_DIMS);
    const GrMode shown = core.mode;
    for (const i32 offset : {0, 32}) {
        core.mode = GR_MODE_HIDDEN;
        ApplySettings(DDI_DIRTY_MODE);
        HostWindowMove(context->devWindow, {work.left + offset, work.top, work.right + offset, work.bottom});
        OsInputEvent event;
        while (OsInputGetEvent(&event)) {
        }
        core.mode = shown;
        ApplySettings(DDI_DIRTY_MODE);
        Coord2i size = {};
        while (OsInputGetEvent(&event))
            if (event.type == OS_INPUT_WINDOW_SIZE) size = {event.x, event.y};
        EXPECT_EQ(size, (Coord2i{work.Width(), work.Height()})) << offset;
    }
}

TEST_F(Dx9WindowTest, MovingNeedsNoReset) {
    const u32 resets = core.resets;
    HostRect clients[2];
    for (u32 i = 0; i < 2; i++) {
        core.metrics[{core.mode, GR_METRIC_WINDOW_X}] = 100 + 30 * i;
        core.metrics[{core.mode, GR_METRIC_WINDOW_Y}] = 100 + 20 * i;
        ApplySettings(DDI_DIRTY_WINDOW_POSITION);
        clients[i] = HostWindowGetClient(context->devWindow);
    }
    EXPECT_EQ(clients[1].left - clients[0].left, 30);
    EXPECT_EQ(clients[1].top - clients[0].top, 20);
    EXPECT_EQ(core.resets, resets);
    ExpectSameSize("moved by the settings");
}

// The window's messages have old positions, because the player continues to drag it.
TEST_F(Dx9WindowTest, DraggedWindowIsNotMovedBack) {
    const HWindow window = context->devWindow;
    HostWindowMove(window, {100, 100, 500, 400});
    ApplySettings();
    const HostRect dragged = HostWindowGetClient(window);
    HostMessageSend(window, WM_MOVE, 0, MessagePoint(dragged.left - 7, dragged.top));
    HostMessageSend(window, WM_SIZE, SIZE_RESTORED, MessagePoint(dragged.Width() - 9, dragged.Height()));
    ApplySettings(DDI_DIRTY_FRAME_RATE_CAP);  // any setting
    EXPECT_EQ(HostWindowGetClient(window), dragged);
}

TEST_F(Dx9WindowTest, ResizeDuringAnUpdateIsKept) {
    // The update creates the cursor after moving the window.
    const u32 art = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888);
    bool isResized = true;
    core.textures[art].pixel = [&](u32, u32, u32) {
        if (!std::exchange(isResized, true)) HostWindowMove(context->devWindow, {100, 100, 700, 500});
        return 0u;
    };
    commands.Add<DdiCmdCursor>()->texture = art;
    ApplySettings(DDI_DIRTY_DIMS);
    isResized = false;
    core.metrics[{core.mode, GR_METRIC_CX}] = 300;
    ApplySettings(DDI_DIRTY_DIMS);
    ApplySettings();
    EXPECT_GT(HostWindowGetClient(context->devWindow).Width(), 500);
    ExpectSameSize("the player pulls on");
}

TEST_F(Dx9WindowTest, WindowPositionIsRestoredUnlessMonitorIsMissing) {
    const HostRect work = HostMonitorPrimary().workArea;
    const i32 partlyVisible = work.right - 100, offScreen = work.right + 500;
    for (const i32 x : {partlyVisible, offScreen}) {
        const GrMode shown = std::exchange(core.mode, GR_MODE_HIDDEN);
        ApplySettings(DDI_DIRTY_MODE);
        core.mode = shown;
        core.metrics[{shown, GR_METRIC_WINDOW_X}] = static_cast<u32>(x);
        core.metrics[{shown, GR_METRIC_WINDOW_Y}] = static_cast<u32>(work.bottom - 20);
        core.metrics[{shown, GR_METRIC_CX}] = 400;
        core.metrics[{shown, GR_METRIC_CY}] = 300;
        ApplySettings(DDI_DIRTY_MODE);
        const HostRect client = HostWindowGetClient(context->devWindow);
        EXPECT_EQ(client.Width(), 400);
        EXPECT_EQ(client.left, x == offScreen ? work.right - 400 : partlyVisible);
        EXPECT_EQ(client.top, work.bottom - (x == offScreen ? 300 : 20));
    }
}

// A slow machine can only delay frames.
TEST_F(Dx9WindowTest, FrameRateCapIsRespected) {
    core.metrics[{core.mode, GR_METRIC_FRAME_RATE_CAP}] = 50;
    ApplySettings(DDI_DIRTY_FRAME_RATE_CAP);
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < 6; i++) {
        commands.Add<DdiCmdEndFrame>();
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(5 * 18));
}

TEST_F(Dx9WindowTest, GammaChangesTheRamp) {
    core.metrics[{core.mode, GR_METRIC_GAMMA}] = 2 << 16;
    D3DGAMMARAMP first, second;
    for (D3DGAMMARAMP * ramp : {&first, &second}) {
        ApplySettings(DDI_DIRTY_GAMMA);
        context->device->GetGammaRamp(ramp);
    }
    EXPECT_NEAR(first.green[64], 0x8000, 100) << "the root of a quarter";
    EXPECT_EQ(first.red[255] ^ second.red[255], 1) << "never the same twice";
}

// If full screen fails, the previous window mode must be restored.
TEST_F(Dx9WindowTest, FailedModeChangeIsUndone) {
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_COLOR_DEPTH}] = 16;
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE}] = 75;
    DeviceRecordGetAdapter().unsupportedTargetFormats.push_back(D3DFMT_R5G6B5);
    PressAltEnter();
    EXPECT_EQ(context->devMode, u32{GR_MODE_WINDOWED});
    EXPECT_EQ(core.mode, u32{GR_MODE_WINDOWED});
    EXPECT_FALSE(context->devLost);
    EXPECT_EQ((core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE}]), 75u);
    ExpectSameSize("as before");
}

TEST_F(Dx9WindowTest, ClosingTheLastWindowEndsTheProgram) {
    HostMessage message;
    while (HostMessageTake(&message)) {
    }
    commands.Add<DdiCmdDestroyWindow>();
    core.Execute(&commands);
    EXPECT_FALSE(context->devWindow);
    u32 quits = 0;
    while (HostMessageTake(&message)) quits += message.message == WM_QUIT;
    EXPECT_EQ(quits, 1u);
    commands.Add<DdiCmdEndFrame>();
    EXPECT_EQ(core.Execute(&commands), DDI_OK) << "frames without a window are nothing";
}

TEST_F(Dx9WindowTest, CursorImageIsScaled) {
    const u32 art = core.AddTexture({48, 16}, GR_FORMAT_ARGB8888);
    core.textures[art].pixel = [](u32 x, u32, u32) { return x << 26 | 0x123456; };
    commands.Add<DdiCmdCursor>()->texture = art;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(core.textures[art].uploads, 1u);
    core.textures[art].dims = {5000, 5000};
    commands.Add<DdiCmdCursor>()->texture = art;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(core.textures[art].uploads, 1u) << "refused";
}
