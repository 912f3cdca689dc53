// instance.h - lets a second start of the program ask the first one to show itself.
//
// Both meet at a socket file in a folder that only this user can enter.
#pragma once
#include "host/types.h"

// A thread of the host answers until the process ends: it brings the window with that title to the front, or another
// one that the player can see.
bool HostInstanceAnswer(const char16_t * path, const char16_t * windowTitle);
bool HostInstanceAsk(const char16_t * path);  // true: the other one has a window, and showed it
