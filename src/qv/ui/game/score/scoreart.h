// scoreart.h - the icons beside scores. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// The art is red; ConstColorGetTeamShift recolours it for each team.
constexpr SkinArt SCORE_ART_ICONS = SkinCells(332780, {512, 128}, {52, 52}, 18);
