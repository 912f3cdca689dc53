// mscliscore.h - scores of a match, and boxes that the server shows them in.
#pragma once
#include "qv/state/gameevents.h"

bool CharCliScoreEnumTeams(u32 * cursor);  // the next team that has scored
