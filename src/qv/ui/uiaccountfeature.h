// uiaccountfeature.h - what a player can unlock with what he has bought, and how much of it is left.
#pragma once
#include "engine/text/text.h"

enum UiUnlockType : u32 {
    UI_UNLOCK_NAME,  // a change of name
    UI_UNLOCK_APPEARANCE,
    UI_UNLOCK_MAKEOVER,
    UI_UNLOCK_STORAGE,
    UI_UNLOCK_BAGS,
    UI_UNLOCK_TYPES,  // none
};
TextId UiAccountFeatureGetText(UiUnlockType type);
u32 UiAccountFeatureGetCount(UiUnlockType type);
UiUnlockType UiAccountFeatureToUnlockType(u32 feature);
