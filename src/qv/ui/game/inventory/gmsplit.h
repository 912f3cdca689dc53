// gmsplit.h - dialogs in which the player enters a quantity of a stack, or an amount of gold.
//
// createParam: a GmSplit (gmwindows.h). Both notify with SplitDone and destroy themselves. The caller adds the window
// frame (UiCtlDlgProc).
#pragma once
#include "engine/frame/frame.h"

void GmItemSplitProc(const FrameMsg & msg);  // also destroyed when the item is moved

// Styles: the maximum is what can be deposited or withdrawn; without a style, the character's gold.
constexpr u32 GM_GOLD_SPLIT_DEPOSIT = 0x1000;
constexpr u32 GM_GOLD_SPLIT_WITHDRAW = 0x2000;
void GmGoldSplitProc(const FrameMsg & msg);
