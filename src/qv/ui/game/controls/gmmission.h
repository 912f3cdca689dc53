// gmmission.h - how maps of the world mark a place for this character.
#pragma once
#include "host/types.h"

constexpr u32 GM_MISSION_KIND_CLOSED = 10;  // he has not come so far
u32           GmMapGetMissionKind(u32 map);
