// clips.h - all that people do.
#pragma once
#include "sandbox/content/people/stance.h"

std::vector<Sequence> PeopleMotions(Sex sex, bool isBeast);  // they have no habits

// Units a second at which the feet of a gait stand still on the ground.
constexpr f32 SPEED_WALK = 80, SPEED_RUN = 235, SPEED_BACK = 165, SPEED_SIDE = 180;
