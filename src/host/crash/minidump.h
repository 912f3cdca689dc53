// minidump.h - the failed process in a file that debuggers open: its threads with their registers and stacks,
// its modules, and the memory that its registers and stack point to.
//
// Like everything in crash.h this neither allocates nor waits for a lock. All other threads are stopped for
// the time it takes.
#pragma once
#include "host/crash/crash.h"

// fault: null when a check has failed. The state is the calling thread's.
bool HostMinidumpWrite(HostCrashFile file, const HostFault * fault, const HostCpuState & state);
