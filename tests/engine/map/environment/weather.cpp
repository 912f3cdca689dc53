// Environment settings: loading, blending between regions, and cloud planes.
#include "../maptest.h"
#include "engine/map/environment/envmix.h"
#include "engine/map/environment/envplane.h"
#include "engine/map/environment/envrecord.h"
#include "engine/map/environment/water.h"
#include "testlib/fuzz.h"
#include "testlib/test.h"

// Two rows in each table; row 1 differs from the defaults.
static TArray<u8> WeatherFile(u16 revision = 1) {
    TArray<u8> file;
    const auto put = [&](const auto &... values) { (MsWrite(&file, values), ...); };
    const auto row = [&](u32 table, u8 own) {
        constexpr u32 NONE = 0xFFFF;
        switch (table) {
        case 0: return put(u8{128}, own, u32{900}, own, own, u16{0});
        case 1: return put(own, u8{128}, u8{0}, u8{1}, u8{2}, u8{3});
        case 2: return put(own, own, own, u32{1000}, u32{own} * 100, i32{-1000}, i32{-1000});
        case 3: return put(u8{1}, u8{2}, u8{3}, own, u8{4}, u8{5}, u8{6}, u8{64});
        case 4: return put(u16{NONE});
        case 5:
            put(u8{64}, u16{0}, u16{1}, u16{NONE}, u16{NONE}, own, u16{32768}, u16{49152}, u8{32});
            if (revision) put(u8{64});
            return;
        case 6:
            put(u8{3}, u32{0xFFFFFFFF}, static_cast<f32>(own));
            for (u32 i = 0; i < 9; ++i) put(f32{0.5f});
            return put(u32{0x80102030}, u32{0x40506070}, u16{1}, u16{NONE});
        default: return put(u8{64}, u8{65}, u8{0}, own);
        }
    };
    put(u32{0x92991030}, u16{16}, revision);
    for (u32 table = 0; table < 8; ++table) {
        put(static_cast<u8>(table), u16{2});
        row(table, 100), row(table, 200);
    }
    const auto refer = [&](u16 fog) {
        for (u32 table = 0; table < 8; ++table) put(table == 2 ? fog : u16{0});
    };
    put(u8{8}), refer(0), put(u8{32});
    put(u8{9}, u16{2});
    refer(1), put(i32{-500}, i32{700}, u32{100}, u32{300});
    refer(0), put(i32{0}, i32{0}, u32{50}, u32{50});
    put(u8{11}, u16{2}, u16{7}, u16{0xFFFF}, u8{0}, u16{8}, u16{1}, u8{1});
    put(u8{12}, u16{1}, u8{4}, u16{0}, Coord2f{0, 0}, Coord2f{100, 0}, Coord2f{100, 100}, Coord2f{0, 100});
    put(u8{MS_TAG_END});
    return file;
}
static MapFileNames MakeTwoNames() {
    MapFileNames names;
    names.Add(3200110), names.Add(3200111);
    return names;
}

TEST(MapEnvironment, SettingsAreLoadedFromFile) {
    EnvData data;
    const TArray<u8> file = WeatherFile();
    ASSERT_TRUE(EnvRead({file.Data(), file.Count()}, MakeTwoNames(), &data));
    const EnvSettings & global = data.global;
    EXPECT_EQ(global.planeHeight, 900);
    EXPECT_EQ(global.fogEnd, 10000);
    EXPECT_EQ(global.fogColor, 0xFF646464);
    EXPECT_EQ(global.ambientColor, 0xFF030201);
    EXPECT_EQ(global.water.absorptionColor, 0x80102030u);
    EXPECT_EQ(global.hazeOffset, 0.25f);
    EXPECT_EQ(global.cloudScroll[1], 0.5f);
    EXPECT_EQ(global.cloudTexture[0], std::u16string(data.names[1]));
    EXPECT_EQ(global.cloudTexture[1], nullptr);
    EXPECT_NEAR(global.windAzimuth, 1.5708f, 1e-3f);
    EXPECT_NEAR(global.windElevation, 65 * 6.28319f / 256 - 6.28319f, 1e-3f);
    EXPECT_NEAR(global.sunAngle, 0.7854f, 1e-3f);

    ASSERT_EQ(data.regions.size(), 2u);
    const EnvRegion & area = *data.regions[0];
    EXPECT_EQ(area.overrides, u32{ENV_GROUP_FOG});
    EXPECT_EQ(area.settings.fogEnd, 20000);
    EXPECT_EQ(area.centre.x, 50) << "the middle of its corners";
    EXPECT_EQ(area.outerRadiusSq, 5000);
    EXPECT_EQ(area.innerRadiusSq, 10000);
    EXPECT_FALSE(area.isDisabled);
    EXPECT_TRUE(data.regions[1]->isDisabled);
    EXPECT_EQ(data.tags[0].region, ENV_GLOBAL);

    const TArray<u8> older = WeatherFile(0);
    EnvData previous;
    ASSERT_TRUE(EnvRead({older.Data(), older.Count()}, MakeTwoNames(), &previous));
    EXPECT_EQ(previous.global.hazeOffset, 0);
}

TEST(MapEnvironment, InvisibleWaterIsBelowTheTerrain) {
    MapWater * const water = MapWaterCreateDefault();
    for (const u32 color : {0x80102030u, 0u}) {
        MapWaterUpdate(water, 0.1f, {}, {}, 0, {.height = 100, .absorptionColor = color});
        EXPECT_EQ(MapWaterGetSurface(water) > 1e5f, !color);
    }
    MapWaterDestroy(water);
}

TEST(MapEnvironment, DamagedFilesAreRejected) {
    const TArray<u8> file = WeatherFile();
    for (u32 bytes = 0; bytes < file.Count(); ++bytes) {
        EnvData data;
        EXPECT_FALSE(EnvRead({file.Data(), bytes}, MakeTwoNames(), &data)) << bytes;
    }
    EnvData data;
    EXPECT_FALSE(EnvRead({file.Data(), file.Count()}, {}, &data)) << "names that it lacks";
}

TEST(MapEnvironment, SettingsBlendBetweenRegions) {
    EnvSettings global, swamp;
    global.fogEnd = 10000, global.bloom = 0.2f, global.fogColor = 0xFF000000;
    swamp.fogEnd = 2000, swamp.bloom = 0.8f, swamp.fogColor = 0xFF808080;
    swamp.water.height = 5;
    EnvMix edgeMix(global);
    edgeMix.Add(swamp, ENV_GROUP_FOG, 0.25f);
    const EnvSettings blended = edgeMix.BuildResult();
    EXPECT_EQ(blended.fogEnd, 8000);
    EXPECT_EQ(blended.fogColor, 0xFF202020);
    EXPECT_FLOAT_EQ(blended.bloom, 0.2f) << "not its own";
    EXPECT_EQ(blended.water.height, 0);

    EnvMix middleMix(global);  // two regions with full weight leave none for the global settings
    middleMix.Add(swamp, ENV_GROUP_ALL, 1);
    middleMix.Add(global, ENV_GROUP_ALL, 1);
    EXPECT_EQ(middleMix.BuildResult().fogEnd, 6000);
    EXPECT_EQ(middleMix.BuildResult().water.height, 5);
}

TEST(MapEnvironment, SelectsTheTwoHeaviestSkies) {
    EnvSettings skies[3];
    EnvSelection selection;
    const auto selectSkies = [&](std::initializer_list<f32> weights) {
        selection.Clear();
        u32 index = 0;
        for (const f32 weight : weights) selection.Add(&skies[index++], weight);
        return selection.KeepHeaviestLayers();
    };
    EXPECT_TRUE(selectSkies({0.2f, 0.5f, 0.3f}));
    ASSERT_EQ(selection.Count(), 2u);
    EXPECT_EQ(selection[0].settings, &skies[1]);
    EXPECT_FLOAT_EQ(selection[0].weight, 0.625f);
    EXPECT_FALSE(selectSkies({0.1f, 0.6f, 0.3f})) << "the same two";
    EXPECT_TRUE(selectSkies({0.1f, 0.3f, 0.6f})) << "in another order";
    selection.Invalidate();
    EXPECT_TRUE(selectSkies({0.1f, 0.3f, 0.6f}));
    EXPECT_TRUE(selectSkies({1}));
    EXPECT_EQ(selection[0].weight, 1);
}

using CloudPlaneTest = MapTest;

TEST_F(CloudPlaneTest, InvisiblePlaneHidesLighterOne) {
    constexpr u32 CLOUDS = 600;
    WriteTexture(CLOUDS, [](u32, u32) { return 0xFFFFFFFF; });
    const std::u16string path = ModelFiles::ToPath(CLOUDS);
    EnvSettings clear, cloudy;
    clear.planeTexture = cloudy.planeTexture = path.c_str();
    clear.planeHeight = cloudy.planeHeight = 2000;
    clear.planeOpacity = 0, cloudy.planeOpacity = 1;
    for (const f32 clearWeight : {0.3f, 0.7f}) {
        EnvPlane plane;
        plane.selection.Add(&clear, clearWeight);
        plane.selection.Add(&cloudy, 1 - clearWeight);
        plane.Update(0, {});
        TArray<HGrModel> models;
        plane.AddModels({0, 0, 3072, 3072}, {}, &models);
        EXPECT_EQ(models.Count(), clearWeight < 0.5f) << clearWeight;
    }
}

FUZZ_TARGET(EnvRead) {
    TArray<u8> file = WeatherFile();
    for (MsReader patches(data, static_cast<u32>(bytes)); patches.RemainingBytes() >= 4;) {
        const u32 offset = patches.Get<u16>() % (file.Count() - 1);
        MemStore(file.Data() + offset, patches.Get<u16>());
    }
    EnvData out;
    EnvRead({file.Data(), file.Count()}, MakeTwoNames(), &out);
}
