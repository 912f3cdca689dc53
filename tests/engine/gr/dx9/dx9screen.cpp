// Tests of windows on a screen with a window manager and another process: focus, full screen, dragging and resizing.
#include "base/os/dialog/osdialog.h"
#include "base/os/input/osinput.h"
#include "dx9fixture.h"
#include "testlib/screen.h"
#include <atomic>
#include <csignal>
#include <optional>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// Runs the back end in a real window next to a window manager and a second process, and checks
// what can be seen on the screen. DrawFrame stands in for the event loop of the game: it
// dispatches waiting messages, passes on the settings that have changed, and draws a frame of a
// single colour. Tests send input through xdotool or the host layer and then wait with a helper
// that keeps drawing frames until focus, sizes or pixels are as expected. Dx9LifetimeTest follows
// one window from opening to closing, and can do so without a screen, because it also reads each
// frame back through a capture record.
HWindow WindowGetFocus();  // from the host layer

// A window of another process. Create it before this process has threads.
class OtherProcess {
public:
    OtherProcess() {
        m_process = fork();
        // In the parent, fork returns the id of the child, and the constructor is finished. The
        // child gets 0 and stays in the message loop below, so it never returns into the code of
        // the test.
        if (m_process) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // ends it even if the test crashes
        // The window covers (700, 500) to (1000, 700). The tests look at its centre, (850, 600),
        // to see whether it is in front.
        HostWindowCreate(
            {u"Other", HOST_WINDOW_DIALOG, {700, 500, 1000, 700}, true, true, PaintWhite, nullptr});
        for (HostMessage message;; HostMessageDispatch(message)) HostMessageWait(&message);
    }
    // The child has no way out of its loop, so it is killed. Waiting for it afterwards removes its
    // entry from the process table.
    ~OtherProcess() {
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }

private:
    static iptr PaintWhite(HWindow window, u32 message, uptr wparam, iptr lparam) {
        // Three bytes for each of the 300 x 200 pixels, which makes the 900 bytes per row passed
        // below.
        static const std::vector<u8> white(300 * 200 * 3, 0xFF);
        if (message == WM_PAINT) HostWindowDraw(window, white.data(), 300, 200, 900);
        return HostWindowDefaultProc(window, message, wparam, lparam);
    }

    pid_t m_process;
};

class Dx9ScreenTest : public ::testing::Test {
protected:
    // The other window must be visible before the game opens its own, since the tests start from a
    // screen with both.
    void SetUp() override {
        ASSERT_TRUE(screen.IsRunning());
        ASSERT_TRUE(TestUntil([&] { return Pixel(850, 600) == 0xFFFFFFFF; }))
            << "the other program shows itself";
        Start();
    }
    // Also called by a test that has stopped the core, so it fetches the handle of the new window
    // each time.
    void Start() {
        ASSERT_TRUE(core.Start(320, 200));
        commands.Add<DdiCmdGetWindow>()->window = &window;
        core.Execute(&commands);
    }
    // One iteration of the event loop: messages, changed settings, and a frame.
    void DrawFrame() {
        HostMessage message;
        while (HostMessageTake(&message)) HostMessageDispatch(message);
        // Takes the bits and clears them in one step, so a change is applied once. This comes
        // after the messages, so what their handlers change already takes effect in this frame.
        if (const u32 dirty = std::exchange(core.dirty, 0))
            commands.Add<DdiCmdApplyParameters>()->dirty = dirty;
        DdiCmdClear * clear = commands.Add<DdiCmdClear>();
        clear->flags = DDI_CLEAR_COLOR;
        clear->color = COLOR;
        commands.Add<DdiCmdEndFrame>();
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
    }
    // Draws a frame before each check. Without that, the messages of the window would not be
    // handled while waiting, and the condition could not come true.
    bool WaitUntil(const std::function<bool()> & condition) {
        return TestUntil([&] {
            DrawFrame();
            return condition();
        });
    }
    // Repeats the request until the window has the focus, because a busy window manager may ignore it.
    bool IsActive() const {
        if (WindowGetFocus() != window) HostWindowActivate(window);
        return WindowGetFocus() == window;
    }
    // Keeps Alt pressed until the window manager handles its release.
    void SwitchProgram() const {
        screen.RunXdotool("keydown alt key Tab");
        screen.RunXdotool("keyup alt");
    }
    u32 Pixel(i32 x, i32 y) const { return screen.Capture({x, y, x + 1, y + 1})[0]; }
    bool IsFrameVisibleAt(i32 x, i32 y) const { return Pixel(x, y) == COLOR; }
    // The first two points lie near opposite corners of a screen of 1280 x 800, and the third is
    // where the other window would show through. On a screen of another size, a test must choose
    // its own points.
    bool CoversScreen() const {
        return IsFrameVisibleAt(2, 2) && IsFrameVisibleAt(1277, 797) && IsFrameVisibleAt(850, 600);
    }
    bool FrameFitsWindow() const {  // the frame fills the window and, except in full screen, has its size
        const auto * context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
        // The right and bottom edges are exclusive and the positions are those of the screen, so
        // the points below lie just inside two opposite corners.
        const HostRect client = HostWindowGetClient(window);
        const D3DSURFACE_DESC & back = context->backBufferDesc;
        // In full screen the frame may be smaller than the window and is scaled up, so the sizes
        // are compared only in a window.
        const bool full = context->devMode == GR_MODE_FULL_SCREEN;
        return (full || (static_cast<i32>(back.Width) == client.Width() &&
                         static_cast<i32>(back.Height) == client.Height())) &&
               IsFrameVisibleAt(client.left + 1, client.top + 1) &&
               IsFrameVisibleAt(client.right - 2, client.bottom - 2);
    }

    // Differs from the white of the other window. The alpha byte is set because Pixel compares all
    // 32 bits.
    static constexpr u32 COLOR = 0xFF2060A0;
    // The order of the members is the order of their construction: the screen must exist before
    // the other process opens a window on it, and the fork must come before the core can start
    // threads. Destruction runs the other way.
    const TestScreen screen;
    const OtherProcess other;
    FakeCore core;
    Commands commands;
    HWindow window = nullptr;
};

TEST_F(Dx9ScreenTest, FullScreenSurvivesSwitchingWindows) {
    // Kept for the comparison at the end, which fails if full screen has changed the mode of the
    // desktop.
    const HostRect monitor = HostMonitorPrimary().rect;
    ASSERT_TRUE(WaitUntil([&] { return IsActive(); }));
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(WaitUntil([&] { return CoversScreen(); })) << "the picture is scaled to the whole screen";
    for (u32 round = 0; round < 3; round++) {
        SwitchProgram();
        ASSERT_TRUE(WaitUntil([&] { return WindowGetFocus() != window; })) << round;
        ASSERT_TRUE(WaitUntil([&] { return !IsFrameVisibleAt(850, 600); })) << "the other window can be seen";
        screen.RunXdotool("mousemove 1270 790");
        EXPECT_EQ(HostMouseGetPosition(), (Coord2i{1270, 790})) << "the pointer is free";
        SwitchProgram();
        ASSERT_TRUE(WaitUntil([&] { return WindowGetFocus() == window && CoversScreen(); })) << round;
    }
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(WaitUntil([&] { return !IsFrameVisibleAt(2, 2); })) << "a window again";
    EXPECT_EQ(HostWindowGetClient(window).Width(), 320);
    EXPECT_EQ(HostMonitorPrimary().rect, monitor) << "the desktop's mode is its own";
}

// The game does not react while a dialog is open. A click next to the dialog must not hide it behind the game.
TEST_F(Dx9ScreenTest, DialogStaysInFrontOfTheGame) {
    ASSERT_TRUE(WaitUntil([&] { return IsActive(); }));
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(WaitUntil([&] { return CoversScreen(); }));
    // Empties the queue of events from before the dialog, such as the keys for full screen, so
    // that the loop at the end sees only later ones. The receiver has to free the extra data of an
    // event.
    OsInputEvent event;
    while (OsInputGetEvent(&event)) MemFree(event.extra);

    std::atomic<bool> isAnswered = false;
    // OsConfirmBox does not return until the dialog is closed, so the input has to come from a
    // second thread.
    std::thread player([&] {
        screen.WaitForActiveWindow("Question");
        // The point belongs to the game, which covers the screen. The dialog must become the
        // active window again after this click.
        screen.RunXdotool("mousemove 1270 790 click 1");
        screen.WaitForActiveWindow("Question");
        HostMessagePost(window, WM_KEYDOWN, VK_RETURN, 0);  // typed before the dialog had the focus again
        EXPECT_TRUE(TestUntil([&] { return isAnswered.load(); })) << "the dialog gets what is typed";
        // Closes a dialog that has not taken the key. Otherwise the main thread would stay in
        // OsConfirmBox and the test would hang instead of failing.
        OsDialogEndAll();
    });
    EXPECT_TRUE(OsConfirmBox("Question", "Shall it go on?", "Yes", "No"));
    // Must be set before the join, because the other thread waits for it. It is atomic because two
    // threads use it.
    isAnswered = true;
    player.join();
    while (OsInputGetEvent(&event)) {
        EXPECT_NE(event.type, OS_INPUT_BUTTON_DOWN) << "the click was not meant for the game";
        EXPECT_NE(event.type, OS_INPUT_KEY_DOWN);
        MemFree(event.extra);
    }
}

// If the player leaves the program during a drag, the cursor must be free, also after returning.
TEST_F(Dx9ScreenTest, LosingFocusEndsDrag) {
    HostRect client;
    ASSERT_TRUE(WaitUntil([&] {
        // Read again for every attempt, since the window manager may still move the window. The
        // last value is used for the position of the click.
        client = HostWindowGetClient(window);
        return IsActive() && IsFrameVisibleAt(client.left + 9, client.top + 9);
    }));
    const std::string position = std::to_string(client.left + 9) + " " + std::to_string(client.top + 9);
    screen.RunXdotool("mousemove " + position + " mousedown 1");
    // Capture and lock are what the game holds during a drag. They are given back only after the
    // focus has been lost and regained, so the back end has to deal with them in between.
    HostMouseCapture(window);
    OsMouseLock();
    DrawFrame();
    screen.RunXdotool("mouseup 1");
    SwitchProgram();
    ASSERT_TRUE(WaitUntil([&] { return WindowGetFocus() != window; }));
    SwitchProgram();
    ASSERT_TRUE(WaitUntil([&] { return WindowGetFocus() == window; }));
    HostMouseCapture(nullptr);
    OsMouseUnlock();
    HostMouseGetPosition();  // waits until the cursor is released
    DrawFrame();
    // The point lies in the other window. Its click can take the focus only if the pointer is able
    // to leave the game.
    screen.RunXdotool("mousemove 850 600 click 1");
    EXPECT_TRUE(WaitUntil([&] { return WindowGetFocus() != window; })) << "the other program gets the click";
}

// The player resizes the window while the program renders. In the end, the frame must have exactly the window's size.
TEST_F(Dx9ScreenTest, FrameSizeFollowsTheWindow) {
    TestRandom random;
    ASSERT_TRUE(WaitUntil([&] { return IsActive() && FrameFitsWindow(); }));
    // With getactivewindow, xdotool applies the command that follows to the active window. Each
    // round therefore ends by waiting until the game is active.
    const std::string active = "getactivewindow ";
    for (u32 round = 0; round < 16; round++) {
        const u32 action = random.Below(4);
        const i32 width = 200 + static_cast<i32>(random.Below(600)),
                  height = 150 + static_cast<i32>(random.Below(400));
        const std::string size = std::to_string(width) + " " + std::to_string(height);
        if (action == 0) screen.RunXdotool(active + "windowsize " + size);
        if (action == 1)
            screen.RunXdotool(active + "windowmove " + std::to_string(width / 4) + " " +
                              std::to_string(height / 4));
        // Nothing switches back at the end of a round, so the following actions happen in full
        // screen until this one is drawn again.
        if (action == 2) screen.RunXdotool("key alt+Return");
        if (action == 3) {
            HostWindowMinimize(window);
            DrawFrame();
            HostWindowRestore(window);
        }
        // Some frames are drawn before the check, because the state before the action may still
        // fit and would end the wait too early.
        for (u32 i = 0; i < 5; i++) DrawFrame();
        ASSERT_TRUE(WaitUntil([&] { return IsActive() && FrameFitsWindow(); })) << round << ": " << action;
    }
}

// The player resizes the window while the program is about to restore its previous size.
TEST_F(Dx9ScreenTest, FrameFitsAfterResizeDuringModeChange) {
    ASSERT_TRUE(WaitUntil([&] { return IsActive(); }));
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(WaitUntil([&] { return CoversScreen(); }));
    // The hook resizes the window in the middle of the reset that leaves full screen. The wait
    // below ends when the hook has been emptied, and only then is the fit checked.
    core.onReset = [&] { screen.RunXdotool("getactivewindow windowsize 500 400"); };
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(WaitUntil([&] { return !core.onReset; }));
    EXPECT_TRUE(WaitUntil([&] { return FrameFitsWindow(); }));
}

// The desktop resolution changes, for example when the window of a virtual machine is resized.
TEST_F(Dx9ScreenTest, DesktopResolutionChanges) {
    ASSERT_TRUE(WaitUntil([&] { return IsActive(); }));
    // Larger than the resolution of 800 x 480 that follows, so the window has to shrink.
    screen.RunXdotool("getactivewindow windowsize 1000 700");
    ASSERT_TRUE(WaitUntil([&] { return HostWindowGetClient(window).Width() == 1000; }));
    screen.Resize(800, 480);
    EXPECT_TRUE(WaitUntil([&] {
        const HostRect frame = HostWindowGetFrame(window);
        // Allows 10 pixels more than the screen in each direction.
        return frame.Width() <= 810 && frame.Height() <= 490 && HostMonitorPrimary().rect.Width() == 800;
    })) << "the window fits again";
    screen.RunXdotool("key alt+Return");
    // These points lie near the corners of the smaller screen; CoversScreen would look outside it.
    EXPECT_TRUE(WaitUntil([&] { return IsFrameVisibleAt(2, 2) && IsFrameVisibleAt(797, 477); }));
    screen.Resize(1280, 800);
    EXPECT_TRUE(WaitUntil([&] { return CoversScreen(); }));
    EXPECT_TRUE(WaitUntil([&] {
        // Starts from a fixed point each time, so repeated attempts do not add up: 100 + 1000 and
        // 100 + 600 give (1100, 700). That lies outside the earlier 800 x 480, where a pointer
        // still confined to the old area could not go.
        screen.RunXdotool("mousemove 100 100 mousemove_relative 1000 600");
        return HostMouseGetPosition() == Coord2i{1100, 700};
    })) << "the pointer reaches all of it";
    screen.RunXdotool("key alt+Return");
    EXPECT_TRUE(WaitUntil([&] { return !IsFrameVisibleAt(1277, 797); }));
    screen.RunXdotool("key alt+Return");
    EXPECT_TRUE(WaitUntil([&] { return CoversScreen(); })) << "not only what the desktop was";
}

TEST_F(Dx9ScreenTest, TitleBarStaysOnScreen) {
    const auto setBorderless = [&](u32 kind) {
        core.metrics[{GR_MODE_WINDOWED, GR_METRIC_BORDERLESS}] = kind;
        // Only marks the settings as changed; the next DrawFrame applies them.
        core.dirty = DDI_DIRTY_BORDERLESS | DDI_DIRTY_DIMS | DDI_DIRTY_WINDOW_POSITION;
    };
    // The distance from the top of the frame to the top of the client area, which is 0 for a
    // window without a title.
    const auto titleHeight = [&] { return HostWindowGetClient(window).top - HostWindowGetFrame(window).top; };
    ASSERT_TRUE(WaitUntil([&] { return titleHeight() > 0; }));
    setBorderless(2);
    ASSERT_TRUE(WaitUntil([&] { return CoversScreen(); }));
    setBorderless(0);
    EXPECT_TRUE(WaitUntil([&] {
        // In the borderless window the picture starts at the top of the screen. If it stayed
        // there, the returning title would lie above the edge, so the picture must move down and
        // (640, 2) must show the title.
        return titleHeight() > 0 && HostWindowGetFrame(window).top == 0 && !IsFrameVisibleAt(640, 2);
    })) << "the title lies at the top, not above it";
}

// The game saves the window's position, and restores it at the next start.
TEST_F(Dx9ScreenTest, WindowPositionIsRestored) {
    core.Stop();
    // Set while the core is stopped, so that the new window opens with these values.
    core.metrics[{GR_MODE_WINDOWED, GR_METRIC_WINDOW_X}] = 150;
    core.metrics[{GR_MODE_WINDOWED, GR_METRIC_WINDOW_Y}] = 120;
    Start();
    EXPECT_TRUE(WaitUntil([&] {
        // The pixels to the left and above must not be the game's, so the position is that of the
        // picture's corner and not of the frame around it. The saved value must still be 120, or
        // the window would wander with every start.
        return IsFrameVisibleAt(150, 120) && !IsFrameVisibleAt(149, 120) && !IsFrameVisibleAt(150, 119) &&
               core.metrics[{GR_MODE_WINDOWED, GR_METRIC_WINDOW_Y}] == 120;
    }));
}

// The cursor's image is not a resource of the device.
TEST_F(Dx9ScreenTest, CursorSurvivesReset) {
    commands.Add<DdiCmdCursor>()->texture = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888);
    // The cursor is already recorded when DrawFrame adds this change, so it is set first and then
    // has to survive the reset in the same run.
    core.dirty = DDI_DIRTY_MULTISAMPLE;
    DrawFrame();
    EXPECT_TRUE(static_cast<DxDeviceContext *>(HostWindowGetData(window))->cursor);
}

// The complete lifetime of a window on the real device, with and without a screen.
class Dx9LifetimeTest : public ::testing::TestWithParam<bool> {
protected:
    // Stays all zero if no picture was captured, which the test uses to recognise a lost device.
    struct FrameInfo {
        Coord2u dims;
        u32 color;
    };
    // Waits until a frame with a new colour is visible in this size.
    bool Draws(const Coord2u & dims) {
        // A new colour for every call, so a frame from before the change cannot pass. The first
        // call uses 0xFF203040, and the sixth and last in the test 0xFF708090.
        m_color += 0x101010;
        return TestUntil([&] {
            const FrameInfo frame = DrawFrame();
            const HostRect client = HostWindowGetClient(window);
            // The very last pixel of the client area, which has the new colour only if the picture
            // reaches the full size. Without a screen, the captured frame alone decides.
            const HostRect corner = {client.right - 1, client.bottom - 1, client.right, client.bottom};
            return frame.dims == dims && frame.color == m_color &&
                   (!screen || screen->Capture(corner)[0] == m_color);
        });
    }
    FrameInfo DrawFrame() {
        for (HostMessage message; HostMessageTake(&message);) HostMessageDispatch(message);
        if (const u32 dirty = std::exchange(core.dirty, 0))
            commands.Add<DdiCmdApplyParameters>()->dirty = dirty;
        DdiCmdClear * clear = commands.Add<DdiCmdClear>();
        clear->flags = DDI_CLEAR_COLOR;
        clear->color = m_color;
        FrameInfo frame = {};
        DdiCmdCaptureFrame * capture = commands.Add<DdiCmdCaptureFrame>();
        // Points to a local variable, which is fine because the commands are executed before this
        // function returns.
        capture->destBits = &frame;
        capture->proc = [](void * dest, GrFormat, const Coord2u &, const void * bits, GrFormat,
                           const Coord2u & dims, u32) {
            // Takes the size and the first pixel. The alpha byte is set because the colour is
            // compared with all 32 bits.
            if (bits) *static_cast<FrameInfo *>(dest) = {dims, MemLoad<u32>(bits) | 0xFF000000};
        };
        commands.Add<DdiCmdEndFrame>();
        // The result is not checked, because the test also draws frames while the device is lost.
        core.Execute(&commands);
        return frame;
    }
    void RequestSize(const Coord2u & dims) {
        // Changes the size of the current mode alone. That is why the test expects 320 x 200 in
        // full screen although the window has been resized to 400 x 300.
        core.metrics[{core.mode, GR_METRIC_CX}] = dims.x;
        core.metrics[{core.mode, GR_METRIC_CY}] = dims.y;
        core.dirty |= DDI_DIRTY_DIMS;
    }

    std::optional<TestScreen> screen;
    FakeCore core;
    Commands commands;
    HWindow window = nullptr;

private:
    u32 m_color = 0xFF102030;
};

TEST_P(Dx9LifetimeTest, WindowFromOpeningToClosing) {
    // The choice between a real screen and the offscreen driver must be made before the core
    // starts. The cast gives both branches the type void.
    GetParam() ? void(screen.emplace()) : TestUseOffscreenDriver();
    ASSERT_TRUE(core.Start(320, 200));
    commands.Add<DdiCmdGetWindow>()->window = &window;
    core.Execute(&commands);
    auto * context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
    ASSERT_TRUE(Draws({320, 200})) << "opened";
    RequestSize({400, 300});
    ASSERT_TRUE(Draws({400, 300})) << "resized";
    HostWindowMinimize(window);
    DrawFrame();
    HostWindowRestore(window);
    ASSERT_TRUE(Draws({400, 300})) << "minimised and back";
    // Sent straight to the window, since without a screen there is nothing that could press keys.
    HostMessageSend(window, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD);
    ASSERT_TRUE(Draws({320, 200})) << "full screen";
    HostMessageSend(window, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD);
    ASSERT_TRUE(Draws({400, 300})) << "a window again";

    // While a surface prevents the reset, the device stays lost.
    IDirect3DSurface9 * obstacle = nullptr;
    // Direct3D 9 refuses to reset a device while such a surface exists, because render targets lie
    // in the default pool. The change of size below needs a reset.
    ASSERT_EQ(context->device->CreateRenderTarget(8, 8, D3DFMT_X8R8G8B8, D3DMULTISAMPLE_NONE, 0, &obstacle),
              D3D_OK);
    RequestSize({360, 240});
    for (u32 i = 0; i < 3; i++) EXPECT_EQ(DrawFrame().dims.x, 0u);
    EXPECT_TRUE(context->devLost);
    // Starts a frame while the device is still lost. The surface is released after that, so the
    // next capture ends a frame whose beginning is missing and must deliver nothing.
    commands.Add<DdiCmdClear>();
    core.Execute(&commands);
    obstacle->Release();
    EXPECT_EQ(DrawFrame().dims.x, 0u) << "it was begun without a device: half a picture is none";
    ASSERT_TRUE(Draws({360, 240})) << "found again";

    // The message is only posted, so it is handled when DrawFrame empties the queue. The second
    // frame shows that drawing goes on without trouble after the request to close.
    HostMessagePost(window, WM_CLOSE, 0, 0);
    for (u32 i = 0; i < 2; i++) DrawFrame();
    EXPECT_FALSE(HostWindowExists(window));
}
INSTANTIATE_TEST_SUITE_P(, Dx9LifetimeTest, ::testing::Bool(),
                         [](const auto & info) { return info.param ? "OnAScreen" : "Offscreen"; });
