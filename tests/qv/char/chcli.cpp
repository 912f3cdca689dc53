// Characters and their movement, between a test server and fake views.
#include "qv/char/chcli.h"
#include "engine/agent/agent.h"
#include "engine/agent/agrecord.h"
#include "engine/text/text.h"
#include "fakes.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclititle.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclibuff.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/chclititle.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/itcli.h"
#include "testlib/topicharness.h"
#include <cmath>
#include <cstring>

constexpr u32 OWN_AGENT = 5, OWN_TEAM = 1;

class CharTest : public testing::Test {
protected:
    CharTest() {
        g_fakes = {};
        CharCliStart();
        AgentSetWorldBounds(MapGetRect());
        m_harness.Receive(AgentClockSetMsg{.time = 1000});
        CharPlayerMsg player = {.player = PlayerId{1}, .appearance = 3, .profession = 2, .level = 9};
        CopyText(player.name, u"Maren Tal [Owl]");
        m_harness.Receive(player);
        AddAgent(OWN_AGENT, CHAR_OWNER_PLAYER + 1, OWN_TEAM);
        m_harness.Receive(AgentServerEventMsg{.agent = OWN_AGENT, .param = 1});
    }
    ~CharTest() override { AgentRemoveAll(); }

    template <u32 N>
    static void CopyText(char16_t (&dest)[N], const char16_t * text) {
        std::copy(text, text + std::char_traits<char16_t>::length(text) + 1, dest);
    }
    void AddAgent(u32 agent, u32 owner, u32 team, AgentDef def = AGENT_DEF_CHAR) {
        m_harness.Receive(AgentAddMsg{.agent = agent,
                                      .ownerData = owner,
                                      .def = def,
                                      .direction = {1, 0},
                                      .facing = 1,
                                      .maxSpeed = 235,
                                      .moveSpeed = 1,
                                      .boundingRadius = 14,
                                      .teamToken = team,
                                      .teamRadius = 14,
                                      .pointTime = 1000});
    }
    void AddClass(u32 id, u32 flags) {
        CharClassMsg message = {
            .classId = CHAR_OWNER_CLASS + id, .flags = flags, .profession = 4, .scale = 1};
        const auto * name =
            reinterpret_cast<const char16_t *>(TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Wolf"}}));
        CopyText(message.name, name);
        m_harness.Receive(message);
    }
    void AdvanceTime(u32 ms) {  // for server and client
        constexpr u32 STEP = 25;
        for (u32 t = 0; t < ms; t += STEP) {
            m_harness.Receive(AgentClockAdvanceMsg{.time = STEP});
            AgentUpdate(STEP);
        }
    }

    TopicHarness m_harness;
};

// The server may answer each order separately, including the mode that a target implies.
TEST_F(CharTest, PetReturnsToItsModeAfterATarget) {
    constexpr u32 PET = 9, FOE = 12;
    m_harness.Receive(PetMsg{.agent = PET, .owner = OWN_AGENT, .aiMode = 1});
    m_harness.Receive(HeroTargetMsg{.agent = PET, .target = FOE});
    m_harness.Receive(HeroModeMsg{.agent = PET, .aiMode = 0});
    m_harness.Receive(HeroTargetMsg{.agent = PET, .target = 0});
    ASSERT_TRUE(CharCliPetGet(PET));
    EXPECT_EQ(CharCliPetGet(PET)->aiMode, 1u);
}

TEST_F(CharTest, CharactersAreCreatedAndRemoved) {
    EXPECT_EQ(TakeCalls(), "Player 5 1; Focus 5; ");
    EXPECT_EQ(CharCliAgentGetControlled(), OWN_AGENT);
    EXPECT_EQ(CharCliPlayerGetAgent(PlayerId{1}), OWN_AGENT);
    EXPECT_EQ(CharCliAgentGetProfessionPrimary(OWN_AGENT), 2u);
    EXPECT_EQ(CharCliPlayerFindByName(u"maren tal"), 1u);

    AddClass(7, 0);
    AddAgent(9, CHAR_OWNER_CLASS + 7, 2);
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 0, .item = 33});
    // Ignored: an invalid slot, and an unknown agent.
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 20, .item = 33});
    m_harness.Receive(CharEquippedMsg{.agent = 10, .slot = 0, .item = 33});
    m_harness.Receive(CharStatusMsg{.agent = 9, .status = CHAR_STATUS_DEAD});
    m_harness.Receive(CharStatusMsg{.agent = 9, .status = 0});
    EXPECT_EQ(TakeCalls(),
              "Char 9 7; FadeTo 9 0 0; FadeTo 9 100 500; Equip 9 0 33; Status 9 16; Status2 9 0; ");
    EXPECT_EQ(CharCliAgentGetHandItem(9, 0), 33u);
    EXPECT_NE(CharCliAgentGetName(9), nullptr);

    m_harness.Receive(BuffMsg{.agent = 9, .skill = 6, .buff = 70});
    m_harness.Receive(BuffMoraleMsg{.agent = 9, .percent = 85});
    m_harness.Receive(SkillBarMsg{.agent = 9, .skills = {8, {6}}, .copyIndices = {8, {}}});
    m_harness.Receive(AllAttribsMsg{.agent = 9, .availablePoints = 5});
    m_harness.Receive(AgentRemoveMsg{.agent = 9});
    AdvanceTime(100);
    EXPECT_EQ(TakeCalls(), "Gone 9; ");
    EXPECT_EQ(CharCliAgentGetName(9), nullptr);
    EXPECT_EQ(CharCliAgentGetHandItem(9, 0), 0u);

    // An agent id can be reused: the new agent must not inherit anything, and messages about old effects can still
    // arrive.
    AddAgent(9, CHAR_OWNER_CLASS + 7, 2);
    u32 skill = 0, copy = 0;
    CharCliSkillGetHotKey(9, 0, &skill, &copy);
    EXPECT_EQ(skill, 0u);
    EXPECT_TRUE(CharCliAgentGetBuffs(9).empty());
    EXPECT_EQ(CharCliAgentGetMorale(9), MORALE_NEUTRAL);
    EXPECT_EQ(CharCliAttribGetPointsAvail(9), 0u);
    m_harness.Receive(BuffRemovedMsg{.buff = 70});
    m_harness.Receive(BuffMsg{.agent = 9, .skill = 6, .buff = 70});
    EXPECT_EQ(CharCliAgentGetBuffs(9).size(), 1u);
}

// Names include the guild tag, whose colour depends on the guild's relation to the player's.
TEST_F(CharTest, NamesAreRefreshedWhenThePlayerChangesGuild) {
    constexpr u32 GUILD = 3;
    TakeCalls();
    g_fakes.knownAgent = 9;
    GuildMsg guild = {.guild = GUILD};
    CopyText(guild.name, u"Quay Cats");
    const OwnGuildMsg noGuild = {.faction = GUILD_NO_FACTION},
                      ownGuild = {.guild = GUILD, .rank = GUILD_MEMBER, .faction = GUILD_NO_FACTION};
    m_harness.Receive(guild);
    m_harness.Receive(ownGuild);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
    m_harness.Receive(ownGuild);
    EXPECT_EQ(TakeCalls(), "") << "only the rating has changed";
    m_harness.Receive(noGuild);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
    guild.role = GUILD_ALLY;
    m_harness.Receive(guild);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
}

// A hero can walk to a distant flag, out of sight, and return.
TEST_F(CharTest, HeroKeepsSkillsAndAttributesOutOfSight) {
    constexpr u32 HERO = 1, AGENT = 9, SKILL = 6;
    const auto addHero = [&] { AddAgent(AGENT, CHAR_OWNER_CLASS + 7, OWN_TEAM); };
    const auto removeHero = [&] {
        m_harness.Receive(AgentRemoveMsg{.agent = AGENT});
        AdvanceTime(100);
    };
    const auto getFirstSkill = [] {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(AGENT, 0, &skill, &copy);
        return skill;
    };
    AddClass(7, CHAR_CLASS_HERO);
    addHero();
    m_harness.Receive(HeroPoolMsg{.hero = HERO, .primary = 1});
    m_harness.Receive(SkillBarMsg{.agent = AGENT, .skills = {8, {SKILL}}, .copyIndices = {8, {}}});
    m_harness.Receive(HeroActiveMsg{.hero = HERO, .agent = AGENT});
    m_harness.Receive(AllAttribsMsg{.agent = AGENT, .availablePoints = 5});
    removeHero();
    TakeCalls();
    const CharStatusMsg deathMsg = {.agent = AGENT, .status = CHAR_STATUS_DEAD};
    m_harness.Receive(deathMsg);
    EXPECT_EQ(TakeCalls(), "") << "an unknown agent";
    g_fakes.knownAgent = AGENT;
    m_harness.Receive(deathMsg);
    EXPECT_EQ(TakeCalls(), "Status 9 16; ");
    addHero();
    EXPECT_TRUE(CharCliHeroUseSkill(AGENT, 0, 0));
    EXPECT_EQ(CharCliAttribGetPointsAvail(AGENT), 5u);

    // The hero leaves the party out of sight. A new agent with the same id must not inherit anything.
    removeHero();
    m_harness.Receive(HeroInactiveMsg{.hero = HERO});
    EXPECT_EQ(getFirstSkill(), 0u);
    EXPECT_EQ(CharCliAttribGetPointsAvail(AGENT), 0u);
}

TEST_F(CharTest, ReusedPlayerIdHasNoTitle) {
    TitleTierMsg tier = {.tier = 4};
    CopyText(tier.name, reinterpret_cast<const char16_t *>(TextEncode(TextId{20})));
    m_harness.Receive(tier);
    m_harness.Receive(CharPlayerMsg{.player = PlayerId{2}});
    m_harness.Receive(TitleShownMsg{.player = PlayerId{2}, .tier = 4});
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(PlayerId{2}), 4u);
    m_harness.Receive(CharPlayerRemovedMsg{.player = PlayerId{2}});
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(PlayerId{2}), 0u);
}

TEST_F(CharTest, NamesOutliveTheTextBuffer) {
    constexpr TextId NAME{20}, OTHER{5000};
    TitleTierMsg tier = {.tier = 4};
    CopyText(tier.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(tier);
    TitleMsg title = {.title = 1, .points = 1, .tier = 4, .nextTierPoints = TITLE_NO_POINTS};
    CopyText(title.label, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    CopyText(title.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(title);
    MapMarkerMsg marker = {.marker = 7};
    CopyText(marker.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(marker);

    TextBufferRecycle();  // The next frame reuses the memory of all temporary texts.
    for (u32 i = 0; i < 100; ++i) TextEncode(OTHER);
    MapMarker visibleMarker;
    ASSERT_TRUE(CharCliTitleTierGet(4) && CharCliTitleGet(1) && CharCliMarkerGet(7, &visibleMarker));
    for (const CodedChar * name : {CharCliTitleTierGet(4)->name, CharCliTitleGet(1)->label,
                                   CharCliTitleGet(1)->name, visibleMarker.name})
        EXPECT_TRUE(TextIsSame(name, TextEncode(NAME)));
}

// A town can be full for hours: items of players who have left are removed when space is needed.
TEST_F(CharTest, UnusedItemsMakeSpaceForNewOnes) {
    constexpr u32 MAX_ITEMS = 20000, UNUSED_EQUIPPED = 33, STILL_EQUIPPED = 34, REPLACED = 35, PICKED_UP = 36;
    const auto receiveItem = [&](u32 item) {
        m_harness.Receive(ItemMsg{.item = item, .quantity = 1, .profession = 11});
        return ItemCliValidate(item);
    };
    for (u32 item = 1; item <= MAX_ITEMS; ++item) ASSERT_TRUE(receiveItem(item));
    EXPECT_FALSE(receiveItem(MAX_ITEMS + 1));
    EXPECT_TRUE(receiveItem(STILL_EQUIPPED)) << "known items can still be updated";
    AddClass(7, 0);
    for (const u32 agent : {9, 10}) AddAgent(agent, CHAR_OWNER_CLASS + 7, 2);
    for (const u32 agent : {9, 10})
        m_harness.Receive(CharEquippedMsg{.agent = agent, .slot = 0, .item = STILL_EQUIPPED});
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 1, .item = UNUSED_EQUIPPED});
    for (const u32 item : {REPLACED, 0u})
        m_harness.Receive(CharEquippedMsg{.agent = 10, .slot = 1, .item = item});
    ItemCliStart();
    AddAgent(11, PICKED_UP, 0, AGENT_DEF_ITEM);
    for (const u32 agent : {9, 11}) m_harness.Receive(AgentRemoveMsg{.agent = agent});
    AdvanceTime(100);
    EXPECT_TRUE(ItemCliValidate(UNUSED_EQUIPPED)) << "its owner may return";
    EXPECT_TRUE(receiveItem(MAX_ITEMS + 1) && receiveItem(MAX_ITEMS + 2) && receiveItem(MAX_ITEMS + 3));
    EXPECT_FALSE(ItemCliValidate(UNUSED_EQUIPPED) || ItemCliValidate(REPLACED) || ItemCliValidate(PICKED_UP));
    EXPECT_TRUE(ItemCliValidate(STILL_EQUIPPED)) << "another character has it equipped";
}

TEST_F(CharTest, GroundItemIsCreatedWhenItsDataArrivesLate) {
    ItemCliStart();
    TakeCalls();
    AddAgent(11, 33, 0, AGENT_DEF_ITEM);
    AdvanceTime(100);
    EXPECT_EQ(TakeCalls(), "");
    m_harness.Receive(ItemMsg{.item = 33, .quantity = 1, .profession = 11});
    EXPECT_EQ(TakeCalls(), "Item 11 33; ");
}

TEST_F(CharTest, AllegianceFollowsTeamAndClass) {
    constexpr u32 ANIMAL = 0x616E696D, TOWN = 0x6E6F6E63, NONE = 0x6E6F6E6E;
    constexpr struct {
        u32 team, flags;
        CharAllegiance allegiance;
    } CASES[] = {
        {ANIMAL, 0, CHAR_ANIMAL},        {TOWN, 0, CHAR_NEUTRAL},
        {NONE, 0x10, CHAR_NEUTRAL},      {2, 0, CHAR_ENEMY},
        {OWN_TEAM, 0, CHAR_ALLY},        {OWN_TEAM, 0x100, CHAR_MINION},
        {OWN_TEAM, 0x200, CHAR_NEUTRAL}, {OWN_TEAM, 0x110, CHAR_SELF},
        {OWN_TEAM, 0x20, CHAR_SELF},
    };
    for (u32 i = 0; i < ArrayLength(CASES); ++i) {
        AddClass(20 + i, CASES[i].flags);
        AddAgent(20 + i, CHAR_OWNER_CLASS + 20 + i, CASES[i].team);
        EXPECT_EQ(CharCliAgentGetAllegiance(20 + i), CASES[i].allegiance) << i;
    }
    // When the player changes sides, so does everyone's allegiance.
    m_harness.Receive(AgentTeamTokenMsg{.agent = OWN_AGENT, .teamToken = 2});
    AdvanceTime(100);
    EXPECT_EQ(CharCliAgentGetAllegiance(23), CHAR_ALLY);
    EXPECT_EQ(CharCliAgentGetAllegiance(24), CHAR_ENEMY);
}

// Each kind of update has its call; updates that only set parameters are visible in the next one.
TEST_F(CharTest, EachUpdateCallsTheView) {
    constexpr struct {
        u32 kind, other, value;
        const char * call;
    } UPDATES[] = {
        {0, 0, 0, "Redye 5; "},
        {14, 0, 0, "Redye 5; "},
        {15, 0, 0, "Redye 5; "},
        {1, 0, 0, "Impact 5; "},
        {2, 0, 0, "Reaction 5; "},
        {3, 0, 0, "Stop 5; "},
        {19, 0, 0, "SetPendingAttack 5; "},
        {4, 8, 0, "Attack 5 8; "},
        {6, 0, 3, "Aura 5 3 1; "},
        {7, 0, 3, "Aura 5 3 0; "},
        {9, 0, 0, "Pulse 5; "},
        {11, 0, 2, "SetMarker 5 2; "},
        {12, 0, 0, "ClearMarker 5; "},
        {13, 0, 0, "BindComposite 5; "},
        {20, 8, 77, "EffectGhost 5 8 77; "},
        {21, 8, 77, "EffectGhost 5 5 77; "},
        {23, 0, 4, ""},
        {24, 0, 2, ""},
        {22, 0, 900, "Emote 5 900 4 2; "},
        {22, 0, 900, "Emote 5 900 0 0; "},
        {28, 0, 900, "Emote 5 900 16 0; "},
        {25, 0, 3, ""},
        {22, 0, 0, "ProfessionEmote 5 3; "},
        {26, 0, 3, ""},
        {22, 0, 900, "EmoteModel 5 900 3; "},
        {27, 0, 3, ""},
        {22, 0, 900, "EmoteModel2 5 900 3; "},
        {29, 0, 1, "Glow 5 1; "},
        {30, 0, 6, "SetGuild 5 6; "},
        {31, 0, 6, "SetGuildForce 5 6; "},
        {32, 0, 1, "ShownRate 5 1 0; "},
        {32, 0, 2, ""},
        {35, 0, 0, "Fall 5 40; "},
        {36, 0, 12, "SetLevel 5 12; "},
        {37, 0, 13, "LevelUp 5 13; "},
        {37, 0, 255, ""},
        {38, 8, 1, "Defence 5 8 1; "},
        {39, 0, 0, "PickUp 5; "},
        {41, 0, 30, "StatMax 5 0 30; "},
        {42, 0, 480, "StatMax 5 1 480; "},
        {46, 0, 0, "SkillImpact 5; "},
        {47, 0, 0, "SkillReaction 5; "},
        {48, 0, 9, "Stop 5; "},
        {49, 0, 0, "StopFlash 5; "},
        {50, 8, 9, "SkillAttack 5 8 9; "},
        {54, 0, 44, "SecondValue 5 44; "},
        {58, 0, 0, "SkillHit 5; "},
        {59, 0, 0, "SkillEnd 5; "},
        {60, 8, 9, "SkillActivate 5 8 9; "},
        {65, 0, 2, "SetTeamColor 5 2; "},
        {66, 0, 3, "SetStance 5 3; "},
        {70, 0, 8, "Transform 5 8; "},
        {71, 0, 0, "TransformBack 5; "},
        {72, 0, 3, "SetCombo 5 3; "},
        {72, 0, 4, ""},
        {73, 0, 1, "EnableColors 5 1; "},
        {99, 0, 0, ""},
        {10, 0, 9, ""},
    };
    constexpr struct {
        u32 kind;
        f32 value;
        const char * call;
    } FLOATS[] = {
        {16, -0.25f, "Damage 5 8 -25 9 0; "},
        {17, -0.25f, "Damage 5 8 -25 0 1; "},
        {18, 0.5f, "Damage 5 8 0 0 2; "},
        {33, 0.5f, "StatShown 5 0 50; "},
        {34, 0.5f, "StatShown 5 1 50; "},
        {43, 0.5f, "ShownRate 5 0 50; "},
        {44, 0.5f, "ShownRate 5 1 50; "},
        {52, 0.5f, "StatChange 5 8 0 50 0 0; "},
        {53, 0.5f, "StatChange 5 8 0 50 0 1; "},
        {55, 0.5f, "StatChange 5 8 1 50 0 0; "},
        {56, 0.5f, "StatChange 5 8 1 50 0 1; "},
        {61, 2, "SkillDuration 5 200; "},
        {62, -0.5f, "EnergyChange 5 -50; "},
        {63, 2, "Fall 5 200; "},
        {63, NAN, ""},
        {99, 1, ""},
    };
    TakeCalls();
    for (const auto & update : UPDATES) {
        m_harness.Receive(CharUpdateMsg{
            .kind = update.kind, .agent = OWN_AGENT, .otherAgent = update.other, .value = update.value});
        EXPECT_EQ(TakeCalls(), update.call) << update.kind;
    }
    for (const auto & update : FLOATS) {
        m_harness.Receive(CharUpdateFloatMsg{
            .kind = update.kind, .agent = OWN_AGENT, .otherAgent = 8, .value = update.value});
        EXPECT_EQ(TakeCalls(), update.call) << update.kind;
    }
}

// --- movement ---

TEST_F(CharTest, MovementStartsBeforeTheServerAnswers) {
    EventSpy<MoveInputSuspended> inputSuspended;
    g_fakes.pathPoints = 3;
    CharCliMoveDirection({1, 0}, 300, 1, 0, true);
    ASSERT_EQ(g_fakes.sentIds, std::vector<u32>{CharMoveDirection::ID});
    AgentUpdate(100);
    EXPECT_GT(AgentGetPoint(OWN_AGENT).x, 10) << "before the server has answered";
    for (u32 i = 0; i < 20; ++i) {  // no corrections without a refusal by the server
        m_harness.Receive(AgentClockAdvanceMsg{.time = 50});
        AgentUpdate(50);
    }
    EXPECT_GT(AgentGetPoint(OWN_AGENT).x, 150);

    // Moving backwards is slower. Without a path, the character stops.
    EXPECT_EQ(inputSuspended.TakeCount(), 0u);
    g_fakes.pathPoints = 0;
    CharCliMoveDirection({0, 1}, 300, -1, 1, true);
    CharMoveDirection lastMove;
    std::memcpy(&lastMove, g_fakes.sentRecords.back().data(), sizeof(lastMove));
    EXPECT_EQ(lastMove.moveCode, 6u);
    EXPECT_EQ(AgentGetVelocity(OWN_AGENT).x, 0);
    EXPECT_EQ(inputSuspended.TakeCount(), 0u) << "the pressed key may find another path";
}

TEST_F(CharTest, TurnsAreSentWhileStanding) {
    g_fakes.sentIds.clear();
    CharCliSetRotation(1);
    CharCliSetRotation(1);
    CharCliSetRotation(0);
    EXPECT_EQ(g_fakes.sentIds, (std::vector<u32>{CharTurn::ID, CharTurn::ID}));
    CharCliSetFacing({0, 3});
    CharCliSetFacing({0, -3});
    AdvanceTime(50);
    EXPECT_EQ(g_fakes.sentIds.size(), 2u) << "sent after a short delay";
    EXPECT_NEAR(CharCliGetControlledFacing().y, -1, 0.01f);
    AdvanceTime(400);
    EXPECT_EQ(g_fakes.sentIds.size(), 3u);

    constexpr u32 NPC = 9;
    AddClass(7, 0);
    AddAgent(NPC, CHAR_OWNER_CLASS + 7, 2);
    CharCliTalkTo(NPC, false);  // the server turns the player towards the NPC
    g_fakes.sentIds.clear();
    CharCliSetFacing({0, -3});
    AdvanceTime(400);
    EXPECT_EQ(g_fakes.sentIds, std::vector<u32>{CharTurn::ID})
        << "other players still see the previous direction";
}

// The server turns all other characters.
TEST_F(CharTest, PlayerTurnsToTheTarget) {
    constexpr u32 SOUTHERN_NPC = 9, NORTHERN_NPC = 10;
    AddClass(7, 0);
    AddAgent(SOUTHERN_NPC, CHAR_OWNER_CLASS + 7, 2);
    AddAgent(NORTHERN_NPC, CHAR_OWNER_CLASS + 7, 2);
    m_harness.Receive(AgentTeleportMsg{.agent = SOUTHERN_NPC, .position = {0, -300}});
    m_harness.Receive(AgentTeleportMsg{.agent = NORTHERN_NPC, .position = {0, 300}});
    CharCliTalkTo(SOUTHERN_NPC, false);
    EXPECT_NEAR(CharCliGetControlledFacing().y, -1, 0.01f) << "to the conversation partner";
    m_harness.Receive(
        CharUpdateMsg{.kind = CHAR_UPDATE_ATTACK, .agent = OWN_AGENT, .otherAgent = NORTHERN_NPC});
    EXPECT_NEAR(CharCliGetControlledFacing().y, 1, 0.01f) << "to the attack's target, which may have moved";
    m_harness.Receive(AgentMoveToPointMsg{.agent = OWN_AGENT, .position = {500, 0}, .currentPlane = 0});
    AdvanceTime(1000);
    EXPECT_GT(AgentGetPoint(OWN_AGENT).x, 100) << "the server still moves him";
}

TEST_F(CharTest, OrdersNeedALivingPlayer) {
    EventSpy<MoveInputSuspended> inputSuspended;
    EXPECT_TRUE(CharCliAttack(9, true));
    g_fakes.isExplorable = false;
    EXPECT_FALSE(CharCliAttack(9, true)) << "no attacks in towns";
    EXPECT_TRUE(CharCliTalkTo(9, false));
    EXPECT_EQ(inputSuspended.TakeCount(), 2u);
    m_harness.Receive(CharStatusMsg{.agent = OWN_AGENT, .status = CHAR_STATUS_DEAD});
    EXPECT_FALSE(CharCliTalkTo(9, false));
    g_fakes.sentIds.clear();
    CharCliMoveDirection({1, 0}, 300, 1, 0, true);
    EXPECT_TRUE(g_fakes.sentIds.empty());
}
