#include "testlib/texts.h"
#include "controlharness.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/gr/model/grbuild.h"

static constexpr TextId HELLO{20};

// A text that is decoded late must not replace a newer one.
TEST(CtlText, ShowsTextThatWasSetLast) {
    TestTexts texts("20\tHello");
    FrameMakeRoot();
    const FrameId text = FrameCreate(FRAME_ROOT, 0, 0, CtlTextProc, TextEncode(HELLO));
    const auto decode = [&] { texts.Read(TextEncode(HELLO)); };
    const auto shownText = [&] { return TestTexts::ToUtf8(CtlTextGetDecodedText(text)); };
    EXPECT_EQ(shownText(), "");
    CtlTextSetText(text, u"Literal");
    decode();
    EXPECT_EQ(shownText(), "Literal");
    EXPECT_EQ(CtlTextGetCodedText(text), nullptr);
    CtlTextSetCodedText(text, TextEncode(HELLO));
    EXPECT_EQ(shownText(), "Hello");
    EXPECT_TRUE(TextIsSame(CtlTextGetCodedText(text), TextEncode(HELLO)));

    texts.Add("20\tBonjour", TEXT_FRENCH);
    TextSetLanguage(TEXT_FRENCH);
    FrameBroadcastSystem<FrameMsgLanguage>({TEXT_FRENCH, false});
    EXPECT_EQ(shownText(), "Hello");
    decode();
    EXPECT_EQ(shownText(), "Bonjour");
    FrameDestroy(FrameRoot());
    FrameRecycleIds();
}

TEST(CtlText, SizeFollowsText) {
    ControlHarness harness(CtlTextProc);
    const auto size = [&] { return FrameCalcSize(harness.control, {0, 0}); };
    const f32 line = FrameGetFontHeight(harness.control);
    EXPECT_EQ(size(), (Coord2f{0, 0}));
    CtlTextSetText(harness.control, u"two\nlines");
    EXPECT_GT(size().y, 2 * line);
    harness.control = harness.AddControl(CtlTextProc, CTLTEXT_STYLE_SINGLE_LINE);
    EXPECT_EQ(size(), (Coord2f{0, line}));
}

TEST(CtlImg, StylesScaleImageToFrame) {
    ControlHarness harness(CtlImgProc, 0, nullptr, {100, 100});
    const HGrMaterial material = GrMaterialCreateSolid(0xFF00FF00);
    const CtlImage image = {.material = material, .size = {200, 100}};
    struct {
        u32 style;
        Coord2f topLeft, bottomRight;  // of the image, in frame coordinates
    } const CASES[] = {{0, {0, 100}, {100, 0}},
                       {CTLIMG_STYLE_COVER, {-50, 100}, {150, 0}},
                       {CTLIMG_STYLE_COVER_ORIGIN, {0, 100}, {200, 0}},
                       {CTLIMG_STYLE_CONTAIN, {0, 75}, {100, 25}}};
    for (const auto & testCase : CASES) {
        const FrameId img = harness.AddControl(CtlImgProc, testCase.style, &image, {100, 100});
        EXPECT_EQ(CtlImgMapToFrame(img, {0, 0}), testCase.topLeft) << testCase.style;
        EXPECT_EQ(CtlImgMapToFrame(img, {1, 1}), testCase.bottomRight) << testCase.style;
        EXPECT_EQ(CtlImgMapToImage(img, testCase.bottomRight), (Coord2f{1, 1}));
        EXPECT_EQ(FrameCalcSize(img, {100, 100}), (Coord2f{100, 50}));
        EXPECT_EQ(FrameCalcSize(img, {300, 40}), (Coord2f{80, 40}));
    }
    HandleClose(material);
}

TEST(CtlTextSelectable, ClickRequestsSelectionFromParent) {
    ControlHarness harness(CtlTextSelectableProc);
    harness.onNotify = [&](const FrameNotifyMsg & notify) {
        if (notify.Is<ItemSelecting>()) CtlTextSelectableSelect(notify.frame);
        if (notify.Is<ItemDeselecting>()) CtlTextSelectableDeselect(notify.frame);
    };
    harness.Click();
    harness.Click();
    EXPECT_EQ(harness.TakeLog(), "selecting acted acted ");
    FrameEnable(harness.control, false);
    EXPECT_FALSE(CtlTextSelectableIsSelected(harness.control));
    EXPECT_EQ(harness.TakeLog(), "deselecting ");
    EXPECT_VERIFY(CtlTextSelectableDeselect(harness.control));
    CtlTextSelectableSetSelectable(harness.control, false);
    harness.Click();
    EXPECT_EQ(harness.TakeLog(), "");
}

TEST(CtlTextSelectable, NaturalOrderComparesNumbers) {
    const char16_t * const SORTED[] = {u"",          u"9 b",      u"10",      u"Build 09", u"Build 10",
                                       u"Build 10a", u"Build 9a", u"build 1", u"zz"};
    // Numbers only decide if all letters are equal.
    EXPECT_EQ(CtlTextSelectableCompareNatural(u"Build 09", u"Build 10"), -1);
    EXPECT_EQ(CtlTextSelectableCompareNatural(u"10a", u"9b"), -1);
    EXPECT_EQ(CtlTextSelectableCompareNatural(u"v2.10", u"v2.9"), 1);
    EXPECT_EQ(CtlTextSelectableCompareNatural(u"7", u"07"), 0);
    EXPECT_EQ(CtlTextSelectableCompareNatural(u"99999999999", u"1"), 1);
    for (const char16_t * a : SORTED) {
        for (const char16_t * b : SORTED)
            EXPECT_EQ(CtlTextSelectableCompareNatural(a, b), -CtlTextSelectableCompareNatural(b, a));
    }
}
