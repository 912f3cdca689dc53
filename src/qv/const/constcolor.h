// constcolor.h - how teams are told apart by colour.
#pragma once
#include "engine/gr/tex/grtex2d.h"

constexpr u32 CONST_TEAMS = 7;  // numbered from 1; the last one stands for all others

// What makes red art the team's.
const GrColorAdjustment & ConstColorGetTeamShift(u32 team);
