// The behaviour of the game's controls.
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constmission.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlgroup.h"
#include "qv/ui/controls/uictlhideui.h"
#include "qv/ui/controls/uictllink.h"
#include "qv/ui/controls/uictlplace.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiapi.h"
#include "testlib/uiharness.h"

// Runs the game's controls in a test harness and checks their answers, their state and what they
// tell other frames. A control's procedure is put on a frame, which then either gets a single
// message, whose returned copy holds the answer, or is driven by clicks, keys and time steps.
// Parents and subscribed listeners record notifications in static variables, because frame
// procedures here are plain functions without captures. These variables keep their values between
// tests.
static void EmptyProc(const FrameMsg &) {}

// The frame gets a pointer to the local copy and writes its answer into it, so callers must read
// the returned message and not the one they passed.
template <class M>
static M SendMsg(FrameId frame, M msg) {
    FrameForward(frame, {frame, FrameMsgId<M>(), 0, 0, 0, nullptr, &msg, &FRAME_MSG_TYPE<M>});
    return msg;
}

// The control is added as a subclass over an empty procedure, with its flags given there. Position
// and size are fixed at (100, 100) and 300 x 200, and the tests below calculate their points from
// them.
static FrameId CreateFrame(FrameProc proc, u32 classFlags, u32 code = 1) {
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, code, EmptyProc);
    FrameSubclass(frame, proc, classFlags);
    FrameSetRect(frame, {100, 100}, {300, 200});
    return frame;
}

TEST(UiCtlDlg, HitTestFindsElements) {
    constexpr u32 ALL = UI_DLG_CLOSE | UI_DLG_RESIZE;
    // Points are relative to the frame, with y growing upwards. Neighbouring points pin down the
    // borders: y = 180 is still caption and 179 is client area, so the caption takes the top 20 of
    // 200.
    static constexpr struct {
        FrameProc proc;
        u32 flags;
        Coord2f point;  // of 300 x 200
        FrameElement element;
    } CASES[] = {
        {UiCtlDlgProc, ALL, {299, 23}, FRAME_ELEMENT_BOTTOM_RIGHT},
        {UiCtlDlgProc, ALL, {271, 23}, FRAME_ELEMENT_CLIENT},
        {UiCtlDlgProc, ALL, {299, 24}, FRAME_ELEMENT_CLIENT},
        {UiCtlDlgProc, UI_DLG_RESIZE_WIDTH, {299, 0}, FRAME_ELEMENT_RIGHT},
        {UiCtlDlgProc, UI_DLG_RESIZE_HEIGHT, {299, 0}, FRAME_ELEMENT_BOTTOM},
        {UiCtlDlgProc, ALL, {276, 182}, FRAME_ELEMENT_CLOSE},
        {UiCtlDlgProc, ALL, {292, 182}, FRAME_ELEMENT_CAPTION},
        {UiCtlDlgProc, ALL, {10, 180}, FRAME_ELEMENT_CAPTION},
        {UiCtlDlgProc, ALL, {10, 179}, FRAME_ELEMENT_CLIENT},
        {UiCtlDlgProc, UI_DLG_CLOSE, {274, 199}, FRAME_ELEMENT_CLOSE},  // overlaps the edge
        {UiCtlDlgProc, 0, {274, 199}, FRAME_ELEMENT_CLIENT},
        {UiCtlTipProc, UI_TIP_CLOSE, {280, 180}, FRAME_ELEMENT_CLOSE},
        {UiCtlTipProc, UI_TIP_CLOSE, {296, 180}, FRAME_ELEMENT_CLIENT},
        {UiCtlTipProc, 0, {280, 180}, FRAME_ELEMENT_CLIENT},
        {UiCtlHintProc, UI_HINT_CLOSE, {282, 174}, FRAME_ELEMENT_CLOSE},
        {UiCtlHintProc, UI_HINT_CLOSE, {282, 190}, FRAME_ELEMENT_CLIENT},
    };
    UiHarness harness;
    for (const auto & c : CASES) {
        const FrameId frame = CreateFrame(c.proc, c.flags);
        // The message starts out as client area, so this is also the result when a control leaves
        // it untouched.
        EXPECT_EQ(SendMsg(frame, FrameMsgHitTest{c.point, {300, 200}, FRAME_ELEMENT_CLIENT}).element,
                  c.element)
            << c.flags << " at " << c.point.x << ", " << c.point.y;
        FrameDestroy(frame);
    }
}

TEST(UiCtlDlg, InsetsDependOnFlags) {
    UiHarness harness;
    const auto top = [](u32 flags) {
        return SendMsg(CreateFrame(UiCtlDlgProc, flags), FrameMsgInsets{}).insets.top;
    };
    // A title bar raises the inset from 10 to 30, and the thin border takes 7 off again. A close
    // button without a title needs only 16.
    EXPECT_EQ(top(0), 10);
    EXPECT_EQ(top(UI_DLG_TITLE), 30);
    EXPECT_EQ(top(UI_DLG_RESIZE_WIDTH), 30);  // resizable windows have a title bar
    EXPECT_EQ(top(UI_DLG_TITLE | UI_DLG_THIN_BORDER), 23);
    EXPECT_EQ(top(UI_DLG_CLOSE), 16);
}

static u32 s_movedFrame;

TEST(UiCtlDlg, BroadcastsPlacementChanges) {
    UiHarness harness;
    const FrameId listener = FrameCreate(FRAME_ROOT, 0, 9, [](const FrameMsg & msg) {
        if (msg.Is<UiDlgPlacementChanged>()) s_movedFrame = msg.Data<UiDlgPlacementChanged>().frame;
    });
    FrameSubscribe<UiDlgPlacementChanged>(listener);
    const FrameId window = CreateFrame(UiCtlDlgProc, UI_DLG_TITLE),
                  quiet = CreateFrame(UiCtlDlgProc, UI_DLG_NO_PLACEMENT_EVENT);
    // The quiet window has to come first: s_movedFrame is 0 only until the other window has
    // broadcast its change.
    SendMsg(quiet, FrameMsgMoveEnd{});
    EXPECT_EQ(s_movedFrame, 0u);
    SendMsg(window, FrameMsgResizeEnd{});
    EXPECT_EQ(s_movedFrame, window);
}

TEST(UiCtlDlg, ClosesByButtonAndEscape) {
    UiHarness harness;
    const auto window = [&] {
        const FrameId made = CreateFrame(UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE);
        harness.Step();
        return made;
    };
    FrameId frame = window();
    harness.Click({100 + 300 - 30, 100 + 200 - 10});  // beside the close button
    EXPECT_TRUE(FrameIsValid(frame));
    // The point (384, 290) is 16 from the right edge and 10 below the top, as y grows upwards. The
    // click before was 30 from the edge and missed the button.
    harness.Click({100 + 300 - 16, 100 + 200 - 10});
    EXPECT_FALSE(FrameIsValid(frame));

    frame = window();
    // The window has to look at the preference when the key is pressed; a value remembered from
    // its creation would let it close here.
    PrefSetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS, true);  // while it is open
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_TRUE(FrameIsValid(frame));
    PrefSetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS, false);
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(FrameIsValid(frame));
}

// --- hiding the interface

TEST(UiCtlHideUi, HidesInterfaceWhileIdle) {
    UiHarness harness;
    const FrameId btn = FrameCreate(FRAME_ROOT, 0, 1, UiCtlHideUiProc);
    FrameSetRect(btn, {100, 100}, {200, 30});
    harness.Step();
    // Ten steps of 100 ms make one second of harness time.
    const auto wait = [&](u32 seconds) {
        for (u32 i = 0; i < 10 * seconds; ++i) harness.Step(100);
    };
    // Idle time alone hides nothing until the button has been clicked.
    wait(20);
    EXPECT_TRUE(FrameIsUiShown());
    harness.Click({110, 115});
    // The four waits add up to 24 seconds, twice as long as the wait that hides the interface
    // below. It stays visible only because each movement restarts the count. The position differs
    // every time, so each one is a real movement.
    for (u32 i = 0; i < 4; ++i) {
        wait(6);
        harness.MoveMouse({200.0f + static_cast<f32>(i), 300});
        EXPECT_TRUE(FrameIsUiShown());
    }
    wait(12);
    EXPECT_FALSE(FrameIsUiShown());
    // A key shows the interface again but does not switch the mode off, so another idle period
    // hides it once more.
    harness.PressKey(OS_KEY_SPACE);
    EXPECT_TRUE(FrameIsUiShown());
    wait(12);
    EXPECT_FALSE(FrameIsUiShown());
    const FrameId next = FrameCreate(FRAME_ROOT, 0, 2, UiCtlHideUiProc);  // destroys the first one
    EXPECT_FALSE(FrameIsValid(btn));
    // The interface was hidden when the first button went away. It has to come back then, or it
    // would stay hidden with nobody left to show it.
    EXPECT_TRUE(FrameIsUiShown());
    // Has the same effect as the click on the first button.
    UiCtlHideUiSetActive(next, true);
    wait(12);
    EXPECT_FALSE(FrameIsUiShown());
    // Switching the mode off shows the interface at once, without waiting for input.
    UiCtlHideUiSetActive(next, false);
    EXPECT_TRUE(FrameIsUiShown());
}

// --- placement handle

TEST(UiCtlPlace, HandleMovesWindowAndSavesPlacement) {
    constexpr u32 WINDOW = 5;
    constexpr PrefWindow PREF = PREF_WINDOW_BUNDLE;
    UiHarness harness;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, WINDOW, EmptyProc);
    const auto getPosition = [&] { return FrameGetGeometry(window).position; };

    // The handle gets the code of the window, not its frame, along with the preference that stores
    // the placement.
    const UiPlacementParam param = {WINDOW, PREF};
    const FrameId handle = FrameCreate(FRAME_ROOT, 0, 6, UiCtlPlaceProc, &param);
    harness.Step();
    constexpr FrameAnchors FAR_CORNER = FRAME_ANCHOR_RIGHT | FRAME_ANCHOR_TOP;
    FrameSetRectAnchored(window, {100, 100}, {200, 150}, FAR_CORNER);  // it had no size until now
    harness.Step();
    harness.Step();
    // The window was anchored to the right and top by its owner. Merely attaching a handle must
    // not replace these anchors by calculated ones.
    EXPECT_EQ(FrameGetPosition(window).anchors, FAR_CORNER);  // the handle alone does not move it
    EXPECT_EQ(FrameGetGeometry(handle).size, (Coord2f{200, 150}));
    EXPECT_EQ(FrameGetGeometry(handle).position, getPosition());

    // Each key moves the window by one unit: right makes x 101, and down makes y 99.
    SendMsg(handle, FrameMsgKeyDown{{OS_KEY_RIGHT, false, 0}});
    SendMsg(handle, FrameMsgKeyDown{{OS_KEY_DOWN, false, 0}});
    harness.Step();
    EXPECT_EQ(getPosition(), (Coord2f{101, 99}));
    PrefPlacement saved;
    PrefGetWindow(PREF, &saved);
    FramePlacement placement;
    PrefWindowToPlacement(saved, &placement);
    // The placement is saved by the keys already, before UiPlacementEnd. It is compared after
    // conversion, since the preference has a format of its own.
    EXPECT_EQ(placement.x0, FrameGetPosition(window).x0);

    FrameMove(handle, {500, 20});  // by a new layout, which will move the window, too
    harness.Step();
    harness.Step();
    // Without a drag the window leads: the handle returns to it instead of pulling it to (500,
    // 20).
    EXPECT_EQ(getPosition(), (Coord2f{101, 99}));
    EXPECT_EQ(FrameGetGeometry(handle).position, getPosition());

    // Reports the caption as the active element, which marks the start of a drag. From here on the
    // same kind of move takes the window along.
    SendMsg(handle, FrameMsgElementState{false, 0, FRAME_ELEMENT_CAPTION, FRAME_ELEMENT_CAPTION});
    FrameMove(handle, {300, 200});  // as a drag does
    harness.Step();
    harness.Step();
    EXPECT_EQ(getPosition(), (Coord2f{300, 200}));

    FrameBroadcast(UiPlacementEnd{});
    EXPECT_FALSE(FrameIsValid(handle));
}

TEST(UiApi, PlacementAnchorIsNearestEdge) {
    constexpr Coord2f SIZE = {100, 50}, SCREEN = {1000, 800};
    // Gives the anchors as a plain number, so that they compare with combined flags.
    const auto anchor = [&](const Coord2f & at, bool neverCentred) {
        return static_cast<u32>(UiCalcPlacementAnchor(at, SIZE, SCREEN, neverCentred));
    };
    EXPECT_EQ(anchor({0, 0}, false), FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM);
    // The centre of the rectangle, (500, 400), is exactly the centre of the screen, so no edge is
    // nearer.
    EXPECT_EQ(anchor({450, 375}, false), u32{FRAME_ANCHOR_NONE});
    // With centring ruled out, the equal distances of 450 on both sides and 375 above and below
    // are decided in favour of left and bottom.
    EXPECT_EQ(anchor({450, 375}, true), FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM);
    // The gaps are 20 on the right and 50 at the top, against 880 and 700 on the opposite sides.
    EXPECT_EQ(anchor({880, 700}, false), FRAME_ANCHOR_RIGHT | FRAME_ANCHOR_TOP);
}

// --- data from servers

TEST(UiCtlView, ScrollsToTopOnlyForNewText) {
    static constexpr CtlViewPage TEXT = {0, CtlTextMlProc};
    UiHarness harness;
    const FrameId view = FrameCreate(FRAME_ROOT, CTLVIEW_STYLE_SCROLL_RIGHT, 1, UiCtlViewProc, &TEXT);
    FrameSetRect(view, {100, 100}, {300, 40});
    const auto show = [&](const std::u16string & word) {
        std::u16string text;
        // Sixty words do not fit into a view of 300 x 40, so there is something to scroll.
        for (u32 i = 0; i < 60; ++i) text += word;
        UiCtlViewSetText(view, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.c_str()}}));
        harness.WaitUntilStill();
        return CtlViewGetScrollDataV(view).pos;
    };
    EXPECT_EQ(show(u"lantern "), 0);
    CtlViewSetScrollPosV(view, 50);
    // The text is built anew by each call, so the view has to recognise it by its content.
    EXPECT_EQ(show(u"lantern "), 50) << "the same text keeps its scroll position";
    EXPECT_EQ(show(u"harbour "), 0);
}

// Nothing is compared: the test passes if no combination breaks a bar. It includes a maximum of 0,
// values above the maximum, a width of 0 and INT32_MIN, which has no positive counterpart.
TEST(UiCtlProgress, AcceptsAllValues) {
    UiHarness harness;
    for (const FrameProc proc :
         {UiCtlProgressStatProc, UiCtlProgressMarkerProc, UiCtlProgressActionProc, UiCtlProgressSmoothProc})
        for (const f32 width : {0.0f, 5.0f, 200.0f}) {
            const FrameId bar = FrameCreate(FRAME_ROOT, 0, 1, proc);
            FrameSetRect(bar, {10, 10}, {width, 20});
            for (const u32 max : {0u, 1u, ~0u})
                for (const u32 value : {0u, 50u, ~0u})
                    for (const i32 rate : {INT32_MIN, -1, INT32_MAX}) {
                        // One bar goes through all combinations, so each is also reached from the
                        // state that the previous one left behind.
                        CtlProgressSetMax(bar, max);
                        CtlProgressSetValue(bar, value);
                        // The rate and the arrows belong to one kind of bar each, so they are set
                        // only there.
                        if (proc == UiCtlProgressStatProc) UiCtlProgressStatSetRate(bar, rate);
                        if (proc == UiCtlProgressMarkerProc) UiCtlProgressMarkerSetArrows(bar, rate);
                        harness.Step();
                    }
            FrameDestroy(bar);
        }
}

// --- groups and links

static std::string s_received;

// Receives links as broadcast messages and group changes as notifications of a child. Both end up
// in s_received; other notifications are ignored.
static void OwnerProc(const FrameMsg & msg) {
    if (msg.Is<UiOpenUrlRequest>()) s_received = msg.Data<UiOpenUrlRequest>().url;
    if (msg.id != FrameMsgChildNotify::ID) return;
    const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
    const auto * opened = notify.As<GroupOpened>();
    if (!opened) return;
    s_received = opened->isOpen ? "opened" : "closed";
    if (!opened->isOpen) FrameDestroy(notify.frame);  // handlers may destroy the control
}

TEST(UiCtlGroupHeader, ClickOnNameToggles) {
    UiHarness harness;
    const FrameId owner = FrameCreate(FRAME_ROOT, 0, 1, OwnerProc);
    const FrameId header = FrameCreate(owner, 0, 1, UiCtlGroupHeaderProc, TextEncode(TEXT_UNKNOWN));
    // The name is the last child of the header. The test sends the notification in its place, so
    // no mouse position is needed.
    const FrameId name = FrameGetRelative(header, FRAME_LAST);
    EXPECT_FALSE(UiCtlGroupHeaderIsOpen(header));
    FrameMouse press = {};
    // Captures press by reference, so a button assigned later applies to the next click.
    const auto click = [&] { FrameNotify(name, ChildPressed{press}); };
    click();
    EXPECT_EQ(s_received, "opened");
    EXPECT_TRUE(UiCtlGroupHeaderIsOpen(header));
    press.button = FRAME_BUTTON_RIGHT;
    click();
    // The right button must not toggle the group.
    EXPECT_TRUE(UiCtlGroupHeaderIsOpen(header));
    press.button = FRAME_BUTTON_LEFT;
    click();
    EXPECT_EQ(s_received, "closed");
    // The owner destroyed the header from within its own notification, so the header must not
    // touch its state after sending it. The name is gone as well.
    EXPECT_FALSE(FrameIsValid(header));
}

TEST(UiCtlWebLink, OpensPageOfSubject) {
    UiHarness harness;
    const FrameId owner = FrameCreate(FRAME_ROOT, 0, 1, OwnerProc);
    // Requests to open a page are broadcast, so being the parent is not enough to receive them.
    FrameSubscribe<UiOpenUrlRequest>(owner);
    const FrameId link = FrameCreate(owner, 0, 1, UiCtlWebLinkProc);
    const auto page = [&] {
        CtlTextBtnClick(FrameGetRelative(link, FRAME_FIRST));
        // Keeps only what follows "/wiki/", whose length is 6, so the tests do not depend on the
        // site's address.
        return s_received.substr(s_received.find("/wiki/") + 6);
    };
    UiCtlWebLinkSetSkill(link, 17);
    EXPECT_EQ(page(), "Game_link:Skill_17");
    u32 explorable = 0;
    while (ConstMissionGet(explorable).type != MISSION_TYPE_EXPLORABLE) ++explorable;
    // Uses the first explorable mission found in the constant data, so no fixed number is needed.
    // The last argument alone decides between the two page names.
    UiCtlWebLinkSetMission(link, explorable, false);
    EXPECT_EQ(page(), "Game_link:Explorable_" + std::to_string(explorable));
    UiCtlWebLinkSetMission(link, explorable, true);
    EXPECT_EQ(page(), "Game_link:Outpost_" + std::to_string(explorable));
    UiCtlWebLinkSetGuild(link, u"Sons of M\u00FCnd? & Co");
    EXPECT_EQ(page(), "Guild:Sons_of_M%C3%BCnd%3F_%26_Co");
    UiCtlWebLinkSetGuild(link, std::u16string(500, u'\u00E4').c_str());  // names have any length
    // Each of the 500 letters would take six characters once escaped, 3000 in all, so the name has
    // to be cut.
    EXPECT_LT(page().size(), 256u);
}
