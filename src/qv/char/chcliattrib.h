// chcliattrib.h - attributes: points spent on what a character is good at.
//
// A change shows at once, and is applied again to whatever the server answers meanwhile.
#pragma once
#include "qv/state/gameevents.h"

struct AttribRecord {
    u32 attribute;
    u32 base;      // that points were spent for
    i32 level;     // with all that adds to it and takes from it
    u32 refund;    // points, of the last step
    u32 nextCost;  // ~0: it cannot rise
};
const AttribRecord * CharCliAttribGet(u32 agent, u32 attribute);  // null: unknown

u32 CharCliAttribGetPointsAvail(u32 agent);
u32 CharCliAttribGetTotal(u32 agent);
