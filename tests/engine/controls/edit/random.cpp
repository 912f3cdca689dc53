// Sends random keys to the edit control and to stb_textedit, and compares the texts.
#include "editharness.h"

using ReferenceText = std::u16string;

// A bit above all key codes here, so it can be combined with them: LEFT | SHIFT is 0x110000.
static constexpr i32 SHIFT = 0x100000;
enum : i32 {
    // The codes start just above 0xFFFF, the largest char16_t, so no typed character can be taken
    // for a command.
    LEFT = 0x10000,
    RIGHT,
    UP,
    DOWN,
    HOME,
    END,
    TEXT_START,
    TEXT_END,
    DELETE,
    BACKSPACE,
    UNDO,
    REDO
};

// stb_textedit is configured by macros. The header is included twice: first for its types, which
// LayoutRow needs, then with STB_TEXTEDIT_IMPLEMENTATION for the code, which needs LayoutRow and
// InsertText.
#define STB_TEXTEDIT_CHARTYPE char16_t
#define STB_TEXTEDIT_STRING ReferenceText
#define STB_TEXTEDIT_STRINGLEN(s) static_cast<i32>((s)->size())
// Each character is one unit wide, so an x position equals a column. A newline returns the same
// value as STB_TEXTEDIT_GETWIDTH_NEWLINE, by which the library recognizes it.
#define STB_TEXTEDIT_GETWIDTH(s, n, i) ((*(s))[static_cast<usize>((n) + (i))] == '\n' ? -1.0f : 1.0f)
#define STB_TEXTEDIT_GETWIDTH_NEWLINE -1.0f
// -1 means that the key types nothing: 'm' gives 109, LEFT gives -1.
#define STB_TEXTEDIT_KEYTOTEXT(key) ((key) < 0x10000 ? (key) : -1)
#define STB_TEXTEDIT_GETCHAR(s, i) (*(s))[static_cast<usize>(i)]
#define STB_TEXTEDIT_NEWLINE u'\n'
#define STB_TEXTEDIT_K_SHIFT SHIFT
#define STB_TEXTEDIT_K_LEFT LEFT
#define STB_TEXTEDIT_K_RIGHT RIGHT
#define STB_TEXTEDIT_K_UP UP
#define STB_TEXTEDIT_K_DOWN DOWN
// The library needs codes for the page keys, though the test never presses them; these two lie
// outside the enum and leave the SHIFT bit clear.
#define STB_TEXTEDIT_K_PGUP 0x20000
#define STB_TEXTEDIT_K_PGDOWN 0x20001
#define STB_TEXTEDIT_K_LINESTART HOME
#define STB_TEXTEDIT_K_LINEEND END
#define STB_TEXTEDIT_K_TEXTSTART TEXT_START
#define STB_TEXTEDIT_K_TEXTEND TEXT_END
#define STB_TEXTEDIT_K_DELETE DELETE
#define STB_TEXTEDIT_K_BACKSPACE BACKSPACE
#define STB_TEXTEDIT_K_UNDO UNDO
#define STB_TEXTEDIT_K_REDO REDO
#include <stb/stb_textedit.h>

// A row runs up to and including its newline and is never wrapped. In "mm\nm" the row at 0 has 3
// characters and the row at 3 has 1; at the end of the text the count is 0.
static void LayoutRow(StbTexteditRow * row, ReferenceText * reference, i32 first) {
    const usize end = reference->find(u'\n', static_cast<usize>(first));
    const usize count =
        (end == ReferenceText::npos ? reference->size() : end + 1) - static_cast<usize>(first);
    *row = {0, static_cast<f32>(count), 1, 0, 1, static_cast<i32>(count)};
}
static bool InsertText(ReferenceText * reference, i32 index, const char16_t * added, i32 count) {
    reference->insert(static_cast<usize>(index), added, static_cast<usize>(count));
    // True tells the library that the text was inserted, so that it advances its cursor.
    return true;
}
#define STB_TEXTEDIT_LAYOUTROW(row, s, n) LayoutRow(row, s, n)
#define STB_TEXTEDIT_DELETECHARS(s, i, n) (s)->erase(static_cast<usize>(i), static_cast<usize>(n))
#define STB_TEXTEDIT_INSERTCHARS(s, i, c, n) InsertText(s, i, c, n)
#define STB_TEXTEDIT_IMPLEMENTATION
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wunused-function"
#include <stb/stb_textedit.h>
#pragma clang diagnostic pop

TEST(CtlEdit, RandomKeysMatchReferenceEditor) {
    static constexpr struct {
        i32 key;
        u32 osKey, modifiers;
    } KEYS[] = {{LEFT, OS_KEY_LEFT, 0},
                {RIGHT, OS_KEY_RIGHT, 0},
                {HOME, OS_KEY_HOME, 0},
                {END, OS_KEY_END, 0},
                {DELETE, OS_KEY_DELETE, 0},
                {BACKSPACE, OS_KEY_BACKSPACE, 0},
                {UP, OS_KEY_UP, 0},
                {DOWN, OS_KEY_DOWN, 0},
                {TEXT_START, OS_KEY_HOME, FRAME_MODIFIER_CTRL},
                {TEXT_END, OS_KEY_END, FRAME_MODIFIER_CTRL}};
    EditHarness edit;
    TestRandom random;
    for (const bool isSingleLine : {true, false}) {
        edit.Recreate(isSingleLine ? 0 : u32{CTL_EDIT_STYLE_MULTILINE}, {2000, 60});
        // Text, state and control all start anew for each mode, so that both editors begin empty.
        ReferenceText reference;
        STB_TexteditState state;
        stb_textedit_initialize_state(&state, isSingleLine);
        for (u32 i = 0; i < 4000; ++i) {
            // The selection's start may lie behind its end, so the two are compared for inequality
            // only.
            const bool hasSelection = state.select_start != state.select_end;
            if (random.OneIn(2)) {
                // Only one letter is typed, so that columns match in both editors.
                const char16_t c = random.OneIn(5) ? isSingleLine ? u' ' : u'\n' : u'm';
                // The edit takes a new line as the Enter key, the reference as a character.
                if (c == '\n')
                    edit.PressKey(OS_KEY_ENTER);
                else
                    FrameSend<FrameMsgChar>(FrameFind(edit.control), {c, false, 0});
                stb_textedit_key(&reference, &state, c);
            } else {
                const auto & key = KEYS[random.Below(ArrayLength(KEYS))];
                const bool withShift = random.OneIn(2) && key.key != DELETE;
                const bool isVertical = key.key == UP || key.key == DOWN;
                const bool isHomeOrEnd = key.key == HOME || key.key == END;
                // A newline at the cursor still counts: in "m\nm" position 1 is in the first line,
                // position 2 in the last.
                const bool isLastLine =
                    reference.find('\n', static_cast<usize>(state.cursor)) == ReferenceText::npos;
                // Skip what differs on purpose: these keys clear a selection at different ends, and stb_textedit
                // mishandles vertical moves in the last line.
                if ((isVertical && isSingleLine) || (isVertical && isLastLine) ||
                    ((isVertical || isHomeOrEnd) && hasSelection && !withShift))
                    continue;
                edit.PressKey(key.osKey, key.modifiers | (withShift ? FRAME_MODIFIER_SHIFT : 0));
                stb_textedit_key(&reference, &state, key.key | (withShift ? SHIFT : 0));
                if (isHomeOrEnd) {  // our caret would stay at the line ends in later vertical moves; Left resets that
                    edit.PressKey(OS_KEY_LEFT, FRAME_MODIFIER_SHIFT);
                    stb_textedit_key(&reference, &state, LEFT | SHIFT);
                }
            }
            // Carets are not compared directly. If they drift apart, a later insertion or deletion
            // lands in different places and the texts differ.
            ASSERT_EQ(edit.Text(), reference) << "after " << i << " keys";
            // Stepping only now and then also covers several keys that arrive within one frame.
            if (random.OneIn(5)) edit.frameHarness.Step();
        }
    }
}
