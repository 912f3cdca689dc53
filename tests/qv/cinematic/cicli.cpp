#include "qv/cinematic/cicli.h"
#include "engine/agent/agent.h"
#include "engine/agent/agrecord.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/cicli.h"
#include "testlib/topicharness.h"

class CinematicTest : public testing::Test {
protected:
    template <u32 N>
    static void CopyCodedText(char16_t (&dest)[N], const CodedChar * text) {
        std::copy(text, text + TextCodedLen(text) + 1, reinterpret_cast<CodedChar *>(dest));
    }
    void StartCinematic(f32 endSeconds) {
        m_harness.Receive(CinematicCameraMsg{
            .startSeconds = 2, .eye = {100, 0, 0}, .target = {0, 0, 0}, .fov = 1, .isSmooth = 1});
        m_harness.Receive(CinematicCameraMsg{.startSeconds = 0, .eye = {0, 0, 0}, .target = {0, 9, 0}});
        CinematicTextMsg text = {.startSeconds = 1, .displayMs = 500};
        CopyCodedText(text.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Hush."}}));
        m_harness.Receive(text);
        m_harness.Receive(CinematicActionMsg{.startSeconds = endSeconds, .action = CINEMATIC_END});
        m_harness.Receive(CinematicBeginMsg{});
    }
    TopicHarness m_harness;
    EventSpy<CinematicBegan> m_cinematicBegan;
    EventSpy<CinematicEnded> m_cinematicEnded;
    EventSpy<CinematicText> m_text;
    CinematicCamera m_camera = {};
};

TEST_F(CinematicTest, ActionsRunAtTheirTimes) {
    EXPECT_FALSE(CinematicCliGetCamera(&m_camera));
    StartCinematic(3);
    EXPECT_EQ(m_cinematicBegan.TakeCount(), 1u);
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_EQ(m_camera.eye.x, 0);
    EXPECT_NEAR(m_camera.fov, 1.309f, 0.001f);
    CinematicCliTick(0.9f);
    EXPECT_EQ(m_text.TakeCount(), 0u);
    CinematicCliTick(0.1f);
    EXPECT_EQ(m_text.TakeCount(), 1u);
    CinematicCliGetCamera(&m_camera);
    EXPECT_NEAR(m_camera.eye.x, 50, 0.1f);
    EXPECT_FALSE(m_camera.isSmooth)
        << "the movement begins at the next key; the current one was reached by a cut";
    CinematicCliTick(1.5f);
    CinematicCliGetCamera(&m_camera);
    EXPECT_EQ(m_camera.eye.x, 100);
    CinematicCliTick(0.6f);
    EXPECT_EQ(m_cinematicEnded.TakeCount(), 1u);
    EXPECT_FALSE(CinematicCliIsRunning());
}

TEST_F(CinematicTest, InvalidCamerasAreIgnored) {
    constexpr f32 TINY = 1e-40f, HUGE_DISTANCE = 1e30f;
    StartCinematic(3);
    m_harness.Receive(CinematicCameraMsg{.target = {0, 9, 0}, .fov = TINY});
    m_harness.Receive(CinematicCameraMsg{.eye = {HUGE_DISTANCE, 0, 0}, .target = {0, 9, 0}});
    m_harness.Receive(CinematicBeginMsg{});
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_GT(m_camera.fov, 0.1f);
    EXPECT_LT(m_camera.eye.x, 1000);
}

// However a cinematic is interrupted, each one that has begun also ends, and only once.
TEST_F(CinematicTest, EachCinematicEndsExactlyOnce) {
    StartCinematic(30);
    StartCinematic(20);  // interrupts the first one
    EXPECT_EQ(m_cinematicBegan.TakeCount(), 2u);
    EXPECT_EQ(m_cinematicEnded.TakeCount(), 1u);
    m_harness.Receive(CinematicStopMsg{});
    m_harness.Receive(CinematicStopMsg{});
    EXPECT_EQ(m_cinematicEnded.TakeCount(), 1u);
    m_text.onEvent = [](const CinematicText &) { CinematicCliStop(); };  // from within an action
    StartCinematic(30);
    CinematicCliTick(5);
    EXPECT_EQ(m_cinematicEnded.TakeCount(), 1u);
    m_harness.Receive(CinematicBeginMsg{});  // Without any actions, it ends with the next frame.
    ASSERT_TRUE(CinematicCliGetCamera(&m_camera));
    EXPECT_GT(m_camera.fov, 1);
    CinematicCliTick(0.1f);
    EXPECT_EQ(m_cinematicBegan.TakeCount(), 2u);
    EXPECT_EQ(m_cinematicEnded.TakeCount(), 1u);
}

// The server identifies characters by agent ids, and the client inserts their names.
TEST_F(CinematicTest, TextsContainTheNamesOfAgents) {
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
    CopyCodedText(name.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Bram Oddly"}}));
    m_harness.Receive(name);
    CinematicTextMsg text = {.displayMs = 500};
    CopyCodedText(text.text, TextEncode(GREETING, {{TEXT_AGENT1, AGENT}}));
    m_harness.Receive(text);
    bool isNamed = false;
    m_text.onEvent = [&](const CinematicText & cinematicText) {
        isNamed =
            TextIsSame(cinematicText.text, TextEncode(GREETING, {{TEXT_CODED1, CharCliAgentGetName(AGENT)}}));
    };
    m_harness.Receive(CinematicBeginMsg{});
    CinematicCliTick(0.1f);
    EXPECT_TRUE(isNamed);
    AgentRemoveAll();
}
