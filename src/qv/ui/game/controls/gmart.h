// gmart.h - pictures that several windows over the world share. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// The key that does something, in the corner of a square: 1 to 9, 0, F1 to F12.
constexpr SkinArt GM_ART_KEYS = SkinCells(143031, {128, 128}, {24, 24}, 22);        // on items,
constexpr SkinArt GM_ART_KEYS_SKILL = SkinCells(143032, {128, 128}, {24, 24}, 22);  // and on skills

constexpr SkinArt GM_ART_ICON_HOT = SkinWhole(152636, {32, 32});  // light, added over any icon
constexpr SkinArt GM_ART_MENU_GROUND = SkinCells(293022, {64, 64}, {24, 24}, 3);  // disabled, plain, open
