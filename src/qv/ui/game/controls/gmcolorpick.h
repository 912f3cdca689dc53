// gmcolorpick.h - swatches of colours to pick one from: dyes of things, or colours of a tabard.
#pragma once
#include "engine/frame/frame.h"

struct GmColorPick {     // createParam
    const u32 * colors;  // dyes, or packed guild colours
    u32 count;
    u32 rows = 1;
    u32 selected = ~0u;  // an index; none
    bool areGuildColors = false;
    bool isFirstBlank = false;  // it stands for "no colour"
};
struct ColorPicked {
    u32 color;  // its index
};
void GmColorPickProc(const FrameMsg & msg);

u32 GmColorPickGetSelected(FrameId pick);
void GmColorPickSelect(FrameId pick, u32 index);  // as if the player had; tells the parent
void GmColorPickSetColors(FrameId pick, const u32 * colors, u32 selected);  // as many as before
