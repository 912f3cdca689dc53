// frheld.h - which keys are held, and who got them.
//
// Who acts for as long as a key is down asks here whether it still is, when another one has come up: of two keys for one
// action, or of two opposite ones. What went down in a field for text is held, but was never his.
#pragma once
#include "engine/frame/frame.h"

// Returns true while this OsKey or action is held, if the frame received the press.
bool FrameOwnsKeyPress(FrameId frame, u32 key);
bool FrameIsKeyDown(u32 key);  // an OsKey, whoever got it; also the extra buttons of a mouse

// If the frame that received a press has been destroyed, this frame owns the press from now on, and receives its
// release. Returns true if this frame owns it.
bool FrameTakeOverKeyPress(FrameId frame, u32 action);
bool FrameTakeOverMousePress(FrameId frame, u32 button);  // also sends the press again

struct ModalOpened {};  // an event: nothing outside of a modal frame gets input from now on

// Of a registration: it also holds while a modal frame keeps the others out.
constexpr auto FRAME_KEY_DURING_MODAL = static_cast<FrameKeyBits>(0x80);
