// Compares each operation's SIMD code with its scalar code, for every instruction set that this CPU supports.
#include "engine/gr/img/imgsimd.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgcpu.h"
#include "engine/gr/img/imgflip.h"
#include "engine/gr/img/imgmip.h"
#include "testlib/test.h"
#include <algorithm>

namespace {

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;
constexpr u32 MAX_WIDTH = 300;  // several of the widest vectors, and every possible remainder

// The parameter is the instruction set under test. The scalar code serves as the reference, so
// these tests show that both agree, not that the result is right.
class ImgSimdTest : public testing::TestWithParam<ImgCpu> {
protected:
    void SetUp() override {
        if (!ImgCpuSupports(GetParam())) GTEST_SKIP() << "this processor lacks the instructions";
    }
    // The limit outlives a test and also affects ImgCpuSupports. Left at a lower value, it would
    // make SetUp skip later tests for higher instruction sets.
    void TearDown() override { ImgCpuSetLimit(IMG_CPU_AVX512); }

    // Whether SIMD and scalar code give the same result. `operation` gets the level at `bytes[lead]`.
    template <class Operation>
    static bool MatchesScalar(const std::vector<u8> & bytes, u32 leadingBytes, Operation operation) {
        // Both runs start from the same bytes, which blending needs because it reads its
        // destination. The whole buffers are compared, so a stray write into the leading bytes
        // shows up too.
        std::vector<u8> scalar = bytes, simd = bytes;
        ImgCpuSetLimit(IMG_CPU_BASELINE);
        operation(scalar.data() + leadingBytes);
        ImgCpuSetLimit(GetParam());
        operation(simd.data() + leadingBytes);
        return simd == scalar;
    }

    // The leading bytes move the level away from the start of the buffer, so that vector code also
    // meets unaligned addresses.
    std::vector<u8> MakeRandomLevel(GrFormat format, Coord2u dims, u32 leadingBytes = 0) {
        std::vector<u8> bytes(leadingBytes + ImgCalcFormatLevelSize(format, dims));
        m_random.Fill(bytes.data(), bytes.size());
        return bytes;
    }

    TestRandom m_random;
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Each, ImgSimdTest, testing::Values(IMG_CPU_AVX2, IMG_CPU_AVX512),
                         [](const auto & test) { return test.param == IMG_CPU_AVX2 ? "Avx2" : "Lines"; });

// Without a working limit the other tests would compare the same code with itself.
TEST_P(ImgSimdTest, LimitSelectsInstructionSet) {
    // 64 bytes hold 16 ARGB pixels and 32 bytes their 565 form. The function returns how many
    // pixels it converted, and 0 leaves all of them to scalar code.
    u8 source[64] = {}, dest[32];
    ImgCpuSetLimit(IMG_CPU_BASELINE);
    EXPECT_EQ(ImgSimdArgbTo565(dest, source, 16), 0u);
    ImgCpuSetLimit(GetParam());
    EXPECT_EQ(ImgSimdArgbTo565(dest, source, 16), 16u);
    // Even on a processor with AVX-512, a limit of AVX2 must hide it.
    EXPECT_EQ(ImgCpuSupports(IMG_CPU_AVX512), GetParam() == IMG_CPU_AVX512);
}

TEST_P(ImgSimdTest, ConvertsAndBlends) {
    auto compare = [&](GrFormat dest, GrFormat source, u32 flags, Coord2u dims) {
        const u32 leadingBytes = m_random.Below(64);
        const std::vector<u8> from = MakeRandomLevel(source, dims, leadingBytes);
        const u8 * bits = from.data() + leadingBytes;
        return MatchesScalar(MakeRandomLevel(dest, dims, leadingBytes), leadingBytes, [&](u8 * to) {
            ImgBlt({.bits = &to, .format = dest}, {.bits = &bits, .format = source}, dims, 1, flags);
        });
    };
    for (u32 width = 1; width <= MAX_WIDTH; width++) {
        SCOPED_TRACE(width);
        for (GrFormat format : {GR_FORMAT_ARGB4444, GR_FORMAT_ARGB1555, GR_FORMAT_RGB888, GR_FORMAT_RGB565}) {
            ASSERT_TRUE(compare(format, ARGB, 0, {width, 1})) << "to " << format;
            ASSERT_TRUE(compare(ARGB, format, 0, {width, 1})) << "from " << format;
        }
        ASSERT_TRUE(compare(ARGB, ARGB, GR_BLT_ALPHA_BLEND, {width, 1}));
        // The width picks the block format, so each format gets a third of the widths. The heights
        // 9 and 5 add a partial row of blocks after the complete ones.
        const GrFormat blocks = (GrFormat[]){GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}[width % 3];
        ASSERT_TRUE(compare(ARGB, blocks, 0, {width, 9})) << "from " << blocks;
        ASSERT_TRUE(compare(blocks, ARGB, GR_BLT_ALPHA_BLEND, {width, 5})) << "over " << blocks;
    }
}

// Runs of equal alpha alternate with varying alphas, because separate loops handle them.
TEST_P(ImgSimdTest, HalvesLikeScalarCode) {
    for (u32 i = 0; i < 1200; i++) {
        // One round in 20 uses a block format, which makes 20 rounds for each of the three.
        const GrFormat format =
            i % 20 ? ARGB : (GrFormat[]){GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}[i / 20 % 3];
        // Widths are even and reach 600, so the halved rows have 1 to 300 pixels.
        const Coord2u dims = {2 + 2 * m_random.Below(MAX_WIDTH), format == ARGB ? 2u : 10u};
        std::vector<u8> above = MakeRandomLevel(format, dims);
        for (u32 x = 0; format == ARGB && x < dims.x; x += m_random.Below(MAX_WIDTH)) {
            const u8 alpha = m_random.OneIn(2) ? 0 : static_cast<u8>(m_random.Next());
            // The inner loop advances x itself, and the outer step then leaves a gap of random
            // alphas. Both rows get the same alpha, since a new pixel averages two rows.
            for (u32 end = std::min(x + m_random.Below(60), dims.x); x < end; x++)
                above[4 * x + 3] = above[4 * (dims.x + x) + 3] = alpha;
        }
        ASSERT_TRUE(MatchesScalar(MakeRandomLevel(format, ImgCalcLevelDims(dims, 1)), 0,
                                  [&](u8 * next) {
                                      u8 * levels[2] = {above.data(), next};
                                      ImgMipGenerate(levels, format, dims, 1, 2);
                                  }))
            << "format " << format << ", width " << dims.x;
    }
}

TEST_P(ImgSimdTest, FlipsLikeScalarCode) {
    for (u32 i = 0; i < 60 * GR_FORMATS; i++) {
        const auto format = static_cast<GrFormat>(i % GR_FORMATS);
        const u32 block = ImgFmtGetBlockSize(format).x;
        // Sides are whole blocks, so no block has to be encoded anew.
        const Coord2u dims = {block * (1 + m_random.Below(MAX_WIDTH / block)),
                              block * (1 + m_random.Below(3))};
        // The rounds go through a vertical, a horizontal and a double flip; no round leaves the
        // image unflipped.
        const bool flipX = i % 3 != 0, flipY = i % 3 != 1;
        ASSERT_TRUE(MatchesScalar(MakeRandomLevel(format, dims), 0,
                                  [&](u8 * bits) { ImgFlip(&bits, format, dims, 1, flipX, flipY); }))
            << "format " << format << ", " << dims.x << " x " << dims.y << ", flips " << flipX << flipY;
    }
}
