// Compressed pixels, as the processor reads them faster: a word each.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <cstring>

constexpr u32 EDGE = 4, OPAQUE = 0xFF000000;

template <class Word>
static Word Load(const u8 * from) {
    Word word;
    std::memcpy(&word, from, sizeof word);
    return word;
}

static u32 Widen(u32 color) {  // from 5, 6 and 5 bits
    const u32 r = color >> 11, g = color >> 5 & 63, b = color & 31;
    return (r << 3 | r >> 2) << 16 | (g << 2 | g >> 4) << 8 | (b << 3 | b >> 2);
}

static u32 Mix(u32 a, u32 b, u32 partsOfA, u32 partsOfB) {
    u32 mixed = 0;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const u32 sum = (a >> shift & 0xFF) * partsOfA + (b >> shift & 0xFF) * partsOfB;
        mixed |= sum / (partsOfA + partsOfB) << shift;
    }
    return mixed;
}

// Two colours, then two bits a pixel. With the smaller one first, where that is allowed, the last is a hole.
static void UnpackColors(const u8 * block, bool hasHoles, u32 * pixels) {
    const u32 a = Load<u16>(block), b = Load<u16>(block + 2), first = Widen(a), second = Widen(b);
    const bool isFine = a > b || !hasHoles;
    const u32 colors[4] = {OPAQUE | first, OPAQUE | second,
                           OPAQUE | (isFine ? Mix(first, second, 2, 1) : Mix(first, second, 1, 1)),
                           isFine ? OPAQUE | Mix(first, second, 1, 2) : 0};
    const u32 choices = Load<u32>(block + 4);
    for (u32 i = 0; i < EDGE * EDGE; ++i) pixels[i] = colors[choices >> i * 2 & 3];
}

static void SetAlpha(u32 * pixel, u32 alpha) { *pixel = (*pixel & ~OPAQUE) | alpha << 24; }

static void UnpackPlainAlpha(const u8 * block, u32 * pixels) {
    const u64 alphas = Load<u64>(block);
    for (u32 i = 0; i < EDGE * EDGE; ++i) SetAlpha(&pixels[i], (alphas >> i * 4 & 15) * 0x11);
}

// Two values, then three bits a pixel: these, and steps between them.
static void UnpackMixedAlpha(const u8 * block, u32 * pixels) {
    const u32 a = block[0], b = block[1], steps = a > b ? 7 : 5;
    u32 values[8] = {a, b, 0, 0, 0, 0, 0, 0xFF};
    for (u32 i = 1; i < steps; ++i) values[i + 1] = (a * (steps - i) + b * i) / steps;
    const u64 choices = Load<u64>(block) >> 16;
    for (u32 i = 0; i < EDGE * EDGE; ++i) SetAlpha(&pixels[i], values[choices >> i * 3 & 7]);
}

void GlUnpack(D3DFORMAT format, const u8 * blocks, u32 width, u32 height, u32 * pixels) {
    const bool hasAlpha = format != D3DFMT_DXT1;
    for (u32 y = 0; y < height; y += EDGE) {
        for (u32 x = 0; x < width; x += EDGE) {
            u32 block[EDGE * EDGE];
            UnpackColors(blocks + (hasAlpha ? 8 : 0), !hasAlpha, block);
            if (format == D3DFMT_DXT2 || format == D3DFMT_DXT3) UnpackPlainAlpha(blocks, block);
            if (format == D3DFMT_DXT4 || format == D3DFMT_DXT5) UnpackMixedAlpha(blocks, block);
            blocks += hasAlpha ? 16 : 8;
            for (u32 row = 0; row < std::min(EDGE, height - y); ++row)
                std::copy_n(block + row * EDGE, std::min(EDGE, width - x), pixels + (y + row) * width + x);
        }
    }
}
