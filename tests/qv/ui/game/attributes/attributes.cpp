// The list of attributes with a slow server.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/attributes/attriblist.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "testlib/player/gameharness.h"
#include <random>

// Checks that attribute points stay right on the client while the server answers late or not at
// all. The harness holds both sides: a change shows at once on the client, and the server's view
// of it arrives with AnswerRequests, unless DiscardRequests drops the request first. s_isInMatch
// drives the mission stubs, and the match test sets it before opening each list.
static bool s_isInMatch;

MissionMap MissionCliGetMap() { return s_isInMatch ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; }
u32 MissionCliGetMapFlags() { return s_isInMatch ? u32{MISSION_IS_TEAM_MAP} : 0; }
bool MissionCliIsPvpMap() { return s_isInMatch; }

class AttributesTest : public testing::Test {
protected:
    static constexpr u32 OWN_AGENT = 7;

    AttributesTest() {
        // Static, and the match test leaves it true, so each test has to start by resetting it.
        s_isInMatch = false;
        m_harness.ServerPlayer().agentId = OWN_AGENT;
        m_harness.ServerPlayer().character->appearance =
            CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
        GameSendAttributes(m_harness.ServerPlayer());
        m_harness.AnswerRequests();
    }
    static FrameId Open() {
        const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, AttribListProc);
        FrameSetRect(list, {100, 300}, {320, 240});
        AttribListSetAgent(list, OWN_AGENT);
        return list;
    }

    GameHarness m_harness{{TOPIC_CHCLIATTRIB}};
};

TEST_F(AttributesTest, PointsMatchServerAfterFastChanges) {
    Open();
    // Compared below with spent plus available points, which only works because all base levels
    // start at 0 and nothing is spent yet.
    const u32 totalPoints = CharCliAttribGetPointsAvail(OWN_AGENT);
    ASSERT_GT(totalPoints, 0u);

    std::vector<u32> attributes;
    u32 cursor = 0;
    while (const AttribRecord * record = CharCliAgentAttribNext(OWN_AGENT, &cursor))
        attributes.push_back(record->attribute);
    ASSERT_GT(attributes.size(), 2u);

    std::minstd_rand random(TestSeed());
    const auto countAllPoints = [&] {  // spent and available
        // CharAttribGetCost(n) is the price of the step from n to n + 1, so a base level of 3 adds
        // the costs of 2, 1 and 0.
        u32 sum = CharCliAttribGetPointsAvail(OWN_AGENT);
        for (const u32 attribute : attributes)
            for (u32 base = CharCliAttribGet(OWN_AGENT, attribute)->baseLevel; base;)
                sum += CharAttribGetCost(--base);
        return sum;
    };
    u32 raiseCount = 0, lowerCount = 0;
    for (u32 step = 0; step < 500; ++step) {
        const u32 attribute = attributes[random() % attributes.size()];
        const u32 previousBase = CharCliAttribGet(OWN_AGENT, attribute)->baseLevel;
        if (random() % 3) {
            if (!CharCliAttribIncrease(OWN_AGENT, attribute)) continue;
            ++raiseCount;
            // No answer was fetched since the call, so the client must show the new level on its
            // own.
            EXPECT_EQ(CharCliAttribGet(OWN_AGENT, attribute)->baseLevel, previousBase + 1);
        } else if (CharCliAttribDecrease(OWN_AGENT, attribute)) {
            ++lowerCount;
            EXPECT_EQ(CharCliAttribGet(OWN_AGENT, attribute)->baseLevel, previousBase - 1);
        }
        EXPECT_EQ(countAllPoints(), totalPoints);
        if (random() % 5 == 0) m_harness.AnswerRequests();
        // Lost requests are corrected by the next answer.
        if (random() % 50 == 0) m_harness.DiscardRequests();
    }
    EXPECT_GT(raiseCount, 20u);
    EXPECT_GT(lowerCount, 20u);
    // Forces one last change, raising the level if it cannot be lowered. If the final requests
    // were discarded, the answer to this one brings the client back in line with the server.
    CharCliAttribDecrease(OWN_AGENT, attributes[0]) || CharCliAttribIncrease(OWN_AGENT, attributes[0]);
    m_harness.AnswerRequests();
    std::vector<u32> shownBases;
    for (const u32 attribute : attributes)
        shownBases.push_back(CharCliAttribGet(OWN_AGENT, attribute)->baseLevel);
    GameSendAttributes(m_harness.ServerPlayer());  // as on the next map
    m_harness.AnswerRequests();
    for (usize i = 0; i < attributes.size(); ++i)
        EXPECT_EQ(CharCliAttribGet(OWN_AGENT, attributes[i])->baseLevel, shownBases[i]);

    m_harness.WaitUntilStill();
    m_harness.TakeScreenshot("attribute-list");
}

TEST_F(AttributesTest, AttributesCannotChangeDuringMatch) {
    // The view and the decrease button can share code 0 because they have different parents, the
    // list and the row.
    constexpr u32 CHILD_VIEW = 0, CHILD_DECREASE = 0, CHILD_INCREASE = 1;
    u32 cursor = 0;
    const u32 attribute = CharCliAgentAttribNext(OWN_AGENT, &cursor)->attribute;
    // At level 0 there would be nothing to lower, and the decrease button could be disabled
    // outside a match too.
    ASSERT_TRUE(CharCliAttribGet(OWN_AGENT, attribute)->baseLevel ||
                CharCliAttribIncrease(OWN_AGENT, attribute));
    m_harness.AnswerRequests();
    for (const bool isInMatch : {false, true}) {
        s_isInMatch = isInMatch;
        const FrameId list = Open();
        const FrameId row =
            CtlFrameListGetItemFrameId(CtlViewGetPage(FrameGetChild(list, CHILD_VIEW)), attribute);
        for (const u32 button : {CHILD_DECREASE, CHILD_INCREASE})
            EXPECT_EQ(FrameIsEnabled(FrameGetChild(row, button)), !isInMatch) << button;
        FrameDestroy(list);
    }
}
