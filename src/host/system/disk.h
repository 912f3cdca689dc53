// disk.h - what kind of disk a folder lies on.
#pragma once
#include "host/types.h"

// False for what may be gone tomorrow (sticks, discs, shares of other machines) and for folders that are no
// disk at all.
bool HostDiskIsFixed(const char16_t * path);
