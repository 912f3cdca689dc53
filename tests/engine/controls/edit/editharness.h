// editharness.h - types into an edit control and reads its text.
#pragma once
#include "engine/controls/controlharness.h"
#include "engine/controls/edit/ctledit.h"
#include "testlib/texts.h"

// Replaces the edit that the base class creates with one made by Recreate, then drives it with
// messages sent straight to its frame. All methods work on the inherited `control`, so a test can
// call Recreate again for another style and go on with the same harness. Type translates a short
// script into PressKey calls and character messages, and Text reads the result back.
class EditHarness : public ControlHarness {
public:
    EditHarness() : ControlHarness(CtlEditProc) { Recreate(0); }

    void Recreate(u32 styles, const Coord2f & size = {300, 30}, FrameProc proc = CtlEditProc) {
        if (FrameIsValid(control)) FrameDestroy(control);
        control = AddControl(proc, styles, nullptr, size);
        FrameSetFocus(control);
        // Drops what creation and focus have logged, so that the next TakeLog returns what the
        // test itself caused.
        TakeLog();
    }

    // '<' and '>' are Left and Right, '[' and ']' Home and End, '{' and '}' Up and Down, '-' Backspace, '+' Delete,
    // '\n' Enter; '^' is Shift with the next key, '~' Ctrl.
    void Type(const char16_t * input) {
        static constexpr struct {
            char16_t symbol;
            OsKey key;
        } KEYS[] = {{'<', OS_KEY_LEFT},      {'>', OS_KEY_RIGHT},  {'[', OS_KEY_HOME},
                    {']', OS_KEY_END},       {'{', OS_KEY_UP},     {'}', OS_KEY_DOWN},
                    {'-', OS_KEY_BACKSPACE}, {'+', OS_KEY_DELETE}, {'\n', OS_KEY_ENTER}};
        // Modifiers add up until a key uses them: "^~[" sends Home with Shift and Ctrl, and the
        // key after it has none.
        u32 modifiers = 0;
        // Validity is checked before each key, because a key may lead a notification handler to
        // destroy the control.
        for (; *input && FrameIsValid(control); ++input) {
            if (*input == '^' || *input == '~') {
                modifiers |= *input == '^' ? FRAME_MODIFIER_SHIFT : FRAME_MODIFIER_CTRL;
                continue;
            }
            const auto * key =
                std::ranges::find(KEYS, *input, &std::remove_reference_t<decltype(*KEYS)>::symbol);
            if (key != std::end(KEYS))
                PressKey(key->key, modifiers);
            else if (modifiers)
                PressKey(*input, modifiers);
            else
                FrameSend<FrameMsgChar>(FrameFind(control), {*input, false, 0});
            modifiers = 0;
        }
    }
    void PressKey(u32 key, u32 modifiers = 0) {
        if (Frame * frame = FrameFind(control)) FrameSend<FrameMsgKeyDown>(frame, {{key, false, modifiers}});
    }

    std::u16string Text() const {
        // The extra element is room for a terminator and is dropped below, so an empty text gives
        // an empty string.
        std::u16string text(CtlEditGetTextLength(control) + 1, u'?');
        CtlEditGetText(control, text.data(), static_cast<u32>(text.size()));
        text.pop_back();
        return text;
    }
};

inline std::string ToUtf8(const std::u16string & text) { return TestTexts::ToUtf8(text.c_str()); }
