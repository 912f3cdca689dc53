// ctledit.h - a field that the player types into: one line, or many.
//
// It says what he did by its notifications; what the program sets tells nobody. Its styles decide which characters it
// takes. Text is UTF-16, and a character outside of the first plane is two of its units, which stay together.
//
// A field with CTL_EDIT_STYLE_ENABLE_IME also takes what an input method composes, and shows it in the text while it
// is not finished.
//
// A skin stands above the field: it answers FrameMsgContentRequest with the parts, and the messages at the end.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTL_EDIT_STYLE_ALPHA = 0x2000;  // letters alone; with NUMERIC digits too
constexpr u32 CTL_EDIT_STYLE_LOWER_CASE = 0x4000;
constexpr u32 CTL_EDIT_STYLE_UPPER_CASE = 0x8000;  // with LOWER_CASE every word begins with a capital
constexpr u32 CTL_EDIT_STYLE_NO_PASTE = 0x10000;
constexpr u32 CTL_EDIT_STYLE_ENABLE_IME = 0x20000;
constexpr u32 CTL_EDIT_STYLE_NO_SCROLLBAR = 0x40000;
constexpr u32 CTL_EDIT_STYLE_MULTILINE = 0x80000;
// Words with one blank between them; with ALPHA or NUMERIC.
constexpr u32 CTL_EDIT_STYLE_MULTIWORD = 0x100000;
constexpr u32 CTL_EDIT_STYLE_NO_NEWLINE = 0x200000;
constexpr u32 CTL_EDIT_STYLE_NO_WHITESPACE = 0x400000;
constexpr u32 CTL_EDIT_STYLE_NUMERIC = 0x800000;
constexpr u32 CTL_EDIT_STYLE_PASSWORD = 0x1000000;        // shows asterisks, and copies nothing
constexpr u32 CTL_EDIT_STYLE_KEEP_SELECTION = 0x2000000;  // else the focus selects all, and takes it back

struct EditChanged {};     // by the player
struct EditFocusChanged {  // it got the keyboard, or has lost it
    bool hasFocus;
};
struct EditEnter {};  // these keys were pressed in it
struct EditEscape {};
struct EditTab {};
void CtlEditProc(const FrameMsg & msg);  // no createParam

void CtlEditSetText(FrameId edit, const char16_t * text);            // the caret stands behind it
void CtlEditGetText(FrameId edit, char16_t * text, u32 chars);       // cut if it does not fit
u32 CtlEditGetTextLength(FrameId edit);                              // without the terminator
void CtlEditSetMaxChars(FrameId edit, u32 chars);                    // with the terminator
void CtlEditSetSelection(FrameId edit, u32 caret, u32 anchor);       // two places in the text; equal: none
void CtlEditSetHintText(FrameId edit, const CodedChar * codedText);  // stands in the empty field; null: none
// Of each character: 0 none, 1 a fault.
void CtlEditSetHighlights(FrameId edit, u32 count, const u32 * marks);
void CtlEditSetReadOnly(FrameId edit, bool isReadOnly);
bool CtlEditIsReadOnly(FrameId edit);
bool CtlEditIsComposing(FrameId edit);  // what is in it is not finished

// --- for skins

enum CtlEditPart : u32 {  // FrameMsgContentRequest::kind
    CTL_EDIT_PART_BACKGROUND,
    CTL_EDIT_PART_CARET,
    CTL_EDIT_PART_HIGHLIGHT,   // plus the mark
    CTL_EDIT_PART_CLAUSE = 5,  // of a composition; plus its ImeAttribute
    CTL_EDIT_PART_INPUT_LANGUAGE = 12,
    CTL_EDIT_PART_SELECTION,
    CTL_EDIT_PARTS,
};
struct CtlEditMsgText {  // paint a line
    static constexpr u32 ID = 79;
    FrameText text;
    bool isHint;
};
struct CtlEditMsgCapsLock {  // what warns of Caps Lock in a password? Nothing without a text
    static constexpr u32 ID = 80;
    const CodedChar * text = nullptr;
    FrameProc proc = nullptr;  // on top of the text
};
struct CtlEditMsgProcs {  // what are its windows?
    static constexpr u32 ID = 81;
    FrameProc candidates;  // ctlime.h
    FrameProc reading;
    FrameProc scroll;
};
