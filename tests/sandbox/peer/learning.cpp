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
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/server/peeraccount.h"
#include "tests/sandbox/peer/testplayer.h"

constexpr u32 TOWN = 5, HEALS = 28,
              RAISES = 29;  // HEALS, RAISES: an elite and a normal skill of the Lampbearers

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
    const auto choose = [&](Profession profession) {
        return CollectMessages<LearnedSkillsMsg>(game, client, [&] {
            client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        });
    };
    game.Run([&] { GameLearnSkill(client.player, RAISES); });
    EXPECT_TRUE(HasLearned(choose(PROFESSION_LAMPBEARER), RAISES));
    EXPECT_FALSE(HasLearned(choose(PROFESSION_SHIELDSWORN), RAISES));
    EXPECT_TRUE(HasLearned(choose(PROFESSION_LAMPBEARER), RAISES));
}

TEST(ServerSkills, PvpCharacterKnowsUnlockedSkills) {
    for (const bool isForMatches : {false, true}) {
        PeerGame game;
        GameCharacter kept = MakeCharacter(PROFESSION_LAMPBEARER);
        if (isForMatches) kept.saveData["matches"] = "1";
        TestPlayer client(game, u"Maren Tal", TOWN, kept);
        const auto first =
            CollectMessages<LearnedSkillsMsg>(game, client, [&] { GameSendSkills(client.player); });
        for (u32 skill = 1; skill < SKILLS; ++skill)
            if (const ConstSkill & row = ConstSkillGet(skill);
                isForMatches && row.isUnlockable && row.profession == PROFESSION_LAMPBEARER)
                EXPECT_EQ(HasLearned(first, skill), GameHasUnlocked(client.player, UNLOCK_SKILL, skill))
                    << skill;
        const auto then = CollectMessages<LearnedSkillsMsg>(
            game, client, [&] { GameUnlock(client.player, UNLOCK_SKILL, HEALS); });
        EXPECT_EQ(HasLearned(then, HEALS), isForMatches);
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

TEST(ServerSkills, TrainerWithoutSkillsSaysSo) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_MIRRORWRIGHT));
    const auto talk = [&] { client.Say(u"/service 0"); };
    EXPECT_EQ(CollectMessages<ServiceOfferMsg>(game, client, talk).size(), 1u);
    game.Run([&] {
        for (const u32 skill : GameGetLearnableSkills(client.player)) GameLearnSkill(client.player, skill);
    });
    EXPECT_TRUE(CollectMessages<ServiceOfferMsg>(game, client, talk).empty());
    EXPECT_EQ(CollectMessages<DialogMsg>(game, client, talk).size(), 1u);
    client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(CollectMessages<ServiceOfferMsg>(game, client, talk).size(), 1u)
        << "attributes of both professions";
}

// Templates can contain any skills.
TEST(ServerSkills, SkillBarTakesOnlyLearnedSkills) {
    constexpr u32 OTHER_ELITE = 38, HERO = 3;  // HERO: a Lampbearer
    constexpr u32 HER_ELITE = 11, ARCHER = 2, GREAT_DRAUGHT = 61;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_LAMPBEARER));
    GamePlayer & player = client.player;
    u32 known = 0, unknown = 0;
    game.Run([&] {
        known = GameGetLearnedSkills(player).front();
        for (const u32 skill : GameGetLearnableSkills(player))
            if (!(ConstSkillGet(skill).flags & SKILL_ELITE) && ConstSkillIsForHeroes(skill)) unknown = skill;
    });
    ASSERT_TRUE(unknown);
    using Skills = std::vector<u32>;
    const auto load = [&](u32 agentId, const Skills & skills) {
        SkillLoadBar request = {.agent = agentId, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, request.skills.items);
        const auto received = CollectMessages<SkillBarMsg>(game, client, [&] { client.Send(request); });
        return received.size() != 1
                   ? Skills{}
                   : Skills(received[0].skills.items, received[0].skills.items + skills.size());
    };
    EXPECT_EQ(load(player.agentId, {unknown, known}), (Skills{0, known}));
    const auto complains = [&](const Skills & skills) {
        SkillLoadBar request = {.agent = player.agentId, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, request.skills.items);
        return !CollectMessages<ChatNoticeMsg>(game, client, [&] { client.Send(request); }).empty();
    };
    EXPECT_FALSE(complains({known}));
    EXPECT_TRUE(complains({unknown, known})) << "half of it is missing";
    const auto received = CollectMessages<SkillBarMsg>(game, client, [&] {
        client.Send(SkillSetSlot{.agent = player.agentId, .slot = 0, .skill = unknown});
    });
    EXPECT_EQ(received.at(0).skills.items[0], 0u);
    game.Run([&] {
        for (const u32 skill : {unknown, HEALS, OTHER_ELITE}) GameLearnSkill(player, skill);
    });
    EXPECT_EQ(load(player.agentId, {unknown, HEALS, OTHER_ELITE}), (Skills{unknown, HEALS, 0}));

    client.Send(HeroAdd{.hero = HERO});
    const u32 heroId = GameGetParty(player)->heroes.at(0).agent;
    EXPECT_EQ(load(heroId, {OTHER_ELITE, unknown}), (Skills{0, unknown}));
    game.Run([&] {
        for (const u32 skill : {OTHER_ELITE, GREAT_DRAUGHT}) GameUnlock(player, UNLOCK_SKILL, skill);
    });
    EXPECT_EQ(load(heroId, {GREAT_DRAUGHT}), Skills{0}) << "not available to heroes";
    EXPECT_EQ(load(heroId, {OTHER_ELITE, unknown}), (Skills{OTHER_ELITE, unknown}));

    client.Send(HeroAdd{.hero = ARCHER});  // the hero returns with the initial skills
    const u32 archer = GameGetParty(player)->heroes.at(1).agent;
    EXPECT_EQ(load(archer, {}), Skills{});
    EXPECT_EQ(load(archer, {HER_ELITE}), Skills{HER_ELITE});
}

// New characters can use their initial skills, whichever chapter the account has.
TEST(ServerSkills, StartingBarUsesOwnedChapters) {
    constexpr u32 ADDITION = 4;  // shared by all chapters
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession)
        for (u32 chapter = 1; chapter < ADDITION; ++chapter) {
            const u32 own = ConstCharGetProfessionChapter(profession);
            const auto bar = GameMakeStartingSkillBar(profession);
            if (own && own != chapter) continue;
            EXPECT_FALSE(ConstSkillGet(bar->slots[0].skill).requiredConditions)
                << profession << " starts with an unusable skill";
            for (const GameSkillBar::Slot & slot : bar->slots)
                if (const u32 of = ConstSkillGet(slot.skill).chapter; of != ADDITION)
                    EXPECT_TRUE(!of || of == chapter) << profession << ": " << slot.skill;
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
            const ConstSkill & row = ConstSkillGet(skill);
            EXPECT_TRUE(row.title >= CONST_TITLES && !(row.flags & SKILL_MAX_THREE_PER_BAR))
                << heroId << ' ' << skill;
        }
    }
}

// Also for players who only healed others.
TEST(ServerSkills, BossSkillIsOfferedAfterFight) {
    constexpr u32 WILDS = 6, BLOWS = 8, BETWEEN_MS = 3000, CALM_MS = 8000, STEP_MS = 200, LIES_MS = 4000;
    for (const bool isBehind : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", WILDS, MakeCharacter(PROFESSION_STORMCALLER));
        GameInstance & instance = *client.player.instance;
        u32 teacher = 0;
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.name == u"Harrow of the Fen") teacher = id;
        ASSERT_TRUE(teacher);
        const Coord2f lair = GameFindAgent(instance, teacher)->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {lair.x - 100, lair.y});
        const u32 bitten =
            isBehind ? GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {})).id
                     : client.player.agentId;
        const auto bite = [&] { GameDamageOrHeal(instance, *GameFindAgent(instance, bitten), 0.01f, 0); };
        const auto received = CollectMessages<ChatNoticeMsg>(game, client, [&] {
            bite();
            GameKill(instance, *GameFindAgent(instance, teacher));
        });
        EXPECT_TRUE(std::ranges::any_of(received, [](const ChatNoticeMsg & notice) {
            return std::u16string_view(notice.text).find(u"a skill that you can capture") !=
                   std::u16string_view::npos;
        })) << "otherwise the boss returns to its spawn point";
        EXPECT_TRUE(CollectMessages<LearnCaptureOfferMsg>(game, client, [&] {
                        for (u32 i = 0; i < BLOWS; ++i) PassTime(game, BETWEEN_MS), bite();
                    }).empty());
        std::vector<LearnCaptureOfferMsg> offers;
        for (u32 ms = 0; ms < CALM_MS && offers.empty(); ms += STEP_MS)
            offers = CollectMessages<LearnCaptureOfferMsg>(game, client, [&] { PassTime(game, STEP_MS); });
        ASSERT_EQ(offers.size(), 1u);
        EXPECT_EQ(offers[0].bosses.items[0], teacher);
        EXPECT_TRUE(GameFindAgent(instance, teacher)) << "the window shows the boss's name";
        PassTime(game, LIES_MS);
        EXPECT_FALSE(GameFindAgent(instance, teacher));
    }
}

// The ranks return together with the previous profession.
TEST(ServerSkills, SecondaryProfessionKeepsRanks) {
    constexpr u32 HERO = 2, POINTS = 3;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    client.Send(HeroAdd{.hero = HERO});
    u32 mending = 0;  // an attribute of the Lampbearers
    while (ConstAttribGet(mending).profession != PROFESSION_LAMPBEARER || ConstAttribGet(mending).isPrimary)
        ++mending;
    for (const u32 agentId : {client.player.agentId, GameGetParty(client.player)->heroes.at(0).agent}) {
        const auto choose = [&](Profession profession) {
            const auto received = CollectMessages<AllAttribsMsg>(game, client, [&] {
                client.Send(LearnSetSecondary{.agent = agentId, .profession = profession});
            });
            for (const auto & entry : received.back().entries)
                if (entry.attribute == mending) return u32{entry.base};
            return 0u;
        };
        choose(PROFESSION_LAMPBEARER);
        client.Send(AttribSetAll{.agent = agentId});
        for (u32 i = 0; i < POINTS; ++i) client.Send(AttribIncrease{.agent = agentId, .attribute = mending});
        EXPECT_EQ(choose(PROFESSION_SHIELDSWORN), 0u);
        EXPECT_EQ(choose(PROFESSION_LAMPBEARER), POINTS);
    }
}

static std::map<u32, u32>
GetAttributeBases(const std::vector<AllAttribsMsg> & received) {  // from the latest message
    std::map<u32, u32> bases;
    if (!received.empty())
        for (const auto & entry : received.back().entries) bases[entry.attribute] = entry.base;
    return bases;
}

// The AI distributes points for the hero's skill bar; a template raises all of its attributes.
TEST(ServerSkills, HeroPointsSuitTheSkillBar) {
    constexpr u32 HERO = 2, MENDING = 10, BOWCRAFT = 6, THORNS = 7, HEALS_SOME = 4;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", TOWN, MakeCharacter(PROFESSION_STORMCALLER));
    game.Run([&] { GameUnlock(client.player, UNLOCK_SKILL, HEALS_SOME); });
    client.Send(HeroAdd{.hero = HERO});
    const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
    const auto hear = [&](const auto & request) {
        return GetAttributeBases(CollectMessages<AllAttribsMsg>(game, client, [&] { client.Send(request); }));
    };
    const auto choose = [&](Profession profession) {
        return hear(LearnSetSecondary{.agent = heroId, .profession = profession});
    };
    EXPECT_EQ(choose(PROFESSION_LAMPBEARER)[MENDING], 0u);
    EXPECT_GT(hear(SkillSetSlot{.agent = heroId, .slot = 0, .skill = HEALS_SOME})[MENDING], 0u);
    const auto his = hear(AttribDecrease{
        .agent = heroId, .attribute = MENDING});  // from now on, the player distributes the points
    EXPECT_GT(his.at(THORNS), 0u);
    EXPECT_EQ(choose(PROFESSION_SHIELDSWORN)[THORNS], his.at(THORNS));
    choose(PROFESSION_LAMPBEARER);

    const auto spent = hear(AttribSetAll{.agent = heroId,
                                         .attributes = {3, {BOWCRAFT, THORNS, MENDING}},
                                         .bases = {3, {ATTRIB_MAX_BASE, ATTRIB_MAX_BASE, ATTRIB_MAX_BASE}}});
    EXPECT_GT(spent.at(MENDING), 0u);
    EXPECT_GT(choose(PROFESSION_SHIELDSWORN)[BOWCRAFT], spent.at(BOWCRAFT));
    EXPECT_EQ(choose(PROFESSION_LAMPBEARER), spent);
}

TEST(ServerSkills, BossRespawnsBesideWaitingPlayer) {
    constexpr u32 AWAY_MS = 60000, STEP_MS = 200;
    for (const f32 health : {0.5f, 1.0f}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const auto find = [&] {
            const auto isHe = [](const auto & entry) { return entry.second.name == u"Harrow of the Fen"; };
            auto & agents = GameGetWorld(instance).agents;
            const auto he = std::ranges::find_if(agents, isHe);
            return he == agents.end() ? nullptr : &he->second;
        };
        ASSERT_TRUE(find());
        const Coord2f home = find()->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {home.x, home.y});
        game.Run([&] { GameKill(instance, *find()); });
        for (u32 ms = 0; ms < AWAY_MS; ms += STEP_MS)
            client.GetAgent().health = health, PassTime(game, STEP_MS);
        EXPECT_FALSE(find()) << "wounded players are left alone";
        PassTime(game, 2 * AWAY_MS);
        EXPECT_FALSE(find()) << "players who select a skill are left alone";
        client.Send(LearnCaptureNothing{});
        PassTime(game, AWAY_MS / 2);
        EXPECT_TRUE(find());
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
    const auto hasOthers = [&] {
        bool hasSome = false;
        game.Run([&] {
            for (const u32 skill : GameGetLearnableSkills(client.player))
                hasSome |= ConstSkillGet(skill).chapter > 1;
        });
        return hasSome;
    };
    const auto choose = [&](Profession profession) {
        return CollectMessages<CharProfessionsMsg>(game, client, [&] {
            client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        });
    };
    choose(PROFESSION_DUSKHAND);
    client.player.account = &account;
    EXPECT_FALSE(hasOthers());
    choose(PROFESSION_STORMCALLER);
    const auto received = choose(PROFESSION_DUSKHAND);
    ASSERT_EQ(received.size(), 1u);
    EXPECT_FALSE(received[0].choices >> PROFESSION_DUSKHAND & 1);
    EXPECT_EQ(received[0].secondary, u32{PROFESSION_STORMCALLER}) << "chapter is not owned";
    account.ownedExtras = ~0ull;
    account.ownedChapters = 0x7;
    choose(PROFESSION_DUSKHAND);
    EXPECT_TRUE(hasOthers());
    client.player.account = nullptr;
}
