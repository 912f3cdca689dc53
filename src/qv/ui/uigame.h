// uigame.h - the way through the program: login, characters, the world, and back.
//
// The game frame holds one screen at a time, and where the player is follows from which one that is (UiGetState). It
// hears from the game's state that a travel begins, a map is there or a connection has ended, and from the screens what
// the player wants; it makes and ends them, and sends him on his way.
#pragma once
#include "engine/frame/frame.h"

void UiGameProc(const FrameMsg & msg);
