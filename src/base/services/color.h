// color.h - colours as dyes mix them, and as hue, saturation and lightness.
//
// All parts of a colour but the bytes of ColorAverage run from 0 to 1.
#pragma once
#include "host/types.h"

// Each colour is three bytes. The average is rounded up.
void ColorAverage(u32 count, const u8 (*colors)[3], u8 (&average)[3]);

void ColorHslToRgb(f32 hue, f32 saturation, f32 lightness, f32 * red, f32 * green, f32 * blue);
void ColorRgbToHsl(f32 red, f32 green, f32 blue, f32 * hue, f32 * saturation, f32 * lightness);
