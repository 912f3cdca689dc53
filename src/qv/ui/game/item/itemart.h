// itemart.h - the pictures of this folder's windows. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt ITEM_ART_WEAPONS = SkinCells(144758, {128, 64}, {64, 64}, 2);  // a set, and one in use
constexpr SkinArt ITEM_ART_TABS = SkinCells(3105100, {256, 256}, {32, 32}, 18);  // STORAGE_TAB_ICONS
// In the order of their ids.
constexpr SkinArt ITEM_ART_MATERIALS = SkinCells(3105101, {128, 128}, {16, 16}, 41);
constexpr SkinArt ITEM_ART_SALVAGE = SkinWhole(3105102, {64, 64});  // a heap of materials

// Of the account's chests, of one on loan, and of the materials.
constexpr u32 STORAGE_TAB_ICONS[] = {0, 1, 2, 3, 8, 9, 10, 11, 4, 5, 6, 7, 12, 16, 17};
