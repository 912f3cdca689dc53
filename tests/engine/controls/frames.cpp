// What controls are for their parents: placed by a layout, reached by Tab, and gone whenever a parent says so.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctllayout.h"
#include "engine/controls/ctlprogress.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctltextselectable.h"
#include "hand.h"
#include <cstdio>

TEST(Controls, MayGoWithEachNotification) {
    constexpr struct {
        FrameProc proc;
        u32 styles;
    } CONTROLS[] = {
        {CtlTextProc, 0},
        {CtlImgProc, 0},
        {CtlImageListProc, 0},
        {CtlBtnProc, CTLBTN_STYLE_TOGGLE},
        {CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_ON_PRESS},
        {CtlTextBtnProc, 0},
        {CtlTextBtnProc, CTLTEXTBTN_STYLE_ON_PRESS},
        {CtlSliderProc, 0},
        {CtlProgressProc, 0},
        {CtlTextSelectableProc, 0},
        {CtlTextSelectableProc, CTLTEXTSELECTABLE_STYLE_ON_RELEASE | CTLTEXTSELECTABLE_STYLE_HOVER},
        {CtlScrollProc, 0}};
    constexpr CtlRange RANGE = {0, 50};
    Hand hand(CtlTextProc);
    for (const auto & each : CONTROLS) {
        for (u32 survived = 0; survived < 10; ++survived) {  // it goes with its n-th notification
            const bool isSlider = each.proc == CtlSliderProc;
            hand.control = hand.Add(each.proc, each.styles, isSlider ? &RANGE : nullptr, {100, 100});
            u32 left = survived;
            hand.onNotify = [&](const FrameNotifyMsg & notify) {
                if (!left--) FrameDestroy(notify.frame);
            };
            const auto act = [&](auto && action) {
                if (FrameIsValid(hand.control)) action();
            };
            act([&] {
                if (each.proc == CtlScrollProc) CtlScrollSetRange(hand.control, RANGE);
            });
            act([&] {
                if (each.proc == CtlProgressProc) CtlProgressSetRate(hand.control, 1e9f);
            });
            act([&] {
                if (each.proc == CtlScrollProc) CtlScrollAnimate(hand.control, 20);
            });
            hand.bench.Step();
            act([&] { FrameSend<FrameMsgMouseFocus>(FrameFind(hand.control), {true}); });
            hand.Press({50, 50});
            hand.Timer();
            hand.Move({50, 80});
            hand.Release({50, 80});
            hand.Key(OS_KEY_ENTER);
            hand.Key(OS_KEY_RIGHT);
            act([&] { FrameSend<FrameMsgDecodedText>(FrameFind(hand.control), {0, u"late"}); });
            act([&] { FrameEnable(hand.control, false); });
            hand.bench.Step();
            if (FrameIsValid(hand.control)) FrameDestroy(hand.control);
        }
    }
}

// --- the layout ---------------------------------------------------------------------------------------

static void SizedProc(const FrameMsg & msg) {  // as large as its user data says: width * 1000 + height
    if (msg.id != FrameMsgMeasure::ID) return;
    const uptr size = FrameGetUserData(msg.frame);
    msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(size / 1000), static_cast<f32>(size % 1000)};
}

class Layouts : public testing::Test {
protected:
    Layouts() : window(FrameCreate(FRAME_ROOT, 0, 0, [](const FrameMsg &) {})) {
        FrameSetRect(window, {0, 0}, {200, 100});
    }
    void Add(u32 code, u32 width, u32 height) {
        FrameSetUserData(FrameCreate(window, 0, code, SizedProc), width * 1000 + height);
    }
    std::string Places(const Coord2f & size = {200, 100}) {
        layout.Apply(window, size);
        bench.Step();
        std::string places;
        for (const FrameId child : FrameGetChildren(window)) {
            const FrameGeometry at = FrameGetGeometry(child);
            char text[64];
            std::snprintf(text, sizeof text, "%g,%g %gx%g  ", at.position.x, at.position.y, at.size.x,
                          at.size.y);
            places += text;
        }
        return places;
    }

    FrameHarness bench;
    FrameId window;
    CtlLayout layout;
};

TEST_F(Layouts, PlaceInRowsAndColumns) {
    Add(1, 40, 10);
    Add(2, 60, 20);
    layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    layout.AddSpace(5);
    layout.AddFrame(2, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    layout.End();
    EXPECT_EQ(Places(), "0,90 40x10  45,80 60x20  ");
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{105, 20}));
    FrameShow(FrameGetChild(window, 1), false);
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{65, 20}));

    FrameShow(FrameGetChild(window, 1), true);
    Add(3, 30, 30);
    layout.Clear();
    layout.BeginColumn();
    layout.AddFrame(3, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({2, 3, 4, 5});
    layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP);
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({50, 0});
    layout.AddFrame(2, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({0, 24});
    layout.End();
    layout.End();
    EXPECT_EQ(Places(), "90,45 50x10  140,38 60x24  2,65 194x30  ");
    EXPECT_EQ(layout.Measure(window, {0, 0}), (Coord2f{110, 62}));
    Places({20, 10});  // no room: no harm
}

TEST_F(Layouts, NoticeWhatIsNotEnded) {
    Add(1, 40, 10);
    layout.BeginRow();
    layout.AddFrame(1, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
    EXPECT_VERIFY(layout.Apply(window, {10, 10}));
    EXPECT_VERIFY(layout.Measure(window, {10, 10}));
}
