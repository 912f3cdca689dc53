// agent.h - the world's agents: where they are, and which way they face.
//
// An agent is known until the server has taken it away and its clients have heard of that: ask AgentValidate first.
#pragma once
#include "engine/map/map.h"

bool    AgentValidate(u32 agent);
MapPos  AgentGetPoint(u32 agent);  // these three as the client predicts them
Coord2f AgentGetVelocity(u32 agent);
Coord2f AgentGetFacing(u32 agent);

void AgentUpdate(u32 ms);
void AgentRemoveAll();
