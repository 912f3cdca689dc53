// The plants of a map: reproducible positions, placement rules, and rendering.
#include "../maptest.h"
#include "../props/propmaker.h"
#include "engine/map/environment/envrecord.h"
#include "engine/map/path/pathint.h"
#include "engine/map/zones/zonefield.h"
#include "testlib/fuzz.h"
#include <set>

enum : u32 {
    FILE_OAK = 800,
    FILE_BUSH,
    FILE_GRASS,
    TEXTURE_GRASS,
    TEXTURE_BARK,
};

struct GrowthMaker {
    struct Plant {
        f32 radius;
        f32 density = 1;
        f32 clearance = 0;
        u8 pattern = 0;
        f32 spread = 0;
        std::vector<u32> flags = {0};  // one per file
    };
    struct Kind {
        u32 id;
        std::vector<Plant> plants;
    };
    struct Area {
        u32 id;
        u8 seed;
        std::vector<Coord2f> corners;
        u16 altitude = 32768;  // 0
    };
    std::vector<Kind> kinds;
    std::vector<u32> covers;  // indices of names
    std::vector<Area> areas;

    std::vector<u8> WriteStripped() const {
        return WriteToBytes([&](TArray<u8> * out) {
            MsWrite(out, 0x59220320), MsWrite(out, u8{10});
            MsTagWrite(out, 1), MsWrite(out, 0), MsWrite(out, static_cast<u32>(kinds.size()));
            for (const Kind & kind : kinds) {
                u32 files = 0;
                for (const Plant & plant : kind.plants) files += static_cast<u32>(plant.flags.size());
                MsWrite(out, kind.id), MsWrite(out, u'A'), MsWrite(out, u'\0');
                MsWrite(out, static_cast<u32>(kind.plants.size())), MsWrite(out, files);
                const auto each = [&](const auto & value) {
                    for (const Plant & plant : kind.plants) MsWrite(out, value(plant));
                };
                each([](const Plant &) { return 1u; });
                each([](const Plant & plant) { return plant.radius; });
                each([](const Plant & plant) { return plant.clearance; });
                each([](const Plant & plant) { return plant.density; });
                each([](const Plant & plant) { return plant.spread; });
                each([](const Plant & plant) { return plant.pattern; });
                each([](const Plant & plant) { return static_cast<u32>(plant.flags.size()); });
                for (const Plant & plant : kind.plants)
                    for (usize i = 0; i < plant.flags.size(); ++i)
                        MsWrite(out, static_cast<f32>(i + 1) / static_cast<f32>(plant.flags.size()));
                for (const Plant & plant : kind.plants)
                    for (const u32 flags : plant.flags) MsWrite(out, flags);
            }
            const u32 chunkBegin = MsChunkWriteBegin(out, 2);
            MsWrite(out, static_cast<u8>(covers.size()));
            for (const u32 cover : covers) MsWrite(out, cover);
            for (usize i = 0; i < covers.size(); i += 2) MsWrite(out, u8{0x66});  // 64 x 64
            MsChunkWriteEnd(out, chunkBegin);
            MsTagWrite(out, 3), MsWrite(out, 0), MsWrite(out, static_cast<u32>(areas.size()));
            for (const Area & area : areas) {
                MsWrite(out, area.id), MsWrite(out, area.seed), MsWrite(out, area.altitude);
                MsWrite(out, static_cast<u32>(area.corners.size()));
                for (const Coord2f & corner : area.corners) MsWrite(out, corner);
            }
            MsChunkWrite(out, MS_TAG_END, nullptr, 0);
        });
    }
};

// Woods with undergrowth, and a concave star of rocks. Both extend across the centre of the map.
static GrowthMaker MakeWoods() {
    GrowthMaker woods;
    woods.kinds = {{7,
                    {{80, 3, 60, 0, 0.3f, {0, ZONE_ALIGN_TO_SLOPE}},
                     {20, 0.9f, 10, 0, 0.5f, {ZONE_SCALE_DOWN_ONLY}},
                     {5, 0.9f, 0, 4}}},
                   {9, {{40, 1, 5, 4, 0, {ZONE_NO_OBSTACLE}}, {12, 0.5f, 0, 3}}}};
    woods.areas = {{7, 3, {{-2900, -2800}, {-2000, 1500}, {1700, 2600}, {2500, -1900}}},
                   {9, 200, {{-2500, 2500}, {0, 600}, {2500, 2500}, {600, 0}, {2500, -2500}, {-700, -300}}}};
    return woods;
}
static MapFileNames MakeWoodNames() {
    return MakeMapNames({FILE_OAK, FILE_OAK, FILE_BUSH, FILE_GRASS, FILE_BUSH, FILE_BUSH});
}

class ZonesTest : public ModelTest {
protected:
    ZonesTest() {
        ground.SetHeights([](u32 x, u32 y) {
            return std::round(-200 - 190 * std::sin(f32(x) / 9) * std::cos(f32(y) / 7));
        });
        for (u32 y = 20; y < 40; ++y)
            for (u32 x = 0; x < 64; ++x) ground.data.tileTypes.At(x, y) = 3;  // a road
        ground.data.heights.FillLastRowAndColumn(), ground.data.tileTypes.FillLastRowAndColumn();
        const auto tree = [](u32 file, f32 radius) {
            Figure figure = MakeEmptyFigure();
            if (radius) figure.file.shapes.Add({MDL_SHAPE_TRUNK, radius, 100});
            ModelFiles::Write(file, figure.Bytes());
        };
        tree(FILE_OAK, 14), tree(FILE_BUSH, 6), tree(FILE_GRASS, 0);
    }
    TerrainMaker ground{{64, 64}};
};

static bool IsSame(const ZoneCell & a, const ZoneCell & b) {
    if (a.count != b.count) return false;
    for (u32 i = 0; i < a.count; ++i)
        if (!(a.plants[i].position == b.plants[i].position) || a.plants[i].scale != b.plants[i].scale ||
            !(a.plants[i].orientation.forward == b.plants[i].orientation.forward) ||
            a.plants[i].entry != b.plants[i].entry)
            return false;
    return true;
}

TEST_F(ZonesTest, PlantsDoNotDependOnTheOrderOfQueries) {
    const TerrainScope terrain(ground.Load(0, MAP_FOR_BLOAT));
    ZoneData data;
    ASSERT_TRUE(ZoneDataRead(MakeReader(MakeWoods().WriteStripped()), MakeWoodNames(), &data));
    ZoneField large(MAP_RECT, data, {0, 64, 64, 32, 32}), small(MAP_RECT, data, {0, 3, 3, 3, 3});
    large.SetTerrain(terrain), small.SetTerrain(terrain);
    TestRandom random;
    u32 plants = 0, atNegative = 0;
    for (u32 i = 0; i < 6000; ++i) {
        const u32 level = 1 + random.Below(4);
        const i32 side = 64 >> level;
        const Coord2i coord = {static_cast<i32>(random.Below(static_cast<u32>(side))) - side / 2,
                               static_cast<i32>(random.Below(static_cast<u32>(side))) - side / 2};
        const ZoneCell & cell = large.GetOrGenerateCell(level, coord);
        ASSERT_TRUE(IsSame(cell, small.GetOrGenerateCell(level, coord)))
            << level << " " << coord.x << " " << coord.y;
        plants += cell.count;
        if (coord.x < 0 && coord.y < 0) atNegative += cell.count;
    }
    EXPECT_GT(plants, 1000u);
    EXPECT_GT(atNegative, 100u);
}

TEST_F(ZonesTest, DefinitionsWithoutIdGetTheNextOne) {
    GrowthMaker woods = MakeWoods();
    for (u32 i = 0; i < 2; ++i) woods.kinds[i].id = 0, woods.areas[i].id = i + 1;
    ZoneData data;
    ASSERT_TRUE(ZoneDataRead(MakeReader(woods.WriteStripped()), MakeWoodNames(), &data));
    EXPECT_EQ(data.areas.Count(), 2u);
}

TEST_F(ZonesTest, PlantsFollowTheirPlacementRules) {
    const TerrainScope terrain(ground.Load(0, MAP_FOR_BLOAT));
    ZoneData data;
    ASSERT_TRUE(ZoneDataRead(MakeReader(MakeWoods().WriteStripped()), MakeWoodNames(), &data));
    ZonesLayer * zones =
        ZonesCreateFromData(MAP_RECT, 0, MakeReader(MakeWoods().WriteStripped()), MakeWoodNames());
    ASSERT_TRUE(zones);
    ZonesSetTerrain(zones, terrain);
    TArray<ZonePlacement> all, large, obstacles;
    ZonesGetPlacements(zones, 1, ZONES_ALL_PLANTS, &all);
    ZonesGetPlacements(zones, 1, ZONES_ONLY_OBSTACLES, &obstacles);
    ZonesGetPlacements(zones, 4, ZONES_ONLY_OBSTACLES, &large);
    ASSERT_GT(large.Count(), 5u);
    EXPECT_EQ(all.Count(), obstacles.Count());
    std::set<std::pair<f32, f32>> positions;
    for (const ZonePlacement & each : all) {
        const Coord2f point = {each.position.x, each.position.y};
        EXPECT_TRUE(positions.insert({point.x, point.y}).second);
        const bool isOak = std::u16string(each.file) == ModelFiles::ToPath(FILE_OAK);
        EXPECT_EQ(each.radius, each.scale * (isOak ? 14 : 6));
        const f32 radius = isOak ? 80 : 12;  // minimum
        EXPECT_TRUE(ZoneAreaContains(data, data.areas[0], {point, radius * 0.99f}) ||
                    ZoneAreaContains(data, data.areas[1], {point, radius * 0.99f}))
            << point.x << " " << point.y;
        EXPECT_FALSE(point.y < 3072 - 20 * 96 && point.y > 3072 - 39 * 96) << "on the road";
        EXPECT_LT(each.position.z, 0) << "in the water";
        if (!isOak)
            for (const ZonePlacement & oak : large)
                EXPECT_GE(std::hypot(point.x - oak.position.x, point.y - oak.position.y), 60 + 12);
    }
    for (const ZonePlacement & oak : large) {
        EXPECT_GE(oak.scale, 0.7f);
        EXPECT_LE(oak.scale, 1.3f);
    }
    ZonesDestroy(zones);
}

TEST_F(ZonesTest, DamagedFilesAreRejected) {
    const MapFileNames names = MakeWoodNames();
    const std::vector<u8> complete = MakeWoods().WriteStripped();
    const auto isGood = [&](const std::vector<u8> & bytes, const MapFileNames & list) {
        ZoneData data;
        return ZoneDataRead(MakeReader(bytes), list, &data);
    };
    ASSERT_TRUE(isGood(complete, names));
    for (usize bytes = 0; bytes < complete.size(); ++bytes)
        EXPECT_FALSE(isGood({complete.begin(), complete.begin() + static_cast<i64>(bytes)}, names)) << bytes;
    EXPECT_FALSE(isGood(complete, MakeMapNames({FILE_OAK}))) << "fewer files than plants";
    const auto isRejectedAfter = [&](const auto & change) {
        GrowthMaker maker = MakeWoods();
        change(&maker);
        return !isGood(maker.WriteStripped(), names);
    };
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->kinds[1].id = 7; }));
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->kinds[0].plants[0].pattern = 5; }));
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->kinds[0].plants[0].radius = NAN; }));
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->areas[0].corners[1].x = INFINITY; }));
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->areas[0].corners.resize(2); }));
    EXPECT_TRUE(isRejectedAfter([](GrowthMaker * maker) { maker->covers = {6}; }));
    EXPECT_FALSE(isRejectedAfter([](GrowthMaker * maker) { maker->areas[0].id = 1234; }))
        << "nothing grows there";
    EXPECT_FALSE(isRejectedAfter([](GrowthMaker * maker) { maker->areas.resize(20000, maker->areas[0]); }));
}

FUZZ_TARGET(ZonesRead) {
    std::vector<u8> file = MakeWoods().WriteStripped();
    for (MsReader patches(data, static_cast<u32>(bytes)); patches.RemainingBytes() >= 3;) {
        const u32 offset = patches.Get<u16>();
        file[offset % file.size()] = patches.Get<u8>();
    }
    ZoneData zones;
    if (!ZoneDataRead(MakeReader(file), MakeWoodNames(), &zones)) return;
    for (const ZoneArea & area : zones.areas) {
        ZoneAreaGetCoverage(zones, area, {0, 0, 96, 96});
        ZoneAreaContains(zones, area, {{50, 50}, 10});
    }
}

// --- Rendering --------------------------------------------------------------------------------------

class ZonesViewTest : public MapTest {
protected:
    void SetUp() override {
        MapTest::SetUp();
        WriteTexture(TEXTURE_BARK, [](u32, u32) { return 0xFF705030; });
        WriteTexture(TEXTURE_GRASS, [](u32 x, u32 y) {
            return x % 16 < 3 + y / 8 ? 0xFF000000 | (40 + y) << 16 | (210 - y) << 8 | 30 : 0x00408020;
        });
        Figure oak = MakeEmptyFigure();
        oak.file.textures.Add(TEXTURE_BARK);
        oak.Box({-12, -12, -160}, {12, 12, 0}, 0, 0, oak.Material(GR_TEXOP_LOAD, 0));
        oak.Box({-60, -60, -240}, {60, 60, -120}, 0, 0, 0);
        oak.file.shapes.Add({MDL_SHAPE_TRUNK, 14, 240});
        ModelFiles::Write(FILE_OAK, oak.Bytes());
        Figure bush = MakeEmptyFigure();
        bush.file.textures.Add(TEXTURE_BARK);
        bush.Box({-14, -14, -24}, {14, 14, 0}, 0, 0, bush.Material(GR_TEXOP_LOAD, 0));
        ModelFiles::Write(FILE_BUSH, bush.Bytes());
        Figure grass = MakeEmptyFigure();
        grass.file.textures.Add(TEXTURE_GRASS);
        grass.Cards(16, 26, grass.Material(GR_TEXOP_LOAD, 0));
        ModelFiles::Write(FILE_GRASS, grass.Bytes());
    }
    void LoadWoods(const GrowthMaker & woods, Coord2u tiles) {
        MapMaker maker;
        maker.ground = TerrainMaker(tiles);
        maker.params.rect = maker.ground.Rect();
        maker.ground.SetHeights(
            [](u32 x, u32 y) { return std::round(-120 - 40 * std::sin(f32(x) / 9) * std::cos(f32(y) / 7)); });
        maker.files[MAP_CHUNK_ZONES] = {FILE_OAK, FILE_OAK, FILE_BUSH, FILE_GRASS, FILE_BUSH, FILE_BUSH};
        maker.chunks[MAP_CHUNK_ZONES] = woods.WriteStripped();
        LoadMap(&maker);
    }
    std::vector<u32> CaptureView(const char * name, const Coord3f & eye, const Coord3f & target,
                                 f32 seconds) {
        MapTest::CaptureView(name, eye, target, seconds);
        return pixels;
    }
};

TEST_F(ZonesViewTest, GrassSways) {
    const Coord3f eye = {-900, -2100, -230}, target = {-500, -1200, -120};
    const auto countDifferences = [](const std::vector<u32> & a, const std::vector<u32> & b) {
        u32 count = 0;
        for (usize i = a.size() / 2; i < a.size(); ++i) count += a[i] != b[i];
        return count;
    };
    GrowthMaker woods = MakeWoods();
    woods.covers = {3};
    LoadWoods(woods, {64, 64});
    const auto calm = CaptureView("zones", eye, target, 1);
    EXPECT_LT(countDifferences(calm, CaptureView("zones", eye, target, 0.5f)), 200u)
        << "without wind it stands still";
    MapGetRecord()->environment->effectiveGlobal.windStrength = 800;  // a turn takes 6.3 s
    const auto first = CaptureView("zones", eye, target, 1),
               second = CaptureView("zones_later", eye, target, 1);
    u32 green = 0;
    for (usize i = first.size() / 2; i < first.size(); ++i) {
        const u32 pixel = first[i];
        green += (pixel >> 8 & 0xFF) > 2 * (pixel >> 16 & 0xFF) && (pixel >> 8 & 0xFF) > 90;
    }
    EXPECT_GT(green, 500u);
    EXPECT_GT(countDifferences(first, second), 500u);
    CaptureView("zones_above", {-2500, -3800, -1900}, {0, 0, 0}, 0.5f);
    CaptureView("zones_flown", {2500, 3000, -400}, {0, 0, 0}, 0.5f);
    EXPECT_EQ(CaptureView("zones", eye, target, 0.1f).size(), first.size()) << "and back";
}

// More trees than the obstacle grid can store.
TEST_F(ZonesViewTest, LargeForestCanBeLoaded) {
    constexpr Coord2u TILES = {448, 448};
    const Rect2f rect = TerrainMaker(TILES).Rect();
    const GrowthMaker woods = {
        .kinds = {{7, {{30, 9, 0, 4, 0, {0}}}}},
        .areas = {{7, 3, {{rect.x0, rect.y0}, {rect.x0, rect.y1}, {rect.x1, rect.y1}, {rect.x1, rect.y0}}}}};
    LoadWoods(woods, TILES);
    EXPECT_EQ(MapGetRect(), rect) << "and not the empty map that stands for one which is refused";
    EXPECT_EQ(MapGetRecord()->path->obstacles.obstacles.Count(), 0xFFFFu);
}
