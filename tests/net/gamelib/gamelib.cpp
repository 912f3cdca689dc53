// The rules that client and servers share: addresses, names, chat, territories.
#include "base/archive/file.h"
#include "base/rtl/str.h"
#include "net/gamelib/gmchat.h"
#include "net/gamelib/gmmail.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "testlib/path.h"
#include <regex>
#include <set>

// Compares text and territory rules with expected results: addresses with regular expressions, the
// rest mostly with tables. The checks for addresses, names and chat return what is wrong and also
// write a sanitized copy, in which a refused character becomes "#" and excess text is cut off, so
// the tests look at both. The chat filter test also changes global state: it makes a temporary
// archive the default one and has to undo that at the end.
TEST(GmMail, AcceptsOnlyValidAddresses) {
    // One "@" with a dot after it, no two of them adjacent, "+" only before the "@", a letter or digit at the end.
    const std::regex strict("(?!.*[.@][.@])[a-z0-9+._-]+@[a-z0-9._-]*\\.[a-z0-9._-]*[a-z0-9]");
    const std::regex loose("(?!.*[.@\\\\][.@\\\\])[a-z0-9+._;-]+[@\\\\][a-z0-9._;-]*[a-z0-9]");
    TestRandom random;
    u32 acceptedCount = 0;
    for (u32 i = 0; i < 200000; ++i) {
        static constexpr char CHARACTERS[] = "aZ9@@..+-_;\\ é";
        // Lengths are 0 to 8. "@" and "." are in the list twice, so more of these short texts come
        // close to an address.
        std::string text(random.Below(9), ' ');
        for (char & character : text) character = CHARACTERS[random.Below(13)];
        const std::u16string wide(text.begin(), text.end());
        std::string lower = text;
        // "Z" is the only capital that can be drawn. The validator lowers capitals instead of
        // refusing them, so the expressions are matched against lowered text.
        for (char & character : lower) character = character == 'Z' ? 'z' : character;
        char16_t sanitized[64];
        ASSERT_EQ(!GmValidateEmail(sanitized, wide.c_str(), 64, 0), std::regex_match(lower, strict)) << text;
        const u32 error =
            GmValidateEmail(sanitized, wide.c_str(), 64, GM_MAIL_DOT_OPTIONAL | GM_MAIL_BACKSLASH_AS_AT);
        ASSERT_EQ(!error, std::regex_match(lower, loose)) << text;
        // No input contains "#", so one in the result can only mark a refused character.
        ASSERT_EQ(error == NET_NAME_BAD_CHARACTER, StrChr(sanitized, u'#') != nullptr) << text;
        acceptedCount += !error;
    }
    // Without this, a validator and expressions that refuse nearly everything would agree and
    // prove little.
    EXPECT_GT(acceptedCount, 1000u);

    char16_t sanitized[8];
    // The text has 8 characters, but the buffer holds 7 and the terminator, so the "f" is lost.
    EXPECT_EQ(GmValidateEmail(sanitized, u"Ab@cd.ef", 8, 0), NET_NAME_TOO_LONG);
    EXPECT_EQ(std::u16string(sanitized), u"ab@cd.e");
    // The "." directly after "@" is the refused character. In the last case each character is
    // allowed, but nothing stands before the "@".
    EXPECT_EQ(GmValidateEmail(sanitized, u"ab@.ef", 8, 0), NET_NAME_BAD_CHARACTER);
    EXPECT_EQ(std::u16string(sanitized), u"ab@#ef");
    EXPECT_EQ(GmValidateEmail(sanitized, u"@b.cd", 8, 0), NET_NAME_INCOMPLETE);
}

// Runs of spaces and tabs shrink to one space, and blanks at the ends vanish, also U+3000. The
// text is normalized even if the result is not 0: "a" becomes "A" and returns 27. A small "é" at
// the start is not raised, but the letters after it are lowered, so "éVA" becomes "éva".
TEST(GmName, NormalizesBlanksAndCase) {
    const struct {
        const char16_t * enteredText;
        const char16_t * name;
        u32 result;
    } cases[] = {
        {u"  miRA\t  vELT ", u"Mira Velt", 0},
        {u"a", u"A", 27},
        {u"", u"", 27},
        {u"a 1", u"A 1", 27},
        {u"éVA dU", u"éva Du", 0},
        {u"\u3000金 木", u"金 木", 0},
    };
    for (const auto & test : cases) {
        char16_t name[32];
        StrCopy(name, test.enteredText, 32);
        EXPECT_EQ(GmNameNormalize(name), test.result);
        EXPECT_EQ(std::u16string(name), test.name);
    }
}

// The characters left follow from the limit of the kind. A Latin character name may have 19, so
// "Mira Velt" with 9 leaves 10. A guild name may have 31, so 22 leave 9, and a tag may have 4.
// Refused characters count as well: "Mi1a é" leaves 19 - 6 = 13. A blank at the end makes no
// second word, so "Mira " still breaks the rule about single words.
TEST(GmName, ReportsBrokenRulesOfMode) {
    const struct {
        GmNameKind kind;
        GmNameMode mode;
        const char16_t * name;
        const char16_t * sanitized;
        u32 broken;
        u32 left;
    } cases[] = {
        {NAME_KIND_CHARACTER, NAME_MODE_LATIN, u"Mira Velt", u"Mira Velt", 0, 10},
        {NAME_KIND_CHARACTER, NAME_MODE_LATIN, u"Mira ", u"Mira ", NAME_RULE_SINGLE_WORD, 14},
        {NAME_KIND_CHARACTER, NAME_MODE_LATIN, u"Mi1a é", u"Mi#a #",
         NAME_RULE_DIGIT | NAME_RULE_BAD_CHARACTER, 13},
        {NAME_KIND_CHARACTER, NAME_MODE_LATIN, u"", u"", NAME_RULE_TOO_SHORT | NAME_RULE_SINGLE_WORD, 19},
        {NAME_KIND_CHARACTER, NAME_MODE_LATIN, u"Abcdefghi Jklmnopqrstu", u"Abcdefghi Jklmnopqr",
         NAME_RULE_TOO_LONG, 0},
        {NAME_KIND_GUILD, NAME_MODE_LATIN, u"Abcdefghi Jklmnopqrstu", u"Abcdefghi Jklmnopqrstu", 0, 9},
        {NAME_KIND_CHARACTER, NAME_MODE_KOREAN, u"하늘 7", u"하늘 7", 0, 15},
        {NAME_KIND_CHARACTER, NAME_MODE_KOREAN, u"Haneul", u"Haneul", NAME_RULE_NO_SCRIPT, 13},
        {NAME_KIND_CHARACTER, NAME_MODE_CHINESE, u"金木 水土", u"金木#水土", NAME_RULE_BLANK, 11},
        {NAME_KIND_TAG, NAME_MODE_LATIN, u"Gh st", u"Gh#s", NAME_RULE_TOO_LONG | NAME_RULE_BLANK, 0},
        {NAME_KIND_TAG, NAME_MODE_LATIN, u"Gh", u"Gh", 0, 2},
    };
    for (const auto & test : cases) {
        char16_t sanitized[33];
        u32 charsLeft;
        EXPECT_EQ(GmNameCheck(test.kind, test.mode, test.name, sanitized, 33, &charsLeft), test.broken);
        EXPECT_EQ(std::u16string(sanitized), test.sanitized);
        EXPECT_EQ(charsLeft, test.left);
    }
}

TEST(GmTerritory, ChinaIsSeparateFromOthers) {
    const i32 territories[] = {TERRITORY_INTERNATIONAL, 0, 1, 2, 3, 4, 5, 6};
    // Values below 5 match each other, while 5 and 6 match only themselves: 3 with 4 is true, 5
    // with 6 is false.
    for (const i32 a : territories)
        for (const i32 b : territories)
            EXPECT_EQ(GmTerritoryMatch(a, b), a == b || (a < 5 && b < 5)) << a << b;
    for (u32 language = 0; language < 11; ++language) {
        // In Europe, languages outside this set fall back to 0, for example 7. Korea gives 0 for
        // all eleven.
        const bool isEuropean = std::set<u32>{0, 2, 3, 4, 5, 9, 10}.count(language);
        EXPECT_EQ(GmDistrictLanguage(TERRITORY_EUROPE, language), isEuropean ? language : 0);
        EXPECT_EQ(GmDistrictLanguage(TERRITORY_KOREA, language), 0u);
    }
}

// Each refused character is replaced by one "#", so positions are kept. With local scripts the
// territory decides: Cyrillic passes in 2 but not in 0, and in 3 kana is refused while the Chinese
// character passes. A line break and an unpaired surrogate are refused even with all scripts.
TEST(GmChat, RejectsUnreadableCharacters) {
    const struct {
        const char16_t * text;
        i32 territory;
        GmChatScripts scripts;
        const char16_t * sanitized;
        u32 failures;
    } cases[] = {
        {u"Grüß dich!", 0, GM_CHAT_LOCAL_SCRIPTS, u"Grüß dich!", 0},
        {u"Привет", 0, GM_CHAT_LOCAL_SCRIPTS, u"######", GM_CHAT_OTHER_SCRIPT},
        {u"Привет", 2, GM_CHAT_LOCAL_SCRIPTS, u"Привет", 0},
        {u"Привет", 0, GM_CHAT_ALL_SCRIPTS, u"Привет", 0},
        {u"안녕", 1, GM_CHAT_LOCAL_SCRIPTS, u"안녕", 0},
        {u"こん金", 3, GM_CHAT_LOCAL_SCRIPTS, u"##金", GM_CHAT_OTHER_SCRIPT},
        {u"a\nb\xD800", 0, GM_CHAT_ALL_SCRIPTS, u"a#b#", GM_CHAT_INVALID_CHARACTER},
        {u"twelve letters", 0, GM_CHAT_LOCAL_SCRIPTS, u"twelve lett", GM_CHAT_TOO_LONG},
    };
    for (const auto & test : cases) {
        // Holds 11 characters and the terminator, so "twelve letters" ends as "twelve lett".
        char16_t sanitized[12];
        u32 failures;
        EXPECT_EQ(GmChatTextSanitize(sanitized, test.text, 12, test.territory, test.scripts, &failures),
                  test.failures ? u32{NET_TEXT_REFUSED} : 0);
        EXPECT_EQ(std::u16string(sanitized), test.sanitized);
        EXPECT_EQ(failures, test.failures);
    }
}

TEST(ChatFilter, HidesWordsListedInNewsFile) {
    TestFolder folder;
    const HArchive archive =
        FileOpenArchive(ToProgramPath(folder.File("Test.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    // FileOpen below is given no archive, so this one must be the default for the news file to end
    // up in it.
    FileSetDefaultArchive(archive);
    char16_t path[FILE_ID_MAX_PATH];
    u32 error;
    FileIdToPath(10, path);
    const HFile news = FileOpen(path, FILE_OPEN_WRITE, &error);
    static const char NEWS[] =
        "[Hello]\ntext = drat\n[ChatFilter]\ndrat = Censor\nass = Censor, Word\nHeck = Suppress\n";
    FileWrite(news, NEWS, sizeof(NEWS) - 1);
    HandleClose(news);
    ChatFilterReload();

    // The index into filtered is the level: 0 hides nothing, 1 hides Censor words, 2 and 3 hide
    // Suppress words too. Case is ignored. A word is also found inside longer ones, so "DratDrat"
    // gives 8 stars, unless it has the Word flag, which spares "class" and "assay".
    const struct {
        const char16_t * text;
        const char16_t * filtered[4];
    } cases[] = {
        {u"DratDrat, heck!",
         {u"DratDrat, heck!", u"********, heck!", u"********, ****!", u"********, ****!"}},
        {u"ass, class: assay",
         {u"ass, class: assay", u"***, class: assay", u"***, class: assay", u"***, class: assay"}},
        {u"hec", {u"hec", u"hec", u"hec", u"hec"}},
    };
    for (const auto & test : cases)
        for (u32 level = 0; level < 4; ++level) {
            char16_t text[32];
            StrCopy(text, test.text, 32);
            ChatFilterApply(text, level);
            EXPECT_EQ(std::u16string(text), test.filtered[level]) << level;
        }
    FileSetDefaultArchive(nullptr);
    HandleClose(archive);
    // Comes after the archive is closed, so this reload can no longer find the words above.
    ChatFilterReload();
}
