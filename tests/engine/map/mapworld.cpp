// Loads and renders a map on the real device.
#include "base/rtl/handle.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "props/propmaker.h"
#include "terrain/stage.h"
#include "testlib/logcapture.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

constexpr u32 MAP_FILE = 4711;

class MapWorldTest : public TerrainTest {
protected:
    MapWorldTest() : m_path(ModelFiles::ToPath(MAP_FILE)) {}
    void TearDown() override {
        if (MapIsCreated()) MapDestroy();
        TerrainTest::TearDown();
    }
    static void WriteStream(u32 stream, const std::vector<u8> & bytes) {
        const HandleOwner<HFile> file = FileOpenArchiveId(nullptr, MAP_FILE, stream, FILE_OPEN_WRITE);
        ASSERT_TRUE(file && FileWrite(file, bytes.data(), static_cast<u32>(bytes.size())));
    }
    static std::vector<u8> ReadStream(u32 stream) {
        const HandleOwner<HFile> file = FileOpenArchiveId(nullptr, MAP_FILE, stream, FILE_OPEN_READ);
        u32 bytes = 0;
        const auto * data = file ? static_cast<const u8 *>(FileLock(file, &bytes)) : nullptr;
        const std::vector<u8> content(data, data + bytes);
        if (data) FileUnlock(file, data);
        return content;
    }
    void CaptureView(const char * name, const Coord3f & eye, const Coord3f & target) {
        PointCamera(eye, target);
        for (u32 i = 0; i < 4; ++i) {
            TArray<HGrModel> models;
            Coord3f direction;
            bool isCleared;
            u32 color;
            MapUpdate(0.25f, eye, target, {0, 0, -1}, &direction);
            MapRenderReflection(0.25f);
            MapRender(0.25f, &models, nullptr, &isCleared, &color);
            files->disk.Run();
            GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF9DB8D8);
            GrDeviceDrawModels(device, models.Count(), models.Data(), 0);
            if (i == 3) Capture(name);
            GrDeviceEndFrame(device);
        }
    }

    std::u16string m_path;
};

TEST_F(MapWorldTest, DownloadedMapIsConvertedOnceAndAgainIfDamaged) {
    LogCapture log;
    MapMaker maker;
    maker.tiles = {500, 501, 502, 503};
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    WriteStream(0, maker.Make(m_path.c_str()));
    f32 progress = 0;
    ASSERT_TRUE(MapCreate(
        m_path.c_str(), [](uptr user, f32 fraction) { *reinterpret_cast<f32 *>(user) = fraction; },
        reinterpret_cast<uptr>(&progress)));
    EXPECT_NEAR(progress, 1, 1e-4f);
    EXPECT_THAT(log.Take(), Not(HasSubstr("failed")));
    const std::vector<u8> prepared = ReadStream(1);
    EXPECT_FALSE(prepared.empty());
    MapSetId(5);
    CaptureView("map_world", {-800, -2400, -900}, {900, 1400, 0});

    EXPECT_NEAR(MapGetAltitude({-1000, -1000}), maker.ground.data.heights.At(21, 42), 8);
    EXPECT_TRUE(MapIsOnPath({-1000, -1000}));
    EXPECT_FALSE(MapIsOnPath({768, 1152})) << "a pond";

    ASSERT_TRUE(MapCreate(m_path.c_str()));
    EXPECT_EQ(log.Take(), "") << "it was prepared already";
    EXPECT_EQ(MapGetId(), 0u);

    std::vector<u8> broken = prepared;
    for (u32 i = 8; i < 60; ++i) broken[i] ^= 0x5A;
    WriteStream(1, broken);
    ASSERT_TRUE(MapCreate(m_path.c_str()));
    EXPECT_THAT(log.Take(), HasSubstr("Attempting to re-bloat"));
    EXPECT_EQ(ReadStream(1), prepared);
    EXPECT_TRUE(MapIsOnPath({-1000, -1000}));

    WriteStream(1, broken);
    WriteStream(0, broken);
    ASSERT_TRUE(MapCreate(m_path.c_str()));
    EXPECT_THAT(log.Take(), HasSubstr("Creating default map"));
    EXPECT_EQ(MapGetRect(), (Rect2f{-3072, -3072, 3072, 3072}));
    EXPECT_FALSE(MapIsOnPath({-1000, -1000}));
    CaptureView("map_default", {-800, -2400, -900}, {900, 1400, 0});
}

TEST_F(MapWorldTest, MapIsConvertedAgainWhenItsModelsChange) {
    constexpr u32 HOUSE = 700;
    const auto build = [](f32 half) {
        Figure house = MakeEmptyFigure();
        for (const Coord3f & position :
             {Coord3f{half, half, 0}, {-half, half, 0}, {-half, -half, 0}, {half, -half, 0}})
            house.file.outline.Add({0, 0, 0, 0, position});
        house.file.outline.Add({0, MDL_OUTLINE_LOOP_END, 0, 0, {half, half, 0}});
        ModelFiles::Write(HOUSE, house.Bytes());
    };
    LogCapture log;
    MapMaker maker;
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    maker.tiles = {500, 501, 502, 503};
    PropMaker props;
    props.props = {{0, {-500, -1000, 0}}};
    maker.chunks[MAP_CHUNK_PROPS] = props.WriteStripped();
    maker.files[MAP_CHUNK_PROPS] = {HOUSE};
    WriteStream(0, maker.Make(m_path.c_str()));
    for (const f32 half : {0.0f, 100.0f, 200.0f}) {
        SCOPED_TRACE(half);
        if (half > 0) build(half);
        ASSERT_TRUE(MapCreate(m_path.c_str()));
        EXPECT_EQ(MapIsOnPath({-500, -1000}), half < 50);
        EXPECT_EQ(MapIsOnPath({-500, -1150}), half < 150);
        log.Take();
        ASSERT_TRUE(MapCreate(m_path.c_str()));
        EXPECT_EQ(log.Take(), "") << "it was prepared already";
    }
}

TEST_F(MapWorldTest, OverlaysFollowTheTerrain) {
    constexpr Coord2u DIMS = {64, 64};
    MapMaker maker;
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    maker.tiles = {500, 501, 502, 503};
    WriteStream(0, maker.Make(m_path.c_str()));
    ASSERT_TRUE(MapCreate(m_path.c_str()));

    const ImgBits ring = GrImageAlloc(GR_FORMAT_ARGB8888, DIMS, 1, nullptr);
    for (u32 i = 0; i < DIMS.x * DIMS.y; ++i) {
        const f32 x = f32(i % DIMS.x) - 31.5f, y = f32(i / DIMS.x) - 31.5f, r = std::hypot(x, y);
        const bool isPointer = x > -3 && x < 3 && y > 0;  // asymmetric, to show the direction
        MemStore(ring[0] + 4 * i, r < 30 && (r > 24 || isPointer) ? 0xFFFFFFFFu : 0u);
    }
    const HandleOwner<HGrTexture> texture = GrTextureCreate(ring, GR_FORMAT_ARGB8888, DIMS, 1, 0);
    GrImageFree(ring);
    const HGrTexture textures[] = {texture};
    const u32 tinted = MAP_OVERLAY_TINTED;
    HMapOverlay circles[3];
    for (u32 i = 0; i < 3; ++i) {
        circles[i] = MapOverlayCreate(150 + 60 * static_cast<f32>(i), 1, textures, &tinted);
        MapOverlaySetColor(circles[i], i == 0 ? 0xFFFF4040 : i == 1 ? 0xFF40FF40 : 0xFF4040FF);
        const f32 angle = static_cast<f32>(i) * 1.0472f;
        MapOverlaySetPosition(circles[i], {-900 + 600 * static_cast<f32>(i), -1000},
                              {std::sin(angle), std::cos(angle)});
    }
    const HMapOverlay square = MapOverlayCreateRect({-100, -300, 100, 300}, 1, textures, &tinted);
    MapOverlaySetPosition(square, {0, -300}, {0.7071f, 0.7071f});
    CaptureView("map_overlays", {-200, -2400, -1500}, {0, -500, -100});
    EXPECT_NE(PixelAt(0.5f, 0.5f), 0u);

    const u32 handles = HandleCount();
    for (u32 i = 0; i < 3; ++i) MapOverlaySetLayerTexture(circles[0], 0, texture);
    EXPECT_EQ(HandleCount(), handles) << "the previous material is kept";
    MapOverlayHide(circles[0]);
    MapOverlaySetParams(circles[1], 0, nullptr);
    EXPECT_VERIFY(MapOverlaySetLayerTexture(circles[1], 7, texture));
    const HandleOwner<HGrTexture> again = MapOverlayGetLayerTexture(circles[1], 0);
    EXPECT_TRUE(again);
    MapDestroy();
    MapOverlaySetColor(circles[2], 0xFFFFFFFF);  // the map is destroyed, but the handles are still open
    MapOverlaySetPosition(circles[2], {1, 2}, {0, 1});
    for (const HMapOverlay each : circles) HandleClose(each);
    HandleClose(square);
}

// All terrain that a simple ray cast reaches must be marked as visible, from any position of the eye.
TEST_F(MapWorldTest, VisibilityGridContainsAllVisibleTerrain) {
    TestRandom random;
    MapMaker maker;
    maker.ground.SetHeights(
        [](u32 x, u32 y) { return std::round(-600 - 550 * std::sin(f32(x) / 6) * std::cos(f32(y) / 7)); });
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    maker.tiles = {500, 501, 502, 503};
    WriteStream(0, maker.Make(m_path.c_str()));
    ASSERT_TRUE(MapCreate(m_path.c_str()));
    u32 visible = 0, hidden = 0;
    for (u32 i = 0; i < 60; ++i) {
        const bool isOutside = i % 5 == 0;
        const f32 range = isOutside ? 9000 : i % 5 == 1 ? 6142 : 5000;
        const Coord2f position = {range * (random.Unit() - 0.5f), range * (random.Unit() - 0.5f)};
        const Coord3f eye = {position.x, position.y,
                             MapQueryTerrainAltitude({std::clamp(position.x, -3071.0f, 3071.0f),
                                                      std::clamp(position.y, -3071.0f, 3071.0f)}) -
                                 60 - 200 * random.Unit()};
        const f32 angle = 6.2831853f * random.Unit();
        const Coord3f target = {eye.x + 1000 * std::cos(angle), eye.y + 1000 * std::sin(angle), eye.z + 100};
        Coord3f direction;
        PointCamera(eye, target);
        MapUpdate(0, eye, target, {0, 0, -1}, &direction);
        MapUpdate(0, eye, target, {0, 0, -1}, &direction);  // the first update marks everything as visible
        if (std::max(std::abs(eye.x), std::abs(eye.y)) > 3072 + 192) {
            TArray<HGrModel> models;
            bool isCleared = false;
            u32 color;
            MapRender(0, &models, nullptr, &isCleared, &color);
            EXPECT_TRUE(isCleared) << "beside the map nothing else is painted";
        }
        const u32 * bits = MapVisGetBits(MAP_VIEW_NORMAL, 0);
        const auto first = MapVisGetFirstChunk();
        for (u32 n = 0; n < 500; ++n) {
            const Coord2f groundPoint = {6100 * (random.Unit() - 0.5f), 6100 * (random.Unit() - 0.5f)};
            const Coord3f point = {groundPoint.x, groundPoint.y,
                                   MapQueryTerrainAltitude(groundPoint, 1) - 20};
            const Coord3f toPoint = MathSub3(point, eye);
            const f32 ahead = MathDot3(MathNormalizeCopy({toPoint.x, toPoint.y, 0}),
                                       MathNormalizeCopy({direction.x, direction.y, 0}));
            if (ahead < 0.92f) continue;  // outside the view
            const u32 x = static_cast<u32>((groundPoint.x + 3072) / 192 - static_cast<f32>(first.x * 16));
            const u32 y = static_cast<u32>((3072 - groundPoint.y) / 192 - static_cast<f32>(first.y * 16));
            const bool isMarked = bits[y * MapVisWordsPerRow(0) + x / 32] & 1u << x % 32;
            f32 fraction;
            bool isFree = !MapQueryLineOfSight(eye, point, MAP_OBSTACLE_TERRAIN, &fraction);
            for (f32 t = 0; isOutside && isFree && t < 1;
                 t += 0.005f) {  // rays from below the terrain do not count
                const Coord3f on = MathLerp3(eye, point, t);
                if (std::max(std::abs(on.x), std::abs(on.y)) < 3072)
                    isFree = on.z < MapQueryTerrainAltitude({on.x, on.y});
            }
            if (isFree) {
                ++visible;
                ASSERT_TRUE(isMarked) << "eye " << eye.x << " " << eye.y << " " << eye.z << " point "
                                      << groundPoint.x << " " << groundPoint.y;
            }
            hidden += !isMarked;
        }
    }
    EXPECT_GT(visible, 500u);
    EXPECT_GT(hidden, 100u) << "hills hide something";
}

TEST_F(MapWorldTest, QueriesAcceptAnyPosition) {
    LogCapture log;
    MapMaker maker;
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    maker.tiles = {500, 501, 502, 503};
    WriteStream(0, maker.Make(m_path.c_str()));
    ASSERT_TRUE(MapCreate(m_path.c_str()));
    constexpr u32 MAX_POINTS = 64;
    MapPos points[MAX_POINTS];
    u32 count;

    // around the pond at (768, 1152), and past it
    const MapPos south = {768, -500}, north = {780, 2500};
    MapQueryPath(south, north, 1e5f, MAX_POINTS, &count, points);
    ASSERT_GE(count, 2u);
    EXPECT_TRUE(points[count - 1].x == north.x && points[count - 1].y == north.y);
    const f32 length = MapQueryPathLength(south, north, 1e5f);
    EXPECT_GT(length, 3100);
    EXPECT_LT(length, 4200);
    EXPECT_EQ(MapQueryPathLength(north, south, 1e5f), length);
    EXPECT_EQ(MapQueryPathLength(south, north, 100), 101);
    EXPECT_NEAR(MapQueryPathLength(south, north, 1e5f, true), 3000, 1);
    MapQueryPath(south, {-1500, -700}, 1e5f, MAX_POINTS, &count, points);
    ASSERT_EQ(count, 1u);
    EXPECT_TRUE(points[0].x == -1500 && points[0].y == -700);
    MapQueryPath(south, {768.0001f, -500}, 1e5f, MAX_POINTS, &count, points);
    EXPECT_EQ(count, 1u);

    MapQueryPathDir(south, {0, 0}, MAP_SLIDE_ALONG_WALLS, MAX_POINTS, &count, points);
    EXPECT_TRUE(count == 1 && points[0].x == south.x);
    MapQueryPathDir(south, {0, 3000}, MAP_STOP_AT_WALL, MAX_POINTS, &count, points);
    ASSERT_EQ(count, 1u);
    EXPECT_NEAR(points[0].y, 1152 - 8 * 96, 120) << "the shore";
    MapQueryPathDir(south, {60, 3000}, MAP_SLIDE_ALONG_WALLS, MAX_POINTS, &count, points);
    EXPECT_GT(count, 1u) << "along it";

    f32 altitude, fraction;
    Coord3f normal;
    log.Take();
    EXPECT_TRUE(MapQueryAltitude({3082, -3067}, 0, &altitude, &normal));
    EXPECT_THAT(log.Take(), HasSubstr("invalid params"));
    EXPECT_EQ(altitude, MapGetAltitude({3071, -3067}));
    EXPECT_LT(normal.z, -0.9f);
    EXPECT_EQ(MapQuerySurface(south), 4u);
    EXPECT_TRUE(MapQueryLineOfSight({0, 0, -400}, {0, 0, 200}, MAP_OBSTACLE_TERRAIN, &fraction));
    EXPECT_NEAR(fraction, (400 + MapGetAltitude({0, 0})) / 600, 0.01f);
    EXPECT_FALSE(MapQueryLineOfSight({0, 0, 5}, {0, 0, 5}, MAP_OBSTACLE_TERRAIN, &fraction));
    Coord3f point;
    u32 plane;
    EXPECT_TRUE(MapQueryRayHit({100, 100, -2000}, {0, 0, 1}, &point, &plane));
    EXPECT_NEAR(point.z, MapGetAltitude({100, 100}), 3);

    const f32 wild[] = {NAN, INFINITY, -3e38f, 1e9f};
    for (const f32 x : wild) {
        for (const f32 y : {x, 0.0f}) {
            const MapPos there = {x, y, 7};
            Coord2f centre;
            Coord3f direction;
            f32 radius;
            MapQueryAltitude(there, x, &altitude, &normal);
            MapQueryTerrainAltitude({x, y}, y);
            MapQuerySurface(there);
            MapQueryNormal(there, y, &normal);
            MapQueryPath(there, south, 1e5f, MAX_POINTS, &count, points);
            MapQueryPath(south, there, x, MAX_POINTS, &count, points);
            MapQueryPathDir(south, {x, y}, MAP_SLIDE_ALONG_WALLS, MAX_POINTS, &count, points);
            MapQueryPathLength(south, there, y);
            MapQueryPathObstacle(there, {x, y}, x, {x, y, y, x}, &centre, &radius);
            MapQueryLineOfSight({x, y, x}, {y, x, y}, ~0u, &fraction, x);
            MapQueryRayHit({x, y, x}, {y, x, y}, &point, &plane);
            EXPECT_FALSE(MapIsOnPath(there));
            MapUpdate(0, {x, y, x}, {0, 0, 0}, {0, 0, -1}, &direction);
            MapUpdate(0, {0, 0, -500}, {x, y, 0}, {0, 0, -1}, &direction);
        }
    }
}

TEST_F(MapWorldTest, RenderViewDrawsIntoTexture) {
    MapMaker maker;
    AddTerrainTypes({0x5C8A3C, 0xD8C890, 0x9C8060, 0x8C8884});
    maker.tiles = {500, 501, 502, 503};
    WriteStream(0, maker.Make(m_path.c_str()));
    ASSERT_TRUE(MapCreate(m_path.c_str()));
    files->disk.Run();
    Coord3f position, direction;
    MapMissionGetCamera(&position, &direction);
    EXPECT_EQ(position.z, -7000);
    PointCamera({0, 0, -500}, {100, 0, -500});
    MapRenderView({0, -2500, -1200}, {0, 0, 0}, {0, 0, -1}, nullptr);
    Capture("map_view");
    GrDeviceEndFrame(device);
    EXPECT_NE(PixelAt(0.5f, 0.7f), PixelAt(0.5f, 0.02f)) << "ground and sky";
    const HandleOwner<HGrTexture> texture = GrTextureCreateRenderTarget({256, 256}, false);
    MapRenderView({0, -2500, -1200}, {0, 0, 0}, {0, 0, -1}, texture);
    GrDeviceEndFrame(device);
    MapTogglePathDebugTexture();
    MapTogglePathModel(0xFFFF0000);
    CaptureView("map_paths", {-800, -2400, -1900}, {900, 1400, 0});
    MapTogglePathModel(0);
    MapTogglePathDebugTexture();
    MapSetPref(MAP_PREF_VIS_DEBUG, 1);
    CaptureView("map_visibility", {-800, -2400, -1900}, {900, 1400, 0});
    MapSetPref(MAP_PREF_VIS_DEBUG, 0);
}
