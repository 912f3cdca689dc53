#include "base/os/input/osinput.h"
#include "base/rtl/mem.h"
#include "testlib/screen.h"
#include <algorithm>
#include <cstdlib>

namespace {

iptr Procedure(HWindow window, u32 message, uptr wparam, iptr lparam) {
    OsInputWindowMessage(window, message, wparam, lparam);
    return message == WM_CLOSE ? 0 : HostWindowDefaultProc(window, message, wparam, lparam);
}

HWindow Create() {
    return HostWindowCreate(
        {u"Input", HOST_WINDOW_FRAMED, {100, 100, 500, 400}, true, true, Procedure, nullptr});
}

std::vector<OsInputEvent> Take() {
    std::vector<OsInputEvent> allEvents;
    OsInputEvent event;
    while (OsInputGetEvent(&event)) allEvents.push_back(event);
    return allEvents;
}

constexpr iptr Key(u32 scanCode, u32 flags = 0) {
    return static_cast<iptr>(scanCode << KEY_SCAN_SHIFT | flags);
}

struct Case {
    u32 message;
    uptr wparam;
    iptr lparam;
    i64 type;  // -1: no event
    u32 code;
    u32 flag;
};
constexpr Case CASES[] = {
    // The position of the key counts, not its character on the player's layout.
    {WM_KEYDOWN, 'A', Key(0x10), OS_INPUT_KEY_DOWN, 'Q', 0},
    {WM_KEYUP, 'A', Key(0x10, KEY_WAS_DOWN | KEY_RELEASED), OS_INPUT_KEY_UP, 'Q', OS_INPUT_REPEAT},
    {WM_KEYDOWN, VK_RETURN, Key(0x1C), OS_INPUT_KEY_DOWN, OS_KEY_ENTER, 0},
    {WM_KEYDOWN, VK_RETURN, Key(0x1C, KEY_EXTENDED), OS_INPUT_KEY_DOWN, OS_KEY_PAD_ENTER, 0},
    {WM_KEYDOWN, VK_CONTROL, Key(0x1D), OS_INPUT_KEY_DOWN, OS_KEY_CTRL, 0},
    {WM_KEYDOWN, VK_CONTROL, Key(0x1D, KEY_EXTENDED), OS_INPUT_KEY_DOWN, OS_KEY_RIGHT_CTRL, 0},
    {WM_KEYUP, VK_SNAPSHOT, Key(0x37, KEY_EXTENDED), OS_INPUT_KEY_UP, OS_KEY_PRINT_SCREEN, 0},
    {WM_KEYDOWN, 0x15, Key(0x72), OS_INPUT_KEY_DOWN, 0x70, 0},  // beside the space bar of Korean keyboards
    {WM_KEYDOWN, 0xFF, Key(0xFF), OS_INPUT_KEY_DOWN, OS_KEY_UNKNOWN, 0},
    {WM_KEYDOWN, VK_PROCESSKEY, Key(0x10), -1, 0, 0},
    {WM_SYSKEYDOWN, VK_F1 + 3, Key(0x3E), -1, 0, 0},
    {WM_SYSKEYDOWN, VK_RETURN, Key(0x1C), -1, 0, 0},
    {WM_SYSKEYDOWN, 'A', Key(0x1E), OS_INPUT_KEY_DOWN, 'A', 0},
    {WM_CHAR, 0xE4, KEY_WAS_DOWN, OS_INPUT_CHAR, 0xE4, OS_INPUT_REPEAT},
    {WM_CHAR, 0x7F, 0, -1, 0, 0},
    {WM_CHAR, '\r', 0, -1, 0, 0},
    {WM_LBUTTONDBLCLK, MK_LBUTTON, MessagePoint(-3, 7), OS_INPUT_BUTTON_DOWN, 0, 1},
    {WM_LBUTTONUP, 0, MessagePoint(-3, 7), OS_INPUT_BUTTON_UP, 0, 0},
    {WM_MBUTTONDOWN, 0, 0, OS_INPUT_BUTTON_DOWN, 1, 0},
    {WM_MBUTTONUP, 0, 0, OS_INPUT_BUTTON_UP, 1, 0},
    // Wheel messages have screen coordinates, wheel events window coordinates.
    {WM_MOUSEWHEEL, uptr{0xFF88} << 16, MessagePoint(97, 107), OS_INPUT_WHEEL, static_cast<u32>(-120), 0},
    {WM_CAPTURECHANGED, 0, 0, -1, 0, 0},  // no button is held
    {WM_XBUTTONDOWN, 2 << 16, 0, OS_INPUT_BUTTON_DOWN, 4, 0},
    {WM_CAPTURECHANGED, 0, 0, OS_INPUT_CAPTURE_LOST, 0, 0},
    {WM_ACTIVATE, 0x10000, 0, OS_INPUT_ACTIVATE, 0, 0},
    {WM_DEVICECHANGE, DBT_DEVICEARRIVAL, 0, OS_INPUT_DEVICE_CHANGE, 1, 0},
    {WM_DEVICECHANGE, 7, 0, -1, 0, 0},
    {WM_PAINT, 0, 0, -1, 0, 0},
};

TEST(OsInput, ConvertsMessagesToEvents) {
    TestUseOffscreenDriver();
    const HWindow window = Create();
    Take();
    for (const Case & c : CASES) {
        OsInputWindowMessage(window, c.message, c.wparam, c.lparam);
        const std::vector<OsInputEvent> events = Take();
        ASSERT_EQ(events.size(), c.type >= 0 ? 1u : 0u) << &c - CASES;
        if (c.type < 0) continue;
        EXPECT_EQ(events[0].type, c.type) << &c - CASES;
        EXPECT_EQ(events[0].code, c.code) << &c - CASES;
        EXPECT_EQ(events[0].flag, c.flag) << &c - CASES;
        if (c.lparam == MessagePoint(-3, 7) || c.message == WM_MOUSEWHEEL)
            EXPECT_EQ((Coord2i{events[0].x, events[0].y}), (Coord2i{-3, 7})) << &c - CASES;
    }
    HostWindowDestroy(window);
}

TEST(OsInput, DeletesUnreadEventsAfterTwoFrames) {
    TestUseOffscreenDriver();
    const HWindow window = Create();
    Take();
    OsInputWindowMessage(window, WM_CHAR, 'a', 0);
    OsInputPostEvent({OS_INPUT_IME_READING, 0, 0, 0, 0, MemAlloc(16)});  // its memory block is freed, too
    OsInputCompact(window);
    OsInputWindowMessage(window, WM_CLOSE, 0, 0);
    OsInputCompact(window);
    EXPECT_TRUE(HostWindowExists(window));
    OsInputWindowMessage(window, WM_CHAR, 'b', 0);
    OsInputCompact(window);
    EXPECT_FALSE(HostWindowExists(window));  // the program has not read the close event
    const std::vector<OsInputEvent> events = Take();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].code, u32{'b'});
}

// Processes messages like the event loop, and collects the events until one of this type has arrived.
bool PumpUntil(u32 type, std::vector<OsInputEvent> * events) {
    return TestUntil([&] {
        bool quit, found = false;
        while (OsPumpMessage(&quit)) {
        }
        for (const OsInputEvent & event : Take()) {
            events->push_back(event);
            found |= event.type == type;
        }
        return found;
    });
}

// While the player looks around with the mouse, every pixel of movement counts once, even beyond the edge of the
// screen.
TEST(OsInput, LockedMouseReportsMovement) {
    const TestScreen screen;
    const HWindow window = Create();
    std::vector<OsInputEvent> events;
    ASSERT_TRUE(PumpUntil(OS_INPUT_FOCUS_GAINED, &events));
    // The drag starts with a second press, before the program has processed the first one.
    screen.RunXdotool("mousemove 200 200 click 3 mousedown 3 sleep 0.3");
    while (std::count_if(events.begin(), events.end(),
                         [](const OsInputEvent & event) { return event.type == OS_INPUT_BUTTON_DOWN; }) < 2)
        ASSERT_TRUE(PumpUntil(OS_INPUT_BUTTON_DOWN, &events));
    OsInputWindowMessage(window, WM_MOUSEMOVE, MK_RBUTTON, MessagePoint(90, 70));  // already in the queue
    ASSERT_TRUE(OsMouseLock());
    const Coord2i oldPosition = HostMouseGetPosition();
    std::string moves;
    for (u32 i = 1; i <= 30; ++i) moves += "mousemove_relative -- " + std::to_string(5 * i) + " -3 ";
    screen.RunXdotool(moves + "mouseup 3");
    std::erase_if(events, [](const OsInputEvent & event) { return event.type == OS_INPUT_MOUSE_MOVE; });
    ASSERT_TRUE(PumpUntil(OS_INPUT_BUTTON_UP, &events));
    Coord2i movement = {};
    for (const OsInputEvent & event : events) {
        EXPECT_NE(event.type, OS_INPUT_CAPTURE_LOST);
        if (event.type == OS_INPUT_MOUSE_MOVE) movement = {movement.x + event.x, movement.y + event.y};
    }
    EXPECT_EQ(movement.x, 5 * 30 * 31 / 2);
    EXPECT_EQ(movement.y, -3 * 30);
    OsMouseUnlock();
    EXPECT_EQ(HostMouseGetPosition(), oldPosition);
    HostWindowDestroy(window);
}

// The key that is Q on the US layout, on a French keyboard.
TEST(OsInput, KeyCodesAreIndependentOfLayout) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    ASSERT_EQ(std::system("setxkbmap fr"), 0);
    const HWindow window = Create();
    const auto arrives = [](u32 type,
                            u32 code) {  // an earlier event of this type may still have been in the queue
        std::vector<OsInputEvent> events;
        while (PumpUntil(type, &events))
            if (std::ranges::any_of(events, [&](const OsInputEvent & event) {
                    return event.type == type && event.code == code;
                }))
                return true;
        return false;
    };
    EXPECT_TRUE(arrives(OS_INPUT_FOCUS_GAINED, 0));
    screen.RunXdotool("key 24");
    EXPECT_TRUE(arrives(OS_INPUT_KEY_DOWN, 'Q'));
    screen.RunXdotool("key 24");
    EXPECT_TRUE(arrives(OS_INPUT_CHAR, 'a'));
    EXPECT_EQ(OsKeyToChar('Q'), u'A');
    screen.RunXdotool("keydown 50 keydown 62 keyup 50");  // both Shift keys, one released
    EXPECT_TRUE(arrives(OS_INPUT_KEY_UP, OS_KEY_SHIFT));
    EXPECT_TRUE(OsIsKeyDown(OS_KEY_SHIFT));
    screen.RunXdotool("keyup 62");
    EXPECT_TRUE(arrives(OS_INPUT_KEY_UP, OS_KEY_SHIFT));
    EXPECT_FALSE(OsIsKeyDown(OS_KEY_SHIFT));
    EXPECT_FALSE(OsIsCapsLockOn());
    screen.RunXdotool("key Caps_Lock");
    EXPECT_TRUE(arrives(OS_INPUT_KEY_UP, OS_KEY_CAPS_LOCK));
    EXPECT_TRUE(OsIsCapsLockOn());
    EXPECT_EQ(OsKeyToChar(0x5B), u'+') << "of the number pad";
    EXPECT_EQ(OsKeyToChar(OS_KEY_UNKNOWN), 0);
    HostWindowDestroy(window);
}

}  // namespace
