// furnish.h - adds to a model what all people have: bones, attachment points, sounds and sequences.
#pragma once
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/people/rig.h"

std::vector<MdlBone> PeopleMakeBones(Sex sex);
enum SequenceSet {
    PERSON_SEQUENCES,
    MONSTER_SEQUENCES
};
void PeopleSetUpModel(ModelFile * model, Sex sex, u32 firstPainSound,
                      SequenceSet sequences = PERSON_SEQUENCES);
