// The edit beside another one, under keys that nobody would press in this order. Several come between two pictures.
#include "typist.h"

using Buffer = std::u16string;

static constexpr i32 SHIFT = 0x100000;
enum : i32 {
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

#define STB_TEXTEDIT_CHARTYPE char16_t
#define STB_TEXTEDIT_STRING Buffer
#define STB_TEXTEDIT_STRINGLEN(s) static_cast<i32>((s)->size())
#define STB_TEXTEDIT_GETWIDTH(s, n, i) ((*(s))[static_cast<usize>((n) + (i))] == '\n' ? -1.0f : 1.0f)
#define STB_TEXTEDIT_GETWIDTH_NEWLINE -1.0f
#define STB_TEXTEDIT_KEYTOTEXT(key) ((key) < 0x10000 ? (key) : -1)
#define STB_TEXTEDIT_GETCHAR(s, i) (*(s))[static_cast<usize>(i)]
#define STB_TEXTEDIT_NEWLINE u'\n'
#define STB_TEXTEDIT_K_SHIFT SHIFT
#define STB_TEXTEDIT_K_LEFT LEFT
#define STB_TEXTEDIT_K_RIGHT RIGHT
#define STB_TEXTEDIT_K_UP UP
#define STB_TEXTEDIT_K_DOWN DOWN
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

static void Row(StbTexteditRow * row, Buffer * text, i32 first) {
    const usize end = text->find(u'\n', static_cast<usize>(first));
    const usize count = (end == Buffer::npos ? text->size() : end + 1) - static_cast<usize>(first);
    *row = {0, static_cast<f32>(count), 1, 0, 1, static_cast<i32>(count)};
}
static bool Insert(Buffer * text, i32 at, const char16_t * added, i32 count) {
    text->insert(static_cast<usize>(at), added, static_cast<usize>(count));
    return true;
}
#define STB_TEXTEDIT_LAYOUTROW(row, s, n) Row(row, s, n)
#define STB_TEXTEDIT_DELETECHARS(s, i, n) (s)->erase(static_cast<usize>(i), static_cast<usize>(n))
#define STB_TEXTEDIT_INSERTCHARS(s, i, c, n) Insert(s, i, c, n)
#define STB_TEXTEDIT_IMPLEMENTATION
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wunused-function"
#include <stb/stb_textedit.h>
#pragma clang diagnostic pop

TEST(CtlEdit, DoesAsAnotherEditDoes) {
    static constexpr struct {
        i32 key;
        u32 ours, modifiers;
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
    Typist typist;
    TestRandom random;
    for (const bool isSingle : {true, false}) {
        typist.Begin(isSingle ? 0 : u32{CTL_EDIT_STYLE_MULTILINE}, {2000, 60});
        Buffer text;
        STB_TexteditState state;
        stb_textedit_initialize_state(&state, isSingle);
        for (u32 i = 0; i < 4000; ++i) {
            const bool isSelected = state.select_start != state.select_end;
            if (random.OneIn(2)) {
                // All as wide: columns agree.
                const char16_t c = random.OneIn(5) ? isSingle ? u' ' : u'\n' : u'm';
                if (c == '\n')
                    typist.Strike(OS_KEY_ENTER);
                else
                    FrameSend<FrameMsgChar>(FrameFind(typist.control), {c, false, 0});
                stb_textedit_key(&text, &state, c);
            } else {
                const auto & key = KEYS[random.Below(ArrayLength(KEYS))];
                const bool isShifted = random.OneIn(2) && key.key != DELETE;
                const bool isUpright = key.key == UP || key.key == DOWN;
                const bool isLevel = key.key == HOME || key.key == END;
                const bool isLastLine = text.find('\n', static_cast<usize>(state.cursor)) == Buffer::npos;
                // The two leave a selection at different ends, and the other one loses its way in the last line.
                if ((isUpright && isSingle) || (isUpright && isLastLine) ||
                    ((isUpright || isLevel) && isSelected && !isShifted))
                    continue;
                typist.Strike(key.ours, key.modifiers | (isShifted ? FRAME_MODIFIER_SHIFT : 0));
                stb_textedit_key(&text, &state, key.key | (isShifted ? SHIFT : 0));
                if (isLevel) {  // ours keeps to the line's end on its way up and down
                    typist.Strike(OS_KEY_LEFT, FRAME_MODIFIER_SHIFT);
                    stb_textedit_key(&text, &state, LEFT | SHIFT);
                }
            }
            ASSERT_EQ(typist.Text(), text) << "after " << i << " keys";
            if (random.OneIn(5)) typist.bench.Step();
        }
    }
}
