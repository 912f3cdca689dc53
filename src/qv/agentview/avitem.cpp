// Things on the ground, and the moment at which somebody picks them up.
#include "qv/agentview/avview.h"

void AvItemPickup(u32) {}
void AvItemReleaseBound(u32) {}
