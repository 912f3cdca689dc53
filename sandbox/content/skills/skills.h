// skills.h - shared by the source files of this topic.
#pragma once
#include "sandbox/builder/brush.h"

void WriteSkillIcons();     // one per skill
void WriteSkillFrames();    // frames of icons, and the skill bar's background
void WriteSkillOverlays();  // overlays and small icons of costs
