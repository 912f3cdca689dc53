// vnmaterials.h - what a crafter takes: materials that the player carries, skill points, and the row of signs for both.
#pragma once
#include "engine/frame/frame.h"
#include <vector>

u32 VnMaterialsCount(u32 element);                // carried, in all stacks
std::vector<u32> VnMaterialsStacks(u32 element);  // the smallest first

struct VnFormula {
    static constexpr u32 ID = 70;
    u32 item;  // 0: nothing
    u32 quantity;
};
void VnFormulaProc(const FrameMsg & msg);  // hears VnFormula; no createParam
