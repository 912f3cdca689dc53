// gmmission.h - the kind of a map for this character, as shown on the world map.
#pragma once
#include "host/types.h"

u32 GmMapGetMissionKind(u32 map);  // MissionType. Missions that are not available yet are outposts
