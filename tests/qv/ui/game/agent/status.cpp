// Health and energy bars, effects, damage, and skills in use.
#include "engine/controls/ctlprogress.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/frameint.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclicall.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constkey.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclibuff.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmeffects.h"
#include "qv/ui/uievents.h"
#include "testlib/topicharness.h"
#include "testlib/uiharness.h"
#include <cmath>
#include <map>

// Tests the displays for an agent's state against replaced query functions, which return the
// static values here; agent 5 is the known and controlled one. The health bar is tested by
// changing s_health and letting time pass. Effects arrive as server messages through TopicHarness,
// most other changes as broadcast events. The tests compare child frames, sizes and opacity, and
// one of them only saves an image. The static values outlive a test, so several tests set them
// back at their end.
static AvStatValues s_health;
static u32 s_target, s_agentOfFriend, s_callCount, s_otherValidAgent;
static MissionMap s_map = MISSION_MAP_GAME;

AvStatValues AvGetHealth(u32) { return s_health; }
AvStatValues AvGetEnergy(u32) { return {0.5f, 30, 0.033f, 1, 0}; }
bool AvIsCharKnown(u32 agent) { return agent == 5; }
// The first comparison with zero keeps agent 0 invalid while no other agent has been set.
bool AvValidate(u32 agent) { return agent == 5 || (agent && agent == s_otherValidAgent); }
u32 CharCliAgentGetControlled() { return 5; }
// Zero, meaning no agent, until a test sets one. The player's id is ignored.
u32 CharCliPlayerGetAgent(PlayerId) { return s_agentOfFriend; }
u32 AvGetCharFlags(u32) { return s_health.status; }
u32 AvSelectGetManualTarget() { return s_target; }
u32 AvSelectGetTarget() { return s_target; }
MissionMap MissionCliGetMap() { return s_map; }
// Counts the calls and reports success, as the increased count is not zero.
bool CharCliCallTarget(CharCall, u32) { return ++s_callCount; }

TEST(AgentStatus, HealthBarShowsHealth) {
    constexpr u32 CHILD_HEALTH = 3, STYLES = GM_AGENT_STATUS_NUMBERS | GM_AGENT_STATUS_HEALTH;
    UiHarness harness;
    const FrameId status = FrameCreate(FRAME_ROOT, STYLES, 1, GmAgentStatusProc);
    FrameSetRect(status, {50, 50}, {200, 22});
    GmAgentStatusSetAgent(status, 5);
    // A full bar is 2048, so half the health gives 1024, and a maximum reduced to 0.8 gives 2048 *
    // 0.8 = 1638.4, cut to 1638. A wounded agent with full health is expected to show the same
    // 1638.
    const struct {
        AvStatValues health;
        u32 barValue;  // 0 to 2048
        const char * condition;
    } CASES[] = {
        {{1, 480, 0, 1, 0}, 2048, "full"},
        {{0.5f, 480, 0, 1, 0}, 1024, "half"},
        {{1, 480, 0, 0.8f, 0}, 1638, "reduced maximum"},
        {{0, 480, 0, 0.3f, CHAR_STATUS_DEAD}, 0, "dead"},
        {{1, 480, 0, 1, CHAR_STATUS_WOUNDED}, 1638, "wounded"},
        {{NAN, 480, INFINITY, NAN, 0}, 0, "invalid"},
    };
    for (const auto & testCase : CASES) {
        s_health = testCase.health;
        // No event announces the change: the bar has to read the health itself while time passes.
        // The invalid values go through this as well before their comparison is skipped.
        harness.WaitUntilStill();
        if (std::isnan(testCase.health.fraction)) continue;  // any value is fine, if nothing fails
        EXPECT_EQ(CtlProgressGetValue(FrameGetChild(status, CHILD_HEALTH)), testCase.barValue)
            << testCase.condition;
    }
}

// Party members can be known before their agent is close enough to exist.
TEST(AgentStatus, ShowsPlayerWhenAgentIsCreated) {
    constexpr u32 CHILD_HEALTH = 3, AGENT = 5;
    UiHarness harness;
    const FrameId status = FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_FULL_IF_UNKNOWN,
                                       1, GmAgentStatusProc);
    FrameSetRect(status, {50, 50}, {200, 22});
    const auto getBarValue = [&] {
        harness.WaitUntilStill();
        return CtlProgressGetValue(FrameGetChild(status, CHILD_HEALTH));
    };
    // Half health, so that a bar filled for want of an agent, 2048, differs from one with real
    // data, 1024.
    s_health = {0.5f, 480, 0, 1, 0};
    // The player has no agent yet, and the style GM_AGENT_STATUS_FULL_IF_UNKNOWN fills the bar.
    GmAgentStatusSetPlayer(status, PlayerId{7});
    EXPECT_EQ(getBarValue(), 2048u);
    FrameBroadcast(AgentViewCreated{AGENT});
    EXPECT_EQ(getBarValue(), 2048u) << "the agent belongs to another player";
    // From now on the player is found to own this agent, so the same event as before must connect
    // the bar to it.
    s_agentOfFriend = AGENT;
    FrameBroadcast(AgentViewCreated{AGENT});
    EXPECT_EQ(getBarValue(), 1024u);
}

// In an outpost, the bar stays picked when the target changes.
TEST(AgentStatus, ClickSelectsAgentAndNotifiesOnce) {
    UiHarness harness;
    // Static, because the lambda used as the frame's procedure can't capture anything.
    static u32 s_pickedCount;
    const FrameId parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgChildNotify::ID)
            s_pickedCount += msg.Data<FrameMsgChildNotify>().notify.Is<AgentPicked>();
        FrameCallBaseProc(msg);
    });
    s_map = MISSION_MAP_OUTPOST;
    s_health = {1, 480, 0, 1, 0};
    const FrameId status = FrameCreate(parent, GM_AGENT_STATUS_HEALTH, 2, GmAgentStatusProc);
    FrameSetRect(status, {50, 50}, {200, 22});
    GmAgentStatusSetAgent(status, 5);
    harness.WaitUntilStill();
    // Created after the bar is set up, so it counts only what the click causes.
    EventSpy<AgentSelect> selectSpy;
    harness.Click({150, 60});
    EXPECT_EQ(selectSpy.TakeCount(), 1u);
    EXPECT_TRUE(selectSpy.last.agent == 5 &&
                selectSpy.last.flags == (SELECT_BY_CLICK | SELECT_NO_INTERACTION));
    EXPECT_EQ(s_pickedCount, 1u);
    // The confirmed target brings a second notification. After that the bar counts as picked, and
    // switching to agent 9 and back to 5 must not bring a third.
    FrameBroadcast(TargetChanged{.manualTarget = 5});
    EXPECT_EQ(s_pickedCount, 2u);
    FrameBroadcast(TargetChanged{.manualTarget = 9});
    FrameBroadcast(TargetChanged{.manualTarget = 5});
    EXPECT_EQ(s_pickedCount, 2u) << "it was still picked";
    // The other tests expect the game map.
    s_map = MISSION_MAP_GAME;
}

TEST(AgentStatus, DoubleClickCallsTargetOnce) {
    UiHarness harness;
    const FrameId status =
        FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_NUMBERS | GM_AGENT_STATUS_HEALTH, 1, GmAgentStatusProc);
    FrameSetRect(status, {50, 50}, {200, 22});
    GmAgentStatusSetAgent(status, 5);
    u32 keys[OS_KEYS];
    // The whole table is read, changed in one place and written back, so the other keys keep their
    // meaning.
    FrameGetKeyRemap(OS_KEYS, keys);
    keys[OS_KEY_CTRL] = CONST_KEY_CALL;
    FrameSetKeyRemap(OS_KEYS, keys);
    harness.WaitUntilStill();
    s_callCount = 0;
    harness.DoubleClick({150, 60});
    // Without the key held down, a double click must not call the target. With it, the two clicks
    // together must make one call, not two.
    EXPECT_EQ(s_callCount, 0u);
    harness.KeyDown(OS_KEY_CTRL);
    harness.DoubleClick({150, 60});
    EXPECT_EQ(s_callCount, 1u);
    harness.KeyUp(OS_KEY_CTRL);
}

// --- effects --------------------------------------------------------------------------------------------------

class EffectsTest : public testing::Test {
protected:
    // Registers the receivers of the server messages. The destructor removes the channels of both
    // protocols, so that the next test can register them again.
    EffectsTest() { TopicsRegister(); }
    ~EffectsTest() override {
        for (const MsgProtocol protocol : {MSG_PROTOCOL_GAME, MSG_PROTOCOL_LOGIN})
            MsgChannelUnregister(protocol, 0);
    }
    // The lower 24 bits of an icon's child id are its skill; the mask removes what is above them.
    // The order is that of the child frames, on which the check for adjacent types relies.
    static std::vector<u32> GetIcons(FrameId window) {
        std::vector<u32> codes;
        for (const FrameId icon : FrameGetChildren(window)) codes.push_back(FrameGetChildId(icon) & 0xFFFFFF);
        return codes;
    }

    UiHarness m_harness;
};

// Compares the icons with a map of the effects that the server has sent. Icons of the same type of skill are
// adjacent.
TEST_F(EffectsTest, IconsMatchServerMessages) {
    TestRandom random;
    std::map<u32, u32> activeSkills;  // effects on agent 5, by buff
    const FrameId window = FrameCreate(FRAME_ROOT, GM_EFFECTS_FILL, 1, GmEffectsProc);
    FrameSetRect(window, {0, 0}, {300, 200});
    FrameSend(window, GmSetAgent{5});
    for (u32 step = 0; step < 1500; ++step) {
        // The small ranges make the same buffs and skills come up again and again. A quarter of
        // the messages is meant for agent 6, whose effects must not show up.
        const u32 buff = 1 + random.Below(40), skill = 1 + random.Below(30), agent = random.OneIn(4) ? 6 : 5;
        const f32 durations[] = {0, 5, 60, -1, INFINITY, NAN},
                  seconds = durations[random.Below(ArrayLength(durations))];
        // Zero counts as valid. Effects with a negative, infinite or undefined time must be
        // ignored by the window, as they are left out of the map here.
        const bool isValid = seconds >= 0 && std::isfinite(seconds);
        switch (random.Below(4)) {
        case 0:
        case 1:
            // Halves the two cases above to one in four rounds, as often as a removal, so the list
            // neither fills up nor stays empty.
            if (random.OneIn(2)) break;
            // Buffs of agent 6 are moved to 101 to 140. They can't collide with the 1 to 40 of
            // agent 5, which the renewals and removals name.
            TopicHarness::Receive(BuffMsg{.agent = agent,
                                          .skill = skill,
                                          .level = random.Below(120),
                                          .buff = buff + (agent == 6 ? 100 : 0),
                                          .remainingSeconds = seconds});
            // emplace keeps the entry that is already there, so a buff sent again while active is
            // expected to keep its first skill.
            if (isValid && agent == 5) activeSkills.emplace(buff, skill);
            break;
        // The map is left alone: a renewal must neither add nor remove an icon, whatever its time
        // is.
        case 2: TopicHarness::Receive(BuffRenewedMsg{.buff = buff, .level = 3, .seconds = seconds}); break;
        case 3:
            TopicHarness::Receive(BuffRemovedMsg{.buff = buff});
            activeSkills.erase(buff);
            break;
        }
        // Time rarely passes, so in most rounds the icons have to be right directly after the
        // message.
        if (random.OneIn(20)) m_harness.Step();
        // Buffs with the same skill share one icon, hence a set of skills. Comparing the number of
        // icons as well finds duplicates, which the set would hide.
        std::set<u32> expectedIcons;
        for (const auto & [id, activeSkill] : activeSkills) expectedIcons.insert(activeSkill);
        const std::vector<u32> icons = GetIcons(window);
        ASSERT_EQ(std::set<u32>(icons.begin(), icons.end()), expectedIcons) << step;
        ASSERT_EQ(icons.size(), expectedIcons.size());
        // Collects the types whose row of icons has ended. If one of them begins again, its icons
        // are not adjacent: bane, vow, bane fails at the second bane.
        std::set<SkillType> finishedTypes;
        for (usize iconIndex = 1; iconIndex < icons.size(); ++iconIndex)
            if (const SkillType type = ConstSkillGet(icons[iconIndex]).type,
                previousType = ConstSkillGet(icons[iconIndex - 1]).type;
                type != previousType) {
                finishedTypes.insert(previousType);
                // Only these three types have to stay together; the others may be mixed.
                const bool isOrdered =
                    type == SKILL_TYPE_BANE || type == SKILL_TYPE_VOW || type == SKILL_TYPE_SPELL;
                ASSERT_FALSE(isOrdered && finishedTypes.contains(type)) << step;
            }
    }
}

// A hero's effects are below the commander window, with the same width.
TEST_F(EffectsTest, IconsWrapAtLimitedSide) {
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, GmEffectsProc);
    GmEffectsSetIconSize(window, 32);
    u32 buff = 0;
    for (const u32 skill : {6u, 8u, 30u})
        TopicHarness::Receive(BuffMsg{.agent = 5, .skill = skill, .buff = ++buff});
    // The effects were received before the window had an agent, so it must take over those that
    // exist already.
    FrameSend(window, GmSetAgent{5});
    // Three icons of 32 fit side by side into 290, which gives 96 by 32. Into 70 only two fit, so
    // the third wraps and the size is 64 by 64. A zero leaves that side open: with only the height
    // limited, the icons form one column.
    EXPECT_EQ(FrameCalcSize(window, {290, 0}), (Coord2f{96, 32}));
    EXPECT_EQ(FrameCalcSize(window, {70, 0}), (Coord2f{64, 64}));
    EXPECT_EQ(FrameCalcSize(window, {0, 290}), (Coord2f{32, 96}));
}

// In the corner of the screen, the image of a new icon would be partly outside while it is enlarged.
TEST_F(EffectsTest, NewIconGrowsWithinScreen) {
    const FrameId window = FrameCreate(FRAME_ROOT, GM_EFFECTS_FILL, 1, GmEffectsProc);
    // Puts the window into a corner, where the enlarged image could leave the screen on two sides.
    FrameSetRect(window, {0, FrameGetGeometry(FRAME_ROOT).size.y - 120}, {220, 120});
    FrameSend(window, GmSetAgent{5});
    TopicHarness::Receive(BuffMsg{.agent = 5, .skill = 6, .buff = 1});
    f32 maxWidth = 0;
    // Looks at the image 30 times, 20 apart, so the whole growth is observed. The limits below
    // allow an error of one unit.
    for (u32 i = 0; i < 30; ++i) {
        m_harness.Advance(20);
        const FrameId image = FrameGetChild(FrameGetRelative(window, FRAME_FIRST), 0);
        const Coord2f size = FrameGetGeometry(image).size, start = FrameMapPoint(image, {0, 0}, FRAME_ROOT);
        EXPECT_GT(start.x, -1);
        EXPECT_LT(start.y + size.y, FrameGetGeometry(FRAME_ROOT).size.y + 1);
        maxWidth = std::max(maxWidth, size.x);
    }
    // Proves that the enlarged state was really seen. Otherwise the test would also pass with an
    // image that never grows.
    EXPECT_GT(maxWidth, 150);
}

TEST_F(EffectsTest, UpkeepTipNamesTargetOnceItIsKnown) {
    constexpr u32 TARGET = 8;
    const FrameId window = FrameCreate(FRAME_ROOT, GM_EFFECTS_UPKEEP | GM_EFFECTS_FILL, 1, GmEffectsProc);
    FrameSetRect(window, {20, 500}, {50, 50});
    FrameSend(window, GmSetAgent{5});
    TopicHarness::Receive(BuffUpkeepMsg{.agent = 5, .skill = 6, .buff = 1, .target = TARGET});
    // Moves away from the icon first, so that the tip is closed and built again with current data.
    // Then it waits over the icon until the tip is shown.
    const auto readTip = [&] {
        m_harness.MoveMouse({300, 300});
        m_harness.MoveMouse({45, 525});
        m_harness.Advance(500);
        return std::u16string(CtlTextMlGetDecodedText(FrameGetChild(FrameGetTip()->id, 0)));
    };
    EXPECT_NE(readTip().find(u"Unknown"), std::u16string::npos);
    // From here on agent 8 is valid, and the tip must no longer call the target unknown.
    s_otherValidAgent = TARGET;
    EXPECT_EQ(readTip().find(u"Unknown"), std::u16string::npos);
    s_otherValidAgent = 0;
}

TEST_F(EffectsTest, SmallIconsShowCompleteNumbers) {
    constexpr u32 CHILD_TEXT = 2, SKILL_MISSION = 1912;
    // One case with short numbers and one with three digits, the widest that have to fit.
    constexpr struct {
        u32 doneCount, counter, morale;
    } CASES[] = {{4, 12, 85}, {100, 250, 200}};
    const FrameId window = FrameCreate(FRAME_ROOT, GM_EFFECTS_FILL, 1, GmEffectsProc);
    FrameSend(window, GmSetAgent{5});
    TopicHarness::Receive(BuffMsg{.agent = 5, .skill = SKILL_MISSION, .buff = 1});
    for (const f32 iconSize : {24.0f, 34.0f, 40.0f, 48.0f})
        for (const auto & values : CASES) {
            // The window has the height of one icon and the width of three, so its size determines
            // that of the icons.
            FrameSetRect(window, {20, 500}, {3 * iconSize, iconSize});
            TopicHarness::Receive(BuffObjectiveMsg{.doneCount = values.doneCount, .remainingCount = 20});
            TopicHarness::Receive(BuffCounterMsg{.agent = 5, .hasCounter = 1, .value = values.counter});
            TopicHarness::Receive(BuffMoraleMsg{.agent = 5, .percent = values.morale});
            m_harness.Advance(100);
            const std::vector<FrameId> icons = FrameGetChildren(window);
            EXPECT_EQ(icons.size(), 3u);
            for (const FrameId icon : icons) {
                const FrameId text = FrameGetChild(icon, CHILD_TEXT);
                // Compares the width the text needs with the width its frame has. If the frame is
                // narrower, characters are cut.
                const f32 textWidth = FrameCalcSize(text).x, frameWidth = FrameGetGeometry(text).size.x;
                EXPECT_GT(textWidth, 0);
                EXPECT_GE(frameWidth, textWidth) << "cut at icon size " << iconSize;
                // The right end is measured from the icon's own left edge and must stay inside,
                // apart from a rounding error of 0.01. The left end is free, so a long number may
                // begin before the icon.
                EXPECT_LE(FrameMapPoint(text, {frameWidth, 0}, icon).x, iconSize + 0.01f)
                    << "covered by the next icon at icon size " << iconSize;
            }
        }
}

// At the left edge of the screen, the first characters would be cut off.
TEST_F(EffectsTest, NumberOfFirstSmallIconBeginsInsideWindow) {
    constexpr u32 CHILD_TEXT = 2;
    constexpr f32 ICON_SIZE = 24;
    const FrameId window = FrameCreate(FRAME_ROOT, GM_EFFECTS_FILL, 1, GmEffectsProc);
    FrameSetRect(window, {4, 500}, {4 * ICON_SIZE, ICON_SIZE});
    FrameSend(window, GmSetAgent{5});
    TopicHarness::Receive(BuffMoraleMsg{.agent = 5, .percent = 85});
    for (const u32 skill : {6u, 8u, 31u})
        TopicHarness::Receive(BuffMsg{.agent = 5, .skill = skill, .buff = skill});
    m_harness.Advance(1000);
    const FrameId text = FrameGetChild(FrameGetChildren(window)[0], CHILD_TEXT);
    // Makes sure that the text is wider than its icon. Only then does the next check say anything,
    // because a narrow text would fit without being moved.
    EXPECT_GT(FrameGetGeometry(text).size.x, ICON_SIZE);
    EXPECT_GE(FrameMapPoint(text, {0, 0}, window).x, 0);
    m_harness.TakeScreenshot("effects-small");
}

TEST_F(EffectsTest, AllDisplaysRenderTogether) {
    // Several conditions at once, so the image shows how they look together. There is no
    // comparison in this test.
    s_health = {0.62f, 480, 0.01f, 1, CHAR_STATUS_POISONED | CHAR_STATUS_VOW | CHAR_STATUS_BANE};
    s_target = 5;
    const FrameId effects = FrameCreate(FRAME_ROOT, GM_EFFECTS_FILL, 1, GmEffectsProc);
    FrameSetRect(effects, {20, 500}, {300, 120});
    const FrameId target = FrameCreate(FRAME_ROOT, 0, 2, GmTargetProc);
    FrameSetRect(target, {340, 560}, {320, 40});
    const FrameId slimStatus =
        FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_NUMBERS | GM_AGENT_STATUS_SLIM | GM_AGENT_STATUS_HEALTH, 3,
                    GmAgentStatusProc);
    FrameSetRect(slimStatus, {340, 500}, {200, 20});
    GmAgentStatusSetAgent(slimStatus, 5);
    const FrameId skillMonitor = FrameCreate(FRAME_ROOT, 0, 4, GmSkillMonitorProc);
    FrameSetRect(skillMonitor, {700, 300}, {200, 48});
    const FrameId damageMonitor = FrameCreate(FRAME_ROOT, 0, 5, GmDamageMonitorProc);
    FrameSetRect(damageMonitor, {20, 250}, {240, 160});
    const FrameId highlightStatus =
        FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_HIGHLIGHT, 6, GmAgentStatusProc);
    FrameSetRect(highlightStatus, {340, 440}, {220, 22});
    GmAgentStatusSetAgent(highlightStatus, 5);
    u32 buff = 0;
    for (const u32 skill : {6u, 8u, 30u, 31u, 38u})
        TopicHarness::Receive(
            BuffMsg{.agent = 5, .skill = skill, .level = 8, .buff = ++buff, .remainingSeconds = 20});
    TopicHarness::Receive(BuffMoraleMsg{.agent = 5, .percent = 85});
    TopicHarness::Receive(BuffCounterMsg{.agent = 5, .hasCounter = 1, .value = 7});
    TopicHarness::Receive(BuffObjectiveMsg{.doneCount = 4, .remainingCount = 6});
    TopicHarness::Receive(BuffMsg{.agent = 5, .skill = 1912, .buff = ++buff});
    // The window gets its agent after the messages, so all icons come from effects that were
    // already known.
    FrameSend(effects, GmSetAgent{5});
    m_harness.Advance(200);
    FrameBroadcast(SkillActivating{5, 7, 1.5f, 3});
    // Skill 7 hits twice with another skill in between, so the image also shows a repeated hit.
    for (const u32 skill : {7u, 8u, 7u}) FrameBroadcast(PlayerDamaged{12, skill});
    m_harness.Advance(1200);
    m_harness.TakeScreenshot("agents");
}

TEST_F(EffectsTest, RepeatedHitDoesNotMoveNameInDamageMonitor) {
    constexpr u32 CHILD_NAME = 1;
    const FrameId monitor = FrameCreate(FRAME_ROOT, 0, 1, GmDamageMonitorProc);
    FrameSetRect(monitor, {20, 250}, {240, 160});
    // Hits with the same skill and damage each time, then measures the name in the first line. The
    // second hit must leave it where it was, although the line's content has changed.
    const auto getNameXAfterHit = [&] {
        FrameBroadcast(PlayerDamaged{12, 7});
        m_harness.Advance(50);
        const FrameId line = CtlFrameListGetItemFrameId(FrameGetChild(monitor, 0), 0);
        return FrameGetGeometry(FrameGetChild(line, CHILD_NAME)).position.x;
    };
    const f32 firstNameX = getNameXAfterHit();
    EXPECT_EQ(getNameXAfterHit(), firstNameX);
}

TEST_F(EffectsTest, SkillMonitorLimitsNumberOfRows) {
    const FrameId monitor = FrameCreate(FRAME_ROOT, 0, 1, GmSkillMonitorProc);
    FrameSetRect(monitor, {700, 300}, {200, 48});
    // No time passes between the events, so the limit has to work without waiting for old rows to
    // fade out.
    for (u32 i = 0; i < 500; ++i) FrameBroadcast(SkillUsed{5, 7});
    m_harness.Advance(50);
    const FrameId skillList = FrameGetChild(monitor, 5);
    ASSERT_TRUE(skillList);
    const usize rowCount = GetIcons(skillList).size();
    // The lower limit matters too: an empty list would pass the upper one.
    EXPECT_GT(rowCount, 0u);
    EXPECT_LT(rowCount, 100u);
}

// The server does not send how the first skill ended.
TEST_F(EffectsTest, NewSkillReplacesWarmupBar) {
    const FrameId warmup = FrameCreate(FRAME_ROOT, 0, 1, GmSkillWarmupProc);
    FrameSetRect(warmup, {300, 300}, {200, 20});
    // The second skill begins without any message about the end of the first.
    for (const u32 skill : {7u, 8u}) FrameBroadcast(SkillActivating{5, skill, 2, 2});
    m_harness.Advance(300);
    EXPECT_TRUE(FrameGetRelative(warmup, FRAME_FIRST));
    // Only skill 8 is reported as finished. No bar may be left at the end, including one for skill
    // 7.
    FrameBroadcast(SkillExecuted{5, 8});
    m_harness.Advance(4000);
    EXPECT_FALSE(FrameGetRelative(warmup, FRAME_FIRST));
}

// The time after a hit lands is not part of the warm-up.
TEST_F(EffectsTest, AttackSkillShowsNoWarmupBar) {
    const FrameId warmup = FrameCreate(FRAME_ROOT, 0, 1, GmSkillWarmupProc);
    FrameSetRect(warmup, {300, 300}, {200, 20});
    // The two times differ here, 1 and 2, while they are equal in the test above, where a bar
    // appears.
    FrameBroadcast(SkillActivating{5, 7, 1, 2});
    m_harness.Advance(100);
    EXPECT_FALSE(FrameGetRelative(warmup, FRAME_FIRST));
}

// The automatic target changes while the player looks around.
TEST_F(EffectsTest, TargetBarIgnoresAutomaticTarget) {
    s_target = 5;
    const FrameId target = FrameCreate(FRAME_ROOT, 0, 1, GmTargetProc);
    FrameSetRect(target, {340, 560}, {320, 40});
    // Leaves time for the bar to fade in, so that it is fully visible before the event.
    m_harness.Advance(1000);
    const FrameId status = FrameGetChild(target, 0);
    ASSERT_EQ(FrameGetOpacity(status), 1);
    // Only the automatic target changes, to agent 6; the manual one is still 5. The opacity is
    // read at once, because a restarted fade would show directly after the event.
    FrameBroadcast(
        TargetChanged{.target = 5, .autoTarget = 6, .hasAutomaticChanged = true, .manualTarget = 5});
    EXPECT_EQ(FrameGetOpacity(status), 1);
    s_target = 0;
}

// Sends random events with partly absurd values to all displays, in random order and while windows
// come and go. It passes if nothing fails on the way.
TEST_F(EffectsTest, DisplaysSurviveRandomEvents) {
    constexpr struct {
        FrameProc proc;
        // The three status bars have to stay in front, since the random choice of an agent below
        // is limited to the indices 0 to 2.
        u32 styles;
    } WINDOWS[] = {
        {GmAgentStatusProc, GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ENERGY | GM_AGENT_STATUS_NUMBERS},
        {GmAgentStatusProc, GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_ACTIONS | GM_AGENT_STATUS_HIGHLIGHT},
        {GmAgentStatusProc, GM_AGENT_STATUS_SLIM | GM_AGENT_STATUS_HEALTH | GM_AGENT_STATUS_DIM_IF_ABSENT},
        {GmTargetProc, 0},
        {GmEffectsProc, GM_EFFECTS_FILL},
        {GmDamageMonitorProc, 0},
        {GmSkillMonitorProc, 0},
        {GmSkillWarmupProc, 0},
    };
    TestRandom random;
    for (u32 i = 0; i < 2000; ++i) {
        const auto getAnyNumber = [&] { return static_cast<u32>(random.Next()); };
        // Mostly agent 5, so that the events concern the windows. A quarter are arbitrary numbers
        // that usually belong to no agent.
        const auto pickAgent = [&] { return random.OneIn(4) ? getAnyNumber() : 5u; };
        // Stays within the skill table, unlike the agents and counts.
        const auto pickSkill = [&] { return random.Below(SKILLS); };
        const auto pickSeconds = [&] {
            // Zero, very short and huge times, and ones that are negative, infinite or undefined.
            constexpr f32 VALUES[] = {0, 0.01f, 2, 1e30f, -1, INFINITY, NAN};
            return VALUES[random.Below(ArrayLength(VALUES))];
        };
        const u32 windowIndex = random.Below(ArrayLength(WINDOWS));
        // Looked up again in each round, because an earlier one may have destroyed the window or
        // never created it.
        FrameId window = FrameGetChild(FRAME_ROOT, 10 + windowIndex);
        switch (random.Below(16)) {
        case 0:
            // An existing window is destroyed one time in four and then created anew in the same
            // round. If it still exists after this line, nothing more happens.
            if (window && random.OneIn(4)) FrameDestroy(window);
            if (FrameGetChild(FRAME_ROOT, 10 + windowIndex)) break;
            window = FrameCreate(FRAME_ROOT, WINDOWS[windowIndex].styles, 10 + windowIndex,
                                 WINDOWS[windowIndex].proc);
            // Each window has its own height on the screen, 90 apart. Width and height may come
            // out as zero.
            FrameSetRect(window, {10, 10 + 90.0f * static_cast<f32>(windowIndex)},
                         {static_cast<f32>(random.Below(300)), static_cast<f32>(random.Below(80))});
            break;
        case 1:
            if (window && windowIndex < 3) GmAgentStatusSetAgent(window, pickAgent());
            break;
        case 2:
            s_target = pickAgent();
            FrameBroadcast(TargetChanged{.manualTarget = s_target});
            break;
        case 3:
            FrameBroadcast(SkillActivating{pickAgent(), pickSkill(), pickSeconds(), pickSeconds()});
            break;
        case 4: FrameBroadcast(SkillExecuted{pickAgent(), pickSkill()}); break;
        case 5: FrameBroadcast(SkillInterrupted{pickAgent(), pickSkill()}); break;
        case 6: FrameBroadcast(SkillCanceled{pickAgent(), pickSkill()}); break;
        case 7: FrameBroadcast(PlayerDamaged{getAnyNumber(), pickSkill()}); break;
        case 8: FrameBroadcast(MoraleChanged{pickAgent(), getAnyNumber()}); break;
        case 9: FrameBroadcast(CounterChanged{pickAgent(), getAnyNumber()}); break;
        case 10: FrameBroadcast(ObjectiveCountChanged{getAnyNumber(), getAnyNumber()}); break;
        case 11: FrameBroadcast(AgentComboChanged{pickAgent(), random.Below(4)}); break;
        case 12: FrameBroadcast(AgentFlagsChanged{pickAgent(), getAnyNumber(), getAnyNumber()}); break;
        case 13: FrameBroadcast(AgentViewDestroyed{pickAgent()}); break;
        case 14:
            // Sets the health without an event, so the bars meet these values when they are next
            // updated.
            s_health = {pickSeconds(), getAnyNumber(), pickSeconds(), pickSeconds(), getAnyNumber()};
            break;
        // Only about one round in 16 lets time pass, so several events usually pile up between two
        // steps.
        case 15: m_harness.Step(random.Below(400)); break;
        }
    }
    // Later tests must not start with the random values left here.
    s_health = {1, 480, 0, 1, 0};
    s_target = 0;
}
