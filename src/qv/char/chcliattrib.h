// chcliattrib.h - attributes: points spent on what a character is good at, the player's own or a hero.
//
// A change shows at once, and is applied again to whatever the server answers meanwhile. What a step costs follows from
// the table below alone. Records are good until the next message or request.
#pragma once
#include "qv/state/topictypes.h"

struct AttribRecord {
    u32 attribute;
    u32 base;      // that points were spent for
    i32 level;     // with all that adds to it and takes from it
    u32 refund;    // points, of the last step
    u32 nextCost;  // ATTRIB_NO_COST: it cannot rise
};
constexpr u32 ATTRIB_NO_COST = ~0u;
constexpr u32 ATTRIB_MAX_BASE = 12;

constexpr u32 CharAttribGetCost(u32 base) {  // of the step up from there
    constexpr u32 COSTS[ATTRIB_MAX_BASE] = {1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20};
    return base < ATTRIB_MAX_BASE ? COSTS[base] : ATTRIB_NO_COST;
}

const AttribRecord * CharCliAttribGet(u32 agent, u32 attribute);       // null: unknown
const AttribRecord * CharCliAgentAttribNext(u32 agent, u32 * cursor);  // begins with 0; null ends it

u32 CharCliAttribGetPointsAvail(u32 agent);
u32 CharCliAttribGetTotal(u32 agent);  // of all points, spent or not

bool CharCliAttribIncrease(u32 agent, u32 attribute);  // these two by one step; false: he cannot
bool CharCliAttribDecrease(u32 agent, u32 attribute);
// The server decides.
bool CharCliAgentSetAttribs(u32 agent, u32 count, const u32 * attributes, const u32 * bases);

void CharCliForgetAttribs(u32 agent);  // of chcli.cpp: he has gone

// --- Events

struct AttribRemoved {
    u32 agent, attrib;
};
struct AttribPointsChanged {
    u32 agent, available;
};
struct AttribTotalChanged {
    u32 agent, total;
};
struct AttribChanged {
    u32 agent;
    const AttribRecord * attrib;
};
