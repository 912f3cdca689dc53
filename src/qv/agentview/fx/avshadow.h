// avshadow.h - shadows of characters: pictures on the ground.
//
// The nearest ones have the shape of the body: it is drawn as the sun sees it, into a texture of a small pool. All
// others are round blobs. When the order of distances changes, shadows trade their textures, and fade while they do.
//
// The character view makes a shadow, updates it once a frame and closes its handle.
#pragma once
#include "engine/map/map.h"
#include "engine/model/model.h"

HANDLE_TYPE(HShadow);

void AvShadowInit();
void AvShadowShutdown();

constexpr u32 AV_SHADOW_DETAILS = 5;  // 0 and 1: blobs alone
u32 AvShadowGetDetail();
void AvShadowSetDetail(u32 detail);
f32 AvShadowMaxDistance();  // from the camera; beyond there are none

HShadow AvShadowCreate(HModel model, const Coord3f & position, bool isFocus);
// model: null while nobody can see it. animationSeconds: what the model moves on by. True: the shadow has moved it on
// already. opacity: of whom it belongs to.
bool AvShadowUpdateAgent(HShadow shadow, HModel model, const Coord3f & position, u32 plane, f32 seconds,
                         f32 animationSeconds, f32 cameraDistance, f32 opacity);
void AvShadowFadeOut(HShadow shadow, f32 seconds);  // 0: it comes back

void AvShadowUpdate();                                // once a simulation step
void AvShadowUpdateProximity(const Coord3f & focus);  // once a frame, before anything is drawn
