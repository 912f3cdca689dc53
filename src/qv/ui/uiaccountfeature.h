// uiaccountfeature.h - unlocks that the account has bought, and how many are left.
#pragma once
#include "engine/text/text.h"

enum UiUnlockType : u32 {
    UI_UNLOCK_RUNE,
    UI_UNLOCK_UPGRADE,  // any upgrade, including runes
    UI_UNLOCK_WEAPON_UPGRADE,
    UI_UNLOCK_SKILL,
    UI_UNLOCK_ELITE,
    UI_UNLOCK_TYPES,  // also: not an unlock
};
TextId UiAccountFeatureGetText(UiUnlockType type);
u32 UiAccountFeatureGetCount(UiUnlockType type);
UiUnlockType UiAccountFeatureToUnlockType(u32 featureId);
