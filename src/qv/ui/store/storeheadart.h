// storeheadart.h - the pictures of what frames the shop's pages. Who paints them reads these rows.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt STORE_ART_LOGO = SkinWhole(134737, {512, 128});
constexpr SkinArt STORE_ART_TOP_BAR = SkinWhole(200563, {256, 8});
