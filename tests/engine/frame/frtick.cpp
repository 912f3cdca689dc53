// What the event loop makes of time, the screen and the program's own events.
#include "engine/event/event.h"
#include "testlib/framebench.h"
#include <cmath>
#include <cstring>
#include <functional>

static std::vector<f32> s_ticks;    // smoothed seconds
static std::vector<f32> s_renders;  // seconds a picture stands for
static std::string s_events;

static void ListenProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameSubscribe<FrameMsgTick>(msg.frame);
        FrameSubscribe<FrameMsgBeforeRender>(msg.frame);
        FrameSubscribe<FrameMsgAppEvent>(msg.frame);
        FrameSubscribe<FrameMsgLanguage>(msg.frame);
        FrameSubscribe<FrameMsgScreenSize>(msg.frame);
        break;
    case FrameMsgTick::ID: s_ticks.push_back(msg.Data<FrameMsgTick>().seconds); break;
    case FrameMsgBeforeRender::ID: s_renders.push_back(msg.Data<FrameMsgBeforeRender>().seconds); break;
    case FrameMsgAppEvent::ID: {
        const auto & event = msg.Data<FrameMsgAppEvent>();
        s_events +=
            std::to_string(event.code) + std::string(static_cast<const char *>(event.data), event.bytes);
        break;
    }
    case FrameMsgLanguage::ID: s_events += "L" + std::to_string(msg.Data<FrameMsgLanguage>().language); break;
    case FrameMsgScreenSize::ID: s_events += "S"; break;
    default: break;
    }
}

TEST(FrameTick, TimeMovesEvenly) {
    FrameHarness bench;
    FrameCreate(FRAME_ROOT, 0, 0, ListenProc);
    for (u32 i = 0; i < 200; ++i) bench.Step(i % 2 ? 12 : 20);
    const f32 last = s_ticks.back();
    EXPECT_NEAR(last, 0.016f, 0.001f);
    EXPECT_NEAR(s_ticks[s_ticks.size() - 2], last, 0.002f);

    // After a slow stretch things go on slowly, but they go on; nothing is lost in the end.
    s_ticks.clear();
    for (u32 i = 0; i < 20; ++i) bench.Step(240);
    for (u32 i = 0; i < 400; ++i) bench.Step(16);
    f32 sum = 0;
    for (const f32 tick : s_ticks) {
        EXPECT_GE(tick, 0.0039f);
        sum += tick;
    }
    EXPECT_EQ(s_ticks.size(), 420u);
    EXPECT_NEAR(sum, 20 * 0.24f + 400 * 0.016f, 0.1f);
}

// A timer counts from when it is set: the picture in which that was done is over before.
TEST(FrameTick, LongPicturesShortenNoTimer) {
    static u32 s_fired;
    static std::function<void()> s_onPress;
    s_fired = 0;
    FrameHarness bench;
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID) s_onPress();
        if (msg.id == FrameMsgTimer::ID) ++s_fired;
    });
    FrameSetRect(frame, {0, 0}, {10, 10});
    FrameRegisterKey(frame, 'T');
    s_onPress = [&] { FrameSetTimer(frame, 1, 1); };
    bench.Step();
    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'T', 0, nullptr});
    bench.Step(1000);
    EXPECT_EQ(s_fired, 0u);
    bench.Step(900);
    EXPECT_EQ(s_fired, 0u);
    bench.Step(100);
    EXPECT_EQ(s_fired, 1u);
    s_onPress = [&] { FrameSetTimer(frame, 1, 0); };
    bench.KeyUp(OsKey{'T'});
    bench.KeyDown(OsKey{'T'});
    EXPECT_EQ(s_fired, 2u) << "in the same picture";
}

TEST(FrameTick, NothingIsDrawnWithoutAScreen) {
    FrameHarness bench;
    FrameCreate(FRAME_ROOT, 0, 0, ListenProc);
    bench.Step();
    bench.Resize({0, 0});
    s_renders.clear();
    for (u32 i = 0; i < 100; ++i) bench.Step(100);
    EXPECT_TRUE(s_renders.empty());
    bench.Resize({800, 600});
    ASSERT_EQ(s_renders.size(), 1u);
    EXPECT_EQ(s_renders[0], 1);  // at most a second passes at once
    EXPECT_EQ(s_events, "S");
}

// What is placed in the same turn goes by it, before the picture is drawn.
TEST(FrameTick, ANewSizeHoldsAtOnce) {
    static Coord2f s_corner;
    FrameHarness bench;
    const FrameId frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 0, [](const FrameMsg & msg) {
        if (msg.Is<FrameMsgTick>()) s_corner = FrameMapScreenPoint(msg.frame, {1, 1});
    });
    FrameSubscribe<FrameMsgTick>(frame);
    bench.Step();
    for (const Coord2u size : {Coord2u{1600, 1000}, Coord2u{1200, 900}}) {
        bench.Resize(size);
        EXPECT_EQ(s_corner, FrameMapScreenPoint(frame, {1, 1})) << size.x;
    }
}

TEST(FrameTick, PassesOnWhatTheProgramPosts) {
    FrameHarness bench;
    FrameCreate(FRAME_ROOT, 0, 0, ListenProc);
    const auto post = [](u32 code, const char * text) {
        EventPost(EventContextGetActive(), true, code, text, static_cast<u32>(std::strlen(text)));
    };
    post(5, "five");
    post(6, "");
    bench.Step();
    EXPECT_EQ(s_events, "5five6");
    FrameSetLanguage(3);
    EXPECT_EQ(s_events, "5five6L3");
}
