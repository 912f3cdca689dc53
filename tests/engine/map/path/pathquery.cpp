// Ways between random walls: none leads through one, and each place that can be reached is.
#include "pathmap.h"
#include <cmath>

constexpr u32 MAX_POINTS = 256;

static Coord2f RandomPlace(TestRandom * random, const GeosArea & area, bool isInside) {
    for (u32 i = 0; i < 10000; ++i) {
        const Coord2f place = {4000 * random->Unit() - 2000, 4000 * random->Unit() - 2000};
        if (area.Contains(place) == isInside && area.DistanceToBorder(place) > 0.5) return place;
    }
    return {2500, 2500};
}

// Who walks straight slips past a corner that he would just touch.
static f32 CheckLegs(const GeosArea & area, const Coord2f & from, u32 count, const MapPos * points,
                     bool isWalk) {
    f32 length = 0;
    Coord2f at = from;
    for (u32 i = 0; i < count; ++i) {
        const Coord2f next = {points[i].x, points[i].y};
        EXPECT_TRUE(area.Allows(at, next, isWalk))
            << at.x << "," << at.y << " to " << next.x << "," << next.y;
        length += std::hypot(next.x - at.x, next.y - at.y);
        at = next;
    }
    return length;
}

TEST(PathQuery, WaysAndSlidesCrossNoWall) {
    for (u32 scene = 0; scene < 60; ++scene) {
        TestRandom random(TestSeed() * 1000 + scene);
        const PathMapMaker maker(scene, &random);
        const GeosArea area(maker.ground.Rect(), maker.walls, maker.starts);
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        for (u32 i = 0; i < 40 && !::testing::Test::HasFailure(); ++i) {
            const Coord2f from = RandomPlace(&random, area, true),
                          to = RandomPlace(&random, area, i % 4 != 0);
            SCOPED_TRACE(::testing::Message() << "scene " << scene << " from " << from.x << "," << from.y
                                              << " to " << to.x << "," << to.y);
            MapPos points[MAX_POINTS];
            u32 count;
            PathQueryPath(path, {from.x, from.y}, {to.x, to.y}, 1e6f, MAX_POINTS, &count, points);
            CheckLegs(area, from, count, points, !area.Contains(to));
            if (area.Contains(to)) {
                ASSERT_TRUE(count);
                EXPECT_TRUE((Coord2f{points[count - 1].x, points[count - 1].y} == to));
            }

            const f32 angle = 6.2831853f * random.Unit(), distance = 3000 * random.Unit();
            for (const bool stops : {true, false}) {
                SCOPED_TRACE(::testing::Message() << "angle " << angle << (stops ? " stops" : " slides"));
                PathQueryDir(path, {from.x, from.y}, {std::cos(angle), std::sin(angle)}, distance, stops,
                             MAX_POINTS, &count, points);
                EXPECT_TRUE(count);
                EXPECT_LE(CheckLegs(area, from, count, points, true), distance + 1);
            }
        }
        ASSERT_FALSE(::testing::Test::HasFailure());
    }
}
