// Stand-ins, under the neighbours' own names, for what start-up asks of subsystems that have not moved in. Each
// answers as its owner would on a machine without it.
#include "qv/main/neighbours.h"

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }
void             NetDiagRun(const char16_t *) {}

void AgentsClear(u32) {}
