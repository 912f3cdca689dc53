// frinput.h - what keys, mouse, cursors, window edges, timers and tips keep in each frame, and how the frame system
// calls them.
//
// The event loop's input comes to frkey.cpp and frmouse.cpp, which find out whom it is for. Presses on a frame's edges
// and caption go on to frnonclient.cpp, which moves and sizes the frame.
#pragma once
#include "base/rtl/list.h"
#include "engine/frame/frame.h"

struct Frame;
struct FrameCursorArt;
struct FrameTip;
struct FrameTitle;
struct EventKey;
struct EventMouse;

struct FrameMousePart {
    u32 buttons = 0;  // held on this frame
    FrameMouseBits flags = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER;
    u32 pressesBefore = 0;  // it was made: anywhere, since the start
};

// A frame's life. `changed`: the states that did.
void FrameKeyOnClassStack(Frame * frame);  // its classes are known: a modal frame takes the focus
void FrameKeyOnState(Frame * frame, u32 changed);
void FrameKeyOnDestroy(Frame * frame);
void FrameMouseOnClassStack(Frame * frame);  // a menu takes the place of another
void FrameMouseOnState(Frame * frame, u32 changed);
void FrameMouseOnDestroy(Frame * frame);
void FrameTitleOnDestroy(Frame * frame);
void FrameCursorOnDestroy(Frame * frame);
void FrameTimerOnDestroy(Frame * frame);
void FrameTipOnDestroy(Frame * frame);

// The tick
void FrameTimersBeginTick(
    f32 seconds);                     // so long was the step that begins: it is over before its events come
void FrameTimersUpdate(f32 seconds);  // ... and they have been handled
void FrameMouseInvalidateHover();     // something moved under the pointer
void FrameMouseUpdateHover();         // if so
void FrameCursorUpdate();             // the picture of the hardware cursor
void FrameCursorDraw();               // the software one
void FrameCursorOnScreenSize();

void FrameInputInit();  // takes the events of keys, text and mouse
void FrameInputShutdown();
void FrameMouseInit();
void FrameMouseShutdown();
void FrameTitlesOnLanguage();

// The two frames that the system makes itself lie above the popups.
constexpr u32 FRAME_CHILD_TIP = ~0u;  // their codes below the root
constexpr u32 FRAME_CHILD_DRAG_IMAGE = ~1u;
Frame * FrameGetTip();  // null: none is shown
bool FrameIsTip(const Frame * frame);
Coord2f FrameGetTipPosition(const Coord2f & size);  // where it hangs, on the screen, being as large as this
bool FrameIsDragImage(const Frame * frame);

// --- between the parts ---

void FramePressKey(const EventKey & key);  // the extra buttons of a mouse are keys
void FrameReleaseKey(const EventKey & key);
bool FrameGiveFocus(Frame * frame);
bool FrameIsCovered(Frame * frame);  // a modal frame stands between it and the player
bool FrameMouseEscape();             // ends a drag, else closes the menu; false: there was neither

Coord2f FrameGetPointer();                    // in units, on the screen
void FrameCursorMove();                       // the pointer did
void FrameCursorShowOf(const Frame * frame);  // that of the frame under the pointer; null: the system's
void FrameSelectSystemCursor(FrameCursor cursor);
void FrameTipShowOf(Frame * owner);  // null: none

// What of the frame is pressed, and what the pointer is over.
struct FrameElements {
    FrameElement pressed;
    FrameElement hovered;
};
FrameElements FrameGetElements(const Frame * frame);

// Presses on a frame's own elements. The frame is tracked until another one lies under the pointer.
void FrameTrack(Frame * frame);  // null: none
void FrameTrackPress(const EventMouse & mouse, FrameElement element);
void FrameTrackMove(const EventMouse & mouse, FrameElement element);
void FrameTrackRelease(const EventMouse & mouse, FrameElement element);
