// terminationsignal.h - when the system or the user asks the program to end from outside: a closed session,
// Ctrl+C, the task manager's polite way.
//
// A signal that whoever started us has turned off (nohup) stays without effect.
#pragma once
#include "host/types.h"

// From now on a request waits for HostWatchTerminationSignals, in place of ending the process. Call this before any
// other thread starts: threads inherit it. It needs nothing to be initialised.
void HostBlockTerminationSignals();

// Calls the procedure, on a thread of its own, at the first request. Those that follow within two seconds are
// the same one; who asks again later has waited long enough, and the process ends at once.
void HostWatchTerminationSignals(void (*proc)());

// For a thread that cannot go on. It makes such a request; what the others have not saved after those two
// seconds is lost, and the process ends with 1.
[[noreturn]] void HostTerminateGracefully();
