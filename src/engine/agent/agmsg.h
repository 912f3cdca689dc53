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
bool AgentApply(const AgentClockAdvanceMsg & message);
bool AgentApply(const AgentClockSetMsg & message);
bool AgentApply(const AgentAddMsg & message);
bool AgentApply(const AgentRemoveMsg & message);
bool AgentApply(const AgentServerEventMsg & message);
bool AgentApply(const AgentPositionCheckMsg & message);
bool AgentApply(const AgentOwnerDataMsg & message);
bool AgentApply(const AgentFacingMsg & message);
bool AgentApply(const AgentFlagsMsg & message);
bool AgentApply(const AgentMaxSpeedMsg & message);
bool AgentApply(const AgentStopMsg & message);
bool AgentApply(const AgentMoveToPointMsg & message);
bool AgentApply(const AgentMoveToAgentMsg & message);
bool AgentApply(const AgentMoveSpeedMsg & message);
bool AgentApply(const AgentTeleportMsg & message);
bool AgentApply(const AgentRotationStopMsg & message);
bool AgentApply(const AgentRotateMsg & message);
bool AgentApply(const AgentTeamTokenMsg & message);

// Queries of a server about its own world. An unknown agent has position 0, and does not move.
MapPos AgentGetServerPosition(u32 agent);
bool AgentIsServerMoving(u32 agent);
u32 AgentGetServerChecksum(u32 agent);                 // for AgentPositionCheckMsg
bool AgentGetState(u32 agent, AgentAddMsg * message);  // the current state, for clients that connect later

f32 AgentClampRate(f32 rate);  // radians per second
