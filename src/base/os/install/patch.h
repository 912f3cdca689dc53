// patch.h - replaces the running program by a new version.
//
// An update involves three processes. They pass on a lock, so that each one starts its work when the previous one has
// ended:
//   1. The old program writes the new version next to itself as NAME.tmp, and starts it (OsPatchAndRelaunch).
//   2. That process detects its file name, copies itself to NAME.exe, and starts that (OsPatchApply).
//   3. The new program clears NAME.tmp, and runs (also OsPatchApply).
//
// All three get the same command-line arguments. Files are replaced atomically: NAME.exe is a complete program at any
// time.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

// Call it at start-up. False: another process continues the update, and this one must exit.
bool OsPatchApply();

// Call it after waiting for another instance to end, which may have replaced the executable: then starts the new
// version. True: it was started, and this process must exit.
bool OsPatchRelaunchIfReplaced();

// Writes the executable and starts it. Without one, starts `target`, or this program if `target` is null or does not
// exist. Then the caller must exit. False: it is no executable for this system, and nothing was changed.
// passImageArg: adds the argument "-image".
bool OsPatchAndRelaunch(const void * executable, u32 bytes, const char16_t * target, bool passImageArg);

// Tests whether the executable runs on this system, for instance whether it finds its libraries, and whether there is
// enough disk space to install it.
bool OsPatchCanRun(const void * executable, u32 bytes);

bool OsPatchRead(const char16_t * path, TArray<u8> * data);
// Replaces or creates an executable.
bool OsPatchWrite(const char16_t * path, const void * data, u32 bytes);
bool OsRelaunch(const char16_t * program, bool passImageArg = false);
