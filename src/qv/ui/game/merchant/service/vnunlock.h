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

// These are coded; what he has too little of is red.
const CodedChar * VnUnlockGetPointsText();                   // that the player has
const CodedChar * VnUnlockGetBoughtText(VnUnlock current);   // null: nothing of it is left
const CodedChar * VnCostGetText(u32 gold, u32 skillPoints);  // "1 skill point, 50 gold"
