// itemart.h - the pictures of this folder's windows. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt ITEM_ART_WEAPONS = SkinCells(144758, {128, 64}, {64, 64}, 2);  // a set, and one in use
constexpr SkinArt ITEM_ART_TABS = SkinCells(3105100, {256, 256}, {32, 32}, 18);  // StorageTab
// In the order of their ids.
constexpr SkinArt ITEM_ART_MATERIALS = SkinCells(3105101, {128, 128}, {16, 16}, 41);
constexpr SkinArt ITEM_ART_SALVAGE = SkinWhole(3105102, {64, 64});  // a heap of materials

constexpr u32 STORAGE_TAB_PAGES = 16;  // each page has a number; then
constexpr u32 STORAGE_TAB_BOUGHT = 16;
constexpr u32 STORAGE_TAB_MATERIALS = 17;
