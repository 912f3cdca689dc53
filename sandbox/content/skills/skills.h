// skills.h - shared by the source files of this topic.
#pragma once
#include "sandbox/builder/brush.h"

void SkillsWriteIcons();     // one per skill
void SkillsWriteFrames();    // frames of icons, and the skill bar's background
void SkillsWriteOverlays();  // overlays and small icons of costs
