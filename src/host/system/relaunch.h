// relaunch.h - the arguments of this process, and restarting the program.
//
// All users of the machine can read the arguments of a process. So a restarted process receives its arguments through
// an anonymous file, and secrets in our own arguments are overwritten after reading.
#pragma once
#include "host/types.h"

u32 HostProcessArgCount();
const char * HostProcessArg(u32 index);      // 0: path of the program
void HostProcessHideArg(const char * text);  // overwrites the text in the visible arguments

// Whether the bytes are an executable for this machine.
bool HostIsExecutable(const void * data, usize bytes);
bool HostMakeExecutable(const char16_t * path);  // sets the permission to execute the file
// True: the path has an executable that differs from the running one.
bool HostExecutableIsReplaced(const char16_t * path);

// Runs the program with one argument, and returns whether it exits with 0. It fails if libraries are missing or the
// system is too old.
bool HostExecutableTestRun(const char16_t * path, const char * arg);

// Starts a program with the arguments of this process and extraArg, which may be null. It continues when this process
// ends.
bool HostProcessRelaunch(const char16_t * path, const char * extraArg);
