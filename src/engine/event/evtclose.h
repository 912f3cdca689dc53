// evtclose.h - the player wants the window closed, by its cross or by Alt+F4.
//
// Who handles this event ends the program, or asks him first. Without a handler it ends at once.
#pragma once
#include "engine/event/event.h"

constexpr u32 EVENT_CLOSE = 10;  // u32: 0
