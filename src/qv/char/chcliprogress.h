// chcliprogress.h - missions that the character has completed, and maps that can be travelled to.
#pragma once
#include "qv/state/topictypes.h"

enum MissionGoal : u32 {
    MISSION_GOAL_PRIMARY,
    MISSION_GOAL_SECONDARY,
};

bool CharCliMapIsUnlocked(u32 map);
bool CharCliMapIsCleared(u32 map);                            // all foes were defeated in hard mode
u32 CharCliMissionGetProgress(u32 map, bool isHard = false);  // 0 to 3
bool CharCliMissionGoalWasDone(u32 map, MissionGoal goal, bool isHard = false);
bool CharCliMissionWasDone(u32 map);  // in normal or hard mode
bool CharCliQuestWasDone(u32 quest);
bool CharCliHasPartyModes();  // hard mode is available

// --- events ---

struct PartyModesChanged {};
