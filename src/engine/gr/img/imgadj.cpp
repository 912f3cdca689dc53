/*
 * Changes the colours of images in place by a colour matrix, and builds such matrices from
 * brightness, contrast, scale, hue and saturation. ImgMatrixIdentity starts a matrix, and the
 * other matrix functions each append a step to it. ImgAdjustColors converts the result to fixed
 * point and looks up a routine by format, which widens each colour to 8 bits per channel,
 * transforms it and packs it again. Block formats either have their two endpoint colours changed
 * or, for DXTL, are decoded and encoded again.
 */
#include "engine/gr/img/imgadj.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/img.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgpixel.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

struct Color {
    u32 channels[3];  // blue, green, red in 8 bits
};

// A colour matrix in 16.16 fixed point.
class FixedPointMatrix {
public:
    explicit FixedPointMatrix(const ImgColorMatrix & matrix) {
        constexpr f32 MAX_VALUE = 1 << 30;  // avoids overflow of the 64-bit sums
        for (u32 row = 0; row < 3; row++)
            for (u32 column = 0; column < 4; column++) {
                f32 value = matrix.m[row][column] * 65536.0f;
                // Casting NaN to an integer is undefined and clamp would let it through, so it
                // becomes 0.
                m_values[row][column] =
                    std::isnan(value) ? 0 : static_cast<i64>(std::clamp(value, -MAX_VALUE, MAX_VALUE));
            }
    }

    Color TransformColor(const Color & color) const {
        Color result;
        for (u32 row = 0; row < 3; row++) {
            i64 sum = m_values[row][3];
            for (u32 column = 0; column < 3; column++) sum += m_values[row][column] * color.channels[column];
            // Clamping to 0xFFFFFF leaves 0 to 255 after the shift, and the fraction is cut off. A
            // factor of 0.5 is stored as 32768, so 201 gives 6586368 >> 16 = 100.
            result.channels[row] = static_cast<u32>(std::clamp<i64>(sum, 0, 0xFFFFFF) >> 16);
        }
        return result;
    }

    // A grey may come out of the matrix coloured, so the result is reduced to its luminance again.
    u32 ApplyToLuminance(u32 luminance) const {
        Color color = TransformColor({{luminance, luminance, luminance}});
        return ImgLuminance(ImgArgb(0, color.channels[2], color.channels[1], color.channels[0]));
    }

private:
    i64 m_values[3][4];
};

using AdjustProc = void (*)(u8 * bits, Coord2u dims, const FixedPointMatrix & matrix);

constexpr u32 FieldMask(u32 width) { return (1u << width) - 1; }

// BLUE, GREEN, RED: field widths, from bit 0 upward.
template <u32 BLUE, u32 GREEN, u32 RED, u32 ALPHA_MASK>
u32 AdjustPixel(u32 pixel, const FixedPointMatrix & matrix) {
    Color color =
        matrix.TransformColor({{ImgConvertField<BLUE, 8>(pixel & FieldMask(BLUE)),
                                ImgConvertField<GREEN, 8>(pixel >> BLUE & FieldMask(GREEN)),
                                ImgConvertField<RED, 8>(pixel >> (BLUE + GREEN) & FieldMask(RED))}});
    return (pixel & ALPHA_MASK) | ImgConvertField<8, BLUE>(color.channels[0]) |
           ImgConvertField<8, GREEN>(color.channels[1]) << BLUE |
           ImgConvertField<8, RED>(color.channels[2]) << (BLUE + GREEN);
}

// The luminance is in the lowest bits.
template <u32 WIDTH, u32 ALPHA_MASK>
u32 AdjustLuminance(u32 pixel, const FixedPointMatrix & matrix) {
    return (pixel & ALPHA_MASK) | ImgConvertField<8, WIDTH>(matrix.ApplyToLuminance(
                                      ImgConvertField<WIDTH, 8>(pixel & FieldMask(WIDTH))));
}

template <u32 BYTES, u32 (*ADJUST)(u32, const FixedPointMatrix &)>
void AdjustPacked(u8 * bits, Coord2u dims, const FixedPointMatrix & matrix) {
    u8 * end = bits + usize{dims.x} * dims.y * BYTES;
    for (; bits < end; bits += BYTES) {
        u32 pixel = 0;
        // Copies only BYTES bytes into the low end of pixel, which relies on little-endian order.
        // The same size on the way back leaves the next pixel of a 3-byte format untouched.
        std::memcpy(&pixel, bits, BYTES);
        pixel = ADJUST(pixel, matrix);
        std::memcpy(bits, &pixel, BYTES);
    }
}

struct Endpoints {
    u32 color0, color1;
};

Endpoints AdjustEndpoints(const ImgDxtColorHalf & colorHalf, const FixedPointMatrix & matrix) {
    return {AdjustPixel<5, 6, 5, 0>(colorHalf.color0, matrix),
            AdjustPixel<5, 6, 5, 0>(colorHalf.color1, matrix)};
}

// The order of the two endpoint colours selects the mode of a DXT1 block, so it must be preserved.
ImgDxtColorHalf AdjustDxt1Half(const ImgDxtColorHalf & colorHalf, const FixedPointMatrix & matrix) {
    bool hasFourColors = colorHalf.color0 > colorHalf.color1;
    Endpoints endpoints = AdjustEndpoints(colorHalf, matrix);
    u32 indices = colorHalf.indices;
    // The matrix can reverse the order, for example by a negative contrast.
    if (hasFourColors ? endpoints.color0 < endpoints.color1 : endpoints.color0 >= endpoints.color1) {
        std::swap(endpoints.color0, endpoints.color1);
        // In three-colour mode, only the indices 0 and 1 are swapped.
        u32 swappedBits = hasFourColors ? LOW_INDEX_BITS : LOW_INDEX_BITS & ~(indices >> 1);
        // Flipping the low bit swaps index 0 with 1 and 2 with 3, which matches the mirrored
        // four-colour ramp. In three-colour mode 2 is the midpoint and 3 is transparent; their
        // high bit, shifted down, takes them out of the mask, so they stay.
        indices ^= swappedBits;
    }
    // Equal endpoints select three-colour mode, where index 3 is transparent.
    if (hasFourColors && endpoints.color0 == endpoints.color1) indices = 0;
    return {static_cast<u16>(endpoints.color0), static_cast<u16>(endpoints.color1), indices};
}

ImgDxtColorHalf AdjustOpaqueHalf(const ImgDxtColorHalf & colorHalf, const FixedPointMatrix & matrix) {
    Endpoints endpoints = AdjustEndpoints(colorHalf, matrix);
    u32 indices = colorHalf.indices;
    // Keeps color0 the larger, as in a four-colour DXT1 block; flipping the low bits gives each
    // pixel its colour back.
    if (endpoints.color0 < endpoints.color1) {
        std::swap(endpoints.color0, endpoints.color1);
        indices ^= LOW_INDEX_BITS;
    }
    // With equal endpoints the interpolated colours are the same too, so index 0 loses nothing.
    if (endpoints.color0 == endpoints.color1) indices = 0;
    return {static_cast<u16>(endpoints.color0), static_cast<u16>(endpoints.color1), indices};
}

// Partial blocks count as whole: 5 x 4 pixels take 2 * 1 blocks.
usize CountBlocks(Coord2u dims) { return usize{(dims.x + 3) / 4} * ((dims.y + 3) / 4); }

template <u32 BLOCK_BYTES, ImgDxtColorHalf (*ADJUST)(const ImgDxtColorHalf &, const FixedPointMatrix &)>
void AdjustBlocks(u8 * bits, Coord2u dims, const FixedPointMatrix & matrix) {
    for (usize i = 0; i < CountBlocks(dims); i++) {
        // The colour half is the last 8 bytes of a block: offset 0 in an 8-byte block, offset 8 in
        // a 16-byte one, whose first half is left alone.
        u8 * colorHalf = bits + (i + 1) * BLOCK_BYTES - sizeof(ImgDxtColorHalf);
        MemStore(colorHalf, ADJUST(MemLoad<ImgDxtColorHalf>(colorHalf), matrix));
    }
}

// Decodes each block fully before encoding it over itself; the encoder's return value moves on to
// the next block.
void AdjustDxtl(u8 * bits, Coord2u dims, const FixedPointMatrix & matrix) {
    ImgDxtCoding coding = ImgDxtGetCoding(GR_FORMAT_DXTL);
    for (usize i = 0; i < CountBlocks(dims); i++) {
        u32 pixels[16];
        ImgDxtDecodeBlock(pixels, bits, coding);
        for (u32 & pixel : pixels) pixel = AdjustPixel<8, 8, 8, 0xFF000000>(pixel, matrix);
        bits += ImgDxtEncodeBlock(bits, pixels, coding);
    }
}

constexpr AdjustProc ARGB8888 = AdjustPacked<4, AdjustPixel<8, 8, 8, 0xFF000000>>;
constexpr AdjustProc LUMINANCE8 = AdjustPacked<1, AdjustLuminance<8, 0>>;
constexpr AdjustProc DXT_WITH_ALPHA = AdjustBlocks<16, AdjustOpaqueHalf>;

// Indexed by GrFormat, so the order must match the enum. Null marks a format that ImgAdjustColors
// refuses.
constexpr AdjustProc ADJUSTERS[GR_FORMATS] = {
    ARGB8888,
    ARGB8888,  // XRGB 8888
    AdjustPacked<2, AdjustPixel<4, 4, 4, 0xF000>>,
    AdjustPacked<2, AdjustPixel<5, 5, 5, 0x8000>>,
    AdjustPacked<3, AdjustPixel<8, 8, 8, 0>>,
    AdjustPacked<2, AdjustPixel<5, 6, 5, 0>>,
    AdjustPacked<2, AdjustPixel<5, 5, 5, 0>>,
    nullptr,  // R 32F
    AdjustPacked<2, AdjustLuminance<8, 0xFF00>>,
    AdjustPacked<1, AdjustLuminance<4, 0xF0>>,
    LUMINANCE8,  // AL 8: alpha and luminance are the same byte
    LUMINANCE8,
    nullptr,  // A 8
    nullptr,  // P 8
    nullptr,  // VU 88
    AdjustBlocks<8, AdjustDxt1Half>,
    DXT_WITH_ALPHA,
    DXT_WITH_ALPHA,
    DXT_WITH_ALPHA,
    DXT_WITH_ALPHA,
    nullptr,  // DXTA
    AdjustDxtl,
    nullptr,  // DXTN
};

}  // namespace

void ImgMatrixIdentity(ImgColorMatrix * matrix) { *matrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}}; }

// Puts a after the steps already in matrix: the product is a * matrix, with an implied last row 0
// 0 0 1. An old offset of 10 followed by a scale of 2 becomes 20, while a's own offsets are added
// unscaled. The product is built apart because matrix is still being read.
void ImgMatrixConcat(const ImgColorMatrix & a, ImgColorMatrix * matrix) {
    ImgColorMatrix product = {};
    for (u32 row = 0; row < 3; row++) {
        for (u32 column = 0; column < 4; column++)
            for (u32 i = 0; i < 3; i++) product.m[row][column] += a.m[row][i] * matrix->m[i][column];
        product.m[row][3] += a.m[row][3];
    }
    *matrix = product;
}

void ImgMatrixBrightnessContrast3(f32 blue, f32 green, f32 red, f32 contrast, ImgColorMatrix * matrix) {
    // Contrast pivots on mid grey: brightness 0 and contrast 2 give 2 * x - 128, so 128 stays 128.
    // At contrast 1, a brightness of 0.5 adds 128.
    auto offset = [=](f32 brightness) { return 128 * (2 * brightness + 1 - contrast); };
    ImgMatrixConcat(
        {{{contrast, 0, 0, offset(blue)}, {0, contrast, 0, offset(green)}, {0, 0, contrast, offset(red)}}},
        matrix);
}

void ImgMatrixBrightnessContrast(f32 brightness, f32 contrast, ImgColorMatrix * matrix) {
    ImgMatrixBrightnessContrast3(brightness, brightness, brightness, contrast, matrix);
}

void ImgMatrixScale(f32 blue, f32 green, f32 red, ImgColorMatrix * matrix) {
    ImgMatrixConcat({{{blue, 0, 0, 0}, {0, green, 0, 0}, {0, 0, red, 0}}}, matrix);
}

void ImgMatrixHueSaturation(f32 angle, f32 saturation, f32 intensity, ImgColorMatrix * matrix) {
    // Rotates the grey axis onto the third axis: hue becomes the angle around it, saturation the distance from it.
    constexpr f32 INV_SQRT_2 = 0.70710678f, INV_SQRT_6 = 0.40824829f,
                  INV_SQRT_3 = 0.57735027f;  // 1 / sqrt of 2, 6 and 3
    constexpr ImgColorMatrix TO_GREY_AXIS = {{{INV_SQRT_2, 0, -INV_SQRT_2, 0},
                                              {-INV_SQRT_6, 2 * INV_SQRT_6, -INV_SQRT_6, 0},
                                              {INV_SQRT_3, INV_SQRT_3, INV_SQRT_3, 0}}};
    // The transpose of TO_GREY_AXIS, which is its inverse because the rows are perpendicular and
    // of unit length.
    constexpr ImgColorMatrix FROM_GREY_AXIS = {{{INV_SQRT_2, -INV_SQRT_6, INV_SQRT_3, 0},
                                                {0, 2 * INV_SQRT_6, INV_SQRT_3, 0},
                                                {-INV_SQRT_2, -INV_SQRT_6, INV_SQRT_3, 0}}};
    // The angle is in radians. With saturation 0 only the third axis remains, so each channel
    // becomes intensity times the average of blue, green and red.
    f32 cosine = saturation * std::cos(angle);
    f32 sine = saturation * std::sin(angle);
    ImgMatrixConcat(TO_GREY_AXIS, matrix);
    ImgMatrixConcat({{{cosine, sine, 0, 0}, {-sine, cosine, 0, 0}, {0, 0, intensity, 0}}}, matrix);
    ImgMatrixConcat(FROM_GREY_AXIS, matrix);
}

void ImgAdjustColors(u8 * const levels[], GrFormat format, Coord2u dims, u32 levelCount,
                     const ImgColorMatrix & matrix) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(levelCount)) return;
    AdjustProc adjust = ADJUSTERS[format];
    if (!VERIFY(adjust)) return;
    FixedPointMatrix fixedMatrix(matrix);
    // The count is not clamped here, so levels must hold at least levelCount valid pointers.
    for (u32 level = 0; level < levelCount; level++)
        adjust(levels[level], ImgCalcLevelDims(dims, level), fixedMatrix);
}
