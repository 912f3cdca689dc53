#include "base/services/color.h"
#include <algorithm>

// Deliberately inexact: stored colours were computed with these values.
static constexpr f32 THIRD = 0.333333f;
static constexpr f32 TWO_THIRDS = 0.666666f;

void ColorAverage(u32 count, const u8 (*colors)[3], u8 (&average)[3]) {
    ASSERT(count);
    for (u32 channel = 0; channel < 3; ++channel) {
        // The complement is rounded down, so the average is rounded up.
        u64 complementSum = 0;
        for (u32 i = 0; i < count; ++i) complementSum += 255u - colors[i][channel];
        average[channel] = static_cast<u8>(255 - complementSum / count);
    }
}

static f32 ColorHueToChannel(f32 minValue, f32 maxValue, f32 hue) {
    if (hue < 0)
        hue += 1;
    else if (hue > 1)
        hue -= 1;
    f32 value = minValue;
    if (6 * hue < 1)
        value = minValue + (maxValue - minValue) * 6 * hue;
    else if (2 * hue < 1)
        value = maxValue;
    else if (3 * hue < 2)
        value = minValue + (maxValue - minValue) * (TWO_THIRDS - hue) * 6;
    return std::clamp(value, 0.0f, 1.0f);
}

void ColorHslToRgb(f32 hue, f32 saturation, f32 lightness, f32 * red, f32 * green, f32 * blue) {
    if (saturation == 0) {
        *red = *green = *blue = lightness;
        return;
    }
    const f32 maxValue =
        lightness < 0.5f ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
    const f32 minValue = 2 * lightness - maxValue;
    *red = ColorHueToChannel(minValue, maxValue, hue + THIRD);
    *green = ColorHueToChannel(minValue, maxValue, hue);
    *blue = ColorHueToChannel(minValue, maxValue, hue - THIRD);
}

void ColorRgbToHsl(f32 red, f32 green, f32 blue, f32 * hue, f32 * saturation, f32 * lightness) {
    const f32 max = std::max({red, green, blue}), min = std::min({red, green, blue});
    const f32 sum = max + min, range = max - min;
    *lightness = sum / 2;
    *hue = *saturation = 0;
    if (range == 0) return;

    *saturation = range / (*lightness < 0.5f ? sum : 2 - max - min);
    const auto getDistance = [&](f32 channel) { return ((max - channel) / 6 + range / 2) / range; };
    const f32 redDistance = getDistance(red), greenDistance = getDistance(green),
              blueDistance = getDistance(blue);
    if (red == max)
        *hue = blueDistance - greenDistance;
    else if (green == max)
        *hue = THIRD + redDistance - blueDistance;
    else
        *hue = TWO_THIRDS + greenDistance - redDistance;
    if (*hue < 0) *hue += 1;
    if (*hue > 1) *hue -= 1;
}
