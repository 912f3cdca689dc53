// vnquantity.h - asks how many: a label, a number to type, and two arrows.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 VN_QUANTITY_NOTIFY_CHANGED = FRAME_NOTIFY_EX;  // by the player. param1: the number
void VnQuantityProc(const FrameMsg & msg);                   // no createParam

u32 VnQuantityGet(FrameId quantity);  // from 1 to the most
void VnQuantitySet(FrameId quantity, u32 value);
void VnQuantitySetMax(FrameId quantity, u32 most);
