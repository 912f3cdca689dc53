// Texts above agents: name plates, speech bubbles and numbers. Stubs replace the agents and the world.
#include "qv/ui/game/agenttext/agenttext.h"
#include "engine/frame/frameint.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/agenttext/atbase.h"
#include "qv/ui/game/agenttext/atcurve.h"
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uievents.h"
#include "testlib/uiharness.h"
#include <algorithm>
#include <random>

// Tests the texts above agents without a game world: the stubs answer from s_positions and fixed
// values. The layout tests call the overlap and curve functions directly, the former against a
// slow reference. The other tests use a fixture whose view calls AgentTextUpdate on every tick, so
// an agent is moved by writing s_positions and then advancing the harness, after which geometry
// and visibility can be read.
constexpr u32 AGENTS = 400;

static Coord3f s_positions[AGENTS];  // x and y: -1 to 1 in the view, z: distance

// Rejects 0 and everything from 400 up. The position lookup below has no bounds check of its own,
// and the random test creates texts for agents up to 419.
bool AvValidate(u32 agent) { return agent && agent < AGENTS; }
Coord3f AvGetPosition(u32 agent) { return s_positions[agent]; }
f32 AvGetHeight(u32) { return 0; }
u32 AvGetCharFlags(u32 agent) { return agent == 3 ? 0x80000000 : 0; }
constexpr u32 NPC = 20;
CharAllegiance AvGetAllegiance(u32 agent) {
    return agent == 1 ? CHAR_SELF : agent == NPC ? CHAR_NEUTRAL : CHAR_ENEMY;
}
CamView CamGetView() { return {}; }
Coord2f GmViewGetSize() { return {1024, 768}; }
u32 CharCliPlayerGetAgent(PlayerId player) { return player; }
const char16_t * CharCliPlayerGetName(PlayerId) { return u"Oda Finch"; }
u32 AvGetLevel(u32) { return 12; }
void AvGetProfessions(u32, u32 * primary, u32 * secondary) { *primary = 1, *secondary = 3; }
// Dividing by the depth of 100 gives x and y back: -0.6 becomes -60, and -60 / 100 is -0.6 again.
// Only a z below -50 ends up behind the camera. A distance of 5100 also becomes 100, so hiding far
// agents has to rest on the untransformed position.
void GrTransformPoints(GrTransform transform, GrTransformDirection, u32, Coord3f * point) {
    if (transform == GR_TRANSFORM_CAMERA)
        *point = {point->x * 100, point->y * 100, point->z < -50 ? -1.0f : 100.0f};
}

// --- layout

// Reference implementation: moves each rectangle up until it overlaps no previous one.
static void ResolveOverlapsSlowly(std::vector<Rect2f> * rects) {
    for (usize i = 1; i < rects->size(); ++i)
        for (usize k = i; k-- > 0;) {
            Rect2f & rect = (*rects)[i];
            const Rect2f & other = (*rects)[k];
            // Touching edges do not count as overlap. A rectangle placed exactly on top of another
            // must pass this test, or the loop would move it to the same place forever.
            if (std::min(other.x1, rect.x1) <= std::max(other.x0, rect.x0) ||
                std::min(other.y1, rect.y1) <= std::max(other.y0, rect.y0))
                continue;
            const f32 height = rect.y1 - rect.y0;
            rect.y0 = other.y1, rect.y1 = rect.y0 + height;
            // Starts again because the move may have caused a new overlap. Take earlier ones at y
            // 0 to 10 and 10 to 20 and a new one at 5 to 9 in the same column: the upper one is
            // clear at first, the lower one pushes the new one to 10 to 14, and only the restart
            // moves it on to 20 to 24.
            k = i;
        }
}

TEST(AgentTexts, OverlapsAreResolvedAsByReference) {
    std::minstd_rand random(TestSeed());
    const auto pickBelow = [&](u32 limit) { return static_cast<f32>(random() % limit); };
    for (u32 round = 0; round < 300; ++round) {
        std::vector<Rect2f> rects(random() % 60);
        for (Rect2f & rect : rects) {
            rect.x0 = pickBelow(500), rect.y0 = pickBelow(300);
            // The added 1 keeps width and height above zero. All values are small whole numbers,
            // which f32 holds exactly, so the results can be compared without a tolerance.
            rect.x1 = rect.x0 + 1 + pickBelow(150), rect.y1 = rect.y0 + 1 + pickBelow(40);
        }
        std::ranges::stable_sort(rects, {}, [](const Rect2f & rect) { return rect.y0 + rect.y1; });
        // Copied after sorting and before the call, because AtResolveOverlaps changes the
        // rectangles in place through the pointers.
        std::vector<Rect2f> expected = rects;
        std::vector<Rect2f *> rectPointers;
        for (Rect2f & rect : rects) rectPointers.push_back(&rect);
        AtResolveOverlaps(static_cast<u32>(rectPointers.size()), rectPointers.data());
        ResolveOverlapsSlowly(&expected);
        ASSERT_EQ(rects, expected) << "round " << round;
    }
}

TEST(AgentTexts, MotionCurvesInterpolateSmoothly) {
    EXPECT_EQ(AtCurveEvaluate(AT_MOTION_SLOW.alpha, 0.5f), 1);
    EXPECT_EQ(AtCurveEvaluate(AT_MOTION_SLOW.alpha, 1.75f), 0.5f);
    EXPECT_EQ(AtCurveEvaluate(AT_MOTION_SLOW.rise, 1), 10) << "25 units per second";
    const AtKeyframe keyframes[] = {{1, 2}, {2, 5}, {3, 1}, {5, 4}};
    const AtCurve curve = {keyframes, true};
    // Outside the keyframes the curve holds its end values, 2 before second 1 and 4 after second
    // 5.
    EXPECT_EQ(AtCurveEvaluate(curve, 0), 2);
    EXPECT_EQ(AtCurveEvaluate(curve, 9), 4);
    for (const AtKeyframe & keyframe : keyframes)
        EXPECT_NEAR(AtCurveEvaluate(curve, keyframe.seconds), keyframe.value, 1e-5f);
    // The samples are 0.002 seconds apart around the keyframe at 2, so an average slope of up to
    // 10 per second passes, while a larger jump between the two segments fails.
    EXPECT_NEAR(AtCurveEvaluate(curve, 1.999f), AtCurveEvaluate(curve, 2.001f), 0.02f) << "no discontinuity";
}

// --- frames

static const CodedChar * MakeText(const char16_t * text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
}

// Builds a fresh view for each test. Texts become children of m_view with codes from 101 upwards,
// which leaves code 1 free for the frames that tests add themselves.
class AgentTextsTest : public testing::Test {
protected:
    AgentTextsTest() {
        // The array is static and outlives the fixture, so positions from the previous test have
        // to be cleared.
        std::ranges::fill(s_positions, Coord3f{0, 0, 0});
        m_view = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, [](const FrameMsg & msg) {
            if (msg.Is<FrameMsgDraw>())
                FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, 0xFF6E8290,
                                     FRAME_LAYER_BACKGROUND);
            if (msg.Is<FrameMsgCreate>()) FrameSubscribe<FrameMsgTick>(msg.frame);
            if (msg.Is<FrameMsgTick>()) AgentTextUpdate();
            FrameCallBaseProc(msg);
        });
        UiIconCreateOverlays();
        m_harness.WaitUntilStill();
    }
    ~AgentTextsTest() override {
        FrameDestroy(m_view);
        UiIconClearAll();
    }

    // The code is raised before use, so m_lastChildCode names the newest text and a test can look
    // it up.
    FrameId CreateText(FrameProc proc, FrameParam param) {
        return FrameCreate(m_view, 0, ++m_lastChildCode, proc, param);
    }
    FrameId CreatePlate(u32 agent, const char16_t * name, const char16_t * secondLine = nullptr,
                        bool isShown = true) {
        // The frame gets a pointer to this local, which ends with the call, so it must take what
        // it needs while it is created.
        const NamePlate plate = {
            agent,      isShown, MakeText(name),        secondLine ? -4 : -6,
            0xFFA0FFA0, 0,       secondLine != nullptr, secondLine ? MakeText(secondLine) : nullptr,
            0xFFC0C0C0, 0};
        return CreateText(AtNamePlateProc, &plate);
    }
    FrameId CreateNumber(u32 agent, i32 number, u32 source, u32 skill = 0, u32 extra = 0, u32 kind = 0) {
        const FloatNumber event = {agent, kind, MakeText(u"Ember Wake"), 7, skill, extra, source, number};
        return CreateText(AtFloatNumberProc, &event);
    }

    UiHarness m_harness;
    FrameId m_view;
    u32 m_lastChildCode = 100;
};

TEST_F(AgentTextsTest, RendersAllKindsAndRemovesFadedNumbers) {
    s_positions[1] = {-0.6f, -0.2f, 1}, s_positions[2] = {-0.58f, -0.2f, 1},
    s_positions[3] = {-0.55f, -0.19f, 1};
    CreatePlate(1, u"Ilse Marwen"), CreatePlate(2, u"Tarn Ovelle"), CreatePlate(3, u"Captain Bram");
    s_positions[4] = {0, -0.3f, 1};
    CreatePlate(4, u"Maren Tal", u"Friend of the Hollow Quay");
    s_positions[5] = {-0.5f, 0.3f, 1}, s_positions[6] = {0.97f, 0.3f, 1}, s_positions[7] = {0.1f, 0.3f, 1};
    const BubbleShow bubbles[] = {
        {5, MakeText(u"Good evening!"), 60000, true},
        {6,
         MakeText(u"Have you seen the lights over the water? They come every autumn, and nobody knows why."),
         60000, false},
        {7, MakeText(u"Hm."), 60000, true}};
    for (const BubbleShow & bubble : bubbles) CreateText(AtBubbleProc, &bubble);
    s_positions[8] = {-0.2f, 0.6f, 1}, s_positions[9] = {0.2f, 0.6f, 1};
    const AtPartyText parties[] = {{PlayerId{8}, 1, 0xFFFFFFFF}, {PlayerId{9}, 4, 0xFF00FFFF}};
    for (const AtPartyText & party : parties) CreateText(AtPartyTextProc, &party);
    m_harness.Advance(200);

    s_positions[10] = {-0.4f, -0.6f, 1}, s_positions[11] = {0, -0.6f, 1}, s_positions[12] = {0.4f, -0.6f, 1},
    s_positions[13] = {0.7f, -0.6f, 1};
    for (const i32 number : {-1234, -56, -7}) CreateNumber(10, number, 1);
    CreateNumber(11, -88, 20, 3, 2), CreateNumber(12, 45, 1, 3, 1), CreateNumber(13, 0, 1, 0, 0, 1);
    s_positions[14] = {0.7f, -0.1f, 1};
    const FloatModelText interruptedText = {14, MakeText(u"Interrupted!"), 0xFFFFD060, 0, 7};
    CreateText(AtFloatModelTextProc, &interruptedText);
    s_positions[15] = {0.4f, -0.1f, 1};
    const FloatText experienceText = {15, 0, MakeText(u"+12 experience"), 0xFFC0A0FF, 0, 0};
    // Has to stay the last text created, because the final check finds it through m_lastChildCode.
    CreateText(AtFloatTextProc, &experienceText);
    m_harness.Advance(600);
    m_harness.TakeScreenshot("agent-texts");
    m_harness.Advance(2000);
    EXPECT_EQ(FrameGetChild(m_view, m_lastChildCode), FRAME_NONE) << "its animation has ended";
}

TEST_F(AgentTextsTest, NamesAreDrawnAboveNumbersAndBubbles) {
    constexpr u32 AGENT = 2;
    const FrameId texts = FrameCreate(m_view, FRAME_STYLE_FILL_PARENT, 1, AgentTextsProc);
    const auto getDepthOfNewText = [&](auto event) {
        // The result of the broadcast does not tell which frame it caused, so the new text is
        // found as the child that was not there before.
        const std::vector<FrameId> previousChildren = FrameGetChildren(texts);
        FrameBroadcast(event);
        for (const FrameId child : FrameGetChildren(texts))
            if (std::ranges::find(previousChildren, child) == previousChildren.end())
                return FrameFind(child)->depth;
        ADD_FAILURE() << "no text was created";
        // ASSERT macros cannot be used in a function that returns a value. The 0 fails the checks
        // below too, as they want -6 or something less than the name's depth.
        return 0;
    };
    const i32 nameDepth =
        getDepthOfNewText(NamePlateCreate{{.agent = AGENT, .text = MakeText(u"Tarn Ovelle"), .depth = -6}});
    EXPECT_EQ(nameDepth, -6);
    EXPECT_LT(getDepthOfNewText(FloatNumber{.agent = AGENT, .number = -5}), nameDepth);
    EXPECT_LT(getDepthOfNewText(BubbleShow{AGENT, MakeText(u"Hm."), 60000, true}), nameDepth);
}

TEST_F(AgentTextsTest, NamePlateFollowsVisibleAgent) {
    s_positions[1] = {0, 0, 1};
    // Both plates belong to one agent and want the same spot, so the one created later has to be
    // moved up.
    const FrameId plate = CreatePlate(1, u"Ilse Marwen"), upperPlate = CreatePlate(1, u"Ilse Marwen");
    m_harness.Advance(100);
    const FrameGeometry lowerGeometry = FrameGetGeometry(plate), upperGeometry = FrameGetGeometry(upperPlate);
    EXPECT_GE(upperGeometry.position.y, lowerGeometry.position.y + lowerGeometry.size.y)
        << "plates must not overlap";
    // Three reasons to hide: behind the camera, beyond the right edge and too far away. With the
    // 4900 used below, the last one puts the distance limit between 4900 and 5100.
    for (const Coord3f & hiddenPosition : {Coord3f{0, 0, -100}, Coord3f{1.5f, 0, 1}, Coord3f{0, 0, 5100}}) {
        s_positions[1] = hiddenPosition;
        m_harness.Advance(50);
        EXPECT_FALSE(FrameIsShown(plate));
        // Coming back after each case shows that hiding is not permanent. At -0.999 the agent is
        // 0.001 * 512, about 0.5 units, from the left edge, so a plate centered there would stick
        // out.
        s_positions[1] = {-0.999f, 0, 4900};
        m_harness.Advance(50);
        EXPECT_TRUE(FrameIsShown(plate));
        EXPECT_NEAR(FrameGetGeometry(plate).position.x, 1, 0.5f) << "clamped to the view";
    }

    static u32 s_pinned;
    FrameCreate(m_view, 0, 1, [](const FrameMsg & msg) {
        if (msg.Is<FrameMsgCreate>()) FrameSubscribe<HoverPin>(msg.frame);
        if (msg.Is<HoverPin>()) s_pinned = msg.Data<HoverPin>().agent;
    });
    const FrameGeometry geometry = FrameGetGeometry(plate);
    m_harness.MoveMouse({geometry.position.x + 20, geometry.position.y + geometry.size.y - 5});
    EXPECT_EQ(s_pinned, 1u);
    FrameDestroy(plate);
    EXPECT_EQ(s_pinned, 0u) << "a destroyed plate must release its agent";
}

TEST_F(AgentTextsTest, DarkBlueNamesAreBold) {
    s_positions[1] = {0, 0, 1};
    // Bold letters are wider, so the weight is measured through the width of the same name in both
    // colors.
    f32 widths[2] = {};
    for (const u32 color : {0xFF9BBEFF, 0xFF6060FF}) {
        const NamePlate plate = {.agent = 1, .text = MakeText(u"Ilse Marwen"), .depth = -6, .color = color};
        const FrameId frame = CreateText(AtNamePlateProc, &plate);
        m_harness.Advance(100);
        widths[color == 0xFF6060FF] = FrameGetGeometry(frame).size.x;
        FrameDestroy(frame);
    }
    EXPECT_GT(widths[1], widths[0]);
}

TEST_F(AgentTextsTest, HiddenNpcNameReactsToCursor) {
    constexpr u32 ENEMY = NPC + 1;
    static u32 s_pinned;
    FrameCreate(m_view, 0, 1, [](const FrameMsg & msg) {
        if (msg.Is<FrameMsgCreate>()) FrameSubscribe<HoverPin>(msg.frame);
        if (msg.Is<HoverPin>()) s_pinned = msg.Data<HoverPin>().agent;
    });
    for (const u32 agent : {NPC, ENEMY}) {  // their names are only shown because they are close
        s_positions[agent] = {0, 0, 1};
        const FrameId plate = CreatePlate(agent, u"Dorrin Vail", nullptr, false);
        m_harness.Advance(100);
        const FrameGeometry geometry = FrameGetGeometry(plate);
        m_harness.MoveMouse({geometry.position.x + 20, geometry.position.y + geometry.size.y - 5});
        // The order of the agents matters: the NPC pins itself first, so the 0 expected for the
        // enemy also needs the destroyed NPC plate to have released its pin.
        EXPECT_EQ(s_pinned, agent == NPC ? NPC : 0u);
        FrameDestroy(plate);
    }
}

TEST_F(AgentTextsTest, SurvivesRandomEvents) {
    // This generator yields full 32-bit values, so the cast to i32 below gives negative numbers as
    // well as positive ones.
    std::mt19937 random(TestSeed());
    const auto pickCoordinate = [&] { return static_cast<f32>(random() % 2000) / 1000 - 1; };
    for (u32 step = 0; step < 1000; ++step) {
        // 0 and 400 to 419 are invalid agents. The check on the next line only keeps the array
        // write in range; texts are still created for them.
        const u32 agent = random() % (AGENTS + 20);
        if (agent < AGENTS)
            s_positions[agent] =
                random() % 50 ? Coord3f{pickCoordinate(), pickCoordinate(), 1} : Coord3f{NAN, INFINITY, 1};
        const BubbleShow bubble = {agent, MakeText(random() % 2 ? u"" : u"[x;y] <p> <quote> hello"),
                                   static_cast<u32>(random() % 3 * 200), true};
        if (random() % 4 == 0)
            CreateText(AtBubbleProc, &bubble);
        else
            CreateNumber(agent, static_cast<i32>(random()), random() % AGENTS, random() % 5, random() % 3,
                         random() % 4);
        if (step % 10 == 0) m_harness.Step(30);
    }
    // The smallest i32 has no positive counterpart, so dropping its sign by plain negation would
    // overflow.
    CreateNumber(1, INT32_MIN, 1);
    for (u32 step = 0; step < 40; ++step) m_harness.Step(100);
}

// Resolving overlaps gets slow with too many texts, and a server can send thousands of hits at once.
TEST_F(AgentTextsTest, NumberOfTextsIsLimited) {
    s_positions[2] = {0, 0, 1};
    for (u32 i = 0; i < 20000; ++i) CreateNumber(2, -5, 1);
    m_harness.Advance(100);
    const usize count = FrameGetChildren(m_view).size();
    // Without this, a limit that removed every text would pass the next check.
    EXPECT_GT(count, 0u);
    EXPECT_LE(count, 256u);
}
