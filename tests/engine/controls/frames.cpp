// Controls that their parent destroys during a notification, and CtlLayout.
#include "controlharness.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctllayout.h"
#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctltextselectable.h"
#include <cstdio>

// Checks that controls survive being destroyed by their parent while they notify it, and that
// CtlLayout places and measures frames as computed by hand. The first test repeats the same input
// for each control and destroys it one notification later each time. The layout tests use children
// of fixed size: a layout is built with Begin, Add and End calls, applied to the window, and read
// back as a string after a step of the harness.
TEST(Controls, CanBeDestroyedByEachNotification) {
    constexpr struct {
        FrameProc proc;
        u32 styles;
    } CONTROLS[] = {
        {CtlTextProc, 0},
        {CtlImgProc, 0},
        {CtlImageListProc, 0},
        {CtlBtnProc, CTLBTN_STYLE_TOGGLE},
        {CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_ON_PRESS},
        {CtlTextBtnProc, 0},
        {CtlTextBtnProc, CTLTEXTBTN_STYLE_ON_PRESS},
        {CtlSliderProc, 0},
        {CtlProgressProc, 0},
        {CtlTextSelectableProc, 0},
        {CtlTextSelectableProc, CTLTEXTSELECTABLE_STYLE_ON_RELEASE | CTLTEXTSELECTABLE_STYLE_HOVER},
        {CtlScrollProc, 0}};
    constexpr CtlRange RANGE = {0, 50};
    ControlHarness harness(CtlTextProc);
    for (const auto & control : CONTROLS) {
        // With 0 the first notification destroys the control, with 3 the fourth. A control that
        // sends fewer survives the input and is destroyed at the end of the round.
        for (u32 notificationsBefore = 0; notificationsBefore < 10; ++notificationsBefore) {
            const bool isSlider = control.proc == CtlSliderProc;
            // The slider gets its range when it is created, the scroll bar through a call further
            // down.
            harness.control =
                harness.AddControl(control.proc, control.styles, isSlider ? &RANGE : nullptr, {100, 100});
            u32 remaining = notificationsBefore;
            harness.onNotify = [&](const FrameNotifyMsg & notify) {
                // The old value is tested, so this is true once, at 0; the counter then wraps to
                // its maximum and later notifications pass.
                if (!remaining--) FrameDestroy(notify.frame);
            };
            // Any of the steps may have destroyed the control, so validity is checked again before
            // each direct use.
            const auto ifValid = [&](auto && action) {
                if (FrameIsValid(harness.control)) action();
            };
            ifValid([&] {
                if (control.proc == CtlScrollProc) CtlScrollSetRange(harness.control, RANGE);
            });
            ifValid([&] {
                // The rate is far above the usual, so that the bar can finish within a single
                // step.
                if (control.proc == CtlProgressProc) CtlProgressSetRate(harness.control, 1e9f);
            });
            ifValid([&] {
                if (control.proc == CtlScrollProc) CtlScrollAnimate(harness.control, 20);
            });
            harness.frameHarness.Step();
            ifValid([&] { FrameSend<FrameMsgMouseFocus>(FrameFind(harness.control), {true}); });
            harness.PressMouse({50, 50});
            harness.FireTimer();
            harness.MoveMouse({50, 80});
            harness.ReleaseMouse({50, 80});
            harness.PressKey(OS_KEY_ENTER);
            harness.PressKey(OS_KEY_RIGHT);
            // Text may finish decoding long after it was requested, here after all the input.
            ifValid([&] { FrameSend<FrameMsgDecodedText>(FrameFind(harness.control), {0, u"late"}); });
            ifValid([&] { FrameEnable(harness.control, false); });
            harness.frameHarness.Step();
            if (FrameIsValid(harness.control)) FrameDestroy(harness.control);
        }
    }
}

// --- the layout ---------------------------------------------------------------------------------------

static void FixedSizeProc(const FrameMsg & msg) {  // user data: width * 1000 + height
    if (msg.id != FrameMsgMeasure::ID) return;
    // 40010 stands for 40 x 10. Heights must stay below 1000, or they would spill over into the
    // width.
    const uptr size = FrameGetUserData(msg.frame);
    msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(size / 1000), static_cast<f32>(size % 1000)};
}

class CtlLayoutTest : public testing::Test {
protected:
    CtlLayoutTest() : window(FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg &) {})) {
        FrameSetRect(window, {0, 0}, {200, 100});
    }
    void Add(u32 code, u32 width, u32 height) {
        FrameSetUserData(FrameCreate(window, 0, code, FixedSizeProc), width * 1000 + height);
    }
    std::string ChildRects(const Coord2f & size = {200, 100}) {
        // The rectangles are read after a step and listed in the order of the window's children,
        // whatever the order in the layout.
        layout.Apply(window, size);
        harness.Step();
        std::string rects;
        for (const FrameId child : FrameGetChildren(window)) {
            const FrameGeometry geometry = FrameGetGeometry(child);
            char text[64];
            std::snprintf(text, sizeof text, "%g,%g %gx%g  ", geometry.position.x, geometry.position.y,
                          geometry.size.x, geometry.size.y);
            rects += text;
        }
        return rects;
    }

    // Members are built in the order of declaration, so the harness exists before the constructor
    // creates the window.
    FrameHarness harness;
    FrameId window;
    CtlLayout layout;
};

TEST_F(CtlLayoutTest, LaysOutFramesInRowsAndColumns) {
    Add(1, 40, 10);
    Add(2, 60, 20);
    layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    layout.AddSpace(5);
    layout.AddFrame(2, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    layout.End();
    // y grows upwards: at the top of a height of 100, a frame 10 high starts at 90 and one 20 high
    // at 80. The second x is 40 + 5.
    EXPECT_EQ(ChildRects(), "0,90 40x10  45,80 60x20  ");
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{105, 20}));
    FrameShow(FrameGetChild(window, 1), false);
    // A hidden frame takes no room, but the space after it stays: 5 + 60.
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{65, 20}));

    FrameShow(FrameGetChild(window, 1), true);
    Add(3, 30, 30);
    layout.Clear();
    layout.BeginColumn();
    layout.AddFrame(3, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({2, 3, 4, 5});
    layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({50, 0});
    // A zero leaves that dimension as measured, so the width stays 60 while the height becomes 24.
    layout.AddFrame(2, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({0, 24});
    layout.End();
    layout.End();
    // The margins are left, bottom, right and top: frame 3 is 200 - 2 - 4 wide and starts at 100 -
    // 5 - 30. It uses 38 in height, so the row spans 38 to 62. The row is 50 + 60 wide and starts
    // at 90 on the right; frame 1, 10 high, is centred at 38 + 7.
    EXPECT_EQ(ChildRects(), "90,45 50x10  140,38 60x24  2,65 194x30  ");
    // 50 + 60 wide, and 38 + 24 high.
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{110, 62}));
    ChildRects({20, 10});  // must not crash when the space is too small
}

TEST_F(CtlLayoutTest, MissingEndIsReported) {
    Add(1, 40, 10);
    layout.BeginRow();
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    EXPECT_VERIFY(layout.Apply(window, {10, 10}));
    EXPECT_VERIFY(layout.Measure(window, {10, 10}));
}
