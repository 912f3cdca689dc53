// frstack.h - changes the order of popups that open automatically.
//
// A new popup is above all others. That is right for windows that the player has opened. Others can move behind the
// player's windows, without notifications and without a change of the keyboard focus.
#pragma once
#include "engine/frame/framemsg.h"

// Moves a popup behind another one, if it is in front of it.
void FrameLowerBelow(FrameId popup, FrameId other);
// Moves the frame above all popups, for example to fade out over the window that replaces it.
void FrameMakeOverlay(FrameId frame);
