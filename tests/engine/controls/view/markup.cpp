// Marked-up text: where its words and pictures lie, what its tags mean, and that no text does harm.
#include "base/rtl/str.h"
#include "engine/controls/hand.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/model/grbuild.h"
#include "testlib/fuzz.h"
#include "testlib/loglines.h"
#include <cmath>

static constexpr Coord2f ROOMY = {1000, 1000};

class Markup : public testing::Test {
protected:
    Markup() {
        pictures.emplace_back(GrMaterialCreateSolid(0xFF00FF00));
        height = FrameGetFontHeight(hand.control);
        step = height + 2 * FrameGetPixelSize();
    }
    const CtlMarkupLayout & Place(const std::u16string & text, const Coord2f & size = ROOMY) {
        m_text = text;
        markup.Read(m_text, {}, pictures);
        CtlMarkupCalcLayout(markup, hand.control, size, {.bullet = &bullet}, &places);
        return places;
    }
    // What stands on each line, with '|' between lines and "(n)" where n lines are left free.
    std::string Lines(const std::u16string & text, const Coord2f & size = ROOMY) {
        std::string result;
        f32 top = 0;
        for (const auto & line : Place(text, size).lines) {
            const f32 lines = std::round((top - line.rect.y1) / height * 2) / 2;
            if (lines > 0) result += '|';
            if (lines > 1) result += '(' + std::to_string(lines - 1).substr(0, 3) + ')';
            top = line.rect.y1;
            result.append(line.text.begin(), line.text.end());
        }
        return result;
    }
    const CtlMarkupFormat & Format(const std::u16string & text) { return *Place(text).lines.back().format; }
    f32 Width(const char16_t * text) {
        return FrameMeasureText(hand.control, {.text = text, .rect = {0, 0, 1e4f, 1e4f}}).x;
    }

    Hand hand{CtlTextMlProc};
    f32 height, step;
    CtlMaterials pictures;
    CtlMarkup markup;
    CtlMarkupBullet bullet;
    CtlMarkupLayout places;

private:
    std::u16string m_text;
};

TEST_F(Markup, BreaksLines) {
    EXPECT_EQ(Lines(u"a<br>b<BR >c"), "a|b|c");
    EXPECT_EQ(Lines(u"a<brx>b<p>c"), "a|(0.5)b|(1.0)c");
    EXPECT_EQ(Lines(u"a\nb <b>c</b>\nd"), "a|b c|d");
    EXPECT_EQ(Lines(u"<quote=3><b>bold<quote></b><br>"), "<b>bold</b><br>");
    EXPECT_EQ(Lines(u"a<li>one</li><li>two</li> more<br>b"), "a|one|two more|b");
    EXPECT_EQ(Lines(u"a<br><li>one"), "a|(1.0)one") << "an item begins a line, whatever stands there";
    const f32 narrow = Width(u"the quick brown");
    EXPECT_EQ(Lines(u"the quick <b>brown</b> fox", {Width(u"the quick"), 1000}), "the quick|brown|fox");
    EXPECT_EQ(Lines(u"the quick brown fox jumps", {narrow, 1000}), "the quick brown|fox jumps");
    // A full stop stays with its word.
    EXPECT_EQ(Lines(u"the quick <c=@Quest>brown</c>. Fox", {narrow, 1000}), "the quick |brown. Fox");
    EXPECT_EQ(Lines(u"<c=@Quest>the quick brown</c>. Fox", {narrow, 1000}), "the quick|brown. Fox");
    EXPECT_EQ(Lines(u"the quick brown fox jumps", {narrow, step}), "the quick brown");
}

TEST_F(Markup, KeepsFormatsWhileTagsAreOpen) {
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
    EXPECT_TRUE(link.isLink && link.linkId == 7 && link.linkText == u"say > hi");
    EXPECT_EQ(link.linkColor, 0xFF102030u);
    EXPECT_EQ(link.linkHoverColor, 0xFF2E3E4Eu);
    EXPECT_EQ(Format(u"<a text=join >x").linkText, u"join ");
    EXPECT_EQ(Format(u"<a>x").linkId, ~0u);
    EXPECT_EQ(Format(u"<a=7>x</a>y").isLink, false);
}

TEST_F(Markup, SetsTextBesidePictures) {
    const f32 side = 2 * step;
    char16_t tag[64];
    const auto picture = [&](const char16_t * more) {
        StrPrintf(tag, 64, u"<img=0 size=(50,%u)%s>", static_cast<u32>(side), more);
        return std::u16string(tag);
    };
    const f32 room = 50 + Width(u"one two");
    EXPECT_EQ(Lines(picture(u"") + u"one two three four five six", {room, 1000}),
              "one two|three|four five six");
    EXPECT_EQ(places.lines[0].rect.x0, 50);
    EXPECT_EQ(places.lines[2].rect.x0, 0);
    EXPECT_EQ(Lines(picture(u" halign=right") + u"one two three four five six", {room, 1000}),
              "one two|three|four five six");
    EXPECT_EQ(places.images[0].rect.x1, room);
    EXPECT_EQ(places.lines[0].rect.x0, 0);
    Place(picture(u" textFlow=0") + u"one two three four five six", {room, 1000});
    EXPECT_EQ(places.lines.back().rect.x0, 50);
    for (const char16_t * alone : {u" halign=center", u" consumeV=1"}) {
        Place(picture(alone) + u"one", {room, 1000});
        EXPECT_LE(places.lines[0].rect.y1, -side + 1);
        EXPECT_EQ(places.lines[0].rect.x0, 0);
    }
    Place(u"text" + picture(u""));
    EXPECT_LT(places.images[0].rect.y1, places.lines[0].rect.y0);
    Place(u"text<br>" + picture(u""));
    EXPECT_NEAR(places.images[0].rect.y1, -height - step, 1) << "a free line";

    // As wide as what is in it, wherever that stands.
    EXPECT_EQ(Place(picture(u" halign=right"), {1e5f, 1e5f}).size.x, 50);
    EXPECT_EQ(Place(u"<indent>x", {1e5f, 1e5f}).size.x, 3 * height + Width(u"x"));
}

TEST_F(Markup, NamesWhatIsWrong) {
    constexpr struct {
        const char16_t * text;
        const char * complaint;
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
    for (const auto & each : CASES) {
        LogCapture log;
        Place(std::u16string(each.text) + u"x");
        EXPECT_NE(log.Take().find(each.complaint), std::string::npos) << each.complaint;
        EXPECT_TRUE(places.images.empty());
        EXPECT_EQ(places.lines.size(), 1u) << each.complaint;
    }
}

// Whatever is written is placed, and nothing twice.
FUZZ_TARGET(MarkupPlace) {
    static Hand s_hand(CtlTextMlProc);
    static CtlMaterials s_pictures;
    if (s_pictures.empty()) s_pictures.emplace_back(GrMaterialCreateSolid(0xFF00FF00));
    if (bytes < 2) return;
    std::u16string text(data + 2, data + bytes);
    std::erase(text, u'\0');
    CtlMarkup markup;
    CtlMarkupLayout places;
    markup.Read(text, {}, s_pictures);
    CtlMarkupCalcLayout(markup, s_hand.control,
                        {static_cast<f32>(data[0] * 4), static_cast<f32>(data[1] * 8)}, {}, &places);
    ASSERT_TRUE(std::isfinite(places.size.x) && std::isfinite(places.size.y));
    ASSERT_LE(places.images.size(), 256u);
    usize chars = 0;
    for (const auto & line : places.lines) chars += line.text.size();
    ASSERT_LE(chars, text.size());
}
