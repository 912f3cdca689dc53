// Compares path planes between random walls with GEOS.
#include "pathmap.h"

TEST(PathBuild, PlanesContainTheReachableAreaBetweenRandomWalls) {
    for (u32 scene = 0; scene < 120; ++scene) {
        SCOPED_TRACE(scene);
        TestRandom random(TestSeed() * 1000 + scene);
        const PathMapMaker maker(scene, &random);
        const GeosArea expected(maker.ground.Rect(), maker.walls, maker.starts);
        PathScope path(maker.Load());
        ASSERT_TRUE(path.path);
        ASSERT_NEAR(PathArea(*path.path), expected.Area(), 0.02 * 40000) << "an edge may lie a hundredth off";
        for (u32 i = 0; i < 100; ++i) {
            const Coord2f point = {3200 * random.Unit() - 1600, 3200 * random.Unit() - 1600};
            if (expected.DistanceToBorder(point) < 0.05) continue;
            ASSERT_EQ(PathIsPositionOpen(path, {point.x, point.y}), expected.Contains(point))
                << point.x << " " << point.y;
        }
    }
}
