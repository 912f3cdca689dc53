// vnunlock.h - costs of unlocks and skills. Unlocks are paid with reward points, or with unlocks that the account has
// bought.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

enum VnUnlock : u32 {
    VN_UNLOCK_RUNE,     // armour upgrade
    VN_UNLOCK_UPGRADE,  // weapon upgrade
    VN_UNLOCK_SKILL,
    VN_UNLOCK_ELITE,
    VN_UNLOCK_NONE,
};
bool VnUnlockCanPay(VnUnlock unlock, u32 points);

// In a CtlText; red if the player cannot pay.
void VnUnlockShowCost(FrameId text, VnUnlock unlock, u32 points);

// The account's unused unlocks, in a CtlTextMl on a panel.
void VnUnlockShowUnusedPanel(FrameId panel, VnUnlock highlightedUnlock);
// Places the panel above `bottom` and returns its upper edge. Hides it and returns `bottom` if there are no unused
// unlocks, or if the panel would reach above `maxTop`.
f32 VnUnlockLayOutUnusedPanel(FrameId panel, f32 width, f32 bottom, f32 maxTop);

const CodedChar * VnUnlockGetPointsText();  // the player's reward points
// "1 skill point, 50 gold", in red if the player lacks it.
const CodedChar * VnFormatCost(u32 gold, u32 skillPoints);
