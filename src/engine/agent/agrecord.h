// agrecord.h - the messages of a game server about agents, and two messages from the client.
//
// Times are on the server's clock, in ms. An AgentClockAdvanceMsg precedes the other messages of each update.
// moveSpeed is a fraction of maxSpeed. facing is the direction of view relative to the movement (1 forward, 4
// backward, 7 and 8 sideways).
#pragma once
#include "net/msg/msgrecord.h"

constexpr u32 AGENT_IDS = 65536;  // ids of agents and players are smaller
constexpr u32 NO_AGENT = 0;

// Floats that are defined as integers, and positions and speeds with a special type code. The transmitted data is the
// same.
#define AGENT_FLOAT(name) MSG_FIELD(0x404, f32 name)
#define AGENT_POSITION(name) MSG_FIELD(0x012, Coord2f name)
#define AGENT_MAX_SPEED(name) MSG_FIELD(0x021, f32 name)

struct AgentClockAdvanceMsg {
    MSG_ID(0x1F);
    MSG_U32(time);
};
struct AgentClockSetMsg {
    MSG_ID(0x20);
    MSG_U32(time);
};
struct AgentAddMsg {
    MSG_ID(0x21);
    MSG_U32(agent);
    MSG_U32(ownerData);
    MSG_U8(def);
    MSG_U8(flags);
    AGENT_POSITION(position);
    MSG_U16(plane);
    MSG_POINT(direction);
    MSG_U8(facing);
    AGENT_MAX_SPEED(maxSpeed);
    MSG_F32(moveSpeed);
    AGENT_FLOAT(boundingRadius);
    MSG_U32(teamToken);
    AGENT_FLOAT(teamRadius);
    MSG_U32(timeStopMovement);  // 0: not moving, and the fields from detourCount on are unused
    MSG_U32(timeStopRotation);
    MSG_U32(pointTime);
    MSG_U32(detourCount);
    MSG_POINT(velocity);
    AGENT_POSITION(targetPosition);
    MSG_U16(targetPlane);
    MSG_U32(targetAgent);
    AGENT_POSITION(segmentPosition);
    MSG_U16(segmentPlane);
};
struct AgentRemoveMsg {
    MSG_ID(0x22);
    MSG_U32(agent);
};
struct AgentServerEventMsg {
    MSG_ID(0x23);
    MSG_U32(agent);  // 0: removes all agents
    MSG_U32(param);  // bit 0, for a character: it is the player's own
};
struct AgentPositionCheckMsg {
    MSG_ID(0x24);
    MSG_U32(agent);
    MSG_U32(checksum);
};
struct AgentOwnerDataMsg {
    MSG_ID(0x25);
    MSG_U32(agent);
    MSG_U32(ownerData);
};
struct AgentFacingMsg {
    MSG_ID(0x26);
    MSG_U32(agent);
    MSG_POINT(direction);
    MSG_U8(facing);
};
struct AgentFlagsMsg {
    MSG_ID(0x27);
    MSG_U32(agent);
    MSG_U8(flags);
};
struct AgentMaxSpeedMsg {
    MSG_ID(0x28);
    MSG_U32(agent);
    AGENT_MAX_SPEED(maxSpeed);
};
struct AgentStopMsg {
    MSG_ID(0x29);
    MSG_U32(agent);
};
struct AgentMoveToPointMsg {
    MSG_ID(0x2A);
    MSG_U32(agent);
    AGENT_POSITION(position);
    MSG_U16(plane);
    MSG_U16(currentPlane);
};
struct AgentMoveToAgentMsg {
    MSG_ID(0x2B);
    MSG_U32(agent);
    AGENT_POSITION(position);
    MSG_U16(plane);
    MSG_U16(currentPlane);
    MSG_U32(targetAgent);
};
struct AgentMoveSpeedMsg {  // applies to the next move
    MSG_ID(0x2C);
    MSG_U32(agent);
    MSG_F32(moveSpeed);
    MSG_U8(facing);
};
struct AgentTeleportMsg {
    MSG_ID(0x2D);
    MSG_U32(agent);
    AGENT_POSITION(position);
    MSG_U16(plane);
};
struct AgentRotationStopMsg {
    MSG_ID(0x2E);
    MSG_U32(agent);
};
struct AgentRotateMsg {
    MSG_ID(0x2F);
    MSG_U32(agent);
    AGENT_FLOAT(targetAngle);  // infinite: rotates endlessly
    AGENT_FLOAT(rotationRate);
};
struct AgentTeamTokenMsg {
    MSG_ID(0x30);
    MSG_U32(agent);
    MSG_U32(teamToken);
};
static_assert(sizeof(AgentAddMsg) == 116);

// To the server: no clock message has arrived for a while, or they arrive again.
struct AgentClockStalled {
    MSG_ID(0x0C);
};
struct AgentClockResumed {
    MSG_ID(0x0D);
};
