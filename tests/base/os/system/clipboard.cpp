#include "base/os/system/clipboard.h"
#include "base/rtl/array.h"
#include "testlib/screen.h"
#include <cstdlib>

TEST(Clipboard, TruncatesLongText) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    OsClipboardSetText(u"caf\u00E9 \U0001F600");
    struct Case {
        u32 maxChars;
        std::u16string text;
    } cases[] = {{1, u""},
                 {4, u"caf"},
                 {7, u"caf\u00E9 "},
                 {8, u"caf\u00E9 \U0001F600"},
                 {100, u"caf\u00E9 \U0001F600"}};
    for (const Case & c : cases) {
        TArray<char16_t> text;
        EXPECT_EQ(OsClipboardGetText(c.maxChars, &text), c.text) << c.maxChars;
        EXPECT_EQ(text.Count(), c.text.size() + 1);
    }
    OsClipboardSetText(u"");
    TArray<char16_t> text;
    EXPECT_EQ(OsClipboardGetText(10, &text), std::u16string());
    EXPECT_EQ(text.Count(), 1u);
}

// Another program reads our text, and we read its text.
TEST(Clipboard, ExchangesTextWithOtherPrograms) {
    static constexpr char16_t OURS[] = u"caf\u00E9 \U0001F600\nline";
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    const TestFolder folder;
    const std::string file = folder.File("text"), tool = "timeout 60 xclip -selection clipboard ";
    OsClipboardSetText(OURS);
    ASSERT_EQ(std::system((tool + "-o > " + file).c_str()), 0);
    const std::vector<u8> savedText = TestReadFile(file);
    EXPECT_EQ(std::string(savedText.begin(), savedText.end()), "caf\u00E9 \U0001F600\nline");

    std::string theirs;
    while (theirs.size() < 100000) theirs += "\u4EEE\u540D ";
    TestWriteFile(file, theirs.data(), theirs.size());
    // xclip keeps running until another program owns the clipboard.
    ASSERT_EQ(std::system((tool + "-quiet -i " + file + " >/dev/null 2>&1 &").c_str()), 0);
    std::u16string clipboardText;
    EXPECT_TRUE(TestUntil([&] {
        TArray<char16_t> text;
        clipboardText = OsClipboardGetText(~0u, &text);
        return clipboardText != OURS;
    }));
    OsClipboardSetText(u"");
    ASSERT_EQ(clipboardText.size(), theirs.size() / 7 * 3);
    EXPECT_EQ(clipboardText.substr(clipboardText.size() - 3), u"\u4EEE\u540D ");
}
