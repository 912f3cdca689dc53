// postproc.h - post-processing of the rendered scene: bloom, colour correction, and effects for a dazed player.
//
// The scene is rendered to the screen. A copy of it is processed in several passes and drawn back. The map sets the
// normal colours and bloom. Temporary effects on the player fade to other settings and back. If the device does not
// support it or the player has disabled it, the scene remains unchanged. It costs nothing while all settings are
// neutral.
//
//     PostProcUpdate(seconds);                                          // each frame
//     PostProcRender(list.Count(), list.Data(), 0, nullptr, POST_CLEAR, clearColor);
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "host/types.h"

void PostProcessStart();  // call when the device exists and the option is enabled
void PostProcessStop();
bool PostProcIsInitialized();  // true if post-processing is active
void PostProcEnable();         // activates it if the device supports it
void PostProcDisable();
void PostProcReset();              // resets all settings to neutral
void PostProcUpdate(f32 seconds);  // advances the transition of the temporary effects

enum PostBackground : bool {
    POST_KEEP,
    POST_CLEAR,
};
// Renders both lists in order. Materials of the second list can use POST_TARGET_SCENE, the image of the first one.
void PostProcRender(u32 count, const HGrModel * models, u32 secondCount, const HGrModel * secondModels,
                    PostBackground background, u32 clearColor);

constexpr u32 POST_TARGET_SCENE = 3;       // the image of the first list
HGrTexture PostProcGetTarget(u32 target);  // owned by this module, do not close; null while inactive

// --- Map settings ------------------------------------------------------------------------------------

enum PostBloom : u32 {
    POST_BLOOM_ADD,
    POST_BLOOM_SMOOTH,  // bloom that has less effect on bright areas
};
void PostProcSetBloom(f32 level, u32 mode);
// Tint, saturation: 0 to 1; tintColor: ARGB.
void PostProcSetColorBase(f32 tint, u32 tintColor, f32 saturation);

// Settings for the next PostProcEffectsBegin, which also resets them to neutral.

// persistence: how much of the previous frame remains visible. previousFrameScale: its scale per frame. Neutral: 0
// and 1.
void PostProcSetTone(f32 persistence, f32 previousFrameScale);
void PostProcSetColor(f32 tint, u32 tintColor, f32 saturation);
// Swaying of the image. sway: horizontal amplitude, as a fraction of the image. speed: in cycles per second. ratio:
// vertical to horizontal amplitude.
void PostProcSetSway(f32 sway, f32 speed, f32 ratio);

void PostProcEffectsBegin(f32 seconds);  // seconds: duration of the transition to the effects
void PostProcEffectsEnd(f32 seconds);    // duration of the transition back; 0: immediately
