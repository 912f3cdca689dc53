// What holds other frames: a view that scrolls, pages with tabs, the message box.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/hand.h"
#include "engine/controls/view/ctl3dmodel.h"
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"
#include <array>
#include <cstdio>

static Coord2f s_pageSize;  // of the next SizedProc; its width shrinks with its room

static void SizedProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgMeasure::ID) {
        auto & measure = msg.Data<FrameMsgMeasure>();
        measure.size = {std::min(s_pageSize.x, measure.limit.x), s_pageSize.y};
    }
    if (msg.id == 90) FrameNotify(msg.frame, ListSelected{17});
}
struct AnyMsg {
    static constexpr u32 ID = 90;
};
static constexpr CtlViewPage PAGE = {0, SizedProc};

class Views : public testing::Test {
protected:
    FrameId Make(u32 styles, const Coord2f & page) {
        s_pageSize = page;
        return view = hand.Add(CtlViewProc, styles, &PAGE, {200, 100});
    }
    Coord2f PagePlace() const {  // of its top left corner, in the view's
        const FrameGeometry page = FrameGetGeometry(CtlViewGetPage(view));
        const Coord2f at = FrameMapPoint(CtlViewGetPage(view), {0, page.size.y}, view);
        return {at.x, FrameGetGeometry(view).size.y - at.y};
    }
    void Settle() {
        for (u32 i = 0; i < 30; ++i) hand.bench.Step();
    }

    Hand hand{CtlTextProc};
    FrameId view;
};

TEST_F(Views, ScrollWhatDoesNotFit) {
    Make(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 100});
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 0u);
    EXPECT_EQ(PagePlace(), (Coord2f{0, 0}));

    Make(CTLVIEW_STYLE_SCROLL_RIGHT, {500, 300});
    EXPECT_LT(FrameGetGeometry(CtlViewGetPage(view)).size.x, 200);  // measured anew beside the bar
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 100u);
    CtlViewSetScrollPosV(view, 10000);
    hand.bench.Step();
    EXPECT_EQ(CtlViewGetScrollDataV(view).pos, 200);
    EXPECT_EQ(PagePlace(), (Coord2f{0, -200}));
    CtlViewMakeVisible(view, {0, 280, 10, 290});  // near the top
    hand.bench.Step();
    EXPECT_EQ(PagePlace().y, -10);
    hand.bench.Move({50, 50});
    hand.bench.Wheel(-1);
    Settle();
    EXPECT_EQ(PagePlace().y, -42);

    CtlViewSetPage(view, 0, SizedProc);  // as high, but another one: it is read from its beginning
    hand.bench.Step();
    EXPECT_EQ(PagePlace().y, 0);

    s_pageSize = {500, 50};
    FrameRecalcSize(CtlViewGetPage(view));
    hand.bench.Step();
    EXPECT_EQ(PagePlace(), (Coord2f{0, 0}));
    EXPECT_EQ(CtlViewGetScrollDataV(view).page, 0u);
}

// What was chosen before lies in it as soon as a window opens.
TEST_F(Views, BeginWhereTheyAreToldWhileTheyAreMade) {
    s_pageSize = {500, 300};
    view = FrameCreate(hand.parent, CTLVIEW_STYLE_SCROLL_RIGHT, 50, CtlViewProc, &PAGE);
    CtlViewSetScrollPosV(view, 70);
    FrameSetRect(view, {0, 0}, {200, 100});
    hand.bench.Step();
    EXPECT_EQ(PagePlace().y, -70);
    CtlViewSetScrollPosV(view, 20);
    FrameSetRect(view, {0, 0}, {200, 120});
    hand.bench.Step();
    EXPECT_EQ(PagePlace().y, -20) << "from then on he scrolls";
}

TEST_F(Views, AlignSmallPagesAndKeepHeaders) {
    Make(CTLVIEW_STYLE_ALIGN_BOTTOM | CTLVIEW_STYLE_ALIGN_RIGHT | CTLVIEW_STYLE_SCROLL_RIGHT, {50, 30});
    EXPECT_EQ(PagePlace(), (Coord2f{150, 70}));
    Make(CTLVIEW_STYLE_SCROLL_BOTTOM | CTLVIEW_STYLE_BARS_ALWAYS, {50, 30});
    EXPECT_GT(CtlViewGetScrollDataH(view).page, 0u);
    CtlViewSetHeader(view, 0, SizedProc);
    hand.bench.Step();
    EXPECT_EQ(PagePlace(), (Coord2f{0, 30}));
    CtlViewShowHeader(view, false);
    hand.bench.Step();
    EXPECT_EQ(PagePlace(), (Coord2f{0, 0}));
}

TEST_F(Views, StandForTheirPages) {
    Make(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 1000});
    hand.Heard();
    FrameSend(view, AnyMsg{});
    EXPECT_EQ(hand.Heard(), "select:17 ");
    FrameId text = hand.Add(CtlViewProc, CTLVIEW_STYLE_SCROLL_RIGHT);
    CtlViewSetPage(text, 0, CtlTextMlProc);
    CtlTextMlSetColor(text, 0xFF123456);   // another control's message: the page gets it
    for (const u32 survived : {0u, 1u}) {  // a page whose size changes may cost the view its life
        hand.onNotify = nullptr;
        Make(CTLVIEW_STYLE_SCROLL_RIGHT, {150, 1000});
        u32 left = survived;
        hand.onNotify = [&](const FrameNotifyMsg & notify) {
            if (!left--) FrameDestroy(notify.frame);
        };
        FrameSend(view, AnyMsg{});
        s_pageSize.y = 10;
        if (FrameIsValid(view)) FrameRecalcSize(CtlViewGetPage(view));
        hand.bench.Step();
        EXPECT_FALSE(FrameIsValid(view));
    }
}

// --- pages --------------------------------------------------------------------------------------------

class Pages : public testing::Test {
protected:
    FrameId Make(u32 styles = 0, const Coord2f & size = {200, 100}) {
        return pages = hand.Add(CtlPageProc, styles, nullptr, size);
    }
    void Add(i32 page, f32 tabWidth = 0) {
        s_pageSize = {50, 30};
        CtlPageAddPage(pages, nullptr, 0, page, SizedProc);
        const FrameId tab = FrameGetChild(pages, static_cast<u32>(~page));
        if (tabWidth) FrameSubclass(tab, WideProc);
        if (tabWidth) FrameSetUserData(tab, static_cast<uptr>(tabWidth));
        hand.bench.Step();
    }
    static void WideProc(const FrameMsg & msg) {
        if (msg.id == FrameMsgInsets::ID) return;
        FrameCallBaseProc(msg);
        if (msg.id == FrameMsgMeasure::ID)
            msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(FrameGetUserData(msg.frame)), 10};
    }
    std::string TabWidths() const {
        std::string widths;
        for (i32 page = 0; const FrameId tab = FrameGetChild(pages, static_cast<u32>(~page)); ++page) {
            const FrameGeometry at = FrameGetGeometry(tab);
            char text[32];
            std::snprintf(text, sizeof text, "%g,%g ", at.size.x, at.position.y);
            widths += text;
        }
        return widths;
    }

    Hand hand{CtlTextProc};
    FrameId pages;
};

TEST_F(Pages, ShowOneAtATime) {
    Make();
    Add(0);
    Add(5);
    EXPECT_EQ(hand.Heard(), "");
    EXPECT_EQ(CtlPageGetCurrent(pages), 0);
    const FrameId second = FrameGetChild(pages, static_cast<u32>(~5));
    hand.bench.Click(FrameMapPoint(second, {5, 5}, FRAME_ROOT));
    EXPECT_EQ(hand.Heard(), "page:5 ");
    EXPECT_TRUE(FrameIsShown(CtlPageGetPageFrame(pages, 5)));
    EXPECT_FALSE(FrameIsShown(CtlPageGetPageFrame(pages, 0)));
    CtlPageDisablePage(pages, 0);
    EXPECT_FALSE(CtlPageIsPageEnabled(pages, 0));
    CtlPageSelectPage(pages, 0);
    EXPECT_EQ(CtlPageGetCurrent(pages), 0);
    EXPECT_EQ(hand.Heard(), "");
    i32 page = 0;
    u32 item = 0;
    hand.onNotify = [&](const FrameNotifyMsg & notify) {
        const auto * told = notify.As<PageNotified>();
        const auto * selected = told ? told->what.As<ListSelected>() : nullptr;
        if (selected) page = told->page, item = selected->item;
    };
    FrameSend(CtlPageGetPageFrame(pages, 5), AnyMsg{});
    EXPECT_TRUE(page == 5 && item == 17);
}

TEST_F(Pages, FitTheirTabsIntoTheRow) {
    Make();
    for (const i32 page : {0, 1, 2, 3})
        Add(page, std::array{100.f, 90.f, 30.f, 20.f}[static_cast<usize>(page)]);
    EXPECT_EQ(TabWidths(), "50,80 50,80 30,80 20,80 ");
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 80}));
    Make(CTLPAGE_STYLE_MULTI_ROW);
    for (const i32 page : {0, 1, 2}) Add(page, 90);
    EXPECT_EQ(TabWidths(), "90,80 90,80 90,60 ");
    EXPECT_EQ(FrameCalcSize(pages, {0, 0}), (Coord2f{50, 70}));
    Make(0, {1, 100});  // no room at all: no harm
    for (const i32 page : {0, 1}) Add(page, 90);
    Make(CTLPAGE_STYLE_HIDE_SINGLE);
    Add(0, 90);
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 100}));
    Add(1, 90);
    EXPECT_EQ(FrameGetGeometry(CtlPageGetPageFrame(pages, 0)).size, (Coord2f{200, 80}));
    EXPECT_TRUE(FrameIsShown(FrameGetChild(pages, static_cast<u32>(~0))));
}

// --- the message box ----------------------------------------------------------------------------------

TEST(MessageBox, TellsTheAnswerAndCloses) {
    constexpr struct {
        u32 styles;
        OsKey key;
        const char * heard;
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
    Hand hand(CtlTextProc);
    for (const auto & each : CASES) {
        for (const u32 stays : {0u, DLGMSG_STYLE_KEEP_OPEN}) {
            const FrameId box = FrameCreate(hand.parent, each.styles | stays, 1, DlgMsgProc);
            hand.bench.Step();
            EXPECT_GE(FrameGetGeometry(box).size.x, 330);
            if (each.key != OS_KEY_ESCAPE) {
                hand.bench.Key(each.key);
                EXPECT_EQ(hand.Heard(), "") << "nobody answers what he has not seen";
                hand.bench.Step(500);
            }
            hand.bench.Key(each.key);
            EXPECT_EQ(hand.Heard(), each.heard);
            EXPECT_EQ(FrameIsValid(box), stays != 0);
            if (FrameIsValid(box)) FrameDestroy(box);
        }
    }
    hand.onNotify = [&](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    FrameCreate(hand.parent, 0, 1, DlgMsgProc);
    hand.bench.Step();
    hand.bench.Step(500);
    hand.bench.Key(OS_KEY_ENTER);
    EXPECT_EQ(hand.Heard(), "cancel ");
}

TEST(MessageBox, HasACheckBox) {
    Hand hand(CtlTextProc);
    const FrameId box = FrameCreate(hand.parent, DLGMSG_STYLE_CHECK | DLGMSG_STYLE_NOTICE, 1, DlgMsgProc);
    hand.bench.Step();
    CtlBtnClick(FrameGetChild(box, DLGMSG_BTN_CHECK));
    EXPECT_TRUE(DlgMsgIsChecked(box));
    DlgMsgSetChecked(box, false);
    EXPECT_EQ(hand.Heard(), "check:1 ");
    EXPECT_FALSE(DlgMsgIsChecked(box));
    const FrameId other = FrameCreate(hand.parent, 0, 2, DlgMsgProc);
    EXPECT_VERIFY(DlgMsgIsChecked(other));
}
