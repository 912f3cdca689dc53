// creatures.h - the beasts of the sandbox, a file each.
#pragma once
#include "sandbox/builder/model/modelfile.h"

void WolfWrite();
void SpiderWrite();
void HoundWrite();

void CreatureAddSounds(ModelFile * model, u32 voice);  // voices are numbered by kind
