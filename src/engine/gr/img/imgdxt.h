// imgdxt.h - encodes and decodes DXT blocks: 4 x 4 pixels in 8 or 16 bytes.
//
// A block has up to two halves of 8 bytes. The colour half has two endpoint colours and a 2-bit index per pixel. The
// alpha half, which comes first, has either an explicit 4-bit alpha per pixel, or two endpoint values and a 3-bit
// index per pixel. The formats use them as follows:
//
//     DXT1          colour half; index 3 is transparent if colour0 <= colour1
//     DXT2, DXT3    explicit alpha, colour half
//     DXT4, DXT5    interpolated alpha, colour half
//     DXTA          interpolated alpha
//     DXTL          like DXT5; alpha is the brightest channel, and the colour is divided by it
//     DXTN          like DXT5; converters move red into the alpha half and back
//
// The colours of DXT2 and DXT4 are premultiplied by alpha. Decoded pixels are ARGB 8888, row by row; pixel 0 has the
// lowest bits in every half.
//
// The encoder fits a line through the colours of a block, then changes one channel of one endpoint at a time as long
// as that reduces the error. Do not change its output: stored files and their checksums depend on it.
#pragma once
#include "engine/gr/img/imgfmt.h"

struct ImgDxtColorHalf {
    u16 color0;  // RGB 565
    u16 color1;
    u32 indices;
    bool operator==(const ImgDxtColorHalf &) const = default;
};
static_assert(sizeof(ImgDxtColorHalf) == 8);
constexpr u32 LOW_INDEX_BITS = 0x55555555;  // the lower bit of each of the 16 indices

enum ImgDxtAlpha : u8 {
    IMG_DXT_ALPHA_1BIT,          // no alpha half: pixels with alpha below 128 get the transparent index
    IMG_DXT_ALPHA_EXPLICIT,      // alpha half with 4-bit alphas
    IMG_DXT_ALPHA_INTERPOLATED,  // alpha half with interpolated alphas
};

enum ImgDxtColor : u8 {
    IMG_DXT_COLOR_PLAIN,
    IMG_DXT_COLOR_PREMULTIPLIED,
    IMG_DXT_COLOR_SCALED,  // divided by the brightest channel, which is stored as alpha
    IMG_DXT_COLOR_NONE,    // no colour half
};

struct ImgDxtCoding {
    ImgDxtAlpha alpha;
    ImgDxtColor color;
};

ImgDxtCoding ImgDxtGetCoding(GrFormat format);  // format: a DXT format

// Returns the block's size: 8 or 16.
u32 ImgDxtEncodeBlock(u8 * block, const u32 pixels[16], ImgDxtCoding coding);
void ImgDxtDecodeBlock(u32 pixels[16], const u8 * block, ImgDxtCoding coding);

// The colours of the four indices. Alpha is 255, or 0 for the transparent index 3. For 16-byte formats, replace it by
// the alpha half's.
void ImgDxtGetPalette(u32 palette[4], const ImgDxtColorHalf & colorHalf);
// The alphas of the eight indices of an interpolated alpha half.
void ImgDxtGetAlphaPalette(u8 palette[8], u32 alpha0, u32 alpha1);

constexpr u32 IMG_DXT_ALL_INDICES_3 = 0xFFFFFFFF;  // indices of a colour half

// The alpha of all pixels of an interpolated alpha half, or IMG_DXT_MIXED_ALPHA if they differ.
constexpr u32 IMG_DXT_MIXED_ALPHA = 256;
u32 ImgDxtGetUniformAlpha(u64 alphaHalf);

// Encode and decode alpha halves. Pixels have alpha in the top byte; their colours are ignored or preserved.
u64 ImgDxtEncodeAlpha4(const u32 pixels[16]);
u64 ImgDxtEncodeAlpha8(const u32 pixels[16]);
void ImgDxtDecodeAlpha4(u32 pixels[16], u64 alphaHalf);
void ImgDxtDecodeAlpha8(u32 pixels[16], u64 alphaHalf);

// Halves with one colour or alpha for all pixels. threeColors: allows the three-colour mode, which approximates some
// colours better, but which hardware only supports in DXT1.
ImgDxtColorHalf ImgDxtEncodeSolid(u32 color, bool threeColors);
u64 ImgDxtEncodeSolidAlpha(u32 alpha);
