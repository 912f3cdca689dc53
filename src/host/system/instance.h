// instance.h - lets a second instance of the program bring the first one's window to the front.
//
// Both connect through a socket file in a folder that only this user can access.
#pragma once
#include "host/types.h"

// Starts a thread that answers until the process ends. It activates the window with this title, or another visible
// window.
bool HostInstanceListen(const char16_t * path, const char16_t * windowTitle);
enum HostInstanceResult : u32 {
    HOST_INSTANCE_NOT_SHOWN,      // it has no window, or does not respond
    HOST_INSTANCE_SHOWN,          // its window was activated
    HOST_INSTANCE_OTHER_DESKTOP,  // it runs on another display of the same user
};
HostInstanceResult HostInstanceActivate(const char16_t * path);
