// Keyboard focus in dialogs, and controls that receive real mouse and key events.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlslider.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctllist.h"
#include "testlib/frameharness.h"

// Builds small frame trees and feeds them keyboard and mouse input through FrameHarness, to check
// where focus goes and which frame gets a key. TabStopProc makes a plain control focusable by
// adding the tab stop style in its answer to the class query, and passes other messages to the
// base procedure. CreateControl uses it unless told otherwise. The later tests put real controls
// into a window whose procedure records what reaches it in static variables, since a lambda used
// as a FrameProc cannot capture.
static void TabStopProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        auto & query = msg.Data<FrameMsgClassQuery>();
        query.baseProc = CtlDefProc;
        *query.styles |= CTL_STYLE_TAB_STOP;
        return;
    }
    FrameCallBaseProc(msg);
}

// The code is both the child id and the source of the position: code 3 is placed at x = 30.
static FrameId CreateControl(FrameId parent, u32 code, FrameProc proc = TabStopProc, u32 styles = 0) {
    const FrameId frame = FrameCreate(parent, styles, code, proc);
    FrameSetRect(frame, {10 * static_cast<f32>(code % 10), 0}, {100, 100});
    return frame;
}

TEST(CtlDefDlg, TabMovesFocusBetweenControls) {
    FrameHarness harness;
    const FrameId dialog = CreateControl(FRAME_ROOT, 1, CtlDefDlgProc, FRAME_STYLE_POPUP);
    // The group has no tab stop itself, but Tab must still find b and c inside it.
    const FrameId a = CreateControl(dialog, 2), group = CreateControl(dialog, 3, CtlDefProc),
                  b = CreateControl(group, 4);
    const FrameId c = CreateControl(group, 5), disabled = CreateControl(dialog, 6),
                  hidden = CreateControl(dialog, 7), d = CreateControl(dialog, 8);
    FrameEnable(disabled, false);
    FrameShow(hidden, false);
    harness.Step();
    FrameActivate(dialog);
    EXPECT_EQ(FrameGetFocus(), a);
    // Tab follows the order of creation and enters the group, skips the disabled and the hidden
    // control, and wraps from d to a.
    for (const FrameId next : {b, c, d, a}) {
        harness.PressKey(OS_KEY_TAB);
        EXPECT_EQ(FrameGetFocus(), next);
    }
    harness.KeyDown(OS_KEY_SHIFT);
    // Backwards from a, the first step wraps to d.
    for (const FrameId next : {d, c, b, a, d}) {
        harness.PressKey(OS_KEY_TAB);
        EXPECT_EQ(FrameGetFocus(), next);
    }
    harness.KeyUp(OS_KEY_SHIFT);
    FrameEnable(dialog, false);
    // A control counts as disabled while its dialog is.
    EXPECT_FALSE(FrameIsEnabled(b));
    FrameEnable(dialog, true);
    // Enabling the dialog also enables the control that was disabled by itself above.
    EXPECT_TRUE(FrameIsEnabled(disabled));
}

TEST(CtlDefDlg, DialogWithoutControlsTakesNoFocus) {
    FrameHarness harness;
    const FrameId dialog = CreateControl(FRAME_ROOT, 1, CtlDefDlgProc, FRAME_STYLE_POPUP);
    CreateControl(dialog, 2, CtlDefProc);
    harness.Step();
    FrameSetFocus(dialog);
    EXPECT_EQ(FrameGetFocus(), FRAME_NONE);
}

TEST(Controls, ButtonAndScrollBarReactToInput) {
    FrameHarness harness;
    static u32 s_clicks, s_steps;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, [](const FrameMsg & msg) {
        if (msg.id != FrameMsgChildNotify::ID) return;
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        // Adds 1 when the condition holds. The child codes 2 and 3 are those of the button and the
        // scroll bar.
        s_clicks += notify.childCode == 2 && notify.Is<BtnClicked>();
        s_steps += notify.childCode == 3 && notify.Is<ScrollStepped>();
    });
    const FrameId btn = FrameCreate(window, 0, 2, CtlBtnProc),
                  scroll = FrameCreate(window, 0, 3, CtlScrollProc);
    FrameSetRect(window, {0, 0}, {400, 400});
    FrameSetRect(btn, {10, 10}, {80, 30});
    FrameSetRect(scroll, {200, 0}, {12, 200});
    CtlBtnSetText(btn, u"_Buy");
    CtlScrollSetRange(scroll, {0, 99});
    harness.Step();
    harness.Click({50, 20});
    // The second press starts on the button but is released outside it, so the count stays at 1.
    harness.MoveMouse({50, 20});
    harness.PressMouse();
    harness.MoveMouse({300, 300});
    harness.ReleaseMouse();
    EXPECT_EQ(s_clicks, 1u);
    // The underscore in "_Buy" makes B the button's key, which works without focus.
    harness.PressKey(static_cast<OsKey>('B'));
    EXPECT_EQ(s_clicks, 2u);

    harness.MoveMouse({206, 5});
    harness.PressMouse();
    EXPECT_EQ(s_steps, 1u);
    for (u32 ms = 0; ms < 1000; ms += 20) harness.Step(20);  // repeats after 0.5 s, then 10 times a second
    harness.ReleaseMouse();
    // One step comes from the press. The remaining half second at ten per second adds about five,
    // and the tolerance of 1 allows for rounding of the frame times.
    EXPECT_NEAR(s_steps, 6, 1);
    const u32 stepsAtRelease = s_steps;
    for (u32 ms = 0; ms < 1000; ms += 20) harness.Step(20);
    EXPECT_EQ(s_steps, stepsAtRelease);
}

// A focused control passes on the keys that it does not use itself.
TEST(Controls, UnusedKeysReachTheWindow) {
    FrameHarness harness;
    static std::vector<u32> s_down, s_up;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID) s_down.push_back(msg.Data<FrameMsgKeyDown>().key.key);
        if (msg.id == FrameMsgKeyUp::ID) s_up.push_back(msg.Data<FrameMsgKeyUp>().key.key);
        FrameCallBaseProc(msg);
    });
    FrameSetRect(window, {0, 0}, {400, 400});
    const u32 KEYS[] = {OS_KEY_ESCAPE, OS_KEY_UP, OS_KEY_TAB, 'W'};
    for (const u32 key : KEYS) FrameRegisterKey(window, key);

    // Tab is in none of the lists: each of these controls keeps it from the window.
    const std::vector<u32> noKeys, escapeOnly = {OS_KEY_ESCAPE}, escapeAndLetter = {OS_KEY_ESCAPE, 'W'};
    const struct {
        FrameProc proc;
        const std::vector<u32> passedOn;
    } CASES[] = {{CtlBtnProc, {OS_KEY_ESCAPE, OS_KEY_UP, 'W'}},
                 {CtlSliderProc, escapeAndLetter},
                 {CtlListProc, escapeAndLetter},
                 {CtlDropListProc, escapeOnly},  // letters select an item
                 {CtlEditProc, noKeys}};
    for (u32 i = 0; i < std::size(CASES); ++i) {
        SCOPED_TRACE(i);
        const FrameId control = FrameCreate(window, CTL_STYLE_TAB_STOP, 2, CASES[i].proc);
        FrameSetRect(control, {10, 10}, {80, 30});
        harness.Step();
        FrameSetFocus(control);
        s_down.clear();
        s_up.clear();
        for (const u32 key : KEYS) {
            harness.PressKey(static_cast<OsKey>(key));
            // A key such as Tab may have moved the focus away, and the next one must start at the
            // control again.
            FrameSetFocus(control);
            // A key may have opened the drop list, which would then take the following keys
            // itself.
            if (FrameGetChild(control, 0) && CASES[i].proc == CtlDropListProc) CtlDropListClose(control);
        }
        EXPECT_EQ(s_down, CASES[i].passedOn);
        // A key's release must go the same way as its press.
        EXPECT_EQ(s_up, CASES[i].passedOn);
        FrameDestroy(control);
    }
}
