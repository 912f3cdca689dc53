// Decodes texts of the sandbox's archive in several languages.
#include "testlib/texts.h"
#include "qv/const/consttext.h"
#include "sandbox/builder/merged/textkey.h"
#include "testlib/path.h"
#include <filesystem>

// EncodeWithKey overwrites it, so a result must be decoded before the next call. It has room for
// an id of ten codes, five digits of the key and the end.
static CodedChar s_encodedText[16];

// Encodes an encrypted text as servers do: the key follows the text's id.
static const CodedChar * EncodeWithKey(u32 textId) {
    constexpr u64 DIGIT_BASE = 0x7F00;
    TextBuffer id;
    u32 count = TextCodedLen(TextBufferEncode(&id, TextId{textId}));
    MemCopy(s_encodedText, id.Data(), count * sizeof(CodedChar));
    // Five digits, the highest first. Each is 0 to 0x7EFF, and with 0x100 added stays below
    // 0x8000, which leaves the top bit to say that another digit follows. A key of 1 gives 0x8100
    // four times, then 0x0101.
    for (u64 power = DIGIT_BASE * DIGIT_BASE * DIGIT_BASE * DIGIT_BASE; power; power /= DIGIT_BASE)
        s_encodedText[count++] = CodedChar{
            static_cast<char16_t>((TextKey(textId) / power % DIGIT_BASE + 0x100) | (power > 1 ? 0x8000 : 0))};
    s_encodedText[count] = {};
    return s_encodedText;
}

TEST(SandboxTexts, DecodeInAllLanguages) {
    const auto buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    const HArchive archive = FileOpenArchive(ToProgramPath(buildFolder / "sandbox.dat").c_str(),
                                             FILE_OPEN_READ | FILE_OPEN_SHARED_READ);
    ASSERT_TRUE(archive);
    FileSetDefaultArchive(archive);
    TextSetDownloadFunc(nullptr, CONST_TEXTS_PER_FILE);
    for (u32 language = 0; language < TEXT_LANGUAGE_COUNT; ++language)
        if (ConstTextFileIds(language)[0])
            TextSetLanguageFiles(static_cast<TextLanguage>(language), CONST_TEXT_FILES,
                                 ConstTextFileIds(language));

    const auto read = [](const CodedChar * text, TextLanguage language) {
        // Static, so that the lambdas below reach it without a capture.
        static std::string s_text;
        // Tells a text not yet decoded from an empty one, which is the expected result for
        // TEXT_NONE.
        s_text = "(nothing)";
        TextSetLanguage(language);
        TextDecode(
            text, [](void *, const char16_t * result) { s_text = TestTexts::ToUtf8(result); }, nullptr);
        // The result may come after TextDecode has returned, so TextUpdate runs until the callback
        // has replaced the mark.
        EXPECT_TRUE(TestUntil([] {
            TextUpdate(32);
            return s_text != "(nothing)";
        }));
        return s_text;
    };
    EXPECT_EQ(read(TextEncode(TEXT_UNKNOWN), TEXT_ENGLISH), "Unknown");
    EXPECT_EQ(read(TextEncode(TEXT_NEGATIVE, {{TEXT_NUM1, 1234}}), TEXT_SPANISH), "-1.234");
    EXPECT_EQ(read(TextEncode(TEXT_NONE), TEXT_LANGUAGE_17), "");
    EXPECT_EQ(read(TextEncode(TextId{27125}, {{TEXT_CODED1, TextEncode(TextId{26262})},
                                              {TEXT_CODED2, TextEncode(TextId{26234})}}),
                   TEXT_ENGLISH),
              "I am using an Ash Wand and a Round Shield.");
    EXPECT_EQ(read(TextEncode(TextId{27499}), TEXT_RUSSIAN), "#27499");
    EXPECT_EQ(read(EncodeWithKey(99328), TEXT_ENGLISH), "The Sunken Orchard");
    EXPECT_EQ(read(EncodeWithKey(99328), TEXT_GERMAN), "Der versunkene Garten");
    PropDestroyDefault();
    // The archive stops being the default before its handle is closed, so that no file is looked
    // up through a closed handle.
    FileSetDefaultArchive(nullptr);
    HandleClose(archive);
}
