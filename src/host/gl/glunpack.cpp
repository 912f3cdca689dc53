// Texture decompression for software rendering, which would otherwise decompress a texel at each read.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <cstring>

constexpr u32 BLOCK_SIZE = 4, OPAQUE_ALPHA = 0xFF000000;

template <class Word>
static Word LoadWord(const u8 * source) {
    Word word;
    std::memcpy(&word, source, sizeof word);
    return word;
}

static u32 ExpandRgb565(u32 color) {
    const u32 r = color >> 11, g = color >> 5 & 63, b = color & 31;
    return (r << 3 | r >> 2) << 16 | (g << 2 | g >> 4) << 8 | (b << 3 | b >> 2);
}

static u32 MixColors(u32 a, u32 b, u32 weightA, u32 weightB) {
    u32 mixed = 0;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const u32 sum = (a >> shift & 0xFF) * weightA + (b >> shift & 0xFF) * weightB;
        mixed |= sum / (weightA + weightB) << shift;
    }
    return mixed;
}

// A block has two colours and a 2-bit index per pixel. In DXT1, if the first colour is not the greater one, index 3
// is transparent.
static void DecodeColors(const u8 * block, bool canBeTransparent, u32 * pixels) {
    const u32 firstPacked = LoadWord<u16>(block), secondPacked = LoadWord<u16>(block + 2),
              first = ExpandRgb565(firstPacked), second = ExpandRgb565(secondPacked);
    const bool hasFourColors = firstPacked > secondPacked || !canBeTransparent;
    // The block stores two colours. The other two are mixtures, with these weights.
    const u32 colors[4] = {
        OPAQUE_ALPHA | first, OPAQUE_ALPHA | second,
        OPAQUE_ALPHA | (hasFourColors ? MixColors(first, second, 2, 1) : MixColors(first, second, 1, 1)),
        hasFourColors ? OPAQUE_ALPHA | MixColors(first, second, 1, 2) : 0};
    const u32 indices = LoadWord<u32>(block + 4);
    for (u32 i = 0; i < BLOCK_SIZE * BLOCK_SIZE; ++i) pixels[i] = colors[indices >> i * 2 & 3];
}

static void SetAlpha(u32 * pixel, u32 alpha) { *pixel = (*pixel & ~OPAQUE_ALPHA) | alpha << 24; }

static void DecodeExplicitAlpha(const u8 * block, u32 * pixels) {
    const u64 alphas = LoadWord<u64>(block);
    for (u32 i = 0; i < BLOCK_SIZE * BLOCK_SIZE; ++i) SetAlpha(&pixels[i], (alphas >> i * 4 & 15) * 0x11);
}

// A block has two values and a 3-bit index per pixel, into these and the steps between them. With five steps, the
// last two indices are transparent and opaque.
static void DecodeInterpolatedAlpha(const u8 * block, u32 * pixels) {
    const u32 first = block[0], second = block[1], steps = first > second ? 7 : 5;
    u32 alphas[8] = {first, second, 0, 0, 0, 0, 0, 0xFF};
    for (u32 i = 1; i < steps; ++i) alphas[i + 1] = (first * (steps - i) + second * i) / steps;
    const u64 indices = LoadWord<u64>(block) >> 16;
    for (u32 i = 0; i < BLOCK_SIZE * BLOCK_SIZE; ++i) SetAlpha(&pixels[i], alphas[indices >> i * 3 & 7]);
}

void GlDecompress(D3DFORMAT format, const u8 * blocks, u32 width, u32 height, u32 * pixels) {
    // A block has 8 bytes of alpha values, except in DXT1, and then 8 bytes of colours.
    const bool hasAlpha = format != D3DFMT_DXT1;
    for (u32 y = 0; y < height; y += BLOCK_SIZE) {
        for (u32 x = 0; x < width; x += BLOCK_SIZE) {
            u32 block[BLOCK_SIZE * BLOCK_SIZE];
            DecodeColors(blocks + (hasAlpha ? 8 : 0), !hasAlpha, block);
            if (format == D3DFMT_DXT2 || format == D3DFMT_DXT3) DecodeExplicitAlpha(blocks, block);
            if (format == D3DFMT_DXT4 || format == D3DFMT_DXT5) DecodeInterpolatedAlpha(blocks, block);
            blocks += hasAlpha ? 16 : 8;
            for (u32 row = 0; row < std::min(BLOCK_SIZE, height - y); ++row)
                std::copy_n(block + row * BLOCK_SIZE, std::min(BLOCK_SIZE, width - x),
                            pixels + (y + row) * width + x);
        }
    }
}
