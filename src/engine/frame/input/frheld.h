// frheld.h - which keys are held, and who got them.
//
// Who acts for as long as a key is down asks here whether it still is, when another one has come up: of two keys for one
// action, or of two opposite ones. What went down in a field for text is held, but was never his.
#pragma once
#include "engine/frame/frame.h"

bool FrameHasPress(FrameId frame, u32 key);  // it got this OsKey or action, and the player has not let go yet
bool FrameIsKeyDown(u32 key);                // an OsKey, whoever got it; also the extra buttons of a mouse

// Likewise, and what a frame had got that has gone since is this one's from now on: its release, too.
bool FrameInheritsPress(FrameId frame, u32 action);
bool FrameInheritsMouse(FrameId frame, u32 button);  // ... of the mouse: tells it of the press, once more

struct ModalCame {};  // an event: nothing outside of a modal frame gets input from now on

// Of a registration: it also holds while a modal frame keeps the others out.
constexpr auto FRAME_KEY_OVER_MODAL = static_cast<FrameKeyBits>(0x80);
