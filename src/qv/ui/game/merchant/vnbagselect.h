// vnbagselect.h - toggle buttons for the player's bags that a merchant's window shows. The selection is saved.
#pragma once
#include "engine/frame/frame.h"
#include "qv/item/itcliinv.h"

constexpr u32 VN_BAG_EQUIPPED = ITEM_BAGS;             // pseudo-bag of the equipped items
constexpr u32 VN_BAGS_SHOW_EQUIPPED = FRAME_STYLE_EX;  // style: initially shows equipped items
struct VnBagsChanged {};
void VnBagSelectProc(const FrameMsg & msg);
bool VnBagSelectIsShown(FrameId select, u32 bag);
