// Which skills a character knows, whom he has to thank for it, and what he is told when there are no more.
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

constexpr u32 TOWN = 5, HEALS = 28, RAISES = 29;  // an elite skill and a plain one of the Lampbearers

static GameCharacter Make(Profession profession) {
    return {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession)};
}

static bool Knows(const std::vector<LearnedSkillsMsg> & told, u32 skill) {
    return std::ranges::any_of(told, [=](const LearnedSkillsMsg & part) {
        return std::count(part.skills.items, part.skills.items + part.skills.count, skill) != 0;
    });
}

TEST(PeerLearning, SkillsComeAndGoWithTheirProfession) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_STORMCALLER));
    const auto choose = [&](Profession profession) {
        return Hear<LearnedSkillsMsg>(game, visitor, [&] {
            visitor.Send(LearnSetSecondary{.agent = visitor.player.agent, .profession = profession});
        });
    };
    game.Run([&] { GameLearnSkill(visitor.player, RAISES); });
    EXPECT_TRUE(Knows(choose(PROFESSION_LAMPBEARER), RAISES));
    EXPECT_FALSE(Knows(choose(PROFESSION_SHIELDSWORN), RAISES));
    EXPECT_TRUE(Knows(choose(PROFESSION_LAMPBEARER), RAISES));
}

TEST(PeerLearning, WhoIsMadeForMatchesKnowsWhatIsUnlocked) {
    for (const bool isForMatches : {false, true}) {
        PeerGame game;
        GameCharacter kept = Make(PROFESSION_LAMPBEARER);
        if (isForMatches) kept.saveData["matches"] = "1";
        TestPlayer visitor(game, u"Maren Tal", TOWN, kept);
        const auto first = Hear<LearnedSkillsMsg>(game, visitor, [&] { GameSendSkills(visitor.player); });
        for (u32 skill = 1; skill < SKILLS; ++skill)
            if (const ConstSkill & row = ConstSkillGet(skill);
                isForMatches && row.isUnlockable && row.profession == PROFESSION_LAMPBEARER)
                EXPECT_EQ(Knows(first, skill), GameHasUnlocked(visitor.player, UNLOCK_SKILL, skill)) << skill;
        const auto then =
            Hear<LearnedSkillsMsg>(game, visitor, [&] { GameUnlock(visitor.player, UNLOCK_SKILL, HEALS); });
        EXPECT_EQ(Knows(then, HEALS), isForMatches);
    }
}

TEST(PeerLearning, WhoBuysASkillHearsWhereItIs) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_LAMPBEARER));
    GameSetGold(visitor.player, 10000);
    visitor.Say(u"/service 0");
    u32 skill = 0;
    game.Run([&] {
        GameEarnPoints(visitor.player, CHAR_STAT_SKILL_POINTS, 1);
        skill = GameGetLearnableSkills(visitor.player).front();
    });
    const auto told = Hear<ChatNoticeMsg>(
        game, visitor, [&] { visitor.Send(DialogAnswer{.answer = SERVICE_ANSWER_LEARN | skill}); });
    ASSERT_EQ(told.size(), 1u);
    const std::u16string text = told[0].text;
    EXPECT_NE(text.find(u"onto your skill bar"), text.npos);
}

TEST(PeerLearning, ATrainerWithNothingToTeachSaysSo) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_MIRRORWRIGHT));
    const auto talk = [&] { visitor.Say(u"/service 0"); };
    EXPECT_EQ(Hear<ServiceOfferMsg>(game, visitor, talk).size(), 1u);
    game.Run([&] {
        for (const u32 skill : GameGetLearnableSkills(visitor.player)) GameLearnSkill(visitor.player, skill);
    });
    EXPECT_TRUE(Hear<ServiceOfferMsg>(game, visitor, talk).empty());
    EXPECT_EQ(Hear<DialogMsg>(game, visitor, talk).size(), 1u);
    visitor.Send(LearnSetSecondary{.agent = visitor.player.agent, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(Hear<ServiceOfferMsg>(game, visitor, talk).size(), 1u) << "those of both professions";
}

// Templates and friends' codes name any skills.
TEST(PeerLearning, ABarHoldsWhatHeHasLearned) {
    constexpr u32 OTHER_ELITE = 38, HERO = 3;  // a Lampbearer
    constexpr u32 HER_ELITE = 11, ARCHER = 2, GREAT_DRAUGHT = 61;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_LAMPBEARER));
    GamePlayer & player = visitor.player;
    u32 known = 0, unknown = 0;
    game.Run([&] {
        known = GameGetLearnedSkills(player).front();
        for (const u32 skill : GameGetLearnableSkills(player))
            if (!(ConstSkillGet(skill).flags & SKILL_ELITE) && ConstSkillIsForHeroes(skill)) unknown = skill;
    });
    ASSERT_TRUE(unknown);
    using Skills = std::vector<u32>;
    const auto load = [&](u32 agent, const Skills & skills) {
        SkillLoadBar ask = {.agent = agent, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, ask.skills.items);
        const auto told = Hear<SkillBarMsg>(game, visitor, [&] { visitor.Send(ask); });
        return told.size() != 1 ? Skills{}
                                : Skills(told[0].skills.items, told[0].skills.items + skills.size());
    };
    EXPECT_EQ(load(player.agent, {unknown, known}), (Skills{0, known}));
    const auto complains = [&](const Skills & skills) {
        SkillLoadBar ask = {.agent = player.agent, .skills = {SKILL_SLOTS, {}}};
        std::ranges::copy(skills, ask.skills.items);
        return !Hear<ChatNoticeMsg>(game, visitor, [&] { visitor.Send(ask); }).empty();
    };
    EXPECT_FALSE(complains({known}));
    EXPECT_TRUE(complains({unknown, known})) << "half of it is missing";
    const auto told = Hear<SkillBarMsg>(game, visitor, [&] {
        visitor.Send(SkillSetSlot{.agent = player.agent, .slot = 0, .skill = unknown});
    });
    EXPECT_EQ(told.at(0).skills.items[0], 0u);
    game.Run([&] {
        for (const u32 skill : {unknown, HEALS, OTHER_ELITE}) GameLearnSkill(player, skill);
    });
    EXPECT_EQ(load(player.agent, {unknown, HEALS, OTHER_ELITE}), (Skills{unknown, HEALS, 0}));

    visitor.Send(HeroAdd{.hero = HERO});
    const u32 hero = GameGetParty(player)->heroes.at(0).agent;
    EXPECT_EQ(load(hero, {OTHER_ELITE, unknown}), (Skills{0, unknown}));
    game.Run([&] {
        for (const u32 skill : {OTHER_ELITE, GREAT_DRAUGHT}) GameUnlock(player, UNLOCK_SKILL, skill);
    });
    EXPECT_EQ(load(hero, {GREAT_DRAUGHT}), Skills{0}) << "no hero may have it";
    EXPECT_EQ(load(hero, {OTHER_ELITE, unknown}), (Skills{OTHER_ELITE, unknown}));

    visitor.Send(HeroAdd{.hero = ARCHER});  // what she has begun with comes back
    const u32 archer = GameGetParty(player)->heroes.at(1).agent;
    EXPECT_EQ(load(archer, {}), Skills{});
    EXPECT_EQ(load(archer, {HER_ELITE}), Skills{HER_ELITE});
}

// Whichever chapter he has, as far as his profession comes in it, he may use what he begins with.
TEST(PeerLearning, AFirstBarIsOfHisLands) {
    constexpr u32 ADDITION = 4;  // a gift to all chapters
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession)
        for (u32 chapter = 1; chapter < ADDITION; ++chapter) {
            const u32 own = ConstCharGetProfessionChapter(profession);
            const auto bar = GameMakeStartingSkillBar(profession);
            if (own && own != chapter) continue;
            EXPECT_FALSE(ConstSkillGet(bar->slots[0].skill).requiredConditions)
                << profession << " begins with a refusal";
            for (const GameSkillBar::Slot & slot : bar->slots)
                if (const u32 of = ConstSkillGet(slot.skill).chapter; of != ADDITION)
                    EXPECT_TRUE(!of || of == chapter) << profession << ": " << slot.skill;
        }
}

// Whatever a hero comes with, he can take up again when it was taken off.
TEST(PeerLearning, HeroesComeWithWhatTheyMayHave) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_LAMPBEARER));
    for (u32 hero = 1; hero < HEROES; ++hero) {
        if (!ConstHeroGet(hero).cost) continue;
        game.Run([&] {
            if (!GameHasHero(visitor.player, hero)) GameGainHero(visitor.player, hero);
        });
        const GameSkillBar & bar = GameGetHeroSkillBar(visitor.player, hero);
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            const u32 skill = bar.slots[slot].skill;
            const ConstSkill & row = ConstSkillGet(skill);
            EXPECT_TRUE(row.title >= CONST_TITLES && !(row.flags & SKILL_MAX_THREE_PER_BAR))
                << hero << ' ' << skill;
        }
    }
}

// Also for who only stands behind his friends, and heals them.
TEST(PeerLearning, TheFallenTeachWhenTheFightIsOver) {
    constexpr u32 WILDS = 6, BLOWS = 8, BETWEEN_MS = 3000, CALM_MS = 8000, STEP_MS = 200, LIES_MS = 4000;
    for (const bool isBehind : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", WILDS, Make(PROFESSION_STORMCALLER));
        GameInstance & here = *visitor.player.instance;
        u32 teacher = 0;
        for (const auto & [id, agent] : GameGetWorld(here).agents)
            if (agent.name == u"Harrow of the Fen") teacher = id;
        ASSERT_TRUE(teacher);
        const Coord2f lair = GameFindAgent(here, teacher)->spawnPoint;
        GameTeleport(here, visitor.Own(), {lair.x - 100, lair.y});
        const u32 bitten =
            isBehind ? GameAddFollower(visitor.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {})).id
                     : visitor.player.agent;
        const auto bite = [&] { GameDamageOrHeal(here, *GameFindAgent(here, bitten), 0.01f, 0); };
        const auto told = Hear<ChatNoticeMsg>(game, visitor, [&] {
            bite();
            GameKill(here, *GameFindAgent(here, teacher));
        });
        EXPECT_TRUE(std::ranges::any_of(told, [](const ChatNoticeMsg & notice) {
            return std::u16string_view(notice.text).find(u"a skill that you can capture") !=
                   std::u16string_view::npos;
        })) << "else he goes home at once";
        EXPECT_TRUE(Hear<LearnCaptureOfferMsg>(game, visitor, [&] {
                        for (u32 i = 0; i < BLOWS; ++i) Pass(game, BETWEEN_MS), bite();
                    }).empty());
        std::vector<LearnCaptureOfferMsg> offers;
        for (u32 ms = 0; ms < CALM_MS && offers.empty(); ms += STEP_MS)
            offers = Hear<LearnCaptureOfferMsg>(game, visitor, [&] { Pass(game, STEP_MS); });
        ASSERT_EQ(offers.size(), 1u);
        EXPECT_EQ(offers[0].bosses.items[0], teacher);
        EXPECT_TRUE(GameFindAgent(here, teacher)) << "the window names him";
        Pass(game, LIES_MS);
        EXPECT_FALSE(GameFindAgent(here, teacher));
    }
}

// Who looks at another profession, and takes the previous one again, has what he had.
TEST(PeerLearning, ASecondProfessionKeepsItsPoints) {
    constexpr u32 HERO = 2, POINTS = 3;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_STORMCALLER));
    visitor.Send(HeroAdd{.hero = HERO});
    u32 mending = 0;  // a Lampbearer's, also for others
    while (ConstAttribGet(mending).profession != PROFESSION_LAMPBEARER || ConstAttribGet(mending).isPrimary)
        ++mending;
    for (const u32 agent : {visitor.player.agent, GameGetParty(visitor.player)->heroes.at(0).agent}) {
        const auto choose = [&](Profession profession) {
            const auto told = Hear<AllAttribsMsg>(game, visitor, [&] {
                visitor.Send(LearnSetSecondary{.agent = agent, .profession = profession});
            });
            for (const auto & entry : told.back().entries)
                if (entry.attribute == mending) return u32{entry.base};
            return 0u;
        };
        choose(PROFESSION_LAMPBEARER);
        visitor.Send(AttribSetAll{.agent = agent});
        for (u32 i = 0; i < POINTS; ++i) visitor.Send(AttribIncrease{.agent = agent, .attribute = mending});
        EXPECT_EQ(choose(PROFESSION_SHIELDSWORN), 0u);
        EXPECT_EQ(choose(PROFESSION_LAMPBEARER), POINTS);
    }
}

static std::map<u32, u32> SpentOn(const std::vector<AllAttribsMsg> & told) {  // by the last one
    std::map<u32, u32> bases;
    if (!told.empty())
        for (const auto & entry : told.back().entries) bases[entry.attribute] = entry.base;
    return bases;
}

// Until he is told otherwise he spends them for his bar; then all that a template asks for has its part.
TEST(PeerLearning, AHerosPointsGoWhereTheyServe) {
    constexpr u32 HERO = 2, MENDING = 10, BOWCRAFT = 6, THORNS = 7, HEALS_SOME = 4;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_STORMCALLER));
    game.Run([&] { GameUnlock(visitor.player, UNLOCK_SKILL, HEALS_SOME); });
    visitor.Send(HeroAdd{.hero = HERO});
    const u32 hero = GameGetParty(visitor.player)->heroes.at(0).agent;
    const auto hear = [&](const auto & ask) {
        return SpentOn(Hear<AllAttribsMsg>(game, visitor, [&] { visitor.Send(ask); }));
    };
    const auto choose = [&](Profession profession) {
        return hear(LearnSetSecondary{.agent = hero, .profession = profession});
    };
    EXPECT_EQ(choose(PROFESSION_LAMPBEARER)[MENDING], 0u);
    EXPECT_GT(hear(SkillSetSlot{.agent = hero, .slot = 0, .skill = HEALS_SOME})[MENDING], 0u);
    const auto his = hear(AttribDecrease{.agent = hero, .attribute = MENDING});  // now the player spends them
    EXPECT_GT(his.at(THORNS), 0u);
    EXPECT_EQ(choose(PROFESSION_SHIELDSWORN)[THORNS], his.at(THORNS));
    choose(PROFESSION_LAMPBEARER);

    const auto spent = hear(AttribSetAll{.agent = hero,
                                         .attributes = {3, {BOWCRAFT, THORNS, MENDING}},
                                         .bases = {3, {ATTRIB_MAX_BASE, ATTRIB_MAX_BASE, ATTRIB_MAX_BASE}}});
    EXPECT_GT(spent.at(MENDING), 0u);
    EXPECT_GT(choose(PROFESSION_SHIELDSWORN)[BOWCRAFT], spent.at(BOWCRAFT));
    EXPECT_EQ(choose(PROFESSION_LAMPBEARER), spent);
}

TEST(PeerLearning, ATeacherComesBackToWhoWaitsForHim) {
    constexpr u32 AWAY_MS = 60000, STEP_MS = 200;
    for (const f32 health : {0.5f, 1.0f}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const auto find = [&] {
            const auto isHe = [](const auto & one) { return one.second.name == u"Harrow of the Fen"; };
            auto & agents = GameGetWorld(here).agents;
            const auto he = std::ranges::find_if(agents, isHe);
            return he == agents.end() ? nullptr : &he->second;
        };
        ASSERT_TRUE(find());
        const Coord2f home = find()->spawnPoint;
        GameTeleport(here, visitor.Own(), {home.x, home.y});
        game.Run([&] { GameKill(here, *find()); });
        for (u32 ms = 0; ms < AWAY_MS; ms += STEP_MS) visitor.Own().health = health, Pass(game, STEP_MS);
        EXPECT_FALSE(find()) << "nobody is attacked while his wounds close";
        Pass(game, 2 * AWAY_MS);
        EXPECT_FALSE(find()) << "nor while he still chooses a skill";
        visitor.Send(LearnCaptureNothing{});
        Pass(game, AWAY_MS / 2);
        EXPECT_TRUE(find());
    }
}

TEST(PeerLearning, ASecondProfessionComesBehindHisOwn) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_STORMCALLER));
    const auto told = Hear<AllAttribsMsg>(game, visitor, [&] {
        visitor.Send(LearnSetSecondary{.agent = visitor.player.agent, .profession = PROFESSION_LAMPBEARER});
    });
    ASSERT_FALSE(told.empty());
    std::vector<u32> professions;
    for (const auto & entry : told.back().entries)
        professions.push_back(ConstAttribGet(entry.attribute).profession);
    EXPECT_EQ(professions.front(), u32{PROFESSION_STORMCALLER});
    EXPECT_EQ(professions.back(), u32{PROFESSION_LAMPBEARER});
    EXPECT_TRUE(std::ranges::is_partitioned(
        professions, [](u32 profession) { return profession == PROFESSION_STORMCALLER; }));
}

TEST(PeerLearning, ATrainerTeachesNothingOfOtherLands) {
    PeerGame game;
    PeerAccount account;
    account.access = 1;
    TestPlayer visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_LAMPBEARER));
    const auto hasOthers = [&] {
        bool hasSome = false;
        game.Run([&] {
            for (const u32 skill : GameGetLearnableSkills(visitor.player))
                hasSome |= ConstSkillGet(skill).chapter > 1;
        });
        return hasSome;
    };
    const auto choose = [&](Profession profession) {
        return Hear<CharProfessionsMsg>(game, visitor, [&] {
            visitor.Send(LearnSetSecondary{.agent = visitor.player.agent, .profession = profession});
        });
    };
    choose(PROFESSION_DUSKHAND);
    visitor.player.account = &account;
    EXPECT_FALSE(hasOthers());
    choose(PROFESSION_STORMCALLER);
    const auto told = choose(PROFESSION_DUSKHAND);
    ASSERT_EQ(told.size(), 1u);
    EXPECT_FALSE(told[0].choices >> PROFESSION_DUSKHAND & 1);
    EXPECT_EQ(told[0].secondary, u32{PROFESSION_STORMCALLER}) << "he has not bought it";
    account.access2 = ~0ull;
    account.access = 0x7;
    choose(PROFESSION_DUSKHAND);
    EXPECT_TRUE(hasOthers());
    visitor.player.account = nullptr;
}
