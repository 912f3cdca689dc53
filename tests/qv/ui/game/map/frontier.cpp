// The frontier between two factions, against a plain reading of the same rules.
#include "qv/ui/game/map/mapfrontier.h"
#include "testlib/test.h"
#include <algorithm>
#include <random>

static f32 Strength(const std::vector<FrontierTown> & towns, const Coord2f & at, u32 faction) {
    f32 sum = 0;
    for (const FrontierTown & town : towns) {
        const f32 far = std::hypot(at.x - town.point.x, at.y - town.point.y);
        if (town.faction != faction || far >= 1000) continue;
        sum += far < 500 ? 1 / (0.05f * far + 1) : (1000 - far) / 500 / 26;
    }
    return sum;
}

TEST(Frontier, RunsWhereBothAreEquallyStrong) {
    constexpr f32 SAMPLE_STEP = 25;  // it takes strengths for straight in between
    std::minstd_rand random(TestSeed());
    const auto number = [&](u32 below) { return random() % below; };
    for (u32 round = 0; round < 60; ++round) {
        std::vector<FrontierTown> towns(number(12));
        for (FrontierTown & town : towns)
            town = {{static_cast<f32>(number(4096)), static_cast<f32>(number(4096))},
                    static_cast<u32>(number(2))};
        usize knots = 0;
        for (const FrontierLine & line : FrontierTrace(towns)) {
            ASSERT_FALSE(line.knots.empty());
            if (line.isRing) EXPECT_GE(line.knots.size(), 3u);
            for (const FrontierKnot & knot : line.knots) {
                const f32 first = Strength(towns, knot.point, 0), second = Strength(towns, knot.point, 1);
                const f32 length = std::hypot(knot.inward.x, knot.inward.y);
                const auto leads = [&](f32 x, f32 y) {
                    const Coord2f at = {knot.point.x + x, knot.point.y + y};
                    return Strength(towns, at, 0) > Strength(towns, at, 1);
                };
                const auto isSame = [&](f32 off) {
                    const bool here = leads(0, 0);
                    return leads(off, 0) == here && leads(-off, 0) == here && leads(0, off) == here &&
                           leads(0, -off) == here;
                };
                f32 off = 0;
                while (off <= SAMPLE_STEP && isSame(off)) ++off;
                EXPECT_LE(off, SAMPLE_STEP) << "from where the lead changes";
                EXPECT_NEAR(knot.strength[0], first, 1e-3f);
                EXPECT_NEAR(knot.strength[1], second, 1e-3f);
                EXPECT_TRUE(length == 0 || std::fabs(length - 1) < 1e-3f);
                const bool isBesideTown = std::ranges::any_of(towns, [&](const FrontierTown & town) {
                    return std::hypot(town.point.x - knot.point.x, town.point.y - knot.point.y) < 60;
                });
                if (length > 0 && !isBesideTown) {  // there strengths bend within the step inward
                    const Coord2f in = {knot.point.x + 20 * knot.inward.x, knot.point.y + 20 * knot.inward.y};
                    EXPECT_GE(Strength(towns, in, 0) - Strength(towns, in, 1), first - second - 0.02f);
                }
                ++knots;
            }
        }
        bool has[2] = {};
        for (const FrontierTown & town : towns) has[town.faction] = true;
        if (!has[0] || !has[1]) EXPECT_EQ(knots, 0u) << "one alone has no frontier";
    }
}

TEST(Frontier, TwoTownsHaveOneLineBetweenThem) {
    const auto lines = FrontierTrace({{{1000, 1000}, 0}, {{1150, 1000}, 1}});
    ASSERT_FALSE(lines.empty());
    f32 nearest = 1000;
    for (const FrontierLine & line : lines)
        for (const FrontierKnot & knot : line.knots) {
            EXPECT_NEAR(knot.point.x, 1075, 12);
            nearest = std::min(nearest, std::fabs(knot.point.y - 1000));
        }
    EXPECT_LT(nearest, 25);
    EXPECT_TRUE(FrontierTrace({{{0, 0}, 0}, {{2100, 0}, 1}}).empty()) << "they do not reach each other";
}
