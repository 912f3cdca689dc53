// acctcli.h - what the account may use, and how often.
#pragma once
#include "qv/state/gameevents.h"

u32 AcctCliGetFeatureCount(u32 feature);      // how many it has
u32 AcctCliFeatureGetAvailable(u32 feature);  // of these, not used yet
