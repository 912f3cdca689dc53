// Scrolling views, tabbed pages and the message box.
#include "engine/controls/controlharness.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctl3dmodel.h"
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"
#include <array>
#include <cstdio>

static Coord2f s_pageSize;  // size that PageProc reports; its width is limited by the view

static void PageProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgMeasure::ID) {
        auto & measure = msg.Data<FrameMsgMeasure>();
        measure.size = {std::min(s_pageSize.x, measure.limit.x), s_pageSize.y};
    }
    if (msg.id == 90) FrameNotify(msg.frame, ListSelected{17});
}
struct ForwardedMsg {
    static constexpr u32 ID = 90;
};
static constexpr CtlViewPage PAGE = {0, PageProc};

class CtlViewTest : public testing::Test {
protected:
    FrameId CreateView(u32 styles, const Coord2f & page) {
        s_pageSize = page;
        return view = harness.AddControl(CtlViewProc, styles, &PAGE, {200, 100});
    }
    Coord2f PageTopLeft() const {  // in view coordinates, from the top left corner
        const FrameGeometry page = FrameGetGeometry(CtlViewGetPage(view));
        const Coord2f pageOrigin = FrameMapPoint(CtlViewGetPage(view), {0, page.size.y}, view);
        return {pageOrigin.x, FrameGetGeometry(view).size.y - pageOrigin.y};
    }
    void FinishScrolling() {
        for (u32 i = 0; i < 30; ++i) harness.frameHarness.Step();
    }

    ControlHarness harness{CtlTextProc};
    FrameId view;
};

TEST_F(CtlViewTest, ScrollsPageThatDoesNotFit) {
    CreateView(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 100});
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 0u);
    EXPECT_EQ(PageTopLeft(), (Coord2f{0, 0}));

    CreateView(CTLVIEW_STYLE_SCROLL_RIGHT, {500, 300});
    EXPECT_LT(FrameGetGeometry(CtlViewGetPage(view)).size.x, 200);  // the scroll bar takes part of the width
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 100u);
    CtlViewSetScrollPosV(view, 10000);
    harness.frameHarness.Step();
    EXPECT_EQ(CtlViewGetScrollDataV(view).pos, 200);
    EXPECT_EQ(PageTopLeft(), (Coord2f{0, -200}));
    CtlViewMakeVisible(view, {0, 280, 10, 290});  // near the top
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft().y, -10);
    harness.frameHarness.MoveMouse({50, 50});
    harness.frameHarness.Wheel(-1);
    FinishScrolling();
    EXPECT_EQ(PageTopLeft().y, -42);

    CtlViewSetPage(view, 0, PageProc);  // a new page starts at its top, even if its size is the same
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft().y, 0);

    s_pageSize = {500, 50};
    FrameRecalcSize(CtlViewGetPage(view));
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft(), (Coord2f{0, 0}));
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 0u);
}

TEST_F(CtlViewTest, ScrollPositionSetBeforeLayoutIsKept) {
    s_pageSize = {500, 300};
    view = FrameCreate(harness.parent, CTLVIEW_STYLE_SCROLL_RIGHT, 50, CtlViewProc, &PAGE);
    CtlViewSetScrollPosV(view, 70);
    FrameSetRect(view, {0, 0}, {200, 100});
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft().y, -70);
    CtlViewSetScrollPosV(view, 20);
    FrameSetRect(view, {0, 0}, {200, 120});
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft().y, -20) << "the initial position is applied only once";
}

TEST_F(CtlViewTest, AlignsSmallPageBelowHeader) {
    CreateView(CTLVIEW_STYLE_ALIGN_BOTTOM | CTLVIEW_STYLE_ALIGN_RIGHT | CTLVIEW_STYLE_SCROLL_RIGHT, {50, 30});
    EXPECT_EQ(PageTopLeft(), (Coord2f{150, 70}));
    CreateView(CTLVIEW_STYLE_SCROLL_BOTTOM | CTLVIEW_STYLE_BARS_ALWAYS, {50, 30});
    EXPECT_GT(CtlViewGetScrollDataH(view).page, 0u);
    CtlViewSetHeader(view, 0, PageProc);
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft(), (Coord2f{0, 30}));
    CtlViewShowHeader(view, false);
    harness.frameHarness.Step();
    EXPECT_EQ(PageTopLeft(), (Coord2f{0, 0}));
}

TEST_F(CtlViewTest, ForwardsMessagesOfPage) {
    CreateView(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 1000});
    harness.TakeLog();
    FrameSend(view, ForwardedMsg{});
    EXPECT_EQ(harness.TakeLog(), "select:17 ");
    FrameId text = harness.AddControl(CtlViewProc, CTLVIEW_STYLE_SCROLL_RIGHT);
    CtlViewSetPage(text, 0, CtlTextMlProc);
    CtlTextMlSetColor(text, 0xFF123456);              // a message of the page's own control is forwarded
    for (const u32 notificationsBefore : {0u, 1u}) {  // the parent destroys the view on a notification
        harness.onNotify = nullptr;
        CreateView(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 1000});
        u32 remaining = notificationsBefore;
        harness.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!remaining--) FrameDestroy(notify.frame);
        };
        FrameSend(view, ForwardedMsg{});
        s_pageSize.y = 10;
        if (FrameIsValid(view)) FrameRecalcSize(CtlViewGetPage(view));
        harness.frameHarness.Step();
        EXPECT_FALSE(FrameIsValid(view));
    }
}

// --- pages --------------------------------------------------------------------------------------------

class CtlPageTest : public testing::Test {
protected:
    FrameId CreatePages(u32 styles = 0, const Coord2f & size = {200, 100}) {
        return pages = harness.AddControl(CtlPageProc, styles, nullptr, size);
    }
    void AddPage(i32 page, f32 tabWidth = 0) {
        s_pageSize = {50, 30};
        CtlPageAddPage(pages, nullptr, 0, page, PageProc);
        const FrameId tab = FrameGetChild(pages, static_cast<u32>(~page));
        if (tabWidth) FrameSubclass(tab, FixedWidthTabProc);
        if (tabWidth) FrameSetUserData(tab, static_cast<uptr>(tabWidth));
        harness.frameHarness.Step();
    }
    static void FixedWidthTabProc(const FrameMsg & msg) {
        if (msg.id == FrameMsgInsets::ID) return;
        FrameCallBaseProc(msg);
        if (msg.id == FrameMsgMeasure::ID)
            msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(FrameGetUserData(msg.frame)), 10};
    }
    std::string TabWidthsAndPositions() const {
        std::string widths;
        for (i32 page = 0; const FrameId tab = FrameGetChild(pages, static_cast<u32>(~page)); ++page) {
            const FrameGeometry geometry = FrameGetGeometry(tab);
            char text[32];
            std::snprintf(text, sizeof text, "%g,%g ", geometry.size.x, geometry.position.y);
            widths += text;
        }
        return widths;
    }

    ControlHarness harness{CtlTextProc};
    FrameId pages;
};

TEST_F(CtlPageTest, OnlySelectedPageIsShown) {
    CreatePages();
    AddPage(0);
    AddPage(5);
    EXPECT_EQ(harness.TakeLog(), "");
    EXPECT_EQ(CtlPageGetCurrent(pages), 0);
    const FrameId second = FrameGetChild(pages, static_cast<u32>(~5));
    harness.frameHarness.Click(FrameMapPoint(second, {5, 5}, FRAME_ROOT));
    EXPECT_EQ(harness.TakeLog(), "page:5 ");
    EXPECT_TRUE(FrameIsShown(CtlPageGetPageFrame(pages, 5)));
    EXPECT_FALSE(FrameIsShown(CtlPageGetPageFrame(pages, 0)));
    CtlPageDisablePage(pages, 0);
    EXPECT_FALSE(CtlPageIsPageEnabled(pages, 0));
    CtlPageSelectPage(pages, 0);
    EXPECT_EQ(CtlPageGetCurrent(pages), 0);
    EXPECT_EQ(harness.TakeLog(), "");
    i32 page = 0;
    u32 item = 0;
    harness.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * notified = notify.As<PageNotified>();
        const auto * selected = notified ? notified->notification.As<ListSelected>() : nullptr;
        if (selected) page = notified->page, item = selected->item;
    };
    FrameSend(CtlPageGetPageFrame(pages, 5), ForwardedMsg{});
    EXPECT_TRUE(page == 5 && item == 17);
}

TEST_F(CtlPageTest, TabsAreFittedIntoRow) {
    CreatePages();
    for (const i32 page : {0, 1, 2, 3})
        AddPage(page, std::array{100.f, 90.f, 30.f, 20.f}[static_cast<usize>(page)]);
    EXPECT_EQ(TabWidthsAndPositions(), "50,80 50,80 30,80 20,80 ");
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 80}));
    CreatePages(CTLPAGE_STYLE_MULTI_ROW);
    for (const i32 page : {0, 1, 2}) AddPage(page, 90);
    EXPECT_EQ(TabWidthsAndPositions(), "90,80 90,80 90,60 ");
    EXPECT_EQ(FrameCalcSize(pages, {0, 0}), (Coord2f{50, 70}));
    CreatePages(0, {1, 100});  // must not crash without space
    for (const i32 page : {0, 1}) AddPage(page, 90);
    CreatePages(CTLPAGE_STYLE_HIDE_SINGLE);
    AddPage(0, 90);
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 100}));
    AddPage(1, 90);
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 80}));
    EXPECT_TRUE(FrameIsShown(FrameGetChild(pages, static_cast<u32>(~0))));
}

// --- the message box ----------------------------------------------------------------------------------

TEST(DlgMsg, ReportsAnswerAndCloses) {
    constexpr struct {
        u32 styles;
        OsKey key;
        const char * expectedLog;
    } CASES[] = {
        {0, OS_KEY_ENTER, "cancel "},
        {0, OS_KEY_ESCAPE, "cancel "},
        {DLGMSG_STYLE_OK, OS_KEY_ESCAPE, "ok "},
        {DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL, OS_KEY_ENTER, "ok "},
        {DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL, OS_KEY_ESCAPE, "cancel "},
        {DLGMSG_STYLE_YES | DLGMSG_STYLE_NO, OS_KEY_SPACE, "yes "},
        {DLGMSG_STYLE_YES | DLGMSG_STYLE_NO, OS_KEY_ESCAPE, "no "},
        {DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_CANCEL, OS_KEY_ESCAPE, "cancel "},
    };
    ControlHarness harness(CtlTextProc);
    for (const auto & testCase : CASES) {
        for (const u32 keepOpen : {0u, DLGMSG_STYLE_KEEP_OPEN}) {
            const FrameId box = FrameCreate(harness.parent, testCase.styles | keepOpen, 1, DlgMsgProc);
            harness.frameHarness.Step();
            EXPECT_GE(FrameGetGeometry(box).size.x, 330);
            if (testCase.key != OS_KEY_ESCAPE) {
                harness.frameHarness.PressKey(testCase.key);
                EXPECT_EQ(harness.TakeLog(), "") << "keys are ignored right after the box has opened";
                harness.frameHarness.Step(500);
            }
            harness.frameHarness.PressKey(testCase.key);
            EXPECT_EQ(harness.TakeLog(), testCase.expectedLog);
            EXPECT_EQ(FrameIsValid(box), keepOpen != 0);
            if (FrameIsValid(box)) FrameDestroy(box);
        }
    }
    harness.onNotify = [&](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    FrameCreate(harness.parent, 0, 1, DlgMsgProc);
    harness.frameHarness.Step();
    harness.frameHarness.Step(500);
    harness.frameHarness.PressKey(OS_KEY_ENTER);
    EXPECT_EQ(harness.TakeLog(), "cancel ");
}

TEST(DlgMsg, CheckBoxIsReported) {
    ControlHarness harness(CtlTextProc);
    const FrameId box = FrameCreate(harness.parent, DLGMSG_STYLE_CHECK | DLGMSG_STYLE_NOTICE, 1, DlgMsgProc);
    harness.frameHarness.Step();
    CtlBtnClick(FrameGetChild(box, DLGMSG_BTN_CHECK));
    EXPECT_TRUE(DlgMsgIsChecked(box));
    DlgMsgSetChecked(box, false);
    EXPECT_EQ(harness.TakeLog(), "check:1 ");
    EXPECT_FALSE(DlgMsgIsChecked(box));
    const FrameId otherPage = FrameCreate(harness.parent, 0, 2, DlgMsgProc);
    EXPECT_VERIFY(DlgMsgIsChecked(otherPage));
}
