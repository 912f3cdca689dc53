// creatures.h - models of animal monsters, one source file each.
#pragma once
#include "sandbox/builder/model/modelfile.h"

void WriteWolfModels();
void WriteSpiderModels();
void WriteHoundModel();
void WriteBoarModel();

// Adds footsteps and cries.
void CreatureAddSounds(ModelFile * model, u32 voiceIndex);
