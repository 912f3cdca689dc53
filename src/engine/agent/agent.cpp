/*
 * Answers as if no agent existed: queries return defaults, updates and removal do nothing.
 */
#include "engine/agent/agent.h"

bool    AgentValidate(u32) { return false; }
MapPos  AgentGetPoint(u32) { return {}; }
Coord2f AgentGetVelocity(u32) { return {}; }
Coord2f AgentGetFacing(u32) { return {1, 0}; }
void    AgentUpdate(u32) {}
void    AgentRemoveAll() {}
