// obart.h - the icons of matches. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// icons for events, and for the size of a match
constexpr SkinArt OB_ART_ICONS = SkinCells(158156, {256, 128}, {24, 24}, 31);
