// postproc.h - what is done to the finished picture of the world: glow, tint, and how a death looks.
//
// The scene is drawn into a texture; passes over it make the bright parts glow and shift its colours, and the
// result goes to the screen. The map says how the picture looks as a rule (the base values); what happens to
// the player moves it away from there for a while (the targets). Where the device cannot do it, or the player
// does not want it, the scene is drawn to the screen as it is.
//
//     PostProcUpdate(seconds);                       // each frame
//     PostProcRender(count, models, 0, nullptr, true, clearColor);
//
// One thread, the one that draws.
#pragma once
#include "engine/gr/grhandle.h"
#include "host/types.h"

void PostProcessStart();  // the device is there
void PostProcessStop();
bool PostProcIsInitialized();
void PostProcEnable();  // only on a device with what it takes
void PostProcDisable();
void PostProcReset();              // back to a plain picture
void PostProcUpdate(f32 seconds);  // moves the values towards their targets

// The second list is drawn behind the first; its models may show what the first one looks like (target 3).
void PostProcRender(u32 count, const HGrModel * models, u32 secondCount, const HGrModel * secondModels,
                    bool clear, u32 clearColor);

constexpr u32 POST_TARGET_SCENE = 3;          // a copy of the scene without the second list
HGrTexture    PostProcGetTarget(u32 target);  // the owner's handle; null while it is off

// --- How the map looks ------------------------------------------------------------------------------

void PostProcSetBloom(f32 level, u32 mode);                          // mode 1: softer
void PostProcSetColorBase(f32 tint, u32 tintColor, f32 saturation);  // shares from 0 to 1; ARGB

// --- What happens to the player ---------------------------------------------------------------------

void PostProcSetTone(f32 amount, f32 contrast);  // 0 and 1: as it is
void PostProcSetColor(f32 tint, u32 tintColor, f32 saturation);
void PostProcSetBloomTarget(f32 amount, f32 threshold, f32 spread);
void PostProcEffectsBegin(f32 seconds);  // how long the way to the targets takes
void PostProcEffectsEnd(f32 seconds);    // back to the map's own look; 0: at once
