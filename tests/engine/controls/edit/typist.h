// typist.h - a hand that types into an edit, and reads what is in it.
#pragma once
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/hand.h"
#include "testlib/texts.h"

// Types into an edit that lives under the parent of Hand, and reads back its text. The constructor
// lets Hand create a first edit and at once replaces it through Begin, which a test may call again
// for other styles or another frame procedure. Type turns a string into key and character
// messages, and stops early if the control has been destroyed.
class Typist : public Hand {
public:
    Typist() : Hand(CtlEditProc) { Begin(0); }

    void Begin(u32 styles, const Coord2f & size = {300, 30}, FrameProc proc = CtlEditProc) {  // another edit
        if (FrameIsValid(control)) FrameDestroy(control);
        control = Add(proc, styles, nullptr, size);
        FrameSetFocus(control);
        // Empties the log, so that the notifications of creation and focus do not mix with those
        // of the test.
        Heard();
    }

    // '<' and '>' are Left and Right, '[' and ']' Home and End, '{' and '}' Up and Down, '-' Backspace, '+' Delete,
    // '\n' Enter; '^' is Shift with the next key, '~' Ctrl.
    void Type(const char16_t * keys) {
        static constexpr struct {
            char16_t sign;
            OsKey key;
        } KEYS[] = {{'<', OS_KEY_LEFT},      {'>', OS_KEY_RIGHT},  {'[', OS_KEY_HOME},
                    {']', OS_KEY_END},       {'{', OS_KEY_UP},     {'}', OS_KEY_DOWN},
                    {'-', OS_KEY_BACKSPACE}, {'+', OS_KEY_DELETE}, {'\n', OS_KEY_ENTER}};
        // Collects '^' and '~' for one key: in "^<<" the first Left has Shift and the second has
        // none.
        u32 modifiers = 0;
        for (; *keys && FrameIsValid(control); ++keys) {
            if (*keys == '^' || *keys == '~') {
                modifiers |= *keys == '^' ? FRAME_MODIFIER_SHIFT : FRAME_MODIFIER_CTRL;
                continue;
            }
            const auto * key =
                std::ranges::find(KEYS, *keys, &std::remove_reference_t<decltype(*KEYS)>::sign);
            // With a modifier a plain character goes out as a key, so "~A" is Ctrl with key 'A';
            // without one it is sent as typed text.
            if (key != std::end(KEYS))
                Strike(key->key, modifiers);
            else if (modifiers)
                Strike(*keys, modifiers);
            else
                FrameSend<FrameMsgChar>(FrameFind(control), {*keys, false, 0});
            modifiers = 0;
        }
    }
    void Strike(u32 key, u32 modifiers = 0) {
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyDown>(frame, {{key, false, modifiers}});
    }

    std::u16string Text() const {
        // One element more than the text leaves room for a terminator, which pop_back removes
        // again.
        std::u16string text(CtlEditGetTextLength(control) + 1, u'?');
        CtlEditGetText(control, text.data(), static_cast<u32>(text.size()));
        text.pop_back();
        return text;
    }
};

inline std::string Narrow(const std::u16string & text) { return TestTexts::Narrow(text.c_str()); }
