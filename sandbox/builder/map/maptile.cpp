#include "engine/gr/img/grimage.h"
#include "engine/map/terrain/terrain.h"
#include "sandbox/builder/map/mapfile.h"
#include <algorithm>

f32 MapTileEdgeFade(f32 u, f32 v) { return SmoothStep(0.02f, 0.22f, std::min({u, 1 - u, v, 1 - v})); }

f32 MapTileNoise(f32 u, f32 v, u32 variant, u32 cells, u32 octaves, u32 seed) {
    // Near the edge the noise is symmetric and equal for all variants, so that they match, also if rotated.
    const f32 symmetric =
        FractalNoise(u, v, cells, octaves, seed) + FractalNoise(1 - u, 1 - v, cells, octaves, seed);
    return Mix(0.5f + 0.7f * (symmetric - 1), FractalNoise(u, v, cells, octaves, seed + 40 + variant * 11),
               MapTileEdgeFade(u, v));
}

// Returns the opacity of the ground type in a variant where the type covers two corners of the tile, or one. The border
// is soft, since a sharp one would show the grid of tiles at a distance. Close up it ends in tufts, which match those
// of adjacent tiles, also rotated ones. The type covers slightly more than half of the way, so that two variants
// together cover three corners without a gap.
static f32 TileOpacity(u32 variant, f32 x, f32 y) {
    constexpr f32 TRANSITION = 0.35f;
    constexpr u32 NOISE_CELLS = 24, NOISE_OCTAVES = 2, NOISE_SEED = 77;
    const auto easeOut = [](f32 position) { return 1 - (1 - position) * (1 - position); };
    // The variants cover the lower edge, the upper right corner, the left edge, and the lower right corner.
    const f32 coverage[] = {easeOut(y), easeOut(x) * easeOut(1 - y), easeOut(1 - x), easeOut(x) * easeOut(y)};
    const f32 tufts =
        SmoothStep(0.28f, 0.72f, MapTileNoise(x, y, variant, NOISE_CELLS, NOISE_OCTAVES, NOISE_SEED));
    return SmoothStep(-TRANSITION, TRANSITION, Mix(-TRANSITION, 1 + TRANSITION, coverage[variant]) - tufts);
}

// Increases the contrast between neighbouring texels. The ground is seen at an angle, so that smaller mip levels are
// drawn than its width requires.
static void SharpenLevel(u8 * texels, u32 side) {
    constexpr i32 STRENGTH_PERCENT = 60, COLOR_CHANNELS = 3;
    const std::vector<u8> source(texels, texels + usize{side} * side * 4);
    const auto at = [&](u32 x, u32 y, u32 channel) {
        return i32{source[(std::min(y, side - 1) * side + std::min(x, side - 1)) * 4 + channel]};
    };
    for (u32 i = 0; i < side * side; ++i)
        for (u32 channel = 0; channel < COLOR_CHANNELS; ++channel) {
            const u32 x = i % side, y = i / side, left = x ? x - 1 : 0, above = y ? y - 1 : 0;
            const i32 value = at(x, y, channel), mean = (at(left, y, channel) + at(x + 1, y, channel) +
                                                         at(x, above, channel) + at(x, y + 1, channel)) /
                                                        4;
            texels[i * 4 + channel] =
                static_cast<u8>(std::clamp(value + (value - mean) * STRENGTH_PERCENT / 100, 0, 255));
        }
}

void MapTileWrite(u32 fileId, const std::function<Color(f32 u, f32 v, u32 variant)> & painter,
                  const SourceLocation & location) {
    constexpr Coord2u DIMS = {256, 256};
    constexpr u32 ALL_LEVELS = 0, LEVELS = 9, HALF = 128;
    // The terrain shows a variant from the centre of its first texel inside of the border to that of the last one.
    constexpr f32 BORDER = 8.5f;
    ImgBits pixels = GrImageAlloc(GR_FORMAT_ARGB8888, DIMS, ALL_LEVELS);
    ImgBits blocks = GrImageAlloc(GR_FORMAT_DXT3, DIMS, ALL_LEVELS);
    for (u32 y = 0; y < DIMS.y; ++y)
        for (u32 x = 0; x < DIMS.x; ++x) {
            const u32 variant = x / HALF + y / HALF * 2;
            const auto toTilePosition = [](u32 texel) {
                return (static_cast<f32>(texel % HALF) + 0.5f - BORDER) / MAP_TILE_TEXELS;
            };
            const f32 u = toTilePosition(x), v = toTilePosition(y);
            const Color color = painter(u - std::floor(u), v - std::floor(v), variant);
            const auto toByte = [](f32 fraction) { return static_cast<u32>(Clamp(fraction) * 255 + 0.5f); };
            MemStore(pixels[0] + 4 * (y * DIMS.x + x),
                     toByte(TileOpacity(variant, Clamp(u), Clamp(v))) << 24 | toByte(color.r) << 16 |
                         toByte(color.g) << 8 | toByte(color.b));
        }
    // The mipmaps average colours without regard to alpha, which only cuts the type's outline.
    for (u32 level = 1; level < LEVELS; ++level) {
        const u32 side = DIMS.x >> level;
        for (u32 i = 0; i < side * side; ++i) {
            const u32 source = (i / side * 2 * side + i % side) * 2;  // upper left of four texels
            u32 mean = 0;
            for (u32 shift = 0; shift < 32; shift += 8) {
                u32 sum = 2;
                for (const u32 texel : {source, source + 1, source + 2 * side, source + 2 * side + 1})
                    sum += MemLoad<u32>(pixels[level - 1] + 4 * texel) >> shift & 255;
                mean |= sum / 4 << shift;
            }
            MemStore(pixels[level] + 4 * i, mean);
        }
    }
    for (u32 level = 1; level < LEVELS; ++level) SharpenLevel(pixels[level], DIMS.x >> level);
    constexpr u32 NO_FLAGS = 0;
    GrImageBlt(blocks, IMG_NO_PALETTE, GR_FORMAT_DXT3, pixels, IMG_NO_PALETTE, GR_FORMAT_ARGB8888, DIMS,
               LEVELS, NO_FLAGS);
    TArray<u8> file, bloated;
    if (!GrImageEncode(&file, u"yttx", blocks, IMG_NO_PALETTE, GR_FORMAT_DXT3, DIMS, LEVELS) ||
        !TrnBloatTileFile(file.Count(), file.Data(), &bloated))
        ContentFail(location.file, location.line, "the ground texture cannot be written");
    GrImageFree(pixels);
    GrImageFree(blocks);
    // The converted file begins with the same image, but its mip levels are blurred again. Its trailer begins with the
    // size of the image.
    constexpr u32 TRAILER_BYTES = 12;
    const u32 imageBytes = file.Count(), end = bloated.Count() - TRAILER_BYTES,
              convertedImageBytes = MemLoad<u32>(bloated.Data() + end);
    MemStore(bloated.Data() + end, imageBytes);
    file.AddArray(bloated.Data() + convertedImageBytes, bloated.Count() - convertedImageBytes);
    ContentWrite(fileId, file.Data(), file.Count(), location);
}
