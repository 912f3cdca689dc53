// The way of the keyboard's focus through a dialog.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlslider.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/controls/list/ctllist.h"
#include "testlib/framebench.h"

static void StopProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        auto & query = msg.Data<FrameMsgClassQuery>();
        query.baseProc = CtlDefProc;
        *query.styles |= CTL_STYLE_TAB_STOP;
        return;
    }
    FrameCallBaseProc(msg);
}

static FrameId Make(FrameId parent, u32 code, FrameProc proc = StopProc, u32 styles = 0) {
    const FrameId frame = FrameCreate(parent, styles, code, proc);
    FrameSetRect(frame, {10 * static_cast<f32>(code % 10), 0}, {100, 100});
    return frame;
}

TEST(CtlDefDlg, LeadsTheFocusAround) {
    FrameHarness bench;
    const FrameId dialog = Make(FRAME_ROOT, 1, CtlDefDlgProc, FRAME_STYLE_POPUP);
    const FrameId a = Make(dialog, 2), group = Make(dialog, 3, CtlDefProc), b = Make(group, 4);
    const FrameId c = Make(group, 5), off = Make(dialog, 6), hidden = Make(dialog, 7), d = Make(dialog, 8);
    FrameEnable(off, false);
    FrameShow(hidden, false);
    bench.Step();
    FrameActivate(dialog);
    EXPECT_EQ(FrameGetFocus(), a);
    for (const FrameId next : {b, c, d, a}) {
        bench.Key(OS_KEY_TAB);
        EXPECT_EQ(FrameGetFocus(), next);
    }
    bench.KeyDown(OS_KEY_SHIFT);
    for (const FrameId next : {d, c, b, a, d}) {
        bench.Key(OS_KEY_TAB);
        EXPECT_EQ(FrameGetFocus(), next);
    }
    bench.KeyUp(OS_KEY_SHIFT);
    FrameEnable(dialog, false);
    EXPECT_FALSE(FrameIsEnabled(b));
    FrameEnable(dialog, true);
    EXPECT_TRUE(FrameIsEnabled(off));
}

TEST(CtlDefDlg, WithoutControlsTakesNoKeys) {
    FrameHarness bench;
    const FrameId dialog = Make(FRAME_ROOT, 1, CtlDefDlgProc, FRAME_STYLE_POPUP);
    Make(dialog, 2, CtlDefProc);
    bench.Step();
    FrameSetFocus(dialog);
    EXPECT_EQ(FrameGetFocus(), FRAME_NONE);
}

// By the player's own mouse and keys, through the whole frame system.
TEST(Controls, AreWorkedByMouseAndKeys) {
    FrameHarness bench;
    static u32 s_pressed, s_steps;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, [](const FrameMsg & msg) {
        if (msg.id != FrameMsgChildNotify::ID) return;
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        s_pressed += notify.childCode == 2 && notify.Is<BtnClicked>();
        s_steps += notify.childCode == 3 && notify.Is<ScrollStepped>();
    });
    const FrameId btn = FrameCreate(window, 0, 2, CtlBtnProc),
                  scroll = FrameCreate(window, 0, 3, CtlScrollProc);
    FrameSetRect(window, {0, 0}, {400, 400});
    FrameSetRect(btn, {10, 10}, {80, 30});
    FrameSetRect(scroll, {200, 0}, {12, 200});
    CtlBtnSetText(btn, u"_Buy");
    CtlScrollSetRange(scroll, {0, 99});
    bench.Step();
    bench.Click({50, 20});
    bench.Move({50, 20});
    bench.Press();
    bench.Move({300, 300});
    bench.Release();
    EXPECT_EQ(s_pressed, 1u);
    bench.Key(static_cast<OsKey>('B'));
    EXPECT_EQ(s_pressed, 2u);

    bench.Move({206, 5});
    bench.Press();
    EXPECT_EQ(s_steps, 1u);
    for (u32 ms = 0; ms < 1000; ms += 20) bench.Step(20);  // held: after half a second, ten times a second
    bench.Release();
    EXPECT_NEAR(s_steps, 6, 1);
    const u32 before = s_steps;
    for (u32 ms = 0; ms < 1000; ms += 20) bench.Step(20);
    EXPECT_EQ(s_steps, before);
}

// Who has ticked a box or moved a slider still has his keys; who writes needs them himself.
TEST(Controls, HandOnKeysThatTheyHaveNoUseFor) {
    FrameHarness bench;
    static std::vector<u32> s_down, s_up;
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgKeyDown::ID) s_down.push_back(msg.Data<FrameMsgKeyDown>().key.key);
        if (msg.id == FrameMsgKeyUp::ID) s_up.push_back(msg.Data<FrameMsgKeyUp>().key.key);
        FrameCallBaseProc(msg);
    });
    FrameSetRect(window, {0, 0}, {400, 400});
    const u32 KEYS[] = {OS_KEY_ESCAPE, OS_KEY_UP, OS_KEY_TAB, 'W'};
    for (const u32 key : KEYS) FrameRegisterKey(window, key);

    const std::vector<u32> none, escape = {OS_KEY_ESCAPE}, both = {OS_KEY_ESCAPE, 'W'};
    const struct {
        FrameProc proc;
        const std::vector<u32> gets;
    } CASES[] = {{CtlBtnProc, {OS_KEY_ESCAPE, OS_KEY_UP, 'W'}},
                 {CtlSliderProc, both},
                 {CtlListProc, both},
                 {CtlDropListProc, escape},  // letters choose in it
                 {CtlEditProc, none}};
    for (u32 i = 0; i < std::size(CASES); ++i) {
        SCOPED_TRACE(i);
        const FrameId control = FrameCreate(window, CTL_STYLE_TAB_STOP, 2, CASES[i].proc);
        FrameSetRect(control, {10, 10}, {80, 30});
        bench.Step();
        FrameSetFocus(control);
        s_down.clear();
        s_up.clear();
        for (const u32 key : KEYS) {
            bench.Key(static_cast<OsKey>(key));
            FrameSetFocus(control);
            if (FrameGetChild(control, 0) && CASES[i].proc == CtlDropListProc) CtlDropListClose(control);
        }
        EXPECT_EQ(s_down, CASES[i].gets);
        EXPECT_EQ(s_up, CASES[i].gets);
        FrameDestroy(control);
    }
}
