// vnmaterials.h - what a crafter takes: materials that the player carries, skill points, and the row of signs for both.
#pragma once
#include "engine/frame/frame.h"
#include <vector>

u32 VnMaterialsCount(u32 element);                // carried, in all stacks
std::vector<u32> VnMaterialsStacks(u32 element);  // the smallest first

void VnFormulaProc(const FrameMsg & msg);                     // no createParam
void VnFormulaShow(FrameId formula, u32 item, u32 quantity);  // item 0: nothing
