#include "host/system/terminationsignal.h"
#include "qv/main/maincli.h"

// The program's first own code, which runs before the initialisers of all libraries. A request to quit that arrives
// earlier just ends the process, which has no data to lose yet.
[[gnu::section(".preinit_array"),
  gnu::used]] static void (*const BLOCK_SIGNALS)() = HostBlockTerminationSignals;

int main() { return MainRun(); }
