// postproc.h - what is done to the finished picture of the world: its shine, its colours, and how dazed one sees.
//
// The scene is drawn to the screen. A copy of it goes through some passes and comes back: bright parts spread
// their light, colours are tinted and faded. The map says how the world looks as a rule; what happens to the
// player moves the picture away from there for a while. Where the device cannot do it, or the player does not
// want it, the scene stays as it was drawn; as it does, at no cost, while nothing is to be changed.
//
//     PostProcUpdate(seconds);                                          // each frame
//     PostProcRender(list.Count(), list.Data(), 0, nullptr, true, clearColor);
//
// One thread, the one that draws.
#pragma once
#include "engine/gr/grhandle.h"
#include "host/types.h"

void PostProcessStart();  // the device is there, and the player wants it
void PostProcessStop();
bool PostProcIsInitialized();  // it runs
void PostProcEnable();         // runs from now on, if the device can do it
void PostProcDisable();
void PostProcReset();              // back to a plain picture
void PostProcUpdate(f32 seconds);  // moves on towards what was asked for

// The second list is drawn behind the first; its models may show what the first one looks like.
void PostProcRender(u32 count, const HGrModel * models, u32 secondCount, const HGrModel * secondModels,
                    bool clear, u32 clearColor);

constexpr u32 POST_TARGET_SCENE = 3;       // what the first list looks like
HGrTexture PostProcGetTarget(u32 target);  // the owner's handle; null while it does not run

// --- How the map looks -------------------------------------------------------------------------------

enum PostBloom : u32 {
    POST_BLOOM_ADD,
    POST_BLOOM_SMOOTH,  // spares what is bright already
};
void PostProcSetBloom(f32 level, u32 mode);
void PostProcSetColorBase(f32 tint, u32 tintColor, f32 saturation);  // shares from 0 to 1; ARGB

// --- What happens to the player ----------------------------------------------------------------------
//
// Where the picture goes when the effects begin; they are off at first. All their numbers come with the event.

// How much of the last picture lingers, and how it grows; 0 and 1.
void PostProcSetTone(f32 amount, f32 growth);
void PostProcSetColor(f32 tint, u32 tintColor, f32 saturation);
// Share of the picture, turns a second, up to across.
void PostProcSetSway(f32 sway, f32 speed, f32 ratio);

void PostProcEffectsBegin(f32 seconds);  // how long the way there takes
void PostProcEffectsEnd(f32 seconds);    // and the way back; 0: at once
