// The skill bar, skill descriptions and tips, with the sandbox's game server.
#include "base/os/input/osinput.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/ui/game/skill/gmclock.h"
#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skill/gmskillicons.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/gameharness.h"
#include "testlib/player/player.h"
#include "testlib/topicharness.h"
#include <cstring>
#include <limits>

// --- stubs for the player, the target and the map

static MissionMap s_map;
static u32 s_ownAgent, s_enemy;

MissionMap MissionCliGetMap() { return s_map; }
u32 MissionCliGetPvmChapters() { return ~0u; }
u32 CharCliAgentGetControlled() { return s_ownAgent; }
CharAllegiance CharCliAgentGetAllegiance(u32 agent) { return agent == s_ownAgent ? CHAR_SELF : CHAR_ENEMY; }
bool AvValidate(u32 agent) { return agent && (agent == s_ownAgent || agent == s_enemy); }
CharAllegiance AvGetAllegiance(u32 agent) { return CharCliAgentGetAllegiance(agent); }
u32 AvSelectGetTarget() { return s_enemy; }
u32 AvSelectGetManualTarget() { return s_enemy; }

class SkillsTest : public testing::Test {
protected:
    SkillsTest() {
        s_map = MISSION_MAP_OUTPOST;
        GamePlayer & player = m_harness.ServerPlayer();
        player.instance->key.map = TOWN;
        GameAgent ownAgent;
        ownAgent.team = GAME_TEAM_PLAYERS;
        ownAgent.player = &player;
        s_ownAgent = player.agentId = GameAddAgent(*player.instance, ownAgent).id;
        player.hasLoadedMap = true;
        player.character->appearance =
            CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
        PEER_CHCLISKILL.onSendAgents(player);
        m_harness.AnswerRequests();
    }
    ~SkillsTest() override { s_ownAgent = s_enemy = 0; }

    void EnterMission() {  // with an enemy
        s_map = MISSION_MAP_GAME;
        m_harness.ServerPlayer().instance->key.map = WILDS;
        GameAgent enemy;
        enemy.team = GAME_TEAM_MONSTERS;
        s_enemy = GameAddAgent(*m_harness.ServerPlayer().instance, enemy).id;
    }
    void PassTime(u32 ms) {
        constexpr u32 TICK_MS = 50;
        GameInstance & instance = *m_harness.ServerPlayer().instance;
        for (u32 elapsedMs = 0; elapsedMs < ms; elapsedMs += TICK_MS) {
            GameGetWorld(instance).nowMs += TICK_MS;
            PEER_CHCLISKILL.onTick(instance, TICK_MS);
        }
        m_harness.AnswerRequests();
    }
    FrameId CreateSkillBar(u32 styles, const Coord2f & size = {512, 64},
                           const Coord2f & position = {250, 30}) {
        const FrameId bar = FrameCreate(FRAME_ROOT, styles, 1, GmSkillBarProc);
        FrameSetRect(bar, position, size);
        GmSkillBarSetAgent(bar, s_ownAgent);
        m_harness.WaitUntilStill();
        return bar;
    }
    static Coord2f GetSlotMiddle(FrameId bar, u32 slot) {
        const FrameId slotFrame = FrameGetChild(bar, slot);
        const Coord2f size = FrameGetGeometry(slotFrame).size;
        return FrameMapPoint(slotFrame, {size.x / 2, size.y / 2}, FRAME_ROOT);
    }
    f64 MeasureBrightness(FrameId bar, u32 slot) {  // of the rendered icon
        constexpr i32 HALF_SIZE = 20, WIDTH = 1024, HEIGHT = 768;
        const std::vector<u32> pixels = m_harness.TakeScreenshot("skill-light");
        const Coord2f middle = GetSlotMiddle(bar, slot);
        f64 brightness = 0;
        for (i32 y = -HALF_SIZE; y < HALF_SIZE; ++y)
            for (i32 x = -HALF_SIZE; x < HALF_SIZE; ++x)
                brightness += pixels[static_cast<usize>((HEIGHT - static_cast<i32>(middle.y) + y) * WIDTH +
                                                        static_cast<i32>(middle.x) + x)] >>
                                  8 &
                              0xFF;
        return brightness;
    }
    static u32 GetSkill(u32 slot) {
        u32 skill = 0, copyIndex = 0;
        CharCliSkillGetHotKey(s_ownAgent, slot, &skill, &copyIndex);
        return skill;
    }

    static constexpr u32 TOWN = 5, WILDS = 6;

    GameHarness m_harness{{TOPIC_CHCLISKILL}};
};

// --- client state

TEST_F(SkillsTest, BarMatchesServerAfterRandomChanges) {
    TestRandom random;
    const std::vector<u32> learnedSkills = GameGetLearnedSkills(m_harness.ServerPlayer());
    ASSERT_GT(learnedSkills.size(), 2u);
    for (u32 i = 0; i < 2000; ++i) {
        const u32 slot = random.Below(SKILL_SLOTS), otherSlot = random.Below(SKILL_SLOTS);
        const u32 skill = random.OneIn(4) ? 0
                          : random.OneIn(4)
                              ? 1 + random.Below(60)  // most requests are refused
                              : learnedSkills[random.Below(static_cast<u32>(learnedSkills.size()))];
        m_harness.ServerPlayer().simulatedError = random.OneIn(6);
        switch (random.Below(4)) {
        case 0:
        case 1: CharCliSkillSetHotKey(s_ownAgent, slot, skill, random.Below(3)); break;
        case 2: CharCliSkillSwapHotKeys(s_ownAgent, slot, otherSlot); break;
        case 3: {
            const u32 skills[] = {skill, skill, 1 + random.Below(60)};
            if (random.OneIn(5)) CharCliAgentLoadSkillBar(s_ownAgent, random.Below(4), skills);
            break;
        }
        }
        if (random.OneIn(3)) continue;  // late answers
        m_harness.AnswerRequests();
        m_harness.ServerPlayer().simulatedError = 0;
        const std::string & savedSkills = m_harness.ServerPlayer().character->saveData["skills"];
        for (u32 checkedSlot = 0; checkedSlot < SKILL_SLOTS && !savedSkills.empty(); ++checkedSlot) {
            u32 savedSkill[2], skill = 0, copyIndex = 0;
            std::memcpy(savedSkill, savedSkills.data() + checkedSlot * sizeof(savedSkill),
                        sizeof(savedSkill));
            CharCliSkillGetHotKey(s_ownAgent, checkedSlot, &skill, &copyIndex);
            ASSERT_TRUE(skill == savedSkill[0] && copyIndex == savedSkill[1])
                << i << ", slot " << checkedSlot;
        }
    }
}

TEST_F(SkillsTest, SkillIsCastThenRecharges) {
    EXPECT_FALSE(GmSkillUseHotKey(s_ownAgent, 0)) << "skills cannot be used in outposts";
    for (const u32 skill : {7u, 13u}) GameSetSkillSlot(m_harness.ServerPlayer(), skill == 13, skill);
    m_harness.AnswerRequests();
    EnterMission();
    GameFindPlayerAgent(m_harness.ServerPlayer())->weapon.type = SKILL_WEAPONS_ANY;
    EventSpy<SkillCasting> castingEvents;
    EventSpy<SkillPending> pendingEvents;
    EventSpy<SkillRecharging> rechargeEvents;
    const FrameId bar = CreateSkillBar(GM_SKILL_BAR_USES_SKILLS | GM_SKILL_BAR_BACKGROUND);

    m_harness.Click(GetSlotMiddle(bar, 0));
    EXPECT_EQ(m_harness.CountRequests(), 1u);
    m_harness.AnswerRequests();
    EXPECT_EQ(pendingEvents.TakeCount(), 2u);
    EXPECT_TRUE(castingEvents.TakeCount() == 1 && castingEvents.last.isCasting &&
                CharCliSkillIsCasting(s_ownAgent, 0));
    PassTime(1100);
    EXPECT_TRUE(castingEvents.TakeCount() == 1 && !castingEvents.last.isCasting);
    EXPECT_EQ(rechargeEvents.TakeCount(), 1u);
    EXPECT_EQ(rechargeEvents.last.totalSeconds, 5);
    EXPECT_GT(CharCliSkillGetRechargeMs(s_ownAgent, 0), 4000u);

    m_harness.Click(GetSlotMiddle(bar, 0));  // too early
    m_harness.Click(GetSlotMiddle(bar, 1));  // without adrenaline
    m_harness.AnswerRequests();
    EXPECT_EQ(castingEvents.TakeCount(), 0u);
    for (u32 hit = 1; hit <= 4; ++hit) {
        GameFindPlayerAgent(m_harness.ServerPlayer())->nextAttackMs = hit;
        PassTime(50);
    }
    EXPECT_EQ(CharCliSkillGetAdrenaline(s_ownAgent, 1), 100u);
    m_harness.Click(GetSlotMiddle(bar, 1));
    m_harness.AnswerRequests();
    PassTime(800);
    EXPECT_EQ(castingEvents.TakeCount(), 2u);
    EXPECT_EQ(CharCliSkillGetAdrenaline(s_ownAgent, 1), 0u);
    EXPECT_LT(GameFindAgent(*m_harness.ServerPlayer().instance, s_enemy)->health, 1);
}

TEST_F(SkillsTest, InvalidSkillsAndSlotsAreIgnored) {
    EventSpy<SkillBarChanged> barChanges;
    const u32 previousSkill = GetSkill(0);
    SkillBarMsg bar = {
        .agent = s_ownAgent, .skills = {SKILL_SLOTS, {SKILLS}}, .copyIndices = {SKILL_SLOTS, {}}};
    TopicHarness::Receive(bar);
    bar.skills = {3, {1, 2, 3}};
    TopicHarness::Receive(bar);
    TopicHarness::Receive(SkillCastingMsg{.agent = s_ownAgent, .slot = 9});
    TopicHarness::Receive(SkillDisabledMsg{.agent = s_ownAgent, .slot = 8});
    TopicHarness::Receive(SkillRechargeMsg{.agent = s_ownAgent, .skill = previousSkill, .remainingMs = ~0u});
    TopicHarness::Receive(SkillPendingMsg{.agent = 4711, .skill = previousSkill});
    EXPECT_EQ(barChanges.TakeCount(), 0u);
    EXPECT_EQ(GetSkill(0), previousSkill);
    EXPECT_EQ(CharCliSkillGetRechargeMs(s_ownAgent, 0), 0u);
}

// The server decides which skills of a hero are disabled.
TEST_F(SkillsTest, DisabledSlotsFollowServer) {
    EventSpy<SkillBarChanged> barChanges;
    SkillBarMsg bar = {
        .agent = s_ownAgent, .isAnswer = 1, .skills = {SKILL_SLOTS, {}}, .copyIndices = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        CharCliSkillGetHotKey(s_ownAgent, i, &bar.skills.items[i], &bar.copyIndices.items[i]);
    for (const u32 disabledSlots : {0u, 4u, 4u}) {
        const u32 previousSlots = u32{CharCliSkillIsHotKeyDisabled(s_ownAgent, 2)} << 2;
        bar.disabledSlots = disabledSlots;
        TopicHarness::Receive(bar);
        EXPECT_EQ(barChanges.TakeCount(), disabledSlots != previousSlots ? 1u : 0u);
        EXPECT_EQ(CharCliSkillIsHotKeyDisabled(s_ownAgent, 2), disabledSlots != 0);
    }
}

// --- skill bar

TEST_F(SkillsTest, DragSwapsSkills) {
    const FrameId bar = CreateSkillBar(0);
    const u32 firstSkill = GetSkill(0), thirdSkill = GetSkill(2);
    m_harness.MoveMouse(GetSlotMiddle(bar, 0));
    m_harness.PressMouse();
    m_harness.MoveMouse(GetSlotMiddle(bar, 1));
    m_harness.MoveMouse(GetSlotMiddle(bar, 2));
    m_harness.ReleaseMouse();
    m_harness.WaitUntilStill();
    EXPECT_TRUE(GetSkill(2) == firstSkill && GetSkill(0) == thirdSkill);
    m_harness.MoveMouse(GetSlotMiddle(bar, 4));  // dropping a skill outside of the bar changes nothing
    m_harness.PressMouse();
    m_harness.MoveMouse({600, 500});
    m_harness.ReleaseMouse();
    m_harness.AnswerRequests();
    EXPECT_TRUE(GetSkill(2) == firstSkill && GetSkill(4));
}

TEST_F(SkillsTest, BarSurvivesRandomEvents) {
    constexpr f32 INF = std::numeric_limits<f32>::infinity(),
                  EXTREME_VALUES[] = {0, -1, 1e30f, INF, -INF, std::numeric_limits<f32>::quiet_NaN()};
    TestRandom random;
    const auto getExtremeValue = [&] { return EXTREME_VALUES[random.Below(ArrayLength(EXTREME_VALUES))]; };
    const auto getAgent = [&] { return random.OneIn(5) ? random.Below(~0u) : s_ownAgent; };
    FrameId bar = CreateSkillBar(0);
    for (u32 i = 0; i < 500; ++i) {
        const u32 slot = random.Below(SKILL_SLOTS), skill = GetSkill(slot);
        switch (random.Below(14)) {
        case 0: FrameBroadcast(SkillBarChanged{getAgent()}); break;
        case 1: FrameBroadcast(AdrenalineGained{getAgent(), getExtremeValue()}); break;
        case 2: FrameBroadcast(AdrenalineChanged{getAgent()}); break;
        case 3: FrameBroadcast(SkillSlotDisabled{getAgent(), random.Below(99), random.OneIn(2)}); break;
        case 4: FrameBroadcast(SkillPending{getAgent(), skill, 0, random.OneIn(2)}); break;
        case 5: FrameBroadcast(SkillCasting{getAgent(), skill, 0, random.OneIn(2)}); break;
        case 6:
            FrameBroadcast(SkillRecharging{getAgent(), skill, 0, getExtremeValue(), getExtremeValue()});
            break;
        case 7: FrameBroadcast(DeckBuilderAgentChanged{random.Below(3)}); break;
        case 8: FrameBroadcast(HintDisplayed{random.Below(20)}); break;
        case 9: FrameBroadcast(AgentComboChanged{getAgent(), random.Below(9)}); break;
        case 10: s_map = random.OneIn(2) ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; break;
        case 11: m_harness.MoveMouse(GetSlotMiddle(bar, slot)), m_harness.PressMouse(); break;
        case 12: m_harness.ReleaseMouse(); break;
        case 13:
            if (random.OneIn(4)) m_harness.AnswerRequests();
            if (!random.OneIn(9)) break;
            FrameDestroy(bar);  // also in the middle of a drag
            m_harness.Step();
            bar = FrameCreate(FRAME_ROOT, random.Below(32) * FRAME_STYLE_EX, 1, GmSkillBarProc);
            FrameSetRect(bar, {250, 30}, {random.Unit() * 600, random.Unit() * 300});
            GmSkillBarSetAgent(bar, s_ownAgent);
        }
        m_harness.Step();
    }
}

TEST_F(SkillsTest, RechargeOverlayGetsSmaller) {
    const u32 skills[SKILL_SLOTS] = {7, 13, 22, 56, 28, 33, 41, 0};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) CharCliSkillSetHotKey(s_ownAgent, i, skills[i], 0);
    m_harness.DiscardRequests();
    EnterMission();
    const FrameId bar = CreateSkillBar(GM_SKILL_BAR_USES_SKILLS | GM_SKILL_BAR_BACKGROUND);
    TopicHarness::Receive(SkillRechargeMsg{.agent = s_ownAgent, .skill = 7, .remainingMs = 3500});
    TopicHarness::Receive(
        SkillAdrenalineMsg{.agent = s_ownAgent, .hasGained = 1, .adrenaline = {SKILL_SLOTS, {0, 50}}});
    TopicHarness::Receive(SkillPendingMsg{.agent = s_ownAgent, .skill = 28, .isPending = 1});
    TopicHarness::Receive(SkillCastingMsg{.agent = s_ownAgent, .slot = 5});
    TopicHarness::Receive(SkillDisabledMsg{.agent = s_ownAgent, .slot = 6, .isDisabled = 1});
    const FrameId verticalBar = FrameCreate(FRAME_ROOT, GM_SKILL_BAR_BACKGROUND, 2, GmSkillBarProc);
    FrameSetRect(verticalBar, {940, 150}, {52, 416});
    GmSkillBarSetAgent(verticalBar, s_ownAgent);
    s_map = MISSION_MAP_OUTPOST;
    const FrameId outpostBar =
        FrameCreate(FRAME_ROOT, GM_SKILL_BAR_BACKGROUND | GM_SKILL_BAR_OPENS_DECK, 3, GmSkillBarProc);
    FrameSetRect(outpostBar, {60, 560}, {256, 128});
    GmSkillBarSetAgent(outpostBar, s_ownAgent);
    const FrameId selectedBar = FrameCreate(FRAME_ROOT, GM_SKILL_BAR_OPENS_DECK, 4, GmSkillBarProc);
    FrameSetRect(selectedBar, {60, 460}, {400, 50});
    GmSkillBarSetAgent(selectedBar, s_ownAgent);
    FrameBroadcast(DeckBuilderAgentChanged{s_ownAgent});
    m_harness.Advance(300);
    const f64 previousBrightness = MeasureBrightness(bar, 0);
    m_harness.Advance(1200);
    EXPECT_GT(MeasureBrightness(bar, 0), 1.1 * previousBrightness)
        << "the icon must get brighter during the recharge";
    m_harness.MoveMouse(GetSlotMiddle(bar, 0));
    m_harness.Advance(300);
    m_harness.TakeScreenshot("skill-bar");
}

// --- descriptions

static std::string DecodeToUtf8(GameHarness & harness, const CodedChar * text) {
    static std::string s_decoded;
    s_decoded = "nothing";
    TextDecode(text, [](void *, const char16_t * decodedText) { s_decoded = ToUtf8(decodedText); }, nullptr);
    if (s_decoded == "nothing") harness.WaitUntilStill();
    return s_decoded;
}

TEST_F(SkillsTest, DescriptionDependsOnRank) {
    constexpr u32 HAIL_SPELL = 41, TOUCH_SKILL = 27;
    EXPECT_EQ(DecodeToUtf8(m_harness, GmSkillGetDescription(HAIL_SPELL, 5, 5, true)),
              "Spell. Deals <c=#8fff8f>28</c> cold damage.<br><c=#a0a8b4>Attribute: Frostwork</c>");
    EXPECT_EQ(DecodeToUtf8(m_harness, GmSkillGetDescriptionFullConcise(HAIL_SPELL, true)).find("12 to 50"),
              std::string("Spell. Deals <c=#8fff8f>").size());
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, false);
    EXPECT_EQ(GmSkillGetTypeText(TOUCH_SKILL, GM_SKILL_TYPE_FOR_DESCRIPTION), TextId{960})
        << "long descriptions contain the range";
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, true);
    EXPECT_EQ(GmSkillGetTypeText(TOUCH_SKILL, GM_SKILL_TYPE_FOR_DESCRIPTION), TextId{64895});
    const struct {
        f32 seconds;
        const char * text;
    } CASES[] = {{0, ""}, {0.1f, "\u00BC"}, {0.75f, "\u00BE"}, {1.5f, "1\u00BD"}, {2, "2"}};
    for (const auto & row : CASES)
        EXPECT_EQ(DecodeToUtf8(m_harness, GmSkillFormatSeconds(row.seconds)), row.text) << row.seconds;
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (ConstSkillGet(skill).nameText != TEXT_NONE)
            EXPECT_NE(GmSkillGetTypeText(skill, GM_SKILL_TYPE_FOR_GROUP), TEXT_UNKNOWN) << skill;
}

TEST_F(SkillsTest, TipsHaveReasonableSize) {
    f32 x = 30;
    for (const u32 skill : {13u, 31u, 43u, 58u}) {
        const GmSkillTip tip = {.skill = skill, .rankMode = GmSkillTip::ALL_RANKS};
        const FrameId tipFrame = FrameCreate(FRAME_ROOT, 0, skill, GmSkillTipProc, &tip);
        m_harness.WaitUntilStill();
        const Coord2f size = FrameCalcSize(tipFrame, {0, 0});
        EXPECT_TRUE(size.x >= 150 && size.x < 400 && size.y > 40 && size.y < 300) << skill;
        FrameSetRect(tipFrame, {x, 400}, size);
        x += size.x + 12;
    }
    x = 30;
    for (const auto & [skill, imageMode] :
         {std::pair{56u, 1}, {57u, 2}, {58u, 3}, {14u, 4}, {28u, 5}, {0u, 6}}) {
        const FrameId image =
            FrameCreate(FRAME_ROOT, GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS | GM_SKILL_IMAGE_TYPE_FRAME,
                        100 + skill, GmSkillImageProc);
        FrameSetRect(image, {x, 250}, {112, 112});
        GmSkillImageSetSkill(image, skill);
        GmSkillImageSetAgent(image, s_ownAgent);
        if (imageMode == 4) GmSkillImageSetDuration(image, {3, 10});
        if (imageMode == 5) GmSkillImagePlayCapture(image);
        if (imageMode == 6) GmSkillImageSetOutline(image, true);
        x += 130;
    }
    m_harness.Advance(900);
    m_harness.TakeScreenshot("skill-tips");
}
