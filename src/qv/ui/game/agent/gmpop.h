// gmpop.h - how a picture that is new catches the eye: it leaps to a multiple of its size, and settles.
#pragma once
#include "host/types.h"
#include <algorithm>
#include <cmath>

struct GmPop {
    f32 from = 0.25f;  // of its size
    f32 peak = 4;
    f32 rises = 0.2f;  // seconds
    f32 settles = 0.3f;

    f32 Seconds() const { return rises + settles; }
    f32 Scale(f32 seconds) const {
        if (seconds < rises) return from + (peak - from) * std::cbrt(std::max(seconds, 0.0f) / rises);
        const f32 part = std::min((seconds - rises) / settles, 1.0f);
        return peak + (1 - peak) * part * part * part;
    }
    f32 Opacity(f32 seconds) const { return std::cbrt(std::clamp(seconds / rises, 0.0f, 1.0f)); }
};
