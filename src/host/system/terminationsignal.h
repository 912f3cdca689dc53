// terminationsignal.h - requests from outside to end the program: the end of the desktop session, Ctrl+C, or a task
// manager.
//
// Signals that the parent process has disabled (nohup) stay disabled.
#pragma once
#include "host/types.h"

// Makes such requests wait for HostWatchTerminationSignals instead of ending the process immediately. To be called
// before any other thread starts, because threads inherit the blocked signals. Needs no initialisation.
void HostBlockTerminationSignals();

// Calls the procedure at the first request, on a separate thread. Requests within the next two seconds count as the
// same one; a later one ends the process immediately.
void HostWatchTerminationSignals(void (*onRequest)());

// For a thread that cannot continue. Requests the normal end of the program, and after two seconds ends the process
// with exit code 1, even if other threads have unsaved data.
[[noreturn]] void HostTerminateGracefully();
