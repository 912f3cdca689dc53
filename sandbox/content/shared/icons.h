// icons.h - the parts of this topic.
#pragma once
#include "sandbox/builder/brush.h"

void IconsWriteStartMenu();
void IconsWriteSkillFrames();
void IconsWriteCards();
void IconsWriteCursors();
void IconsWriteMaps();
