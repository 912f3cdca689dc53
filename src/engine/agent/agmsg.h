// agmsg.h - applies the messages about agents (agrecord.h).
//
// The client receives them from the game server. A server applies the messages that it sends to its own world, in a
// separate property context, and so has exactly the same state:
//
//     AgentApply(move);
//     for (Player * player : players) player->Send(move);
//
// Invalid messages (unknown agent, NaN, position outside of the map) are logged and have no effect.
#pragma once
#include "engine/agent/agrecord.h"
#include "engine/map/map.h"

void AgentRegisterMessages();  // call at start-up

// The connection for AgentClockStalled and AgentClockResumed; null: disconnected.
void AgentSetConnection(MsgConn * conn);

// All of them return true, even for an invalid message.
bool AgentApply(const AgentClockAdvanceMsg & msg);
bool AgentApply(const AgentClockSetMsg & msg);
bool AgentApply(const AgentAddMsg & msg);
bool AgentApply(const AgentRemoveMsg & msg);
bool AgentApply(const AgentServerEventMsg & msg);
bool AgentApply(const AgentPositionCheckMsg & msg);
bool AgentApply(const AgentOwnerDataMsg & msg);
bool AgentApply(const AgentFacingMsg & msg);
bool AgentApply(const AgentFlagsMsg & msg);
bool AgentApply(const AgentMaxSpeedMsg & msg);
bool AgentApply(const AgentStopMsg & msg);
bool AgentApply(const AgentMoveToPointMsg & msg);
bool AgentApply(const AgentMoveToAgentMsg & msg);
bool AgentApply(const AgentMoveSpeedMsg & msg);
bool AgentApply(const AgentTeleportMsg & msg);
bool AgentApply(const AgentRotationStopMsg & msg);
bool AgentApply(const AgentRotateMsg & msg);
bool AgentApply(const AgentTeamTokenMsg & msg);

// Queries of a server about its own world. An unknown agent has position 0, and does not move.
MapPos AgentGetServerPosition(u32 agent);
bool AgentIsServerMoving(u32 agent);
u32 AgentGetServerChecksum(u32 agent);             // for AgentPositionCheckMsg
bool AgentGetState(u32 agent, AgentAddMsg * msg);  // the current state, for clients that connect later

f32 AgentClampRate(f32 rate);  // radians per second
