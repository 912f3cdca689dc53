// atcurve.h - keyframe animations of texts: height, size and opacity over time.
#pragma once
#include "engine/frame/frame.h"
#include <span>

struct AtKeyframe {
    f32 seconds, value;
};
struct AtCurve {
    std::span<const AtKeyframe> keys;
    bool isSmooth = false;
};
f32 AtCurveEvaluate(const AtCurve & curve, f32 seconds);  // constant before the first and after the last key

struct AtMotion {
    AtCurve scale, alpha, rise;  // rise: in interface units
    f32 seconds;
    bool isScaled = true;  // by distance, and by the player's preference
};
extern const AtMotion AT_MOTION_GAIN, AT_MOTION_LOSS;   // numbers
extern const AtMotion AT_MOTION_SKILL_NAME;             // names of skills
extern const AtMotion AT_MOTION_SLOW, AT_MOTION_QUICK;  // other texts

// Draws text at any scale, independent of font sizes. The text's rectangle is for a scale of 1.
void AtDrawScaledText(FrameId frame, const FrameText & text, f32 scale);
