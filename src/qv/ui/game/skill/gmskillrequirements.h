// gmskillrequirements.h - what a skill requires to take effect: a weapon, or a target with a certain condition.
#pragma once
#include "qv/ui/game/skill/gmskilloverlays.h"

// agent: the agent whose weapon and target are tested; 0: none. onlyFailed: leaves out requirements that are met.
GmSkillRequirements GmSkillGetRequirements(u32 skill, u32 agent, bool onlyFailed);
u32 GmSkillGetVersionForMap(u32 skill);  // PvP maps use other versions of some skills.
