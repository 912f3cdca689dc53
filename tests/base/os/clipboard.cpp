/*
 * Puts text on the clipboard and reads it back with different limits.
 */
#include "base/os/clipboard.h"
#include "base/rtl/array.h"
#include "testlib/test.h"
#include <cstdlib>

TEST(Clipboard, CutsWhatIsTooLong) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    OsClipboardSetText(u"caf\u00E9 \U0001F600");
    struct Case {
        // Counts UTF-16 units including the final null: the full text has 5 units, 2 for the emoji
        // and the null, so 8 is just enough.
        u32            maxChars;
        std::u16string text;
    } cases[] = {{1, u""}, {4, u"caf"}, {8, u"caf\u00E9 \U0001F600"}, {100, u"caf\u00E9 \U0001F600"}};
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
