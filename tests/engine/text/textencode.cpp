#include "base/rtl/str.h"
#include "engine/text/text.h"
#include "engine/text/textwords.h"
#include "testlib/test.h"
#include <string>

using Words = std::u16string;

static const char16_t * GetWords(const CodedChar * text) { return reinterpret_cast<const char16_t *>(text); }
static Words ToWords(const CodedChar * text) { return Words(GetWords(text), TextCodedLen(text)); }

static constexpr TextId SENTENCE{5};
static constexpr TextId OTHER{32512};

TEST(TextEncode, EncodesExpectedWords) {
    const CodedChar * inner = TextEncode(TextId{6});
    const struct {
        const CodedChar * text;
        Words words;
    } cases[] = {
        {TextEncode(TextId{0}), u"\x100"},
        {TextEncode(TextId{32511}), u"\x7FFF"},
        {TextEncode(OTHER), u"\x8101\x100"},
        {TextEncode(TextId{100000}), u"\x8103\x0AA0"},
        {TextEncode(TextId{1057030144}), u"\x8101\x8100\x100"},
        {TextEncode(TextId{0xFFFFFFFF}), u"\x8104\x8908\x08FF"},
        {TextEncode(SENTENCE, {{TEXT_NUM1, 7}, {TEXT_AGENT3, 0}}), u"\x105\x101\x107\x10F\x100"},
        {TextEncode(SENTENCE, {{TEXT_STR1, u"a[b]"}}), u"\x105\x107"
                                                       u"a\\[b\\]\1"},
        {TextEncode(SENTENCE, {{TEXT_STR1, u"\1\x0101\x0D\nx"}, {TEXT_STR2, nullptr}}),
         u"\x105\x107\x101\nx\1\x108\1"},
        {TextEncode(SENTENCE, {{TEXT_CODED1, inner}, {TEXT_CODED2, nullptr}}), u"\x105\x10A\x106\1\x10B\1"},
        {TextAppend(inner, SENTENCE), u"\x106\2\x105"},
        {TextAppend(nullptr, SENTENCE), u"\x105"},
        {TextConcat(inner, inner), u"\x106\2\x106"},
        {TextConcat(nullptr, inner), u"\x106"},
        {TextConcat(inner, nullptr), u"\x106"},
        {TextEncodeFromCoded(TextValidateCoded(u"\x105\x8100\x109\x101\x102"), {{TEXT_NUM1, 7}}),
         u"\x105\x8100\x109\x101\x107"},
    };
    for (const auto & testCase : cases) {
        EXPECT_EQ(ToWords(testCase.text), testCase.words);
        EXPECT_TRUE(TextValidateCoded(GetWords(testCase.text)));
    }
    EXPECT_EQ(TextConcat(nullptr, nullptr), nullptr);

    TextBuffer buffer;  // a buffer may be an argument of its own change
    TextBufferEncode(&buffer, SENTENCE);
    TextBufferAppend(&buffer, TextId{7}, {{TEXT_CODED1, buffer.Data()}});
    TextBufferAppendCoded(&buffer, buffer.Data());
    EXPECT_EQ(ToWords(buffer.Data()), u"\x105\2\x107\x10A\x105\1\2\x105\2\x107\x10A\x105\1");
    EXPECT_TRUE(TextIsSame(TextBufferSet(&buffer, inner), inner));
    EXPECT_EQ(TextBufferSet(&buffer, nullptr), nullptr);
    EXPECT_TRUE(buffer.IsEmpty());
}

TEST(TextEncode, ValuesRoundTrip) {
    TestRandom random;
    for (u32 i = 0; i < 10000; ++i) {
        const u32 value = static_cast<u32>(random.Next()) >> random.Below(32);
        const char16_t * cursor = GetWords(TextEncode(TextId{value}));
        ASSERT_EQ(TextReadValue(&cursor), value);
        ASSERT_EQ(*cursor, WORD_END);
        if (i % 1000 == 0) TextBufferRecycle();
    }
}

TEST(TextEncode, ValidationRejectsMalformedText) {
    std::u16string tooDeep, tooLong;
    for (u32 i = 0; i < 33; ++i) tooDeep += u"\x105\x10A";
    tooDeep += u"\x105" + std::u16string(33, 1);
    for (u32 i = 0; i < 70000; ++i) tooLong += u"\x105\2";
    tooLong += u"\x105";
    const Words invalidTexts[] = {u"",
                                  u"abc",
                                  u"\3abc\1",          // starts with a literal
                                  u"\x105\1",          // has the end mark of a nested text
                                  u"\x105\2",          // nothing follows the separator
                                  u"\x105\x110\x101",  // no such parameter
                                  u"\x105\x101",       // parameter without a value
                                  u"\x105\x107"
                                  u"abc",              // missing end mark
                                  u"\x105\x107\t\1",   // a control character
                                  u"\x105\x10A\x106",  // missing end mark
                                  u"\x8105",           // incomplete number
                                  tooDeep,
                                  tooLong};
    for (const Words & words : invalidTexts) EXPECT_FALSE(TextValidateCoded(words.c_str())) << words.size();
    EXPECT_FALSE(TextValidateCoded(nullptr));
    for (const Words & words :
         {Words(u"\x105\x10A\1"), Words(u"\x105\3abc\1\2\x105"), tooDeep.substr(2, tooDeep.size() - 3)})
        EXPECT_TRUE(TextValidateCoded(words.c_str())) << words.size();

    TextBuffer buffer;  // must stay valid when nested too deeply
    TextBufferEncode(&buffer, SENTENCE);
    EXPECT_VERIFY(for (u32 i = 0; i < 40; ++i)
                      TextBufferEncode(&buffer, SENTENCE, {{TEXT_CODED1, buffer.Data()}}));
    EXPECT_TRUE(TextValidateCoded(GetWords(buffer.Data())));
}

TEST(TextEncode, ProtectedSentencesEncodeAsEmpty) {
    const u32 bits[] = {1u << 5, 0};
    TextSetSecurity(64, bits);
    EXPECT_EQ(ToWords(TextEncode(SENTENCE)), u"\x100");
    EXPECT_EQ(ToWords(TextEncode(TextId{6})), u"\x106");
    EXPECT_EQ(ToWords(TextEncode(TextId{69})), u"\x145");  // beyond the protection table
    TextSetSecurity(0, nullptr);
}

TEST(TextEncode, SubstitutesNamesForAgents) {
    const CodedChar * name = TextEncode(TextId{6}, {{TEXT_AGENT1, 1}});
    const CodedChar * text = TextEncode(
        SENTENCE,
        {{TEXT_AGENT1, 40}, {TEXT_NUM1, 40}, {TEXT_CODED3, name}, {TEXT_AGENT2, 41}, {TEXT_STR3, u"x"}});
    const auto getName = [](u32 agent) -> const CodedChar * {
        return agent == 41 ? nullptr : TextEncode(TextId{agent});
    };
    EXPECT_EQ(ToWords(TextSubstituteParams(text, TEXT_AGENT1, TEXT_AGENT3, getName)),
              u"\x105\x10A\x128\1\x101\x128\x10C\x106\x10A\x101\1\1\x108\1\x109x\1");
    EXPECT_EQ(TextSubstituteParams(nullptr, TEXT_AGENT1, TEXT_AGENT3, getName), nullptr);
    EXPECT_VERIFY(TextSubstituteParams(text, TEXT_NUM1, TEXT_NUM4, getName));
}
