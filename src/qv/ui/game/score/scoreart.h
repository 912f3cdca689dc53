// scoreart.h - the pictures beside scores. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// In the colours of a team: red art (ConstColorGetTeamShift).
constexpr SkinArt SCORE_ART_ICONS = SkinCells(332780, {512, 128}, {52, 52}, 18);
