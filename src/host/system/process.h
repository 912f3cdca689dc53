// process.h - the running process, and other programs that it starts.
#pragma once
#include "host/types.h"

// For functions that run after a crash and call a noreturn function. The address sanitizer would insert a call there
// that takes a lock of the C library, which the crashed code may hold.
#define HOST_WITHOUT_ASAN __attribute__((no_sanitize("address")))

[[noreturn]] void HostProcessEnd(int code);  // immediately, without at-exit procedures and destructors
u32 HostProcessId();

// Starts a program without waiting for it. arguments: ends with null; the first is the program, which is searched on
// PATH if it is no path. No shell is involved. The program inherits only the standard streams. False: it cannot be
// started.
bool HostProcessStart(const char * const * arguments);

usize HostProcessReadInput(void * dest, usize bytes);  // reads the standard input until its end
// Writes a line to the standard error output, if that is possible without waiting.
void HostProcessWriteError(const char * text);
