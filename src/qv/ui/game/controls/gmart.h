// gmart.h - pictures that several windows over the world share. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// The key that does something, in the corner of a square: 1 to 9, 0, F1 to F12.
constexpr SkinArt GM_ART_KEYS = SkinCells(143031, {128, 128}, {24, 24}, 22);        // on items,
constexpr SkinArt GM_ART_KEYS_SKILL = SkinCells(143032, {128, 128}, {24, 24}, 22);  // and on skills

constexpr SkinArt GM_ART_ICON_HOT = SkinWhole(152636, {32, 32});  // light, added over any icon
constexpr SkinArt GM_ART_MENU_GROUND = SkinCells(293022, {64, 64}, {24, 24}, 3);  // disabled, plain, open

// Items, in a place 52 by 64 wherever its frame is that high.
constexpr SkinArt GM_ART_ITEM_GROUND = SkinCells(108152, {128, 128}, {52, 64}, 4);  // GmItemGround
constexpr SkinArt GM_ART_ITEM_OVER = SkinCells(108154, {128, 128}, {52, 64}, 4);    // GmItemOver
constexpr SkinArt GM_ART_ITEM_DIGITS = SkinCells(107278, {128, 64}, {20, 20}, 12);  // 0 to 9; 11 is the badge
constexpr SkinArt GM_ART_ITEM_BADGE = SkinWhole(337391, {32, 32});
constexpr SkinArt GM_ART_ITEM_GENERIC = SkinWhole(197730, {64, 64});
constexpr SkinArt GM_ART_ITEM_WAITS = SkinWhole(3105020, {64, 64});

enum GmItemGround : u32 {
    GM_ITEM_GROUND,
    GM_ITEM_GROUND_TAKEN = 2,
    GM_ITEM_GROUND_INACTIVE,
};
enum GmItemOver : u32 {
    GM_ITEM_OVER,
    GM_ITEM_OVER_HIGHLIGHT,
    GM_ITEM_OVER_FADED,
    GM_ITEM_OVER_INACTIVE,
};
