// vnquantity.h - asks how many: a label, a number to type, and two arrows.
#pragma once
#include "engine/frame/frame.h"

struct VnQuantityChanged {};                // by the player
void VnQuantityProc(const FrameMsg & msg);  // no createParam

u32 VnQuantityGet(FrameId quantity);  // from 1 to the most
void VnQuantitySet(FrameId quantity, u32 value);
void VnQuantitySetMax(FrameId quantity, u32 most);
