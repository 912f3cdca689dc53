// invart.h - textures of the inventory's windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt INV_ART_COINS = SkinCells(122674, {64, 32}, {32, 32}, 2);  // platinum, gold

constexpr SkinArt INV_ART_SLOTS = SkinCells(3105000, {512, 256}, {52, 64}, 20);  // InvSlotKind
constexpr SkinArt INV_ART_SLOTS_FEMALE = SkinCells(3105005, {512, 256}, {52, 64}, 20);
constexpr SkinArt INV_ART_TRASH = SkinStretched(3105001, {32, 32});
constexpr SkinArt INV_ART_SELF = SkinStretched(3105002, {256, 256});  // background of the player's character
constexpr SkinArt INV_ART_HERO = SkinStretched(3105003, {256, 256});  // background of a hero
// Where equipment is visible: everywhere, outside of towns, in towns, nowhere. Two cells each: menu closed, open.
constexpr SkinArt INV_ART_VISIBILITY = SkinCells(3105004, {128, 64}, {24, 24}, 8);

// Cursors while an item is used on another one.
constexpr SkinArt INV_CURSOR_USE = SkinCustom(3105010, {32, 32});
constexpr SkinArt INV_CURSOR_SALVAGE = SkinCustom(3105011, {32, 32});
constexpr SkinArt INV_CURSOR_SALVAGE_PARTS = SkinCustom(3105012, {32, 32});
constexpr SkinArt INV_CURSOR_UPGRADE = SkinCustom(3105013, {32, 32});
constexpr SkinArt INV_CURSOR_DYE = SkinCustom(3105014, {32, 32});  // red; recoloured to the dye
constexpr SkinArt INV_CURSOR_KIT = SkinCustom(3105015, {32, 32});
