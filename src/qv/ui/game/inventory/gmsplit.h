// gmsplit.h - asks how many of a stack, or how much gold.
//
// createParam: a GmSplit (gmwindows.h), whose messages these two have. They go by themselves; whoever
// makes one puts a window's frame around it.
#pragma once
#include "engine/frame/frame.h"

void GmItemSplitProc(const FrameMsg & msg);  // goes too when the item moves

constexpr u32 GM_GOLD_SPLIT_DEPOSIT = 0x1000;   // styles: into the storage,
constexpr u32 GM_GOLD_SPLIT_WITHDRAW = 0x2000;  // or out of it; else what the character has
void GmGoldSplitProc(const FrameMsg & msg);
