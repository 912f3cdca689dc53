#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlslider.h"
#include "hand.h"

TEST(CtlSlider, StandsOnWholeValues) {
    const CtlRange range = {0, 10};
    Hand hand(CtlSliderProc, 0, &range);  // the thumb is 8 wide and travels 92
    CtlSliderSetValue(hand.control, 5);
    hand.Press({50, 10});
    for (const f32 x : {51.0f, 56.0f, 60.0f, 200.0f, 53.0f}) hand.Move({x, 10});
    hand.Release({53, 10});
    EXPECT_EQ(hand.Heard(), "press slide:6 slide:10 slide:5 release:5 ");
    hand.Key(OS_KEY_RIGHT);
    hand.Key(OS_KEY_UP);
    hand.Key(OS_KEY_TAB);
    EXPECT_EQ(hand.Heard(), "slide:6 slide:5 ");
    EXPECT_VERIFY(CtlSliderSetValue(hand.control, 11));
    EXPECT_EQ(CtlSliderGetValue(hand.control), 5);

    hand.Press({95, 10});  // beside the thumb: towards the pointer, as long as it is held
    EXPECT_EQ(hand.Heard(), "press slide:6 ");
    for (u32 i = 0; i < 10; ++i) hand.Timer();
    EXPECT_EQ(hand.Heard(), "slide:7 slide:8 slide:9 slide:10 ");
    hand.Release();
    EXPECT_EQ(hand.Heard(), "release:10 ");

    CtlSliderSetRange(hand.control, {3, 3});
    hand.Click({95, 10});
    hand.Key(OS_KEY_RIGHT);
    EXPECT_EQ(hand.Heard(), "press release:3 ");
}

TEST(CtlProgress, RunsToItsEnd) {
    Hand hand(CtlProgressProc);
    CtlProgressSetRate(hand.control, 100);
    f32 seconds = 0;
    for (; seconds < 3 && hand.Heard().empty(); seconds += 0.016f) hand.bench.Step(16);
    EXPECT_NEAR(seconds, 1, 0.1f);
    EXPECT_EQ(CtlProgressGetValue(hand.control), 100u);
    CtlProgressSetRate(hand.control, -1e30f);
    hand.bench.Step(16);
    EXPECT_EQ(hand.Heard(), "done ");
    EXPECT_EQ(CtlProgressGetValue(hand.control), 0u);
    CtlProgressSetMax(hand.control, 4000000000u);
    CtlProgressSetPercent(hand.control, 50);
    EXPECT_EQ(CtlProgressGetValue(hand.control), 2000000000u);
    CtlProgressSetMax(hand.control, 0);
    hand.bench.Step();
}

TEST(CtlScroll, AsksForWhatThePlayerWants) {
    Hand hand(CtlScrollProc, 0, nullptr, {12, 624});
    CtlScrollSetRange(hand.control, {0, 99});
    CtlScrollSetPage(hand.control, 10);  // the thumb is 60 long and moves 6 a position
    hand.bench.Step();
    const auto top = [](f32 place) { return Coord2f{6, 624 - place}; };
    struct {
        f32 place;
        const char * heard;
    } const CASES[] = {{5, "line:-1 "}, {620, "line:1 "}, {300, "page:1 "}, {40, ""}};
    for (const auto & each : CASES) {
        hand.Click(top(each.place));
        EXPECT_EQ(hand.Heard(), each.heard) << each.place;
    }
    CtlScrollSetPos(hand.control, 1000);
    EXPECT_EQ(CtlScrollGetPos(hand.control), 90);
    hand.Click(top(300));
    EXPECT_EQ(hand.Heard(), "page:-1 ");

    CtlScrollSetPos(hand.control, 0);
    hand.Press(top(20));
    hand.Move(top(22));
    hand.Move(top(50));
    hand.Move(top(5000));
    hand.Release(top(5000));
    EXPECT_EQ(hand.Heard(), "move:5 move:90 ");

    hand.Press(top(620));  // held: again and again, as long as the pointer stays on it
    hand.Timer();
    hand.Timer();
    EXPECT_EQ(hand.Heard(), "line:1 line:1 line:1 ");
    hand.Move(top(500));
    hand.Timer();
    EXPECT_EQ(hand.Heard(), "");
    hand.Release();
    for (const u32 key : {OS_KEY_PAGE_DOWN, OS_KEY_UP}) hand.Key(key);
    EXPECT_EQ(hand.Heard(), "page:1 line:-1 ");
}

TEST(CtlScroll, ShowsARange) {
    Hand hand(CtlScrollProc);
    CtlScrollSetRange(hand.control, {0, 99});
    CtlScrollSetPage(hand.control, 10);
    CtlScrollSetPos(hand.control, 50);
    struct {
        i32 first, end;
        const char * heard;
    } const CASES[] = {{52, 55, ""},         {40, 70, ""},         {45, 52, "move:45 "}, {30, 55, "move:45 "},
                       {58, 62, "move:52 "}, {55, 80, "move:55 "}, {90, 500, "move:90 "}};
    for (const auto & each : CASES) {
        CtlScrollEnsureVisible(hand.control, each.first, each.end);
        EXPECT_EQ(hand.Heard(), each.heard) << each.first << ' ' << each.end;
    }
}

TEST(CtlScroll, GlidesByWhatItWasAsked) {
    Hand hand(CtlScrollProc);
    CtlScrollSetRange(hand.control, {0, 99});
    hand.onNotify = [&](const FrameNotifyMsg & notify) {
        if (const auto * moved = notify.As<ScrollMoved>()) CtlScrollSetPos(hand.control, moved->pos);
    };
    i32 expected = 0;
    for (const u32 ms : {2u, 3u, 7u, 16u, 100u}) {  // pictures of any length
        CtlScrollAnimate(hand.control, 8);
        for (u32 time = 0; time < 1000; time += ms) hand.bench.Step(ms);
        EXPECT_EQ(CtlScrollGetPos(hand.control), expected += 8) << ms;
    }
    const auto turn = [&](i32 by, u32 times) {
        for (u32 i = 0; i < times; ++i) CtlScrollAnimate(hand.control, by), hand.bench.Step(10);
    };
    turn(-8, 3);  // faster than it moves
    for (u32 i = 0; i < 100; ++i) hand.bench.Step(10);
    EXPECT_EQ(CtlScrollGetPos(hand.control), expected -= 24);
    turn(500, 1);  // far beyond the end, and back
    turn(-8, 1);
    for (u32 i = 0; i < 100; ++i) hand.bench.Step(10);
    EXPECT_LT(CtlScrollGetPos(hand.control), 99);
}
