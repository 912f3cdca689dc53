// minidump.h - writes a crash dump for debuggers: threads with registers and stacks, modules, and the memory that
// registers and stack point to.
//
// Like all functions for crash handlers, it allocates no memory and takes no locks. All other threads are stopped
// meanwhile.
#pragma once
#include "host/crash/crash.h"

// fault: null after a failed ASSERT. state: of the calling thread
bool HostMinidumpWrite(HostCrashFile file, const HostFault * fault, const HostCpuState & state);
