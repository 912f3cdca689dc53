// acctcli.h - what the account may use, and how often.
//
// The account holds so many of each feature, by its login; the game server tells how many of them are used up. A change
// of either is AccountFeatureChanged, or AccountChanged when everything may be different.
#pragma once
#include "qv/state/topictypes.h"

void AcctCliStart();  // by MissionCliStart
void AcctCliStop();

u32 AcctCliGetFeatureCount(u32 feature);      // how many it has
u32 AcctCliFeatureGetAvailable(u32 feature);  // of these, not used yet

// --- Events

struct AccountFeatureChanged {
    u32 feature;
};
struct AccountChanged {};  // its chapters, or what it may do
