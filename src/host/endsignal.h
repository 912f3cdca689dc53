// endsignal.h - when the system or the user asks the program to end from outside: a closed session,
// Ctrl+C, the task manager's polite way.
#pragma once
#include "host/types.h"

// Calls the procedure, on a thread of its own, at the first such request; a second one ends the process at
// once. Call this before any other thread starts: threads inherit that they leave these signals alone.
void HostWatchEndRequests(void (*proc)());
