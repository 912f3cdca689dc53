// Renders terrains. Check the images in build/pictures/terrain_*.png.
#include "engine/gr/model/grbuild.h"
#include "stage.h"
#include "testlib/logcapture.h"
#include "testlib/scenery.h"
#include "tools/compile/groundshadow.h"
#include <gmock/gmock.h>

static HGrTexture s_sky = nullptr;
HGrTexture MapCubeMapFind(const Coord3f &) { return s_sky; }  // replaces the map's cube maps

class TerrainImageTest : public TerrainTest {
protected:
    // A terrain with hills, a valley with a river and a road, and a cliff.
    void MakeValley(Coord2u tiles, bool isWet = false) {
        TerrainMaker maker(tiles);
        TrnData & data = maker.data;
        const auto height = [&](f32 x, f32 y) {
            const f32 river = std::abs(y - 60 - 9 * std::sin(x / 14));
            const f32 hills = 900 * std::pow(0.5f + 0.5f * std::sin(x / 17 + 1) * std::cos(y / 21), 2.0f) +
                              40 * std::sin(x / 3) * std::sin(y / 4);
            const f32 cliff = x > 95 && y < 45 ? 500 * std::min(1.0f, (x - 95) / 2.5f) : 0;
            return -std::max(0.0f, std::min(1.0f, (river - 4) / 12)) * (hills + cliff) - 30 +
                   50 * std::max(0.0f, 1 - river / 4);
        };
        maker.SetHeights([&](u32 x, u32 y) { return height(static_cast<f32>(x), static_cast<f32>(y)); });
        TrnDataRoundHeights(&data);
        for (u32 y = 0; y < tiles.y; ++y) {
            for (u32 x = 0; x < tiles.x; ++x) {
                const f32 z = data.heights.At(x, y);
                const f32 slope = std::hypot(data.heights.At(x + 1, y) - z, data.heights.At(x, y + 1) - z);
                u8 type = slope > 70 ? 3 : z > -40 ? 0 : 1;
                if (std::abs(static_cast<f32>(y) - 75 - 5 * std::sin(static_cast<f32>(x) / 9)) < 1.2f)
                    type = 2;
                data.tileTypes.At(x, y) = type;
            }
        }
        data.tileTypes.FillLastRowAndColumn();
        data.sunAngle = 0.785f;
        data.shadowColor = 3 << 11 | 8 << 5 | 6;
        GroundShadows shadows(data);
        for (u32 i = 0; i < 60; ++i) {
            const Coord2f position = {static_cast<f32>(i * 37 % 120) + 3, static_cast<f32>(i * 53 % 110) + 5};
            shadows.AddCone(position, 90,
                            data.heights.At(static_cast<u32>(position.x), static_cast<u32>(position.y)) -
                                300);
        }
        shadows.AddBox({70, 80}, {200, 120}, 0.4f, data.heights.At(70, 80) - 250);
        shadows.Bake(&data);
        data.hasShine = isWet;
        data.shine = {1, 40, 700, 0.7f};
        if (isWet)  // the normal map precedes the tile types
            terrain = maker.Load(MAP_FLAG_SHINE, MAP_FOR_VIEW,
                                 AddTerrainTypes({0x8080FF, 0xD8C890, 0x5C8A3C, 0x9C8060, 0x8C8884}));
        else
            terrain = maker.Load(0, MAP_FOR_VIEW, AddTerrainTypes({0xD8C890, 0x5C8A3C, 0x9C8060, 0x8C8884}));
        ASSERT_TRUE(terrain);
    }
    void CaptureView(const char * name, const Coord3f & eye, const Coord3f & target) {
        TrnUpdate(terrain, eye, true);
        PointCamera(eye, target);
        CaptureTerrain(name);
    }
};

TEST_F(TerrainImageTest, RendersAValley) {
    MakeValley({160, 128});
    const Rect2f rect = terrain->rect;
    const auto toWorld = [&](f32 x, f32 y, f32 above) {
        f32 z;
        TrnQueryAltitude(terrain, {{rect.x0 + 96 * x, rect.y1 - 96 * y}, 0}, &z, nullptr);
        return Coord3f{rect.x0 + 96 * x, rect.y1 - 96 * y, z - above};
    };
    CaptureView("terrain_road", toWorld(62, 88, 260), toWorld(72, 68, 0));
    CaptureView("terrain_hills", toWorld(80, 100, 900), toWorld(70, 40, 0));
    CaptureView("terrain_top", toWorld(64, 64, 9000), toWorld(64, 63, 0));
    TrnToggleDebugDisplay(terrain);
    CaptureView("terrain_bands", toWorld(64, 64, 9000), toWorld(64, 63, 0));
    TrnToggleDebugDisplay(terrain);

    HGrTexture overlay = MakeCheckerTexture(0xFF400000, 0xFF000000, 256);
    TrnTexSetOverlay(terrain, overlay);
    TrnTexSetDisplayMode(terrain, TRN_DISPLAY_OVERLAY);
    CaptureView("terrain_overlay", toWorld(64, 64, 9000), toWorld(64, 63, 0));
    TrnTexSetDisplayMode(terrain, TRN_DISPLAY_NORMAL);
    HandleClose(overlay);

    // The same terrain with tiles blended by the GPU, and with baked textures.
    const Coord3f eye = toWorld(70, 72, 1500), below = toWorld(70, 71.99f, 0);
    CaptureView("terrain_fine", eye, below);
    const std::vector<u32> fine = pixels;
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 0);
    TrnApplyPrefs(terrain);
    CaptureView("terrain_baked", eye, below);
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 2);
    u64 difference = 0, edge = 0;
    for (usize i = 0; i < pixels.size(); ++i) {
        u32 maxDifference = 0;
        for (u32 shift = 0; shift < 24; shift += 8)
            maxDifference =
                std::max(maxDifference, static_cast<u32>(std::abs(static_cast<i32>(pixels[i] >> shift & 255) -
                                                                  static_cast<i32>(fine[i] >> shift & 255))));
        difference += maxDifference;
        edge += maxDifference > 60;
    }
    EXPECT_LT(difference / pixels.size(), 9u);
    EXPECT_LT(edge, pixels.size() / 100);
}

TEST_F(TerrainImageTest, WetGroundReflectsTheSky) {
    s_sky = GrTextureCubeCreateSolid(0xFFC0D8FF, 0);
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 3);
    MakeValley({160, 128}, true);
    const Coord3f eye = {-1500, -700, -900}, target = {-700, 900, 0};
    CaptureView("terrain_wet", eye, target);
    const std::vector<u32> wet = pixels;
    // Without a cube map there are no reflections.
    HandleClose(std::exchange(s_sky, nullptr));
    TrnTexSetDisplayMode(terrain, TRN_DISPLAY_OVERLAY);
    TrnTexSetDisplayMode(terrain, TRN_DISPLAY_NORMAL);
    CaptureView("terrain_dry", eye, target);
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 2);
    usize brighter = 0;
    for (usize i = 0; i < pixels.size(); ++i) {
        const i32 difference = static_cast<i32>(wet[i] & 255) - static_cast<i32>(pixels[i] & 255);
        EXPECT_GE(difference, -2);
        brighter += difference > 20;
    }
    EXPECT_GT(brighter, pixels.size() / 50);
    EXPECT_LT(brighter, pixels.size() / 2) << "hills are dry";
}

TEST_F(TerrainImageTest, MissingTileTextureIsWhite) {
    TerrainMaker maker({64, 64});
    maker.SetHeights([](u32, u32) { return -50.0f; });
    for (u32 i = 0; i < 64 * 64; ++i) maker.data.tileTypes.At(i % 64, i / 64) = i % 64 / 22 + 1;
    MapFileNames names = AddTerrainTypes({0x5C8A3C, 0x9C8060});
    names.Add(99);  // the file does not exist, and the fourth type has no name
    LogCapture lines;
    terrain = maker.Load(0, MAP_FOR_VIEW, names);
    EXPECT_THAT(lines.Take(),
                testing::HasSubstr("Terrain texture '0x000063' failed to load.Solid texture substituted.|"));
    CaptureView("terrain_white", {0, 0, -5000}, {0, 1, 0});
    const auto green = [&](f32 x) { return PixelAt(x, 0.5f) >> 8 & 255; };
    EXPECT_LT(green(0.2f), 170u);
    EXPECT_GT(green(0.5f), 190u);
    EXPECT_GT(green(0.8f), 190u);
}
