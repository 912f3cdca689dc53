// gmcolorpick.h - swatches to pick a colour from: dyes for items, or colours of a tabard.
#pragma once
#include "engine/frame/frame.h"

struct GmColorPick {     // createParam
    const u32 * colors;  // dyes, or packed guild colours
    u32 count;
    u32 rows = 1;
    u32 selectedIndex = ~0u;  // index; ~0: none
    bool areGuildColors = false;
    bool isFirstBlank = false;  // the first swatch means "no colour"
};
struct ColorPicked {
    u32 color;  // index
};
void GmColorPickProc(const FrameMsg & msg);

u32 GmColorPickGetSelected(FrameId pick);
void GmColorPickSelect(FrameId pick, u32 index);  // like a click, with a notification to the parent
void GmColorPickSetColors(FrameId pick, const u32 * colors, u32 selected);  // as many colours as before
