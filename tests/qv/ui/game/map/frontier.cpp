// The frontier between two factions, compared with a direct implementation of the same rules.
#include "qv/ui/game/map/mapfrontier.h"
#include "testlib/test.h"
#include <algorithm>
#include <random>

static f32 ComputeInfluence(const std::vector<FrontierTown> & towns, const Coord2f & point, u32 faction) {
    f32 influence = 0;
    for (const FrontierTown & town : towns) {
        const f32 distance = std::hypot(point.x - town.point.x, point.y - town.point.y);
        if (town.faction != faction || distance >= 1000) continue;
        influence += distance < 500 ? 1 / (0.05f * distance + 1) : (1000 - distance) / 500 / 26;
    }
    return influence;
}

TEST(MapFrontier, RunsWhereInfluenceIsEqual) {
    constexpr f32 SAMPLE_STEP = 25;  // the frontier is interpolated between samples
    std::minstd_rand random(TestSeed());
    const auto randomBelow = [&](u32 limit) { return random() % limit; };
    for (u32 round = 0; round < 60; ++round) {
        std::vector<FrontierTown> towns(randomBelow(12));
        for (FrontierTown & town : towns)
            town = {{static_cast<f32>(randomBelow(4096)), static_cast<f32>(randomBelow(4096))},
                    static_cast<u32>(randomBelow(2))};
        usize knotCount = 0;
        for (const FrontierLine & line : TraceFrontier(towns)) {
            ASSERT_FALSE(line.knots.empty());
            if (line.isClosed) EXPECT_GE(line.knots.size(), 3u);
            for (const FrontierKnot & knot : line.knots) {
                const f32 firstInfluence = ComputeInfluence(towns, knot.point, 0),
                          secondInfluence = ComputeInfluence(towns, knot.point, 1);
                const f32 inwardLength = std::hypot(knot.inward.x, knot.inward.y);
                const auto isFirstStronger = [&](f32 x, f32 y) {
                    const Coord2f samplePoint = {knot.point.x + x, knot.point.y + y};
                    return ComputeInfluence(towns, samplePoint, 0) > ComputeInfluence(towns, samplePoint, 1);
                };
                const auto isSameWithin = [&](f32 distance) {
                    const bool isStrongerHere = isFirstStronger(0, 0);
                    return isFirstStronger(distance, 0) == isStrongerHere &&
                           isFirstStronger(-distance, 0) == isStrongerHere &&
                           isFirstStronger(0, distance) == isStrongerHere &&
                           isFirstStronger(0, -distance) == isStrongerHere;
                };
                f32 error = 0;  // distance to the exact frontier
                while (error <= SAMPLE_STEP && isSameWithin(error)) ++error;
                EXPECT_LE(error, SAMPLE_STEP);
                EXPECT_NEAR(knot.influence[0], firstInfluence, 1e-3f);
                EXPECT_NEAR(knot.influence[1], secondInfluence, 1e-3f);
                EXPECT_TRUE(inwardLength == 0 || std::fabs(inwardLength - 1) < 1e-3f);
                const bool isBesideTown = std::ranges::any_of(towns, [&](const FrontierTown & town) {
                    return std::hypot(town.point.x - knot.point.x, town.point.y - knot.point.y) < 60;
                });
                if (inwardLength > 0 &&
                    !isBesideTown) {  // close to a town, influence changes too fast for a step of 20
                    const Coord2f innerPoint = {knot.point.x + 20 * knot.inward.x,
                                                knot.point.y + 20 * knot.inward.y};
                    EXPECT_GE(ComputeInfluence(towns, innerPoint, 0) - ComputeInfluence(towns, innerPoint, 1),
                              firstInfluence - secondInfluence - 0.02f);
                }
                ++knotCount;
            }
        }
        bool hasFaction[2] = {};
        for (const FrontierTown & town : towns) hasFaction[town.faction] = true;
        if (!hasFaction[0] || !hasFaction[1]) EXPECT_EQ(knotCount, 0u) << "a single faction has no frontier";
    }
}

TEST(MapFrontier, SeparatesTwoTownsHalfway) {
    const auto lines = TraceFrontier({{{1000, 1000}, 0}, {{1150, 1000}, 1}});
    ASSERT_FALSE(lines.empty());
    f32 minDistanceY = 1000;
    for (const FrontierLine & line : lines)
        for (const FrontierKnot & knot : line.knots) {
            EXPECT_NEAR(knot.point.x, 1075, 12);
            minDistanceY = std::min(minDistanceY, std::fabs(knot.point.y - 1000));
        }
    EXPECT_LT(minDistanceY, 25);
    EXPECT_TRUE(TraceFrontier({{{0, 0}, 0}, {{2100, 0}, 1}}).empty()) << "they are too far from each other";
}
