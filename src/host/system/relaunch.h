// relaunch.h - this process as it was started, and the next one that it starts in its place.
//
// Anybody on the machine can read the arguments of any process. So the next process gets its own through a
// nameless file instead, and a secret among ours is painted over once it was read.
#pragma once
#include "host/types.h"

u32 HostProcessArgCount();
const char * HostProcessArg(u32 index);      // 0: the program itself
void HostProcessHideArg(const char * text);  // wherever it stands in what others can see

// Whether the bytes are a program that this machine can run.
bool HostIsExecutable(const void * data, usize bytes);
bool HostMakeExecutable(const char16_t * path);  // lets the file be started
bool HostExecutableIsReplaced(
    const char16_t * path);  // it is a program by now, and another one than runs here

// Whether it ends well with that one argument. Without its libraries, or a system that is new enough, no program does.
bool HostExecutableTestRun(const char16_t * path, const char * arg);

// Starts a program with our own arguments and one more, which may be null. It lives on when we end.
bool HostProcessRelaunch(const char16_t * path, const char * extraArg);
