#include "base/os/system/clipboard.h"
#include "base/rtl/array.h"
#include "engine/controls/edit/ctledittext.h"
#include "typist.h"

TEST(CtlEdit, IsWorkedByKeys) {
    struct {
        u32 styles;
        const char16_t * keys;
        const char16_t * text;
    } const CASES[] = {
        {0, u"abc<<x>y[z]w", u"zaxbycw"},
        {0, u"abc-<+", u"a"},
        {0, u"abcd<^<^<x", u"axd"},
        {0, u"abcd^[x", u"x"},
        {0, u"abcd<^<^<<x", u"axbcd"},  // a selection is left at its end
        {0, u"abcd<^<^<>x", u"abcxd"},
        {0, u"one two  three~<x", u"one two  xthree"},
        {0, u"one two  three~<~<x", u"one xtwo  three"},
        {0, u"one two  three[~>x", u"one xtwo  three"},
        {0, u"one two[>>>~>x", u"one xtwo"},
        {0, u"one two^~<-", u"one "},
        {0, u"one~Ax", u"x"},
        {0, u"a\U0001F600b<-<x", u"xab"},  // one character, of two units
        {0, u"a\U0001F600b[>+", u"ab"},
        {0, u"\U0001F600<x>y", u"x\U0001F600y"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\ncd{x", u"abx\ncd"},
        {CTL_EDIT_STYLE_MULTILINE, u"aaaa\na\n\naaaa<{{{x", u"aaaxa\na\n\naaaa"},  // the column is kept
        {CTL_EDIT_STYLE_MULTILINE, u"aaaa\na\naaaa]{{x}}y", u"aaaax\na\naaaay"},
        {CTL_EDIT_STYLE_MULTILINE, u"aa\naa{{{x", u"aax\naa"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\ncd[x~[y~]z", u"yab\nxcdz"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\n", u"ab\n"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab~A{x", u"abx"},  // a selection ends there, too
        {CTL_EDIT_STYLE_MULTILINE, u"ab~A}x", u"abx"},
    };
    Typist typist;
    for (const auto & each : CASES) {
        typist.Begin(each.styles, {300, 200});
        typist.Type(each.keys);
        EXPECT_EQ(Narrow(typist.Text()), Narrow(each.text)) << Narrow(each.keys);
        typist.bench.Step();
    }
}

TEST(CtlEdit, TakesWhatItsStylesAllow) {
    constexpr u32 WORDS = CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_ALPHA;
    constexpr u32 CAPITALS = CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    struct {
        u32 styles;
        const char16_t * typed;
        const char16_t * text;
    } const CASES[] = {
        {CTL_EDIT_STYLE_NUMERIC, u"1a 2.3", u"123"},
        {CTL_EDIT_STYLE_ALPHA, u"1a\u00E9 b", u"a\u00E9b"},
        {CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC, u"a1 !b", u"a1b"},
        {CTL_EDIT_STYLE_UPPER_CASE, u"aBc", u"ABC"},
        {CTL_EDIT_STYLE_LOWER_CASE, u"aBc", u"abc"},
        {CAPITALS, u"hELLO wORLD", u"Hello World"},
        {WORDS, u" a  b ", u"a b"},
        {WORDS | CAPITALS, u"ab[ x", u"Xab"},
        {WORDS | CAPITALS, u"ab< ", u"A B"},  // what follows begins a word now
        {CTL_EDIT_STYLE_NO_WHITESPACE, u"a b", u"ab"},
        {0, u"a\u00A0b\u202Fc", u"a b c"},
        {WORDS, u"a\u00A0b", u"a b"},
        {CTL_EDIT_STYLE_PASSWORD, u"a\u00A0b", u"a\u00A0b"},  // as it was when he chose it
        {CTL_EDIT_STYLE_MULTILINE | CTL_EDIT_STYLE_NO_NEWLINE, u"a\nb", u"ab"},
    };
    Typist typist;
    for (const auto & each : CASES) {
        typist.Begin(each.styles);
        typist.Type(each.typed);
        EXPECT_EQ(Narrow(typist.Text()), Narrow(each.text)) << Narrow(each.typed);
    }
    EXPECT_VERIFY(typist.Begin(CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_PASSWORD));
}

TEST(CtlEdit, SaysWhatThePlayerDid) {
    Typist typist;
    typist.Type(u"a[-");
    EXPECT_EQ(typist.Heard(), "edit edit ");
    typist.Type(u"\n");
    for (const u32 key : {OS_KEY_ESCAPE, OS_KEY_TAB, OS_KEY_PAD_ENTER, OS_KEY_LEFT}) typist.Strike(key);
    EXPECT_EQ(typist.Heard(), "enter escape tab enter ");
    typist.Strike(OS_KEY_ENTER, FRAME_MODIFIER_ALT);
    CtlEditSetText(typist.control, u"set");
    CtlEditSetMaxChars(typist.control, 3);
    EXPECT_EQ(typist.Text(), u"se");
    typist.Type(u"x");
    EXPECT_EQ(typist.Heard(), "") << "it is full";
    typist.Type(u"^<x");
    EXPECT_EQ(typist.Text(), u"sx");
    typist.Heard();

    CtlEditSetReadOnly(typist.control, true);
    typist.Type(u"a-+~X~V");
    EXPECT_EQ(typist.Text(), u"sx");
    FrameSetFocus(FRAME_NONE);
    FrameSetFocus(typist.control);
    EXPECT_EQ(typist.Heard(), "focus:0 focus:1 ");

    typist.onNotify = [](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    typist.Type(u"\n");
    EXPECT_FALSE(FrameIsValid(typist.control));
}

TEST(CtlEdit, GoesWithEachNotification) {
    Typist typist;
    for (const u32 styles :
         {u32{CTL_EDIT_STYLE_ENABLE_IME}, CTL_EDIT_STYLE_MULTILINE, CTL_EDIT_STYLE_PASSWORD}) {
        for (u32 survived = 0; survived < 12; ++survived) {
            typist.control = typist.Add(CtlEditProc, styles, nullptr, {100, 60});
            u32 left = survived;
            typist.onNotify = [&](const FrameNotifyMsg & notify) {
                if (!left--) FrameDestroy(notify.frame);
            };
            FrameSetFocus(typist.control);
            typist.Type(u"ab-\n+~A~X");
            typist.Strike(OS_KEY_ESCAPE);
            typist.Strike(OS_KEY_TAB);
            typist.Press();
            typist.Move({50, 20});
            FrameSetFocus(FRAME_NONE);
            typist.bench.Step();
            if (FrameIsValid(typist.control)) FrameDestroy(typist.control);
        }
    }
}

// --- the clipboard and the mouse ----------------------------------------------------------------------

static std::u16string Clipboard() {
    TArray<char16_t> text;
    return OsClipboardGetText(100000, &text);
}

TEST(CtlEdit, CopiesAndPastes) {
    Typist typist;
    typist.Type(u"one two~<^]~X");
    EXPECT_EQ(Clipboard(), u"two");
    typist.Type(u"[~V~V");
    EXPECT_EQ(typist.Text(), u"twotwoone ");

    OsClipboardSetText(u"a\r\nb\tc");
    typist.Type(u"~A~V");
    EXPECT_EQ(typist.Text(), u"a b c");
    CtlEditSetMaxChars(typist.control, 7);
    typist.Type(u"[>~V");
    EXPECT_EQ(typist.Text(), u"aa b c") << "what stands behind the caret stays";
    typist.Begin(CTL_EDIT_STYLE_MULTILINE);
    typist.Type(u"~V");
    EXPECT_EQ(typist.Text(), u"a\nb c");
    typist.Begin(CTL_EDIT_STYLE_MULTILINE | CTL_EDIT_STYLE_NO_NEWLINE);
    typist.Type(u"~A~V");
    EXPECT_EQ(typist.Text(), u"a b c");
    typist.Begin(CTL_EDIT_STYLE_MULTILINE);
    OsClipboardSetText(u"a line\r\n");
    typist.Type(u"~A~V");
    EXPECT_EQ(typist.Text(), u"a line\n");
    typist.Begin(CTL_EDIT_STYLE_PASSWORD);
    typist.Type(u"~V");
    EXPECT_EQ(typist.Text(), u"a line") << "without its end";
    typist.Begin(CTL_EDIT_STYLE_MULTILINE);
    CtlEditSetText(typist.control, u"");
    const std::u16string longText(100000, u'm');
    OsClipboardSetText(longText.c_str());
    typist.Type(u"~V");
    typist.bench.Step();
    EXPECT_EQ(CtlEditGetTextLength(typist.control), 65534u);

    OsClipboardSetText(u"before");
    typist.Begin(CTL_EDIT_STYLE_PASSWORD);
    typist.Type(u"secret~A~C~X");
    EXPECT_EQ(Clipboard(), u"before");
    EXPECT_EQ(typist.Text(), u"secret");
}

TEST(CtlEdit, IsWorkedByTheMouse) {
    FrameHarness bench;
    const FrameId edit = FrameCreate(FRAME_ROOT, 0, 1, CtlEditProc);
    FrameSetRect(edit, {100, 100}, {400, 30});
    CtlEditSetText(edit, u"mmmm mmmm mmmm");
    bench.Step();
    const f32 letter = FrameMeasureText(edit, {.text = u"mmmm", .rect = {0, 0, 999, 99}}).x / 4;
    const auto at = [&](f32 letters) { return Coord2f{104 + letters * letter, 115}; };
    const auto text = [&] {
        char16_t now[64];
        CtlEditGetText(edit, now, 64);
        return Narrow(now);
    };
    bench.Click(at(2.2f));
    bench.Type(u"x");
    EXPECT_EQ(text(), "x") << "the focus selects all";
    CtlEditSetText(edit, u"mmmm mmmm mmmm");
    bench.Step();
    bench.Click(at(2.2f));
    bench.Type(u"x");
    EXPECT_EQ(text(), "mmxmm mmmm mmmm");
    bench.Click(at(1.8f));
    bench.Move(at(0.8f));
    bench.Press();
    bench.Move(at(3.9f));
    bench.Release();
    bench.Type(u"y");
    EXPECT_EQ(text(), "mym mmmm mmmm");
    bench.DoubleClick(at(2.2f));
    bench.Type(u"z");
    EXPECT_EQ(text(), "zmmmm mmmm");
    bench.Move(at(0.8f));
    bench.Press();
    bench.Move({900, 700});
    bench.Release();
    bench.Type(u"!");
    EXPECT_EQ(text(), "z!");

    const FrameId many = FrameCreate(FRAME_ROOT, CTL_EDIT_STYLE_MULTILINE, 2, CtlEditProc);
    FrameSetRect(many, {100, 200}, {400, 60});
    CtlEditSetText(many, u"1\n2\n3\n4\n5\n6\n7\n8\n9");
    bench.Step();
    for (u32 i = 0; i < 2; ++i) {  // the first press brings the keyboard
        bench.Click({400, 250});
        bench.Step();
    }
    bench.Type(u"st");
    char16_t now[64];
    CtlEditGetText(many, now, 64);
    EXPECT_EQ(Narrow(now).substr(0, 5), "1st\n2") << "its first line is still where it was";
}

// --- the hint -----------------------------------------------------------------------------------------

TEST(CtlEdit, ShowsAHintWhileItIsEmpty) {
    Typist typist;
    CtlEditSetHintText(typist.control, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Name of a friend"}}));
    FrameSend<FrameMsgDecodedText>(FrameFind(typist.control), {0, u"Name of a friend"});
    typist.Type(u"]>~C");
    EXPECT_EQ(Clipboard(), u"Name of a friend");
    EXPECT_EQ(typist.Text(), u"");
    typist.Type(u"x");
    EXPECT_EQ(typist.Text(), u"x");
}

TEST(CtlEdit, KeepsNothingOfAPassword) {
    CtlEditText text;
    text.Set(u"lantern 4711", 12);
    const char16_t * const memory = text.Data();
    text.Set(u"lamp", 4);
    EXPECT_EQ(std::u16string(memory, 12), std::u16string(u"lamp") + std::u16string(8, 0));
}
