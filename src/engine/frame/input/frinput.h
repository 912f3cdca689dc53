// frinput.h - what keys, mouse, cursors, window edges, timers and tips keep in each frame, and how the frame system
// calls them.
#pragma once
#include "base/rtl/list.h"
#include "engine/frame/frame.h"
#include <memory>

struct Frame;
struct FrameKeyNode;
struct FrameCursorArt;
struct FrameTimerNode;
struct FrameTip;
struct FrameTitle;

struct FrameKeyPart {};
struct FrameMousePart {
    u32            buttons = 0;  // held on this frame
    FrameMouseBits flags = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER;
};
struct FrameTitlePart {};
struct FrameCursorPart {};
struct FrameTimerPart {};
struct FrameTipPart {};

// A frame's life. `changed`: the states that did.
void FrameKeyOnStack(Frame * frame);  // its classes are known: a modal frame takes the focus
void FrameKeyOnState(Frame * frame, u32 changed);
void FrameKeyOnDestroy(Frame * frame);
void FrameMouseOnStack(Frame * frame);  // a menu takes the place of another
void FrameMouseOnState(Frame * frame, u32 changed);
void FrameMouseOnDestroy(Frame * frame);
void FrameTitleOnDestroy(Frame * frame);
void FrameCursorOnCreate(Frame * frame);
void FrameCursorOnDestroy(Frame * frame);
void FrameTimerOnDestroy(Frame * frame);
void FrameTipOnDestroy(Frame * frame);

// The tick
void FrameTimersUpdate(f32 seconds);
void FrameMouseHoverChanged();  // something moved under the pointer
void FrameMouseUpdateHover();   // if so
void FrameCursorUpdate();       // the picture of the hardware cursor
void FrameCursorDraw();         // the software one
void FrameCursorOnScreenSize();

void FrameInputInit();  // takes the events of keys, text and mouse
void FrameInputShutdown();
void FrameTitlesOnLanguage();

// The two frames that the system makes itself lie above the popups.
bool FrameIsTip(const Frame * frame);
bool FrameIsDragImage(const Frame * frame);

// What of the frame is pressed, and what the pointer is over.
struct FrameElements {
    FrameElement click;
    FrameElement track;
};
FrameElements FrameGetElements(const Frame * frame);
