// agent.h - everything that stands and moves in the world: characters, things to use, items on the ground.
//
// Each agent is there twice. The server's world holds him exactly as the server last said, and its clock moves only by the
// server's. The predicted world is what the player sees: it goes on by itself, follows the server, and lets the player's own
// character walk at once. Everything below asks and changes the predicted one.
//
// Nobody is moved frame by frame: who walks goes straight at one speed until his next event, and asks the map or those
// near him only when something can happen.
//
// A module that owns a kind of agent registers a factory for it, and then hears of each agent's life and walks. An agent is
// known until its module has heard that the server took it away.
//
// All of this belongs to the property context of the thread. A server uses the same code for its own world (agmsg.h).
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
    NOTIFY_SERVER_EVENT = 2,    // param: the server's
    NOTIFY_TEAM_CHANGED = 3,    // param: the token
    NOTIFY_MOVE_STOPPED = 4,    // these two: param is the value that came with the move
    NOTIFY_MOVE_ARRIVED = 5,    // source: whom he has reached
    NOTIFY_ROTATE_STOPPED = 6,  // these two: the value that came with the turn
    NOTIFY_ROTATE_DONE = 7,
};
struct AgentNotifyMsg {
    u32 code;  // AgentNotifyCode
    u32 targetAgent;
    u32 targetDef;
    void * targetObject;  // of the agent's module
    u32 sourceAgent;      // 0: none
    u32 sourceDef;
    void * sourceObject;
    u32 param;
};
using AgentNotifyFunc = void (*)(const AgentNotifyMsg & msg);

constexpr u32 AGENT_SIGHT_RADII = 2;
struct AgentClient {  // what a factory fills in
    AgentNotifyFunc notify = nullptr;
    void * object = nullptr;
    f32 sightRadii[AGENT_SIGHT_RADII] = {};  // only a server's agents have any; the largest first
};
using AgentClassFactoryFunc = void (*)(u32 agent, u32 ownerData, AgentClient * client);
void AgentSetClassFactory(u32 def, AgentClassFactoryFunc factory);

// --- the world ---

void AgentSetWorldBounds(const Rect2f & rect);  // of the map; before it is there, nobody comes
void AgentUpdate(u32 ms);                       // each frame
void AgentRemoveAll();                          // the map goes, and its bounds with it
void AgentResyncAll();             // all go where the server says, the player's own character too
void AgentSuppressSyncWarnings();  // the map is not the server's
u32 AgentGetTime();                // the server's clock
u32 AgentTimerSet(AgentTimer * timer, u32 time);  // on that clock; gives the delay

// --- questions; an agent that is not there is nowhere, and stands ---

bool AgentValidate(u32 agent);
bool AgentGetDef(u32 agent, u32 * def, void ** object);
AgentPoint AgentGetPoint(u32 agent);
Coord2f AgentGetPosition(u32 agent);
Coord2f AgentGetVelocity(u32 agent);  // units a second
Coord2f AgentGetFacing(u32 agent);
u32 AgentGetTeamToken(u32 agent);

// --- moving the player's own character: the value comes back when the move or the turn has ended ---
//
// From a move or a stop on he goes his own way, until he is released or the server leads him another one. Who only looks
// somewhere is led as before.

constexpr f32 AGENT_MIN_MOVE_SPEED = 0.01f;  // parts of his maximum
constexpr f32 AGENT_MAX_MOVE_SPEED = 1;
constexpr u32 AGENT_FACING_MASK = 15;

void AgentMoveToPoint(u32 agent, const AgentPoint & target, f32 moveSpeed, u32 facing, u32 value);
void AgentStop(u32 agent, u32 value);
void AgentSetFacing(u32 agent, const Coord2f & direction, u32 facing);
void AgentLookAt(u32 agent, u32 other);  // while he stands; whoever moves him goes on doing so
void AgentRotate(u32 agent, f32 targetAngle, f32 rate, u32 value);  // radians; an infinite angle: without end
void AgentStopRotation(u32 agent, u32 value);
void AgentTrackRelease(u32 agent);  // the server leads him again
