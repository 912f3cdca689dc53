// ctl3dmodel.h - displays an animated model in its own viewport, with a camera and a light.
//
// Nothing is displayed until the control has a model and a light. z points down.
#pragma once
#include "engine/frame/frame.h"

void Ctl3dModelProc(const FrameMsg & msg);

struct Ctl3dLight {
    Coord3f direction;
    u32 color = 0xFFFFFF;  // RGB; light from `direction`
    f32 intensity = 1;
    u32 ambientColor = 0xFFFFFF;  // RGB; light from all sides
    f32 ambientIntensity = 0;
};

void Ctl3dModelSetModel(FrameId control, const char16_t * filename);  // null: none
void Ctl3dModelSetEye(FrameId control, const Coord3f & eye);
void Ctl3dModelSetTarget(FrameId control, const Coord3f & target);   // the point that the camera looks at
void Ctl3dModelSetLight(FrameId control, const Ctl3dLight & light);  // both intensities 0: no light
void Ctl3dModelPlay(FrameId control, u32 animation, u32 flags);      // MODEL_PLAY_...
// 0 if the model does not have this animation.
f32 Ctl3dModelGetAnimationSeconds(FrameId control, u32 animation);
