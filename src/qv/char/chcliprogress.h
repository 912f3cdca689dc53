// chcliprogress.h - missions that the character has done, and places that he may travel to.
#pragma once
#include "qv/state/topictypes.h"

enum MissionGoal : u32 {
    MISSION_GOAL_PRIMARY,
    MISSION_GOAL_SECONDARY,
};

bool CharCliMapIsUnlocked(u32 map);
bool CharCliMapIsCleared(u32 map);                            // of all foes, on the harder way
u32 CharCliMissionGetProgress(u32 map, bool isHard = false);  // 0 to 3
bool CharCliMissionGoalWasDone(u32 map, MissionGoal aim, bool isHard);
bool CharCliMissionWasDone(u32 map);  // in either mode
bool CharCliQuestWasDone(u32 quest);
bool CharCliHasPartyModes();  // he may choose the harder way

// --- Events

struct PartyModesChanged {};
