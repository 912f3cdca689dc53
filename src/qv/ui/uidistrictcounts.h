// uidistrictcounts.h - the number of districts that a map has in each language, as last reported by the login server.
//
// DistrictCountsRequest requests them. DistrictCountsReady is broadcast when the server answers, even if it refuses:
// then the counts have not changed.
#pragma once
#include "host/types.h"

void DistrictCountsCreate();
void DistrictCountsDestroy();
void DistrictCountsReset();   // for a new session
void DistrictCountsExpire();  // removes counts older than five minutes

enum DistrictCountsStatus : u32 {
    DISTRICT_COUNTS_NONE,    // not requested yet, or refused by the server
    DISTRICT_COUNTS_RECENT,  // pending, or answered in the last half minute
    DISTRICT_COUNTS_OUTDATED,
};
void DistrictCountsRequest(u32 map, i32 territory);  // does nothing if the last answer is still fresh
DistrictCountsStatus DistrictCountsGetStatus(u32 map, i32 territory);
u32 DistrictCountsGet(u32 map, i32 territory, u32 language);  // 0: none, or unknown

// --- Events

struct DistrictCountsReady {
    u32 map, territory;
};
