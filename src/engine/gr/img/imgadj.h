// imgadj.h - changes the colours of an image: brightness, contrast, gain, hue and saturation.
//
// Start from the identity, add builders, then apply the matrix:
//
//     ImgColorMatrix matrix;
//     ImgMatrixIdentity(&matrix);
//     ImgMatrixBrightnessContrast(0.1f, 1.2f, &matrix);  // acts after what the matrix holds already
//     ImgAdjustColors(image, format, dims, levels, matrix);
//
// Alpha stays as it is. Block formats change their end colours, not their pixels.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct ImgColorMatrix {
    f32 m[3][4];  // rows give, columns take blue, green and red; the last column adds, 256 being full
};

void ImgMatrixIdentity(ImgColorMatrix * matrix);
void ImgMatrixConcat(const ImgColorMatrix & a, ImgColorMatrix * matrix);  // matrix = a x matrix
void ImgMatrixBrightnessContrast3(f32 blue, f32 green, f32 red, f32 contrast, ImgColorMatrix * matrix);
void ImgMatrixBrightnessContrast(f32 brightness, f32 contrast, ImgColorMatrix * matrix);  // 0, 1: as it is
void ImgMatrixScale(f32 blue, f32 green, f32 red, ImgColorMatrix * matrix);
void ImgMatrixHueSaturation(f32 angle, f32 saturation, f32 intensity, ImgColorMatrix * matrix);  // radians

// Any format with colour or luminance but P 8 and R 32F.
void ImgAdjustColors(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount,
                     const ImgColorMatrix & matrix);
