// frheld.h - which keys are held down, and which frames received their presses.
//
// Actions that last as long as a key is held, such as walking, use this when another key is released: the player can
// hold two keys for one action, or for opposite ones. A key that was pressed in a text field is held, but does not
// belong to the action.
#pragma once
#include "engine/frame/frame.h"

// Returns true while this OsKey or action is held, if the frame received the press.
bool FrameOwnsKeyPress(FrameId frame, u32 key);
bool FrameIsKeyDown(u32 key);  // an OsKey, whichever frame received the press; also extra mouse buttons

// If the frame that received a press has been destroyed, this frame owns the press from now on, and receives its
// release. Returns true if this frame owns it.
bool FrameTakeOverKeyPress(FrameId frame, u32 action);
bool FrameTakeOverMousePress(FrameId frame, u32 button);  // also sends the press again

struct ModalOpened {};  // an event: a modal frame now blocks the input of all others

// Flag for FrameRegisterKey: also works while a modal frame blocks the input.
constexpr auto FRAME_KEY_DURING_MODAL = static_cast<FrameKeyBits>(0x80);
