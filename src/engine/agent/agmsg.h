// agmsg.h - the messages that drive the world's agents (agrecord.h).
//
// The client hears them from the game server, from AgentRegister on. A server keeps the same world by the same code, in a
// property context of its own: it applies what it sends, and so knows where everybody is, to the last bit.
//
//     AgentApply(move);
//     for (Player * player : players) player->Send(move);
//
// A message that is not sound - nobody is there, a number is none, a place lies outside - is logged, and changes nothing.
#pragma once
#include "engine/agent/agrecord.h"
#include "engine/map/map.h"

void AgentRegister();  // start-up

// Where the agents' notices to the server go: the game connection while it stands, else null.
void AgentSetConnection(MsgConn * conn);

bool AgentApply(const AgentClockAdvance & message);  // these give true, whatever they find
bool AgentApply(const AgentClockSet & message);
bool AgentApply(const AgentAdd & message);
bool AgentApply(const AgentRemove & message);
bool AgentApply(const AgentNotice & message);
bool AgentApply(const AgentCheck & message);
bool AgentApply(const AgentOwnerData & message);
bool AgentApply(const AgentFacing & message);
bool AgentApply(const AgentFlags & message);
bool AgentApply(const AgentMaxSpeed & message);
bool AgentApply(const AgentHalt & message);
bool AgentApply(const AgentMove & message);
bool AgentApply(const AgentMoveToAgent & message);
bool AgentApply(const AgentMoveSpeed & message);
bool AgentApply(const AgentTeleport & message);
bool AgentApply(const AgentRotationHalt & message);
bool AgentApply(const AgentTurn & message);
bool AgentApply(const AgentTeam & message);

// A server's questions about its world; nobody is nowhere, and stands.
MapPos AgentGetServerPosition(u32 agent);
bool AgentIsServerMoving(u32 agent);
u32 AgentGetServerChecksum(u32 agent);              // for AgentCheck
bool AgentGetState(u32 agent, AgentAdd * message);  // as he is now, for who comes later

f32 AgentClampRate(f32 rate);  // of a turn
