#include "host/media/builtinfont.h"
#include "testlib/test.h"
#include <algorithm>

// Text is clipped to its field, and wide letters take more space than narrow ones.
TEST(HostFont, TextIsClippedToField) {
    const u32 width = 60, height = 16, pitch = 64;
    std::vector<u8> field(pitch * (height + 2), 7);
    auto measureColumns = [&](const char16_t * text) {
        for (u32 y = 0; y < height; y++) std::fill_n(&field[(y + 1) * pitch], width, u8{0});
        HostTextDraw(text, height, &field[pitch], width, pitch);
        u32 lastWidth = 0;
        for (u32 y = 0; y < height; y++)
            for (u32 x = 0; x < width; x++)
                if (field[(y + 1) * pitch + x]) lastWidth = std::max(lastWidth, x + 1);
        return lastWidth;
    };
    EXPECT_EQ(measureColumns(u""), 0u);
    EXPECT_LT(measureColumns(u"ill"), measureColumns(u"MWM"));
    EXPECT_EQ(measureColumns(u"A long line that is cut at the end \u00C4\u01B5\u3042\uFFFF"), width);
    for (u32 x = 0; x < pitch; x++) EXPECT_TRUE(field[x] == 7 && field[(height + 1) * pitch + x] == 7);
    for (u32 y = 0; y < height; y++) EXPECT_EQ(field[(y + 1) * pitch + width], 7);
}

// Glyphs that the monospaced font lacks are drawn with another font, in that font's width.
TEST(HostFont, MissingCharactersUseSystemFonts) {
    const HostFont font = {HOST_FONT_MONO, 20};
    const auto draw = [&](const char16_t * text) {
        std::vector<u8> field(40 * 30);
        HostFontDraw(font, text, 1, 5, 22, {field.data(), 40, 30, 40});
        return field;
    };
    const std::vector<u8> unknown = draw(u"\uE123");
    EXPECT_NE(draw(u"\u05D0"), unknown);
    EXPECT_NE(draw(u"\u05D0"), draw(u"\u05D1"));
    EXPECT_NE(draw(u"\u02EF"), unknown);  // only exists in the system's serif font
    EXPECT_NE(HostFontGetWidth(font, u"\u05D0", 1), HostFontGetWidth(font, u"a", 1));
    EXPECT_EQ(HostFontGetWidth(font, u"ab\u05D0", 3),
              2 * HostFontGetWidth(font, u"a", 1) + HostFontGetWidth(font, u"\u05D0", 1));
}
