// atnart.h - images of the tournament window, also used by the content builder.
#pragma once
#include "qv/const/constskin.h"

// Sort orders of the list of parties.
enum AtnSort : u32 {
    ATN_SORT_BY_MATCH,
    ATN_SORT_BY_RANK,
};
// Icons of the sort menu: by rank, by match; each with a second image for the open menu.
constexpr SkinArt ATN_ART_SORTS = SkinCells(293024, {128, 32}, {24, 24}, 4);
constexpr SkinArt ATN_ART_PAIR = SkinStretched(294240, {64, 64});  // bracket that connects two opponents
