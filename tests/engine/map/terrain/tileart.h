// tileart.h - textures of tile types for tests: one colour with some noise, and alpha as required by the pieces.
#pragma once
#include "engine/gr/img/grimage.h"
#include "testlib/test.h"
#include <cmath>

// Coverage of the tile at a position, 0 to 1. Each quadrant of the image fades in a different direction.
inline f32 TileCover(u32 quarter, f32 x, f32 y) {
    const f32 edges[] = {y, x - y, 1 - x,
                         x + y - 1};  // toward below, the upper right, the left, the lower right
    const f32 ragged = 0.06f * std::sin(20 * x + 9 * y);
    const f32 from = quarter % 2 ? 0.5f : 0.5f;
    return std::clamp((edges[quarter] - from + ragged * x * (1 - x) * y * (1 - y) * 16) * 8 + 0.5f, 0.0f,
                      1.0f);
}

inline std::vector<u8> MakeTileFile(u32 color, f32 grain) {
    constexpr Coord2u DIMS = {256, 256};
    ImgBits pixels = GrImageAlloc(GR_FORMAT_ARGB8888, DIMS, 1, nullptr);
    ImgBits blocks = GrImageAlloc(GR_FORMAT_DXT3, DIMS, 0, nullptr);
    TestRandom random(color);
    for (u32 i = 0; i < 256 * 256; ++i) {
        const u32 x = i % 256, y = i / 256;
        // The outer 8 texels mirror the inner ones.
        const auto toTilePosition = [](u32 coordinate) {
            return std::clamp((static_cast<f32>(coordinate % 128) - 7.5f) / 112, 0.0f, 1.0f);
        };
        const f32 cover = TileCover(x / 128 + y / 128 * 2, toTilePosition(x), toTilePosition(y));
        const f32 light = 1 + grain * (random.Unit() - 0.5f);
        u32 pixel = static_cast<u32>(255 * cover) << 24;
        for (u32 shift = 0; shift < 24; shift += 8)
            pixel |=
                static_cast<u32>(std::clamp(static_cast<f32>(color >> shift & 255) * light, 0.0f, 255.0f))
                << shift;
        MemStore(pixels[0] + 4 * i, pixel);
    }
    GrImageBlt(blocks, nullptr, GR_FORMAT_DXT3, pixels, nullptr, GR_FORMAT_ARGB8888, DIMS, 1);
    GrImageBuildMips(blocks, nullptr, GR_FORMAT_DXT3, DIMS, 1, 0, 1);
    TArray<u8> file;
    EXPECT_TRUE(GrImageEncode(&file, u"yttx", blocks, nullptr, GR_FORMAT_DXT3, DIMS, 9));
    GrImageFree(pixels);
    GrImageFree(blocks);
    return {file.begin(), file.end()};
}
