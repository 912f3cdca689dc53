/*
 * Tests windows through messages posted to them and through functions that run inside their paint
 * handler. The window class records the input it receives and lets each test supply the drawing
 * code, which measures or draws text and examines the pixels. SDL's query for the display size is
 * replaced, so that a test can pretend to have a screen of another height. A short test of the
 * floating-point precision setting stands at the end.
 */
#include "base/os/dialog/oswindow.h"
#include "base/os/system/fpu.h"
#include "testlib/test.h"
#include <SDL.h>
#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>
#include <functional>

static int s_lines;  // simulated height of the screen; 0: the real one

// Replaces SDL's function.
extern "C" int SDL_GetDisplayBounds(int display, SDL_Rect * rect) {
    // The definition in this program takes precedence over the one in the SDL library, and
    // RTLD_NEXT finds the library's function behind it. The address is looked up once, at the
    // first call.
    static const auto s_original =
        reinterpret_cast<int (*)(int, SDL_Rect *)>(dlsym(RTLD_NEXT, "SDL_GetDisplayBounds"));
    const int result = s_original(display, rect);
    // Only the height is changed; the position and width remain those of the real display.
    if (s_lines) rect->h = s_lines;
    return result;
}

namespace {

class CTestWindow : public OsWindow {
public:
    // The environment must be set before the window is created, since SDL reads the driver's name
    // when its video system starts.
    CTestWindow(u32 width, u32 height) {
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("LC_ALL", "C", 1);  // the language decides how lines break
        OsWindowCreate(this, "Test", width, height, true);
    }
    void OnIdle() override { ++idle; }
    void OnInput(const OsInputEvent & event) override {
        input.push_back(event.type);
        if (event.type == OS_INPUT_BUTTON_DOWN) pressed = {event.x, event.y};
    }
    void OnPaint(u8 * bits, u32 width) override {
        if (paint) paint(bits, width);
    }
    // The tests use the results of the function right after this call, so the redraw has to paint
    // before it returns.
    void Paint(std::function<void(u8 * bits, u32 width)> how) {
        paint = std::move(how);
        OsWindowRedraw(this);
    }

    std::function<void(u8 * bits, u32 width)> paint;
    std::vector<u32> input;
    // Position of the latest button press; the negative start value lets a test wait for the first
    // one.
    Coord2i pressed = {-1, -1};
    u32 idle = 0;
};

TEST(OsWindow, ReceivesInputUntilClosed) {
    CTestWindow first(601, 203), second(100, 100);
    const HWindow handle = OsWindowGetHandle(&first);
    ASSERT_TRUE(handle);
    // Sizes are rounded up, here to multiples of four: 601 becomes 604 and 203 becomes 204.
    EXPECT_EQ(HostWindowGetClient(handle).Width(), 604);
    EXPECT_EQ(HostWindowGetClient(handle).Height(), 204);
    EXPECT_EQ(OsWindowGetActive(), OsWindowGetHandle(&second));
    while (HostMessageIsPending()) OsWindowPump(OS_PUMP_POLL);
    EXPECT_TRUE(OsWindowPump(OS_PUMP_POLL));
    EXPECT_GE(first.idle, 1u);

    // Creating the windows may have caused input already, which must not count below.
    first.input.clear();
    second.input.clear();

    // Only the modal window receives input, including keys typed in other windows. Those cannot even be closed.
    OsWindow * previous = OsWindowSetModal(&second);
    // Both handles are read before the loop starts, so closing the second window does not affect
    // the list. The character posted to the first window must reach the second one, and the
    // request to close the first is ignored.
    for (const HWindow window : {handle, OsWindowGetHandle(&second)}) {
        HostMessagePost(window, WM_CHAR, 'a', 0);
        HostMessagePost(window, WM_CLOSE, 0, 0);
    }
    while (HostMessageIsPending()) OsWindowPump();
    OsWindowSetModal(previous);
    EXPECT_EQ(first.input, std::vector<u32>{});
    EXPECT_EQ(second.input, (std::vector<u32>{OS_INPUT_CHAR, OS_INPUT_CHAR}));
    EXPECT_FALSE(OsWindowGetHandle(&second));
    // After the active window has closed, the remaining one takes its place.
    EXPECT_EQ(OsWindowGetActive(), handle);

    OsWindowSetTimer(&first, 1);
    while (first.input.empty()) OsWindowPump();
    EXPECT_EQ(first.input[0], OS_INPUT_TIMER);
    HostMessagePostQuit(3);
    EXPECT_FALSE(OsWindowPump());  // the program's own event loop still receives the message
    HostMessage quit;
    ASSERT_TRUE(HostMessageTake(&quit));
    EXPECT_EQ(quit.wparam, 3u);
    OsWindowClose(&first);
    EXPECT_FALSE(OsWindowPump());
    // The same object must be usable again for a new window after it was closed and destroyed.
    OsWindowDestroy(&first);
    OsWindowCreate(&first, "Again", 40, 40, false);
    EXPECT_TRUE(OsWindowPump(OS_PUMP_POLL));
    // Destroying a window from its own paint handler is refused with an assertion.
    first.Paint([&](u8 *, u32) { EXPECT_ASSERT(OsWindowDestroy(&first)); });
}

// Messages must be readable on high-resolution screens, too.
TEST(OsWindow, ScalesOnHighResolutionScreen) {
    // Must be set before the window is created. With 2160 lines the scale is 2, so that 200 by 100
    // becomes 400 by 200 real pixels.
    s_lines = 2160;
    CTestWindow window(200, 100);
    const HWindow handle = OsWindowGetHandle(&window);
    EXPECT_EQ(HostWindowGetClient(handle).Width(), 400);
    HostMessagePost(handle, WM_LBUTTONDOWN, 0, MessagePoint(398, 100));
    while (window.pressed.x < 0) OsWindowPump();
    // Input arrives in unscaled coordinates: the real point (398, 100) is halved to (199, 50).
    EXPECT_EQ(window.pressed, (Coord2i{199, 50}));
    OsWindowResize(&window, 200, 140);
    EXPECT_EQ(HostWindowGetClient(handle).Height(), 280);
}

// Bounds of the dark pixels, with right and bottom exclusive. A single dark pixel at (5, 3) gives
// left 5, right 6, top 3 and bottom 4. Without any, right stays at -1.
struct Ink {
    i32 left = INT32_MAX, right = -1, top = INT32_MAX, bottom = -1;
};
Ink FindInk(const u8 * bits, u32 width, u32 height) {
    Ink ink;
    for (i32 y = 0; y < static_cast<i32>(height); ++y) {
        for (i32 x = 0; x < static_cast<i32>(width); ++x) {
            // Looks at the first of the three bytes of a pixel, which is enough for black text on
            // a light background. The faint edges of smoothed letters count as background.
            if (bits[(static_cast<usize>(y) * width + static_cast<usize>(x)) * 3] > 0xC0) continue;
            ink = {std::min(ink.left, x), std::max(ink.right, x + 1), std::min(ink.top, y),
                   std::max(ink.bottom, y + 1)};
        }
    }
    return ink;
}

TEST(OsWindow, TextHasReportedWidthAndAlignment) {
    CTestWindow window(400, 80);
    const HostRect rect = {20, 10, 380, 70};
    const u32 font = OsWindowAddFont(&window, -22, true, false);
    EXPECT_EQ(OsWindowGetFontHeight(&window, font), 22u);
    // Text can only be measured during a paint; at other times the width is 0. The cases below
    // therefore measure inside the paint function.
    EXPECT_EQ(OsWindowGetTextWidth(&window, font, "Outside a paint"), 0u);
    EXPECT_ASSERT(OsWindowGetFontHeight(&window, font + 1));
    struct Case {
        u32 flags;
        i32 left, right;  // where the text must begin and end; -1: anywhere
        i32 middle;
    };
    // If right and centre are both given, right wins. The centre of the rectangle is at x = (20 +
    // 380) / 2 = 200 and y = (10 + 70) / 2 = 40.
    for (const Case & c : {Case{0, 20, -1, -1}, Case{OS_TEXT_RIGHT | OS_TEXT_CENTER, -1, 380, -1},
                           Case{OS_TEXT_CENTER | OS_TEXT_MIDDLE, -1, -1, 200}}) {
        window.Paint([&](u8 * bits, u32 width) {
            const char * text = "Heavy MH";
            OsWindowDrawText(&window, font, 0, rect, c.flags, text, nullptr);
            const Ink ink = FindInk(bits, width, 80);
            // The tolerance is needed because the reported width includes the space beside the
            // letters.
            EXPECT_NEAR(ink.right - ink.left, static_cast<i32>(OsWindowGetTextWidth(&window, font, text)), 4);
            if (c.left >= 0) EXPECT_NEAR(ink.left, c.left, 2);
            if (c.right >= 0) EXPECT_NEAR(ink.right, c.right, 2);
            if (c.middle >= 0) EXPECT_NEAR((ink.left + ink.right) / 2, c.middle, 2);
            if (c.flags & OS_TEXT_MIDDLE) EXPECT_NEAR((ink.top + ink.bottom) / 2, 40, 4);
        });
    }
}

TEST(OsWindow, BreaksLinesBetweenWords) {
    CTestWindow window(400, 80);
    const u32 font = OsWindowAddFont(&window, -12, false, false);
    // Draws line by line until the text ends and returns the pieces. Each call stores in next
    // where the following line begins, so a call that does not advance would repeat forever.
    const auto lines = [&](const char * text, i32 width, u32 flags) {
        std::vector<std::string> drawnLines;
        window.Paint([&](u8 *, u32) {
            for (const char *cursor = text, *next; *cursor; cursor = next) {
                OsWindowDrawText(&window, font, 0, {0, 0, width, 20}, flags, cursor, &next);
                drawnLines.emplace_back(cursor, next);
            }
        });
        return drawnLines;
    };
    using Lines = std::vector<std::string>;
    EXPECT_EQ(lines("one\ntwo", 5, 0), (Lines{"one\n", "two"}));
    // The spaces at a break belong to the line before it, and none are lost.
    EXPECT_EQ(lines("one two  three", 60, OS_TEXT_WRAP), (Lines{"one two  ", "three"}));
    // Even if nothing fits, a line takes one whole character. The first two consist of two and
    // three bytes in UTF-8 and must not be split.
    EXPECT_EQ(lines("\xC3\xA4\xE2\x82\xAC!", 1, OS_TEXT_WRAP), (Lines{"\xC3\xA4", "\xE2\x82\xAC", "!"}));
    // A word that is too long is broken inside, but only after the line has been filled with more
    // than a few letters.
    const Lines split = lines("Donaudampfschifffahrt", 60, OS_TEXT_WRAP);
    EXPECT_GT(split.size(), 1u);
    EXPECT_GT(split[0].size(), 4u);
}

TEST(Fpu, SetsAndRestoresPrecision) {
    // Setting the precision returns the previous one, which is passed back at the end so that
    // later tests are not affected.
    const u32 oldPrecision = FpuSetPrecision(FPU_PRECISION_53);
    EXPECT_EQ(FpuGetPrecision(), FPU_PRECISION_53);
    EXPECT_EQ(FpuSetPrecision(oldPrecision), FPU_PRECISION_53);
    EXPECT_EQ(FpuGetPrecision(), oldPrecision);
}

}  // namespace
