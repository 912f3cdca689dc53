// The markup text control: links, texts rewritten by the parent, size and drawing.
#include "engine/controls/controlharness.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/view/ctltextml.h"

class CtlTextMlTest : public testing::Test {
protected:
    void Create(u32 styles = 0, const Coord2f & size = {400, 100}) {
        text = harness.AddControl(CtlTextMlProc, styles, nullptr, size);
    }
    void DecodeText(const char16_t * decoded) {
        FrameSend<FrameMsgDecodedText>(FrameFind(text), {0, decoded});
        if (FrameIsValid(text)) harness.frameHarness.Step();
    }
    std::vector<FrameId> ChildFrames() const {
        std::vector<FrameId> children;
        for (const FrameId child : FrameGetChildren(text)) children.push_back(child);
        return children;
    }

    ControlHarness harness{CtlTextMlProc};
    FrameId text = FRAME_NONE;
};

TEST_F(CtlTextMlTest, EachPartOfLinkIsClickable) {
    Create();
    DecodeText(u"one <a=7 text=\"/say hi\">two<br>three</a> <a=8>four</a>");
    const std::vector<FrameId> children = ChildFrames();
    ASSERT_EQ(children.size(), 3u);
    EXPECT_EQ(CtlTextMlGetLinkText(text, 7), u"twothree");
    EXPECT_EQ(CtlTextMlGetLinkParamText(text, 7), u"/say hi");
    EXPECT_EQ(CtlTextMlGetLinkText(text, 9), u"");
    harness.TakeLog();
    const Coord2f pointInLink = FrameMapPoint(children[1], {3, 3}, FRAME_ROOT);
    harness.frameHarness.Click(pointInLink);
    harness.frameHarness.Click(FrameMapPoint(children[2], {3, 3}, FRAME_ROOT));
    EXPECT_EQ(harness.TakeLog(), "link:7 link:8 ");

    // A new layout of an unchanged text keeps the link frames, so a press on one is not lost.
    harness.frameHarness.MoveMouse(pointInLink);
    harness.frameHarness.PressMouse();
    FrameInvalidateLayout(text);
    harness.frameHarness.Step();
    harness.frameHarness.ReleaseMouse();
    EXPECT_EQ(harness.TakeLog(), "link:7 ");
    CtlTextMlSetLinkColor(text, 0xFF00FF00);
    harness.frameHarness.Step();
    EXPECT_EQ(CtlTextBtnGetColor(ChildFrames()[0]), 0xFF00FF00);
}

TEST_F(CtlTextMlTest, ParentCanRewriteText) {
    Create();
    harness.onNotify = [](const FrameNotifyMsg & notify) {
        const auto * rewrite = notify.As<TextRewriteQuery>();
        if (!rewrite) return;
        rewrite->text.Clear();
        for (const char16_t c : std::u16string_view(u"<b>other</b>")) rewrite->text.Add(c);
    };
    DecodeText(u"plain");
    EXPECT_EQ(harness.TakeLog(), "text ");
    CtlTextMlSetDecodeNotify(text, true);
    DecodeText(u"plain");
    EXPECT_EQ(harness.TakeLog(), "rewrite text ");
    EXPECT_EQ(std::u16string(CtlTextMlGetDecodedText(text)), u"<b>other</b>");
}

TEST_F(CtlTextMlTest, ExtractedLinksAreSentToParent) {
    Create(CTLTEXTML_STYLE_EXTRACT_LINKS);
    std::u16string links;
    harness.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * extracted = notify.As<CtlTextMlLinks>();
        for (u32 i = 0; extracted && i < extracted->count; ++i) {
            links += static_cast<char16_t>(u'0' + extracted->links[i].id);
            links += extracted->links[i].text;
        }
    };
    DecodeText(u"Hello. <a=1>Yes, <b>please</b></a><a=2>No</a>");
    EXPECT_EQ(links, u"1Yes, 1please2No");
    EXPECT_TRUE(ChildFrames().empty());
    EXPECT_EQ(FrameCalcSize(text, {0, 0}).x,
              FrameMeasureText(text, {.text = u"Hello. ", .rect = {0, 0, 999, 99}}).x);
}

TEST_F(CtlTextMlTest, TextDecodedDuringDrawIsDrawn) {
    Create();
    DecodeText(u"one");
    static FrameId s_text;
    s_text = text;
    harness.AddControl([](const FrameMsg & msg) {
        if (msg.Is<FrameMsgDraw>()) FrameSend<FrameMsgDecodedText>(FrameFind(s_text), {0, u"two"});
        FrameCallBaseProc(msg);
    });
    harness.frameHarness.Step();
    EXPECT_GT(FrameFind(text)->content.models.Count(), 0u);
}

TEST_F(CtlTextMlTest, TextChangedAfterLayoutIsDrawn) {
    Create();
    DecodeText(u"one");
    static FrameId s_text;
    s_text = text;
    harness.AddControl([](const FrameMsg & msg) {
        if (msg.Is<FrameMsgCreate>()) FrameSubscribe<FrameMsgBeforeRender>(msg.frame);
        if (msg.Is<FrameMsgBeforeRender>()) CtlTextMlSetColor(s_text, 0xFF00FF00);
        FrameCallBaseProc(msg);
    });
    EXPECT_GT(FrameFind(text)->content.models.Count(), 0u) << "in the same frame";
}

// Its frame may still be where an earlier text was.
TEST_F(CtlTextMlTest, TextAddedAfterLayoutWaitsForTheNextOne) {
    Create();
    static FrameId s_text;
    s_text = text;
    harness.AddControl([](const FrameMsg & msg) {
        if (msg.Is<FrameMsgCreate>()) FrameSubscribe<FrameMsgBeforeRender>(msg.frame);
        if (msg.Is<FrameMsgBeforeRender>() && !*CtlTextMlGetDecodedText(s_text))
            FrameSend<FrameMsgDecodedText>(FrameFind(s_text), {0, u"one"});
        FrameCallBaseProc(msg);
    });
    EXPECT_EQ(FrameFind(text)->content.models.Count(), 0u);
    harness.frameHarness.Step();
    EXPECT_GT(FrameFind(text)->content.models.Count(), 0u);
}

TEST_F(CtlTextMlTest, SizeFollowsText) {
    Create(0, {0, 0});
    EXPECT_EQ(FrameCalcSize(text, {0, 0}), (Coord2f{0, 0}));
    DecodeText(u"one two<br>three");
    const Coord2f size = FrameCalcSize(text, {0, 0});
    EXPECT_EQ(FrameGetGeometry(text).size, size);
    const f32 line = FrameGetFontHeight(text);
    EXPECT_EQ(size.y, 2 * line);
    EXPECT_GT(FrameCalcSize(text, {size.x - 5, 0}).y, 2.9f * line);
    CtlTextMlSetCodedText(text, nullptr);
    EXPECT_EQ(FrameCalcSize(text, {0, 0}), (Coord2f{0, 0}));
}

TEST_F(CtlTextMlTest, CanBeDestroyedByEachNotification) {
    for (u32 notificationsBefore = 0; notificationsBefore < 4; ++notificationsBefore) {
        Create(notificationsBefore & 1 ? CTLTEXTML_STYLE_EXTRACT_LINKS : CTLTEXTML_STYLE_ON_PRESS);
        CtlTextMlSetDecodeNotify(text, true);
        u32 remaining = notificationsBefore;
        harness.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!remaining--) FrameDestroy(notify.frame);
        };
        DecodeText(u"<a=1>here</a>");
        if (FrameIsValid(text) && !ChildFrames().empty())
            harness.frameHarness.Click(FrameMapPoint(ChildFrames()[0], {3, 3}, FRAME_ROOT));
        if (FrameIsValid(text)) FrameDestroy(text);
    }
}
