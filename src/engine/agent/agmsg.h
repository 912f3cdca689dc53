// agmsg.h - the messages that drive the world's agents (agrecord.h).
//
// The client hears them from the game server, from AgentRegisterMessages on. A server keeps the same world by the same code, in a
// property context of its own: it applies what it sends, and so knows where everybody is, to the last bit.
//
//     AgentApply(move);
//     for (Player * player : players) player->Send(move);
//
// A message that is not sound - nobody is there, a number is none, a place lies outside - is logged, and changes nothing.
#pragma once
#include "engine/agent/agrecord.h"
#include "engine/map/map.h"

void AgentRegisterMessages();  // start-up

// Where the agents' notices to the server go: the game connection while it stands, else null.
void AgentSetConnection(MsgConn * conn);

bool AgentApply(const AgentClockAdvanceMsg & message);  // these give true, whatever they find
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

// A server's questions about its world; nobody is nowhere, and stands.
MapPos AgentGetServerPosition(u32 agent);
bool AgentIsServerMoving(u32 agent);
u32 AgentGetServerChecksum(u32 agent);                 // for AgentPositionCheckMsg
bool AgentGetState(u32 agent, AgentAddMsg * message);  // as he is now, for who comes later

f32 AgentClampRate(f32 rate);  // of a turn
