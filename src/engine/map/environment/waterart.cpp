#include "engine/map/environment/waterart.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/environment/envshape.h"
#include <array>
#include <cmath>
#include <vector>

// Sums up sine waves in random directions, and stores the slope of the sum. Each has a whole number of periods, so
// that the texture can be tiled.
HGrTexture WaterCreateWaves() {
    constexpr u32 SIDE = 256, WAVES = 40;
    constexpr f32 TWO_PI = 6.2831853f;
    struct Wave {
        i32 x, y;  // periods across the texture
        u32 start;
        f32 slope;
    };
    std::array<f32, SIDE> sine;
    for (u32 i = 0; i < SIDE; ++i) sine[i] = std::sin(TWO_PI * static_cast<f32>(i) / SIDE);
    std::array<Wave, WAVES> waves;
    u32 random = 12345;  // fixed seed
    const auto nextRandom = [&random](u32 limit) {
        random = random * 1664525 + 1013904223;
        return (random >> 16) % limit;
    };
    constexpr i32 MIN_PERIODS = 3, MAX_PERIODS = 22;
    for (Wave & wave : waves) {
        f32 periodCount;
        do {
            wave.x = static_cast<i32>(nextRandom(2 * MAX_PERIODS + 1)) - MAX_PERIODS;
            wave.y = static_cast<i32>(nextRandom(2 * MAX_PERIODS + 1)) - MAX_PERIODS;
            periodCount = std::hypot(static_cast<f32>(wave.x), static_cast<f32>(wave.y));
        } while (periodCount < MIN_PERIODS || periodCount > MAX_PERIODS);
        wave.start = nextRandom(SIDE);
        wave.slope = 1 / (std::sqrt(periodCount) * periodCount);
    }

    std::vector<Coord2f> slopes(SIDE * SIDE);
    f32 maxSlope = 0;
    for (u32 y = 0; y < SIDE; ++y)
        for (u32 x = 0; x < SIDE; ++x) {
            Coord2f sum = {};
            for (const Wave & wave : waves) {
                const u32 phase = static_cast<u32>(wave.x) * x + static_cast<u32>(wave.y) * y + wave.start;
                const f32 height = sine[phase % SIDE] * wave.slope;
                sum.x += height * static_cast<f32>(wave.x), sum.y += height * static_cast<f32>(wave.y);
            }
            slopes[y * SIDE + x] = sum;
            maxSlope = std::max({maxSlope, std::abs(sum.x), std::abs(sum.y)});
        }

    constexpr Coord2u DIMS = {SIDE, SIDE};
    const u32 levels = GrImageCalcLevelCount(DIMS);
    const ImgBits bits = GrImageAlloc(GR_FORMAT_VU88, DIMS, levels);
    for (u32 level = 0, side = SIDE; level < levels; ++level, side /= 2) {
        for (u32 i = 0; i < side * side; ++i) {
            bits[level][2 * i] = static_cast<u8>(MathRoundToInt(slopes[i].x / maxSlope * 127));
            bits[level][2 * i + 1] = static_cast<u8>(MathRoundToInt(slopes[i].y / maxSlope * 127));
        }
        for (u32 y = 0; y < side / 2; ++y)
            for (u32 x = 0; x < side / 2; ++x) {
                const Coord2f *upper = &slopes[2 * y * side + 2 * x], *lower = upper + side;
                slopes[y * (side / 2) + x] = {(upper[0].x + upper[1].x + lower[0].x + lower[1].x) / 4,
                                              (upper[0].y + upper[1].y + lower[0].y + lower[1].y) / 4};
            }
    }
    return GrTextureCreate(bits, GR_FORMAT_VU88, DIMS, levels, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

HGrGeoset WaterCreateDisc(f32 radius) {
    constexpr u32 RINGS = 16;
    TArray<Coord3f> vertices;  // alternating positions and normals
    TArray<u16> indices;
    for (u32 ring = 0; ring < RINGS; ++ring) {
        // The rings are denser near the centre.
        const f32 fraction = static_cast<f32>(ring) / (RINGS - 1), ringRadius = fraction * fraction * radius;
        for (u32 i = 0; i < ENV_RING_VERTICES; ++i) {
            const Coord2f direction = EnvRingDirection(i);
            vertices.Add({direction.x * ringRadius, direction.y * ringRadius, 0});
            vertices.Add({0, 0, -1});
        }
        if (ring) EnvAddRingTriangles(&indices, (ring - 1) * ENV_RING_VERTICES);
    }
    return GrGeosetCreate({vertices.Count() / 2, GR_FVF_POSITION | GR_FVF_NORMAL, vertices.Data(),
                           indices.Count(), indices.Data()});
}
