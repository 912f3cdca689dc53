// Line breaking and alignment of text.
#include "drawnframes.h"
#include "engine/gr/fnt/grfont.h"
#include <cmath>
#include <string>

// Lays out strings in the root frame and compares the resulting lines with expected breaks and
// positions. Widths are measured with the same font as the layout, so the break cases need no
// pixel numbers. The root's id is read after the base class has set up, because the root has to
// exist by then. The last test registers fonts of its own and checks which one stands in for a
// missing one.
class FrameTextTest : public DrawnFrameTest {
protected:
    FrameTextTest() : DrawnFrameTest({1024, 768}) {}

    void SetUp() override {
        DrawnFrameTest::SetUp();
        frame = FrameRoot()->id;
    }
    // The returned lines still point into `text`, so a caller that passes a temporary string may
    // use the rectangles afterwards, but not the characters.
    std::vector<FrameTextLine> Lines(const std::u16string & text, const Rect2f & rect,
                                     FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN) {
        TArray<FrameTextLine> lines;
        FrameTextLayoutParams params = {.lines = &lines};
        FrameTextLayout(frame, {.text = text.c_str(), .rect = rect, .layout = layout}, &params, nullptr);
        return {lines.begin(), lines.end()};
    }
    std::u16string BreakLines(const std::u16string & text, f32 width,
                              FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN) {
        std::u16string drawn;
        // `chars` leaves out what is dropped at a break, while `consumedChars` includes it, so the
        // space in "Hello world" does not show up in "Hello|world|".
        for (const FrameTextLine & line : Lines(text, {0, 0, width, 2000}, layout))
            drawn += std::u16string(line.text, line.chars) + u'|';
        return drawn;
    }
    f32 Width(const std::u16string & text) {
        return FrameMeasureText(frame, {.text = text.c_str(), .rect = {0, 0, 9999, 9999}}).x;
    }

    FrameId frame = FRAME_NONE;
};

TEST_F(FrameTextTest, LinesBreakWhereScriptAllows) {
    // In the case with the comma, three characters fit, but the comma would come fourth and may
    // not begin a line, so the third character moves down with it. In "mmm  mmmm" one space
    // vanishes at the break, the other begins the next line, and the word is split because it is
    // wider than a line.
    struct {
        const char16_t * text;
        const char16_t * widest;  // this text determines the width
        const char16_t * lines;
    } const CASES[] = {
        {u"Hello world", u"Hello worl", u"Hello|world|"},
        {u"Hello world", u"Hello world", u"Hello world|"},
        {u"one\ntwo three", u"one two three four", u"one|two three|"},
        {u"one (\ntwo", u"one two three", u"one (|two|"},
        {u"Incomprehensible", u"Incompre", u"Incompre|hensible|"},
        {u"go   on", u"go  ", u"go|on|"},
        {u"mmm  mmmm", u"mmm", u"mmm| mm|mm|"},  // without an empty line between them
        // CJK characters can be separated, but a comma does not begin a line, and a bracket does not end one.
        {u"\u6F22\u5B57\u6F22\u5B57", u"\u6F22\u5B57\u6F22", u"\u6F22\u5B57\u6F22|\u5B57|"},
        {u"\u6F22\u5B57\u6F22\u3001\u5B57", u"\u6F22\u5B57\u6F22", u"\u6F22\u5B57|\u6F22\u3001\u5B57|"},
        {u"\u6F22\u5B57\u300C\u6F22", u"\u6F22\u5B57\u300C", u"\u6F22\u5B57|\u300C\u6F22|"},
        {u"\u6F22(\u5B57", u"\u6F22(", u"\u6F22|(\u5B57|"},
        {u"", u"wide", u""},
    };
    for (const auto & entry : CASES) EXPECT_EQ(BreakLines(entry.text, Width(entry.widest)), entry.lines);
    EXPECT_EQ(BreakLines(u"Hello world", Width(u"Hello wo"), FRAME_TEXT_SINGLE_LINE), u"Hello wo|");
    EXPECT_EQ(BreakLines(u"Hello", 0), u"|");  // must not loop forever
    // Right and top lie below left and bottom here; the first line is still returned, and the
    // other two are dropped.
    EXPECT_EQ(Lines(u"a\nb\nc", {9, 9, 0, 0}).size(), 1u);
}

// Random texts without words that are longer than a line. Each line is as long as possible, and no character is lost.
TEST_F(FrameTextTest, LinesAreAsLongAsPossible) {
    TestRandom random;
    // A word has at most four random characters and an "e", so even four wide ones fit and no word
    // has to be split.
    const f32 minWidth = Width(u"\u3042\u3042\u3042\u3042 e");
    for (u32 run = 0; run < 200; ++run) {
        std::u16string text;
        for (u32 i = 1 + random.Below(50); i; --i) {
            for (u32 count = random.Below(5); count; --count)
                text += u"etaoin ( ,-\n\u3042\u3001\u300C"[random.Below(15)];
            text += u"e ";
        }
        const f32 width = minWidth + 100 * random.Unit();
        const std::vector<FrameTextLine> lines = Lines(text, {0, 0, width, 99999});
        const char16_t * at = text.c_str();
        for (usize i = 0; i < lines.size(); ++i) {
            const FrameTextLine & line = lines[i];
            // Comparing addresses shows that the line starts exactly where the previous one
            // stopped consuming.
            ASSERT_EQ(line.text, at);
            ASSERT_GT(line.consumedChars, 0u);
            ASSERT_LE(Width({line.text, line.chars}), width + 1);
            at += line.consumedChars;
            // A line that ends in a newline and the last line may be short. Reading at[-1] is
            // valid because the line consumed at least one character.
            if (at[-1] == u'\n' || i + 1 == lines.size()) continue;
            ASSERT_GT(Width({line.text, line.consumedChars + lines[i + 1].consumedChars}), width - 1)
                << "the next line fits too";
        }
        ASSERT_EQ(*at, u'\0');
    }
}

TEST_F(FrameTextTest, LinesFollowAlignment) {
    // Lines are two units apart and y grows upwards, so later lines get smaller values.
    const f32 height = FrameGetFontHeight(frame), step = height + 2;
    const auto bottoms = [&](FrameTextLayoutFlags layout) {
        std::vector<f32> y;
        for (const FrameTextLine & line : Lines(u"a\nb\nc", {10, 100, 210, 300}, layout))
            y.push_back(line.rect.y0);
        return y;
    };
    EXPECT_EQ(bottoms(FRAME_TEXT_PLAIN),
              (std::vector{300 - height, 300 - height - step, 300 - height - 2 * step}));
    EXPECT_EQ(bottoms(FRAME_TEXT_BOTTOM), (std::vector{100 + 2 * step, 100 + step, 100.0f}));
    // The block of three lines and two gaps is 3 * step - 2 high and centred on 200. With a height
    // of 20 that is 64, so the bottoms are 212, 190 and 168.
    const f32 middle = std::nearbyint(200 + (3 * step - 2) / 2 - height);
    EXPECT_EQ(bottoms(FRAME_TEXT_MIDDLE), (std::vector{middle, middle - step, middle - 2 * step}));

    const f32 width = Width(u"word");
    EXPECT_EQ(Lines(u"word", {10, 0, 210, 50})[0].rect.x0, 10);
    EXPECT_NEAR(Lines(u"word", {10, 0, 210, 50}, FRAME_TEXT_RIGHT)[0].rect.x1, 210, 0.51f);
    EXPECT_NEAR(Lines(u"word", {10, 0, 210, 50}, FRAME_TEXT_CENTRE)[0].rect.x0, 110 - width / 2, 0.51f);

    // The second text continues where the first one ended.
    Coord2f pen = {};
    TArray<FrameTextLine> lines;
    // Both calls share `params`, so the lines accumulate and the pen carries over. "green" still
    // fits behind "red and ", which makes three lines: "red and ", "green" and "and blue".
    FrameTextLayoutParams params = {.lines = &lines, .pen = &pen};
    const f32 lineWidth = Width(u"red and green");
    for (const char16_t * text : {u"red and ", u"green and blue"})
        FrameTextLayout(frame, {.text = text, .rect = {0, 0, lineWidth + 3, 500}}, &params, nullptr);
    ASSERT_EQ(lines.Count(), 3u);
    EXPECT_NEAR(lines[1].rect.x0, lines[0].rect.x1, 0.51f);
    EXPECT_EQ(lines[1].rect.y0, lines[0].rect.y0);
    EXPECT_EQ(lines[2].rect.x0, 0);
    EXPECT_EQ(pen.y, lines[2].rect.y0 - lines[0].rect.y0);
}

TEST_F(FrameTextTest, MissingFontIsReplacedByNearest) {
    const auto add = [](u32 language, u32 sizeClass, u32 font, u32 height) {
        FrameFontRegister(
            {.language = language, .sizeClass = sizeClass, .font = font, .cell = {height, height}});
    };
    // The heights encode the key: 43 is language 1, size class 0, font 3. Font 2 stays
    // unregistered.
    for (const u32 font : {0u, 1u, 3u}) {
        add(0, 0, font, 20 + font);
        add(0, 1, font, 30 + font);
        add(1, 0, font, 40 + font);
    }
    // The second registration of a key is reported and changes nothing: the first case still
    // expects 21, not 99.
    EXPECT_VERIFY(add(0, 0, 1, 99));
    // Font 2 falls back to 1 and font 9 to 3. Size class 5 falls back to 1, and -1 to 0, though
    // with a scale of its own, 0.9. Language 3 falls back to 0.
    struct {
        u32 language;
        i32 sizeClass;
        u32 font;
        f32 height, scale;
    } const CASES[] = {{0, 0, 1, 21, 1},    {0, 0, 2, 21, 1},     {0, 0, 9, 23, 1}, {0, 1, 0, 30, 1.5f},
                       {0, 5, 0, 30, 1.5f}, {0, -1, 0, 20, 0.9f}, {1, 0, 3, 43, 2}, {3, 0, 3, 23, 1}};
    for (const auto & entry : CASES) {
        FrameFontSetLanguageSet(entry.language);
        FrameFontSetScale(entry.sizeClass);
        EXPECT_EQ(FrameFontGet(entry.font).height, entry.height)
            << entry.language << ' ' << entry.sizeClass << ' ' << entry.font;
        EXPECT_NE(FrameFontGet(entry.font).handle, nullptr);
        EXPECT_FLOAT_EQ(FrameFontGetScale(), entry.scale);
    }
    // Language and scale belong to no frame, so the values of the last case would otherwise remain
    // set.
    FrameFontSetLanguageSet(0);
    FrameFontSetScale(0);
}
