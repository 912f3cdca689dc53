// uidistrictcounts.h - how many districts a map has, in each language, as the login server told lately.
//
// Who wants to know asks with DistrictCountsRequest, and hears DistrictCountsReady, also when the server
// refuses: then there is nothing new to read.
#pragma once
#include "host/types.h"

void DistrictCountsCreate();  // with the interface
void DistrictCountsDestroy();
void DistrictCountsReset();   // another session begins
void DistrictCountsExpire();  // forgets what is minutes old

enum DistrictCountsStatus : u32 {
    DISTRICT_COUNTS_NONE,       // nobody has asked, or the server has refused
    DISTRICT_COUNTS_REQUESTED,  // the answer is on its way, or fresh
    DISTRICT_COUNTS_OLD,
};
void DistrictCountsRequest(u32 map, i32 territory);  // does nothing while the answer is fresh
DistrictCountsStatus DistrictCountsGetStatus(u32 map, i32 territory);
u32 DistrictCountsGet(u32 map, i32 territory, u32 language);  // 0 also while nobody knows

// --- Events

struct DistrictCountsReady {
    u32 map, territory;
};
