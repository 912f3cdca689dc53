// instance.h - lets a second start of the program ask the first one to show itself.
//
// Both meet at a socket file in a folder that only this user can enter.
#pragma once
#include "host/types.h"

// A thread of the host answers until the process ends: it brings the window with that title to the front, or another
// one that the player can see.
bool HostInstanceListen(const char16_t * path, const char16_t * windowTitle);
enum HostInstanceResult : u32 {
    HOST_INSTANCE_NOT_SHOWN,      // it has no window, or does not answer
    HOST_INSTANCE_SHOWN,          // it has shown it
    HOST_INSTANCE_OTHER_DESKTOP,  // on another desktop of the same user, which cannot be seen from here
};
HostInstanceResult HostInstanceActivate(const char16_t * path);
