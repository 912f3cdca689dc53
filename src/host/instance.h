// instance.h - lets a second start of the program ask the first one to show itself.
//
// Both meet at a socket file in a folder that only this user can enter.
#pragma once
#include "host/types.h"

// A thread of the host calls the procedure whenever somebody asks; it says whether it could show a window.
bool HostInstanceAnswer(const char16_t * path, bool (*show)());
bool HostInstanceAsk(const char16_t * path);  // true: the other one has shown its window
