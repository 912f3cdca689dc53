// icons.h - icons and images that several screens share.
#pragma once
#include "sandbox/builder/brush.h"

void IconsWriteStartMenu();
void IconsWriteSkillFrames();
void IconsWriteCards();
void IconsWriteCursors();
void IconsWriteMaps();
