// ctl3dmodel.h - a model that moves in a small view of its own, with a camera and a light.
//
// It has FRAME_STYLE_VIEWPORT, and shows nothing until it has a model and a light. z grows downwards.
#pragma once
#include "engine/frame/frame.h"

void Ctl3dModelProc(const FrameMsg & msg);

struct Ctl3dLight {
    Coord3f direction;
    u32 color = 0xFFFFFF;  // RGB, of what faces the light
    f32 intensity = 1;
    u32 ambientColor = 0xFFFFFF;  // reaches every side
    f32 ambientIntensity = 0;
};

void Ctl3dModelSetModel(FrameId control, const char16_t * filename);  // null: none
void Ctl3dModelSetEye(FrameId control, const Coord3f & eye);
void Ctl3dModelSetTarget(FrameId control, const Coord3f & target);   // what the eye looks at
void Ctl3dModelSetLight(FrameId control, const Ctl3dLight & light);  // both intensities 0: none
void Ctl3dModelPlay(FrameId control, u32 animation, u32 flags);      // MODEL_PLAY_...
f32 Ctl3dModelGetAnimationSeconds(FrameId control, u32 animation);   // 0: it has none such
