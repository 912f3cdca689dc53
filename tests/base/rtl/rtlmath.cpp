/*
 * Checks the math helpers in several ways: exact bit patterns for the fast approximations, the C
 * library for rounding, and sampled points or known results for geometry. Random inputs are shaped
 * so that the expected answer is clear, and cases too close to a limit are skipped because
 * rounding could tip them either way. The spring test steps a scalar and a two-component spring
 * side by side and expects them to agree.
 */
#include "base/rtl/rtlmath.h"
#include "testlib/test.h"
#include <algorithm>
#include <cmath>
#include <limits>

// The results are compared with the server's, so they must be identical bit by bit.
TEST(Math, ApproximationsHaveExactBits) {
    struct Case {
        f32 (*proc)(f32);
        f32 value;
        u32 bits;
    } cases[] = {
        {MathFastRecip, 1.0f, 0x3F7F8041},       {MathFastRecip, 1.5f, 0x3F2A71DB},
        {MathFastRecip, 2.0f, 0x3EFF8041},       {MathFastRecipSqrt, 0.5f, 0x3FB450FD},
        {MathFastRecipSqrt, 1.0f, 0x3F7F017F},   {MathFastSqrt, 0.5f, 0x3F35B99D},
        {MathFastRecipSqrt, 1.995f, 0x3F3504F4}, {MathFastSqrt, 1.0f, 0x3F807FC0},
        {MathFastSqrt, 1.995f, 0x3FB504F3},      {MathFastSqrt, 0.999f, 0x3F7FFFFF},
        {MathFastRecipSqrt, 0.999f, 0x3F800000}, {MathFastRecip, 1.999f, 0x3F002009},
    };
    // Comparing the bits rather than the floats makes a change in the last place fail, and c.value
    // in the message tells which row it was.
    for (const Case & c : cases) EXPECT_EQ(std::bit_cast<u32>(c.proc(c.value)), c.bits) << c.value;

    TestRandom random;
    for (u32 i = 0; i < 100000; ++i) {
        // Spreads the values over exponents from -100 to 99. The checks below compare a product or
        // quotient with 1, so 0.005 is a relative error at any size.
        const f32 value = std::ldexp(1 + random.Unit(), static_cast<int>(random.Below(200)) - 100);
        ASSERT_NEAR(MathFastRecip(value) * value, 1, 0.005) << value;
        ASSERT_NEAR(MathFastSqrt(value) / std::sqrt(value), 1, 0.005) << value;
        ASSERT_NEAR(MathFastRecipSqrt(value) * std::sqrt(value), 1, 0.005) << value;
    }
}

TEST(Math, RoundsLikeCLibrary) {
    TestRandom random;
    for (u32 i = 0; i < 100000; ++i) {
        // The numerator is at most 2097151 in magnitude and the divisor is a power of two, so the
        // f32 is exact. Small divisors give many ties; dividing by 2 makes every odd numerator
        // one.
        const f32 value = static_cast<f32>(static_cast<i32>(random.Below(0x3FFFFF)) - 0x1FFFFF) /
                          static_cast<f32>(1u << random.Below(20));
        ASSERT_EQ(MathRound(value), std::nearbyint(value)) << value;
        ASSERT_EQ(MathCeil(value), std::ceil(value)) << value;
        ASSERT_EQ(MathFloor(value), std::floor(value)) << value;
        // Negative input gives 0 in the unsigned versions, which the library functions would not
        // match.
        if (value < 0) continue;
        ASSERT_EQ(MathRoundToUnsigned(value), std::nearbyint(value)) << value;
        ASSERT_EQ(MathCeilToUnsigned(value), std::ceil(value)) << value;
        ASSERT_EQ(MathFloorToUnsigned(value), std::floor(value)) << value;
    }
    // Ties go to the even neighbour, so -2.5 becomes -2 and 3.5 becomes 4.
    EXPECT_EQ(MathRoundToInt(-2.5f), -2);
    EXPECT_EQ(MathRoundToInt(3.5f), 4);
    // Needs its own check because -0.0 == 0.0, so the comparisons above cannot see the sign.
    EXPECT_FALSE(std::signbit(MathRound(-0.3f)));
}

TEST(Math, RoundingSaturates) {
    constexpr f32 MAX = std::numeric_limits<f32>::max(), INF = std::numeric_limits<f32>::infinity();
    // Finite values here have no fraction, so rounding, ceiling and floor share one expected
    // result. 3e9 is past INT32_MAX and saturates there, but fits the unsigned column. NaN becomes
    // 0, and infinity becomes the largest finite f32.
    constexpr struct {
        f32 value;
        i32 asInt;
        u32 asUnsigned;
        f32 asFloat;
    } CASES[] = {
        {NAN, 0, 0, 0},
        {INF, INT32_MAX, UINT32_MAX, MAX},
        {-INF, INT32_MIN, 0, -MAX},
        {1e20f, INT32_MAX, UINT32_MAX, 1e20f},
        {3e9f, INT32_MAX, 3000000000u, 3e9f},
        {-3e9f, INT32_MIN, 0, -3e9f},
        {4194305, 4194305, 4194305, 4194305},
        {-7, -7, 0, -7},
    };
    for (const auto & row : CASES) {
        for (const auto proc : {MathRoundToInt, MathCeilToInt, MathFloorToInt})
            EXPECT_EQ(proc(row.value), row.asInt) << row.value;
        for (const auto proc : {MathRoundToUnsigned, MathCeilToUnsigned, MathFloorToUnsigned})
            EXPECT_EQ(proc(row.value), row.asUnsigned) << row.value;
        for (const auto proc : {MathRound, MathCeil, MathFloor})
            EXPECT_EQ(proc(row.value), row.asFloat) << row.value;
    }
}

// Compared with the same geometry in double precision, or with sampled points.
TEST(Math, LineIntersectionsAndDistances) {
    TestRandom random;
    const auto coordinate = [&] { return random.Unit() * 200 - 100; };
    const auto point = [&] { return Coord2f{coordinate(), coordinate()}; };
    u32 hits = 0;
    for (u32 i = 0; i < 20000; ++i) {
        const Coord2f p1 = point(), d1 = point(), p2 = point(), d2 = point();
        f32 t, s;
        // Nearly parallel lines meet far away, where rounding errors grow beyond the tolerance, so
        // only nearby crossings are compared.
        if (MathLineIntersect(p1, d1, p2, d2, &t, &s) && std::fabs(t) < 10 && std::fabs(s) < 10) {
            ASSERT_NEAR(p1.x + t * d1.x, p2.x + s * d2.x, 0.05);
            ASSERT_NEAR(p1.y + t * d1.y, p2.y + s * d2.y, 0.05);
            // The parameters count in lengths of d1 and d2, so the segments meet exactly when both
            // lie from 0 to 1.
            ASSERT_EQ(MathSegmentsIntersect(p1, d1, p2, d2), t >= 0 && t <= 1 && s >= 0 && s <= 1);
        }
        const Circle2f circle = {p2, 1 + random.Unit() * 60};
        f32 nearest = 1e9f;
        for (u32 step = 0; step <= 64; ++step) {
            const f32 fraction = static_cast<f32>(step) / 64;
            nearest =
                std::min(nearest, std::hypot(p1.x + d1.x * fraction - p2.x, p1.y + d1.y * fraction - p2.y));
        }
        // This call takes both end points, unlike the calls that take a start and a direction,
        // hence the sum.
        f32 distance = std::sqrt(MathDistSqPointSegment2(p2, p1, {p1.x + d1.x, p1.y + d1.y}));
        ASSERT_LE(distance, nearest + 0.01);
        // A direction is at most about 141 long, so 64 steps are at most 2.2 apart and the nearest
        // sample is off by no more than about 1.1.
        ASSERT_GE(distance, nearest - 2);
        // Leaves out circles whose edge almost touches the segment, where rounding decides the
        // answer.
        if (std::fabs(distance - circle.radius) > 0.01) {
            const bool inside = distance < circle.radius;
            // A segment lying wholly within the circle counts as a hit too. The t it returns still
            // marks a point on the edge, which may then be beyond the segment's ends.
            ASSERT_EQ(MathSegmentCircle(circle, p1, d1, &t, &s), inside);
            hits += inside;
            if (inside)
                ASSERT_NEAR(std::hypot(p1.x + d1.x * t - p2.x, p1.y + d1.y * t - p2.y), circle.radius, 0.1);
        }
    }
    // Guards against a run in which hardly any segment reached its circle and the checks above
    // proved little.
    EXPECT_GT(hits, 1000u);
    f32 untouched = 5;
    // The direction {2, 4} is twice {1, 2}, so the lines are parallel. Failure must leave the
    // outputs alone, as must the zero direction below.
    EXPECT_FALSE(MathLineIntersect({0, 0}, {1, 2}, {1, 0}, {2, 4}, &untouched, &untouched));
    EXPECT_FALSE(MathLineCircle({{0, 0}, 1}, {0, 0}, {0, 0}, &untouched, &untouched));
    EXPECT_EQ(untouched, 5);
}

TEST(Math, Vectors) {
    // Both ends coincide, so there is no length to divide by and the shared end is the answer.
    EXPECT_EQ(MathClosestPointOnSegment({5, 5, 5}, {1, 1, 1}, {1, 1, 1}), (Coord3f{1, 1, 1}));
    EXPECT_EQ(MathClosestPointOnSegment({1, 7, 0}, {0, 0, 0}, {4, 0, 0}), (Coord3f{1, 0, 0}));
    EXPECT_EQ(MathNormalizeCopy({0, 0, -0.0f}), (Coord3f{0, 0, 0}));
    EXPECT_EQ(MathNormalizeCopy2({3, 4}), (Coord2f{0.6f, 0.8f}));
    EXPECT_NEAR(MathNormalize3({0, 0, 7}).z, 1, 0.005);
    const Coord3f turned = MathRotateAxis({1, 0, 5}, {0, 0, 1}, 1.5707964f);
    EXPECT_NEAR(turned.x, 0, 1e-6);
    EXPECT_NEAR(turned.y, 1, 1e-6);
    EXPECT_NEAR(turned.z, 5, 1e-6);
    // The edges {1, 0, 0} and {0, 1, 0} have the cross product {0, 0, 1}, so c is 1 and d is -2,
    // which puts z = 2 on the plane.
    const Plane3f plane = MathPlaneFromPoints({0, 0, 2}, {1, 0, 2}, {0, 1, 2});
    EXPECT_EQ(plane.c, 1) << "it faces whoever sees the points run against the clock";
    EXPECT_EQ(plane.c * 2 + plane.d, 0);
    // A comparison with NaN is false, and both functions then return their second argument.
    EXPECT_EQ(MathMin(NAN, 1), 1);
    EXPECT_TRUE(std::isnan(MathMax(1, NAN)));
}

TEST(Math, SpringsSettleOnTarget) {
    MathSpring spring = {0.2f, 0, 1, 0};
    // The x part repeats the scalar spring and must equal it exactly. The y part starts on its
    // target and must not move.
    MathSpring2 both = {0.2f, {0, 3}, {1, 3}, {0, 0}};
    for (u32 frame = 0; frame < 60; ++frame) {
        const f32 oldValue = spring.value;
        MathSmoothDamp(&spring, 1.0f / 60);
        MathSmoothDamp2(&both, 1.0f / 60);
        ASSERT_GE(spring.value, oldValue);
        ASSERT_LE(spring.value, 1.001f) << "does not overshoot";
        ASSERT_EQ(both.value.x, spring.value);
        ASSERT_EQ(both.value.y, 3);
    }
    EXPECT_NEAR(spring.value, 1, 0.01);
}
