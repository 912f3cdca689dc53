// chcliprogress.h - missions that the character has done, and places that he may travel to.
#pragma once
#include "qv/state/gameevents.h"

u32  CharCliMissionGetProgress(u32 map);  // 0 to 3
bool CharCliMissionWasDone(u32 map);      // in either mode
bool CharCliQuestWasDone(u32 quest);
