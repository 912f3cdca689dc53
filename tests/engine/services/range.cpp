// Distribution of random values and vectors for effects, and how many random numbers they use.
#include "engine/services/range.h"
#include "base/rtl/rtlmath.h"
#include "testlib/test.h"
#include <cmath>

TEST(GrRange, RandomVectorsFillShellUniformly) {
    static constexpr u32 DRAWS = 20000;
    static constexpr struct {
        f32 range[2];
        f32 inner;  // fraction of the vectors that are shorter than the middle of the range
    } CASES[] = {{{0, 5}, 0.125f}, {{3, 5}, 0.5f}};
    static constexpr f32 ROOT_ERROR = 0.005f;
    for (const auto & testCase : CASES) {
        f32 inner = 0, nearAxis = 0, right = 0;
        for (u32 i = 0; i < DRAWS; ++i) {
            const Coord3f v = GrRangeRandomVectorHemisphere(GrRange(testCase.range), {0, 0, 7});
            const f32 length = std::sqrt(MathDot3(v, v));
            ASSERT_GE(v.z, 0);
            ASSERT_GE(length, testCase.range[0] * (1 - ROOT_ERROR));
            ASSERT_LE(length, testCase.range[1] * (1 + ROOT_ERROR));
            inner += length < (testCase.range[0] + testCase.range[1]) / 2;
            nearAxis += v.z > length / 2;  // this cap has half of the hemisphere's surface
            right += v.x > 0;
        }
        EXPECT_NEAR(inner / DRAWS, testCase.inner, 0.015f);
        EXPECT_NEAR(nearAxis / DRAWS, 0.5f, 0.015f);
        EXPECT_NEAR(right / DRAWS, 0.5f, 0.015f);
    }
}

// Effects with a fixed seed depend on the number of random numbers used.
TEST(GrRange, ConstantRangeUsesNoRandomNumber) {
    EffectRandomSeed(3);
    const u32 first = EffectRandom();
    EffectRandomSeed(3);
    EXPECT_EQ(GrRangeRandomVector(GrRange({0, 0})), (Coord3f{0, 0, 0}));
    EXPECT_EQ(GrRangeRandom(GrRange({4, 4})), 4);
    EXPECT_FLOAT_EQ(GrRangeRandom(GrRange({4, 6})), 4 + 2 * static_cast<f32>(first) / 32767);
    EXPECT_VERIFY(EXPECT_EQ(GrRangeRandom(GrRange({4, 1})), 4));
}
