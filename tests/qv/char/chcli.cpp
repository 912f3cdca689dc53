// Characters and how they walk, between a server and views of the test's own.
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

constexpr u32 OWN = 5, OWN_TEAM = 1;

class Chars : public testing::Test {
protected:
    Chars() {
        g_fakes = {};
        CharCliStart();
        AgentSetWorldBounds(MapGetRect());
        m_harness.Receive(AgentClockSetMsg{.time = 1000});
        CharPlayerMsg player = {.player = PlayerId{1}, .appearance = 3, .profession = 2, .level = 9};
        Put(player.name, u"Maren Tal [Owl]");
        m_harness.Receive(player);
        Add(OWN, CHAR_OWNER_PLAYER + 1, OWN_TEAM);
        m_harness.Receive(AgentServerEventMsg{.agent = OWN, .param = 1});
    }
    ~Chars() override { AgentRemoveAll(); }

    template <u32 N>
    static void Put(char16_t (&dest)[N], const char16_t * text) {
        std::copy(text, text + std::char_traits<char16_t>::length(text) + 1, dest);
    }
    void Add(u32 agent, u32 owner, u32 team, AgentDef def = AGENT_DEF_CHAR) {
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
        CharClassMsg tell = {.classId = CHAR_OWNER_CLASS + id, .flags = flags, .profession = 4, .scale = 1};
        const auto * name =
            reinterpret_cast<const char16_t *>(TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Wolf"}}));
        Put(tell.name, name);
        m_harness.Receive(tell);
    }
    void Pass(u32 ms) {  // on the server and here
        constexpr u32 STEP = 25;
        for (u32 t = 0; t < ms; t += STEP) {
            m_harness.Receive(AgentClockAdvanceMsg{.time = STEP});
            AgentUpdate(STEP);
        }
    }

    TopicHarness m_harness;
};

// A server may answer each order, also the one to fight that goes with a target.
TEST_F(Chars, PetsKeepTheirModeForAfterwards) {
    constexpr u32 PET = 9, FOE = 12;
    m_harness.Receive(PetMsg{.agent = PET, .owner = OWN, .mode = 1});
    m_harness.Receive(HeroTargetMsg{.agent = PET, .target = FOE});
    m_harness.Receive(HeroModeMsg{.agent = PET, .mode = 0});
    m_harness.Receive(HeroTargetMsg{.agent = PET, .target = 0});
    ASSERT_TRUE(CharCliPetGet(PET));
    EXPECT_EQ(CharCliPetGet(PET)->mode, 1u);
}

TEST_F(Chars, ComeAreKnownAndGo) {
    EXPECT_EQ(TakeCalls(), "Player 5 1; Focus 5; ");
    EXPECT_EQ(CharCliAgentGetControlled(), OWN);
    EXPECT_EQ(CharCliPlayerGetAgent(PlayerId{1}), OWN);
    EXPECT_EQ(CharCliAgentGetProfessionPrimary(OWN), 2u);
    EXPECT_EQ(CharCliPlayerFindByName(u"maren tal"), 1u);

    AddClass(7, 0);
    Add(9, CHAR_OWNER_CLASS + 7, 2);
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 0, .item = 33});
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 20, .item = 33});  // ignored, as is nobody's
    m_harness.Receive(CharEquippedMsg{.agent = 10, .slot = 0, .item = 33});
    m_harness.Receive(CharStatusMsg{.agent = 9, .status = CHAR_STATUS_DEAD});
    m_harness.Receive(CharStatusMsg{.agent = 9, .status = 0});
    EXPECT_EQ(TakeCalls(),
              "Char 9 7; FadeTo 9 0 0; FadeTo 9 100 500; Equip 9 0 33; Status 9 16; Status2 9 0; ");
    EXPECT_EQ(CharCliAgentGetHandItem(9, 0), 33u);
    EXPECT_NE(CharCliAgentGetName(9), nullptr);

    m_harness.Receive(BuffMsg{.agent = 9, .skill = 6, .buff = 70});
    m_harness.Receive(BuffMoraleMsg{.agent = 9, .percent = 85});
    m_harness.Receive(SkillBarMsg{.agent = 9, .skills = {8, {6}}, .copies = {8, {}}});
    m_harness.Receive(AllAttribsMsg{.agent = 9, .available = 5});
    m_harness.Receive(AgentRemoveMsg{.agent = 9});
    Pass(100);
    EXPECT_EQ(TakeCalls(), "Gone 9; ");
    EXPECT_EQ(CharCliAgentGetName(9), nullptr);
    EXPECT_EQ(CharCliAgentGetHandItem(9, 0), 0u);

    // Whoever has his number next has nothing else of him; what ended with him may still be told.
    Add(9, CHAR_OWNER_CLASS + 7, 2);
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

// Over a comrade's head the tag is written in another way than over a stranger's.
TEST_F(Chars, AreNamedAnewWhenThePlayerJoinsTheirGuild) {
    constexpr u32 GUILD = 3;
    TakeCalls();
    g_fakes.known = 9;
    GuildMsg guild = {.guild = GUILD};
    Put(guild.name, u"Quay Cats");
    const OwnGuildMsg none = {.faction = GUILD_NO_FACTION},
                      own = {.guild = GUILD, .rank = GUILD_MEMBER, .faction = GUILD_NO_FACTION};
    m_harness.Receive(guild);
    m_harness.Receive(own);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
    m_harness.Receive(own);
    EXPECT_EQ(TakeCalls(), "") << "his rating has changed";
    m_harness.Receive(none);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
    guild.role = GUILD_ALLY;
    m_harness.Receive(guild);
    EXPECT_EQ(TakeCalls(), "Name 9; ");
}

// He goes to a far flag, and comes back.
TEST_F(Chars, AHeroKeepsWhatHeHasWhileNobodySeesHim) {
    constexpr u32 HERO = 1, AGENT = 9, SKILL = 6;
    const auto add = [&] { Add(AGENT, CHAR_OWNER_CLASS + 7, OWN_TEAM); };
    const auto remove = [&] {
        m_harness.Receive(AgentRemoveMsg{.agent = AGENT});
        Pass(100);
    };
    const auto skill = [] {
        u32 held = 0, copy = 0;
        CharCliSkillGetHotKey(AGENT, 0, &held, &copy);
        return held;
    };
    AddClass(7, CHAR_CLASS_HERO);
    add();
    m_harness.Receive(HeroPoolMsg{.hero = HERO, .primary = 1});
    m_harness.Receive(SkillBarMsg{.agent = AGENT, .skills = {8, {SKILL}}, .copies = {8, {}}});
    m_harness.Receive(HeroActiveMsg{.hero = HERO, .agent = AGENT});
    m_harness.Receive(AllAttribsMsg{.agent = AGENT, .available = 5});
    remove();
    TakeCalls();
    const CharStatusMsg dies = {.agent = AGENT, .status = CHAR_STATUS_DEAD};
    m_harness.Receive(dies);
    EXPECT_EQ(TakeCalls(), "") << "of a stranger";
    g_fakes.known = AGENT;
    m_harness.Receive(dies);
    EXPECT_EQ(TakeCalls(), "Status 9 16; ");
    add();
    EXPECT_TRUE(CharCliHeroUseSkill(AGENT, 0, 0));
    EXPECT_EQ(CharCliAttribGetPointsAvail(AGENT), 5u);

    // He leaves out there: whoever has his number next has nothing of him.
    remove();
    m_harness.Receive(HeroInactiveMsg{.hero = HERO});
    EXPECT_EQ(skill(), 0u);
    EXPECT_EQ(CharCliAttribGetPointsAvail(AGENT), 0u);
}

TEST_F(Chars, ANewcomerHasNothingOfWhoHadHisNumber) {
    TitleTierMsg tier = {.tier = 4};
    Put(tier.name, reinterpret_cast<const char16_t *>(TextEncode(TextId{20})));
    m_harness.Receive(tier);
    m_harness.Receive(CharPlayerMsg{.player = PlayerId{2}});
    m_harness.Receive(TitleShownMsg{.player = PlayerId{2}, .tier = 4});
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(PlayerId{2}), 4u);
    m_harness.Receive(CharPlayerRemovedMsg{.player = PlayerId{2}});
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(PlayerId{2}), 0u);
}

TEST_F(Chars, WhatServersNamedKeepsItsName) {
    constexpr TextId NAME{20}, OTHER{5000};
    TitleTierMsg tier = {.tier = 4};
    Put(tier.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(tier);
    TitleMsg title = {.title = 1, .points = 1, .tier = 4, .nextTierPoints = TITLE_NO_POINTS};
    Put(title.label, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    Put(title.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(title);
    MapMarkerMsg marker = {.marker = 7};
    Put(marker.name, reinterpret_cast<const char16_t *>(TextEncode(NAME)));
    m_harness.Receive(marker);

    TextBufferRecycle();  // the next frame has texts of its own
    for (u32 i = 0; i < 100; ++i) TextEncode(OTHER);
    MapMarker seen;
    ASSERT_TRUE(CharCliTitleTierGet(4) && CharCliTitleGet(1) && CharCliMarkerGet(7, &seen));
    for (const CodedChar * name :
         {CharCliTitleTierGet(4)->name, CharCliTitleGet(1)->label, CharCliTitleGet(1)->name, seen.name})
        EXPECT_TRUE(TextIsSame(name, TextEncode(NAME)));
}

// A town is full for hours: what passers-by wore makes room for what the player finds.
TEST_F(Chars, NewThingsAreKnownWhateverOthersWore) {
    constexpr u32 MOST = 20000, WORN = 33, KEPT = 34, CHANGED = 35, LAY = 36;
    const auto tell = [&](u32 item) {
        m_harness.Receive(ItemMsg{.item = item, .quantity = 1, .profession = 11});
        return ItemCliValidate(item);
    };
    for (u32 item = 1; item <= MOST; ++item) ASSERT_TRUE(tell(item));
    EXPECT_FALSE(tell(MOST + 1));
    EXPECT_TRUE(tell(KEPT)) << "news of what is known";
    AddClass(7, 0);
    for (const u32 agent : {9, 10}) Add(agent, CHAR_OWNER_CLASS + 7, 2);
    for (const u32 agent : {9, 10})
        m_harness.Receive(CharEquippedMsg{.agent = agent, .slot = 0, .item = KEPT});
    m_harness.Receive(CharEquippedMsg{.agent = 9, .slot = 1, .item = WORN});
    for (const u32 item : {CHANGED, 0u})
        m_harness.Receive(CharEquippedMsg{.agent = 10, .slot = 1, .item = item});
    ItemCliStart();
    Add(11, LAY, 0, AGENT_DEF_ITEM);
    for (const u32 agent : {9, 11}) m_harness.Receive(AgentRemoveMsg{.agent = agent});
    Pass(100);
    EXPECT_TRUE(ItemCliValidate(WORN)) << "he may come back";
    EXPECT_TRUE(tell(MOST + 1) && tell(MOST + 2) && tell(MOST + 3));
    EXPECT_FALSE(ItemCliValidate(WORN) || ItemCliValidate(CHANGED) || ItemCliValidate(LAY));
    EXPECT_TRUE(ItemCliValidate(KEPT)) << "somebody else wears it";
}

TEST_F(Chars, ThingsThatAreToldLateAreSeenToo) {
    ItemCliStart();
    TakeCalls();
    Add(11, 33, 0, AGENT_DEF_ITEM);
    Pass(100);
    EXPECT_EQ(TakeCalls(), "");
    m_harness.Receive(ItemMsg{.item = 33, .quantity = 1, .profession = 11});
    EXPECT_EQ(TakeCalls(), "Item 11 33; ");
}

TEST_F(Chars, StandTowardsThePlayer) {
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
        Add(20 + i, CHAR_OWNER_CLASS + 20 + i, CASES[i].team);
        EXPECT_EQ(CharCliAgentGetAllegiance(20 + i), CASES[i].allegiance) << i;
    }
    // He changes sides, and all others with him.
    m_harness.Receive(AgentTeamTokenMsg{.agent = OWN, .teamToken = 2});
    Pass(100);
    EXPECT_EQ(CharCliAgentGetAllegiance(23), CHAR_ALLY);
    EXPECT_EQ(CharCliAgentGetAllegiance(24), CHAR_ENEMY);
}

// Every kind of update has its call; those that prepare another one show in that one's.
TEST_F(Chars, UpdatesAreShown) {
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
        m_harness.Receive(
            CharUpdateMsg{.kind = update.kind, .agent = OWN, .other = update.other, .value = update.value});
        EXPECT_EQ(TakeCalls(), update.call) << update.kind;
    }
    for (const auto & update : FLOATS) {
        m_harness.Receive(
            CharUpdateFloatMsg{.kind = update.kind, .agent = OWN, .other = 8, .value = update.value});
        EXPECT_EQ(TakeCalls(), update.call) << update.kind;
    }
}

// --- walking

TEST_F(Chars, ThePlayerGoesAtOnceAndLegByLeg) {
    EventSpy<MoveInputSuspended> stopped;
    g_fakes.pathPoints = 3;
    CharCliMoveDirection({1, 0}, 300, 1, 0, true);
    ASSERT_EQ(g_fakes.sent, std::vector<u32>{CharMoveDirection::ID});
    AgentUpdate(100);
    EXPECT_GT(AgentGetPoint(OWN).x, 10) << "before the server has answered";
    for (u32 i = 0; i < 20; ++i) {  // nobody corrects what the server has not refused yet
        m_harness.Receive(AgentClockAdvanceMsg{.time = 50});
        AgentUpdate(50);
    }
    EXPECT_GT(AgentGetPoint(OWN).x, 150);

    // Backward he is slower; without a way he stands.
    EXPECT_EQ(stopped.TakeCount(), 0u);
    g_fakes.pathPoints = 0;
    CharCliMoveDirection({0, 1}, 300, -1, 1, true);
    CharMoveDirection last;
    std::memcpy(&last, g_fakes.bodies.back().data(), sizeof(last));
    EXPECT_EQ(last.code, 6u);
    EXPECT_EQ(AgentGetVelocity(OWN).x, 0);
    EXPECT_EQ(stopped.TakeCount(), 0u) << "the key that he holds may find another way";
}

TEST_F(Chars, TurnsAreToldWhenHeStands) {
    g_fakes.sent.clear();
    CharCliSetRotation(1);
    CharCliSetRotation(1);
    CharCliSetRotation(0);
    EXPECT_EQ(g_fakes.sent, (std::vector<u32>{CharTurn::ID, CharTurn::ID}));
    CharCliSetFacing({0, 3});
    CharCliSetFacing({0, -3});
    Pass(50);
    EXPECT_EQ(g_fakes.sent.size(), 2u) << "the server hears of it a little later";
    EXPECT_NEAR(CharCliGetControlledFacing().y, -1, 0.01f);
    Pass(400);
    EXPECT_EQ(g_fakes.sent.size(), 3u);

    constexpr u32 SOUTH = 9;
    AddClass(7, 0);
    Add(SOUTH, CHAR_OWNER_CLASS + 7, 2);
    CharCliTalkTo(SOUTH, false);  // the server turns him to her
    g_fakes.sent.clear();
    CharCliSetFacing({0, -3});
    Pass(400);
    EXPECT_EQ(g_fakes.sent, std::vector<u32>{CharTurn::ID}) << "others still see him look at her";
}

// The server turns all others.
TEST_F(Chars, ThePlayerLooksAtWhomHeMeans) {
    constexpr u32 SOUTH = 9, NORTH = 10;
    AddClass(7, 0);
    Add(SOUTH, CHAR_OWNER_CLASS + 7, 2);
    Add(NORTH, CHAR_OWNER_CLASS + 7, 2);
    m_harness.Receive(AgentTeleportMsg{.agent = SOUTH, .position = {0, -300}});
    m_harness.Receive(AgentTeleportMsg{.agent = NORTH, .position = {0, 300}});
    CharCliTalkTo(SOUTH, false);
    EXPECT_NEAR(CharCliGetControlledFacing().y, -1, 0.01f) << "to whom he speaks";
    m_harness.Receive(CharUpdateMsg{.kind = CHAR_UPDATE_ATTACK, .agent = OWN, .other = NORTH});
    EXPECT_NEAR(CharCliGetControlledFacing().y, 1, 0.01f) << "whom he strikes, who may have moved on";
    m_harness.Receive(AgentMoveToPointMsg{.agent = OWN, .position = {500, 0}, .currentPlane = 0});
    Pass(1000);
    EXPECT_GT(AgentGetPoint(OWN).x, 100) << "the server still moves him";
}

TEST_F(Chars, OrdersNeedALivingCharacter) {
    EventSpy<MoveInputSuspended> stopped;
    EXPECT_TRUE(CharCliAttack(9, true));
    g_fakes.isExplorable = false;
    EXPECT_FALSE(CharCliAttack(9, true)) << "nobody fights in a town";
    EXPECT_TRUE(CharCliTalkTo(9, false));
    EXPECT_EQ(stopped.TakeCount(), 2u);
    m_harness.Receive(CharStatusMsg{.agent = OWN, .status = CHAR_STATUS_DEAD});
    EXPECT_FALSE(CharCliTalkTo(9, false));
    g_fakes.sent.clear();
    CharCliMoveDirection({1, 0}, 300, 1, 0, true);
    EXPECT_TRUE(g_fakes.sent.empty());
}
