#include "controlharness.h"
#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlslider.h"

TEST(CtlSlider, SliderSnapsToIntegers) {
    const CtlRange range = {0, 10};
    ControlHarness harness(CtlSliderProc, 0, &range);  // the thumb is 8 wide and travels 92
    CtlSliderSetValue(harness.control, 5);
    harness.PressMouse({50, 10});
    for (const f32 x : {51.0f, 56.0f, 60.0f, 200.0f, 53.0f}) harness.MoveMouse({x, 10});
    harness.ReleaseMouse({53, 10});
    EXPECT_EQ(harness.TakeLog(), "press slide:6 slide:10 slide:5 release:5 ");
    harness.PressKey(OS_KEY_RIGHT);
    harness.PressKey(OS_KEY_UP);
    harness.PressKey(OS_KEY_TAB);
    EXPECT_EQ(harness.TakeLog(), "slide:6 slide:5 ");
    EXPECT_VERIFY(CtlSliderSetValue(harness.control, 11));
    EXPECT_EQ(CtlSliderGetValue(harness.control), 5);

    harness.PressMouse({95, 10});  // beside the thumb: it moves towards the pointer while the button is held
    EXPECT_EQ(harness.TakeLog(), "press slide:6 ");
    for (u32 i = 0; i < 10; ++i) harness.FireTimer();
    EXPECT_EQ(harness.TakeLog(), "slide:7 slide:8 slide:9 slide:10 ");
    harness.ReleaseMouse();
    EXPECT_EQ(harness.TakeLog(), "release:10 ");

    CtlSliderSetRange(harness.control, {3, 3});
    harness.Click({95, 10});
    harness.PressKey(OS_KEY_RIGHT);
    EXPECT_EQ(harness.TakeLog(), "press release:3 ");
}

TEST(CtlProgress, ProgressStopsAtItsEnd) {
    ControlHarness harness(CtlProgressProc);
    CtlProgressSetRate(harness.control, 100);
    f32 seconds = 0;
    for (; seconds < 3 && harness.TakeLog().empty(); seconds += 0.016f) harness.frameHarness.Step(16);
    EXPECT_NEAR(seconds, 1, 0.1f);
    EXPECT_EQ(CtlProgressGetValue(harness.control), 100u);
    CtlProgressSetRate(harness.control, -1e30f);
    harness.frameHarness.Step(16);
    EXPECT_EQ(harness.TakeLog(), "done ");
    EXPECT_EQ(CtlProgressGetValue(harness.control), 0u);
    CtlProgressSetMax(harness.control, 4000000000u);
    CtlProgressSetPercent(harness.control, 50);
    EXPECT_EQ(CtlProgressGetValue(harness.control), 2000000000u);
    CtlProgressSetMax(harness.control, 0);
    harness.frameHarness.Step();
}

TEST(CtlScroll, InputRequestsScrollingFromParent) {
    ControlHarness harness(CtlScrollProc, 0, nullptr, {12, 624});
    CtlScrollSetRange(harness.control, {0, 99});
    CtlScrollSetPage(harness.control, 10);  // the thumb is 60 long and moves 6 per position
    harness.frameHarness.Step();
    const auto pointBelowTop = [](f32 distanceFromTop) { return Coord2f{6, 624 - distanceFromTop}; };
    struct {
        f32 distanceFromTop;
        const char * expectedLog;
    } const CASES[] = {{5, "line:-1 "}, {620, "line:1 "}, {300, "page:1 "}, {40, ""}};
    for (const auto & testCase : CASES) {
        harness.Click(pointBelowTop(testCase.distanceFromTop));
        EXPECT_EQ(harness.TakeLog(), testCase.expectedLog) << testCase.distanceFromTop;
    }
    CtlScrollSetPos(harness.control, 1000);
    EXPECT_EQ(CtlScrollGetPos(harness.control), 90);
    harness.Click(pointBelowTop(300));
    EXPECT_EQ(harness.TakeLog(), "page:-1 ");

    CtlScrollSetPos(harness.control, 0);
    harness.PressMouse(pointBelowTop(20));
    harness.MoveMouse(pointBelowTop(22));
    harness.MoveMouse(pointBelowTop(50));
    harness.MoveMouse(pointBelowTop(5000));
    harness.ReleaseMouse(pointBelowTop(5000));
    EXPECT_EQ(harness.TakeLog(), "move:5 move:90 ");

    harness.PressMouse(pointBelowTop(620));  // the arrow repeats while it is held and under the pointer
    harness.FireTimer();
    harness.FireTimer();
    EXPECT_EQ(harness.TakeLog(), "line:1 line:1 line:1 ");
    harness.MoveMouse(pointBelowTop(500));
    harness.FireTimer();
    EXPECT_EQ(harness.TakeLog(), "");
    harness.ReleaseMouse();
    for (const u32 key : {OS_KEY_PAGE_DOWN, OS_KEY_UP}) harness.PressKey(key);
    EXPECT_EQ(harness.TakeLog(), "page:1 line:-1 ");
}

TEST(CtlScroll, EnsureVisibleScrollsAsLittleAsPossible) {
    ControlHarness harness(CtlScrollProc);
    CtlScrollSetRange(harness.control, {0, 99});
    CtlScrollSetPage(harness.control, 10);
    CtlScrollSetPos(harness.control, 50);
    struct {
        i32 first, end;
        const char * expectedLog;
    } const CASES[] = {{52, 55, ""},         {40, 70, ""},         {45, 52, "move:45 "}, {30, 55, "move:45 "},
                       {58, 62, "move:52 "}, {55, 80, "move:55 "}, {90, 500, "move:90 "}};
    for (const auto & testCase : CASES) {
        CtlScrollEnsureVisible(harness.control, testCase.first, testCase.end);
        EXPECT_EQ(harness.TakeLog(), testCase.expectedLog) << testCase.first << ' ' << testCase.end;
    }
}

TEST(CtlScroll, AnimationScrollsTheFullDistance) {
    ControlHarness harness(CtlScrollProc);
    CtlScrollSetRange(harness.control, {0, 99});
    harness.onNotify = [&](const FrameNotifyMsg & notify) {
        if (const auto * moved = notify.As<ScrollMoved>()) CtlScrollSetPos(harness.control, moved->pos);
    };
    i32 expected = 0;
    for (const u32 ms : {2u, 3u, 7u, 16u, 100u}) {  // frame times
        CtlScrollAnimate(harness.control, 8);
        for (u32 time = 0; time < 1000; time += ms) harness.frameHarness.Step(ms);
        EXPECT_EQ(CtlScrollGetPos(harness.control), expected += 8) << ms;
    }
    const auto scrollRepeatedly = [&](i32 distance, u32 times) {
        for (u32 i = 0; i < times; ++i)
            CtlScrollAnimate(harness.control, distance), harness.frameHarness.Step(10);
    };
    scrollRepeatedly(-8, 3);  // requests arrive faster than the animation scrolls
    for (u32 i = 0; i < 100; ++i) harness.frameHarness.Step(10);
    EXPECT_EQ(CtlScrollGetPos(harness.control), expected -= 24);
    scrollRepeatedly(500, 1);  // far beyond the end, then back
    scrollRepeatedly(-8, 1);
    for (u32 i = 0; i < 100; ++i) harness.frameHarness.Step(10);
    EXPECT_LT(CtlScrollGetPos(harness.control), 99);
}
