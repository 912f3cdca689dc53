/*
 * Ends the process or reports its id through POSIX calls.
 */
#include "host/process.h"
#include <unistd.h>

void HostProcessEnd(int code) { _exit(code); }
u32  HostProcessId() { return static_cast<u32>(getpid()); }
