// The control for marked-up texts: links, texts that the parent rewrites, and what it shows.
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/hand.h"
#include "engine/controls/view/ctltextml.h"

class TextMl : public testing::Test {
protected:
    void Make(u32 styles = 0, const Coord2f & size = {400, 100}) {
        text = hand.Add(CtlTextMlProc, styles, nullptr, size);
    }
    void Say(const char16_t * words) {  // as if they were decoded just now
        FrameSend<FrameMsgDecodedText>(FrameFind(text), {0, words});
        if (FrameIsValid(text)) hand.bench.Step();
    }
    std::vector<FrameId> Pieces() const {
        std::vector<FrameId> pieces;
        for (const FrameId piece : FrameGetChildren(text)) pieces.push_back(piece);
        return pieces;
    }

    Hand hand{CtlTextMlProc};
    FrameId text = FRAME_NONE;
};

TEST_F(TextMl, AllPiecesOfALinkStandForIt) {
    Make();
    Say(u"one <a=7 text=\"/say hi\">two<br>three</a> <a=8>four</a>");
    const std::vector<FrameId> pieces = Pieces();
    ASSERT_EQ(pieces.size(), 3u);
    EXPECT_EQ(CtlTextMlGetLinkText(text, 7), u"twothree");
    EXPECT_EQ(CtlTextMlGetLinkParamText(text, 7), u"/say hi");
    EXPECT_EQ(CtlTextMlGetLinkText(text, 9), u"");
    hand.Heard();
    const Coord2f at = FrameMapPoint(pieces[1], {3, 3}, FRAME_ROOT);
    hand.bench.Click(at);
    hand.bench.Click(FrameMapPoint(pieces[2], {3, 3}, FRAME_ROOT));
    EXPECT_EQ(hand.Heard(), "link:7 link:8 ");

    // The text stays where it is while nothing of it changes, so a press is not lost.
    hand.bench.Move(at);
    hand.bench.Press();
    FrameInvalidateLayout(text);
    hand.bench.Step();
    hand.bench.Release();
    EXPECT_EQ(hand.Heard(), "link:7 ");
    CtlTextMlSetLinkColor(text, 0xFF00FF00);
    hand.bench.Step();
    EXPECT_EQ(CtlTextBtnGetColor(Pieces()[0]), 0xFF00FF00);
}

TEST_F(TextMl, ParentsRewriteTexts) {
    Make();
    hand.onNotify = [](const FrameNotifyMsg & notify) {
        const auto * rewrite = notify.As<TextRewriteQuery>();
        if (!rewrite) return;
        rewrite->text.Clear();
        for (const char16_t c : std::u16string_view(u"<b>other</b>")) rewrite->text.Add(c);
    };
    Say(u"plain");
    EXPECT_EQ(hand.Heard(), "text ");
    CtlTextMlSetDecodeNotify(text, true);
    Say(u"plain");
    EXPECT_EQ(hand.Heard(), "rewrite text ");
    EXPECT_EQ(std::u16string(CtlTextMlGetDecodedText(text)), u"<b>other</b>");
}

TEST_F(TextMl, HandsOutLinks) {
    Make(CTLTEXTML_STYLE_EXTRACT_LINKS);
    std::u16string links;
    hand.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * given = notify.As<CtlTextMlLinks>();
        for (u32 i = 0; given && i < given->count; ++i) {
            links += static_cast<char16_t>(u'0' + given->links[i].id);
            links += given->links[i].text;
        }
    };
    Say(u"Hello. <a=1>Yes, <b>please</b></a><a=2>No</a>");
    EXPECT_EQ(links, u"1Yes, 1please2No");
    EXPECT_TRUE(Pieces().empty());
    EXPECT_EQ(FrameCalcSize(text, {0, 0}).x,
              FrameMeasureText(text, {.text = u"Hello. ", .rect = {0, 0, 999, 99}}).x);
}

TEST_F(TextMl, IsPaintedAlsoWhenItCameAfterTheLayout) {
    Make();
    Say(u"one");
    static FrameId s_text;
    s_text = text;
    hand.Add([](const FrameMsg & msg) {
        if (msg.Is<FrameMsgDraw>()) FrameSend<FrameMsgDecodedText>(FrameFind(s_text), {0, u"two"});
        FrameCallBaseProc(msg);
    });
    hand.bench.Step();
    EXPECT_GT(FrameFind(text)->content.models.Count(), 0u);
}

TEST_F(TextMl, IsAsLargeAsItsText) {
    Make(0, {0, 0});
    EXPECT_EQ(FrameCalcSize(text, {0, 0}), (Coord2f{0, 0}));
    Say(u"one two<br>three");
    const Coord2f size = FrameCalcSize(text, {0, 0});
    EXPECT_EQ(FrameGetGeometry(text).size, size);
    const f32 line = FrameGetFontHeight(text);
    EXPECT_EQ(size.y, 2 * line);
    EXPECT_GT(FrameCalcSize(text, {size.x - 5, 0}).y, 2.9f * line);
    CtlTextMlSetCodedText(text, nullptr);
    EXPECT_EQ(FrameCalcSize(text, {0, 0}), (Coord2f{0, 0}));
}

TEST_F(TextMl, MayGoWithEachNotification) {
    for (u32 survived = 0; survived < 4; ++survived) {
        Make(survived & 1 ? CTLTEXTML_STYLE_EXTRACT_LINKS : CTLTEXTML_STYLE_ON_PRESS);
        CtlTextMlSetDecodeNotify(text, true);
        u32 left = survived;
        hand.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!left--) FrameDestroy(notify.frame);
        };
        Say(u"<a=1>here</a>");
        if (FrameIsValid(text) && !Pieces().empty())
            hand.bench.Click(FrameMapPoint(Pieces()[0], {3, 3}, FRAME_ROOT));
        if (FrameIsValid(text)) FrameDestroy(text);
    }
}
