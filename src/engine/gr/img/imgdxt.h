// imgdxt.h - the codec of DXT blocks: 4 x 4 pixels in 8 or 16 bytes.
//
// A block has up to two halves of 8 bytes. The colour half holds two end colours and an index of 2
// bits for each pixel; the alpha half, which comes first, holds 16 alphas of 4 bits or two end values
// and an index of 3 bits for each pixel. How a format uses them is its coding:
//
//     DXT1          colour half; index 3 is transparent if colour0 <= colour1
//     DXT2, DXT3    explicit alpha, colour half
//     DXT4, DXT5    interpolated alpha, colour half
//     DXTA          interpolated alpha
//     DXTL          like DXT5, the alpha being the brightest channel and the colour divided by it
//     DXTN          like DXT5; who converts moves red into the alpha and back
//
// DXT2 and DXT4 hold colours multiplied by alpha. Pixels are ARGB 8888, row by row; texel 0 has the
// lowest bits everywhere.
//
// The encoder fits a line through the block's colours and then moves one field of one end colour at a
// time while that helps. Stored files and their checksums rely on the very blocks it makes.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct ImgDxtColorHalf {
    u16 color0;  // RGB 565
    u16 color1;
    u32 indices;
    bool operator==(const ImgDxtColorHalf &) const = default;
};
static_assert(sizeof(ImgDxtColorHalf) == 8);

enum ImgDxtAlpha : u8 {
    IMG_DXT_ALPHA_1BIT,          // alpha below 128 takes the transparent index
    IMG_DXT_ALPHA_EXPLICIT,      // a first half of 4-bit alphas
    IMG_DXT_ALPHA_INTERPOLATED,  // a first half of interpolated alphas
};

enum ImgDxtColor : u8 {
    IMG_DXT_COLOR_PLAIN,
    IMG_DXT_COLOR_PREMULTIPLIED,
    IMG_DXT_COLOR_SCALED,  // by the brightest channel, which becomes the alpha
    IMG_DXT_COLOR_NONE,    // no colour half
};

struct ImgDxtCoding {
    ImgDxtAlpha alpha;
    ImgDxtColor color;
};

ImgDxtCoding ImgDxtGetCoding(GrFormat format);  // a block format

u32 ImgDxtEncodeBlock(u8 * block, const u32 pixels[16], ImgDxtCoding coding);  // bytes written: 8 or 16
void ImgDxtDecodeBlock(u32 pixels[16], const u8 * block, ImgDxtCoding coding);

// The colours of the four indices. Alpha is 255, and 0 for the transparent index 3; the 16-byte formats
// take theirs from the alpha half and clear these.
void ImgDxtGetPalette(u32 palette[4], const ImgDxtColorHalf & half);
// The alphas of the eight indices of an interpolated half.
void ImgDxtGetAlphaPalette(u8 palette[8], u32 alpha0, u32 alpha1);

// The alpha that all pixels of an interpolated half share, or IMG_DXT_MIXED_ALPHA.
constexpr u32 IMG_DXT_MIXED_ALPHA = 256;
u32 ImgDxtGetUniformAlpha(u64 half);

// The alpha halves alone, from and to the top bytes of the pixels.
u64 ImgDxtEncodeAlpha4(const u32 pixels[16]);
u64 ImgDxtEncodeAlpha8(const u32 pixels[16]);
void ImgDxtDecodeAlpha4(u32 pixels[16], u64 half);
void ImgDxtDecodeAlpha8(u32 pixels[16], u64 half);

// A half of one colour or alpha for all pixels. The three-colour mode comes closer to some colours, but
// only DXT1 may use it: hardware knows it nowhere else.
ImgDxtColorHalf ImgDxtEncodeSolid(u32 color, bool threeColors);
u64 ImgDxtSolidAlpha(u32 alpha);
