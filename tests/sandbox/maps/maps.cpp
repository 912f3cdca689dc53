// The sandbox's maps, as a client prepares and shows them. Look at build/pictures/map_*.png.
#include "base/rtl/owner.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/objects/deck.h"
#include "testlib/contenttest.h"
#include <algorithm>
#include <set>

class MapTest : public ContentTest {
protected:
    MapTest() : ContentTest({1280, 720}) {}

    void LoadMap(u32 file) {
        HandleOwner<HFile> stored(FileOpenId(file, FILE_OPEN_READ));
        u32 bytes;
        const void * data = FileLock(stored, &bytes);
        ASSERT_TRUE(MapBloatFile(file, bytes, data, nullptr, nullptr, 0));
        FileUnlock(stored, data);
        ASSERT_TRUE(MapCreate(ToPath(file).c_str()));
        // No walkable ground near the edges: the camera behind the player must not leave the map.
        constexpr f32 CAMERA_DISTANCE = 900;
        const Rect2f map = MapGetRect();
        for (f32 x = map.x0 + CAMERA_DISTANCE; x < map.x1 - CAMERA_DISTANCE; x += CAMERA_DISTANCE / 9)
            for (const f32 y : {map.y0 + CAMERA_DISTANCE, map.y1 - CAMERA_DISTANCE}) {
                EXPECT_FALSE(MapIsOnPath({x, y})) << x << " " << y;
                EXPECT_FALSE(MapIsOnPath({y, x})) << y << " " << x;
            }
    }
    void TearDown() override {
        MapDestroy();
        ContentTest::TearDown();
    }
    // height: above the ground, or above the water.
    Coord3f AboveGround(f32 x, f32 y, f32 height) {
        return {x, y, std::min(MapGetAltitude({x, y}, 0), 0.0f) - height};
    }
    void RenderMap(const char * name, const Coord3f & eye, const Coord3f & target) {
        constexpr u32 FRAMES = 14;  // props and textures appear over some frames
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
            MapRenderReflection(0.05f);
            MapRender(0.05f, &renderables, nullptr, &isCleared, &color);
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, color | 0xFF000000);
            GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
            if (i == FRAMES - 1) Capture(name);
            GrDeviceEndFrame(device);
        }
    }
};

TEST_F(MapTest, TownLooksTheSameAfterReload) {
    const auto measureGateBrightness = [this] {
        RenderMap("map_town_gate", AboveGround(0, 700, 110), AboveGround(0, 2400, 80));
        return PixelAt(0.5f, 0.9f) >> 16 & 0xFF;
    };
    LoadMap(MAP_TOWN);
    const u32 brightness = measureGateBrightness();
    MapDestroy();
    LoadMap(MAP_TOWN);
    RenderMap("map_town_square", AboveGround(0, -700, 150), AboveGround(0, 300, 20));
    RenderMap("map_town_above", AboveGround(-2300, -2600, 1900), AboveGround(0, 0, 0));
    RenderMap("map_town_quay", AboveGround(-700, -2100, 300), AboveGround(100, 0, 60));
    EXPECT_NEAR(measureGateBrightness(), brightness, 3) << "other lanterns light the street";
    for (const TownPlace & place : DEFAULT_TOWN_PLACES)
        EXPECT_TRUE(MapIsOnPath({place.point.x, place.point.y})) << place.point.x << " " << place.point.y;
    constexpr Coord2f BUSH = {-558, 599};
    EXPECT_FALSE(MapIsOnPath({BUSH.x, BUSH.y})) << "townspeople can stand inside a bush";
}

TEST_F(MapTest, RendersOtherTowns) {
    const struct {
        u32 file;
        const char * name;
        Coord2f overviewCamera;
    } TOWNS[] = {{MAP_AMBER, "amber", {-1500, -2900}},       {MAP_TARN, "tarn", {-1900, -2300}},
                 {MAP_HERON, "heron", {-1300, -2100}},       {MAP_TIDETURN, "tideturn", {-1300, -1700}},
                 {MAP_REEDGATE, "reedgate", {-1200, -1900}}, {MAP_FELLS, "fells", {-1500, -9000}},
                 {MAP_CURLEW, "curlew", {-1500, -2400}},     {MAP_DOWNS, "downs", {-1500, -9400}}};
    for (const auto & [file, name, overviewCamera] : TOWNS) {
        LoadMap(file);
        const Coord2f start = TownGetPlace(file, PLACE_ARRIVAL).point;
        RenderMap(("map_" + std::string(name)).c_str(), AboveGround(start.x, start.y - 260, 130),
                  AboveGround(start.x, start.y + 500, 90));
        RenderMap(("map_" + std::string(name) + "_above").c_str(),
                  AboveGround(overviewCamera.x, overviewCamera.y, 1200),
                  AboveGround(start.x, start.y + 600, 0));
        MapDestroy();
    }
}

TEST_F(MapTest, GroundStaysBelowPlanksOfDeck) {
    LoadMap(MAP_HERON);
    for (f32 x = -384; x <= 384; x += MAP_TILE_SIZE)
        for (f32 y = -768; y <= 576; y += MAP_TILE_SIZE)
            if (IsOnDeck(x, y)) EXPECT_NEAR(MapGetAltitude({x, y}), -DECK_HEIGHT, 0.2f) << x << " " << y;
}

TEST_F(MapTest, ClosedTownGateBlocksPathAndSight) {
    constexpr f32 MAX_LENGTH = 100000;
    LoadMap(MAP_TOWN);
    const MapPos inside = {0, TOWN_WALL_Y - 200}, outside = {0, TOWN_WALL_Y + 200};
    const Coord3f eye = AboveGround(inside.x, inside.y, 50), target = AboveGround(outside.x, outside.y, 50);
    for (const bool isOpen : {true, false, true}) {
        f32 fraction = 1;
        MapSetPropPlaneEnabled(TOWN_GATE, 0, isOpen);
        MapSetSightState(TOWN_GATE, isOpen ? 2 : 1);
        EXPECT_EQ(MapQueryPathLength(inside, outside, MAX_LENGTH) < 420, isOpen);
        EXPECT_NE(MapQueryLineOfSight(eye, target, 0, &fraction), isOpen);
    }
    MapSetPropAnimation(TOWN_GATE, AV_SEQ_GADGET_IDLE, MODEL_PLAY_ONCE);
    RenderMap("map_town_gate_shut", AboveGround(0, 700, 110), AboveGround(0, 2400, 80));
}

TEST_F(MapTest, NightAndFireworksEnd) {
    LoadMap(MAP_TOWN);
    const auto measureSkyBrightness = [this](const char * name) {
        RenderMap(name, AboveGround(600, -1000, 200), AboveGround(0, 0, 260));
        u32 brightness = 0;
        for (u32 i = 0; i < 16; ++i) brightness += PixelAt(static_cast<f32>(i) / 16, 0.05f) >> 8 & 0xFF;
        return brightness / 16;
    };
    const u32 day = measureSkyBrightness("map_town_sea");
    MapEnvFade(MAP_WEATHER_DEFAULT, MAP_WEATHER_DUSK, 0);
    EXPECT_LT(measureSkyBrightness("map_town_dusk"), day / 3);
    MapEnvFade(MAP_WEATHER_DEFAULT, MAP_WEATHER_DAY, 0);
    EXPECT_NEAR(measureSkyBrightness("map_town_day"), day, 12);

    const std::u16string files[] = {ToPath(SPARK_FLASH), ToPath(SPARK_BALL), ToPath(SPARK_SMOKE),
                                    ToPath(SPARK_STAR), ToPath(SKY_NIGHT)};
    MapFireworksStart({{files[0].c_str(), files[1].c_str(), files[2].c_str(), files[3].c_str()},
                       nullptr,
                       0,
                       files[4].c_str()});
    RenderMap("map_town_fireworks", AboveGround(0, 900, 200), AboveGround(0, -1300, 500));
    MapFireworksStop();
    EXPECT_NEAR(measureSkyBrightness("map_town_day"), day, 12);
}

TEST_F(MapTest, WildsHaveBridgeMarshAndSurfaces) {
    LoadMap(MAP_WILDS);
    // The path leads across the bridge.
    MapPos path[16];
    u32 count = 0;
    MapQueryPath({0, -2300}, {0, -1700}, 5000, 16, &count, path);
    ASSERT_GT(count, 0u);
    EXPECT_NEAR(path[count - 1].y, -1700, 1);
    EXPECT_LT(MapQueryPathLength({0, -2300}, {0, -1700}, 5000), 700);
    constexpr Coord2f ROAD_FROM = {150, -8200}, ROAD_TO = {-300, -6200};
    for (f32 fraction = 0; fraction < 1; fraction += 0.01f)
        for (const f32 side : {-45.0f, -30.0f, -15.0f, 0.0f, 15.0f, 30.0f, 45.0f}) {
            const MapPos onRoad = {ROAD_FROM.x + fraction * (ROAD_TO.x - ROAD_FROM.x) + side,
                                   ROAD_FROM.y + fraction * (ROAD_TO.y - ROAD_FROM.y)};
            EXPECT_TRUE(MapIsOnPath(onRoad))
                << "something stands in the road at " << onRoad.x << " " << onRoad.y;
        }
    RenderMap("map_wilds_road", AboveGround(0, -8900, 150), AboveGround(0, -6000, 60));
    RenderMap("map_wilds_way_home", AboveGround(300, -8300, 300), AboveGround(60, -9200, 0));
    RenderMap("map_wilds_bridge", AboveGround(-700, -2900, 260), AboveGround(100, -1900, 0));
    MapPos onDeck = {0, -2000};
    u32 plane = 0;
    Coord3f hit;
    ASSERT_TRUE(MapQueryRayHit(AboveGround(0, -2000, 400), {0, 0, 1}, &hit, &plane));
    onDeck.plane = plane;
    EXPECT_NE(plane, 0u);
    EXPECT_TRUE(MapIsOnPath(onDeck));
    EXPECT_NEAR(MapGetAltitude(onDeck), hit.z, 0.1f);
    EXPECT_LT(hit.z, MapGetAltitude({0, -2000}) - 100)
        << "the position is on the river bed, not on the bridge";
    EXPECT_EQ(MapQuerySurface(onDeck), 28u);
    RenderMap("map_wilds_woods", AboveGround(-5200, -5600, 160), AboveGround(-5600, -6500, 40));
    RenderMap("map_wilds_stones", AboveGround(5330, 2720, 90), AboveGround(5376, 3072, 60));
    RenderMap("map_wilds_lake", AboveGround(5200, -5400, 420), AboveGround(8300, -5600, 0));
    RenderMap("map_wilds_wet", AboveGround(6100, -4700, 90), AboveGround(6500, -5900, 0));
    const auto brightness = [&](f32 x, f32 y) { return PixelAt(x / 1280, y / 720) >> 8 & 0xFF; };
    EXPECT_GT(3 * brightness(60, 645), 2 * brightness(60, 625))
        << "a dark edge: the water reflects the ground below it";
    RenderMap("map_wilds_marsh", AboveGround(5790, -5700, 60), AboveGround(5750, -5560, 41));
    u32 blue = 0;
    for (f32 x = 0.4f; x < 0.6f; x += 0.003f) blue = std::max(blue, PixelAt(x, 0.5f) & 0xFF);
    EXPECT_GT(blue, 230u) << "the lamp in the reeds is missing";
    const u32 sky = PixelAt(0.8f, 0.05f) & 0xFF;
    for (const u32 day : MAP_DAYTIME_WEATHERS) MapEnvFade(day, MAP_WEATHER_DUSK, 0);
    RenderMap("map_wilds_marsh_dusk", AboveGround(5790, -5700, 60), AboveGround(5750, -5560, 41));
    EXPECT_LT(PixelAt(0.8f, 0.05f) & 0xFF, sky / 2) << "the marsh stays bright at night";
    for (const u32 day : MAP_DAYTIME_WEATHERS) MapEnvFade(day, MAP_WEATHER_DAY, 0);
    RenderMap("map_wilds_above", AboveGround(-9000, -11000, 5200), AboveGround(0, 0, 0));
    RenderMap("map_wilds_ash", AboveGround(-5500, 2500, 150), AboveGround(-6250, 2760, 20));
    RenderMap("map_wilds_snow", AboveGround(300, -13300, 90), AboveGround(480, -13700, 20));
    RenderMap("map_wilds_snow_far", AboveGround(-300, 8400, 300), AboveGround(-960, 12960, 200));

    constexpr f32 STEP = 300;
    std::set<u32> surfaces;  // of walkable ground
    const Rect2f map = MapGetRect();
    for (f32 x = map.x0; x < map.x1; x += STEP)
        for (f32 y = map.y0; y < map.y1; y += STEP)
            if (MapIsOnPath({x, y})) surfaces.insert(MapQuerySurface({x, y}));
    for (const u32 surface : {4, 24, 44, 48})
        EXPECT_TRUE(surfaces.contains(surface)) << "no walkable ground has surface " << surface;
}
