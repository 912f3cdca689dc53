// featart.h - the icons of ranks on the feat boards. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt FEAT_ART_ICONS = SkinCells(193161, {128, 32}, {32, 32}, 3);  // ranks 1 to 3
// ranks 1 to 3, and all others
constexpr SkinArt FEAT_ART_MEDALS = SkinCells(193163, {256, 128}, {64, 96}, 4);
