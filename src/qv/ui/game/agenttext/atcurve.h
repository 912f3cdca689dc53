// atcurve.h - how texts rise, grow and fade: values over time.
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
f32 AtCurveEvaluate(const AtCurve & curve,
                    f32 seconds);  // before the first key and after the last one, theirs

struct AtMotion {
    AtCurve scale, alpha, rise;  // rise: units of the interface
    f32 seconds;
    bool isScaled = true;  // by distance, and the player's wish
};
extern const AtMotion AT_MOTION_GAIN, AT_MOTION_LOSS, AT_MOTION_WORDS;  // numbers; what skills say
extern const AtMotion AT_MOTION_SLOW, AT_MOTION_QUICK;                  // what agents say

// The text at a size that no font has. Its rectangle is that of a scale of 1.
void AtPaintScaled(FrameId frame, const FrameText & text, f32 scale);
