// process.h - the running program, and others that it starts.
#pragma once
#include "host/types.h"

[[noreturn]] void HostProcessEnd(int code);  // at once: no at-exit procedure, no destructor
u32               HostProcessId();
