#include "host/window/window.h"
#include "host/system/thread.h"
#include "host/window/programname.h"
#include "testlib/screen.h"
#include <SDL.h>
#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/extensions/Xrandr.h>
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <set>
#include <thread>
#include <utility>

HWindow WindowGetFocus();  // private to src/host/window

// The X server of the tests always has one monitor. These functions replace those of Xrandr, and simulate a second
// monitor, or none.
static RROutput s_monitors[] = {None, 0x7FFFFFF0};
static bool s_isSecondActive, s_isDisconnected;
static Display * s_sdlDisplay;  // SDL's connection to the X server
static int s_selectedEvents;    // the events that SDL has subscribed to

template <class Function>
static Function * FindOriginal(Function *, const char * name) {
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, name));
}

extern "C" void XRRSelectInput(Display * display, ::Window window, int events) {
    s_sdlDisplay = display, s_selectedEvents = events;
    FindOriginal(XRRSelectInput, "XRRSelectInput")(display, window, events);
}
extern "C" XRRScreenResources * XRRGetScreenResourcesCurrent(Display * display, ::Window window) {
    XRRScreenResources * all =
        FindOriginal(XRRGetScreenResourcesCurrent, "XRRGetScreenResourcesCurrent")(display, window);
    s_monitors[0] = all->outputs[0];
    all->outputs = s_monitors, all->noutput = 2;
    return all;
}
extern "C" Atom * XRRListOutputProperties(Display *, RROutput, int * count) {
    *count = 0;
    return nullptr;
}
extern "C" XRROutputInfo * XRRGetOutputInfo(Display * display, XRRScreenResources * all, RROutput output) {
    XRROutputInfo * info = FindOriginal(XRRGetOutputInfo, "XRRGetOutputInfo")(display, all, all->outputs[0]);
    if (s_isDisconnected) info->connection = RR_Disconnected;
    if (output != s_monitors[s_isSecondActive]) info->crtc = None;
    return info;
}

static bool s_refusesNextMode;  // but allows to switch the monitor off
static u32 s_modeChangeCount;
extern "C" Status XRRSetCrtcConfig(Display * display, XRRScreenResources * all, RRCrtc crtc, Time time, int x,
                                   int y, RRMode mode, Rotation rotation, RROutput * outputs, int count) {
    ++s_modeChangeCount;
    if (mode != None && std::exchange(s_refusesNextMode, false)) return RRSetConfigFailed;
    return FindOriginal(XRRSetCrtcConfig, "XRRSetCrtcConfig")(display, all, crtc, time, x, y, mode, rotation,
                                                              outputs, count);
}

namespace {

std::vector<HostMessage> s_received;  // messages of all windows

iptr Procedure(HWindow window, u32 message, uptr wparam, iptr lparam) {
    s_received.push_back({window, message, wparam, lparam});
    return HostWindowDefaultProc(window, message, wparam, lparam);
}

HWindow Create(HostWindowStyle style, const HostRect & frame) {
    return HostWindowCreate({u"Test", style, frame, true, true, Procedure, nullptr});
}

// Returns the last message of this type, or null.
const HostMessage * FindLast(u32 message) {
    for (usize i = s_received.size(); i--;) {
        if (s_received[i].message == message) return &s_received[i];
    }
    return nullptr;
}

u32 CountReceived(u32 message) {
    return static_cast<u32>(std::count_if(s_received.begin(), s_received.end(),
                                          [&](const HostMessage & m) { return m.message == message; }));
}

std::u16string GetTypedText() {
    std::u16string text;
    for (const HostMessage & message : s_received)
        if (message.message == WM_CHAR) text += static_cast<char16_t>(message.wparam);
    return text;
}

// Handles messages until the condition holds.
bool Until(const std::function<bool()> & condition) {
    return TestUntil([&] {
        for (HostMessage message; HostMessageTake(&message);) HostMessageDispatch(message);
        return condition();
    });
}
// Skips focus messages: some versions of SDL also give the focus to offscreen windows.
HostMessage WaitForNonFocusMessage() {
    HostMessage message;
    do HostMessageWait(&message);
    while (message.message == WM_ACTIVATEAPP || message.message == WM_ACTIVATE ||
           message.message == WM_SETFOCUS);
    return message;
}
bool UntilReceived(u32 message) {
    return Until([&] { return FindLast(message); });
}

TEST(Window, CallsDeliverMessagesBeforeReturning) {
    TestUseOffscreenDriver();
    const HWindow window = Create(HOST_WINDOW_FRAMED, {10, 20, 210, 120});
    ASSERT_TRUE(window);
    ASSERT_EQ(s_received.front().message, WM_CREATE);
    s_received.clear();
    HostWindowMove(window, {30, 40, 350, 280});
    ASSERT_EQ(s_received.size(), 2u);
    EXPECT_EQ(s_received[0].message, WM_MOVE);
    EXPECT_EQ(s_received[0].lparam, MessagePoint(30, 40));
    EXPECT_EQ(s_received[1].message, WM_SIZE);
    EXPECT_EQ(s_received[1].lparam, MessagePoint(320, 240));
    HostWindowMove(window, {30, 40, 350, 280});
    EXPECT_EQ(s_received.size(), 2u);  // no messages without a change
    HostWindowDestroy(window);
    EXPECT_EQ(s_received.back().message, WM_DESTROY);
    EXPECT_FALSE(HostWindowExists(window));
    HostMessagePost(window, WM_APP, 0, 0);  // to a destroyed window
    EXPECT_FALSE(HostMessageIsPending());
}

TEST(Window, MessagesAreQueuedForOwnerThread) {
    TestUseOffscreenDriver();
    const HWindow window = Create(HOST_WINDOW_DIALOG, {0, 0, 100, 100});
    std::thread([&] { HostMessagePost(window, WM_APP + 1, 5, 7); }).join();
    HostMessage message = WaitForNonFocusMessage();
    EXPECT_EQ(message.message, WM_APP + 1);
    EXPECT_EQ(message.wparam, 5u);
    HostTimerSet(window, 9, 5);
    for (u32 i = 0; i < 2; ++i) {
        message = WaitForNonFocusMessage();
        EXPECT_EQ(message.message, WM_TIMER);
        EXPECT_EQ(message.wparam, 9u);
    }
    HostWindowDestroy(window);
    HostMessagePostQuit(3);
    message = WaitForNonFocusMessage();
    EXPECT_EQ(message.message, WM_QUIT);
    EXPECT_EQ(message.wparam, 3u);
    EXPECT_FALSE(HostMessageIsPending());
}

TEST(Window, ClipboardDoesNotSplitCharacters) {
    TestUseOffscreenDriver();
    HostClipboardSetText(u"a\u00e9\U0001F600z");
    char16_t text[8];
    EXPECT_EQ(HostClipboardGetText(text, 8), 5u);
    EXPECT_EQ(std::u16string(text), u"a\u00e9\U0001F600z");
    EXPECT_EQ(HostClipboardGetText(text, 4), 5u);
    EXPECT_EQ(std::u16string(text), u"a\u00e9");  // without half of the surrogate pair
}

TEST(Window, KeyMessagesPrecedeTheirText) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    screen.RunXdotool("key a");
    ASSERT_TRUE(UntilReceived(WM_CHAR));
    EXPECT_EQ(FindLast(WM_KEYDOWN)->wparam, 'A');
    EXPECT_EQ(FindLast(WM_KEYDOWN)->lparam >> KEY_SCAN_SHIFT & 0xFF, 0x1E);
    EXPECT_EQ(FindLast(WM_CHAR)->wparam, 'a');
    ASSERT_TRUE(UntilReceived(WM_KEYUP));
    EXPECT_TRUE(FindLast(WM_KEYUP)->lparam & KEY_WAS_DOWN);

    screen.RunXdotool("key Right");
    ASSERT_TRUE(Until([] { return FindLast(WM_KEYDOWN)->wparam == VK_RIGHT; }));
    EXPECT_TRUE(FindLast(WM_KEYDOWN)->lparam & KEY_EXTENDED);

    s_received.clear();
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(UntilReceived(WM_SYSCOMMAND));
    EXPECT_EQ(FindLast(WM_SYSCOMMAND)->wparam, SC_KEYMENU);
    EXPECT_EQ(FindLast(WM_SYSCOMMAND)->lparam, '\r');

    s_received.clear();
    screen.RunXdotool("key --delay 0 alt+f");  // Alt is released before the message is handled
    ASSERT_TRUE(UntilReceived(WM_SYSCHAR));
    screen.RunXdotool("key b");
    ASSERT_TRUE(UntilReceived(WM_CHAR));
    EXPECT_EQ(FindLast(WM_CHAR)->wparam, 'b');
    EXPECT_EQ(CountReceived(WM_CHAR), 1u);

    screen.RunXdotool("keydown shift");
    ASSERT_TRUE(Until([] { return HostKeyIsDown(VK_SHIFT); }));
    screen.RunXdotool("keyup shift");
    ASSERT_TRUE(Until([] { return !HostKeyIsDown(VK_SHIFT); }));
    EXPECT_EQ(HostKeyChar(0x10), 'Q');
    HostWindowDestroy(window);
}

// A window on a screen with accessibility settings for the keyboard (Xkb controls).
class AccessibleScreen : public TestScreen {
public:
    explicit AccessibleScreen(u32 controls) {
        EXPECT_TRUE(UntilReceived(WM_SETFOCUS));
        XkbChangeEnabledControls(m_desktop, XkbUseCoreKbd, controls, controls);
        XSync(m_desktop, False);
    }
    ~AccessibleScreen() {
        XCloseDisplay(m_desktop);
        HostWindowDestroy(m_window);
    }

private:
    const HWindow m_window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    Display * const m_desktop = XOpenDisplay(nullptr);
};

// Five taps of Shift enable sticky keys on some desktops. The game suspends that shortcut, and restores it.
TEST(Window, ShiftTapsDoNotEnableStickyKeys) {
    const AccessibleScreen screen(XkbAccessXKeysMask);
    for (const bool isSuspended : {true, false}) {
        HostStickyKeysSuspend(isSuspended);
        s_received.clear();
        screen.RunXdotool("key shift shift shift shift shift shift a");
        ASSERT_TRUE(UntilReceived(WM_CHAR));
        EXPECT_EQ(FindLast(WM_CHAR)->wparam, isSuspended ? 'a' : 'A') << "Shift sticks until the next key";
    }
}

// Sticky keys: a tapped Ctrl applies to the next key or click.
TEST(Window, StickyKeysApplyToNextPress) {
    const AccessibleScreen screen(XkbStickyKeysMask);
    const auto getInputOrder = [] {
        std::vector<u32> keys;
        for (const HostMessage & message : s_received)
            if (message.message == WM_KEYDOWN || message.message == WM_KEYUP ||
                message.message == WM_LBUTTONDOWN)
                keys.push_back(message.message == WM_KEYDOWN ? static_cast<u32>(message.wparam)
                                                             : message.message);
        return keys;
    };
    for (const char * press : {"key v", "click 1"}) {
        screen.RunXdotool("mousemove 300 300 key ctrl");
        ASSERT_TRUE(Until([] { return FindLast(WM_KEYUP) && !HostKeyIsDown(VK_CONTROL); }));
        s_received.clear();
        screen.RunXdotool(press);
        ASSERT_TRUE(Until([&] { return CountReceived(WM_KEYUP) == (press[0] == 'k' ? 2 : 1); })) << press;
        EXPECT_EQ(getInputOrder(), press[0] == 'k'
                                       ? (std::vector<u32>{VK_CONTROL, 'V', WM_KEYUP, WM_KEYUP})
                                       : (std::vector<u32>{VK_CONTROL, WM_LBUTTONDOWN, WM_KEYUP}));
        EXPECT_FALSE(HostKeyIsDown(VK_CONTROL));
        screen.RunXdotool("key v");  // without Ctrl
        ASSERT_TRUE(Until([] { return FindLast(WM_CHAR) && FindLast(WM_CHAR)->wparam == 'v'; })) << press;
        s_received.clear();
    }
}

// The desktop publishes the double-click time through XSETTINGS.
TEST(Window, DoubleClickTimeFollowsDesktop) {
    const TestScreen screen;
    const std::string settings("\0\0\0\0\0\0\0\0\3\0\0\0"
                               "\1\0\3\0Net\0\0\0\0\0\5\0\0\0Slow.\0\0\0"
                               "\2\0\4\0Tint\0\0\0\0\1\0\2\0\3\0\4\0"
                               "\0\0\x13\0Net/DoubleClickTime\0\0\0\0\0\x84\3\0\0",
                               12 + 24 + 20 + 32);
    Display * desktop = XOpenDisplay(nullptr);
    const ::Window owner = XCreateSimpleWindow(desktop, DefaultRootWindow(desktop), 0, 0, 1, 1, 0, 0, 0);
    const Atom property = XInternAtom(desktop, "_XSETTINGS_SETTINGS", False);
    XChangeProperty(desktop, owner, property, property, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char *>(settings.data()),
                    static_cast<int>(settings.size()));
    XSetSelectionOwner(desktop, XInternAtom(desktop, "_XSETTINGS_S0", False), owner, CurrentTime);
    XSync(desktop, False);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    EXPECT_STREQ(SDL_GetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_TIME), "900");
    HostWindowDestroy(window);
    XCloseDisplay(desktop);
}

// Keys type the characters of the layout, also without an input method (in password fields, for example).
TEST(Window, KeysFollowKeyboardLayout) {
    const TestScreen screen;
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    EXPECT_EQ(HostKeyChar(0x29), '^') << "an accent for the next letter";
    EXPECT_EQ(HostKeyChar(0x0D), u'\u00B4');
    EXPECT_EQ(HostKeyChar(0x27), u'\u00D6') << "as large as the others";
    for (const bool hasInputMethod : {true, false}) {
        HostImeEnable(window, hasInputMethod);
        s_received.clear();
        // By key code: the key to the right of P, Shift+7, Shift+1, AltGr+Q, Z, Shift+Z, and 1 on the number pad.
        screen.RunXdotool(
            "key --delay 0 34 shift+16 shift+10 ISO_Level3_Shift+24 29 shift+29 Num_Lock 87 Num_Lock");
        screen.RunXdotool("key --delay 50 49 49");  // a dead key types its accent when pressed twice
        EXPECT_TRUE(Until([] { return CountReceived(WM_CHAR) == 8; })) << hasInputMethod;
        EXPECT_EQ(GetTypedText(), u"\u00fc/!@zZ1^") << hasInputMethod;
    }
    // Backspace or a click into another field cancels the accent.
    s_received.clear();
    screen.RunXdotool("mousemove 300 300 key --delay 50 49 22 26 49 click 1 key 26");
    EXPECT_TRUE(Until([] { return CountReceived(WM_CHAR) == 3; }));
    EXPECT_EQ(GetTypedText(), u"\bee");
    // Shift lock applies to each of several keys that are held together.
    ASSERT_EQ(std::system("setxkbmap us -option caps:shiftlock"), 0);
    s_received.clear();
    screen.RunXdotool("key 66 keydown 24 keydown 25 keyup 24 keyup 25");
    EXPECT_TRUE(Until([] { return CountReceived(WM_CHAR) == 2; }));
    EXPECT_EQ(GetTypedText(), u"QW");
    screen.RunXdotool("key 66");
    ASSERT_EQ(std::system("setxkbmap -option '' -model abnt2 br"), 0);
    s_received.clear();
    screen.RunXdotool("key --delay 50 97 shift+97 106");  // key 97 only exists on this keyboard
    EXPECT_TRUE(Until([] { return CountReceived(WM_CHAR) == 3; }));
    EXPECT_EQ(GetTypedText(), u"/?/");

    // Ctrl+C is a command in all layouts, also if the key types a letter of another alphabet.
    s_received.clear();
    ASSERT_EQ(std::system("setxkbmap ru"), 0);
    ASSERT_TRUE(UntilReceived(WM_INPUTLANGCHANGE));
    HostImeEnable(window, true);
    screen.RunXdotool("key --delay 50 ctrl+54 54");  // without the delay, it would be a repetition
    EXPECT_TRUE(Until([] { return CountReceived(WM_CHAR) == 2; }));
    EXPECT_EQ(GetTypedText(), u"\3\u0441");
    ASSERT_EQ(std::system("setxkbmap fr"), 0);
    EXPECT_TRUE(Until([] { return HostKeyChar(0x1A) == '^'; })) << "the accents of a new layout";
    HostWindowDestroy(window);
}

TEST(Window, MousePositionsAreClientPixels) {
    setenv(SDL_HINT_MOUSE_DOUBLE_CLICK_TIME, "600000", 1);  // also on a busy machine
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    HostRect client;
    ASSERT_TRUE(Until([&] {  // a busy window manager moves new windows with a delay
        client = HostWindowGetClient(window);
        screen.RunXdotool("mousemove " + std::to_string(client.left + 50) + " " +
                          std::to_string(client.top + 60));
        return FindLast(WM_MOUSEMOVE) && FindLast(WM_MOUSEMOVE)->lparam == MessagePoint(50, 60);
    }));
    screen.RunXdotool("click --repeat 2 --delay 50 1");
    ASSERT_TRUE(Until([] { return CountReceived(WM_LBUTTONUP) == 2; }));
    EXPECT_EQ(CountReceived(WM_LBUTTONDOWN), 1u);
    EXPECT_EQ(CountReceived(WM_LBUTTONDBLCLK), 1u);
    EXPECT_EQ(FindLast(WM_LBUTTONDOWN)->lparam, MessagePoint(50, 60));
    screen.RunXdotool("click 5");  // scrolls down
    ASSERT_TRUE(UntilReceived(WM_MOUSEWHEEL));
    EXPECT_EQ(static_cast<i16>(FindLast(WM_MOUSEWHEEL)->wparam >> 16), -120);
    EXPECT_EQ(FindLast(WM_MOUSEWHEEL)->lparam, MessagePoint(client.left + 50, client.top + 60));
    SDL_Event event = {};
    event.type = SDL_MOUSEWHEEL;
    while (!SDL_GetWindowFromID(event.wheel.windowID)) ++event.wheel.windowID;
    for (const f32 steps : {-0.5f, -0.5f, -2.0f}) {  // high-resolution steps, and a fast turn
        event.wheel.preciseY = steps;
        SDL_PushEvent(&event);
    }
    EXPECT_TRUE(Until([] { return CountReceived(WM_MOUSEWHEEL) == 4; }));
    EXPECT_EQ(static_cast<i16>(FindLast(WM_MOUSEWHEEL)->wparam >> 16), -120);
    screen.RunXdotool("mousemove 1200 700");
    ASSERT_TRUE(UntilReceived(WM_MOUSELEAVE));
    HostWindowDestroy(window);
}

// The window represents one of several adjacent monitors.
TEST(Window, PointerIsConfinedOnlyWithFocus) {
    const TestScreen screen;
    const HWindow other = Create(HOST_WINDOW_FRAMED, {50, 50, 300, 200});
    const HWindow window = Create(HOST_WINDOW_FRAMED, {400, 100, 700, 400});
    ASSERT_TRUE(Until([&] { return WindowGetFocus() == window; }));
    const auto pushPointerRight = [&] {
        screen.RunXdotool("mousemove 500 200 mousemove_relative 600 0");
        return HostMouseGetPosition().x;
    };
    const auto isConfined = [&] {
        return std::abs(pushPointerRight() - HostWindowGetClient(window).right) <= 1;
    };
    HostWindowConfineMouse(window, true);
    EXPECT_TRUE(Until(isConfined));
    HostWindowMove(window, {400, 100, 900, 400});
    EXPECT_TRUE(Until(isConfined)) << "by the window as it is now";
    HostWindowActivate(other);
    EXPECT_TRUE(Until([&] { return pushPointerRight() == 1100; }));
    HostWindowActivate(window);
    EXPECT_TRUE(Until(isConfined));
    HostWindowDestroy(window);
    EXPECT_EQ(pushPointerRight(), 1100);
    HostWindowDestroy(other);
}

// Start-up reads modifier keys that were pressed before the program started.
TEST(Window, ModifiersAreReadableWithoutWindow) {
    const TestScreen screen;
    screen.RunXdotool("keydown ctrl keydown alt keydown a");
    EXPECT_TRUE(HostKeyIsDown(VK_CONTROL));
    EXPECT_TRUE(HostKeyIsDown(VK_MENU));
    EXPECT_FALSE(HostKeyIsDown(VK_SHIFT));
    EXPECT_FALSE(HostKeyIsDown('A')) << "typed into another program";
    screen.RunXdotool("keyup a keyup alt keydown shift");
    EXPECT_FALSE(HostKeyIsDown(VK_MENU));
    EXPECT_TRUE(HostKeyIsDown(VK_SHIFT));
}

// Players must always be able to leave full screen.
TEST(Window, FullScreenAllowsSwitchingAway) {
    const TestScreen screen;
    const HWindow other = Create(HOST_WINDOW_FRAMED, {50, 50, 300, 200});
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    const HostRect monitor = HostMonitorPrimary().rect;
    ASSERT_TRUE(Until([&] { return WindowGetFocus() == window; }));
    const HostRect oldClient = HostWindowGetClient(window);
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    ASSERT_TRUE(Until([&] { return HostWindowGetClient(window) == monitor; }));
    HostWindowActivate(other);
    ASSERT_TRUE(Until([&] {  // the window is notified after the host's state has changed
        const HostMessage * const lost = FindLast(WM_KILLFOCUS);
        return WindowGetFocus() == other && lost && lost->window == window;
    }));
    HostWindowActivate(window);
    ASSERT_TRUE(Until([&] { return WindowGetFocus() == window; }));
    HostWindowSetStyle(window, HOST_WINDOW_FRAMED);
    EXPECT_TRUE(Until([&] { return HostWindowGetClient(window).Width() == oldClient.Width(); }));
    EXPECT_EQ(HostMonitorPrimary().rect, monitor);
    // A program that fails hides its full-screen window, so that its error message is visible.
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    ASSERT_TRUE(Until([&] { return HostWindowGetClient(window) == monitor; }));
    HostWindowHideFullscreen();
    EXPECT_TRUE(Until([&] { return WindowGetFocus() != window; }));
    HostWindowDestroy(window);
    HostWindowDestroy(other);
}

// The player has chosen a refresh rate. The desktop gets its own one back.
TEST(Window, RefreshRateLastsWhileFullScreenIsVisible) {
    const TestScreen screen;
    constexpr TestScreen::VideoMode FAST = {1280, 800, 144}, SLOW = {1280, 800, 50}, SMALL = {1024, 768, 75};
    for (const auto & mode : {FAST, SLOW, SMALL}) screen.AddVideoMode(mode);
    const TestScreen::VideoMode desktop = screen.GetVideoMode();
    const auto isMode = [&](const TestScreen::VideoMode & mode) {
        return Until([&] { return screen.GetVideoMode() == mode; });
    };
    HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(Until([&] { return WindowGetFocus() == window; }));
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    HostWindowSetRefreshRate(window, SMALL.refreshRate);
    EXPECT_EQ(screen.GetVideoMode(), desktop) << "only a lower resolution has this rate";
    s_refusesNextMode = true;
    HostWindowSetRefreshRate(window, FAST.refreshRate);
    EXPECT_FALSE(s_refusesNextMode);
    EXPECT_EQ(screen.GetVideoMode(), desktop) << "not switched off";
    for (const auto & mode : {SLOW, FAST}) {
        HostWindowSetRefreshRate(window, mode.refreshRate);
        EXPECT_EQ(screen.GetVideoMode(), mode);
        EXPECT_EQ(HostMonitorFromWindow(window).refreshRate, mode.refreshRate);
    }
    HostWindowMinimize(window);
    EXPECT_TRUE(isMode(desktop));
    HostWindowRestore(window);
    EXPECT_TRUE(isMode(FAST));
    HostWindowSetStyle(window, HOST_WINDOW_FRAMED);
    EXPECT_TRUE(isMode(desktop));
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    EXPECT_EQ(screen.GetVideoMode(), desktop);
    HostWindowSetRefreshRate(window, FAST.refreshRate);
    EXPECT_EQ(screen.GetVideoMode(), FAST);
    HostWindowHideFullscreen();
    EXPECT_EQ(screen.GetVideoMode(), desktop) << "a crashed program ends immediately";
    HostWindowDestroy(window);
}

TEST(Window, DefaultRefreshRateChangesNoMode) {
    const TestScreen screen;
    constexpr TestScreen::VideoMode FAST = {1280, 800, 144}, NEW_DESKTOP = {1000, 600, 60};
    screen.AddVideoMode(FAST);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(Until([&] { return WindowGetFocus() == window; }));
    const auto useFullScreen = [&] {
        HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
        HostWindowSetRefreshRate(window, 0);
        HostWindowMinimize(window);
        HostWindowRestore(window);
    };
    useFullScreen();
    HostWindowSetStyle(window, HOST_WINDOW_FRAMED);
    useFullScreen();
    EXPECT_EQ(s_modeChangeCount, 0u);
    screen.Resize(NEW_DESKTOP.width, NEW_DESKTOP.height);
    EXPECT_TRUE(Until([&] { return HostMonitorFromWindow(window).rect == HostRect{0, 0, 1000, 600}; }));
    s_modeChangeCount = 0;
    useFullScreen();
    HostWindowHideFullscreen();
    HostWindowDestroy(window);
    EXPECT_EQ(s_modeChangeCount, 0u);
    EXPECT_EQ(screen.GetVideoMode(), NEW_DESKTOP);
}

// SDL would restore the previous mode, or leave the monitor switched off.
TEST(Window, DesktopCanChangeDuringOtherRefreshRate) {
    const TestScreen screen;
    constexpr TestScreen::VideoMode FAST = {1280, 800, 144}, NEW_DESKTOP = {1000, 600, 60};
    screen.AddVideoMode(FAST);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    HostWindowSetRefreshRate(window, FAST.refreshRate);
    EXPECT_EQ(screen.GetVideoMode(), FAST);
    screen.Resize(NEW_DESKTOP.width, NEW_DESKTOP.height);
    EXPECT_TRUE(Until([&] { return HostMonitorFromWindow(window).rect == HostRect{0, 0, 1000, 600}; }));
    HostWindowSetStyle(window, HOST_WINDOW_FRAMED);
    EXPECT_EQ(screen.GetVideoMode(), NEW_DESKTOP);
    HostWindowDestroy(window);
}

// Simulates an X server whose monitors have changed: sends the events that SDL has subscribed to.
void SendMonitorEvents(Connection connection) {
    int first, errors;
    XRRQueryExtension(s_sdlDisplay, &first, &errors);
    const auto send = [&](auto change, int type) {
        XEvent event = {};
        change.type = first + type;
        change.display = s_sdlDisplay;
        change.window = DefaultRootWindow(s_sdlDisplay);
        std::memcpy(&event, &change, sizeof change);
        XPutBackEvent(s_sdlDisplay, &event);
    };
    if (s_selectedEvents & RRScreenChangeNotifyMask) send(XRRScreenChangeNotifyEvent{}, RRScreenChangeNotify);
    XRROutputChangeNotifyEvent change = {};
    change.subtype = RRNotify_OutputChange;
    change.output = s_monitors[0];
    change.connection = connection;
    if (s_selectedEvents & RROutputChangeNotifyMask) send(change, RRNotify);
    // Twice, because the first call may return before the events are handled.
    for (u32 turn = 0; turn < 2; ++turn) HostMonitorPrimary();
}

// Many monitors appear unplugged while they are switched off.
TEST(Window, SurvivesLossOfOnlyMonitor) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    const HostRect monitor = HostMonitorPrimary().rect;
    s_isDisconnected = true;
    SendMonitorEvents(RR_Disconnected);
    EXPECT_EQ(HostMonitorPrimary().rect, monitor) << "windows keep their size";
    HostWindowDestroy(Create(HOST_WINDOW_PLAIN, {0, 0, 16, 16}));
    HostWindowShow(window, false);
    s_isDisconnected = false;
    SendMonitorEvents(RR_Connected);
    HostWindowShow(window, true);
    EXPECT_EQ(HostMonitorPrimary().rect, monitor);
    HostWindowDestroy(window);
}

// The monitor of a closed laptop remains connected.
TEST(Window, ListsOnlyActiveMonitors) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    s_isSecondActive = true;
    screen.Resize(1000, 600);
    EXPECT_TRUE(Until([&] { return HostMonitorFromWindow(window).rect == HostRect{0, 0, 1000, 600}; }));
    EXPECT_EQ(SDL_GetNumVideoDisplays(), 1);
    s_isSecondActive = false;
    HostWindowDestroy(window);
}

TEST(Window, TitleBarButtonsSendMessages) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    // A double click on the title bar requests full screen from the program, and does not maximise the window.
    const HostRect oldClient = HostWindowGetClient(window);
    ASSERT_TRUE(Until([&] {
        const HostRect client = HostWindowGetClient(window);  // the window manager may still move it
        const std::string title = std::to_string(client.left + 100) + " " + std::to_string(client.top - 8);
        screen.RunXdotool("mousemove " + title + " click --repeat 2 --delay 50 1 sleep 0.2");
        return FindLast(WM_SYSCOMMAND) && FindLast(WM_SYSCOMMAND)->wparam == SC_MAXIMIZE;
    }));
    EXPECT_TRUE(Until([&] { return HostWindowGetClient(window).Width() == oldClient.Width(); }));
    HostWindowMinimize(window);
    ASSERT_TRUE(Until([] { return FindLast(WM_SIZE)->wparam == SIZE_MINIMIZED; }));  // may take a while
    EXPECT_TRUE(HostWindowIsMinimized(window));
    HostWindowRestore(window);
    EXPECT_EQ(FindLast(WM_SIZE)->wparam, SIZE_RESTORED);
    ASSERT_TRUE(Until([&] {
        // A busy window manager may minimise it only now, or give the focus to no window.
        if (WindowGetFocus() == window) return true;
        HostWindowRestore(window);
        HostSleep(100);
        return false;
    }));
    screen.RunXdotool("key alt+F4");
    ASSERT_TRUE(Until([&] { return !HostWindowExists(window); }));
    EXPECT_TRUE(FindLast(WM_CLOSE));
}

TEST(Window, StaysVisibleWithoutMinimizeSupport) {
    const TestScreen screen(TestScreen::NO_MANAGER);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    HostWindowMinimize(window);
    EXPECT_FALSE(HostWindowIsMinimized(window));
    EXPECT_NE(FindLast(WM_SIZE)->wparam, SIZE_MINIMIZED);
    HostWindowDestroy(window);
}

TEST(Window, HasProgramNameAndIcon) {
    HostProgramSetName("Ferry");
    const TestScreen screen(TestScreen::NO_MANAGER);  // a window manager would add an icon
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    Display * display = XOpenDisplay(nullptr);
    const Atom icon = XInternAtom(display, "_NET_WM_ICON", False);
    ::Window root, parent, *windows;
    u32 count = 0, colors = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count);
    for (u32 i = 0; i < count; ++i) {
        XClassHint name;
        if (!XGetClassHint(display, windows[i], &name) || std::strcmp(name.res_class, "Ferry")) continue;
        Atom type;
        int bits;
        unsigned long items, rest;
        u8 * data = nullptr;
        XGetWindowProperty(display, windows[i], icon, 2, 64 * 64, False, XA_CARDINAL, &type, &bits, &items,
                           &rest, &data);
        const auto * pixels = reinterpret_cast<const unsigned long *>(data);
        colors = static_cast<u32>(std::set(pixels, pixels + items).size());
    }
    EXPECT_GT(colors, 2u) << "a letter with soft edges";
    XCloseDisplay(display);
    HostWindowDestroy(window);
}

TEST(Window, DialogShowsDrawnPixels) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_DIALOG, {100, 100, 140, 130});
    ASSERT_TRUE(UntilReceived(WM_PAINT));
    const HostRect client = HostWindowGetClient(window);
    const u32 width = static_cast<u32>(client.Width()), height = static_cast<u32>(client.Height());
    std::vector<u8> pixels(width * height * 3, 0x20);
    pixels[0] = 0xFF;  // bytes are in the order blue, green, red
    const std::string shown = screen.WaitForActiveWindow("Test");
    HostWindowDraw(window, pixels.data(), width, height, width * 3);
    EXPECT_TRUE(Until([&] {
        // Reads the position each time, because the window manager may move the window.
        const std::vector<u32> capture = screen.Capture(HostWindowGetClient(window));
        return capture.front() == 0xFF2020FF && capture.back() == 0xFF202020;
    }));
    EXPECT_EQ(screen.WaitForActiveWindow("Test"), shown)
        << "drawing makes no new window, which would lose keys";
    HostWindowDestroy(window);
}

// The text of an input method is readable during composition. The result arrives as characters.
TEST(Window, CompositionReportsChangesAndResult) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilReceived(WM_SETFOCUS));
    screen.RunXdotool("key alt");  // as after Alt+Tab: the input method takes all later keys
    ASSERT_TRUE(Until([] { return FindLast(WM_SYSKEYUP); }));
    SDL_Event event = {};
    event.edit.type = SDL_TEXTEDITING;
    event.edit.windowID = 1;
    while (!SDL_GetWindowFromID(event.edit.windowID)) ++event.edit.windowID;
    std::strcpy(event.edit.text, "\u306b\U0001F600");
    event.edit.start = 1;
    event.edit.length = 1;
    SDL_PushEvent(&event);
    ASSERT_TRUE(UntilReceived(WM_IME_COMPOSITION));
    EXPECT_EQ(CountReceived(WM_IME_STARTCOMPOSITION), 1u);
    HostComposition composition;
    HostImeGetComposition(window, &composition);
    EXPECT_EQ(std::u16string(composition.text), u"\u306b\U0001F600");
    EXPECT_EQ(composition.targetStart, 1u);
    EXPECT_EQ(composition.targetLength, 2u);  // a surrogate pair
    EXPECT_EQ(composition.cursor, 3u);
    EXPECT_EQ(CountReceived(WM_CHAR), 0u);

    // Without a target clause there is at most a cursor.
    for (const i32 cursor : {1, -1}) {
        s_received.clear();
        event.edit.start = cursor;
        event.edit.length = -1;
        SDL_PushEvent(&event);
        ASSERT_TRUE(UntilReceived(WM_IME_COMPOSITION));
        HostImeGetComposition(window, &composition);
        EXPECT_EQ(composition.cursor, cursor < 0 ? 3u : 1u);
        EXPECT_EQ(composition.targetLength, 0u);
    }

    HostImeFinish(window, HOST_IME_COMMIT_TEXT);
    ASSERT_TRUE(UntilReceived(WM_IME_ENDCOMPOSITION));
    EXPECT_EQ(CountReceived(WM_CHAR), 3u);
    HostImeGetComposition(window, &composition);
    EXPECT_EQ(composition.length, 0u);

    event.text = {.type = SDL_TEXTINPUT, .windowID = event.edit.windowID, .text = "\u3002"};
    SDL_PushEvent(&event);
    EXPECT_TRUE(Until([] { return GetTypedText().ends_with(u'\u3002'); }));
    HostWindowDestroy(window);
}

}  // namespace
