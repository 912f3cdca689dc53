// The sandbox's maps, as a client prepares and shows them. Look at build/pictures/map_*.png.
#include "base/rtl/owner.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/content/maps/townthings.h"
#include "testlib/contentstage.h"
#include <algorithm>
#include <set>

class Maps : public ContentTest {
protected:
    Maps() : ContentTest({1280, 720}) {}

    void Enter(u32 file) {
        HandleOwner<HFile> stored(FileOpenId(file, FILE_OPEN_READ));
        u32 bytes;
        const void * data = FileLock(stored, &bytes);
        ASSERT_TRUE(MapBloatFile(file, bytes, data, nullptr, nullptr, 0));
        FileUnlock(stored, data);
        ASSERT_TRUE(MapCreate(PathOf(file).c_str(), nullptr, 0));
        // The eye behind him is never beside the world.
        constexpr f32 SEEN = 900;
        const Rect2f map = MapGetRect();
        for (f32 x = map.x0 + SEEN; x < map.x1 - SEEN; x += SEEN / 9)
            for (const f32 y : {map.y0 + SEEN, map.y1 - SEEN}) {
                EXPECT_FALSE(MapIsOnPath({x, y})) << x << " " << y;
                EXPECT_FALSE(MapIsOnPath({y, x})) << y << " " << x;
            }
    }
    void TearDown() override {
        MapDestroy();
        ContentTest::TearDown();
    }
    // Places as people say them: heights count from the ground or the water below.
    using ContentTest::At;
    Coord3f At(f32 x, f32 y, f32 height) {
        return {x, y, std::min(MapGetAltitude({x, y}, 0), 0.0f) - height};
    }
    void See(const char * name, const Coord3f & eye, const Coord3f & target) {
        constexpr u32 FRAMES = 14;  // until all is there
        for (u32 i = 0; i < FRAMES; ++i) {
            Coord3f direction;
            bool isCleared = false;
            u32 color = 0xFF9AA6B4;
            GrTransformIdentity(GR_TRANSFORM_CAMERA);
            GrTransformPerspectiveDevice(GR_TRANSFORM_CAMERA, 0.9f, 48000, GR_PERSPECTIVE_VERTICAL);
            GrTransformIdentity(GR_TRANSFORM_VIEW);
            GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
            ModelViewSet(eye, MathNormalizeCopy(target - eye));
            MapUpdate(0.2f, eye, target, {0, 0, -1}, &direction);
            renderables.Clear();
            MapRenderReflection(0.05f, 0, nullptr);
            MapRender(0.05f, &renderables, nullptr, &isCleared, &color);
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, color | 0xFF000000);
            GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
            if (i == FRAMES - 1) Capture(name);
            GrDeviceEndFrame(device);
        }
    }
};

TEST_F(Maps, Town) {
    const auto lightAtGate = [this] {
        See("map_town_gate", At(0, 700, 110), At(0, 2400, 80));
        return At(0.5f, 0.9f) >> 16 & 0xFF;
    };
    Enter(MAP_TOWN);
    const u32 light = lightAtGate();
    MapDestroy();
    Enter(MAP_TOWN);
    See("map_town_square", At(0, -700, 150), At(0, 300, 20));
    See("map_town_above", At(-2300, -2600, 1900), At(0, 0, 0));
    See("map_town_quay", At(-700, -2100, 300), At(100, 0, 60));
    EXPECT_NEAR(lightAtGate(), light, 3) << "whichever way one comes, the same lanterns light the street";
    for (const TownPlace & place : DEFAULT_TOWN_PLACES)
        EXPECT_TRUE(MapIsOnPath({place.point.x, place.point.y})) << place.point.x << " " << place.point.y;
}

TEST_F(Maps, EachPlaceIsItself) {
    const struct {
        u32 file;
        const char * name;
        Coord2f from;  // above
    } PLACES[] = {{MAP_AMBER, "amber", {-1500, -2900}},       {MAP_TARN, "tarn", {-1900, -2300}},
                  {MAP_HERON, "heron", {-1300, -2100}},       {MAP_TIDETURN, "tideturn", {-1300, -1700}},
                  {MAP_REEDGATE, "reedgate", {-1200, -1900}}, {MAP_FELLS, "fells", {-1500, -9000}}};
    for (const auto & [file, name, from] : PLACES) {
        Enter(file);
        const Coord2f start = TownGetPlace(file, PLACE_ARRIVAL).point;
        See(("map_" + std::string(name)).c_str(), At(start.x, start.y - 260, 130),
            At(start.x, start.y + 500, 90));
        See(("map_" + std::string(name) + "_above").c_str(), At(from.x, from.y, 1200),
            At(start.x, start.y + 600, 0));
        MapDestroy();
    }
}

TEST_F(Maps, TheTownsGateKeepsPeopleOut) {
    constexpr f32 FAR = 100000;
    Enter(MAP_TOWN);
    const MapPos inside = {0, TOWN_WALL_Y - 200}, outside = {0, TOWN_WALL_Y + 200};
    const Coord3f eye = At(inside.x, inside.y, 50), target = At(outside.x, outside.y, 50);
    for (const bool isOpen : {true, false, true}) {
        f32 fraction = 1;
        MapSetPropPlaneEnabled(TOWN_GATE, 0, isOpen);
        MapSetSightState(TOWN_GATE, isOpen ? 2 : 1);
        EXPECT_EQ(MapQueryPathLength(inside, outside, FAR, false) < 420, isOpen);
        EXPECT_NE(MapQueryLineOfSight(eye, target, 0, &fraction), isOpen);
    }
    MapSetPropAnimation(TOWN_GATE, AV_SEQ_GADGET_IDLE, MODEL_PLAY_ONCE);
    See("map_town_gate_shut", At(0, 700, 110), At(0, 2400, 80));
}

TEST_F(Maps, NightComesAndGoes) {
    Enter(MAP_TOWN);
    const auto look = [this](const char * name) {
        See(name, At(600, -1000, 200), At(0, 0, 260));
        u32 light = 0;  // of the sky
        for (u32 i = 0; i < 16; ++i) light += At(static_cast<f32>(i) / 16, 0.05f) >> 8 & 0xFF;
        return light / 16;
    };
    const u32 day = look("map_town_sea");
    MapEnvFade(MAP_WEATHER_DEFAULT, MAP_WEATHER_DUSK, 0);
    EXPECT_LT(look("map_town_dusk"), day / 3);
    MapEnvFade(MAP_WEATHER_DEFAULT, MAP_WEATHER_DAY, 0);
    EXPECT_NEAR(look("map_town_day"), day, 12);

    const std::u16string files[] = {PathOf(SPARK_FLASH), PathOf(SPARK_BALL), PathOf(SPARK_SMOKE),
                                    PathOf(SPARK_STAR), PathOf(SKY_NIGHT)};
    MapFireworksStart({{files[0].c_str(), files[1].c_str(), files[2].c_str(), files[3].c_str()},
                       nullptr,
                       0,
                       files[4].c_str()});
    See("map_town_fireworks", At(0, 900, 200), At(0, -1300, 500));
    MapFireworksStop();
    EXPECT_NEAR(look("map_town_day"), day, 12);
}

TEST_F(Maps, Wilds) {
    Enter(MAP_WILDS);
    // Over the bridge, on its deck
    MapPos way[16];
    u32 count = 0;
    MapQueryPath({0, -2300}, {0, -1700}, 5000, 16, &count, way);
    ASSERT_GT(count, 0u);
    EXPECT_NEAR(way[count - 1].y, -1700, 1);
    EXPECT_LT(MapQueryPathLength({0, -2300}, {0, -1700}, 5000, false), 700);
    See("map_wilds_road", At(0, -8900, 150), At(0, -6000, 60));
    See("map_wilds_way_home", At(300, -8300, 300), At(60, -9200, 0));
    See("map_wilds_bridge", At(-700, -2900, 260), At(100, -1900, 0));
    MapPos onDeck = {0, -2000};
    u32 plane = 0;
    Coord3f hit;
    ASSERT_TRUE(MapQueryRayHit(At(0, -2000, 400), {0, 0, 1}, &hit, &plane));
    onDeck.plane = plane;
    EXPECT_NE(plane, 0u);
    EXPECT_TRUE(MapIsOnPath(onDeck));
    EXPECT_NEAR(MapGetAltitude(onDeck), hit.z, 0.1f);
    EXPECT_LT(hit.z, MapGetAltitude({0, -2000}) - 100) << "high above the river's bed";
    EXPECT_EQ(MapQuerySurface(onDeck), 28u);
    See("map_wilds_woods", At(-5200, -5600, 160), At(-5600, -6500, 40));
    See("map_wilds_stones", At(5330, 2720, 90), At(5376, 3072, 60));
    See("map_wilds_lake", At(5200, -5400, 420), At(8300, -5600, 0));
    See("map_wilds_wet", At(6100, -4700, 90), At(6500, -5900, 0));
    const auto light = [&](f32 x, f32 y) { return At(x / 1280, y / 720) >> 8 & 0xFF; };
    EXPECT_GT(3 * light(60, 645), 2 * light(60, 625)) << "no dark rim: the ground below it is not mirrored";
    See("map_wilds_marsh", At(5790, -5700, 60), At(5750, -5560, 41));
    u32 blue = 0;
    for (f32 x = 0.4f; x < 0.6f; x += 0.003f) blue = std::max(blue, At(x, 0.5f) & 0xFF);
    EXPECT_GT(blue, 230u) << "a lamp hangs in the reeds";
    const u32 sky = At(0.8f, 0.05f) & 0xFF;
    for (const u32 day : MAP_DAYTIME_WEATHERS) MapEnvFade(day, MAP_WEATHER_DUSK, 0);
    See("map_wilds_marsh_dusk", At(5790, -5700, 60), At(5750, -5560, 41));
    EXPECT_LT(At(0.8f, 0.05f) & 0xFF, sky / 2) << "night has come here, too";
    for (const u32 day : MAP_DAYTIME_WEATHERS) MapEnvFade(day, MAP_WEATHER_DAY, 0);
    See("map_wilds_above", At(-9000, -11000, 5200), At(0, 0, 0));
    See("map_wilds_ash", At(-5500, 2500, 150), At(-6250, 2760, 20));
    See("map_wilds_snow", At(300, -13300, 90), At(480, -13700, 20));
    See("map_wilds_snow_far", At(-300, 8400, 300), At(-960, 12960, 200));

    constexpr f32 STEP = 300;
    std::set<u32> surfaces;  // that somebody can walk on
    const Rect2f map = MapGetRect();
    for (f32 x = map.x0; x < map.x1; x += STEP)
        for (f32 y = map.y0; y < map.y1; y += STEP)
            if (MapIsOnPath({x, y})) surfaces.insert(MapQuerySurface({x, y}));
    for (const u32 surface : {4, 24, 44, 48})
        EXPECT_TRUE(surfaces.contains(surface)) << "nobody sees the puffs of steps on " << surface;
}
