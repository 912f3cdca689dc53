// uigame.h - the state machine of the interface: login, character selection, the world, and back.
//
// The game frame shows one screen at a time, which determines the interface's state (UiGetState). It creates and
// destroys the screens when the game's state reports a travel, a loaded map or the end of a connection, and when a
// screen reports what the player has chosen.
#pragma once
#include "engine/frame/frame.h"

void UiGameProc(const FrameMsg & msg);
