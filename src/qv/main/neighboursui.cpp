// Stand-ins for the start of the user interface: a program without a screen. Another program part may bring
// its own, which then take their place whole.
#include "qv/ui/uiapi.h"

bool UiInitialize(const StartRecord &) { return true; }
void UiCreateRoot() {}
void UiShutdown() {}
