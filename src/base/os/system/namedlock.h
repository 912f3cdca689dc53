// namedlock.h - a lock between the processes of one user.
//
// It ends with the process that holds it, however that ends.
#pragma once
#include "host/types.h"

using HNamedLock = struct HostFile *;

// Null when another process still holds it after that time, or when there is nowhere to keep it; HostError
// tells which (HOST_ERROR_SHARING_VIOLATION).
HNamedLock NamedLockEnter(const char16_t * name, u32 waitMs);
void NamedLockLeave(HNamedLock lock);

// The file with this name in the program's folder for locks, which is this user's own.
void NamedLockGetPath(const char16_t * name, const char16_t * ext, char16_t (&path)[260]);
