#include "qv/cinematic/cicli.h"
#include "engine/agent/agent.h"
#include "engine/agent/agrecord.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/cicli.h"
#include "testlib/topicharness.h"

class Scenes : public testing::Test {
protected:
    template <u32 N>
    static void Put(char16_t (&dest)[N], const CodedChar * text) {
        std::copy(text, text + TextCodedLen(text) + 1, reinterpret_cast<CodedChar *>(dest));
    }
    void Tell(f32 end) {
        m_harness.Receive(
            SceneCameraMsg{.time = 2, .eye = {100, 0, 0}, .target = {0, 0, 0}, .fov = 1, .isGlide = 1});
        m_harness.Receive(SceneCameraMsg{.time = 0, .eye = {0, 0, 0}, .target = {0, 9, 0}});
        SceneTextMsg text = {.time = 1, .ms = 500};
        Put(text.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Hush."}}));
        m_harness.Receive(text);
        m_harness.Receive(SceneActMsg{.time = end, .act = SCENE_ACT_END});
        m_harness.Receive(SceneBeginMsg{});
    }
    TopicHarness m_harness;
    EventSpy<CinematicBegan> m_began;
    EventSpy<CinematicEnded> m_ended;
    EventSpy<CinematicText> m_text;
    CinematicCamera m_camera = {};
};

TEST_F(Scenes, PlayTheirRowsInTime) {
    EXPECT_FALSE(CinematicCliGetCamera(&m_camera));
    Tell(3);
    EXPECT_EQ(m_began.TakeCount(), 1u);
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_EQ(m_camera.eye.x, 0);
    EXPECT_NEAR(m_camera.fov, 1.309f, 0.001f);
    CinematicCliTick(0.9f);
    EXPECT_EQ(m_text.TakeCount(), 0u);
    CinematicCliTick(0.1f);
    EXPECT_EQ(m_text.TakeCount(), 1u);
    CinematicCliGetCamera(&m_camera);
    EXPECT_NEAR(m_camera.eye.x, 50, 0.1f);
    EXPECT_FALSE(m_camera.isSmooth) << "the view before this one was another: it is cut, not led there";
    CinematicCliTick(1.5f);
    CinematicCliGetCamera(&m_camera);
    EXPECT_EQ(m_camera.eye.x, 100);
    CinematicCliTick(0.6f);
    EXPECT_EQ(m_ended.TakeCount(), 1u);
    EXPECT_FALSE(CinematicCliIsRunning());
}

TEST_F(Scenes, ShowNothingThroughASenselessCamera) {
    constexpr f32 TINY = 1e-40f, HUGE_WAY = 1e30f;
    Tell(3);
    m_harness.Receive(SceneCameraMsg{.target = {0, 9, 0}, .fov = TINY});
    m_harness.Receive(SceneCameraMsg{.eye = {HUGE_WAY, 0, 0}, .target = {0, 9, 0}});
    m_harness.Receive(SceneBeginMsg{});
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_GT(m_camera.fov, 0.1f);
    EXPECT_LT(m_camera.eye.x, 1000);
}

// Whatever cuts a scene off, each one that began ends once.
TEST_F(Scenes, EndOnceHoweverTheyEnd) {
    Tell(30);
    Tell(20);  // the next one
    EXPECT_EQ(m_began.TakeCount(), 2u);
    EXPECT_EQ(m_ended.TakeCount(), 1u);
    m_harness.Receive(SceneStopMsg{});
    m_harness.Receive(SceneStopMsg{});
    EXPECT_EQ(m_ended.TakeCount(), 1u);
    m_text.onEvent = [](const CinematicText &) { CinematicCliStop(); };  // from within a row
    Tell(30);
    CinematicCliTick(5);
    EXPECT_EQ(m_ended.TakeCount(), 1u);
    m_harness.Receive(SceneBeginMsg{});  // without any row: over with the next frame
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_GT(m_camera.fov, 1);
    CinematicCliTick(0.1f);
    EXPECT_EQ(m_began.TakeCount(), 2u);
    EXPECT_EQ(m_ended.TakeCount(), 1u);
}

// A server names people by their numbers; the client knows what they are called.
TEST_F(Scenes, SpeakOfPeopleByName) {
    constexpr u32 AGENT = 9;
    constexpr TextId GREETING{20};
    CharCliStart();
    AgentSetWorldBounds({0, 0, 3072, 3072});
    m_harness.Receive(AgentAddMsg{.agent = AGENT,
                                  .def = AGENT_DEF_CHAR,
                                  .direction = {1, 0},
                                  .maxSpeed = 235,
                                  .moveSpeed = 1,
                                  .boundingRadius = 14});
    CharNameMsg name = {.agent = AGENT};
    Put(name.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bram Oddly"}}));
    m_harness.Receive(name);
    SceneTextMsg text = {.ms = 500};
    Put(text.text, TextEncode(GREETING, {{TEXT_AGENT1, AGENT}}));
    m_harness.Receive(text);
    bool isNamed = false;
    m_text.onEvent = [&](const CinematicText & shown) {
        isNamed = TextIsSame(shown.text, TextEncode(GREETING, {{TEXT_CODED1, CharCliAgentGetName(AGENT)}}));
    };
    m_harness.Receive(SceneBeginMsg{});
    CinematicCliTick(0.1f);
    EXPECT_TRUE(isNamed);
    AgentRemoveAll();
}
