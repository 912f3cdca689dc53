// The tick of the frame system: time, window size and application events.
#include "engine/event/event.h"
#include "testlib/frameharness.h"
#include <cmath>
#include <cstring>
#include <functional>

static std::vector<f32> s_tickSeconds;    // smoothed
static std::vector<f32> s_renderSeconds;  // since the last rendered frame
static std::string s_events;

static void LogProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameSubscribe<FrameMsgTick>(msg.frame);
        FrameSubscribe<FrameMsgBeforeRender>(msg.frame);
        FrameSubscribe<FrameMsgAppEvent>(msg.frame);
        FrameSubscribe<FrameMsgLanguage>(msg.frame);
        FrameSubscribe<FrameMsgScreenSize>(msg.frame);
        break;
    case FrameMsgTick::ID: s_tickSeconds.push_back(msg.Data<FrameMsgTick>().seconds); break;
    case FrameMsgBeforeRender::ID: s_renderSeconds.push_back(msg.Data<FrameMsgBeforeRender>().seconds); break;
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

TEST(FrameTick, UnevenStepsAreSmoothed) {
    FrameHarness harness;
    FrameCreate(FRAME_ROOT, 0, 0, LogProc);
    for (u32 i = 0; i < 200; ++i) harness.Step(i % 2 ? 12 : 20);
    const f32 lastSeconds = s_tickSeconds.back();
    EXPECT_NEAR(lastSeconds, 0.016f, 0.001f);
    EXPECT_NEAR(s_tickSeconds[s_tickSeconds.size() - 2], lastSeconds, 0.002f);

    // After slow steps, the smoothed time runs slower, but never stops, and its sum stays correct.
    s_tickSeconds.clear();
    for (u32 i = 0; i < 20; ++i) harness.Step(240);
    for (u32 i = 0; i < 400; ++i) harness.Step(16);
    f32 sum = 0;
    for (const f32 tick : s_tickSeconds) {
        EXPECT_GE(tick, 0.0039f);
        sum += tick;
    }
    EXPECT_EQ(s_tickSeconds.size(), 420u);
    EXPECT_NEAR(sum, 20 * 0.24f + 400 * 0.016f, 0.1f);
}

// A timer does not count the part of the tick before it was set.
TEST(FrameTick, LongTickDoesNotShortenNewTimer) {
    static u32 s_timerCount;
    static std::function<void()> s_onPress;
    s_timerCount = 0;
    FrameHarness harness;
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID) s_onPress();
        if (msg.id == FrameMsgTimer::ID) ++s_timerCount;
    });
    FrameSetRect(frame, {0, 0}, {10, 10});
    FrameRegisterKey(frame, 'T');
    s_onPress = [&] { FrameSetTimer(frame, 1, 1); };
    harness.Step();
    OsInputPostEvent({OS_INPUT_KEY_DOWN, 0, 0, 'T', 0, nullptr});
    harness.Step(1000);
    EXPECT_EQ(s_timerCount, 0u);
    harness.Step(900);
    EXPECT_EQ(s_timerCount, 0u);
    harness.Step(100);
    EXPECT_EQ(s_timerCount, 1u);
    s_onPress = [&] { FrameSetTimer(frame, 1, 0); };
    harness.KeyUp(OsKey{'T'});
    harness.KeyDown(OsKey{'T'});
    EXPECT_EQ(s_timerCount, 2u) << "in the same picture";
}

TEST(FrameTick, NothingIsRenderedWhileWindowHasNoSize) {
    FrameHarness harness;
    FrameCreate(FRAME_ROOT, 0, 0, LogProc);
    harness.Step();
    harness.Resize({0, 0});
    s_renderSeconds.clear();
    for (u32 i = 0; i < 100; ++i) harness.Step(100);
    EXPECT_TRUE(s_renderSeconds.empty());
    harness.Resize({800, 600});
    ASSERT_EQ(s_renderSeconds.size(), 1u);
    EXPECT_EQ(s_renderSeconds[0], 1);  // at most one second
    EXPECT_EQ(s_events, "S");
}

// Handlers of the tick already get the new size, before anything is rendered.
TEST(FrameTick, NewSizeIsValidInSameTick) {
    static Coord2f s_corner;
    FrameHarness harness;
    const FrameId frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 0, [](const FrameMsg & msg) {
        if (msg.Is<FrameMsgTick>()) s_corner = FrameMapScreenPoint(msg.frame, {1, 1});
    });
    FrameSubscribe<FrameMsgTick>(frame);
    harness.Step();
    for (const Coord2u size : {Coord2u{1600, 1000}, Coord2u{1200, 900}}) {
        harness.Resize(size);
        EXPECT_EQ(s_corner, FrameMapScreenPoint(frame, {1, 1})) << size.x;
    }
}

TEST(FrameTick, AppEventsAreBroadcast) {
    FrameHarness harness;
    FrameCreate(FRAME_ROOT, 0, 0, LogProc);
    const auto post = [](u32 code, const char * text) {
        EventPost(EventContextGetActive(), EVENT_ALSO_IN_PLAYBACK, code, text,
                  static_cast<u32>(std::strlen(text)));
    };
    post(5, "five");
    post(6, "");
    harness.Step();
    EXPECT_EQ(s_events, "5five6");
    FrameSetLanguage(3);
    EXPECT_EQ(s_events, "5five6L3");
}
