// skills.h - the parts of this topic.
#pragma once
#include "sandbox/builder/brush.h"

void SkillsWriteIcons();   // one a skill
void SkillsWriteFrames();  // around them, and the ground of bars
void SkillsWriteMarks();   // on them
