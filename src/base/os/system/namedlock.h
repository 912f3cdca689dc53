// namedlock.h - a lock shared by the processes of one user. It is released when its process ends, even by a crash.
#pragma once
#include "host/types.h"

using HNamedLock = struct HostFile *;

// Returns null if another process still holds the lock after waitMs, or if the lock file cannot be created.
// HostError() distinguishes them (HOST_ERROR_SHARING_VIOLATION: locked).
HNamedLock NamedLockEnter(const char16_t * name, u32 waitMs);
void NamedLockLeave(HNamedLock lock);

// Returns the path of a file in this user's folder for lock files.
void NamedLockGetPath(const char16_t * name, const char16_t * ext, char16_t (&path)[260]);
