/*
 * Empty bodies: binding, setup, shutdown and update do nothing here.
 */
#include "qv/ui/game/agenttext/agenttext.h"
#include "qv/ui/game/view/gmwindows.h"

void AgentTextBindWindows() {}

void AgentTextInit() {}
void AgentTextShutdown() {}
void AgentTextUpdate() {}
