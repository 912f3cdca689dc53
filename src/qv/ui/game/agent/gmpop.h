// gmpop.h - the animation of a new icon: it grows beyond its size, and shrinks back to it.
#pragma once
#include "host/types.h"
#include <algorithm>
#include <cmath>

struct GmPopAnimation {
    f32 startScale = 0.25f;
    f32 peakScale = 4;
    f32 riseSeconds = 0.2f;
    f32 settleSeconds = 0.3f;

    f32 TotalSeconds() const { return riseSeconds + settleSeconds; }
    f32 CalcScale(f32 seconds) const {
        if (seconds < riseSeconds)
            return startScale + (peakScale - startScale) * std::cbrt(std::max(seconds, 0.0f) / riseSeconds);
        const f32 settledFraction = std::min((seconds - riseSeconds) / settleSeconds, 1.0f);
        return peakScale + (1 - peakScale) * settledFraction * settledFraction * settledFraction;
    }
    f32 CalcOpacity(f32 seconds) const { return std::cbrt(std::clamp(seconds / riseSeconds, 0.0f, 1.0f)); }
};
