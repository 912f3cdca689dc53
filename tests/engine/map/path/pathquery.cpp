// Paths between random walls: none crosses a wall, and all reachable positions are reached.
#include "pathmap.h"
#include <cmath>

// Capacity of the arrays below, passed to each query along with them.
constexpr u32 MAX_POINTS = 256;

static Coord2f FindRandomPoint(TestRandom * random, const GeosArea & area, bool isInside,
                               const Coord2f & fallback) {
    // Keeps more than 0.5 from walls, well above the 0.1 that Allows tolerates. The fallback is
    // returned after 10000 misses whatever isInside asks for, so callers must check where the
    // point lies.
    for (u32 i = 0; i < 10000; ++i) {
        const Coord2f point = {4000 * random->Unit() - 2000, 4000 * random->Unit() - 2000};
        if (area.Contains(point) == isInside && area.DistanceToBorder(point) > 0.5) return point;
    }
    return fallback;
}

// Returns the length of the path.
static f32 MeasureAllowedPath(const GeosArea & area, const Coord2f & from, u32 count, const MapPos * points) {
    // Starts at `from`, which the points do not include; a count of 0 gives length 0. A forbidden
    // piece is reported but still measured.
    f32 length = 0;
    Coord2f current = from;
    for (u32 i = 0; i < count; ++i) {
        const Coord2f next = {points[i].x, points[i].y};
        EXPECT_TRUE(area.Allows(current, next))
            << current.x << "," << current.y << " to " << next.x << "," << next.y;
        length += std::hypot(next.x - current.x, next.y - current.y);
        current = next;
    }
    return length;
}

TEST(PathQuery, PathsAndSlidesCrossNoWall) {
    for (u32 scene = 0; scene < 30; ++scene) {
        // Gives each scene its own sequence: seed 3 and scene 7 make 3007. The walls are drawn
        // from it first and the queries after them, so an additional draw changes all that follow.
        TestRandom random(TestSeed() * 1000 + scene);
        const PathMapMaker maker(scene, &random);
        const GeosArea area(maker.ground.Rect(), maker.walls, maker.starts);
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        for (u32 i = 0; i < 40 && !::testing::Test::HasFailure(); ++i) {
            // Every fourth goal is sought outside the reachable area, to see that such a path does
            // not cross a wall either.
            const Coord2f from = FindRandomPoint(&random, area, true, maker.starts[0]),
                          to = FindRandomPoint(&random, area, i % 4 != 0, maker.starts[0]);
            SCOPED_TRACE(::testing::Message() << "scene " << scene << " from " << from.x << "," << from.y
                                              << " to " << to.x << "," << to.y);
            MapPos points[MAX_POINTS];
            u32 count;
            PathQueryPath(path, {from.x, from.y}, {to.x, to.y}, 1e6f, MAX_POINTS, &count, points);
            MeasureAllowedPath(area, from, count, points);
            // Asks the area rather than i, because the fallback can be inside. A reachable goal
            // must be hit exactly, without tolerance.
            if (area.Contains(to)) {
                ASSERT_TRUE(count);
                EXPECT_TRUE((Coord2f{points[count - 1].x, points[count - 1].y} == to));
            }

            // Drawn once, so that stopping and sliding are tried with the same move.
            const f32 angle = 6.2831853f * random.Unit(), distance = 3000 * random.Unit();
            for (const MapWallMode wallMode : {MAP_STOP_AT_WALL, MAP_SLIDE_ALONG_WALLS}) {
                SCOPED_TRACE(::testing::Message()
                             << "angle " << angle << (wallMode == MAP_STOP_AT_WALL ? " stops" : " slides"));
                PathQueryDir(path, {from.x, from.y}, {std::cos(angle), std::sin(angle)}, distance, wallMode,
                             MAX_POINTS, &count, points);
                EXPECT_TRUE(count);
                // Sliding must not gain length either; the 1 leaves room for rounding.
                EXPECT_LE(MeasureAllowedPath(area, from, count, points), distance + 1);
            }
        }
        ASSERT_FALSE(::testing::Test::HasFailure());
    }
}

// On a large map, repeatedly continues from the last position, which is mostly at a wall. No step may cross the wall,
// or take a detour that does not occur one step away from it.
TEST(PathQuery, ContinuingFromAWallTakesNoDetour) {
    constexpr u32 SIDE = 320;
    // Scenes without two walls that meet in a corner, which would have two sides.
    for (const u32 scene : {2, 5, 17, 26}) {
        // All four scenes are 2 modulo 3, so their walls use grid 1 and rarely share a corner.
        TestRandom random(TestSeed() * 1000 + scene);
        // The side enlarges only the ground; the walls stay near the centre.
        const PathMapMaker maker(scene, &random, SIDE);
        const GeosArea area(maker.ground.Rect(), maker.walls, maker.starts);
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        const MapPos start = {maker.starts[0].x, maker.starts[0].y};
        MapPos position = start;
        // Also checks each piece against the walls, so both measurements below are tests of their
        // own.
        const auto measurePath = [&](const Coord2f & from, const Coord2f & goal) {
            MapPos points[MAX_POINTS];
            u32 count;
            PathQueryPath(path, {from.x, from.y}, {goal.x, goal.y}, 1e6f, MAX_POINTS, &count, points);
            EXPECT_TRUE(count);
            return MeasureAllowedPath(area, from, count, points);
        };
        for (u32 i = 0; i < 2000 && !::testing::Test::HasFailure(); ++i) {
            constexpr f32 AMONG_WALLS = 2500;
            // Far out there are no walls left to meet, so the walk returns to the start. This
            // comes before the trace, which then shows the position really used.
            if (std::hypot(position.x, position.y) > AMONG_WALLS) position = start;
            const f32 angle = 6.2831853f * random.Unit(), distance = 2000 * random.Unit();
            SCOPED_TRACE(::testing::Message()
                         << "scene " << scene << " from " << position.x << "," << position.y << " angle "
                         << angle << " distance " << distance);
            MapPos points[MAX_POINTS];
            u32 count;
            PathQueryDir(path, position, {std::cos(angle), std::sin(angle)}, distance, MAP_SLIDE_ALONG_WALLS,
                         MAX_POINTS, &count, points);
            ASSERT_TRUE(count);
            MeasureAllowedPath(area, {position.x, position.y}, count, points);
            // Continues from the exact result, including its plane, as rounding could move it off
            // the wall.
            position = points[count - 1];

            constexpr f32 AWAY = 2, NEAR = 400;
            const f32 step = 6.2831853f * random.Unit();
            const Coord2f here = {position.x, position.y},
                          beside = {position.x + AWAY * std::cos(step), position.y + AWAY * std::sin(step)},
                          goal = {position.x + NEAR * (random.Unit() - 0.5f),
                                  position.y + NEAR * (random.Unit() - 0.5f)};
            // Skips cases without a fair comparison: `beside` may lie behind the wall, or the goal
            // may be out of reach. `here` is not checked with Contains, which is false for a point
            // exactly on the border.
            if (!area.Contains(beside) || !area.Allows(here, beside) || !area.Contains(goal)) continue;
            // If two paths are nearly as long, the longer one is allowed, up to 1.5 times the length.
            EXPECT_LE(measurePath(here, goal), 1.5f * (AWAY + measurePath(beside, goal)));
        }
    }
}
