// disk.h - the kind of disk that a folder is on.
#pragma once
#include "host/types.h"

// False for removable disks (USB sticks, optical discs), network shares, and virtual file systems.
bool HostDiskIsFixed(const char16_t * path);
