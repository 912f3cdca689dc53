// chcliattrib.h - attributes, which the player raises with attribute points, for the own character and for heroes.
//
// A change is visible immediately. Until the server has answered it, the client applies it again to each state that
// the server sends. The cost of a level depends only on the table below. Records are valid until the next message or
// request.
#pragma once
#include "qv/state/topictypes.h"

struct AttribRecord {
    u32 attribute;
    u32 baseLevel;       // the level that was bought with points
    i32 level;           // including all bonuses and penalties
    u32 refundedPoints;  // points returned for the last level
    u32 nextCost;        // ATTRIB_NO_COST: cannot be raised
};
constexpr u32 ATTRIB_NO_COST = ~0u;
constexpr u32 ATTRIB_MAX_BASE = 12;

constexpr u32 CharAttribGetCost(u32 base) {  // of the next level
    constexpr u32 COSTS[ATTRIB_MAX_BASE] = {1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20};
    return base < ATTRIB_MAX_BASE ? COSTS[base] : ATTRIB_NO_COST;
}

const AttribRecord * CharCliAttribGet(u32 agent, u32 attribute);  // null: unknown
// Start with cursor 0; returns null at the end.
const AttribRecord * CharCliAgentAttribNext(u32 agent, u32 * cursor);

u32 CharCliAttribGetPointsAvail(u32 agent);
u32 CharCliAttribGetTotal(u32 agent);  // spent and unspent points

// Both change the attribute by one level; false: not possible.
bool CharCliAttribIncrease(u32 agent, u32 attribute);
bool CharCliAttribDecrease(u32 agent, u32 attribute);
// Sets all attributes at once; the server decides whether that is possible.
bool CharCliAgentSetAttribs(u32 agent, u32 count, const u32 * attributes, const u32 * baseLevels);

void CharCliForgetAttribs(u32 agent);  // when a character is removed

// --- events ---

struct AttribRemoved {
    u32 agent, attrib;
};
struct AttribPointsChanged {
    u32 agent, availablePoints;
};
struct AttribTotalChanged {
    u32 agent, totalPoints;
};
struct AttribChanged {
    u32 agent;
    const AttribRecord * attrib;
};
