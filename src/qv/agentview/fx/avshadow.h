// avshadow.h - shadows of characters, projected onto the ground.
//
// The shadows next to the focus have the shape of the body, which is rendered from the sun's direction into a texture
// of a small pool. All others are round blobs. When other characters become the nearest, the shadows fade out,
// exchange their textures, and fade in again.
//
// The character view creates a shadow, updates it once per frame and closes its handle.
#pragma once
#include "engine/map/map.h"
#include "engine/model/model.h"

HANDLE_TYPE(HShadow);

void AvShadowInit();
void AvShadowShutdown();

constexpr u32 AV_SHADOW_DETAILS = 5;  // levels of detail; 0 and 1 have blobs only
u32 AvShadowGetDetail();
void AvShadowSetDetail(u32 detail);
f32 AvShadowMaxDistance();  // from the camera to the farthest shadow

HShadow AvShadowCreate(HModel model, const Coord3f & position, bool isFocus);
// model: null while it is off screen. opacity: of the character. Returns true if it has animated the model by
// animationSeconds, in which case the caller must not animate it again in this frame.
bool AvShadowUpdateAgent(HShadow shadow, HModel model, const Coord3f & position, u32 plane, f32 seconds,
                         f32 animationSeconds, f32 cameraDistance, f32 opacity);
constexpr f32 AV_SHADOW_SHOW_AGAIN = 0;
void AvShadowFadeOut(HShadow shadow, f32 seconds);  // or AV_SHADOW_SHOW_AGAIN

void AvShadowUpdate();                                // once per simulation step
void AvShadowUpdateProximity(const Coord3f & focus);  // once per frame, before drawing
