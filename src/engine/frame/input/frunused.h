// frunused.h - for keys that a control has received because of the keyboard focus, but does not use.
//
// Such a key is forwarded to the frames that have registered for it. So the player can still walk, and open and close
// windows, after moving a slider or clicking a check box. Text fields do not forward keys.
#pragma once
#include "engine/frame/framemsg.h"

// Ignores Tab, which moves the focus, and does nothing if the frame has lost the focus.
void FrameForwardKey(FrameId frame, const FrameKey & key);
