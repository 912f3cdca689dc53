// Matrices and bounding volumes.
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/math/grbound.h"
#include "testlib/test.h"
#include <cmath>

static Coord3f MakeRandomPoint(TestRandom & random, f32 range) {
    const Coord3f unit = {random.Unit(), random.Unit(), random.Unit()};
    return (unit - Coord3f{0.5f, 0.5f, 0.5f}) * (2 * range);
}

static f32 Length(const Coord3f & v) { return std::sqrt(MathLengthSq3(v)); }

// A random rotation and translation whose rows are scaled by `scale`.
static GrMatrix MakeRandomTransform(TestRandom & random, const Coord3f & scale) {
    const Coord3f direction = MathNormalizeCopy(MakeRandomPoint(random, 1));
    const GrMatrix rigid = GrMatrixRayFrame(MakeRandomPoint(random, 50), direction, {0.6f, 0.8f, 0});
    const GrMatrix scaling = {{{scale.x, 0, 0, 0}, {0, scale.y, 0, 0}, {0, 0, scale.z, 0}}, 0};
    return GrMatrixFromRows(GrMatrixMultiply(scaling, rigid).m);
}

TEST(GrMatrix, CalculatesFlagsAndInverses) {
    static constexpr u32 SCALED = GR_MATRIX_ROTATION | GR_MATRIX_SCALE;
    struct Case {
        Coord3f scale;
        u32 flags;
    };
    static constexpr Case cases[] = {{{1, 1, 1}, GR_MATRIX_ROTATION},
                                     {{2, 2, 2}, SCALED},
                                     {{1, 2, 1}, SCALED | GR_MATRIX_NON_UNIFORM_SCALE}};
    TestRandom random;
    for (u32 round = 0; round < 300; ++round) {
        const Case & each = cases[round % ArrayLength(cases)];
        const GrMatrix m = MakeRandomTransform(random, each.scale);
        const Coord3f from = MakeRandomPoint(random, 50), to = GrMatrixTransformPoint(m, from);
        ASSERT_EQ(m.flags, each.flags);
        ASSERT_NEAR(GrMatrixMaxScale(m), each.scale.y, 0.01f);
        ASSERT_LT(Length(GrMatrixTransformPoint(GrMatrixInvert(m), to) - from), 0.01f);
        if (m.flags & GR_MATRIX_NON_UNIFORM_SCALE) continue;
        ASSERT_LT(Length(GrMatrixTransformPoint(GrMatrixInvertUniform(m), to) - from), 0.01f);
    }
    const GrMatrix mirror = MakeRandomTransform(random, {1, -1, 1});
    EXPECT_EQ(GrMatrixTransformPoint(GrMatrixInvert(mirror), {1, 2, 3}), Coord3f{});
}

// A ray, cone or box that meets a point must also meet the bound around it, and no farther away.
TEST(GrBound, ContainsItsSources) {
    static constexpr f32 ROUNDING = 1e-3f;
    TestRandom random;
    for (u32 round = 0; round < 2000; ++round) {
        const Coord3f middle = MakeRandomPoint(random, 100);
        Coord3f points[4];
        GrSphere spheres[4];
        for (u32 i = 0; i < 4; ++i) {
            points[i] = middle + MakeRandomPoint(random, 10);
            spheres[i] = {points[i], random.Unit()};
        }
        const Coord3f origin = MakeRandomPoint(random, 100);
        for (const GrBound & bound :
             {GrBoundFromPoints(4, points, sizeof(Coord3f)), GrBoundFromSpheres(4, spheres)}) {
            for (const Coord3f & point : points) {
                const Coord3f toward = MathNormalizeCopy(point - origin),
                              near = {ROUNDING, ROUNDING, ROUNDING};
                ASSERT_LE(Length(point - bound.center), bound.sphereRadius + ROUNDING);
                ASSERT_TRUE(GrBoundOverlapsBox(bound, point - near, point + near));
                ASSERT_LE(GrBoundRayDistance(bound, origin, toward), Length(point - origin) + ROUNDING);
                ASSERT_TRUE(GrBoundIntersectCone(bound, origin, toward, 0.01f));
            }
            // A ray that starts outside and points away meets nothing.
            const Coord3f outside = bound.center + Coord3f{2 * bound.sphereRadius, 0, 0};
            ASSERT_EQ(GrBoundRayDistance(bound, outside, {1, 0, 0}), INFINITY);
            ASSERT_FALSE(GrBoundIntersectCone(bound, outside, {1, 0, 0}, 0.5f));
            ASSERT_FALSE(GrBoundOverlapsBox(bound, outside, outside + Coord3f{1, 1, 1}));
        }
    }
}
