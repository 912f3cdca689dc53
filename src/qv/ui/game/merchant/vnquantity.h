// vnquantity.h - a numeric field for a quantity, with a label and two arrow buttons.
#pragma once
#include "engine/frame/frame.h"

struct VnQuantityChanged {};                // by the player
void VnQuantityProc(const FrameMsg & msg);  // no createParam

u32 VnQuantityGet(FrameId quantity);  // 1 to the maximum
void VnQuantitySet(FrameId quantity, u32 value);
void VnQuantitySetMax(FrameId quantity, u32 max);
