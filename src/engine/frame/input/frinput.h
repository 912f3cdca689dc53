// frinput.h - keyboard, mouse, cursors, title bars and edges, timers and tips: their data in each frame, and the
// functions that the frame system calls.
//
// frkey.cpp and frmouse.cpp receive the input events, and find the frame for each. Presses on the edges and the
// caption of a frame go to frnonclient.cpp, which resizes and moves it.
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
    u32 buttons = 0;  // pressed on this frame and still held; bit n: button n
    FrameMouseBits flags = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER;
    u32 pressCountAtCreation = 0;  // value of s_pressCount when the frame was created
};

// Creation, state changes and destruction. `changed`: bits of the changed states.
void FrameKeyOnClassStackBuilt(Frame * frame);  // a modal frame takes the keyboard focus
void FrameKeyOnStateChange(Frame * frame, u32 changedStates);
void FrameKeyOnDestroy(Frame * frame);
void FrameMouseOnClassStackBuilt(Frame * frame);  // a new menu closes the previous one
void FrameMouseOnStateChange(Frame * frame, u32 changedStates);
void FrameMouseOnDestroy(Frame * frame);
void FrameTitleOnDestroy(Frame * frame);
void FrameCursorOnDestroy(Frame * frame);
void FrameTimerOnDestroy(Frame * frame);
void FrameTipOnDestroy(Frame * frame);

// The tick
void FrameTimersBeginTick(f32 seconds);  // length of the new tick; call it before the events are handled
void FrameTimersUpdate(f32 seconds);     // call it after the events
void FrameMouseInvalidateHover();        // call it if another frame may be under the pointer now
void FrameMouseUpdateHover();            // does nothing unless FrameMouseInvalidateHover was called
void FrameCursorUpdate();                // updates the image of the hardware cursor
void FrameCursorDraw();                  // draws the software cursor, if there is no hardware cursor
void FrameCursorOnScreenSizeChange();

void FrameInputInit();  // registers the handlers for keyboard, text and mouse events
void FrameInputShutdown();
void FrameMouseInit();
void FrameMouseShutdown();
void FrameTitlesOnLanguageChange();

// The tip and the drag image are created by the frame system, and stay above all popups.
constexpr u32 FRAME_CHILD_TIP = ~0u;         // child code in the root
constexpr u32 FRAME_CHILD_DRAG_IMAGE = ~1u;  // child code in the root
Frame * FrameGetTip();                       // null if no tip is shown
bool FrameIsTip(const Frame * frame);
Coord2f FrameGetTipPosition(const Coord2f & size);  // position on the screen for a tip of this size
bool FrameIsDragImage(const Frame * frame);

// --- between the files of this folder ---

void FramePressKey(const EventKey & key);  // also for extra mouse buttons, which are handled as keys
void FrameReleaseKey(const EventKey & key);
bool FrameSetFocus(Frame * frame);
bool FrameIsBlockedByModal(Frame * frame);  // a visible modal frame is drawn above it
bool FrameCancelDragOrMenu();  // for Escape: cancels a drag, else closes the menu; false: there was neither

Coord2f FrameGetPointer();                     // pointer position on the screen, in units
void FrameDragImageMove();                     // moves the drag image to the pointer
void FrameCursorShowFor(const Frame * frame);  // frame under the pointer; null: shows the system cursor
void FrameSelectSystemCursor(FrameCursor cursor);
void FrameTipShowFor(Frame * owner);  // null: hides the tip

// The element that is pressed, and the one under the pointer.
struct FrameElements {
    FrameElement pressed;
    FrameElement hovered;
};
FrameElements FrameGetElements(const Frame * frame);

// Input on the non-client area: close button, caption and edges. It only affects the frame of FrameNonClientTrack.
void FrameNonClientTrack(Frame * frame);  // null: stops tracking
void FrameNonClientPress(const EventMouse & mouse, FrameElement element);
void FrameNonClientMove(const EventMouse & mouse, FrameElement element);
void FrameNonClientRelease(const EventMouse & mouse, FrameElement element);
