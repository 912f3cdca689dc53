/*
 * Drives CtlBtn and CtlTextBtn controls through a ControlHarness and compares the notifications
 * they send with an expected log. A test feeds mouse or key input to harness.control, then reads
 * the log with TakeLog, which also empties it, so an expectation covers just the input since the
 * last read. Where a second button is needed, it is added under the same parent and writes to the
 * same log.
 */
#include "controlharness.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltextbtn.h"

TEST(CtlBtn, ClickNeedsReleaseInside) {
    ControlHarness harness(CtlBtnProc);
    harness.Click();
    EXPECT_EQ(harness.TakeLog(), "click ");
    harness.PressMouse();
    EXPECT_TRUE(CtlBtnIsPushed(harness.control));
    // The mouse button is still held here. Leaving the control ends the pushed state, and the
    // release outside then logs no click.
    harness.MoveMouse({500, 5}, false);
    EXPECT_FALSE(CtlBtnIsPushed(harness.control));
    harness.ReleaseMouse({500, 5}, false);
    EXPECT_EQ(harness.TakeLog(), "");
    // A disabled button ignores the mouse and a direct CtlBtnClick call alike, so one empty log
    // covers both.
    FrameEnable(harness.control, false);
    harness.Click();
    CtlBtnClick(harness.control);
    EXPECT_EQ(harness.TakeLog(), "");

    // The first button stays under the parent, but input now goes to the new one. The press alone
    // flips the check and clicks, in that order. The release must add nothing, or it would show up
    // in the log read after the second press.
    harness.control = harness.AddControl(CtlBtnProc, CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS);
    harness.PressMouse();
    EXPECT_EQ(harness.TakeLog(), "check:1 click ");
    harness.ReleaseMouse();
    harness.PressMouse();
    EXPECT_EQ(harness.TakeLog(), "check:0 click ");
}

TEST(CtlBtn, EarlyClicksAreIgnored) {
    constexpr u32 EARLY_CLICK_MS = 500;
    ControlHarness harness(CtlBtnProc, CTLBTN_STYLE_IGNORE_EARLY_CLICKS);
    const auto waitForEarlyClickTime = [&] { harness.frameHarness.Step(EARLY_CLICK_MS); };
    // Each entry starts the waiting period anew. The empty one has to come first, because it
    // relies on the constructor having created the button just before the loop.
    const std::function<void()> changes[] = {
        [] {},  // the button has just been created
        [&] { FrameSetRect(harness.control, {0, 40}, {100, 20}), harness.frameHarness.Step(); },
        [&] { FrameShow(harness.control, false), FrameShow(harness.control, true); },
        [&] { CtlBtnRestartEarlyClickTimer(harness.control); },
    };
    for (const auto & change : changes) {
        change();
        harness.Click();
        EXPECT_EQ(harness.TakeLog(), "");
        waitForEarlyClickTime();
        harness.Click();
        EXPECT_EQ(harness.TakeLog(), "click ");
    }
    // The release comes a full 500 ms after the restart, so its own timing cannot be why the click
    // is dropped.
    harness.PressMouse();
    CtlBtnRestartEarlyClickTimer(harness.control);
    waitForEarlyClickTime();
    harness.ReleaseMouse();
    EXPECT_EQ(harness.TakeLog(), "") << "the press came before the timer was restarted";
}

TEST(CtlBtn, RadioButtonUnchecksItsGroup) {
    ControlHarness harness(CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP);
    // Creation order forms the groups: a button with the GROUP style starts one, so a, b and c
    // belong together and d stands alone.
    const FrameId a = harness.control, b = harness.AddControl(CtlBtnProc, CTLBTN_STYLE_RADIO);
    const FrameId c = harness.AddControl(CtlBtnProc, CTLBTN_STYLE_RADIO);
    const FrameId d = harness.AddControl(CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP);
    const auto checkedButtons = [&] {
        std::string names;
        for (const auto & [name, btn] : {std::pair{'a', a}, {'b', b}, {'c', c}, {'d', d}})
            if (CtlBtnIsChecked(btn)) names += name;
        return names;
    };
    // The cases build on each other. Clicking c leaves d checked, a then unchecks c, b unchecks a,
    // and the second click on b keeps it checked.
    struct {
        FrameId btn;
        const char * checkedButtons;
    } const CASES[] = {{d, "d"}, {c, "cd"}, {a, "ad"}, {b, "bd"}, {b, "bd"}};
    for (const auto & testCase : CASES) {
        CtlBtnClick(testCase.btn);
        EXPECT_EQ(checkedButtons(), testCase.checkedButtons);
    }
    // Five clicks give four checks, since b was already checked the last time. A button that loses
    // its check to another one logs no "check:0".
    EXPECT_EQ(harness.TakeLog(), "check:1 click check:1 click check:1 click check:1 click click ");
}

TEST(CtlBtn, KeysClickFocusedButton) {
    ControlHarness harness(CtlBtnProc);
    CtlBtnSetText(harness.control, u"__ _save");
    // The focus bit is set directly on the frame, so the test clears it again by the swapped call
    // at its end.
    FrameChangeState(FrameFind(harness.control), FRAME_STATE_FOCUS, 0);
    for (const u32 key :
         {u32{'S'}, u32{'A'}, u32{OS_KEY_TAB}, u32{OS_KEY_SHIFT}, u32{OS_KEY_ENTER}, u32{OS_KEY_SPACE}})
        harness.PressKey(key);
    EXPECT_EQ(harness.TakeLog(), "click click click ");
    FrameChangeState(FrameFind(harness.control), 0, FRAME_STATE_FOCUS);
}

TEST(CtlBtn, SizeFollowsCaption) {
    ControlHarness harness(CtlBtnProc, CTLBTN_STYLE_WIDER);
    CtlBtnSetText(harness.control, u"Yes");
    const Coord2f border = {8, 8}, size = FrameCalcSize(harness.control, {0, 0});
    // Without the border of 8, a short caption gives a width of 4.5 times the height: an inner
    // height of 20 would make the button 98 wide and 28 high.
    EXPECT_FLOAT_EQ(size.x - border.x, 4.5f * (size.y - border.y));
    CtlBtnSetText(harness.control, u"A caption that is longer than the button would have to be");
    EXPECT_GT(FrameCalcSize(harness.control, {0, 0}).x, size.x);
    EXPECT_EQ(FrameCalcSize(harness.control, {0, 0}).y, size.y);
}

TEST(CtlTextBtn, MouseAndKeysClick) {
    ControlHarness harness(CtlTextBtnProc);
    harness.Click();
    harness.PressKey(OS_KEY_ENTER);
    harness.PressKey('A');
    EXPECT_EQ(harness.TakeLog(), "click click ");
    harness.control = harness.AddControl(CtlTextBtnProc, CTLTEXTBTN_STYLE_ON_PRESS);
    harness.PressKey(OS_KEY_SPACE);
    // No release follows, so the second click in the log must come from the press itself.
    harness.PressMouse();
    EXPECT_EQ(harness.TakeLog(), "click click ");
    // The last argument limits the text to 8 characters, which ends it after "longer".
    CtlTextBtnSetText(harness.control, u"A longer text", 8);
    EXPECT_EQ(std::u16string(CtlTextBtnGetText(harness.control)), u"A longer");
}
