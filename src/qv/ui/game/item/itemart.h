// itemart.h - textures of the item windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt ITEM_ART_WEAPONS = SkinCells(144758, {128, 64}, {64, 64}, 2);  // inactive, active set
constexpr SkinArt ITEM_ART_TABS = SkinCells(3105100, {256, 256}, {32, 32}, 18);  // STORAGE_TAB_ICONS
// By material id.
constexpr SkinArt ITEM_ART_MATERIALS = SkinCells(3105101, {128, 128}, {16, 16}, 41);
constexpr SkinArt ITEM_ART_SALVAGE = SkinStretched(3105102, {64, 64});

// Cells of ITEM_ART_TABS: the account's storage panes, a temporary one, and the materials.
constexpr u32 STORAGE_TAB_ICONS[] = {0, 1, 2, 3, 8, 9, 10, 11, 4, 5, 6, 7, 12, 16, 17};
