// vnmaterials.h - the player's crafting materials, and a control with the costs of a crafted item.
#pragma once
#include "engine/frame/frame.h"
#include <vector>

u32 VnMaterialsGetCount(u32 element);                // total of all stacks
std::vector<u32> VnMaterialsGetStacks(u32 element);  // smallest first

void VnFormulaProc(const FrameMsg & msg);                     // no createParam
void VnFormulaShow(FrameId formula, u32 item, u32 quantity);  // item 0: none
