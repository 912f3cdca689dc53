// storeheadart.h - textures of the store's header and of the payment forms.
//
// Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt STORE_ART_LOGO = SkinStretched(134737, {512, 128});
constexpr SkinArt STORE_ART_TOP_BAR = SkinStretched(200563, {256, 8});
constexpr SkinArt STORE_ART_ACCOUNT = SkinStretched(200561, {256, 128});
// Shows where cards have the security code.
constexpr SkinArt STORE_ART_CARD_CODE = SkinStretched(200550, {128, 32});
// Shows the issue number; uses 48 x 29 texels.
constexpr SkinArt STORE_ART_CARD_ISSUE = SkinCustom(296977, {64, 64});
