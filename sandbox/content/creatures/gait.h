// gait.h - how beasts put their feet, whatever their number.
#pragma once
#include "sandbox/builder/model/vec.h"

struct FootStep {  // against where the foot stands at rest
    f32 ahead;
    f32 up;
    f32 swing;  // 0 on the ground, 1 half way through the air
};

// phase: of this foot, from 0 to 1; it comes down at 0. duty: the share of the time that it stands.
inline FootStep StepAt(f32 phase, f32 duty, f32 way, f32 lift) {
    const f32 t = phase - std::floor(phase);
    if (t < duty) return {way * (0.5f - t / duty), 0, 0};
    const f32 u = (t - duty) / (1 - duty);
    return {way * (SmoothStep(0, 1, u) - 0.5f), lift * std::sin(u * 3.1415927f), std::sin(u * 3.1415927f)};
}
