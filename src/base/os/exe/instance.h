// instance.h - one running program at a time, for each user.
#pragma once
#include "host/types.h"

enum OsInstance : u32 {
    OS_INSTANCE_FIRST,          // this process, which it stays until it ends
    OS_INSTANCE_SHOWN,          // another one is, and has brought its window to the front
    OS_INSTANCE_OTHER_DESKTOP,  // the same, on another desktop of this user
    OS_INSTANCE_HANGS,          // another one has no window, and does not end
};
// The other one shows the window with the name before others. Without any this waits up to a minute for it to end, and
// takes its place. When this program is asked to quit meanwhile, it waits no longer.
OsInstance OsSingleInstance(const char16_t * name);
