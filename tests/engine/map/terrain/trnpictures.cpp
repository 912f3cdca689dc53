// The ground as one sees it. Look at build/pictures/terrain_*.png.
#include "stage.h"
#include "tools/compile/groundshadow.h"

// Builds one landscape and captures it from several viewpoints, for a person to look at.
// MakeValley sets heights, derives tile types from them, bakes shadows into the same data and
// loads the result into terrain. See then updates the terrain for an eye and a target before it
// draws from there. Apart from checking that the terrain loads, the code here makes no assertions
// about it.
class TrnPictures : public TerrainStage {
protected:
    // Hills around a valley with a river and a road; a cliff.
    void MakeValley(Coord2u tiles) {
        GroundMaker maker(tiles);
        TrnData &   data = maker.data;
        const auto  height = [&](f32 x, f32 y) {
            const f32 river = std::abs(y - 60 - 9 * std::sin(x / 14));
            const f32 hills = 900 * std::pow(0.5f + 0.5f * std::sin(x / 17 + 1) * std::cos(y / 21), 2.0f) +
                              40 * std::sin(x / 3) * std::sin(y / 4);
            // The ramp is 2.5 tiles long: column 96 rises by 200, column 98 by the full 500.
            const f32 cliff = x > 95 && y < 45 ? 500 * std::min(1.0f, (x - 95) / 2.5f) : 0;
            // Negative z is up. Hills fade in with distance from the river: none up to 4 tiles,
            // half at 10, full from 16. The bed sinks from z = -30 at 4 tiles to 20 in the middle.
            return -std::max(0.0f, std::min(1.0f, (river - 4) / 12)) * (hills + cliff) - 30 +
                   50 * std::max(0.0f, 1 - river / 4);
        };
        maker.Heights([&](u32 x, u32 y) { return height(static_cast<f32>(x), static_cast<f32>(y)); });
        // Comes before the slopes and shadows below, so that they use the rounded heights.
        TrnDataRoundHeights(&data);
        for (u32 y = 0; y < tiles.y; ++y) {
            for (u32 x = 0; x < tiles.x; ++x) {
                const f32 z = data.heights.At(x, y);
                const f32 slope = std::hypot(data.heights.At(x + 1, y) - z, data.heights.At(x, y + 1) - z);
                // Steepness goes first, then height: flat ground at z = -30 gets type 0, at -200
                // type 1. The road replaces any of these.
                u8        type = slope > 70 ? 3 : z > -40 ? 0 : 1;
                if (std::abs(static_cast<f32>(y) - 75 - 5 * std::sin(static_cast<f32>(x) / 9)) < 1.2f)
                    type = 2;
                data.tileIds.At(x, y) = type;
            }
        }
        data.tileIds.Close();
        data.sunAngle = 0.785f;
        // Packed as 5-6-5 bits: red 3, green 8, blue 6.
        data.shadowColor = 3 << 11 | 8 << 5 | 6;
        GroundShadows shadows(data);
        for (u32 i = 0; i < 60; ++i) {
            // The remainders scatter the cones the same way in each run and keep them within 3 to
            // 122 and 5 to 114.
            const Coord2f at = {static_cast<f32>(i * 37 % 120) + 3, static_cast<f32>(i * 53 % 110) + 5};
            shadows.AddCone(at, 90, data.heights.At(static_cast<u32>(at.x), static_cast<u32>(at.y)) - 300);
        }
        shadows.AddBox({70, 80}, {200, 120}, 0.4f, data.heights.At(70, 80) - 250);
        // Must come before Load, which writes data with its shadows to the format.
        shadows.Bake(&data);
        terrain = maker.Load(0, TRN_FOR_VIEW, AddTypes({0xD8C890, 0x5C8A3C, 0x9C8060, 0x8C8884}));
        ASSERT_TRUE(terrain);
    }
    void See(const char * name, const Coord3f & eye, const Coord3f & target) {
        TrnUpdate(terrain, eye, target, true);
        Look(eye, target);
        Picture(name);
    }
};

TEST_F(TrnPictures, AValley) {
    MakeValley({160, 128});
    const Rect2f rect = terrain->rect;
    const auto   at = [&](f32 x, f32 y, f32 above) {
        f32 z;
        // The ground height at the point is the base, so a viewpoint is given as a distance above
        // the ground.
        TrnQueryAltitude(terrain, {{rect.x0 + 96 * x, rect.y1 - 96 * y}, 0}, &z, nullptr);
        return Coord3f{rect.x0 + 96 * x, rect.y1 - 96 * y, z - above};
    };
    See("terrain_road", at(62, 88, 260), at(72, 68, 0));
    See("terrain_hills", at(80, 100, 900), at(70, 40, 0));
    See("terrain_top", at(64, 64, 9000), at(64, 63, 0));
    // Repeats the road view at low quality on the same terrain, for comparison with the first
    // picture.
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 0);
    TrnApplyPrefs(terrain);
    See("terrain_road_low", at(62, 88, 260), at(72, 68, 0));
    // The preference is not tied to this terrain, so a 0 left here would reach later tests.
    TrnPrefSet(MAP_PREF_TEX_QUALITY, 2);
}
