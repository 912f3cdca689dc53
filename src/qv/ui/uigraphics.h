// uigraphics.h - the settings of the picture: how each reaches the device, the world and its preference.
//
// Changes of the ground show on a map that is there already after MapApplyTerrainPrefs.
#pragma once
#include "host/types.h"

enum GrMetric : u32;  // engine/gr/grtypes.h

enum UiGraphics : u32 {
    UI_GRAPHICS_TERRAIN,
    UI_GRAPHICS_REFLECTIONS,
    UI_GRAPHICS_TEXTURES,
    UI_GRAPHICS_SHADOWS,
    UI_GRAPHICS_SHADERS,
    UI_GRAPHICS_FPS_LIMIT,
    UI_GRAPHICS_SAMPLES,
    UI_GRAPHICS_GAMMA,
    UI_GRAPHICS_VERTICAL_SYNC,
    UI_GRAPHICS_POST_PROCESS,
    UI_GRAPHICS_FILTER,
    UI_GRAPHICS_NO_LOD,
    UI_GRAPHICS_TERM,
};

u32 UiGraphicsGet(UiGraphics setting);                // as it is now
void UiGraphicsSet(UiGraphics setting, u32 value);    // the player's choice, which is kept
void UiGraphicsRestore(UiGraphics setting);           // what he has chosen earlier
void UiGraphicsApply(UiGraphics setting, u32 value);  // for the moment

void UiGraphicsSetMetric(GrMetric metric, u32 value);  // of the device, in a window and on the full screen
