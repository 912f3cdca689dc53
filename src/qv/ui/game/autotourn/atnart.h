// atnart.h - the pictures of tournaments. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// How parties stand in their list: what the button shows, while its menu is open or not.
enum AtnSort : u32 {
    ATN_SORT_BY_MATCH,
    ATN_SORT_BY_RANK,
};
// By rank open, and not; by match.
constexpr SkinArt ATN_ART_SORTS = SkinCells(293024, {128, 32}, {24, 24}, 4);
constexpr SkinArt ATN_ART_PAIR = SkinWhole(294240, {64, 64});  // joins two parties that fight each other
