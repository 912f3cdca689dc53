/*
 * Drives a small dialog with synthetic input events and checks the texts, selections and button
 * presses that result. The test class builds the dialog from a table of controls and passes keys,
 * characters and mouse events to OnInput. What the dialog reports back through its virtual methods
 * is recorded in two fields, which the tests compare with expected values. No real screen or input
 * device takes part, since SDL runs with its offscreen driver.
 */
#include "base/os/dialog/osdialog.h"
#include "base/os/system/clipboard.h"
#include "testlib/test.h"
#include <SDL.h>
#include <algorithm>
#include <cstdlib>

namespace {

enum : u16 {
    NAME = 100,
    NOTES,
    AGREE,
    OTHER,
    TREE,
    NAME_LABEL,
    TEXT_LABEL,
};
// The tests depend on the order of the entries: Tab and the arrow keys go from OTHER to DIALOG_OK
// and DIALOG_CANCEL, and from there around to NAME, the first entry that is not a label.
constexpr DialogControl CONTROLS[] = {
    {TEXT_LABEL, DIALOG_LABEL, 0, 8, 6, 240, 16},
    {NAME_LABEL, DIALOG_LABEL, 0, 8, 26, 60, 8},
    {NAME, DIALOG_EDIT, 0, 8, 36, 110, 14},
    {NOTES, DIALOG_EDIT, DIALOG_MULTILINE, 8, 56, 110, 50},
    {TREE, DIALOG_TREE, 0, 126, 36, 120, 70},
    {AGREE, DIALOG_CHECK, 0, 8, 112, 100, 10},
    {OTHER, DIALOG_BUTTON, 0, 84, 126, 50, 14},
    {DIALOG_OK, DIALOG_BUTTON, 0, 140, 126, 50, 14},
    {DIALOG_CANCEL, DIALOG_BUTTON, 0, 196, 126, 50, 14},
};

class CTestDialog : public OsDialog {
public:
    CTestDialog() {
        // Must precede Create, because SDL chooses its video driver when the video system starts.
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        Create("Test", {254, 146}, CONTROLS, ArrayLength(CONTROLS));
        SetText(TEXT_LABEL,
                "A text that is longer than the line and therefore goes on in the next one, where "
                "it ends between two words.");
        SetText(NAME_LABEL, "&Name");
        SetText(AGREE, "&I have read this");
        SetText(OTHER, "&Details");
        SetText(DIALOG_OK, "OK");
        SetText(DIALOG_CANCEL, "Cancel");
    }

    void OnCommand(u32 id) override { pressed.push_back(id); }
    // Fills the tree one level at a time. Item 1 receives "home" with value 2, item 2 receives
    // "games" with value 3, and item 3 receives nothing although it was added in the same way as
    // its parents.
    void OnExpand(u32, DialogTreeItem * item, uptr value) override {
        if (value < 3) AddItem(TREE, item, value == 1 ? u"home" : u"games", value + 1, true);
    }
    void OnSelect(u32, uptr value) override { selected = value; }

    // Input by the player.
    void Type(const char16_t * text) {
        // One character event per UTF-16 unit, without key events around it.
        for (; *text; ++text) OnInput({OS_INPUT_CHAR, 0, 0, *text, 0, nullptr});
    }
    // The modifiers go down before the key and up after it, as on a keyboard. Without the release
    // they would still count as held for the next key.
    void Key(u32 key, std::initializer_list<u32> with = {}) {
        for (const u32 modifier : with) OnInput({OS_INPUT_KEY_DOWN, 0, 0, modifier, 0, nullptr});
        OnInput({OS_INPUT_KEY_DOWN, 0, 0, key, 0, nullptr});
        OnInput({OS_INPUT_KEY_UP, 0, 0, key, 0, nullptr});
        for (const u32 modifier : with) OnInput({OS_INPUT_KEY_UP, 0, 0, modifier, 0, nullptr});
    }
    void Mouse(OsInputType type, i32 x, i32 y, u32 flag = 0) { OnInput({type, x, y, 0, flag, nullptr}); }
    // Presses and releases at the same point, 8 pixels inside the upper left corner, so that the
    // control must be larger than that in both directions.
    void Click(u32 id) {
        const HostRect rect = GetRect(id);
        Mouse(OS_INPUT_BUTTON_DOWN, rect.left + 8, rect.top + 8);
        Mouse(OS_INPUT_BUTTON_UP, rect.left + 8, rect.top + 8);
    }
    std::u16string Text(u32 id) const {
        char16_t text[1024];
        GetText(id, text, ArrayLength(text));
        return text;
    }
    // OnPaint receives only the width, so the buffer must have enough rows for the whole dialog.
    // Places that are not painted keep the light grey 0xF0.
    void WriteScreenshot(const char * name) {
        const u32 width = 800, height = 400;
        std::vector<u8> bits(width * height * 3, 0xF0);
        std::vector<u32> pixels(width * height);
        OnPaint(bits.data(), width);
        // The painted bytes are in the order blue, green, red. The bytes 10 20 30 (hexadecimal)
        // become the opaque pixel 0xFF302010.
        for (u32 i = 0; i < pixels.size(); ++i)
            pixels[i] = 0xFF000000 | u32{bits[i * 3 + 2]} << 16 | u32{bits[i * 3 + 1]} << 8 | bits[i * 3];
        TestWriteImage(name, pixels.data(), width, height);
    }

    std::vector<u32> pressed;
    // Value of the item selected last; 0 is used by no item of the tests and means that nothing
    // was selected yet.
    uptr selected = 0;
};

// Has no expectations of its own; the result is the picture, with text, selection, open tree and
// check mark visible together.
TEST(OsDialog, DrawsAllControls) {
    CTestDialog dialog;
    dialog.SetText(NAME, u"Wilhelmina Thorne-\u00C4\u00D6");
    dialog.SetText(
        NOTES,
        u"The first line\n\nThe third one is long enough to break and go on\nfourth\nfifth\nsixth\nseventh");
    DialogTreeItem * root = dialog.AddItem(TREE, nullptr, u"Computer", 1, true);
    dialog.Expand(TREE, root);
    dialog.SetChecked(AGREE, true);
    dialog.FocusControl(NAME);
    dialog.Key(OS_KEY_RIGHT, {OS_KEY_SHIFT, OS_KEY_CTRL});
    dialog.Key(OS_KEY_LEFT, {OS_KEY_SHIFT, OS_KEY_CTRL});
    // Alt is not released, so the picture shows the dialog while the key is held.
    dialog.OnInput({OS_INPUT_KEY_DOWN, 0, 0, OS_KEY_ALT, 0, nullptr});
    dialog.WriteScreenshot("osdialog");
}

// Random keys in a text field, compared with the same edits of a plain string.
TEST(OsDialog, TextFieldMatchesStringModel) {
    CTestDialog dialog;
    TestRandom random;
    std::u16string text, copied;
    // The selection lies between the two, in either order; if they are equal, there is none.
    usize caret = 0, anchor = 0;
    dialog.SetMaxChars(NAME, 24);
    dialog.FocusControl(NAME);
    // Replaces the selection and cuts the new text to the room left under the limit of 24. With 23
    // characters and no selection, pasting "abc" inserts only "a" and leaves the caret at 24. An
    // empty text just deletes the selection.
    const auto replace = [&](const std::u16string & by) {
        const usize start = std::min(caret, anchor), selected = std::max(caret, anchor) - start;
        const usize freeChars = 24 - (text.size() - selected);
        text.replace(start, selected, by.substr(0, freeChars));
        caret = anchor = start + std::min(freeChars, by.size());
    };
    for (u32 i = 0; i < 3000; ++i) {
        const bool shift = random.OneIn(3);
        const std::initializer_list<u32> with = {OS_KEY_SHIFT}, ctrl = {OS_KEY_CTRL};
        const auto key = [&](u32 code) { shift ? dialog.Key(code, with) : dialog.Key(code); };
        // With Shift the anchor stays behind and the selection grows or shrinks; without it the
        // selection ends.
        const auto move = [&](usize caretIndex) {
            caret = caretIndex;
            if (!shift) anchor = caretIndex;
        };
        switch (random.Below(9)) {
        case 0:
            key(OS_KEY_LEFT);
            // Without Shift, an arrow key first collapses a selection to its edge instead of
            // moving on. With anchor 2 and caret 5, Left leads to 2, while Shift+Left leads to 4
            // and keeps the anchor.
            move(caret != anchor && !shift ? std::min(caret, anchor) : caret - (caret > 0));
            break;
        case 1:
            key(OS_KEY_RIGHT);
            move(caret != anchor && !shift ? std::max(caret, anchor) : caret + (caret < text.size()));
            break;
        case 2:
            key(OS_KEY_HOME);
            move(0);
            break;
        case 3:
            key(OS_KEY_END);
            move(text.size());
            break;
        case 4:
            dialog.Key(OS_KEY_BACKSPACE);
            // Without a selection, the character before the caret is selected first, so that the
            // same replacement deletes it. At the start of the text nothing happens.
            if (caret == anchor && anchor) --anchor;
            replace(u"");
            break;
        case 5:
            // Copying without a selection must leave the earlier clipboard text in place.
            if (caret != anchor)
                copied =
                    text.substr(std::min(caret, anchor), std::max(caret, anchor) - std::min(caret, anchor));
            dialog.Key('C', ctrl);
            break;
        case 6:
            // Before the first copy the clipboard may hold text that the model does not know.
            if (copied.empty()) break;
            dialog.Key('V', ctrl);
            replace(copied);
            break;
        // The values 6 to 8 all type a letter, so that the field fills up and reaches its limit.
        default: {
            const char16_t letter[] = {static_cast<char16_t>('a' + random.Below(26)), 0};
            dialog.Type(letter);
            replace(letter);
        }
        }
        // The caret is not compared directly; a wrong position shows up with a later edit.
        ASSERT_EQ(dialog.Text(NAME), text) << "step " << i;
    }
}

TEST(OsDialog, CaretCrossesWrappedLines) {
    CTestDialog dialog;
    dialog.FocusControl(NOTES);
    dialog.Type(u"one");
    dialog.Key(OS_KEY_ENTER);
    dialog.Type(u"two, which is much longer than the field is wide");
    dialog.Key(OS_KEY_UP);  // the first row of the long line, then the line "one"
    dialog.Key(OS_KEY_UP);
    dialog.Key(OS_KEY_END);
    dialog.Type(u"!");
    EXPECT_EQ(dialog.Text(NOTES), u"one!\ntwo, which is much longer than the field is wide");
    // Undoes only the "!", not the text typed before the caret was moved.
    dialog.Key('Z', {OS_KEY_CTRL});
    EXPECT_EQ(dialog.Text(NOTES), u"one\ntwo, which is much longer than the field is wide");
    dialog.Key(OS_KEY_DOWN);
    dialog.Key(OS_KEY_HOME);
    // At the start of the long line, Backspace removes the line break and joins the lines to
    // "onetwo, which". Ctrl+Delete then removes "two, " with its comma and space.
    dialog.Key(OS_KEY_BACKSPACE);
    dialog.Key(OS_KEY_DELETE, {OS_KEY_CTRL});
    EXPECT_EQ(dialog.Text(NOTES), u"onewhich is much longer than the field is wide");

    // Other programs may put any characters on the clipboard.
    OsClipboardSetText(u"a\tb\r\n\u0001c\U0001F600");
    // Selects everything, so that the paste replaces the old text. The tab becomes a space, CR LF
    // a single line break, and the control character disappears.
    dialog.Key('A', {OS_KEY_CTRL});
    dialog.Key('V', {OS_KEY_CTRL});
    EXPECT_EQ(dialog.Text(NOTES), u"a b\nc\U0001F600");
    // The last character consists of two UTF-16 units, which must be deleted together.
    dialog.Key(OS_KEY_BACKSPACE);
    EXPECT_EQ(dialog.Text(NOTES), u"a b\nc");
}

TEST(OsDialog, KeysAndMousePressButtons) {
    CTestDialog dialog;
    // Returns the ids recorded since the previous call and empties the list, so that each check
    // sees only its own presses.
    const auto pressed = [&] { return std::exchange(dialog.pressed, {}); };
    using Ids = std::vector<u32>;
    dialog.FocusControl(NAME);
    dialog.Key(OS_KEY_ENTER);
    EXPECT_EQ(pressed(), Ids{DIALOG_OK});
    dialog.Key(OS_KEY_ESCAPE);
    EXPECT_EQ(pressed(), Ids{DIALOG_CANCEL});
    // Alt with the marked letter presses the button and also moves the focus there, which is why
    // Space presses it a second time.
    dialog.Key('D', {OS_KEY_ALT});
    dialog.Key(OS_KEY_SPACE);
    EXPECT_EQ(pressed(), (Ids{OTHER, OTHER}));
    dialog.Key(OS_KEY_RIGHT);
    dialog.Key(OS_KEY_TAB);
    // Enter presses the focused button, here Cancel; OK is its target only from a field such as
    // NAME.
    dialog.Key(OS_KEY_ENTER);
    EXPECT_EQ(pressed(), Ids{DIALOG_CANCEL});
    dialog.Key(OS_KEY_TAB);  // over the labels to the first field
    dialog.Type(u"x");
    EXPECT_EQ(dialog.Text(NAME), u"x");
    dialog.Click(AGREE);
    EXPECT_TRUE(dialog.IsChecked(AGREE));
    dialog.Key('I', {OS_KEY_ALT});
    EXPECT_FALSE(dialog.IsChecked(AGREE));
    EXPECT_EQ(pressed(), (Ids{AGREE, AGREE}));

    // A button is not pressed if the mouse is released elsewhere, or if it is disabled.
    const HostRect ok = dialog.GetRect(DIALOG_OK);
    dialog.Mouse(OS_INPUT_BUTTON_DOWN, ok.left + 5, ok.top + 5);
    dialog.Mouse(OS_INPUT_BUTTON_UP, ok.left - 20, ok.top + 5);
    // Disabling must block both ways to the button, the click and Enter in a text field.
    dialog.SetEnabled(DIALOG_OK, false);
    dialog.Click(DIALOG_OK);
    dialog.FocusControl(NAME);
    dialog.Key(OS_KEY_ENTER);
    EXPECT_EQ(pressed(), Ids{});
}

TEST(OsDialog, ClickKeepsComposition) {
    CTestDialog dialog;
    dialog.FocusControl(NAME);
    SDL_Event event = {};
    // The dialog's window id is not known here, so the loop below counts up from 1 until SDL finds
    // a window.
    event.edit = {.type = SDL_TEXTEDITING, .windowID = 1, .text = "\uc694", .start = 1};
    while (!SDL_GetWindowFromID(event.edit.windowID)) ++event.edit.windowID;
    SDL_PushEvent(&event);
    for (u32 i = 0; i < 2; ++i)
        HostMouseGetPosition();  // without a screen, events are only processed together with other work
    // The click takes the focus away from the field, and the unfinished character must end up in
    // its text rather than vanish.
    dialog.Click(DIALOG_OK);
    EXPECT_EQ(dialog.Text(NAME), u"\uc694");
}

TEST(OsDialog, TreeFillsWhenExpanded) {
    CTestDialog dialog;
    dialog.AddItem(TREE, nullptr, u"Computer", 1, true);
    dialog.FocusControl(TREE);
    dialog.Key(OS_KEY_DOWN);
    EXPECT_EQ(dialog.selected, 1u);
    dialog.Key(OS_KEY_RIGHT);  // opens the first, then goes to its child, opens that
    dialog.Key(OS_KEY_RIGHT);
    EXPECT_EQ(dialog.selected, 2u);
    dialog.Key(OS_KEY_RIGHT);
    // Typing a letter goes to the item that starts with it, regardless of case.
    dialog.Type(u"G");
    EXPECT_EQ(dialog.selected, 3u);
    dialog.Key(OS_KEY_RIGHT);  // turns out to be empty
    dialog.Key(OS_KEY_RIGHT);
    EXPECT_EQ(dialog.selected, 3u);
    dialog.Key(OS_KEY_HOME);
    dialog.Key(OS_KEY_LEFT);  // closes
    // End selects the last visible item. That is the root again only if the item was really
    // closed.
    dialog.Key(OS_KEY_END);
    EXPECT_EQ(dialog.selected, 1u);
}

}  // namespace
