// Terrain: the time per frame while the camera moves, and queries compared with simple loops.
#include "base/rtl/prop.h"
#include "bench.h"
#include "engine/map/terrain/tex/trnblock.h"
#include "engine/map/terrain/trnint.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <squish.h>
#include <vector>

static constexpr f64 FRAME = 0.016;  // seconds

static f32 Random() {  // 0 to 1, the same sequence in each run
    static u32 s_state = 1;
    s_state = s_state * 1664525 + 1013904223;
    return static_cast<f32>(s_state >> 8) / 16777216.0f;
}

// Makes rolling ground centred on the origin and takes it through writing, bloating and loading,
// as a terrain file would go. Heights lie between -1500 and about 320. The caller destroys the
// terrain.
static TerrainRecord * MakeHills(u32 chunks, MapPurpose purpose) {
    TrnData ground;
    ground.Create({chunks * 32, chunks * 32});
    for (u32 y = 0; y < ground.dims.y; ++y) {
        for (u32 x = 0; x < ground.dims.x; ++x) {
            ground.heights.At(x, y) =
                -600 + 900 * std::sin(static_cast<f32>(x) / 23) * std::cos(static_cast<f32>(y) / 19) +
                20 * Random();
            // Patches of 7 x 5 tiles with four types in diagonal order: tile 14, 5 gets 2 + 1 = 3.
            ground.tileTypes.At(x, y) = static_cast<u8>((x / 7 + y / 5) % 4);
        }
    }
    // One entry for each of the four tile types used above.
    for (u8 i = 0; i < 4; ++i) ground.priorities.Add(i), ground.kinds.Add(4);
    TArray<u8> stripped, bloated;
    MapProgress progress;
    const f32 half = MAP_CHUNK_SIZE * static_cast<f32>(chunks) / 2;
    const Rect2f rect = {-half, -half, half, half};
    TrnDataWrite(ground, &stripped);
    TrnBloat(rect, {stripped.Data(), stripped.Count()}, &progress, &bloated);
    return TrnCreateFromData(rect, 0, {bloated.Data(), bloated.Count()}, {}, &progress, purpose);
}

BENCH(TerrainAltitude) {
    TerrainRecord * terrain = MakeHills(10, MAP_FOR_BLOAT);
    std::vector<Coord2f> agents(1000);
    for (Coord2f & position : agents) position = {Random() * 30000 - 15000, Random() * 30000 - 15000};
    const auto start = std::chrono::steady_clock::now();
    u32 runs = 0;
    f64 seconds = 0;
    // The clock is read once per 1000 queries, so its own cost hardly matters.
    for (; seconds < BenchMaxSeconds(); ++runs) {
        for (const Coord2f & position : agents) {
            f32 z;
            TrnQueryAltitude(terrain, {position, 5}, &z, nullptr);
            DoNotOptimize(z);
        }
        seconds = std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    }
    // The target is 2000 runs per second: 1000 agents in 0.5 ms.
    BenchReport("terrain_altitude_1000_of_frame/32", runs / seconds, 32 / FRAME, 1);
    TrnDestroy(terrain);
}

// Reference: tests all triangles of the tiles below the line, row by row.
static f32 ReferenceSegment(const TerrainRecord & terrain, const Coord3f & from, const Coord3f & to) {
    // Returns the part of the line before the first hit, from 0 to 1, or 2 if nothing is hit.
    GrRectu tiles;
    f32 first = 2;
    if (!TrnFindTiles(
            terrain,
            {std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x), std::max(from.y, to.y)},
            &tiles))
        return first;
    const Coord2f origin = terrain.CornerPosition(0, 0);
    // Divides by the y distance, so from and to must differ in y. The clamp keeps rows beyond the
    // ends of the line at its end points.
    const auto columnAt = [&](f32 y) {  // the tile column where the line reaches this y
        const f32 part = std::clamp((y - from.y) / (to.y - from.y), 0.0f, 1.0f);
        return static_cast<u32>(std::max((from.x + part * (to.x - from.x) - origin.x) / 96, 0.0f));
    };
    for (u32 y = tiles.y0; y < tiles.y1; ++y) {
        const f32 row = terrain.CornerPosition(0, y).y;
        // The line crosses this row between the columns at its upper and lower edge. The braces
        // matter: this form of minmax returns values, while the one with two arguments would
        // return references to temporaries.
        const auto [low, high] = std::minmax({columnAt(row), columnAt(row - 96)});
        for (u32 x = std::max(tiles.x0, low); x < std::min(tiles.x1, high + 1); ++x) {
            const TrnTile tile = TrnGetTileHeights(terrain.data.heights, x, y);
            const Coord2f corner = terrain.CornerPosition(x, y);
            // A tile is two triangles, upper left and lower right, each treated as a plane. base
            // is the height of that plane at the upper left corner: for the lower triangle with
            // corners 10, 20 and 30, the slopes are 20 and 10 and base is 0.
            for (u32 half = 0; half < 2; ++half) {
                const f32 slopeX = half ? tile.lowerRight - tile.lowerLeft : tile.upperRight - tile.upperLeft;
                const f32 slopeY = half ? tile.lowerRight - tile.upperRight : tile.lowerLeft - tile.upperLeft;
                const f32 base = half ? tile.lowerRight - slopeX - slopeY : tile.upperLeft;
                // Positive if the point is above the plane, since z grows downwards.
                const auto above = [&](const Coord3f & p) {
                    return base + (slopeX * (p.x - corner.x) + slopeY * (corner.y - p.y)) / 96 - p.z;
                };
                const f32 a = above(from), b = above(to);
                // Accepts only lines that pass from above to below. This also makes a - b positive
                // for the division.
                if (a < 0 || b >= 0) continue;
                // With a = 30 and b = -10 the plane is met at 0.75 of the line.
                const f32 t = a / (a - b), right = from.x + t * (to.x - from.x) - corner.x,
                          down = corner.y - from.y - t * (to.y - from.y);
                // The diagonal, where right + down is 96, belongs to both triangles, so a line
                // cannot slip between them.
                const bool isInside = half ? right <= 96 && down <= 96 && right + down >= 96
                                           : right >= 0 && down >= 0 && right + down <= 96;
                // The rows are not visited in the direction of the line, so a later tile may hold
                // an earlier hit.
                if (isInside) first = std::min(first, t);
            }
        }
    }
    return first;
}

// The lines are 25000 units long, pass over the centre and sink towards their end. Each side has
// its own counter and so goes through the same 64 lines in the same order.
BENCH(TerrainSegment) {
    TerrainRecord * terrain = MakeHills(10, MAP_FOR_BLOAT);
    struct Line {
        Coord3f from, to;
    };
    std::vector<Line> lines(64);
    for (Line & line : lines) {
        const f32 angle = Random() * 6.28f;
        line.from = {-12000 * std::cos(angle), -12000 * std::sin(angle), -1500 - Random() * 500};
        line.to = {13000 * std::cos(angle), 13000 * std::sin(angle), -900};
    }
    u32 ours = 0, reference = 0;
    BenchCompare(
        "terrain_segment_25000", 1.5,
        [&] {
            f32 fraction;
            const Line & line = lines[ours++ % lines.size()];
            DoNotOptimize(TrnQuerySegment(terrain, line.from, line.to, &fraction));
        },
        [&] {
            const Line & line = lines[reference++ % lines.size()];
            DoNotOptimize(ReferenceSegment(*terrain, line.from, line.to));
        });
    TrnDestroy(terrain);
}

BENCH(TerrainBlocks) {
    // 64 sets of three layers; both sides pick set after set.
    std::vector<TrnAlphaBlock> blocks(3 * 64);
    for (TrnAlphaBlock & block : blocks) {
        const u16 color = static_cast<u16>(Random() * 65535);
        block = {static_cast<u64>(Random() * 1e9) * 0x9E3779B97F4A7C15u,
                 {{color, static_cast<u16>(color ^ 0x1082)}, static_cast<u32>(Random() * 4e9f)}};
    }
    u32 ours = 0, reference = 0;
    BenchCompare(
        "terrain_block_compose", 3,
        [&] {
            const TrnAlphaBlock * layers = &blocks[3 * (ours++ % 64)];
            DoNotOptimize(TrnBlockCompose({layers, layers + 1, layers + 2}));
        },
        [&] {
            const TrnAlphaBlock * layers = &blocks[3 * (reference++ % 64)];
            u8 sum[64], over[64], out[8];
            // The block is passed to squish as it is, so TrnAlphaBlock must have the layout of
            // DXT3: 8 bytes of alpha, two colours, then the colour indices.
            squish::Decompress(sum, layers, squish::kDxt3);
            for (u32 i = 1; i < 3; ++i) {
                squish::Decompress(over, layers + i, squish::kDxt3);
                // k | 3 is the alpha byte of the pixel to which byte k belongs, 7 for k = 5. A
                // value of 200 with alpha 51 over 100 gives 120.
                for (u32 k = 0; k < 64; ++k)
                    sum[k] = static_cast<u8>((over[k] * over[k | 3] + sum[k] * (255 - over[k | 3])) / 255);
            }
            // Range fit is the quick method of squish, which keeps the comparison fair.
            squish::Compress(sum, out, squish::kDxt1 | squish::kColourRangeFit);
            DoNotOptimize(out);
        });
}

BENCH(TerrainRun) {  // the camera moves and turns; reports the 99th percentile
    PropContext * context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    PropContextSet(context);
    TerrainRecord * terrain = MakeHills(20, MAP_FOR_VIEW);
    Coord3f eye = {-20000, -9000, -900};
    // The first update is left out of the times, so that they show a camera already on its way.
    TrnUpdate(terrain, eye, true);
    std::vector<f64> frames;
    for (u32 i = 0; i < 6000; ++i) {  // 100 seconds
        // The heading swings by 0.3 radians to either side of the x axis, at 300 units per second.
        const f32 angle = 0.3f * std::sin(static_cast<f32>(i) / 600);
        eye.x += 4.8f * std::cos(angle);
        eye.y += 4.8f * std::sin(angle);
        const auto start = std::chrono::steady_clock::now();
        TrnUpdate(terrain, eye, true);
        frames.push_back(std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    std::sort(frames.begin(), frames.end());
    // Index 5940 of the 6000 sorted times, which leaves 59 slower frames out. The target is 250
    // per second, or 4 ms.
    BenchReport("terrain_update_99%_of_frame/4", 1 / frames[frames.size() * 99 / 100], 4 / FRAME, 1);
    // The terrain is destroyed while its context is still set; the context follows.
    TrnDestroy(terrain);
    PropContextSet(nullptr);
    PropContextDestroy(context);
}
