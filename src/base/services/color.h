// color.h - mixing of dye colours, and conversion between RGB and HSL.
//
// All components range from 0 to 1, except the bytes of ColorAverage.
#pragma once
#include "host/types.h"

// Each colour consists of three bytes. The average is rounded up.
void ColorAverage(u32 count, const u8 (*colors)[3], u8 (&average)[3]);

void ColorHslToRgb(f32 hue, f32 saturation, f32 lightness, f32 * red, f32 * green, f32 * blue);
void ColorRgbToHsl(f32 red, f32 green, f32 blue, f32 * hue, f32 * saturation, f32 * lightness);
