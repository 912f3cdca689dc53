// gmskillneeds.h - what a skill needs before it does its work: a weapon in the hand, or a target that suffers already.
#pragma once
#include "qv/ui/game/skill/gmskillmarks.h"

// agent: whose weapon and target count; 0: nobody's. onlyMissing: what he has needs no mark.
GmSkillNeeds GmSkillGetNeeds(u32 skill, u32 agent, bool onlyMissing);
u32 GmSkillToMapVersion(u32 skill);  // some are others on maps where players fight each other
