// creatures.h - models of animal monsters, one source file each.
#pragma once
#include "sandbox/builder/model/modelfile.h"

void WolfWrite();
void SpiderWrite();
void HoundWrite();

// adds footsteps and cries; voice: index of the monster's voice
void CreatureAddSounds(ModelFile * model, u32 voice);
