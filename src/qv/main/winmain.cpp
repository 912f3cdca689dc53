#include "host/system/terminationsignal.h"
#include "qv/main/maincli.h"

// The first code of ours that runs, ahead of every library's initialiser. A request to end that comes sooner
// meets a process that the system is still loading, and that has nothing to lose.
[[gnu::section(".preinit_array"), gnu::used]] static void (*const FIRST_STEP)() = HostBlockTerminationSignals;

int main() { return MainRun(); }
