// vnbagselect.h - buttons that say which bags of the player a merchant shows; the choice stays.
#pragma once
#include "engine/frame/frame.h"
#include "qv/item/itcliinv.h"

constexpr u32 VN_BAG_WORN = ITEM_BAGS;             // what the player wears, in place of a bag
constexpr u32 VN_BAGS_SHOW_WORN = FRAME_STYLE_EX;  // a style: at first
struct VnBagsChanged {};
void VnBagSelectProc(const FrameMsg & msg);
bool VnBagSelectIsShown(FrameId select, u32 bag);
