// obart.h - the pictures of matches. Who paints them reads this row too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt OB_ART_ICONS =
    SkinCells(158156, {256, 128}, {24, 24}, 31);  // of events, and sizes of matches
