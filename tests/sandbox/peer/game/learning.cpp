// Learned skills, skill bars and attributes.
#include "qv/char/chcli.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peeraccount.h"
#include "tests/sandbox/peer/testplayer.h"

constexpr u32 TOWN = 5;
constexpr u32 ELITE_SKILL = 28, NORMAL_SKILL = 29;  // both of the Lampbearers

static GameCharacter MakeCharacter(Profession profession) {
    return {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession)};
}

static bool HasLearned(const std::vector<LearnedSkillsMsg> & received, u32 skill) {
    return std::ranges::any_of(received, [=](const LearnedSkillsMsg & part) {
        return std::count(part.skills.items, part.skills.items + part.skills.count, skill) != 0;
    });
}

TEST(ServerSkills, SecondaryProfessionAddsAndRemovesSkills) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    const auto setSecondary = [&](Profession profession) {
        return CollectMessages<LearnedSkillsMsg>(game, client, [&] {
            client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        });
    };
    game.Run([&] { GameLearnSkill(client.player, NORMAL_SKILL); });
    EXPECT_TRUE(HasLearned(setSecondary(PROFESSION_LAMPBEARER), NORMAL_SKILL));
    EXPECT_FALSE(HasLearned(setSecondary(PROFESSION_SHIELDSWORN), NORMAL_SKILL));
    EXPECT_TRUE(HasLearned(setSecondary(PROFESSION_LAMPBEARER), NORMAL_SKILL));
}

TEST(ServerSkills, PvpCharacterKnowsUnlockedSkills) {
    for (const bool isPvp : {false, true}) {
        PeerGame game;
        GameCharacter savedCharacter = MakeCharacter(PROFESSION_LAMPBEARER);
        if (isPvp) savedCharacter.saveData["matches"] = "1";
        TestPlayer client(game, u"Maren Tal", TOWN, savedCharacter);
        const auto initialSkills =
            CollectMessages<LearnedSkillsMsg>(game, client, [&] { GameSendSkills(client.player); });
        for (u32 skill = 1; skill < SKILLS; ++skill)
            if (const ConstSkill & skillData = ConstSkillGet(skill);
                isPvp && skillData.isUnlockable && skillData.profession == PROFESSION_LAMPBEARER)
                EXPECT_EQ(HasLearned(initialSkills, skill),
                          GameHasUnlocked(client.player, UNLOCK_SKILL, skill))
                    << skill;
        const auto skillsAfterUnlock = CollectMessages<LearnedSkillsMsg>(
            game, client, [&] { GameUnlock(client.player, UNLOCK_SKILL, ELITE_SKILL); });
        EXPECT_EQ(HasLearned(skillsAfterUnlock, ELITE_SKILL), isPvp);
    }
}

TEST(ServerSkills, BoughtSkillIsExplained) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_LAMPBEARER));
    GameSetGold(client.player, 10000);
    client.Say(u"/service 0");
    u32 skill = 0;
    game.Run([&] {
        GameEarnPoints(client.player, CHAR_STAT_SKILL_POINTS, 1);
        skill = GameGetLearnableSkills(client.player).front();
    });
    const auto received = CollectMessages<ChatNoticeMsg>(
        game, client, [&] { client.Send(DialogAnswer{.answer = SERVICE_ANSWER_LEARN | skill}); });
    ASSERT_EQ(received.size(), 1u);
    const std::u16string text = received[0].text;
    EXPECT_NE(text.find(u"onto your skill bar"), text.npos);
}

TEST(ServerSkills, TrainerWithoutSkillsExplainsThat) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_MIRRORWRIGHT));
    const auto openTrainer = [&] { client.Say(u"/service 0"); };
    EXPECT_EQ(CollectMessages<ServiceOfferMsg>(game, client, openTrainer).size(), 1u);
    game.Run([&] {
        for (const u32 skill : GameGetLearnableSkills(client.player)) GameLearnSkill(client.player, skill);
    });
    EXPECT_TRUE(CollectMessages<ServiceOfferMsg>(game, client, openTrainer).empty());
    EXPECT_EQ(CollectMessages<DialogMsg>(game, client, openTrainer).size(), 1u);
    client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(CollectMessages<ServiceOfferMsg>(game, client, openTrainer).size(), 1u)
        << "attributes of both professions";
}

// Templates can contain any skills.
TEST(ServerSkills, SkillBarTakesOnlyLearnedSkills) {
    constexpr u32 OTHER_ELITE = 38, HERO = 3;  // HERO: a Lampbearer
    constexpr u32 GREAT_DRAUGHT = 61;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_LAMPBEARER));
    GamePlayer & player = client.player;
    u32 learnedSkill = 0, unlearnedSkill = 0;
    game.Run([&] {
        learnedSkill = GameGetLearnedSkills(player).front();
        for (const u32 skill : GameGetLearnableSkills(player))
            if (!(ConstSkillGet(skill).flags & SKILL_ELITE) && ConstSkillIsForHeroes(skill))
                unlearnedSkill = skill;
    });
    ASSERT_TRUE(unlearnedSkill);
    using Skills = std::vector<u32>;
    const auto loadSkillBar = [&](u32 agentId, const Skills & skills) {
        SkillLoadBar request = {.agent = agentId, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, request.skills.items);
        const auto received = CollectMessages<SkillBarMsg>(game, client, [&] { client.Send(request); });
        return received.size() != 1
                   ? Skills{}
                   : Skills(received[0].skills.items, received[0].skills.items + skills.size());
    };
    EXPECT_EQ(loadSkillBar(player.agentId, {unlearnedSkill, learnedSkill}), (Skills{0, learnedSkill}));
    const auto showsNotice = [&](const Skills & skills) {
        SkillLoadBar request = {.agent = player.agentId, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, request.skills.items);
        return !CollectMessages<ChatNoticeMsg>(game, client, [&] { client.Send(request); }).empty();
    };
    EXPECT_FALSE(showsNotice({learnedSkill}));
    EXPECT_TRUE(showsNotice({unlearnedSkill, learnedSkill})) << "half of it is missing";
    const auto received = CollectMessages<SkillBarMsg>(game, client, [&] {
        client.Send(SkillSetSlot{.agent = player.agentId, .slot = 0, .skill = unlearnedSkill});
    });
    EXPECT_EQ(received.at(0).skills.items[0], 0u);
    game.Run([&] {
        for (const u32 skill : {unlearnedSkill, ELITE_SKILL, OTHER_ELITE}) GameLearnSkill(player, skill);
    });
    EXPECT_EQ(loadSkillBar(player.agentId, {unlearnedSkill, ELITE_SKILL, OTHER_ELITE}),
              (Skills{unlearnedSkill, ELITE_SKILL, 0}));

    client.Send(HeroAdd{.hero = HERO});
    const u32 heroId = GameGetParty(player)->heroes.at(0).agent;
    EXPECT_EQ(loadSkillBar(heroId, {OTHER_ELITE, unlearnedSkill}), (Skills{0, unlearnedSkill}));
    game.Run([&] {
        for (const u32 skill : {OTHER_ELITE, GREAT_DRAUGHT}) GameUnlock(player, UNLOCK_SKILL, skill);
    });
    EXPECT_EQ(loadSkillBar(heroId, {GREAT_DRAUGHT}), Skills{0}) << "not available to heroes";
    EXPECT_EQ(loadSkillBar(heroId, {OTHER_ELITE, unlearnedSkill}), (Skills{OTHER_ELITE, unlearnedSkill}));
}

// New characters can use their initial skills, whichever chapter the account has.
TEST(ServerSkills, StartingBarUsesOwnedChapters) {
    constexpr u32 SHARED_CHAPTER = 4;  // shared by all chapters
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession)
        for (u32 chapter = 1; chapter < SHARED_CHAPTER; ++chapter) {
            const u32 professionChapter = ConstCharGetProfessionChapter(profession);
            const auto bar = GameMakeStartingSkillBar(profession);
            if (professionChapter && professionChapter != chapter) continue;
            EXPECT_FALSE(ConstSkillGet(bar->slots[0].skill).requiredConditions)
                << profession << " starts with an unusable skill";
            for (const GameSkillBar::Slot & slot : bar->slots)
                if (const u32 skillChapter = ConstSkillGet(slot.skill).chapter;
                    skillChapter != SHARED_CHAPTER)
                    EXPECT_TRUE(!skillChapter || skillChapter == chapter) << profession << ": " << slot.skill;
        }
}

// Heroes can use all of their initial skills again after a replacement.
TEST(ServerSkills, HeroesStartWithAllowedSkills) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_LAMPBEARER));
    for (u32 heroId = 1; heroId < HEROES; ++heroId) {
        if (!ConstHeroGet(heroId).cost) continue;
        game.Run([&] {
            if (!GameHasHero(client.player, heroId)) GameGainHero(client.player, heroId);
        });
        const GameSkillBar & bar = GameGetHeroSkillBar(client.player, heroId);
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            const u32 skill = bar.slots[slot].skill;
            const ConstSkill & skillData = ConstSkillGet(skill);
            EXPECT_TRUE(skillData.title >= CONST_TITLES && !(skillData.flags & SKILL_MAX_THREE_PER_BAR))
                << heroId << ' ' << skill;
        }
    }
}

// Also for players who only healed others.
TEST(ServerSkills, BossSkillIsOfferedAfterFight) {
    constexpr u32 WILDS = 6, HITS = 8, HIT_INTERVAL_MS = 3000, TIMEOUT_MS = 8000, STEP_MS = 200,
                  CORPSE_MS = 4000;
    for (const bool hurtsCompanion : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", WILDS, MakeCharacter(PROFESSION_STORMCALLER));
        GameInstance & instance = *client.player.instance;
        u32 bossId = 0;
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.name == u"Harrow of the Fen") bossId = id;
        ASSERT_TRUE(bossId);
        const Coord2f bossPosition = GameFindAgent(instance, bossId)->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {bossPosition.x - 100, bossPosition.y});
        const u32 targetId =
            hurtsCompanion ? GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {})).id
                           : client.player.agentId;
        const auto damageTarget = [&] {
            GameDamageOrHeal(instance, *GameFindAgent(instance, targetId), 0.01f, 0);
        };
        const auto received = CollectMessages<ChatNoticeMsg>(game, client, [&] {
            damageTarget();
            GameKill(instance, *GameFindAgent(instance, bossId));
        });
        EXPECT_TRUE(std::ranges::any_of(received, [](const ChatNoticeMsg & notice) {
            return std::u16string_view(notice.text).find(u"a skill that you can capture") !=
                   std::u16string_view::npos;
        })) << "otherwise the boss returns to its spawn point";
        EXPECT_TRUE(CollectMessages<LearnCaptureOfferMsg>(game, client, [&] {
                        for (u32 i = 0; i < HITS; ++i) PassTime(game, HIT_INTERVAL_MS), damageTarget();
                    }).empty());
        std::vector<LearnCaptureOfferMsg> offers;
        for (u32 ms = 0; ms < TIMEOUT_MS && offers.empty(); ms += STEP_MS)
            offers = CollectMessages<LearnCaptureOfferMsg>(game, client, [&] { PassTime(game, STEP_MS); });
        ASSERT_EQ(offers.size(), 1u);
        EXPECT_EQ(offers[0].bosses.items[0], bossId);
        EXPECT_TRUE(GameFindAgent(instance, bossId)) << "the window shows the boss's name";
        PassTime(game, CORPSE_MS);
        EXPECT_FALSE(GameFindAgent(instance, bossId));
    }
}

// The ranks return together with the previous profession.
TEST(ServerSkills, SecondaryProfessionKeepsRanks) {
    constexpr u32 HERO = 2, POINTS = 3;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    client.Send(HeroAdd{.hero = HERO});
    u32 attribute = 0;  // an attribute of the Lampbearers
    while (ConstAttribGet(attribute).profession != PROFESSION_LAMPBEARER ||
           ConstAttribGet(attribute).isPrimary)
        ++attribute;
    for (const u32 agentId : {client.player.agentId, GameGetParty(client.player)->heroes.at(0).agent}) {
        const auto setSecondary = [&](Profession profession) {
            const auto received = CollectMessages<AllAttribsMsg>(game, client, [&] {
                client.Send(LearnSetSecondary{.agent = agentId, .profession = profession});
            });
            for (const auto & entry : received.back().entries)
                if (entry.attribute == attribute) return u32{entry.baseLevel};
            return 0u;
        };
        setSecondary(PROFESSION_LAMPBEARER);
        client.Send(AttribSetAll{.agent = agentId});
        for (u32 i = 0; i < POINTS; ++i)
            client.Send(AttribIncrease{.agent = agentId, .attribute = attribute});
        EXPECT_EQ(setSecondary(PROFESSION_SHIELDSWORN), 0u);
        EXPECT_EQ(setSecondary(PROFESSION_LAMPBEARER), POINTS);
    }
}

// Returns the values of the latest message.
static std::map<u32, u32> GetAttributeBases(const std::vector<AllAttribsMsg> & received) {
    std::map<u32, u32> bases;
    if (!received.empty())
        for (const auto & entry : received.back().entries) bases[entry.attribute] = entry.baseLevel;
    return bases;
}

// The AI distributes points for the hero's skill bar; a template raises all of its attributes.
TEST(ServerSkills, HeroPointsSuitTheSkillBar) {
    constexpr u32 HERO = 2, MENDING = 10, BOWCRAFT = 6, THORNS = 7, HEALING_SKILL = 4;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    game.Run([&] { GameUnlock(client.player, UNLOCK_SKILL, HEALING_SKILL); });
    client.Send(HeroAdd{.hero = HERO});
    const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
    const auto getBasesAfter = [&](const auto & request) {
        return GetAttributeBases(CollectMessages<AllAttribsMsg>(game, client, [&] { client.Send(request); }));
    };
    const auto setSecondary = [&](Profession profession) {
        return getBasesAfter(LearnSetSecondary{.agent = heroId, .profession = profession});
    };
    EXPECT_EQ(setSecondary(PROFESSION_LAMPBEARER)[MENDING], 0u);
    EXPECT_GT(getBasesAfter(SkillSetSlot{.agent = heroId, .slot = 0, .skill = HEALING_SKILL})[MENDING], 0u);
    // From now on, the player distributes the points.
    const auto automaticBases = getBasesAfter(AttribDecrease{.agent = heroId, .attribute = MENDING});
    EXPECT_GT(automaticBases.at(THORNS), 0u);
    EXPECT_EQ(setSecondary(PROFESSION_SHIELDSWORN)[THORNS], automaticBases.at(THORNS));
    setSecondary(PROFESSION_LAMPBEARER);

    const auto templateBases =
        getBasesAfter(AttribSetAll{.agent = heroId,
                                   .attributes = {3, {BOWCRAFT, THORNS, MENDING}},
                                   .baseLevels = {3, {ATTRIB_MAX_BASE, ATTRIB_MAX_BASE, ATTRIB_MAX_BASE}}});
    EXPECT_GT(templateBases.at(MENDING), 0u);
    EXPECT_GT(setSecondary(PROFESSION_SHIELDSWORN)[BOWCRAFT], templateBases.at(BOWCRAFT));
    EXPECT_EQ(setSecondary(PROFESSION_LAMPBEARER), templateBases);
}

TEST(ServerSkills, BossRespawnsNearWaitingPlayer) {
    constexpr u32 RESPAWN_MS = 60000, STEP_MS = 200;
    for (const f32 health : {0.5f, 1.0f}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const auto findBoss = [&] {
            const auto isBoss = [](const auto & entry) { return entry.second.name == u"Harrow of the Fen"; };
            auto & agents = GameGetWorld(instance).agents;
            const auto boss = std::ranges::find_if(agents, isBoss);
            return boss == agents.end() ? nullptr : &boss->second;
        };
        ASSERT_TRUE(findBoss());
        const Coord2f bossPosition = findBoss()->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {bossPosition.x, bossPosition.y});
        game.Run([&] { GameKill(instance, *findBoss()); });
        for (u32 ms = 0; ms < RESPAWN_MS; ms += STEP_MS)
            client.GetAgent().health = health, PassTime(game, STEP_MS);
        EXPECT_FALSE(findBoss()) << "wounded players are left alone";
        PassTime(game, 2 * RESPAWN_MS);
        EXPECT_FALSE(findBoss()) << "players who select a skill are left alone";
        client.Send(LearnCaptureNothing{});
        PassTime(game, RESPAWN_MS / 2);
        EXPECT_TRUE(findBoss());
    }
}

TEST(ServerSkills, PrimaryAttributesAreListedFirst) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    const auto received = CollectMessages<AllAttribsMsg>(game, client, [&] {
        client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = PROFESSION_LAMPBEARER});
    });
    ASSERT_FALSE(received.empty());
    std::vector<u32> professions;
    for (const auto & entry : received.back().entries)
        professions.push_back(ConstAttribGet(entry.attribute).profession);
    EXPECT_EQ(professions.front(), u32{PROFESSION_STORMCALLER});
    EXPECT_EQ(professions.back(), u32{PROFESSION_LAMPBEARER});
    EXPECT_TRUE(std::ranges::is_partitioned(
        professions, [](u32 profession) { return profession == PROFESSION_STORMCALLER; }));
}

TEST(ServerSkills, TrainerOffersOnlyOwnedChapters) {
    PeerGame game;
    PeerAccount account;
    account.ownedChapters = 1;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_LAMPBEARER));
    const auto offersOtherChapters = [&] {
        bool isOtherChapter = false;
        game.Run([&] {
            for (const u32 skill : GameGetLearnableSkills(client.player))
                isOtherChapter |= ConstSkillGet(skill).chapter > 1;
        });
        return isOtherChapter;
    };
    const auto setSecondary = [&](Profession profession) {
        return CollectMessages<CharProfessionsMsg>(game, client, [&] {
            client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        });
    };
    setSecondary(PROFESSION_DUSKHAND);
    client.player.account = &account;
    EXPECT_FALSE(offersOtherChapters());
    setSecondary(PROFESSION_STORMCALLER);
    const auto received = setSecondary(PROFESSION_DUSKHAND);
    ASSERT_EQ(received.size(), 1u);
    EXPECT_FALSE(received[0].secondaryChoices >> PROFESSION_DUSKHAND & 1);
    EXPECT_EQ(received[0].secondary, u32{PROFESSION_STORMCALLER}) << "chapter is not owned";
    account.ownedExtras = ~0ull;
    account.ownedChapters = 0x7;
    setSecondary(PROFESSION_DUSKHAND);
    EXPECT_TRUE(offersOtherChapters());
    client.player.account = nullptr;
}
