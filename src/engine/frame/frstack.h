// frstack.h - the place of what comes and goes by itself.
//
// A new popup lies above all others, which is right for what the player has asked for. What comes without being asked
// can make way: nobody is told, and the keyboard stays where it is.
#pragma once
#include "engine/frame/framemsg.h"

void FrameLowerBelow(FrameId popup, FrameId other);  // if it lies above the other popup
// Above every popup from now on: what goes lies over what takes its place.
void FrameMakeOverlay(FrameId frame);
