// frstack.h - the place of popups that come by themselves.
//
// A new popup lies above all others, which is right for what the player has asked for. What comes without being asked
// can make way: nobody is told, and the keyboard stays where it is.
#pragma once
#include "engine/frame/framemsg.h"

void FrameLowerBelow(FrameId popup, FrameId other);  // if it lies above the other popup
