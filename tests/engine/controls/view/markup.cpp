// Markup text: tags, formats, line and image layout, and invalid input.
#include "base/rtl/str.h"
#include "engine/controls/controlharness.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/model/grbuild.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include <cmath>

static constexpr Coord2f UNLIMITED_SIZE = {1000, 1000};

class CtlMarkupTest : public testing::Test {
protected:
    CtlMarkupTest() {
        images.emplace_back(GrMaterialCreateSolid(0xFF00FF00));
        fontHeight = FrameGetFontHeight(harness.control);
        lineStep = fontHeight + 2 * FrameGetPixelSize();
    }
    const CtlMarkupLayout & CalcLayout(const std::u16string & text, const Coord2f & size = UNLIMITED_SIZE) {
        m_text = text;
        markup.Read(m_text, {}, images);
        CtlMarkupCalcLayout(markup, harness.control, size, options, &layout);
        return layout;
    }
    // Returns the text of all lines, with '|' between lines and "(n)" for n empty lines.
    std::string Lines(const std::u16string & text, const Coord2f & size = UNLIMITED_SIZE) {
        std::string result;
        f32 top = 0;
        for (const auto & line : CalcLayout(text, size).lines) {
            const f32 lines = std::round((top - line.rect.y1) / fontHeight * 2) / 2;
            if (lines > 0) result += '|';
            if (lines > 1) result += '(' + std::to_string(lines - 1).substr(0, 3) + ')';
            top = line.rect.y1;
            result.append(line.text.begin(), line.text.end());
        }
        return result;
    }
    const CtlMarkupFormat & Format(const std::u16string & text) {
        return *CalcLayout(text).lines.back().format;
    }
    f32 Width(const char16_t * text) {
        return FrameMeasureText(harness.control, {.text = text, .rect = {0, 0, 1e4f, 1e4f}}).x;
    }

    ControlHarness harness{CtlTextMlProc};
    f32 fontHeight, lineStep;
    CtlMaterials images;
    CtlMarkup markup;
    CtlMarkupBullet bullet;
    CtlMarkupOptions options = {.bullet = &bullet};
    CtlMarkupLayout layout;

private:
    std::u16string m_text;
};

TEST_F(CtlMarkupTest, TagsAndWidthBreakLines) {
    EXPECT_EQ(Lines(u"a<br>b<BR >c"), "a|b|c");
    EXPECT_EQ(Lines(u"a<brx>b<p>c"), "a|(0.5)b|(1.0)c");
    EXPECT_EQ(Lines(u"a\nb <b>c</b>\nd"), "a|b c|d");
    EXPECT_EQ(Lines(u"<quote=3><b>bold<quote></b><br>"), "<b>bold</b><br>");
    EXPECT_EQ(Lines(u"a<li>one</li><li>two</li> more<br>b"), "a|one|two more|b");
    EXPECT_EQ(Lines(u"a<br><li>one"), "a|(1.0)one") << "a list item always begins a new line";
    const f32 threeWords = Width(u"the quick brown");
    EXPECT_EQ(Lines(u"the quick <b>brown</b> fox", {Width(u"the quick"), 1000}), "the quick|brown|fox");
    EXPECT_EQ(Lines(u"the quick brown fox jumps", {threeWords, 1000}), "the quick brown|fox jumps");
    // No line break between a word and the full stop after it.
    EXPECT_EQ(Lines(u"the quick <c=@Quest>brown</c>. Fox", {threeWords, 1000}), "the quick |brown. Fox");
    EXPECT_EQ(Lines(u"<c=@Quest>the quick brown</c>. Fox", {threeWords, 1000}), "the quick|brown. Fox");
    // Nor between a sign, its coloured number and the unit.
    EXPECT_EQ(Lines(u"the quick +<c=@Quest>20</c>% fox", {Width(u"the quick +"), 1000}),
              "the quick|+20% fox");
    EXPECT_EQ(Lines(u"the quick +<c=@Quest>20</c>% fox", {Width(u"the quick +20"), 1000}),
              "the quick|+20% fox");
    EXPECT_EQ(Lines(u"the quick brown fox jumps", {threeWords, lineStep}), "the quick brown");
}

TEST_F(CtlMarkupTest, WordsMoveOnlyIfTheirRestNeedsSpace) {
    const Coord2f size = {Width(u"the quick brown"), 1000};
    // A word that is wider than the text fills its lines.
    EXPECT_EQ(Lines(u"the <b>mmm</b><u>mmm</u><b>mmm</b><u>mmm</u>.", {Width(u"mmmmmmmm"), 1000}),
              "the |mmmmmm|mmmmmm.");
    // Text in a font of another size begins a new line.
    FrameFontRegister({.font = 0, .cell = {8, 14}});
    FrameFontRegister({.font = 1, .cell = {16, 28}});
    FrameTextStyleRegister(1, {.font = 1, .color = 0xFFFFFFFF, .tag = u"Large"});
    EXPECT_EQ(Lines(u"the quick brown<font=$Large>foxes</font>", size), "the quick brown|foxes");
    options.withoutLinks = true;
    EXPECT_EQ(Lines(u"the quick brown<a=1>foxes</a> fox", size), "the quick brown|fox");
}

TEST_F(CtlMarkupTest, FormatAppliesUntilTagIsClosed) {
    EXPECT_EQ(Format(u"<b><u>x").fontFlags, GR_FONT_BOLD | GR_FONT_UNDERLINE);
    EXPECT_EQ(Format(u"<b><u>x</b>y").fontFlags, GR_FONT_UNDERLINE);
    EXPECT_EQ(Format(u"</i></b>x").fontFlags, 0u);
    EXPECT_EQ(Format(u"<c=@itemrare>x").color, 0xFFFFD24Fu);
    EXPECT_EQ(Format(u"<c=#32F00d>x").color, 0xFF32F00Du);
    EXPECT_EQ(Format(u"<c=0x80123456>x").color, 0x80123456u);
    EXPECT_EQ(Format(u"<c=@ItemCommon>x").color, 0xFFFFFFFFu);
    EXPECT_EQ(Format(u"<c=@Nothing>x").color, 0u);
    EXPECT_EQ(Format(u"<c=#32F0>x").color, 0u);

    const CtlMarkupFormat link = Format(u"<a=7 color=#102030 text=\"say > hi\">x");
    EXPECT_TRUE(link.isLink && link.linkId == 7 && link.linkParam == u"say > hi");
    EXPECT_EQ(link.linkColor, 0xFF102030u);
    EXPECT_EQ(link.linkHoverColor, 0xFF2E3E4Eu);
    EXPECT_EQ(Format(u"<a text=join >x").linkParam, u"join ");
    EXPECT_EQ(Format(u"<a>x").linkId, ~0u);
    EXPECT_EQ(Format(u"<a=7>x</a>y").isLink, false);
}

TEST_F(CtlMarkupTest, TextFlowsAroundImages) {
    const f32 imageHeight = 2 * lineStep;
    char16_t tag[64];
    const auto imageTag = [&](const char16_t * attributes) {
        StrPrintf(tag, 64, u"<img=0 size=(50,%u)%s>", static_cast<u32>(imageHeight), attributes);
        return std::u16string(tag);
    };
    const f32 width = 50 + Width(u"one two");
    EXPECT_EQ(Lines(imageTag(u"") + u"one two three four five six", {width, 1000}),
              "one two|three|four five six");
    EXPECT_EQ(layout.lines[0].rect.x0, 50);
    EXPECT_EQ(layout.lines[2].rect.x0, 0);
    EXPECT_EQ(Lines(imageTag(u" halign=right") + u"one two three four five six", {width, 1000}),
              "one two|three|four five six");
    EXPECT_EQ(layout.images[0].rect.x1, width);
    EXPECT_EQ(layout.lines[0].rect.x0, 0);
    CalcLayout(imageTag(u" textFlow=0") + u"one two three four five six", {width, 1000});
    EXPECT_EQ(layout.lines.back().rect.x0, 50);
    for (const char16_t * attributes : {u" halign=center", u" consumeV=1"}) {
        CalcLayout(imageTag(attributes) + u"one", {width, 1000});
        EXPECT_LE(layout.lines[0].rect.y1, -imageHeight + 1);
        EXPECT_EQ(layout.lines[0].rect.x0, 0);
    }
    CalcLayout(u"text" + imageTag(u""));
    EXPECT_LT(layout.images[0].rect.y1, layout.lines[0].rect.y0);
    CalcLayout(u"text<br>" + imageTag(u""));
    EXPECT_NEAR(layout.images[0].rect.y1, -fontHeight - lineStep, 1) << "one empty line above the image";

    // The measured width is that of the content, whatever its alignment.
    EXPECT_EQ(CalcLayout(imageTag(u" halign=right"), {1e5f, 1e5f}).size.x, 50);
    EXPECT_EQ(CalcLayout(u"<indent>x", {1e5f, 1e5f}).size.x, 3 * fontHeight + Width(u"x"));
}

TEST_F(CtlMarkupTest, InvalidTagsAreLogged) {
    constexpr struct {
        const char16_t * text;
        const char * message;
    } CASES[] = {
        {u"<i>", "Invalid tag name"},
        {u"<blink>", "Invalid parameter name"},
        {u"<c=@Nothing>", "Invalid color"},
        {u"<quote=x>", "Invalid unsigned integer"},
        {u"<a=1,200>", "unexpected digit separator"},
        {u"<img halign=top>", "Unknown alignment name"},
        {u"<img=0>", "placement size"},
        {u"<img size=(1,1)>", "Either the image index or file ID"},
        {u"<img=1 size=(1,1)>", "is 1, but only 1 image filenames"},
        {u"<img fileId=4294967295 size=(1,1)>", "file ID 4294967295 does not exist"},
        {u"<img=0 size=(0,1)>", "greater than zero"},
        {u"<img=0 size=(9999999,1)>", "greater than zero"},
        {u"<img=0 size=1,1>", "left parenthesis"},
        {u"<img=0 size=(1 1)>", "delimeter"},
        {u"<img=0 size=(1)>", "delimeter"},
        {u"<a=1 =2>", "Redundant tag parameter"},
    };
    for (const auto & testCase : CASES) {
        LogCapture log;
        CalcLayout(std::u16string(testCase.text) + u"x");
        EXPECT_NE(log.Take().find(testCase.message), std::string::npos) << testCase.message;
        EXPECT_TRUE(layout.images.empty());
        EXPECT_EQ(layout.lines.size(), 1u) << testCase.message;
    }
}

TEST_F(CtlMarkupTest, ImageWithoutFileIsSkipped) {
    LogCapture log;
    EXPECT_EQ(Lines(u"one<img fileId=0 size=(9,9)> two"), "one two");
    EXPECT_EQ(log.Take(), "");
}

// Any text must give a finite layout that contains no character twice.
FUZZ_TARGET(MarkupPlace) {
    static ControlHarness s_harness(CtlTextMlProc);
    static CtlMaterials s_images;
    if (s_images.empty()) s_images.emplace_back(GrMaterialCreateSolid(0xFF00FF00));
    if (bytes < 2) return;
    std::u16string text(data + 2, data + bytes);
    std::erase(text, u'\0');
    CtlMarkup markup;
    CtlMarkupLayout layout;
    markup.Read(text, {}, s_images);
    CtlMarkupCalcLayout(markup, s_harness.control,
                        {static_cast<f32>(data[0] * 4), static_cast<f32>(data[1] * 8)}, {}, &layout);
    ASSERT_TRUE(std::isfinite(layout.size.x) && std::isfinite(layout.size.y));
    ASSERT_LE(layout.images.size(), 256u);
    usize chars = 0;
    for (const auto & line : layout.lines) chars += line.text.size();
    ASSERT_LE(chars, text.size());
}
