// uiaccountfeature.h - what a player can unlock with what he has bought, and how much of it is left.
#pragma once
#include "engine/text/text.h"

enum UiUnlockType : u32 {
    UI_UNLOCK_RUNE,
    UI_UNLOCK_UPGRADE,  // any, runes too
    UI_UNLOCK_WEAPON_UPGRADE,
    UI_UNLOCK_SKILL,
    UI_UNLOCK_ELITE,
    UI_UNLOCK_TYPES,  // none
};
TextId UiAccountFeatureGetText(UiUnlockType type);
u32 UiAccountFeatureGetCount(UiUnlockType type);
UiUnlockType UiAccountFeatureToUnlockType(u32 feature);
