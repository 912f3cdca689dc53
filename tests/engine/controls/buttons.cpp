#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltextbtn.h"
#include "hand.h"

TEST(CtlBtn, ActsWhereItIsReleased) {
    Hand hand(CtlBtnProc);
    hand.Click();
    EXPECT_EQ(hand.Heard(), "click ");
    hand.Press();
    EXPECT_TRUE(CtlBtnIsPushed(hand.control));
    hand.Move({500, 5}, false);
    EXPECT_FALSE(CtlBtnIsPushed(hand.control));
    hand.Release({500, 5}, false);
    EXPECT_EQ(hand.Heard(), "");
    FrameEnable(hand.control, false);
    hand.Click();
    CtlBtnClick(hand.control);
    EXPECT_EQ(hand.Heard(), "");

    Hand & other = hand;
    other.control = other.Add(CtlBtnProc, CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS);
    other.Press();
    EXPECT_EQ(hand.Heard(), "check:1 click ");
    other.Release();
    other.Press();
    EXPECT_EQ(hand.Heard(), "check:0 click ");
}

TEST(CtlBtn, CountsNoPressThatWasMeantForAnother) {
    constexpr u32 MOMENT_MS = 500;
    Hand hand(CtlBtnProc, CTLBTN_STYLE_IGNORE_EARLY_CLICKS);
    const auto rest = [&] { hand.bench.Step(MOMENT_MS); };
    const std::function<void()> changes[] = {
        [] {},  // it has just been made
        [&] { FrameSetRect(hand.control, {0, 40}, {100, 20}), hand.bench.Step(); },
        [&] { FrameShow(hand.control, false), FrameShow(hand.control, true); },
        [&] { CtlBtnRestartEarlyClickTimer(hand.control); },
    };
    for (const auto & change : changes) {
        change();
        hand.Click();
        EXPECT_EQ(hand.Heard(), "");
        rest();
        hand.Click();
        EXPECT_EQ(hand.Heard(), "click ");
    }
    hand.Press();
    CtlBtnRestartEarlyClickTimer(hand.control);
    rest();
    hand.Release();
    EXPECT_EQ(hand.Heard(), "") << "when he pressed, it was about something else";
}

TEST(CtlBtn, ReleasesTheOthersOfItsGroup) {
    Hand hand(CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP);
    const FrameId a = hand.control, b = hand.Add(CtlBtnProc, CTLBTN_STYLE_RADIO);
    const FrameId c = hand.Add(CtlBtnProc, CTLBTN_STYLE_RADIO);
    const FrameId d = hand.Add(CtlBtnProc, CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP);
    const auto checked = [&] {
        std::string names;
        for (const auto & [name, btn] : {std::pair{'a', a}, {'b', b}, {'c', c}, {'d', d}})
            if (CtlBtnIsChecked(btn)) names += name;
        return names;
    };
    struct {
        FrameId btn;
        const char * checked;
    } const CASES[] = {{d, "d"}, {c, "cd"}, {a, "ad"}, {b, "bd"}, {b, "bd"}};
    for (const auto & each : CASES) {
        CtlBtnClick(each.btn);
        EXPECT_EQ(checked(), each.checked);
    }
    EXPECT_EQ(hand.Heard(), "check:1 click check:1 click check:1 click check:1 click click ");
}

TEST(CtlBtn, HearsItsKeys) {
    Hand hand(CtlBtnProc);
    CtlBtnSetText(hand.control, u"__ _save");
    FrameChangeState(FrameFind(hand.control), FRAME_STATE_FOCUS, 0);
    for (const u32 key :
         {u32{'S'}, u32{'A'}, u32{OS_KEY_TAB}, u32{OS_KEY_SHIFT}, u32{OS_KEY_ENTER}, u32{OS_KEY_SPACE}})
        hand.Key(key);
    EXPECT_EQ(hand.Heard(), "click click click ");
    FrameChangeState(FrameFind(hand.control), 0, FRAME_STATE_FOCUS);
}

TEST(CtlBtn, IsAsLargeAsItsCaption) {
    Hand hand(CtlBtnProc, CTLBTN_STYLE_WIDER);
    CtlBtnSetText(hand.control, u"Yes");
    const Coord2f border = {8, 8}, size = FrameCalcSize(hand.control, {0, 0});
    EXPECT_FLOAT_EQ(size.x - border.x, 4.5f * (size.y - border.y));
    CtlBtnSetText(hand.control, u"A caption that is longer than the button would have to be");
    EXPECT_GT(FrameCalcSize(hand.control, {0, 0}).x, size.x);
    EXPECT_EQ(FrameCalcSize(hand.control, {0, 0}).y, size.y);
}

TEST(CtlTextBtn, ActsByMouseAndKeys) {
    Hand hand(CtlTextBtnProc);
    hand.Click();
    hand.Key(OS_KEY_ENTER);
    hand.Key('A');
    EXPECT_EQ(hand.Heard(), "click click ");
    hand.control = hand.Add(CtlTextBtnProc, CTLTEXTBTN_STYLE_ON_PRESS);
    hand.Key(OS_KEY_SPACE);
    hand.Press();
    EXPECT_EQ(hand.Heard(), "click click ");
    CtlTextBtnSetText(hand.control, u"A longer text", 8);
    EXPECT_EQ(std::u16string(CtlTextBtnGetText(hand.control)), u"A longer");
}
