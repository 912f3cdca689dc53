// gmmission.h - how maps of the world mark a place for this character.
#pragma once
#include "host/types.h"

u32 GmMapGetMissionKind(u32 map);  // a MissionType; a mission that he has not come to yet is an outpost alone
