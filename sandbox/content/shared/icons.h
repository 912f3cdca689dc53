// icons.h - icons and images that several screens share.
#pragma once
#include "sandbox/builder/brush.h"

void WriteStartMenuIcons();
void WriteSkillIconFrames();
void WriteSelectionCardSprites();
void WriteDragAndAttackCursors();
void WriteWorldMapImage();
