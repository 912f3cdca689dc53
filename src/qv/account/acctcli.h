// acctcli.h - the account's features: what it may use, and how often.
//
// The login server sends how many of each feature the account has; the game server sends how many are used up.
// AccountFeatureChanged reports changes of one feature, AccountChanged a possible change of all.
#pragma once
#include "qv/state/topictypes.h"

void AcctCliStart();  // called by MissionCliStart
void AcctCliStop();

u32 AcctCliGetFeatureCount(u32 feature);      // how many the account has
u32 AcctCliFeatureGetAvailable(u32 feature);  // how many are not used yet

// --- events ---

struct AccountFeatureChanged {
    u32 feature;
};
struct AccountChanged {};  // the account's chapters or permissions have changed
