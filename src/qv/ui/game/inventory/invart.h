// invart.h - the pictures of the inventory's windows. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt INV_ART_COINS = SkinCells(122674, {64, 32}, {32, 32}, 2);  // platinum, gold

constexpr SkinArt INV_ART_SLOTS = SkinCells(3105000, {512, 256}, {52, 64}, 20);  // InvSlotKind
constexpr SkinArt INV_ART_TRASH = SkinWhole(3105001, {32, 32});
constexpr SkinArt INV_ART_SELF = SkinWhole(3105002, {256, 256});  // behind the player's figure,
constexpr SkinArt INV_ART_HERO = SkinWhole(3105003, {256, 256});  // and a hero's
// Where a piece is seen: everywhere, outside of towns, in towns, nowhere. Each closed, then open.
constexpr SkinArt INV_ART_VISIBILITY = SkinCells(3105004, {128, 64}, {24, 24}, 8);

// What an item that is used on another looks like at the pointer. The last two hang beside the first.
constexpr SkinArt INV_CURSOR_USE = SkinCustom(3105010, {32, 32});
constexpr SkinArt INV_CURSOR_SALVAGE = SkinCustom(3105011, {32, 32});
constexpr SkinArt INV_CURSOR_SALVAGE_PARTS = SkinCustom(3105012, {32, 32});
constexpr SkinArt INV_CURSOR_UPGRADE = SkinCustom(3105013, {32, 32});
constexpr SkinArt INV_CURSOR_DYE = SkinCustom(3105014, {32, 32});  // red, as what dyes colour
constexpr SkinArt INV_CURSOR_KIT = SkinCustom(3105015, {32, 32});
