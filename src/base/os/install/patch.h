// patch.h - the program replaces its own file and starts again.
//
// A patch runs over three processes, which hand on one lock, so that each begins when the one before has
// ended:
//   1. the old program writes the new image beside itself, NAME.tmp, and starts it (OsPatchAndRelaunch);
//   2. the image finds itself under that name, copies itself over NAME.exe, and starts that;
//   3. the new program clears the image away and runs (both: OsPatchApply).
// All three have the arguments of the first. A file is always replaced as a whole: at every moment there is
// a complete program under the real name.
#pragma once
#include "host/types.h"

template <class T>
class TArray;

// At start-up. False: another copy runs in its place, and this process ends.
bool OsPatchApply();

// For who has waited for another program to end, which may have replaced the file: starts the present one. True: it runs
// in this one's place.
bool OsPatchRelaunchIfReplaced();

// Writes the image and starts it; without an image starts the target, or this program when the target is
// null or no file. The caller then ends the program. False when the bytes are no program for this machine:
// nothing was changed. With the flag, "-image" joins the arguments.
bool OsPatchAndRelaunch(const void * image, u32 bytes, const char16_t * target, bool imageFlag);

// Whether the image runs on this machine, and there is room to put it in place. It may want libraries that are not here.
bool OsPatchCanRun(const void * image, u32 bytes);

bool OsPatchRead(const char16_t * path, TArray<u8> * data);
// Replaces a program file, or makes it.
bool OsPatchWrite(const char16_t * path, const void * data, u32 bytes);
bool OsRelaunch(const char16_t * program, bool imageFlag);
