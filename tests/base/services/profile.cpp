/*
 * Checks how profiles, which map sections and keys to lists of values, are parsed, changed, saved
 * and enumerated. FromText builds a profile from a literal, and Dump turns it back into one line
 * of text, so that most tests compare two strings. The round trip and fuzz tests also feed the
 * output of ProfileFormat back into ProfileParse. Profiles and enumerators are handles, and each
 * has to be closed.
 */
#include "base/services/profile.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"

static HProfile FromText(const std::u16string & text) {
    const HProfile profile = ProfileCreate();
    // The parser accepts only text with a byte order mark, so it is added here for the tests.
    const std::u16string file = u"\uFEFF" + text;
    ProfileParse(profile, file.data(), static_cast<u32>(file.size()));
    return profile;
}

// Returns the whole profile as text, with a bar after each value.
static std::u16string Dump(HProfile profile) {
    std::u16string dump;
    const HProfSectionEnum sections = ProfileEnumSections(profile);
    while (const char16_t * section = ProfileEnumNext(sections)) {
        dump += u"[" + std::u16string(section) + u"]";
        const HProfKeyEnum keys = ProfileEnumKeys(profile, section);
        while (const char16_t * key = ProfileKeyEnumNext(keys)) {
            dump += key;
            dump += u"=";
            u32 lastIndex = 0;
            // A null default tells an unset value from an empty one. Unset values may lie between
            // set ones, so the loop keeps the last index found instead of stopping at the first
            // gap. It looks at indices 0 to 7; tests that use Dump have to stay within them.
            for (u32 i = 0; i < 8; ++i)
                if (ProfileGetString(profile, section, key, nullptr, i)) lastIndex = i + 1;
            // Gaps print as empty, so that each later value keeps its position: a,,b gives a||b|.
            for (u32 i = 0; i < lastIndex; ++i)
                dump += ProfileGetString(profile, section, key, u"", i) + std::u16string(u"|");
        }
        HandleClose(keys);
    }
    HandleClose(sections);
    return dump;
}

TEST(Profile, Parse) {
    struct Case {
        const char16_t * text;
        const char16_t * expected;
    };
    // A semicolon starts a comment only after a space, so "1;note" stays whole. Quotes keep
    // spaces, commas and line breaks, but the carriage return is dropped. A second section of the
    // same name, whatever its case, continues the first under the first spelling. Spaces at the
    // very end of the text stay, as no line end follows them, and an unclosed section name is
    // ignored.
    const Case cases[] = {
        {u"x=1 ; note\r\ny=1;note\n", u"[]x=1|y=1;note|"},
        {u"  x = a , b \n", u"[]x=a|b|"},
        {u"; a comment = 1\n[One Two]\n[three]a=1\n", u"[One Two][three]a=1|"},
        {u"x=\ny\nz ; none\n", u"[]x=y=z="},
        {u"x=a,,b,\n", u"[]x=a||b|"},
        {u"x=\"\"\ny=\"\",b\n", u"[]x=y=|b|"},
        {u"x=\" a, b ; c\" d\"\n\r\n e\" ,f\n", u"[]x= a, b ; c d\n\n e|f|"},
        {u"x=\"kept \"  \n", u"[]x=kept |"},
        {u"[Sound]\na=1\n[b]\n[sound]\nA=2\n", u"[Sound]a=2|[b]"},
        {u"x=a,b,c\nx=d\n", u"[]x=d|b|c|"},  // replaces only the first value
        {u"key=value  ", u"[]key=value  |"},
        {u"a=1\n[cut off", u"[]a=1|"},
        {u"", u""},
    };
    for (const Case & test : cases) {
        const HProfile profile = FromText(test.text);
        EXPECT_EQ(Dump(profile), test.expected);
        HandleClose(profile);
    }
}

TEST(Profile, Numbers) {
    const HProfile profile = FromText(u"n=0x10,010,12abc,abc,-1, 2.5e1 ,99999999999,\" \"\n");
    // The key is asked for as N and stored as n, so each call also proves that case is ignored.
    const auto get = [&](u32 index) { return ProfileGetInt(profile, u"", u"N", 7, index); };
    EXPECT_EQ(get(0), 16);
    // A leading zero means octal, so 010 is 8.
    EXPECT_EQ(get(1), 8);
    EXPECT_EQ(get(2), 12);
    // Without any digit the default is returned, as for the blank value at 7 and the missing one
    // at 8.
    EXPECT_EQ(get(3), 7);
    EXPECT_EQ(get(4), -1);
    // Too large a number saturates instead of wrapping.
    EXPECT_EQ(get(6), 0x7FFFFFFF);
    EXPECT_EQ(get(7), 7);
    EXPECT_EQ(get(8), 7);
    // As unsigned, -1 wraps to the largest value.
    EXPECT_EQ(ProfileGetUnsigned(profile, u"", u"n", 7, 4), 0xFFFFFFFF);
    EXPECT_EQ(ProfileGetFloat(profile, u"", u"n", 7, 5), 25.0f);
    EXPECT_EQ(ProfileGetFloat(profile, u"", u"m", 7, 0), 7.0f);
    EXPECT_ASSERT(ProfileGetInt(profile, u"", nullptr, 7));
    HandleClose(profile);
}

TEST(Profile, LogsMalformedInput) {
    // Static, because the handler is a lambda without captures and can reach no local variable.
    static std::u16string s_log;
    LogAddHandler(
        [](u32 severity, const char16_t * text) { s_log += StrHexDigit(severity) + std::u16string(text); });
    const HProfile profile = FromText(u"[s]\nk=abc,12abc,\"7\t \"\n");
    // The third value ends in a tab and a space, which are no reason for a message, and the fourth
    // does not exist, which is none either.
    for (u32 index = 0; index < 4; ++index) ProfileGetUnsigned(profile, u"s", u"k", 0, index);
    // Text without the mark is refused as a whole; the dump below shows that the profile is
    // unchanged.
    ProfileParse(profile, u"[no mark]\n", 10);
    EXPECT_EQ(s_log, u"2The profile string [s]:k:'abc' is not a valid unsigned integer."
                     u"1The profile string [s]:k:'12abc' contains trailing non-whitespace characters."
                     u"2Profile: Invalid unicode file");
    EXPECT_EQ(Dump(profile), u"[s]k=abc|12abc|7\t |");
    HandleClose(profile);
}

// Saved values are read back unchanged, except for quotes and carriage returns, which are lost.
TEST(Profile, SavedValuesRoundTrip) {
    // Holds what a format could confuse with its own syntax, but no quote or carriage return. The
    // last character takes two units, which are drawn separately, so lone surrogates occur as
    // well.
    static constexpr char16_t CHARACTERS[] = u"ab ,;=[]\t\n\u00E9\U0001F600";
    TestRandom random;
    for (u32 round = 0; round < 500; ++round) {
        const HProfile profile = ProfileCreate();
        for (u32 i = 0; i < 10; ++i) {
            std::u16string value;
            // About one value in fifty has 6000 characters; the others have at most 6 and are
            // often empty.
            for (u32 chars = random.OneIn(50) ? 6000 : random.Below(7); chars; --chars)
                value += CHARACTERS[random.Below(ArrayLength(CHARACTERS) - 1)];
            const char16_t section[] = {static_cast<char16_t>('a' + random.Below(3)), 0};
            const char16_t key[] = {static_cast<char16_t>('k' + random.Below(3)), 0};
            // Indices 0 to 3 in random order leave gaps and overwrite earlier values.
            ProfileSetString(profile, section, key, value.c_str(), random.Below(4));
        }
        TArray<char16_t> text;
        ProfileFormat(profile, &text);
        const HProfile copy = ProfileCreate();
        ProfileParse(copy, text.Data(), text.Count());
        // The dumps are compared and not the texts, since an empty value at the end of a list
        // reads back as unset.
        ASSERT_EQ(Dump(copy), Dump(profile)) << "round " << round;
        HandleClose(copy);
        HandleClose(profile);
    }

    const HProfile profile = ProfileCreate();
    ProfileSetString(profile, u"s", u"k", u"a");
    // The line break is kept inside quotes; written bare, it would make [evil] a new section when
    // read back.
    ProfileSetString(profile, u"s", u"k", u"\r\"x\"\n[evil]", 3);
    ProfileSetString(profile, u"s", u"k", u"\" y\"", 4);
    TArray<char16_t> text;
    ProfileFormat(profile, &text);
    // Indices 1 and 2 were never set and leave only commas. The last value is quoted for its
    // leading space, as its own quotes were removed.
    EXPECT_EQ(std::u16string(text.begin(), text.end()), u"\uFEFF[s]\r\nk=a,,,\"x\n[evil]\",\" y\"\r\n\r\n");
    HandleClose(profile);
}

TEST(Profile, ValuePointersStayValidWhenListGrows) {
    const HProfile profile = FromText(u"k=0\n");
    const char16_t * first = ProfileGetString(profile, u"", u"k", nullptr);
    // The steps vary from 1 to 7, giving indices 0, 1, 3, 7, 8, 10 and so on, so the list grows
    // with gaps of many sizes.
    for (u32 index = 0; index < 3000; index += 1 + index % 7)
        ProfileSetUnsigned(profile, u"", u"k", index, index);
    for (u32 index = 0, next = 0; index <= 3000; ++index) {
        // next runs through the same sequence as the loop above. The default ~0u is never stored,
        // so it marks each gap clearly.
        const bool isSet = index == next && index < 3000;
        ASSERT_EQ(ProfileGetUnsigned(profile, u"", u"k", ~0u, index), isSet ? index : ~0u);
        if (isSet) next += 1 + index % 7;
    }
    // Compares addresses, not texts: a caller may keep the pointer while values are added behind
    // it.
    EXPECT_EQ(ProfileGetString(profile, u"", u"k", nullptr), first);
    HandleClose(profile);
}

// A later file adds to the earlier one, and overrides it value by value.
TEST(Profile, Files) {
    const TestFolder folder;
    const auto path = [&](const char * name) { return ToProgramPath(folder.File(name)); };
    // These files have no mark, and their bytes are read as UTF-8: 0xC3 0xA9 becomes the single
    // character 0xE9.
    TestWriteFile(folder.File("first"), "[s]\na=1,2\n\xC3\xA9=u\n", 16);
    TestWriteFile(folder.File("second"), "[S]\nA=3\nb=4\n", 12);
    HProfile profile = ProfileCreate();
    EXPECT_TRUE(ProfileAddFile(profile, path("first").c_str()));
    EXPECT_TRUE(ProfileAddFile(profile, path("second").c_str()));
    EXPECT_FALSE(ProfileAddFile(profile, path("missing").c_str()));
    // The second file replaces only the first value of a, so the 2 remains, and its [S] joins the
    // existing section.
    const std::u16string expected = u"[s]a=3|2|\u00E9=u|b=4|";
    EXPECT_EQ(Dump(profile), expected);
    EXPECT_TRUE(ProfileSave(profile, path("saved").c_str()));
    EXPECT_FALSE(ProfileSave(profile, path("no\\such folder").c_str()));
    HandleClose(profile);

    profile = ProfileCreate();
    EXPECT_TRUE(ProfileAddFile(profile, path("saved").c_str()));
    EXPECT_EQ(Dump(profile), expected);
    HandleClose(profile);
}

TEST(Profile, EnumeratorKeepsProfileAlive) {
    const HProfile profile = FromText(u"[a]\n[b]\n");
    const HProfSectionEnum sections = ProfileEnumSections(profile);
    // The enumerator holds its own reference, so the caller may close the profile first.
    HandleClose(profile);
    EXPECT_EQ(std::u16string(ProfileEnumNext(sections)), u"a");
    EXPECT_EQ(std::u16string(ProfileEnumNext(sections)), u"b");
    EXPECT_EQ(ProfileEnumNext(sections), nullptr);
    HandleClose(sections);
    EXPECT_EQ(ProfileEnumSections(nullptr), nullptr);
}

FUZZ_TARGET(ProfileParse) {
    // An odd last byte is dropped. The copy gives the units their alignment, which the raw input
    // does not promise.
    std::vector<char16_t> text(bytes / 2);
    if (text.empty()) return;
    std::copy(data, data + text.size() * 2, reinterpret_cast<u8 *>(text.data()));
    const HProfile profile = ProfileCreate();
    ProfileParse(profile, text.data(), static_cast<u32>(text.size()));
    TArray<char16_t> saved;
    ProfileFormat(profile, &saved);
    // The saved text must be readable in turn, and here it meets lists that already exist.
    ProfileParse(profile, saved.Data(), saved.Count());  // replaces every value
    const HProfKeyEnum keys = ProfileEnumKeys(profile, u"");
    while (const char16_t * key = ProfileKeyEnumNext(keys)) {
        // The number readers run on whatever text the input produced, in the section without a
        // name.
        ProfileGetInt(profile, u"", key, 0);
        ProfileGetFloat(profile, u"", key, 0);
    }
    HandleClose(keys);
    HandleClose(profile);
}
