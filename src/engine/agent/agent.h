// agent.h - all objects with a position in the world: characters, gadgets, and items on the ground.
//
// Each agent exists in two worlds. The server world has exactly the state that the server last sent, and its clock
// only advances by clock messages. The predicted world is what the player sees: its clock advances by itself and
// follows the server's, and the player's own character moves in it without delay. The functions below query and
// change the predicted world.
//
// Agents are not moved frame by frame. A moving agent follows a straight line at constant speed until its next event,
// and only checks the map and nearby agents when something can happen.
//
// A module that owns a kind of agent registers a factory for it, and is then notified of the lifetime and movement of
// each agent. An agent remains valid until its module has been notified of its removal.
//
// All state belongs to the property context of the thread. A server uses the same code for its own world (agmsg.h).
#pragma once
#include "engine/agent/agtimer.h"
#include "engine/map/map.h"

using AgentPoint = MapPos;

enum AgentDef : u32 {
    AGENT_DEF_CHAR = 1,
    AGENT_DEF_GADGET = 2,
    AGENT_DEF_GADGET_2 = 3,
    AGENT_DEF_ITEM = 4,
    AGENT_DEF_CINEMATIC = 5,
    AGENT_DEFS = 9,
};

enum AgentNotifyCode : u32 {
    NOTIFY_CREATE = 0,
    NOTIFY_DESTROY = 1,
    NOTIFY_SERVER_EVENT = 2,    // param: from the server's message
    NOTIFY_TEAM_CHANGED = 3,    // param: the new team token
    NOTIFY_MOVE_STOPPED = 4,    // param: notifyParam of the call that started the move
    NOTIFY_MOVE_ARRIVED = 5,    // param: the same; source: the target agent, if any
    NOTIFY_ROTATE_STOPPED = 6,  // param: notifyParam of the call that started the rotation
    NOTIFY_ROTATE_DONE = 7,     // param: the same
};
struct AgentNotifyMsg {
    u32 code;  // AgentNotifyCode
    u32 targetAgent;
    u32 targetDef;
    void * targetObject;  // AgentClient::object
    u32 sourceAgent;      // 0: none
    u32 sourceDef;
    void * sourceObject;
    u32 param;
};
using AgentNotifyFunc = void (*)(const AgentNotifyMsg & msg);

constexpr u32 AGENT_SIGHT_RADII = 2;
struct AgentClient {  // filled in by a factory
    AgentNotifyFunc notify = nullptr;
    void * object = nullptr;
    f32 sightRadii[AGENT_SIGHT_RADII] = {};  // only for agents on a server; the largest first
};
using AgentClassFactoryFunc = void (*)(u32 agent, u32 ownerData, AgentClient * client);
void AgentSetClassFactory(u32 def, AgentClassFactoryFunc factory);

// --- world ---

void AgentSetWorldBounds(const Rect2f & rect);  // bounds of the map; agents can only be added afterwards
void AgentUpdate(u32 ms);                       // call once per frame
void AgentRemoveAll();                          // also resets the bounds; call when the map is unloaded
// Moves all agents to their positions on the server, including the player's character.
void AgentResyncAll();
void AgentSuppressSyncWarnings();                 // the map differs from the server's
u32 AgentGetTime();                               // on the server's clock
u32 AgentTimerSet(AgentTimer * timer, u32 time);  // on the server's clock; returns the delay in ms

// --- queries; an invalid agent has position and velocity 0 ---

bool AgentValidate(u32 agent);
bool AgentGetDef(u32 agent, u32 * def, void ** object);
AgentPoint AgentGetPoint(u32 agent);
Coord2f AgentGetPosition(u32 agent);
Coord2f AgentGetVelocity(u32 agent);  // units per second
Coord2f AgentGetFacing(u32 agent);
u32 AgentGetTeamToken(u32 agent);

// --- movement of the player's own character; its notifications return notifyParam ---
//
// After a move or stop, the player controls the movement, until AgentTrackRelease, or until the server moves the
// character elsewhere. Changing only its direction does not affect this.

constexpr f32 AGENT_MIN_MOVE_SPEED = 0.01f;  // fraction of the maximum speed
constexpr f32 AGENT_MAX_MOVE_SPEED = 1;
constexpr u32 AGENT_FACING_MASK = 15;
enum AgentFacing : u32 {  // direction of view, relative to the movement
    AGENT_FACING_KEEP = 0,
    AGENT_FACING_AHEAD = 1,
    AGENT_FACING_HALF_RIGHT = 2,  // by 27 degrees
    AGENT_FACING_HALF_LEFT = 3,
    AGENT_FACING_BACK = 4,
    AGENT_FACING_BACK_RIGHT = 5,
    AGENT_FACING_BACK_LEFT = 6,
    AGENT_FACING_RIGHT = 7,
    AGENT_FACING_LEFT = 8,
    AGENT_FACING_FOLLOWER = 9,  // keeps the direction, too
};

void AgentMoveToPoint(u32 agent, const AgentPoint & target, f32 moveSpeed, u32 facing, u32 notifyParam);
void AgentStop(u32 agent, u32 notifyParam);
void AgentSetFacing(u32 agent, const Coord2f & direction, u32 facing);
void AgentLookAt(u32 agent, u32 other);  // only while it stands; does not change who controls it
// targetAngle: in radians; infinite: rotates endlessly. rate: radians per second.
void AgentRotate(u32 agent, f32 targetAngle, f32 rate, u32 notifyParam);
void AgentStopRotation(u32 agent, u32 notifyParam);
void AgentTrackRelease(u32 agent);  // the server controls the movement again
