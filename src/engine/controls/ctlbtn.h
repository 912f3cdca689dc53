// ctlbtn.h - buttons, check boxes and radio buttons.
//
// The caption is a coded text, passed to FrameCreate. An underscore marks the hotkey: C presses "_Close". Alt+C does,
// too, before any other frame receives it.
//
// A skin is a class on top of the button. It answers FrameMsgContentRequest for the face (kind 0, background layer)
// and for the check mark (kind 1), and the two messages below.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLBTN_STYLE_CANCEL = 0x2000;          // pressed by Escape
constexpr u32 CTLBTN_STYLE_DEFAULT = 0x4000;         // pressed by Enter and Space
constexpr u32 CTLBTN_STYLE_DEFAULT_LAST = 0x400000;  // pressed by Enter and Space if no other frame uses them
constexpr u32 CTLBTN_STYLE_TOGGLE = 0x8000;
// Activated when the mouse button is pressed, not when it is released.
constexpr u32 CTLBTN_STYLE_ON_PRESS = 0x10000;
constexpr u32 CTLBTN_STYLE_PLAIN = 0x20000;  // for toggles and radio buttons: looks like a normal button
// Radio buttons: checking one unchecks the others of its group. A group begins at a sibling with CTLBTN_STYLE_GROUP.
constexpr u32 CTLBTN_STYLE_RADIO = 0x40000;
constexpr u32 CTLBTN_STYLE_GROUP = 0x80000;
constexpr u32 CTLBTN_STYLE_WIDE = 0x100000;    // width at least 3 times the height
constexpr u32 CTLBTN_STYLE_WIDER = 0x200000;   // width at least 4.5 times the height
constexpr u32 CTLBTN_STYLE_WIDEST = 0x300000;  // width at least 6 times the height
// For buttons with irreversible effects. They ignore clicks in the first half second after they have appeared, moved
// or changed their meaning, because the player may have aimed at something else.
constexpr u32 CTLBTN_STYLE_IGNORE_EARLY_CLICKS = 0x2000000;
constexpr u32 CTLBTN_STYLE_IGNORE_EARLY_KEYS = 0x4000000;  // the same for keys, except Escape

void CtlBtnProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlBtnClick(FrameId btn);
void CtlBtnSetChecked(FrameId btn, bool isChecked);  // sends no notification
bool CtlBtnIsChecked(FrameId btn);
bool CtlBtnIsPushed(FrameId btn);                // held down by the mouse
void CtlBtnRestartEarlyClickTimer(FrameId btn);  // call it when the button's meaning has changed
void CtlBtnSetCodedText(FrameId btn, const CodedChar * codedText);
void CtlBtnSetText(FrameId btn, const char16_t * literal);
const char16_t * CtlBtnGetText(FrameId btn);  // empty until it is decoded
// Shows an image instead of the check mark. The button adds its own reference to the list.
void CtlBtnSetImageList(FrameId btn, HFrameImageList list);
void CtlBtnSetImageIndex(FrameId btn, u32 image);
void CtlBtnSetBlink(FrameId btn, f32 seconds);  // blinking caption; 0: off

// --- for skins

enum CtlBtnPart : u32 {  // FrameMsgContentRequest::kind
    CTLBTN_PART_FACE,
    CTLBTN_PART_CHECK_MARK,
};
struct CtlBtnMsgText {  // draws the caption
    static constexpr u32 ID = 79;
    FrameText text;
    bool isHidden;  // true in the dark phase of a blinking caption
};
struct CtlBtnMsgCheckMark {  // size of the check mark, and its distance from the caption
    static constexpr u32 ID = 80;
    Coord2f size;
    f32 gap;
};
