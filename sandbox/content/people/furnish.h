// furnish.h - what makes a model move and be treated like a person: bones, attach points, sounds, movements.
#pragma once
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/people/rig.h"

std::vector<MdlBone> PeopleBones(Sex sex);
void PeopleFurnish(ModelFile * model, Sex sex, u32 firstPainSound, bool isBeast = false);
