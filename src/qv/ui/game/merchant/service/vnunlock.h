// vnunlock.h - what unlocks and skills cost, and with what they can be paid: reward points, or what the account has
// bought.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

enum VnUnlock : u32 {
    VN_UNLOCK_RUNE,     // an upgrade of armour,
    VN_UNLOCK_UPGRADE,  // or of a weapon
    VN_UNLOCK_SKILL,
    VN_UNLOCK_ELITE,
    VN_UNLOCK_NONE,
};
bool VnUnlockCanPay(VnUnlock unlock, u32 points);

void VnUnlockShowCost(FrameId text, VnUnlock unlock, u32 points);  // a CtlText; red if he cannot pay

// The account's unused unlocks, in a CtlTextMl on a panel. `current` is highlighted.
void VnUnlockShowUnused(FrameId panel, VnUnlock current);
// As high as its text, above `bottom`. Returns the upper edge. Hides the panel and returns `bottom` if nothing is left,
// or if the panel would reach above `maxTop`.
f32 VnUnlockPlaceUnused(FrameId panel, f32 width, f32 bottom, f32 maxTop);

// These are coded; what he has too little of is red.
const CodedChar * VnUnlockGetPointsText();                   // that the player has
const CodedChar * VnCostGetText(u32 gold, u32 skillPoints);  // "1 skill point, 50 gold"
