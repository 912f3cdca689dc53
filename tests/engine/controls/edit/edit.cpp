/*
 * Tests the edit control from the keyboard, the clipboard and the mouse, and at the end the text
 * buffer CtlEditText on its own. Most tests use an EditHarness, whose Type takes a string in which
 * some symbols stand for keys, and then compare the text or the notification log. Recreate gives
 * them a fresh edit with other styles. The mouse test works with a plain FrameHarness instead, so
 * that clicks go to screen positions.
 */
#include "base/os/system/clipboard.h"
#include "base/rtl/array.h"
#include "editharness.h"
#include "engine/controls/edit/ctledittext.h"

TEST(CtlEdit, KeysMoveCaretAndChangeText) {
    // In `keys`, < > { } are the arrow keys, [ and ] are Home and End, - is Backspace and + is
    // Delete. ^ holds Shift and ~ holds Ctrl for the next key. In the first case, "abc<<x" gives
    // "axbc" with the caret after the x, ">y" gives "axbyc", and "[z]w" adds a letter at each end.
    struct {
        u32 styles;
        const char16_t * keys;
        const char16_t * text;
    } const CASES[] = {
        {0, u"abc<<x>y[z]w", u"zaxbycw"},
        {0, u"abc-<+", u"a"},
        {0, u"abcd<^<^<x", u"axd"},
        {0, u"abcd^[x", u"x"},
        {0, u"abcd<^<^<<x", u"axbcd"},  // Left moves to the start of the selection
        {0, u"abcd<^<^<>x", u"abcxd"},
        {0, u"one two  three~<x", u"one two  xthree"},
        {0, u"one two  three~<~<x", u"one xtwo  three"},
        {0, u"one two  three[~>x", u"one xtwo  three"},
        {0, u"one two[>>>~>x", u"one xtwo"},
        {0, u"one two^~<-", u"one "},
        {0, u"one~Ax", u"x"},
        {0, u"a\U0001F600b<-<x", u"xab"},  // a surrogate pair is one character
        {0, u"a\U0001F600b[>+", u"ab"},
        {0, u"\U0001F600<x>y", u"x\U0001F600y"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\ncd{x", u"abx\ncd"},
        {CTL_EDIT_STYLE_MULTILINE, u"aaaa\na\n\naaaa<{{{x",
         u"aaaxa\na\n\naaaa"},  // the column is kept across shorter lines
        {CTL_EDIT_STYLE_MULTILINE, u"aaaa\na\naaaa]{{x}}y", u"aaaax\na\naaaay"},
        {CTL_EDIT_STYLE_MULTILINE, u"aa\naa{{{x", u"aax\naa"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\ncd[x~[y~]z", u"yab\nxcdz"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab\n", u"ab\n"},
        {CTL_EDIT_STYLE_MULTILINE, u"ab~A{x", u"abx"},  // Up and Down clear the selection
        {CTL_EDIT_STYLE_MULTILINE, u"ab~A}x", u"abx"},
    };
    EditHarness edit;
    for (const auto & testCase : CASES) {
        edit.Recreate(testCase.styles, {300, 200});
        edit.Type(testCase.keys);
        // The converted strings make a failure readable, and the keys tell which case it was.
        EXPECT_EQ(ToUtf8(edit.Text()), ToUtf8(testCase.text)) << ToUtf8(testCase.keys);
        edit.frameHarness.Step();
    }
}

TEST(CtlEdit, StylesRestrictTypedText) {
    // With these styles, spaces at the start, at the end or next to another space do not stay: " a
    // b " becomes "a b".
    constexpr u32 WORDS = CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_ALPHA;
    // Each case style alone forces its case. Both together capitalize words and are applied again
    // as the text changes: in "ab[ x" the A turns back into a small letter once X stands before
    // it.
    constexpr u32 CAPITALS = CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    struct {
        u32 styles;
        const char16_t * input;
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
        {WORDS | CAPITALS, u"ab< ", u"A B"},  // the space makes "b" a new word
        {CTL_EDIT_STYLE_NO_WHITESPACE, u"a b", u"ab"},
        {0, u"a\u00A0b\u202Fc", u"a b c"},
        {WORDS, u"a\u00A0b", u"a b"},
        {CTL_EDIT_STYLE_PASSWORD, u"a\u00A0b", u"a\u00A0b"},  // a password keeps its no-break space
        {CTL_EDIT_STYLE_MULTILINE | CTL_EDIT_STYLE_NO_NEWLINE, u"a\nb", u"ab"},
    };
    EditHarness edit;
    for (const auto & testCase : CASES) {
        edit.Recreate(testCase.styles);
        edit.Type(testCase.input);
        EXPECT_EQ(ToUtf8(edit.Text()), ToUtf8(testCase.text)) << ToUtf8(testCase.input);
    }
    // The two styles exclude each other, so creating an edit with both is expected to fail a
    // check.
    EXPECT_VERIFY(edit.Recreate(CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_PASSWORD));
}

TEST(CtlEdit, NotifiesParentOfInput) {
    EditHarness edit;
    // Home and Backspace leave the text as it is here, yet "edit" is logged twice. The
    // notification therefore does not prove that the text has changed.
    edit.Type(u"a[-");
    EXPECT_EQ(edit.TakeLog(), "edit edit ");
    edit.Type(u"\n");
    for (const u32 key : {OS_KEY_ESCAPE, OS_KEY_TAB, OS_KEY_PAD_ENTER, OS_KEY_LEFT}) edit.PressKey(key);
    EXPECT_EQ(edit.TakeLog(), "enter escape tab enter ");
    // Neither Alt+Enter nor changes made by the program notify the parent; the empty log below
    // covers these calls, too.
    edit.PressKey(OS_KEY_ENTER, FRAME_MODIFIER_ALT);
    CtlEditSetText(edit.control, u"set");
    // The limit includes the terminating zero: 3 leaves room for two characters, so "set" is cut
    // to "se".
    CtlEditSetMaxChars(edit.control, 3);
    EXPECT_EQ(edit.Text(), u"se");
    edit.Type(u"x");
    EXPECT_EQ(edit.TakeLog(), "") << "the edit is full";
    // Typing over a selection works in a full edit, because the selected "e" makes room for the
    // "x".
    edit.Type(u"^<x");
    EXPECT_EQ(edit.Text(), u"sx");
    // Drops the "edit" of that replacement, so the next log holds only what happens while the edit
    // is read-only.
    edit.TakeLog();

    CtlEditSetReadOnly(edit.control, true);
    // Typing, deleting, cutting and pasting all leave a read-only edit unchanged and log nothing,
    // while focus changes are still reported.
    edit.Type(u"a-+~X~V");
    EXPECT_EQ(edit.Text(), u"sx");
    FrameSetFocus(FRAME_NONE);
    FrameSetFocus(edit.control);
    EXPECT_EQ(edit.TakeLog(), "focus:0 focus:1 ");

    // The edit is destroyed inside its own Enter notification, so its code must not use the frame
    // after notifying.
    edit.onNotify = [](const FrameNotifyMsg & notify) { FrameDestroy(notify.frame); };
    edit.Type(u"\n");
    EXPECT_FALSE(FrameIsValid(edit.control));
}

TEST(CtlEdit, CanBeDestroyedByEachNotification) {
    EditHarness edit;
    for (const u32 styles :
         {u32{CTL_EDIT_STYLE_ENABLE_IME}, CTL_EDIT_STYLE_MULTILINE, CTL_EDIT_STYLE_PASSWORD}) {
        // Each run sends the same input but destroys the edit in a later notification: the first
        // one in run 0, the third in run 2. Input sent after that finds no frame and is dropped.
        for (u32 notificationsBefore = 0; notificationsBefore < 12; ++notificationsBefore) {
            edit.control = edit.AddControl(CtlEditProc, styles, nullptr, {100, 60});
            u32 remaining = notificationsBefore;
            edit.onNotify = [&](const FrameNotifyMsg & notify) {
                // The counter wraps around after reaching zero, so later notifications in the run
                // do not destroy the frame again.
                if (!remaining--) FrameDestroy(notify.frame);
            };
            FrameSetFocus(edit.control);
            edit.Type(u"ab-\n+~A~X");
            edit.PressKey(OS_KEY_ESCAPE);
            edit.PressKey(OS_KEY_TAB);
            edit.PressMouse();
            edit.MoveMouse({50, 20});
            FrameSetFocus(FRAME_NONE);
            edit.frameHarness.Step();
            // Needed for runs that have fewer notifications than the count asks for.
            if (FrameIsValid(edit.control)) FrameDestroy(edit.control);
        }
    }
}

// --- the clipboard and the mouse ----------------------------------------------------------------------

static std::u16string ClipboardText() {
    // The result is a string of its own, so it stays valid when this local array is gone.
    TArray<char16_t> text;
    return OsClipboardGetText(100000, &text);
}

TEST(CtlEdit, ClipboardKeysCopyAndPaste) {
    EditHarness edit;
    // Ctrl+Left goes to the start of "two", Shift+End selects it and Ctrl+X cuts it, which leaves
    // "one " for the two pastes at the start.
    edit.Type(u"one two~<^]~X");
    EXPECT_EQ(ClipboardText(), u"two");
    edit.Type(u"[~V~V");
    EXPECT_EQ(edit.Text(), u"twotwoone ");

    // In a single line, the pasted line break and the tab each become one space. A multiline edit
    // keeps the break as "\n", unless NO_NEWLINE turns it into a space as well. A typed line break
    // is dropped with that style instead.
    OsClipboardSetText(u"a\r\nb\tc");
    edit.Type(u"~A~V");
    EXPECT_EQ(edit.Text(), u"a b c");
    // Six characters fit, and five are there already, so only the first "a" of the clipboard is
    // pasted.
    CtlEditSetMaxChars(edit.control, 7);
    edit.Type(u"[>~V");
    EXPECT_EQ(edit.Text(), u"aa b c") << "the text after the caret is kept";
    edit.Recreate(CTL_EDIT_STYLE_MULTILINE);
    edit.Type(u"~V");
    EXPECT_EQ(edit.Text(), u"a\nb c");
    edit.Recreate(CTL_EDIT_STYLE_MULTILINE | CTL_EDIT_STYLE_NO_NEWLINE);
    edit.Type(u"~A~V");
    EXPECT_EQ(edit.Text(), u"a b c");
    edit.Recreate(CTL_EDIT_STYLE_MULTILINE);
    OsClipboardSetText(u"a line\r\n");
    edit.Type(u"~A~V");
    EXPECT_EQ(edit.Text(), u"a line\n");
    edit.Recreate(CTL_EDIT_STYLE_PASSWORD);
    edit.Type(u"~V");
    EXPECT_EQ(edit.Text(), u"a line") << "without the line break";
    edit.Recreate(CTL_EDIT_STYLE_MULTILINE);
    CtlEditSetText(edit.control, u"");
    // The text is longer than an edit can take. The paste is cut off at 65534 characters rather
    // than refused.
    const std::u16string longText(100000, u'm');
    OsClipboardSetText(longText.c_str());
    edit.Type(u"~V");
    edit.frameHarness.Step();
    EXPECT_EQ(CtlEditGetTextLength(edit.control), 65534u);

    OsClipboardSetText(u"before");
    edit.Recreate(CTL_EDIT_STYLE_PASSWORD);
    // A password can be neither copied nor cut: the clipboard keeps its old text, and the cut does
    // not delete anything either.
    edit.Type(u"secret~A~C~X");
    EXPECT_EQ(ClipboardText(), u"before");
    EXPECT_EQ(edit.Text(), u"secret");
}

TEST(CtlEdit, MouseMovesCaretAndSelects) {
    FrameHarness harness;
    const FrameId edit = FrameCreate(FRAME_ROOT, 0, 1, CtlEditProc);
    FrameSetRect(edit, {100, 100}, {400, 30});
    CtlEditSetText(edit, u"mmmm mmmm mmmm");
    harness.Step();
    // Taken from four letters, so that points can be given in letter widths. The text starts 4 to
    // the right of the edit's left side, hence the 104 below, and 115 is the middle of its height.
    const f32 letterWidth = FrameMeasureText(edit, {.text = u"mmmm", .rect = {0, 0, 999, 99}}).x / 4;
    const auto pointAtLetter = [&](f32 letters) { return Coord2f{104 + letters * letterWidth, 115}; };
    const auto text = [&] {
        char16_t buffer[64];
        CtlEditGetText(edit, buffer, 64);
        return ToUtf8(buffer);
    };
    harness.Click(pointAtLetter(2.2f));
    harness.Type(u"x");
    EXPECT_EQ(text(), "x") << "the click that gives focus selects the whole text";
    CtlEditSetText(edit, u"mmmm mmmm mmmm");
    harness.Step();
    // The edit has focus now, so the click sets the caret at the nearest gap between letters: 2.2
    // widths means after the second letter.
    harness.Click(pointAtLetter(2.2f));
    harness.Type(u"x");
    EXPECT_EQ(text(), "mmxmm mmmm mmmm");
    harness.Click(pointAtLetter(1.8f));
    // The drag runs from the gap after the first letter to the one after the fourth, so "y"
    // replaces the "mxm" between them.
    harness.MoveMouse(pointAtLetter(0.8f));
    harness.PressMouse();
    harness.MoveMouse(pointAtLetter(3.9f));
    harness.ReleaseMouse();
    harness.Type(u"y");
    EXPECT_EQ(text(), "mym mmmm mmmm");
    // A double click selects the word together with the space after it, so "z" replaces "mym ".
    harness.DoubleClick(pointAtLetter(2.2f));
    harness.Type(u"z");
    EXPECT_EQ(text(), "zmmmm mmmm");
    // A triple click selects the word, too. A later click moves the caret.
    harness.DoubleClick(pointAtLetter(7.2f));
    harness.Click(pointAtLetter(7.2f));
    harness.Type(u"w");
    EXPECT_EQ(text(), "zmmmm w");
    harness.DoubleClick(pointAtLetter(2.2f));
    // Enough time passes for the next click to count as a single one, which moves the caret.
    harness.Step(1000);
    harness.Click(pointAtLetter(2.2f));
    // FrameHarness types this as a hyphen, not as Backspace. It lands after three letters because
    // z is narrower than m.
    harness.Type(u"-");
    EXPECT_EQ(text(), "zmm-mm w");
    CtlEditSetText(edit, u"zmmmm mmmm");
    harness.MoveMouse(pointAtLetter(0.8f));
    harness.PressMouse();
    // The point lies far outside the edit. The drag still extends the selection, here to the end
    // of the text.
    harness.MoveMouse({900, 700});
    harness.ReleaseMouse();
    harness.Type(u"!");
    EXPECT_EQ(text(), "z!");

    const FrameId multiline = FrameCreate(FRAME_ROOT, CTL_EDIT_STYLE_MULTILINE, 2, CtlEditProc);
    FrameSetRect(multiline, {100, 200}, {400, 60});
    CtlEditSetText(multiline, u"1\n2\n3\n4\n5\n6\n7\n8\n9");
    harness.Step();
    for (u32 i = 0; i < 2; ++i) {  // the first click gives focus and selects all
        harness.Click({400, 250});
        harness.Step();
    }
    harness.Type(u"st");
    char16_t buffer[64];
    CtlEditGetText(multiline, buffer, 64);
    // Only the start is compared: the caret must be at the end of the first line when "st" is
    // typed.
    EXPECT_EQ(ToUtf8(buffer).substr(0, 5), "1st\n2") << "the click does not scroll";
}

// --- the hint -----------------------------------------------------------------------------------------

TEST(CtlEdit, HintIsShownWhileEmpty) {
    EditHarness edit;
    CtlEditSetHintText(edit.control, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Name of a friend"}}));
    // Hands over the decoded hint directly, so the test does not depend on when decoding would
    // finish.
    FrameSend<FrameMsgDecodedText>(FrameFind(edit.control), {0, u"Name of a friend"});
    // Copying in an empty edit yields the hint, although the edit's own text stays empty. The
    // first typed letter then stands alone, without the hint.
    edit.Type(u"]>~C");
    EXPECT_EQ(ClipboardText(), u"Name of a friend");
    EXPECT_EQ(edit.Text(), u"");
    edit.Type(u"x");
    EXPECT_EQ(edit.Text(), u"x");
}

TEST(CtlEdit, ReplacedTextIsWipedFromMemory) {
    CtlEditText text;
    text.SetText(u"lantern 4711", 12);
    // The old pointer is read again after the second SetText, which works only as long as a
    // shorter text reuses the same memory.
    const char16_t * const memory = text.Data();
    text.SetText(u"lamp", 4);
    // Compares all 12 old characters: the 4 of "lamp", then 8 zeros where the rest of the longer
    // text was.
    EXPECT_EQ(std::u16string(memory, 12), std::u16string(u"lamp") + std::u16string(8, 0));
}
