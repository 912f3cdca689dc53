// instance.h - ensures that each user runs only one instance of the program.
#pragma once
#include "host/types.h"

enum OsInstance : u32 {
    OS_INSTANCE_FIRST,          // this process is the only instance, and stays it until it ends
    OS_INSTANCE_SHOWN,          // another instance is running, and has brought its window to the front
    OS_INSTANCE_OTHER_DESKTOP,  // another instance is running on another desktop of this user
    OS_INSTANCE_HANGS,          // another instance is running without a window, and does not end
};
// The other instance shows its window with this title, if it has one, or any other. If it has no window, this function
// waits up to a minute for it to end, and then becomes the only instance. It stops waiting after ExeQuit.
OsInstance OsSingleInstance(const char16_t * windowTitle);
