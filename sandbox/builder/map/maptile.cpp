#include "engine/gr/img/grimage.h"
#include "engine/map/terrain/terrain.h"
#include "sandbox/builder/map/mapfile.h"
#include <algorithm>

f32 MapTileEdgeFade(f32 u, f32 v) { return SmoothStep(0.02f, 0.22f, std::min({u, 1 - u, v, 1 - v})); }

f32 MapTileNoise(f32 u, f32 v, u32 look, u32 cells, u32 octaves, u32 seed) {
    const f32 both = FractalNoise(u, v, cells, octaves, seed) + FractalNoise(1 - u, 1 - v, cells, octaves, seed);
    return Mix(0.5f + 0.7f * (both - 1), FractalNoise(u, v, cells, octaves, seed + 40 + look * 11),
               MapTileEdgeFade(u, v));
}

// How much of a tile its type covers where it holds two corners or one of them. From afar a border is as soft as the light of
// a slope between two corners: any other one shows the squares of the tiles. Near by the type ends in tufts, which join those
// of the tile beside it, also of one that is turned round. A type spreads a little farther than half the way, so that two
// quarters make three corners without a gap.
static f32 Cover(u32 quarter, f32 x, f32 y) {
    constexpr f32 SOFT = 0.16f;
    const auto spread = [](f32 way) { return 1 - (1 - way) * (1 - way); };
    const f32 shares[] = {spread(y), spread(x) * spread(1 - y), spread(1 - x),
                          spread(x) * spread(y)};  // below, the upper right, the left, the lower right
    const f32 tufts = SmoothStep(0.28f, 0.72f, MapTileNoise(x, y, quarter, 11, 2, 77));
    return SmoothStep(-SOFT, SOFT, Mix(-SOFT, 1 + SOFT, shares[quarter]) - tufts);
}

void MapTileWrite(u32 fileId, const std::function<Color(f32 u, f32 v, u32 look)> & paint,
                  const SourceLocation & place) {
    constexpr Coord2u DIMS = {256, 256};
    constexpr u32 LEVELS = 9, HALF = 128;
    constexpr f32 BORDER = 8, INSIDE = 112;
    ImgBits pixels = GrImageAlloc(GR_FORMAT_ARGB8888, DIMS, 0, nullptr);
    ImgBits blocks = GrImageAlloc(GR_FORMAT_DXT3, DIMS, 0, nullptr);
    for (u32 y = 0; y < DIMS.y; ++y)
        for (u32 x = 0; x < DIMS.x; ++x) {
            const u32 quarter = x / HALF + y / HALF * 2;
            const auto at = [](u32 texel) {
                return (static_cast<f32>(texel % HALF) + 0.5f - BORDER) / INSIDE;
            };
            const f32 u = at(x), v = at(y);
            const Color color = paint(u - std::floor(u), v - std::floor(v), quarter);
            const auto byte = [](f32 share) { return static_cast<u32>(Clamp(share) * 255 + 0.5f); };
            MemStore(pixels[0] + 4 * (y * DIMS.x + x), byte(Cover(quarter, Clamp(u), Clamp(v))) << 24 |
                                                           byte(color.r) << 16 | byte(color.g) << 8 |
                                                           byte(color.b));
        }
    // Colours count alike whatever their alpha says: it cuts them out only later.
    for (u32 level = 1; level < LEVELS; ++level) {
        const u32 side = DIMS.x >> level;
        for (u32 i = 0; i < side * side; ++i) {
            const u32 from = (i / side * 2 * side + i % side) * 2;  // the upper left of four
            u32 mean = 0;
            for (u32 shift = 0; shift < 32; shift += 8) {
                u32 sum = 2;
                for (const u32 texel : {from, from + 1, from + 2 * side, from + 2 * side + 1})
                    sum += MemLoad<u32>(pixels[level - 1] + 4 * texel) >> shift & 255;
                mean |= sum / 4 << shift;
            }
            MemStore(pixels[level] + 4 * i, mean);
        }
    }
    GrImageBlt(blocks, nullptr, GR_FORMAT_DXT3, pixels, nullptr, GR_FORMAT_ARGB8888, DIMS, LEVELS, 0);
    TArray<u8> picture, prepared;
    if (!GrImageEncode(&picture, u"yttx", blocks, nullptr, GR_FORMAT_DXT3, DIMS, LEVELS) ||
        !TrnBloatTileFile(picture.Count(), picture.Data(), &prepared))
        ContentFail(place.file, place.line, "the ground's picture cannot be written");
    GrImageFree(pixels);
    GrImageFree(blocks);
    ContentWrite(fileId, prepared.Data(), prepared.Count(), place);
}
