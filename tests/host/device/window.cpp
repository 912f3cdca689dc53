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

HWindow WindowFocus();  // the host's own

// The test's server has one monitor, which is always there. These stand between it and the program, and show a second one in
// its place, or none.
static RROutput s_monitors[] = {None, 0x7FFFFFF0};
static bool s_isOther, s_isDark;
static Display * s_asker;  // SDL's connection,
static int s_asked;        // and of what it wants to hear

template <class Function>
static Function * Real(Function *, const char * name) {
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, name));
}

extern "C" void XRRSelectInput(Display * display, ::Window window, int events) {
    s_asker = display, s_asked = events;
    Real(XRRSelectInput, "XRRSelectInput")(display, window, events);
}
extern "C" XRRScreenResources * XRRGetScreenResourcesCurrent(Display * display, ::Window window) {
    XRRScreenResources * all =
        Real(XRRGetScreenResourcesCurrent, "XRRGetScreenResourcesCurrent")(display, window);
    s_monitors[0] = all->outputs[0];
    all->outputs = s_monitors, all->noutput = 2;
    return all;
}
extern "C" Atom * XRRListOutputProperties(Display *, RROutput, int * count) {
    *count = 0;
    return nullptr;
}
extern "C" XRROutputInfo * XRRGetOutputInfo(Display * display, XRRScreenResources * all, RROutput output) {
    XRROutputInfo * info = Real(XRRGetOutputInfo, "XRRGetOutputInfo")(display, all, all->outputs[0]);
    if (s_isDark) info->connection = RR_Disconnected;
    if (output != s_monitors[s_isOther]) info->crtc = None;
    return info;
}

namespace {

std::vector<HostMessage> s_seen;  // by the window's procedure

iptr Procedure(HWindow window, u32 message, uptr wparam, iptr lparam) {
    s_seen.push_back({window, message, wparam, lparam});
    return HostWindowDefaultProc(window, message, wparam, lparam);
}

HWindow Create(HostWindowStyle style, const HostRect & frame) {
    return HostWindowCreate({u"Test", style, frame, true, true, Procedure, nullptr});
}

const HostMessage * Seen(u32 message) {  // the last of its kind
    for (usize i = s_seen.size(); i--;) {
        if (s_seen[i].message == message) return &s_seen[i];
    }
    return nullptr;
}

u32 SeenCount(u32 message) {
    return static_cast<u32>(std::count_if(s_seen.begin(), s_seen.end(),
                                          [&](const HostMessage & m) { return m.message == message; }));
}

std::u16string Typed() {
    std::u16string text;
    for (const HostMessage & message : s_seen)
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
// Where nobody sees a window, some versions of SDL give it the focus all the same.
HostMessage NextButForFocus() {
    HostMessage message;
    do HostMessageWait(&message);
    while (message.message == WM_ACTIVATEAPP || message.message == WM_ACTIVATE ||
           message.message == WM_SETFOCUS);
    return message;
}
bool UntilSeen(u32 message) {
    return Until([&] { return Seen(message); });
}

TEST(Window, CallsDeliverMessagesBeforeReturning) {
    TestUseOffscreenDriver();
    const HWindow window = Create(HOST_WINDOW_FRAMED, {10, 20, 210, 120});
    ASSERT_TRUE(window);
    ASSERT_EQ(s_seen.front().message, WM_CREATE);
    s_seen.clear();
    HostWindowMove(window, {30, 40, 350, 280});
    ASSERT_EQ(s_seen.size(), 2u);
    EXPECT_EQ(s_seen[0].message, WM_MOVE);
    EXPECT_EQ(s_seen[0].lparam, MessagePoint(30, 40));
    EXPECT_EQ(s_seen[1].message, WM_SIZE);
    EXPECT_EQ(s_seen[1].lparam, MessagePoint(320, 240));
    HostWindowMove(window, {30, 40, 350, 280});
    EXPECT_EQ(s_seen.size(), 2u);  // nothing changed, nothing said
    HostWindowDestroy(window);
    EXPECT_EQ(s_seen.back().message, WM_DESTROY);
    EXPECT_FALSE(HostWindowExists(window));
    HostMessagePost(window, WM_APP, 0, 0);  // to nobody
    EXPECT_FALSE(HostMessageIsPending());
}

TEST(Window, MessagesAreQueuedForOwnerThread) {
    TestUseOffscreenDriver();
    const HWindow window = Create(HOST_WINDOW_DIALOG, {0, 0, 100, 100});
    std::thread([&] { HostMessagePost(window, WM_APP + 1, 5, 7); }).join();
    HostMessage message = NextButForFocus();
    EXPECT_EQ(message.message, WM_APP + 1);
    EXPECT_EQ(message.wparam, 5u);
    HostTimerSet(window, 9, 5);
    for (u32 i = 0; i < 2; ++i) {
        message = NextButForFocus();
        EXPECT_EQ(message.message, WM_TIMER);
        EXPECT_EQ(message.wparam, 9u);
    }
    HostWindowDestroy(window);
    HostMessagePostQuit(3);
    message = NextButForFocus();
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
    EXPECT_EQ(std::u16string(text), u"a\u00e9");  // not half of the pair
}

TEST(Window, KeyMessagesPrecedeTheirText) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    screen.RunXdotool("key a");
    ASSERT_TRUE(UntilSeen(WM_CHAR));
    EXPECT_EQ(Seen(WM_KEYDOWN)->wparam, 'A');
    EXPECT_EQ(Seen(WM_KEYDOWN)->lparam >> KEY_SCAN_SHIFT & 0xFF, 0x1E);
    EXPECT_EQ(Seen(WM_CHAR)->wparam, 'a');
    ASSERT_TRUE(UntilSeen(WM_KEYUP));
    EXPECT_TRUE(Seen(WM_KEYUP)->lparam & KEY_WAS_DOWN);

    screen.RunXdotool("key Right");
    ASSERT_TRUE(Until([] { return Seen(WM_KEYDOWN)->wparam == VK_RIGHT; }));
    EXPECT_TRUE(Seen(WM_KEYDOWN)->lparam & KEY_EXTENDED);

    s_seen.clear();
    screen.RunXdotool("key alt+Return");
    ASSERT_TRUE(UntilSeen(WM_SYSCOMMAND));
    EXPECT_EQ(Seen(WM_SYSCOMMAND)->wparam, SC_KEYMENU);
    EXPECT_EQ(Seen(WM_SYSCOMMAND)->lparam, '\r');

    s_seen.clear();
    screen.RunXdotool("key --delay 0 alt+f");  // Alt is up again before anybody looks
    ASSERT_TRUE(UntilSeen(WM_SYSCHAR));
    screen.RunXdotool("key b");
    ASSERT_TRUE(UntilSeen(WM_CHAR));
    EXPECT_EQ(Seen(WM_CHAR)->wparam, 'b');
    EXPECT_EQ(SeenCount(WM_CHAR), 1u);

    screen.RunXdotool("keydown shift");
    ASSERT_TRUE(Until([] { return HostKeyIsDown(VK_SHIFT); }));
    screen.RunXdotool("keyup shift");
    ASSERT_TRUE(Until([] { return !HostKeyIsDown(VK_SHIFT); }));
    EXPECT_EQ(HostKeyChar(0x10), 'Q');
    HostWindowDestroy(window);
}

// A window on a screen whose keyboard helps slow hands, by these of its controls.
class HelpfulScreen : public TestScreen {
public:
    explicit HelpfulScreen(u32 controls) {
        EXPECT_TRUE(UntilSeen(WM_SETFOCUS));
        XkbChangeEnabledControls(m_desktop, XkbUseCoreKbd, controls, controls);
        XSync(m_desktop, False);
    }
    ~HelpfulScreen() {
        XCloseDisplay(m_desktop);
        HostWindowDestroy(m_window);
    }

private:
    const HWindow m_window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    Display * const m_desktop = XOpenDisplay(nullptr);
};

// A desktop that has the shortcut for sticky keys has it again when the game is left.
TEST(Window, ShiftTapsDoNotEnableStickyKeys) {
    const HelpfulScreen screen(XkbAccessXKeysMask);
    for (const bool rests : {true, false}) {
        HostStickyKeysSuspend(rests);
        s_seen.clear();
        screen.RunXdotool("key shift shift shift shift shift shift a");
        ASSERT_TRUE(UntilSeen(WM_CHAR));
        EXPECT_EQ(Seen(WM_CHAR)->wparam, rests ? 'a' : 'A') << "Shift sticks until the next key";
    }
}

// For who has one finger: Ctrl was tapped, and holds for the next press.
TEST(Window, StickyKeysApplyToNextPress) {
    const HelpfulScreen screen(XkbStickyKeysMask);
    const auto order = [] {
        std::vector<u32> keys;
        for (const HostMessage & message : s_seen)
            if (message.message == WM_KEYDOWN || message.message == WM_KEYUP ||
                message.message == WM_LBUTTONDOWN)
                keys.push_back(message.message == WM_KEYDOWN ? static_cast<u32>(message.wparam)
                                                             : message.message);
        return keys;
    };
    for (const char * press : {"key v", "click 1"}) {
        screen.RunXdotool("mousemove 300 300 key ctrl");
        ASSERT_TRUE(Until([] { return Seen(WM_KEYUP) && !HostKeyIsDown(VK_CONTROL); }));
        s_seen.clear();
        screen.RunXdotool(press);
        ASSERT_TRUE(Until([&] { return SeenCount(WM_KEYUP) == (press[0] == 'k' ? 2 : 1); })) << press;
        EXPECT_EQ(order(), press[0] == 'k' ? (std::vector<u32>{VK_CONTROL, 'V', WM_KEYUP, WM_KEYUP})
                                           : (std::vector<u32>{VK_CONTROL, WM_LBUTTONDOWN, WM_KEYUP}));
        EXPECT_FALSE(HostKeyIsDown(VK_CONTROL));
        screen.RunXdotool("key v");  // ... and not for the one after it
        ASSERT_TRUE(Until([] { return Seen(WM_CHAR) && Seen(WM_CHAR)->wparam == 'v'; })) << press;
        s_seen.clear();
    }
}

// Slow hands have set it for all programs, where desktops keep such things.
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

// Also where no input method composes, a password for example, keys type what is printed on them.
TEST(Window, KeysFollowKeyboardLayout) {
    const TestScreen screen;
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    EXPECT_EQ(HostKeyChar(0x29), '^') << "an accent for the next letter";
    EXPECT_EQ(HostKeyChar(0x0D), u'\u00B4');
    EXPECT_EQ(HostKeyChar(0x27), u'\u00D6') << "as large as the others";
    for (const bool composes : {true, false}) {
        HostImeEnable(window, composes);
        s_seen.clear();
        // By place: the key right of P, 7 and 1 with Shift, Q with AltGr, Z, and one of the number pad.
        screen.RunXdotool(
            "key --delay 0 34 shift+16 shift+10 ISO_Level3_Shift+24 29 shift+29 Num_Lock 87 Num_Lock");
        screen.RunXdotool("key --delay 50 49 49");  // an accent waits for its letter; twice, it is one
        EXPECT_TRUE(Until([] { return SeenCount(WM_CHAR) == 8; })) << composes;
        EXPECT_EQ(Typed(), u"\u00fc/!@zZ1^") << composes;
    }
    // What was called off, or begun in another field, lands on no letter.
    s_seen.clear();
    screen.RunXdotool("mousemove 300 300 key --delay 50 49 22 26 49 click 1 key 26");
    EXPECT_TRUE(Until([] { return SeenCount(WM_CHAR) == 3; }));
    EXPECT_EQ(Typed(), u"\bee");
    // A locked Shift holds for each of several keys that are down together.
    ASSERT_EQ(std::system("setxkbmap us -option caps:shiftlock"), 0);
    s_seen.clear();
    screen.RunXdotool("key 66 keydown 24 keydown 25 keyup 24 keyup 25");
    EXPECT_TRUE(Until([] { return SeenCount(WM_CHAR) == 2; }));
    EXPECT_EQ(Typed(), u"QW");
    screen.RunXdotool("key 66");
    ASSERT_EQ(std::system("setxkbmap -option '' -model abnt2 br"), 0);
    s_seen.clear();
    screen.RunXdotool("key --delay 50 97 shift+97 106");  // the first has no place on other keyboards
    EXPECT_TRUE(Until([] { return SeenCount(WM_CHAR) == 3; }));
    EXPECT_EQ(Typed(), u"/?/");

    // The key of C with Ctrl is a command, also where it types another alphabet.
    s_seen.clear();
    ASSERT_EQ(std::system("setxkbmap ru"), 0);
    ASSERT_TRUE(UntilSeen(WM_INPUTLANGCHANGE));
    HostImeEnable(window, true);
    screen.RunXdotool("key --delay 50 ctrl+54 54");  // at once, the second would look like a repetition
    EXPECT_TRUE(Until([] { return SeenCount(WM_CHAR) == 2; }));
    EXPECT_EQ(Typed(), u"\3\u0441");
    ASSERT_EQ(std::system("setxkbmap fr"), 0);
    EXPECT_TRUE(Until([] { return HostKeyChar(0x1A) == '^'; })) << "the accents of a new layout";
    HostWindowDestroy(window);
}

TEST(Window, MousePositionsAreClientPixels) {
    setenv(SDL_HINT_MOUSE_DOUBLE_CLICK_TIME, "600000", 1);  // however slow the hand is
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    HostRect client;
    ASSERT_TRUE(Until([&] {  // a busy window manager moves a new window late
        client = HostWindowGetClient(window);
        screen.RunXdotool("mousemove " + std::to_string(client.left + 50) + " " +
                          std::to_string(client.top + 60));
        return Seen(WM_MOUSEMOVE) && Seen(WM_MOUSEMOVE)->lparam == MessagePoint(50, 60);
    }));
    screen.RunXdotool("click --repeat 2 --delay 50 1");
    ASSERT_TRUE(Until([] { return SeenCount(WM_LBUTTONUP) == 2; }));
    EXPECT_EQ(SeenCount(WM_LBUTTONDOWN), 1u);
    EXPECT_EQ(SeenCount(WM_LBUTTONDBLCLK), 1u);
    EXPECT_EQ(Seen(WM_LBUTTONDOWN)->lparam, MessagePoint(50, 60));
    screen.RunXdotool("click 5");  // the wheel, towards the player
    ASSERT_TRUE(UntilSeen(WM_MOUSEWHEEL));
    EXPECT_EQ(static_cast<i16>(Seen(WM_MOUSEWHEEL)->wparam >> 16), -120);
    EXPECT_EQ(Seen(WM_MOUSEWHEEL)->lparam, MessagePoint(client.left + 50, client.top + 60));
    SDL_Event event = {};
    event.type = SDL_MOUSEWHEEL;
    while (!SDL_GetWindowFromID(event.wheel.windowID)) ++event.wheel.windowID;
    for (const f32 turned : {-0.5f, -0.5f, -2.0f}) {  // a fine wheel, and a fast one
        event.wheel.preciseY = turned;
        SDL_PushEvent(&event);
    }
    EXPECT_TRUE(Until([] { return SeenCount(WM_MOUSEWHEEL) == 4; }));
    EXPECT_EQ(static_cast<i16>(Seen(WM_MOUSEWHEEL)->wparam >> 16), -120);
    screen.RunXdotool("mousemove 1200 700");
    ASSERT_TRUE(UntilSeen(WM_MOUSELEAVE));
    HostWindowDestroy(window);
}

// The window stands for a monitor with others beside it.
TEST(Window, PointerIsConfinedOnlyWithFocus) {
    const TestScreen screen;
    const HWindow otherWindow = Create(HOST_WINDOW_FRAMED, {50, 50, 300, 200});
    const HWindow window = Create(HOST_WINDOW_FRAMED, {400, 100, 700, 400});
    ASSERT_TRUE(Until([&] { return WindowFocus() == window; }));
    const auto reach = [&] {
        screen.RunXdotool("mousemove 500 200 mousemove_relative 600 0");
        return HostMouseGetPosition().x;
    };
    const auto isHeld = [&] { return std::abs(reach() - HostWindowGetClient(window).right) <= 1; };
    HostWindowConfineMouse(window, true);
    EXPECT_TRUE(Until(isHeld));
    HostWindowMove(window, {400, 100, 900, 400});
    EXPECT_TRUE(Until(isHeld)) << "by the window as it is now";
    HostWindowActivate(otherWindow);
    EXPECT_TRUE(Until([&] { return reach() == 1100; }));
    HostWindowActivate(window);
    EXPECT_TRUE(Until(isHeld));
    HostWindowDestroy(window);
    EXPECT_EQ(reach(), 1100);
    HostWindowDestroy(otherWindow);
}

// Start-up asks for keys that were pressed before the program began.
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

// Full screen must never hold the player.
TEST(Window, FullScreenAllowsSwitchingAway) {
    const TestScreen screen;
    const HWindow otherWindow = Create(HOST_WINDOW_FRAMED, {50, 50, 300, 200});
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    const HostRect monitor = HostMonitorPrimary().rect;
    ASSERT_TRUE(Until([&] { return WindowFocus() == window; }));
    const HostRect before = HostWindowGetClient(window);
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    ASSERT_TRUE(Until([&] { return HostWindowGetClient(window) == monitor; }));
    HostWindowActivate(otherWindow);
    ASSERT_TRUE(Until([&] {  // the window hears of it later than the host
        const HostMessage * const lost = Seen(WM_KILLFOCUS);
        return WindowFocus() == otherWindow && lost && lost->window == window;
    }));
    HostWindowActivate(window);
    ASSERT_TRUE(Until([&] { return WindowFocus() == window; }));
    HostWindowSetStyle(window, HOST_WINDOW_FRAMED);
    EXPECT_TRUE(Until([&] { return HostWindowGetClient(window).Width() == before.Width(); }));
    EXPECT_EQ(HostMonitorPrimary().rect, monitor);
    // A program that fails has something to say.
    HostWindowSetStyle(window, HOST_WINDOW_FULLSCREEN);
    ASSERT_TRUE(Until([&] { return HostWindowGetClient(window) == monitor; }));
    HostWindowHideFullscreen();
    EXPECT_TRUE(Until([&] { return WindowFocus() != window; }));
    HostWindowDestroy(window);
    HostWindowDestroy(otherWindow);
}

// As a server does it that has just changed its monitors: each program hears what it has asked for.
void TellOfMonitors(Connection connection) {
    int first, errors;
    XRRQueryExtension(s_asker, &first, &errors);
    const auto tell = [&](auto change, int type) {
        XEvent event = {};
        change.type = first + type;
        change.display = s_asker;
        change.window = DefaultRootWindow(s_asker);
        std::memcpy(&event, &change, sizeof change);
        XPutBackEvent(s_asker, &event);
    };
    if (s_asked & RRScreenChangeNotifyMask) tell(XRRScreenChangeNotifyEvent{}, RRScreenChangeNotify);
    XRROutputChangeNotifyEvent change = {};
    change.subtype = RRNotify_OutputChange;
    change.output = s_monitors[0];
    change.connection = connection;
    if (s_asked & RROutputChangeNotifyMask) tell(change, RRNotify);
    // What the host does first it may do before it looks for events.
    for (u32 turn = 0; turn < 2; ++turn) HostMonitorPrimary();
}

// Switched off, many count as unplugged. Then the machine may go to sleep, or the player leave.
TEST(Window, SurvivesLossOfOnlyMonitor) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    const HostRect monitor = HostMonitorPrimary().rect;
    s_isDark = true;
    TellOfMonitors(RR_Disconnected);
    EXPECT_EQ(HostMonitorPrimary().rect, monitor) << "windows keep their size";
    HostWindowDestroy(Create(HOST_WINDOW_PLAIN, {0, 0, 16, 16}));
    HostWindowShow(window, false);
    s_isDark = false;
    TellOfMonitors(RR_Connected);
    HostWindowShow(window, true);
    EXPECT_EQ(HostMonitorPrimary().rect, monitor);
    HostWindowDestroy(window);
}

// A laptop's own is still connected behind the closed lid.
TEST(Window, ListsOnlyActiveMonitors) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    s_isOther = true;
    screen.Resize(1000, 600);
    EXPECT_TRUE(Until([&] { return HostMonitorFromWindow(window).rect == HostRect{0, 0, 1000, 600}; }));
    EXPECT_EQ(SDL_GetNumVideoDisplays(), 1);
    s_isOther = false;
    HostWindowDestroy(window);
}

TEST(Window, TitleBarButtonsSendMessages) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    // A maximised window stands for full screen, which is the program's to do.
    const HostRect before = HostWindowGetClient(window);
    ASSERT_TRUE(Until([&] {
        const HostRect client = HostWindowGetClient(window);  // the manager may still be placing it
        const std::string title = std::to_string(client.left + 100) + " " + std::to_string(client.top - 8);
        screen.RunXdotool("mousemove " + title + " click --repeat 2 --delay 50 1 sleep 0.2");
        return Seen(WM_SYSCOMMAND) && Seen(WM_SYSCOMMAND)->wparam == SC_MAXIMIZE;
    }));
    EXPECT_TRUE(Until([&] { return HostWindowGetClient(window).Width() == before.Width(); }));
    HostWindowMinimize(window);
    ASSERT_TRUE(Until([] { return Seen(WM_SIZE)->wparam == SIZE_MINIMIZED; }));  // the manager may be slow
    EXPECT_TRUE(HostWindowIsMinimized(window));
    HostWindowRestore(window);
    EXPECT_EQ(Seen(WM_SIZE)->wparam, SIZE_RESTORED);
    ASSERT_TRUE(Until([&] {
        // A busy manager may put it away only now, or give the focus to nobody.
        if (WindowFocus() == window) return true;
        HostWindowRestore(window);
        HostSleep(100);
        return false;
    }));
    screen.RunXdotool("key alt+F4");
    ASSERT_TRUE(Until([&] { return !HostWindowExists(window); }));
    EXPECT_TRUE(Seen(WM_CLOSE));
}

TEST(Window, StaysVisibleWithoutMinimizeSupport) {
    const TestScreen screen(TestScreen::NO_MANAGER);
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    HostWindowMinimize(window);
    EXPECT_FALSE(HostWindowIsMinimized(window));
    EXPECT_NE(Seen(WM_SIZE)->wparam, SIZE_MINIMIZED);
    HostWindowDestroy(window);
}

TEST(Window, HasProgramNameAndIcon) {
    HostProgramSetName("Ferry");
    const TestScreen screen(TestScreen::NO_MANAGER);  // it would add a picture of its own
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
    ASSERT_TRUE(UntilSeen(WM_PAINT));
    const HostRect client = HostWindowGetClient(window);
    const u32 width = static_cast<u32>(client.Width()), height = static_cast<u32>(client.Height());
    std::vector<u8> pixels(width * height * 3, 0x20);
    pixels[0] = 0xFF;  // blue comes first
    const std::string shown = screen.WaitForActiveWindow("Test");
    HostWindowDraw(window, pixels.data(), width, height, width * 3);
    EXPECT_TRUE(Until([&] {
        const std::vector<u32> screenPixels =
            screen.Capture(HostWindowGetClient(window));  // the frame may move it
        return screenPixels.front() == 0xFF2020FF && screenPixels.back() == 0xFF202020;
    }));
    EXPECT_EQ(screen.WaitForActiveWindow("Test"), shown)
        << "drawing makes no new window, which would lose keys";
    HostWindowDestroy(window);
}

// An input method composes: the text is there while it grows, and its result comes as characters.
TEST(Window, CompositionReportsChangesAndResult) {
    const TestScreen screen;
    const HWindow window = Create(HOST_WINDOW_FRAMED, {100, 100, 500, 400});
    ASSERT_TRUE(UntilSeen(WM_SETFOCUS));
    screen.RunXdotool("key alt");  // as after Alt+Tab: the input method takes all later keys
    ASSERT_TRUE(Until([] { return Seen(WM_SYSKEYUP); }));
    SDL_Event event = {};
    event.edit.type = SDL_TEXTEDITING;
    event.edit.windowID = 1;
    while (!SDL_GetWindowFromID(event.edit.windowID)) ++event.edit.windowID;
    std::strcpy(event.edit.text, "\u306b\U0001F600");
    event.edit.start = 1;
    event.edit.length = 1;
    SDL_PushEvent(&event);
    ASSERT_TRUE(UntilSeen(WM_IME_COMPOSITION));
    EXPECT_EQ(SeenCount(WM_IME_STARTCOMPOSITION), 1u);
    HostComposition composition;
    HostImeGetComposition(window, &composition);
    EXPECT_EQ(std::u16string(composition.text), u"\u306b\U0001F600");
    EXPECT_EQ(composition.targetStart, 1u);
    EXPECT_EQ(composition.targetLength, 2u);  // a pair
    EXPECT_EQ(composition.cursor, 3u);
    EXPECT_EQ(SeenCount(WM_CHAR), 0u);

    // Without a clause there is only a cursor, and not always that.
    for (const i32 cursor : {1, -1}) {
        s_seen.clear();
        event.edit.start = cursor;
        event.edit.length = -1;
        SDL_PushEvent(&event);
        ASSERT_TRUE(UntilSeen(WM_IME_COMPOSITION));
        HostImeGetComposition(window, &composition);
        EXPECT_EQ(composition.cursor, cursor < 0 ? 3u : 1u);
        EXPECT_EQ(composition.targetLength, 0u);
    }

    HostImeFinish(window, true);
    ASSERT_TRUE(UntilSeen(WM_IME_ENDCOMPOSITION));
    EXPECT_EQ(SeenCount(WM_CHAR), 3u);
    HostImeGetComposition(window, &composition);
    EXPECT_EQ(composition.length, 0u);

    event.text = {.type = SDL_TEXTINPUT, .windowID = event.edit.windowID, .text = "\u3002"};
    SDL_PushEvent(&event);
    EXPECT_TRUE(Until([] { return Typed().ends_with(u'\u3002'); }));
    HostWindowDestroy(window);
}

}  // namespace
