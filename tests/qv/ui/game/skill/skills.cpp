// The skill bar, skill descriptions and tips, with the sandbox's game server.
#include "base/os/input/osinput.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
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
#include "sandbox/peer/game/gameskills.h"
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
        GameAgent own;
        own.team = GAME_TEAM_PLAYERS;
        own.player = &player;
        s_ownAgent = player.agentId = GameAddAgent(*player.instance, own).id;
        player.hasLoadedMap = true;
        PEER_CHCLISKILL.onAgents(player);
        m_harness.AnswerRequests();
    }
    ~SkillsTest() override { s_ownAgent = s_enemy = 0; }

    void EnterGameMap() {  // with an enemy
        s_map = MISSION_MAP_GAME;
        m_harness.ServerPlayer().instance->key.map = WILDS;
        GameAgent enemy;
        enemy.team = GAME_TEAM_MONSTERS;
        s_enemy = GameAddAgent(*m_harness.ServerPlayer().instance, enemy).id;
    }
    void PassTime(u32 ms) {
        constexpr u32 TICK = 50;
        GameInstance & here = *m_harness.ServerPlayer().instance;
        for (u32 t = 0; t < ms; t += TICK) {
            GameGetWorld(here).nowMs += TICK;
            PEER_CHCLISKILL.onTick(here, TICK);
        }
        m_harness.AnswerRequests();
    }
    FrameId AddBar(u32 styles, const Coord2f & size = {512, 64}, const Coord2f & at = {250, 30}) {
        const FrameId bar = FrameCreate(FRAME_ROOT, styles, 1, GmSkillBarProc);
        FrameSetRect(bar, at, size);
        GmSkillBarSetAgent(bar, s_ownAgent);
        m_harness.WaitUntilStill();
        return bar;
    }
    static Coord2f GetSlotMiddle(FrameId bar, u32 slot) {
        const FrameId place = FrameGetChild(bar, slot);
        const Coord2f size = FrameGetGeometry(place).size;
        return FrameMapPoint(place, {size.x / 2, size.y / 2}, FRAME_ROOT);
    }
    f64 MeasureBrightness(FrameId bar, u32 slot) {  // of the rendered icon
        constexpr i32 HALF = 20, WIDTH = 1024, HEIGHT = 768;
        const std::vector<u32> pixels = m_harness.TakeScreenshot("skill-light");
        const Coord2f middle = GetSlotMiddle(bar, slot);
        f64 light = 0;
        for (i32 y = -HALF; y < HALF; ++y)
            for (i32 x = -HALF; x < HALF; ++x)
                light += pixels[static_cast<usize>((HEIGHT - static_cast<i32>(middle.y) + y) * WIDTH +
                                                   static_cast<i32>(middle.x) + x)] >>
                             8 &
                         0xFF;
        return light;
    }
    static u32 GetSkill(u32 slot) {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(s_ownAgent, slot, &skill, &copy);
        return skill;
    }

    static constexpr u32 TOWN = 5, WILDS = 6;

    GameHarness m_harness{{TOPIC_CHCLISKILL}};
};

// --- client state

TEST_F(SkillsTest, BarMatchesServerAfterRandomChanges) {
    TestRandom random;
    const std::vector<u32> known = GameGetLearnedSkills(m_harness.ServerPlayer());
    ASSERT_GT(known.size(), 2u);
    for (u32 i = 0; i < 2000; ++i) {
        const u32 slot = random.Below(SKILL_SLOTS), other = random.Below(SKILL_SLOTS);
        const u32 skill = random.OneIn(4)   ? 0
                          : random.OneIn(4) ? 1 + random.Below(60)  // most are refused
                                            : known[random.Below(static_cast<u32>(known.size()))];
        m_harness.ServerPlayer().forcedResult = random.OneIn(6);
        switch (random.Below(4)) {
        case 0:
        case 1: CharCliSkillSetHotKey(s_ownAgent, slot, skill, random.Below(3)); break;
        case 2: CharCliSkillSwapHotKeys(s_ownAgent, slot, other); break;
        case 3: {
            const u32 skills[] = {skill, skill, 1 + random.Below(60)};
            if (random.OneIn(5)) CharCliAgentLoadSkillBar(s_ownAgent, random.Below(4), skills);
            break;
        }
        }
        if (random.OneIn(3)) continue;  // late answers
        m_harness.AnswerRequests();
        m_harness.ServerPlayer().forcedResult = 0;
        const std::string & kept = m_harness.ServerPlayer().character->saveData["skills"];
        for (u32 k = 0; k < SKILL_SLOTS && !kept.empty(); ++k) {
            u32 theirs[2], skill = 0, copy = 0;
            std::memcpy(theirs, kept.data() + k * sizeof(theirs), sizeof(theirs));
            CharCliSkillGetHotKey(s_ownAgent, k, &skill, &copy);
            ASSERT_TRUE(skill == theirs[0] && copy == theirs[1]) << i << ", slot " << k;
        }
    }
}

TEST_F(SkillsTest, SkillIsCastThenRecharges) {
    EXPECT_FALSE(GmSkillUseHotKey(s_ownAgent, 0)) << "skills cannot be used in outposts";
    for (const u32 skill : {7u, 13u}) GameSetSkill(m_harness.ServerPlayer(), skill == 13, skill);
    m_harness.AnswerRequests();
    EnterGameMap();
    GameFindPlayerAgent(m_harness.ServerPlayer())->weapon.type = SKILL_WEAPONS_ANY;
    EventSpy<SkillCasting> casting;
    EventSpy<SkillPending> pending;
    EventSpy<SkillRecharging> recharging;
    const FrameId bar = AddBar(GM_SKILL_BAR_USES_SKILLS | GM_SKILL_BAR_BACKGROUND);

    m_harness.Click(GetSlotMiddle(bar, 0));
    EXPECT_EQ(m_harness.CountRequests(), 1u);
    m_harness.AnswerRequests();
    EXPECT_EQ(pending.TakeCount(), 2u);
    EXPECT_TRUE(casting.TakeCount() == 1 && casting.last.isCasting && CharCliSkillIsCasting(s_ownAgent, 0));
    PassTime(1100);
    EXPECT_TRUE(casting.TakeCount() == 1 && !casting.last.isCasting);
    EXPECT_EQ(recharging.TakeCount(), 1u);
    EXPECT_EQ(recharging.last.total, 5);
    EXPECT_GT(CharCliSkillGetRechargeMs(s_ownAgent, 0), 4000u);

    m_harness.Click(GetSlotMiddle(bar, 0));  // too early
    m_harness.Click(GetSlotMiddle(bar, 1));  // without adrenaline
    m_harness.AnswerRequests();
    EXPECT_EQ(casting.TakeCount(), 0u);
    for (u32 hit = 1; hit <= 4; ++hit) {
        GameFindPlayerAgent(m_harness.ServerPlayer())->nextAttackMs = hit;
        PassTime(50);
    }
    EXPECT_EQ(CharCliSkillGetAdrenaline(s_ownAgent, 1), 100u);
    m_harness.Click(GetSlotMiddle(bar, 1));
    m_harness.AnswerRequests();
    PassTime(800);
    EXPECT_EQ(casting.TakeCount(), 2u);
    EXPECT_EQ(CharCliSkillGetAdrenaline(s_ownAgent, 1), 0u);
    EXPECT_LT(GameFindAgent(*m_harness.ServerPlayer().instance, s_enemy)->health, 1);
}

TEST_F(SkillsTest, InvalidSkillsAndSlotsAreIgnored) {
    EventSpy<SkillBarChanged> changed;
    const u32 before = GetSkill(0);
    SkillBarMsg bar = {.agent = s_ownAgent, .skills = {SKILL_SLOTS, {SKILLS}}, .copies = {SKILL_SLOTS, {}}};
    TopicHarness::Receive(bar);
    bar.skills = {3, {1, 2, 3}};
    TopicHarness::Receive(bar);
    TopicHarness::Receive(SkillCastingMsg{.agent = s_ownAgent, .slot = 9});
    TopicHarness::Receive(SkillDisabledMsg{.agent = s_ownAgent, .slot = 8});
    TopicHarness::Receive(SkillRechargeMsg{.agent = s_ownAgent, .skill = before, .ms = ~0u});
    TopicHarness::Receive(SkillPendingMsg{.agent = 4711, .skill = before});
    EXPECT_EQ(changed.TakeCount(), 0u);
    EXPECT_EQ(GetSkill(0), before);
    EXPECT_EQ(CharCliSkillGetRechargeMs(s_ownAgent, 0), 0u);
}

// The server decides which skills of a hero are disabled.
TEST_F(SkillsTest, DisabledSlotsFollowServer) {
    EventSpy<SkillBarChanged> changed;
    SkillBarMsg bar = {
        .agent = s_ownAgent, .isAnswer = 1, .skills = {SKILL_SLOTS, {}}, .copies = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i)
        CharCliSkillGetHotKey(s_ownAgent, i, &bar.skills.items[i], &bar.copies.items[i]);
    for (const u32 disabled : {0u, 4u, 4u}) {
        const u32 before = u32{CharCliSkillIsHotKeyDisabled(s_ownAgent, 2)} << 2;
        bar.disabled = disabled;
        TopicHarness::Receive(bar);
        EXPECT_EQ(changed.TakeCount(), disabled != before ? 1u : 0u);
        EXPECT_EQ(CharCliSkillIsHotKeyDisabled(s_ownAgent, 2), disabled != 0);
    }
}

// --- skill bar

TEST_F(SkillsTest, DragSwapsSkills) {
    const FrameId bar = AddBar(0);
    const u32 first = GetSkill(0), third = GetSkill(2);
    m_harness.MoveMouse(GetSlotMiddle(bar, 0));
    m_harness.PressMouse();
    m_harness.MoveMouse(GetSlotMiddle(bar, 1));
    m_harness.MoveMouse(GetSlotMiddle(bar, 2));
    m_harness.ReleaseMouse();
    m_harness.WaitUntilStill();
    EXPECT_TRUE(GetSkill(2) == first && GetSkill(0) == third);
    m_harness.MoveMouse(GetSlotMiddle(bar, 4));  // dropping a skill outside of the bar changes nothing
    m_harness.PressMouse();
    m_harness.MoveMouse({600, 500});
    m_harness.ReleaseMouse();
    m_harness.AnswerRequests();
    EXPECT_TRUE(GetSkill(2) == first && GetSkill(4));
}

TEST_F(SkillsTest, BarSurvivesRandomEvents) {
    constexpr f32 INF = std::numeric_limits<f32>::infinity(),
                  WILD[] = {0, -1, 1e30f, INF, -INF, std::numeric_limits<f32>::quiet_NaN()};
    TestRandom random;
    const auto wild = [&] { return WILD[random.Below(ArrayLength(WILD))]; };
    const auto agent = [&] { return random.OneIn(5) ? random.Below(~0u) : s_ownAgent; };
    FrameId bar = AddBar(0);
    for (u32 i = 0; i < 500; ++i) {
        const u32 slot = random.Below(SKILL_SLOTS), skill = GetSkill(slot);
        switch (random.Below(14)) {
        case 0: FrameBroadcast(SkillBarChanged{agent()}); break;
        case 1: FrameBroadcast(AdrenalineGained{agent(), wild()}); break;
        case 2: FrameBroadcast(AdrenalineChanged{agent()}); break;
        case 3: FrameBroadcast(SkillSlotDisabled{agent(), random.Below(99), random.OneIn(2)}); break;
        case 4: FrameBroadcast(SkillPending{agent(), skill, 0, random.OneIn(2)}); break;
        case 5: FrameBroadcast(SkillCasting{agent(), skill, 0, random.OneIn(2)}); break;
        case 6: FrameBroadcast(SkillRecharging{agent(), skill, 0, wild(), wild()}); break;
        case 7: FrameBroadcast(DeckBuilderAgentChanged{random.Below(3)}); break;
        case 8: FrameBroadcast(HintPointsAt{random.Below(20)}); break;
        case 9: FrameBroadcast(AgentComboChanged{agent(), random.Below(9)}); break;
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
    EnterGameMap();
    const FrameId bar = AddBar(GM_SKILL_BAR_USES_SKILLS | GM_SKILL_BAR_BACKGROUND);
    TopicHarness::Receive(SkillRechargeMsg{.agent = s_ownAgent, .skill = 7, .ms = 3500});
    TopicHarness::Receive(
        SkillAdrenalineMsg{.agent = s_ownAgent, .hasGained = 1, .values = {SKILL_SLOTS, {0, 50}}});
    TopicHarness::Receive(SkillPendingMsg{.agent = s_ownAgent, .skill = 28, .isPending = 1});
    TopicHarness::Receive(SkillCastingMsg{.agent = s_ownAgent, .slot = 5});
    TopicHarness::Receive(SkillDisabledMsg{.agent = s_ownAgent, .slot = 6, .isDisabled = 1});
    const FrameId upright = FrameCreate(FRAME_ROOT, GM_SKILL_BAR_BACKGROUND, 2, GmSkillBarProc);
    FrameSetRect(upright, {940, 150}, {52, 416});
    GmSkillBarSetAgent(upright, s_ownAgent);
    s_map = MISSION_MAP_OUTPOST;
    const FrameId town =
        FrameCreate(FRAME_ROOT, GM_SKILL_BAR_BACKGROUND | GM_SKILL_BAR_OPENS_DECK, 3, GmSkillBarProc);
    FrameSetRect(town, {60, 560}, {256, 128});
    GmSkillBarSetAgent(town, s_ownAgent);
    const FrameId chosen = FrameCreate(FRAME_ROOT, GM_SKILL_BAR_OPENS_DECK, 4, GmSkillBarProc);
    FrameSetRect(chosen, {60, 460}, {400, 50});
    GmSkillBarSetAgent(chosen, s_ownAgent);
    FrameBroadcast(DeckBuilderAgentChanged{s_ownAgent});
    m_harness.Advance(300);
    const f64 before = MeasureBrightness(bar, 0);
    m_harness.Advance(1200);
    EXPECT_GT(MeasureBrightness(bar, 0), 1.1 * before) << "the icon must get brighter during the recharge";
    m_harness.MoveMouse(GetSlotMiddle(bar, 0));
    m_harness.Advance(300);
    m_harness.TakeScreenshot("skill-bar");
}

// --- descriptions

static std::string DecodeText(GameHarness & harness, const CodedChar * text) {
    static std::string s_read;
    s_read = "nothing";
    TextDecode(text, [](void *, const char16_t * words) { s_read = ToUtf8(words); }, nullptr);
    if (s_read == "nothing") harness.WaitUntilStill();
    return s_read;
}

TEST_F(SkillsTest, DescriptionDependsOnRank) {
    constexpr u32 HAIL = 41, TOUCH = 27;
    EXPECT_EQ(DecodeText(m_harness, GmSkillGetDescription(HAIL, 5, 5, true)),
              "Spell. Deals <c=#8fff8f>28</c> cold damage.<br><c=#a0a8b4>Attribute: Frostwork</c>");
    EXPECT_EQ(DecodeText(m_harness, GmSkillGetDescriptionFullConcise(HAIL, true)).find("12 to 50"),
              std::string("Spell. Deals <c=#8fff8f>").size());
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, false);
    EXPECT_EQ(GmSkillGetTypeText(TOUCH, false), TextId{960}) << "long descriptions contain the range";
    PrefSetFlag(PREF_FLAG_CONCISE_SKILLS, true);
    EXPECT_EQ(GmSkillGetTypeText(TOUCH, false), TextId{64895});
    const struct {
        f32 seconds;
        const char * text;
    } CASES[] = {{0, ""}, {0.1f, "\u00BC"}, {0.75f, "\u00BE"}, {1.5f, "1\u00BD"}, {2, "2"}};
    for (const auto & row : CASES)
        EXPECT_EQ(DecodeText(m_harness, GmSkillFormatSeconds(row.seconds)), row.text) << row.seconds;
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (ConstSkillGet(skill).nameText != TEXT_NONE)
            EXPECT_NE(GmSkillGetTypeText(skill, true), TEXT_UNKNOWN) << skill;
}

TEST_F(SkillsTest, TipsHaveReasonableSize) {
    f32 x = 30;
    for (const u32 skill : {13u, 31u, 43u, 58u}) {
        const GmSkillTip tip = {.skill = skill, .rankMode = GmSkillTip::ALL_RANKS};
        const FrameId frame = FrameCreate(FRAME_ROOT, 0, skill, GmSkillTipProc, &tip);
        m_harness.WaitUntilStill();
        const Coord2f size = FrameCalcSize(frame, {0, 0});
        EXPECT_TRUE(size.x >= 150 && size.x < 400 && size.y > 40 && size.y < 300) << skill;
        FrameSetRect(frame, {x, 400}, size);
        x += size.x + 12;
    }
    x = 30;
    for (const auto & [skill, step] : {std::pair{56u, 1}, {57u, 2}, {58u, 3}, {14u, 4}, {28u, 5}, {0u, 6}}) {
        const FrameId image =
            FrameCreate(FRAME_ROOT, GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS | GM_SKILL_IMAGE_TYPE_FRAME,
                        100 + skill, GmSkillImageProc);
        FrameSetRect(image, {x, 250}, {112, 112});
        GmSkillImageSetSkill(image, skill);
        GmSkillImageSetAgent(image, s_ownAgent);
        if (step == 4) GmSkillImageSetDuration(image, {3, 10});
        if (step == 5) GmSkillImagePlayCapture(image);
        if (step == 6) GmSkillImageSetOutline(image, true);
        x += 130;
    }
    m_harness.Advance(900);
    m_harness.TakeScreenshot("skill-tips");
}
