// Which skills a character knows, whom he has to thank for it, and what he is told when there are no more.
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclivendor.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameskills.h"
#include "tests/sandbox/peer/visitor.h"

constexpr u32 TOWN = 5, HEALS = 28, RAISES = 29;  // an elite skill and a plain one of the Lampbearers

static GameCharacter Make(Profession profession) {
    return {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession)};
}

// What he is told of this kind while that happens.
template <class Record, class Act>
static std::vector<Record> Hear(PeerGame & game, Visitor & visitor, const Act & act) {
    static const PeerTable TABLE = MakeTable<Record>();
    std::vector<Record> heard;
    const auto former = std::exchange(visitor.player.output, [&](const std::vector<u8> & wire) {
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) <= 0) return;
        if (const auto * record = message.As<Record>()) heard.push_back(*record);
    });
    game.Run(act);
    visitor.player.output = former;
    return heard;
}
static bool Knows(const std::vector<LearnTellSkills> & told, u32 skill) {
    return std::ranges::any_of(told, [=](const LearnTellSkills & part) {
        return std::count(part.skills.items, part.skills.items + part.skills.count, skill) != 0;
    });
}

TEST(PeerLearning, SkillsComeAndGoWithTheirProfession) {
    PeerGame game;
    Visitor visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_STORMCALLER));
    const auto choose = [&](Profession profession) {
        return Hear<LearnTellSkills>(game, visitor, [&] {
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
        if (isForMatches) kept.blocks["matches"] = "1";
        Visitor visitor(game, u"Maren Tal", TOWN, kept);
        const auto first = Hear<LearnTellSkills>(game, visitor, [&] { GameTellSkills(visitor.player); });
        for (u32 skill = 1; skill < SKILLS; ++skill)
            if (const ConstSkill & row = ConstSkillGet(skill);
                isForMatches && row.isUnlockable && row.profession == PROFESSION_LAMPBEARER)
                EXPECT_EQ(Knows(first, skill), GameHasUnlocked(visitor.player, UNLOCK_SKILL, skill)) << skill;
        const auto then =
            Hear<LearnTellSkills>(game, visitor, [&] { GameUnlock(visitor.player, UNLOCK_SKILL, HEALS); });
        EXPECT_EQ(Knows(then, HEALS), isForMatches);
    }
}

TEST(PeerLearning, ATrainerWithNothingToTeachSaysWhatToDo) {
    PeerGame game;
    Visitor visitor(game, u"Maren Tal", TOWN, Make(PROFESSION_MIRRORWRIGHT));
    const auto talk = [&] { visitor.Say(u"/service 0"); };
    EXPECT_EQ(Hear<ServiceTellOffer>(game, visitor, talk).size(), 1u);
    game.Run([&] {
        for (const u32 skill : GameSkillsToLearn(visitor.player)) GameLearnSkill(visitor.player, skill);
    });
    EXPECT_TRUE(Hear<ServiceTellOffer>(game, visitor, talk).empty());
    EXPECT_EQ(Hear<DialogTell>(game, visitor, talk).size(), 1u);
}
