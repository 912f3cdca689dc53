// gait.h - foot positions of walking animals with any number of legs.
#pragma once
#include "sandbox/builder/model/vec.h"

struct FootStep {  // offset from the foot's position at rest
    f32 forward;
    f32 up;
    f32 swing;  // 0 on the ground, 1 in the middle of the air phase
};

// phase: 0 to 1, the foot touches down at 0. dutyFactor: fraction of the cycle on the ground. stride: distance moved on the
// ground
inline FootStep StepAt(f32 phase, f32 dutyFactor, f32 stride, f32 stepHeight) {
    const f32 cyclePosition = phase - std::floor(phase);
    if (cyclePosition < dutyFactor) return {stride * (0.5f - cyclePosition / dutyFactor), 0, 0};
    const f32 airFraction = (cyclePosition - dutyFactor) / (1 - dutyFactor);
    return {stride * (SmoothStep(0, 1, airFraction) - 0.5f), stepHeight * std::sin(airFraction * 3.1415927f),
            std::sin(airFraction * 3.1415927f)};
}
