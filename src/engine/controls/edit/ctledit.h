// ctledit.h - text fields with one or several lines.
//
// The field notifies its parent of changes by the player, not of changes by the program. The styles define which
// characters are accepted. Text is UTF-16; surrogate pairs are never split.
//
// With CTL_EDIT_STYLE_ENABLE_IME, the field supports input methods, and displays their composition in the text.
//
// A skin is a class on top of the field. It answers FrameMsgContentRequest for the parts, and the messages at the
// end.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTL_EDIT_STYLE_ALPHA = 0x2000;  // only letters; with NUMERIC also digits
constexpr u32 CTL_EDIT_STYLE_LOWER_CASE = 0x4000;
constexpr u32 CTL_EDIT_STYLE_UPPER_CASE = 0x8000;  // with LOWER_CASE: only the first letter of each word
constexpr u32 CTL_EDIT_STYLE_NO_PASTE = 0x10000;
constexpr u32 CTL_EDIT_STYLE_ENABLE_IME = 0x20000;
constexpr u32 CTL_EDIT_STYLE_NO_SCROLLBAR = 0x40000;
constexpr u32 CTL_EDIT_STYLE_MULTILINE = 0x80000;
// Only single spaces between words. Requires ALPHA or NUMERIC.
constexpr u32 CTL_EDIT_STYLE_MULTIWORD = 0x100000;
constexpr u32 CTL_EDIT_STYLE_NO_NEWLINE = 0x200000;
constexpr u32 CTL_EDIT_STYLE_NO_WHITESPACE = 0x400000;
constexpr u32 CTL_EDIT_STYLE_NUMERIC = 0x800000;
constexpr u32 CTL_EDIT_STYLE_PASSWORD = 0x1000000;  // displays asterisks, and allows no copying
// By default, gaining the focus selects all, and losing it clears the selection.
constexpr u32 CTL_EDIT_STYLE_KEEP_SELECTION = 0x2000000;

struct EditChanged {};     // the player changed the text
struct EditFocusChanged {  // the field gained or lost the keyboard focus
    bool hasFocus;
};
struct EditEnter {};                     // the player pressed Enter
struct EditEscape {};                    // the player pressed Escape
struct EditTab {};                       // the player pressed Tab
void CtlEditProc(const FrameMsg & msg);  // no createParam

// Moves the caret to the end, or in multi-line fields to the start.
void CtlEditSetText(FrameId edit, const char16_t * text);
void CtlEditGetText(FrameId edit, char16_t * text, u32 chars);  // cut off if the buffer is too small
u32 CtlEditGetTextLength(FrameId edit);                         // length without the terminator
void CtlEditSetMaxChars(FrameId edit, u32 chars);               // maximum length, with the terminator
void CtlEditSetSelection(FrameId edit, u32 caret, u32 anchor);  // character indexes; equal: no selection
// Displayed while the field is empty; null: none.
void CtlEditSetHintText(FrameId edit, const CodedChar * codedText);
// One value per character; 0: none, 1: error.
void CtlEditSetHighlights(FrameId edit, u32 count, const u32 * highlights);
void CtlEditSetReadOnly(FrameId edit, bool isReadOnly);
bool CtlEditIsReadOnly(FrameId edit);
bool CtlEditIsComposing(FrameId edit);  // an input method is composing text

// --- for skins

enum CtlEditPart : u32 {  // FrameMsgContentRequest::kind
    CTL_EDIT_PART_BACKGROUND,
    CTL_EDIT_PART_CARET,
    CTL_EDIT_PART_HIGHLIGHT,   // plus the value of CtlEditSetHighlights
    CTL_EDIT_PART_CLAUSE = 5,  // clause of a composition; plus its ImeAttribute
    CTL_EDIT_PART_INPUT_LANGUAGE = 12,
    CTL_EDIT_PART_SELECTION,
    CTL_EDIT_PARTS,
};
struct CtlEditMsgText {  // draws a line of text
    static constexpr u32 ID = 79;
    FrameText text;
    bool isHint;
};
struct CtlEditMsgCapsLock {  // the Caps Lock warning of password fields; text = null: no warning
    static constexpr u32 ID = 80;
    const CodedChar * text = nullptr;
    FrameProc proc = nullptr;  // optional class on top of the text control
};
struct CtlEditMsgProcs {  // classes of the child windows
    static constexpr u32 ID = 81;
    FrameProc candidates;  // see ctlime.h
    FrameProc reading;
    FrameProc scroll;
};
