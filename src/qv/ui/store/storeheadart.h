// storeheadart.h - the pictures of what frames the shop's pages. Who paints them reads these rows.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt STORE_ART_LOGO = SkinWhole(134737, {512, 128});
constexpr SkinArt STORE_ART_TOP_BAR = SkinWhole(200563, {256, 8});
constexpr SkinArt STORE_ART_ACCOUNT = SkinWhole(200561, {256, 128});
constexpr SkinArt STORE_ART_CARD_CODE = SkinWhole(200550, {128, 32});   // where it stands on the cards
constexpr SkinArt STORE_ART_CARD_ISSUE = SkinCustom(296977, {64, 64});  // likewise; 48 x 29 of them
