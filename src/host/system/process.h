// process.h - the running program, and others that it starts.
#pragma once
#include "host/types.h"

// For functions that run after a crash and call one that does not return. The address sanitizer would make
// them wait for a lock of the C library first, which the interrupted code may hold.
#define HOST_WITHOUT_ASAN __attribute__((no_sanitize("address")))

[[noreturn]] void HostProcessEnd(int code);  // immediately: no at-exit procedure, no destructor
u32 HostProcessId();

// Starts a program that goes on by itself. The arguments end in null; the first one names the program,
// looked up on PATH when it is no path. No shell reads any of them. It inherits no open file but the standard ones.
// False when it cannot start.
bool HostProcessStart(const char * const * arguments);

usize HostProcessReadInput(void * dest, usize bytes);  // the standard input, until its end
// A line to whoever started us from a terminal. It is lost while he holds the terminal: nobody waits for him.
void HostProcessWriteError(const char * text);
