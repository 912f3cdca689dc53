// ctlbtn.h - a button, a check box, or one of several radio buttons.
//
// It takes its caption, coded, at its creation. An underscore marks the key that presses the button: "_Close" is pressed
// by C, and by Alt with C before anybody else gets that.
//
// A skin stands above the button: it answers FrameMsgContentRequest with the face (kind 0, into the ground layer) and the mark
// of a check box (kind 1), and the two messages below.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLBTN_STYLE_CANCEL = 0x2000;          // Escape presses it
constexpr u32 CTLBTN_STYLE_DEFAULT = 0x4000;         // Enter and Space do
constexpr u32 CTLBTN_STYLE_DEFAULT_LAST = 0x400000;  // ... when nobody else wants them
constexpr u32 CTLBTN_STYLE_TOGGLE = 0x8000;
constexpr u32 CTLBTN_STYLE_ON_PRESS = 0x10000;  // acts when the mouse button goes down, not up
constexpr u32 CTLBTN_STYLE_PLAIN = 0x20000;     // a toggle or radio button that looks like a button
constexpr u32 CTLBTN_STYLE_RADIO = 0x40000;     // pressing it releases the others of its group,
constexpr u32 CTLBTN_STYLE_GROUP = 0x80000;     // which begins at a sibling with this one
constexpr u32 CTLBTN_STYLE_WIDE = 0x100000;     // at least 3 times as wide as high,
constexpr u32 CTLBTN_STYLE_WIDER = 0x200000;    // 4.5,
constexpr u32 CTLBTN_STYLE_WIDEST = 0x300000;   // 6
// For what costs something: a press counts half a second after the button came, moved, or began to mean something else.
constexpr u32 CTLBTN_STYLE_IGNORE_EARLY_CLICKS = 0x2000000;
constexpr u32 CTLBTN_STYLE_IGNORE_EARLY_KEYS = 0x4000000;  // likewise a key, but for Escape

void CtlBtnProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlBtnClick(FrameId btn);
void CtlBtnSetChecked(FrameId btn, bool isChecked);  // tells nobody
bool CtlBtnIsChecked(FrameId btn);
bool CtlBtnIsPushed(FrameId btn);                // by the mouse
void CtlBtnRestartEarlyClickTimer(FrameId btn);  // the player has not chosen what it is about now
void CtlBtnSetCodedText(FrameId btn, const CodedChar * codedText);
void CtlBtnSetText(FrameId btn, const char16_t * literal);
const char16_t * CtlBtnGetText(FrameId btn);  // empty while it is not there
// An image in the place of the mark; keeps its own handle.
void CtlBtnSetImageList(FrameId btn, HFrameImageList list);
void CtlBtnSetImageIndex(FrameId btn, u32 image);
void CtlBtnSetBlink(FrameId btn, f32 seconds);  // its caption comes and goes; 0: no more

// --- for skins

enum CtlBtnPart : u32 {  // FrameMsgContentRequest::kind
    CTLBTN_PART_FACE,
    CTLBTN_PART_CHECK_MARK,
};
struct CtlBtnMsgText {  // paint the caption
    static constexpr u32 ID = 79;
    FrameText text;
    bool isHidden;  // it blinks
};
struct CtlBtnMsgCheckMark {  // how large is the mark, and how far is the caption from it?
    static constexpr u32 ID = 80;
    Coord2f size;
    f32 gap;
};
