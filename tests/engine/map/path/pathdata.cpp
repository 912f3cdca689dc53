// Walkable ground, obstacles, and damaged files.
#include "base/rtl/crc.h"
#include "pathmap.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include <cmath>
#include <limits>

TEST(PathData, CliffsAndDeepWaterAreNotWalkable) {
    struct Case {
        const char * what;
        f32 inside;  // z within a square in the centre; the terrain around it is at -100
        u32 rim;     // vertices between the two heights
        u32 flags;
        bool isReached;
    } static constexpr CASES[] = {
        {"a cliff", -500, 1, 0, false},
        {"a gentle slope", -300, 6, 0, true},
        {"38 degrees", -100 - 4 * 75, 4, 0, false},
        {"38 degrees where one climbs better", -100 - 4 * 75, 4, 2u << MAP_MATERIAL_LEVEL_SHIFT, true},
        {"wading", 30, 6, 0, true},
        {"deep water", 90, 6, 0, false},
        {"deep water that carries", 90, 6, MAP_FLAG_FLOODED, true},
    };
    for (const Case & each : CASES) {
        SCOPED_TRACE(each.what);
        PathMapMaker maker;
        maker.flags = each.flags;
        maker.starts = {{-2000, -2000}};
        maker.ground.SetHeights([&](u32 x, u32 y) {
            const f32 fromMiddle = std::max(std::abs(f32(x) - 32), std::abs(f32(y) - 32));
            const f32 t = std::clamp((8 + f32(each.rim) - fromMiddle) / f32(each.rim), 0.0f, 1.0f);
            return std::round(-100 + t * (each.inside + 100));
        });
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        EXPECT_TRUE(PathIsPositionOpen(path, {-2000, 1500}));
        EXPECT_EQ(PathIsPositionOpen(path, {10, 20}), each.isReached);

        Coord2u dims;
        const u8 * tiles = PathQueryTileMap(path, &dims);
        ASSERT_EQ(dims, (Coord2u{64, 64}));
        EXPECT_EQ(tiles[32 * 64 + 32], each.isReached);
        EXPECT_EQ(tiles[10 * 64 + 10], 1);
    }
}

TEST(PathData, MapWithoutWalkableGroundFails) {
    PathMapMaker maker;
    maker.ground.SetHeights([](u32, u32) { return 100.0f; });
    maker.starts = {{40, -40}};
    EXPECT_TRUE(PathScope(maker.Load()).path) << "a start point is free ground itself";
    LogCapture log;
    maker.starts.clear();
    EXPECT_FALSE(PathScope(maker.Load()).path);
    EXPECT_NE(log.Take().find("No start point"), std::string::npos);
}

TEST(PathData, ChecksumDetectsChangedPlanes) {
    PathMapMaker maker;
    TArray<u8> file;
    maker.starts = {{10.6f, -10.6f}};
    ASSERT_TRUE(maker.Bloat(&file));
    EXPECT_FALSE(PathIsUpToDate(PathScope(maker.Load())));
    // The checksum covers the bodies of the chunks with planes and obstacles.
    MsReader reader(file.Data() + 12, file.Count() - 12), body;
    u32 tag;
    while (MsChunkReadNext(&reader, &tag, &body) && tag != MS_TAG_END)
        if (tag == PATH_CHUNK_PLANES || tag == PATH_CHUNK_OBSTACLES)
            maker.checksum ^= Crc32(0, body.Data(), body.RemainingBytes());
    EXPECT_TRUE(PathIsUpToDate(PathScope(maker.Load())));
    maker.walls = {{{0, 0}, {500, 0}, {0, 500}, {0, 0}}};
    EXPECT_FALSE(PathIsUpToDate(PathScope(maker.Load())));
}

TEST(PathData, FindsObstaclesAheadOfTheMovement) {
    TestRandom random;
    TArray<PathObstacle> trees;
    for (u32 i = 0; i < 300; ++i)
        trees.Add({5800 * random.Unit() - 2900, 5800 * random.Unit() - 2900, 5 + 90 * random.Unit()});
    PathScope path(PathCreate({{-3072, -3072, 3072, 3072}, 0, {}}));
    TArray<u8> file;
    PathObstacleGrid grid;
    ASSERT_TRUE(PathObstaclesBuild(path->params.rect, trees, &grid));
    PathObstaclesWrite(grid, &file);
    ASSERT_TRUE(PathObstaclesRead({file.Data(), file.Count()}, &path->obstacles));

    const f32 radius = 12;
    u32 hits = 0;
    for (u32 i = 0; i < 2000; ++i) {
        const MapPos from = {5800 * random.Unit() - 2900, 5800 * random.Unit() - 2900};
        const Coord2f velocity = {400 * random.Unit() - 200, 400 * random.Unit() - 200};
        const f32 range = 600;
        f32 expected = std::numeric_limits<f32>::infinity();
        for (const PathObstacle & each : trees) {  // in small steps
            const f32 x = from.x - each.x, y = from.y - each.y, sum = radius + each.radius;
            const f32 a = velocity.x * velocity.x + velocity.y * velocity.y,
                      b = x * velocity.x + y * velocity.y;
            const f32 c = x * x + y * y - sum * sum, inner = b * b - a * c;
            if (b < 0 && (c < 0 || inner > 0))
                expected = std::min(expected, c < 0 ? 0 : (-b - std::sqrt(inner)) / a);
        }
        Coord2f centre;
        f32 size;
        const f32 time = PathQueryObstacle(path, from, velocity, radius,
                                           {from.x - range, from.y - range, from.x + range, from.y + range},
                                           &centre, &size);
        const f32 speed = std::hypot(velocity.x, velocity.y);
        if (expected * speed < range - 200) {
            ++hits;
            ASSERT_NEAR(time, expected, 1e-3f * expected + 200 / speed) << "one a little farther may be told";
            ASSERT_GE(time, expected * 0.999f);
        } else {
            ASSERT_GE(time * speed, range - 201);
        }
    }
    EXPECT_GT(hits, 200u);
    EXPECT_TRUE(PathObstaclesContain(grid, path->params.rect, {trees[0].x, trees[0].y}));
}

// The file format allows 255 obstacles per cell, and 65535 in total.
TEST(PathData, SmallestObstaclesAreDroppedAtTheLimit) {
    struct Case {
        u32 side;  // trees
        f32 extent;
        u32 storedCount;
    } static constexpr CASES[] = {{20, 1024, 255}, {300, 49152, 65535}};
    for (const auto & [side, extent, storedCount] : CASES) {
        const f32 step = extent / static_cast<f32>(side), middle = extent / 2;
        const Rect2f rect = {0, 0, extent, extent};
        const auto toCoordinate = [&](u32 i) { return (static_cast<f32>(i) + 0.3f) * step; };
        TArray<PathObstacle> trees;
        for (u32 i = 0; i < side * side; ++i) trees.Add({toCoordinate(i % side), toCoordinate(i / side), 10});
        trees.Add({middle, middle, 11});
        PathObstacleGrid grid, stored;
        TArray<u8> file;
        EXPECT_FALSE(PathObstaclesBuild(rect, trees, &grid));
        PathObstaclesWrite(grid, &file);
        ASSERT_TRUE(PathObstaclesRead({file.Data(), file.Count()}, &stored));
        EXPECT_EQ(stored.obstacles.Count(), storedCount);
        EXPECT_TRUE(PathObstaclesContain(stored, rect, {middle + 10.5f, middle})) << "the thickest";
        u32 halves[2] = {0, 0};
        for (u32 i = 0; i < side * side; ++i)
            halves[i / (side * side / 2)] += PathObstaclesContain(stored, rect, {trees[i].x, trees[i].y});
        EXPECT_NEAR(halves[0], halves[1], halves[0] / 5) << "no end of the map is without trees";
    }
}

// Each six bytes of the input change a word of a converted map.
FUZZ_TARGET(PathLoad) {
    static const TArray<u8> s_file = [] {
        TArray<u8> file;
        TestRandom random(5);
        PathMapMaker maker(4, &random);
        maker.Bloat(&file);
        return file;
    }();
    TArray<u8> file;
    file.AddArray(s_file.Data(), s_file.Count());
    for (MsReader patches(data, static_cast<u32>(bytes)); patches.RemainingBytes() >= 6;) {
        const u32 offset = patches.Get<u16>() % (file.Count() - 3);
        MemStore(file.Data() + offset, patches.Get<u32>());
    }
    MapProgress progress;
    PathScope path(PathLoad({{-3072, -3072, 3072, 3072}, 0, {}}, {file.Data(), file.Count()}, &progress));
    if (!path.path) return;
    TestRandom random(3);
    for (u32 i = 0; i < 20; ++i) {
        const auto randomPosition = [&] {
            return MapPos{6000 * random.Unit() - 3000, 6000 * random.Unit() - 3000};
        };
        const MapPos from = randomPosition(), to = randomPosition();
        MapPos points[8];
        u32 count;
        PathQueryPath(path, from, to, 1e5f, 8, &count, points);
        PathQueryDir(path, from, {0.6f, 0.8f}, 3000, i % 2 ? MAP_STOP_AT_WALL : MAP_SLIDE_ALONG_WALLS, 8,
                     &count, points);
        PathIsPositionOpen(path, to);
    }
    Coord2u dims;
    PathQueryTileMap(path, &dims);
}

TEST(PathData, QueriesAcceptAnyPosition) {
    PathMapMaker maker;
    maker.starts = {{0, 0}};
    PathScope path(maker.Load());
    const f32 coordinates[] = {std::numeric_limits<f32>::quiet_NaN(), std::numeric_limits<f32>::infinity(),
                               1e30f, -1e38f, 0};
    for (const f32 x : coordinates) {
        for (const f32 y : coordinates) {
            for (const u32 plane : {0u, 1u, ~0u}) {
                MapPos points[4];
                Coord2f centre;
                f32 radius;
                u32 count;
                const MapPos validPosition = {100, 100}, anyPosition = {x, y, plane};
                const bool isValid = x == 0 && y == 0 && plane == 0;
                EXPECT_EQ(PathIsPositionOpen(path, anyPosition), isValid);
                EXPECT_EQ(PathIsPositionNear(path, anyPosition), isValid);
                PathQueryPath(path, anyPosition, validPosition, 1e6f, 4, &count, points);
                EXPECT_EQ(count, isValid);
                PathQueryPath(path, validPosition, anyPosition, 1e6f, 4, &count, points);
                PathQueryDir(path, validPosition, {x, y}, y, MAP_SLIDE_ALONG_WALLS, 4, &count, points);
                PathQueryObstacle(path, anyPosition, {x, y}, x, {x, y, y, x}, &centre, &radius);
            }
        }
    }
}

static f32 CalcSlope(const TerrainMaker & ground, const Coord2f & point) {
    const Rect2f rect = ground.Rect();
    const f32 x = (point.x - rect.x0) / 96, y = (rect.y1 - point.y) / 96;
    const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);
    const auto z = [&](u32 dx, u32 dy) { return ground.data.heights.At(column + dx, row + dy); };
    const bool isLower = x - std::floor(x) + y - std::floor(y) > 1;
    const f32 riseX = isLower ? z(1, 1) - z(0, 1) : z(1, 0) - z(0, 0);
    const f32 riseY = isLower ? z(1, 1) - z(1, 0) : z(0, 1) - z(0, 0);
    return std::atan(std::hypot(riseX, riseY) / 96) * 57.29578f;
}

TEST(PathData, PlanesContainOnlyGentleSlopes) {
    u32 openCount = 0, steepCount = 0;
    for (u32 i = 0; i < 20; ++i) {
        SCOPED_TRACE(i);
        TestRandom random(TestSeed() * 100 + i);
        PathMapMaker maker({96, 64});
        const f32 a = 5 + 6 * random.Unit(), b = 5 + 6 * random.Unit();
        maker.ground.SetHeights([&](u32 x, u32 y) {
            const f32 hill =
                std::sin(f32(x) / a) * std::cos(f32(y) / b) + 0.4f * std::sin(f32(x + 2 * y) / 4);
            return std::round(-700 + 400 * hill);
        });
        const Rect2f rect = maker.ground.Rect();
        const auto randomPoint = [&] {
            return Coord2f{rect.x0 + 200 + (rect.x1 - rect.x0 - 400) * random.Unit(),
                           rect.y0 + 200 + (rect.y1 - rect.y0 - 400) * random.Unit()};
        };
        for (u32 n = 0; n < 8; ++n) maker.starts.push_back(randomPoint());
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        for (const Coord2f & start : maker.starts) EXPECT_TRUE(PathIsPositionNear(path, {start.x, start.y}));
        for (u32 n = 0; n < 3000; ++n) {
            const Coord2f point = randomPoint();
            const bool isAtStart =
                std::any_of(maker.starts.begin(), maker.starts.end(), [&](const Coord2f & start) {
                    return std::hypot(start.x - point.x, start.y - point.y) < 150;
                });
            if (isAtStart || !PathIsPositionOpen(path, {point.x, point.y})) continue;
            ++openCount;
            steepCount += CalcSlope(maker.ground, point) > 35.1f;
        }
    }
    EXPECT_LE(steepCount, openCount / 100) << "sharp corners of steep ground are cut off too";
}
