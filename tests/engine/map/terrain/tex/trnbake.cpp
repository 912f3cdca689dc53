// The colour and light textures of a chunk.
#include "engine/map/terrain/tex/trnbake.h"
#include "../ground.h"
#include "engine/gr/img/grimage.h"
#include <cmath>

// Bakes the light and the tile layers of single chunks and compares them with values known from
// the input. For light, the compressed image is unpacked to ARGB8888 and the alpha of each texel
// is taken as its darkness, where 255 is full shadow. The tests work on TrnData directly, without
// loading a terrain, so they must prepare vertex light, shadows and the last row of heights
// themselves.
static std::vector<u32> GetDarkness(const TrnData & ground, Coord2u chunk, u32 level) {
    const u32 side = TrnLightSide(level);
    const ImgBits image = TrnBakeLight(ground, chunk, level),
                  texels = ImgAlloc(GR_FORMAT_ARGB8888, {side, side}, 1, nullptr);
    GrImageBlt(texels, nullptr, GR_FORMAT_ARGB8888, image, nullptr, GR_FORMAT_DXT5, {side, side}, 1);
    std::vector<u32> darkness(side * side);
    for (u32 i = 0; i < side * side; ++i) darkness[i] = texels[0][4 * i + 3];
    GrImageFree(image);
    GrImageFree(texels);
    return darkness;
}

TEST(TrnBake, LightIsContinuousAcrossChunks) {
    TerrainMaker maker({64, 32});
    TrnData & ground = maker.data;
    maker.SetHeights([](u32 x, u32 y) {
        return 500 * std::sin(static_cast<f32>(x) / 5) * std::cos(static_cast<f32>(y) / 7);
    });
    // SetHeights leaves out vertex column 64 and row 32, but the light rectangle below covers 65 x
    // 33 vertices.
    ground.heights.FillLastRowAndColumn();
    TrnCalcVertexLight(ground.heights, 0.7f, {0, 0, 65, 33}, &ground.light);
    // A shadow across the edge between the two chunks, and one that covers tile (20, 20) of the first.
    TrnShadowBitmap bitmaps[2] = {};
    // The bitmaps overlap. The second starts 256 texels further right, so column 260 is set in
    // both, as 260 and as 4. The chunk edge is at 264, which is 256 plus a border of 8.
    for (u32 y = 0; y < TRN_SHADOW_SIDE; ++y)
        for (u32 x = 0; x < TRN_SHADOW_SIDE + 256; ++x) {
            const bool isCovered = x >= 8 + 155 && x < 8 + 175 && y >= 8 + 155 && y < 8 + 175;
            // The strip is 20 texels wide on either side of the edge at the top and widens
            // downward, to 30 at y = 200.
            if (!isCovered && std::abs(static_cast<i32>(x) - 264) > 20 + static_cast<i32>(y / 20)) continue;
            if (x < TRN_SHADOW_SIDE) bitmaps[0].Set(x, y);
            if (x >= 256) bitmaps[1].Set(x - 256, y);
        }
    for (const TrnShadowBitmap & bitmap : bitmaps) ground.shadows.Add(bitmap);

    for (u32 level = 0; level < TRN_LOD_LEVELS; ++level) {
        const u32 side = TrnLightSide(level);
        const auto left = GetDarkness(ground, {0, 0}, level), right = GetDarkness(ground, {1, 0}, level);
        for (u32 y = 0; y < side; ++y)  // both encodings round differently
            EXPECT_NEAR(left[y * side + side - 1], right[y * side], 18) << level << " " << y;
        // 39/64 of the side matches shadow texel 156 of 256, just inside the covered square from
        // 155 to 174.
        EXPECT_EQ(left[(side * 39 / 64) * side + side * 39 / 64], 255u) << "in full shadow, level " << level;
        // Far from shadows, only the slope matters.
        for (u32 i = 0; i < 100; ++i) {
            // Columns 0 to 9 and rows 2 to 11 lie left of both shadows. A tile maps to the texel
            // at its upper left corner.
            const u32 tileX = i % 10, tileY = i / 10 + 2,
                      texel = (tileY * side / 32) * side + tileX * side / 32;
            EXPECT_NEAR(left[texel], 255u - ground.light.At(tileX, tileY), 18) << level << " " << i;
        }
    }
}

TEST(TrnBake, TileTypesAreLayeredByPriority) {
    TerrainMaker maker({32, 32});  // priorities 1, 5, 3, 2
    TrnChunkBlend blend;
    const auto describeLayers = [&](u8 a, u8 b, u8 c, u8 d) {
        const u8 types[] = {a, b, c, d};
        // The four types go to tile (4, 4), its right neighbour, the one below and the diagonal
        // one. They are the corners with mask bits 1, 2, 4 and 8.
        for (u32 i = 0; i < 4; ++i) maker.data.tileTypes.At(4 + i % 2, 4 + i / 2) = types[i];
        TrnCalcChunkBlend(maker.data, {0, 0}, &blend);
        std::string text;
        const auto & tile = blend[4 * 32 + 4];
        for (u32 i = 0; i < tile.layerCount; ++i)
            text +=
                std::to_string(tile.layers[i].type) + ":" + std::to_string(tile.layers[i].cornerMask) + " ";
        return text;
    };
    EXPECT_EQ(describeLayers(2, 2, 2, 2), "2:15 ");
    // The type with the lowest priority fills the whole tile, hence 15. Type 1 lies on corners 0
    // and 3, so its mask is 1 + 8 = 9.
    EXPECT_EQ(describeLayers(1, 0, 0, 1), "0:15 1:9 ");
    EXPECT_EQ(describeLayers(0, 1, 2, 1), "0:15 2:4 1:10 ");
    // Priorities 1, 2 and 3 take the three layers; type 1 with priority 5 is dropped.
    EXPECT_EQ(describeLayers(0, 1, 2, 3), "0:15 3:8 2:4 ") << "a fourth type is left out";
    // Four tiles share an entry. Tile 132 is the first one in entry 33, so the value 2 is its own
    // variant.
    maker.data.variants[(4 * 32 + 4) / 4] = 2;
    EXPECT_EQ((describeLayers(2, 2, 2, 2), blend[4 * 32 + 4].variant), 2);
}
