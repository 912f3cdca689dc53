// obart.h - the pictures of matches. Who paints them reads this row too.
#pragma once
#include "qv/const/constskin.h"

// Of events, and sizes of matches.
constexpr SkinArt OB_ART_ICONS = SkinCells(158156, {256, 128}, {24, 24}, 31);
