// imgadj.h - changes brightness, contrast, gain, hue and saturation of an image.
//
// Start from the identity, add changes, then apply the matrix:
//
//     ImgColorMatrix matrix;
//     ImgMatrixIdentity(&matrix);
//     ImgMatrixBrightnessContrast(0.1f, 1.2f, &matrix);  // applied after the previous changes
//     ImgAdjustColors(image, format, dims, levels, matrix);
//
// Alpha is preserved. In block formats, only the endpoint colours are changed, not each pixel.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct ImgColorMatrix {
    // Rows (output) and columns (input) are blue, green and red. The last column is an offset; 256: full intensity.
    f32 m[3][4];
};

void ImgMatrixIdentity(ImgColorMatrix * matrix);
void ImgMatrixConcat(const ImgColorMatrix & a, ImgColorMatrix * matrix);  // matrix = a x matrix
void ImgMatrixBrightnessContrast3(f32 blue, f32 green, f32 red, f32 contrast, ImgColorMatrix * matrix);
// Brightness 0 and contrast 1 change nothing.
void ImgMatrixBrightnessContrast(f32 brightness, f32 contrast, ImgColorMatrix * matrix);
void ImgMatrixScale(f32 blue, f32 green, f32 red, ImgColorMatrix * matrix);
void ImgMatrixHueSaturation(f32 angle, f32 saturation, f32 intensity, ImgColorMatrix * matrix);  // radians

// Supports all formats with colour or luminance except P 8 and R 32F.
void ImgAdjustColors(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount,
                     const ImgColorMatrix & matrix);
