// sequences.h - all animation sequences of people.
#pragma once
#include "sandbox/content/people/personpose.h"

std::vector<Sequence> PeopleMakeSequences(Sex sex, bool isMonster);

// Ground speeds at which the feet of each gait do not slide, in units per second.
constexpr f32 SPEED_WALK = 62, SPEED_RUN = 235, SPEED_BACK = 165, SPEED_SIDE = 180;
