// Consistency of the constant tables.
#include "qv/const/constaccount.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcredits.h"
#include "qv/const/constdeck.h"
#include "qv/const/constemb.h"
#include "qv/const/constitem.h"
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/conststore.h"
#include "qv/const/consttime.h"
#include "qv/lang/lang.h"
#include "testlib/test.h"
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

static std::map<u32, std::string> ReadEnglishTexts() {
    std::map<u32, std::string> texts;
    for (const auto & topic : std::filesystem::directory_iterator("sandbox/content")) {
        std::ifstream file(topic.path() / "english.txt");
        for (std::string line; std::getline(file, line);)
            if (!line.empty() && line[0] >= '0' && line[0] <= '9')
                texts[static_cast<u32>(std::stoul(line))] = line.substr(line.find('\t') + 1);
    }
    return texts;
}

TEST(Const, EveryNameHasAnEnglishText) {
    const std::map<u32, std::string> englishTexts = ReadEnglishTexts();
    const auto check = [&](const char * table, u32 id, std::initializer_list<TextId> usedTexts) {
        for (const TextId text : usedTexts)
            if (text != TEXT_NONE)
                EXPECT_TRUE(englishTexts.contains(text)) << table << " " << id << ": " << u32{text};
    };
    for (u32 i = 0; i < SKILLS; ++i) {
        const ConstSkill & skill = ConstSkillGet(i);
        check("skill", i, {skill.nameText, skill.conciseText, skill.fullText});
    }
    for (u32 i = 0; i < MAP_COUNT; ++i)
        check("mission", i, {ConstMissionGet(i).nameText, ConstMissionGet(i).descriptionText});
    for (u32 i = 0; i < CHAR_PROFESSIONS; ++i)
        check("profession", i, {ConstCharGetProfessionName(i), ConstCharGetProfessionAbbrev(i)});
    for (u32 i = 0; i < ATTRIBUTES; ++i)
        check("attribute", i, {ConstAttribGetName(i), ConstAttribGetDescription(i)});
    for (u32 i = 0; i < HEROES; ++i)
        check("hero", i, {ConstHeroGet(i).nameText, ConstHeroGet(i).descriptionText});
    for (u32 i = 0; i < CONST_TITLES; ++i) check("title", i, {ConstTitleGetName(i)});
    for (u32 i = 0; i < CONST_FACTIONS; ++i) check("faction", i, {ConstCharGetFactionName(i)});
    for (u32 i = 0; i < CHAPTERS; ++i)
        check("chapter", i,
              {ConstChapterGetName(i), ConstChapterGetLabel(i), ConstChapterGetCampaignName(i)});
    for (u32 i = 0; i < ITEM_ELEMENTS; ++i) check("element", i, {ConstItemGetElement(i).nameText});
    for (u32 i = 0; i < ITEM_COLORS; ++i) check("dye", i, {ConstItemColorGet(i).nameText});
    for (u32 i = 0; i < ITEM_PVP_ITEMS; ++i) check("pvpitem", i, {ConstItemPvpGetItem(i).nameText});
    for (u32 i = 0; i < ITEM_PVP_UNLOCKS; ++i) check("pvpunlock", i, {ConstItemPvpGetUnlock(i).nameText});
    for (u32 i = 0; i < STORE_ENTRIES; ++i)
        check("store", i, {ConstStoreGet(i).nameText, ConstStoreGet(i).shortNameText});
    for (u32 i = 1; i <= ACCOUNT_FEATURES; ++i) check("feature", i, {ConstContentFeatureGet(i).nameText});
    for (u32 i = 1; i <= 12; ++i)
        check("month", i, {ConstMonthGetName(i, false), ConstMonthGetName(i, true)});
    constexpr u32 LAST_EVENT = 102;
    for (u32 i = 0; i <= LAST_EVENT; ++i) check("event", i, {ConstObserveGetEventText(i)});
    for (u32 i = 0; i < TOURNAMENT_TICKETS; ++i) check("ticket", i, {ConstTournamentGetTicketName(i)});
    for (u32 i = 0; i < LANG_SLOTS; ++i)
        check("language", i, {LangGetNameTextId(LangFromSlot(i)), LangGetShortNameTextId(LangFromSlot(i))});
    for (const u32 feature : {2, 3, 4, 5, 36})
        check("feature", feature, {ConstAccountFeatureGetTextId(feature)});
}

TEST(Const, AllActionsHaveNamesAndDefaultKeysAreValid) {
    const CodedChar * const unknown = TextEncode(TEXT_UNKNOWN);
    for (u32 action = CONST_KEY_FIRST; action < CONST_KEY_TERM; ++action) {
        EXPECT_FALSE(TextIsSame(ConstKeyGetName(action), unknown)) << action;
        EXPECT_TRUE(ConstKeyGetDescription(action)) << action;
    }
    const u32 * const map = ConstKeyGetDefaultMap();
    for (const auto & [key, action] : {std::pair<u32, u32>{'W', CONST_KEY_MOVE_FORWARD},
                                       {'A', CONST_KEY_TURN_LEFT},
                                       {'1', CONST_KEY_SKILL1},
                                       {'8', CONST_KEY_SKILL8},
                                       {OS_KEY_ESCAPE, CONST_KEY_ACTION_CANCEL},
                                       {OS_KEY_ENTER, CONST_KEY_CHAT},
                                       {OS_KEY_RIGHT_CTRL, CONST_KEY_ALTERNATE_LANGUAGE}})
        EXPECT_EQ(map[key], action) << key;
    for (u32 key = 0; key < OS_KEYS; ++key)
        EXPECT_TRUE(map[key] == key || map[key] == OS_KEY_UNKNOWN ||
                    (map[key] >= CONST_KEY_FIRST && map[key] < CONST_KEY_TERM))
            << key;
}

TEST(Const, AppearanceSlotsDoNotOverlap) {
    u32 usedBits = 0;
    for (u32 i = 0; i < CHAR_APPEARANCES; ++i) {
        const auto slot = static_cast<CharAppearance>(i);
        const u32 mask = CharCliAppearanceMakeSlot(slot, ~0u);
        EXPECT_FALSE(usedBits & mask) << i;
        usedBits |= mask;
        EXPECT_EQ(CharCliAppearanceGetSlot(slot, CharCliAppearanceMakeSlot(slot, 1)), 1u) << i;
        EXPECT_TRUE(ConstCharGetAppearanceCount(slot, 0)) << i;
    }
    EXPECT_EQ(usedBits, ~0u);
}

TEST(Const, EachAttributeImprovesSkills) {
    constexpr u32 MIN_SKILLS_PER_PROFESSION = 10;
    u32 professionCounts[CHAR_PROFESSIONS] = {}, attributeCounts[ATTRIBUTES] = {};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (!row.isUnlockable) continue;
        ++professionCounts[row.profession];
        if (row.attribute >= ATTRIBUTES) continue;
        ++attributeCounts[row.attribute];
        EXPECT_EQ(ConstAttribGet(row.attribute).profession, row.profession) << skill;
    }
    for (u32 i = 1; i < CHAR_PROFESSIONS; ++i) EXPECT_GE(professionCounts[i], MIN_SKILLS_PER_PROFESSION) << i;
    for (u32 i = 0; i < ATTRIBUTES; ++i)
        if (ConstAttribGet(i).profession) EXPECT_GT(attributeCounts[i], 0u) << i;
}

TEST(Const, SkillsHaveIconsAndDescribeTheirValues) {
    const std::map<u32, std::string> englishTexts = ReadEnglishTexts();
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (row.nameText == TEXT_NONE) continue;
        EXPECT_FALSE(TestReadFile("build/release/topics/skills/" + std::to_string(row.iconFile)).empty())
            << skill;
        for (const TextId text : {row.conciseText, row.fullText})
            for (u32 i = 0; i < ArrayLength(row.valueRanges); ++i) {
                const SkillValueRange & range = row.valueRanges[i];
                const bool isShown =
                    englishTexts.at(text).find("%str" + std::to_string(i + 1) + "%") != std::string::npos;
                EXPECT_EQ(isShown, range.high != 0) << skill << ": value " << i;
            }
    }
}

TEST(Const, ExclusiveSkillsConflictOnASkillBar) {
    // ARC and SHOT are elite; BREATH allows several copies.
    constexpr u32 CUT = 1, ARC = 2, OATH = 5, VOW = 6, SHOT = 11, BREATH = 12;
    struct {
        u32 skill, hotKey;
        u32 bar[SKILL_HOTKEYS];
        u32 conflicts;
    } const CASES[] = {
        {CUT, 0, {}, 0},
        {CUT, 3, {CUT, ARC}, 0x1},
        {ARC, 1, {SHOT, SHOT}, 0x1},  // the skill in slot 1 is replaced anyway
        {OATH, 0, {0, VOW, CUT}, 0x2},
        {VOW, 0, {OATH, 0, OATH}, 0x5},
        {BREATH, 0, {0, BREATH, BREATH}, 0},
    };
    for (const auto & row : CASES)
        EXPECT_EQ(ConstSkillGetHotKeyConflicts(row.skill, row.hotKey, row.bar), row.conflicts) << row.skill;
    EXPECT_EQ(SkillScaleValue(12, 10, 30), 26u);
    EXPECT_EQ(SkillScaleValue(15, 30, 10), 10u);
    EXPECT_EQ(SkillScaleValue(5, 10, 25), 15u);
}

TEST(Const, SealedDeckDependsOnlyOnTheSeed) {
    TArray<u32> deck, sameSeed, noSeed;
    ConstSealedDeckGenerate(&deck, 1234, SEALED_DECK_COUNT, 0, CHAR_PROFESSIONS);
    ConstSealedDeckGenerate(&sameSeed, 1234, SEALED_DECK_COUNT, 0, CHAR_PROFESSIONS);
    ASSERT_TRUE(deck.Count());
    EXPECT_TRUE(std::equal(deck.begin(), deck.end(), sameSeed.begin(), sameSeed.end()));
    EXPECT_EQ(std::set<u32>(deck.begin(), deck.end()).size(), deck.Count());
    for (u32 skill = 1; skill < 20; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        EXPECT_EQ(ConstSealedDeckHasSkill(skill, 1234, row.profession, row.flags & SKILL_ELITE),
                  std::find(deck.begin(), deck.end(), skill) != deck.end())
            << skill;
    }
    ConstSealedDeckGenerate(&noSeed, 0, SEALED_DECK_COUNT, 0, 1);
    EXPECT_TRUE(noSeed.IsEmpty());
}

TEST(Const, TimesFollowTheUsersFormat) {
    const u64 time = DescToTime({2026, 3, 7, 0, 15, 4, 9});
    const auto isSame = [](const CodedChar * text, u32 id, TextArgs args) {
        return TextIsSame(text, TextEncode(TextId{id}, args));
    };
    EXPECT_TRUE(isSame(ConstTimeFormatClock(time, CONST_TIME_ALREADY_LOCAL | TIME_FORMAT_AM_PM), 25611,
                       {{TEXT_STR1, u"3"}, {TEXT_STR2, u"04"}}));
    EXPECT_TRUE(isSame(ConstTimeFormatClock(time, CONST_TIME_ALREADY_LOCAL | TIME_FORMAT_24_HOURS), 25612,
                       {{TEXT_STR1, u"15"}, {TEXT_STR2, u"04"}}));
    EXPECT_TRUE(isSame(ConstTimeFormatDuration(3599), 31896, {{TEXT_STR1, u"59"}, {TEXT_STR2, u"59"}}));
    EXPECT_TRUE(isSame(ConstTimeFormatDuration(3600), 31895,
                       {{TEXT_STR1, u"1"}, {TEXT_STR2, u"00"}, {TEXT_STR3, u"00"}}));
    EXPECT_TRUE(isSame(ConstTimeFormatElapsed(2 * 86400 + 5), 25603, {{TEXT_NUM1, 2}}));
}

TEST(Const, RowsAreGroupedByCategory) {
    const ConstSpan visible = ConstWorldGetMissions(0);
    EXPECT_TRUE(std::find(visible.begin(), visible.end(), ConstChapterGetPort(1)) != visible.end());
    for (u32 chapter = 0; chapter < CHAPTERS; ++chapter)
        if (const u32 port = ConstChapterGetPort(chapter); port != NO_MAP)
            EXPECT_NE(ConstMissionGet(port).nameText, TEXT_NONE) << chapter;
    u32 entries = 0, cursor = 0, creditLines = 0, skill = 0;
    for (u32 category = 0; category < STORE_CATEGORIES; ++category)
        entries += StoreGetCategory(category).count;
    EXPECT_EQ(entries, STORE_ENTRIES);
    while (ConstCreditsNext(2, &cursor)) ++creditLines;
    EXPECT_TRUE(creditLines);
    EXPECT_FALSE(ConstCreditsNext(5, &(cursor = 0)));
    while ((skill = StoreSkillNext(1, PROFESSION_SHIELDSWORN, skill)))
        EXPECT_EQ(ConstSkillGet(skill).profession, PROFESSION_SHIELDSWORN);
    u32 lineCount = 0;
    auto countLine = [](const ConstContent &, void * param) { return ++*static_cast<u32 *>(param) == 1; };
    EXPECT_TRUE(ConstContentFeatureEnum(CONTENT_MAJOR, {0, 0, 0x6, 0}, countLine, &lineCount));
    EXPECT_EQ(lineCount, 2u);
    EXPECT_VERIFY(EXPECT_EQ(ConstSkillGet(SKILLS).nameText, TEXT_NONE));
    EXPECT_VERIFY(EXPECT_EQ(ConstMissionGet(NO_MAP).successor, NO_MAP));
}

TEST(Const, ShopProductsAppearOnTheAccountPage) {
    const auto countLines = [](u64 access, u64 access2) {
        u32 count = 0;
        const auto countLine = [](const ConstContent &, void * param) {
            return ++*static_cast<u32 *>(param) != 0;
        };
        for (const ConstContentTable table : {CONTENT_MAJOR, CONTENT_MINOR, CONTENT_BONUS})
            ConstContentFeatureEnum(table, {0, 0, access, access2}, countLine, &count);
        return count;
    };
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        const ConstStore & entry = ConstStoreGet(product);
        bool isShown = !entry.isForSale || countLines(entry.chapters, entry.extras) > 0;
        for (const StoreAccountFeature & feature :
             entry.feature ? StoreGetAccountFeatures(entry.feature) : StoreAccountFeatures{})
            isShown |= feature.count && ConstContentFeatureGet(feature.feature).nameText != TEXT_NONE;
        EXPECT_TRUE(isShown) << product;
    }
}

TEST(Const, BuiltInTextsExistInEveryLanguage) {
    setenv("LC_ALL", "C", 1);
    const std::string english = ConstTextEmbGet(40);
    for (const char * locale :
         {"C", "ko_KR", "fr_FR", "de_DE", "it_IT", "es_ES", "zh_TW", "zh_CN", "ja_JP", "pl_PL", "ru_RU"}) {
        SCOPED_TRACE(locale);
        setenv("LC_ALL", locale, 1);
        const std::string diskFull = ConstTextEmbGet(40);
        EXPECT_EQ(diskFull == english, *locale == 'C');
        const usize required = diskFull.find("%u"), available = diskFull.find("%u", required + 1);
        EXPECT_NE(available, diskFull.npos);
        EXPECT_EQ(diskFull.find('%', available + 1), diskFull.npos);
        for (const u32 fileName : {27, 36, 37})
            EXPECT_EQ(std::string(ConstTextEmbGet(fileName)).find('/'), std::string::npos);
        EXPECT_STREQ(ConstTextEmbGet(CONST_TEXT_PRODUCT), ConstTextEmbGet(27))
            << "text 27 names folders, so it must not be translated";
    }
}
