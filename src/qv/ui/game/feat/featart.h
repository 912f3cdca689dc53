// featart.h - the pictures of places on the boards of feats. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt FEAT_ART_ICONS = SkinCells(193161, {128, 32}, {32, 32}, 3);    // of the first three places
constexpr SkinArt FEAT_ART_MEDALS = SkinCells(193163, {256, 128}, {64, 96}, 4);  // and of all others
