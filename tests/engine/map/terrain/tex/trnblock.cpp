// Compares blended blocks with a reference that blends each texel.
#include "engine/map/terrain/tex/trnblock.h"
#include "testlib/test.h"
#include <algorithm>
#include <cstdlib>

namespace {
// A decoded colour in double precision, so that rounding in the reference stays far below the
// tolerances of the tests. GetTexel produces it from a compressed block, for the input layers as
// well as for the result.
struct Texel {
    f64 c[3];  // blue, green, red from 0 to 1
};
Texel GetTexel(const TrnColorBlock & block, u32 i) {
    const auto getChannel = [](u16 color, u32 channel) {
        return channel == 0   ? (color & 31) / 31.0
               : channel == 1 ? (color >> 5 & 63) / 63.0
                              : (color >> 11) / 31.0;
    };
    // Code 0 is the first colour, 1 the second, 2 lies a third of the way to the second and 3 two
    // thirds. This four-colour reading is used whatever the order of the two colours.
    const f64 weights[] = {0, 1, 1 / 3.0, 2 / 3.0};
    const f64 weight = weights[block.codes >> 2 * i & 3];
    Texel texel;
    for (u32 k = 0; k < 3; ++k)
        texel.c[k] = getChannel(block.colors[0], k) * (1 - weight) + getChannel(block.colors[1], k) * weight;
    return texel;
}
bool HasHoles(const TrnColorBlock & block) {
    // If the first colour is not greater than the second, DXT1 has three colours and code 3 means
    // transparent. Ground must not get such texels.
    if (block.colors[0] > block.colors[1]) return false;
    for (u32 i = 0; i < 16; ++i)
        if ((block.codes >> 2 * i & 3) == 3) return true;
    return false;
}
// Typical blocks with two similar colours, or random ones.
TrnAlphaBlock MakeRandomBlock(TestRandom * random, u32 alphaKind) {
    // The XOR flips one bit in each channel, so the two colours differ by 2 of 31 in red and blue
    // and by 4 of 63 in green.
    const u16 color = static_cast<u16>(random->Next());
    TrnAlphaBlock block = {random->Next(),
                           {{color, static_cast<u16>(color ^ 0x1082)}, static_cast<u32>(random->Next())}};
    // Kind 0 is fully transparent and kind 1 opaque. Other kinds keep a random alpha of 4 bits per
    // texel.
    if (alphaKind == 0) block.alpha = 0;
    if (alphaKind == 1) block.alpha = ~0ull;
    return block;
}
}  // namespace

TEST(TrnBlock, BlendsLayersLikeTheReference) {
    TestRandom random;
    f64 maxDifference = 0, sum = 0;
    for (u32 run = 0; run < 4000; ++run) {
        // The alpha of the bottom layer plays no part in the reference, which starts with its
        // plain colour.
        const TrnAlphaBlock blocks[3] = {MakeRandomBlock(&random, 2),
                                         MakeRandomBlock(&random, random.Below(4)),
                                         MakeRandomBlock(&random, random.Below(4))};
        const TrnColorBlock out = TrnBlockCompose({&blocks[0], &blocks[1], &blocks[2]});
        ASSERT_FALSE(HasHoles(out)) << run;
        for (u32 i = 0; i < 16; ++i) {
            Texel expected = GetTexel(blocks[0].color, i);
            bool isMixed = false;
            for (u32 layer = 1; layer < 3; ++layer) {
                const f64 alpha = static_cast<f64>(blocks[layer].alpha >> 4 * i & 15) / 15;
                const Texel over = GetTexel(blocks[layer].color, i);
                // True if some layer so far is neither fully transparent nor fully opaque as a
                // block.
                isMixed |= blocks[layer].alpha && ~blocks[layer].alpha;
                // Ordinary blending from bottom to top: alpha 15 replaces the colour, 0 keeps it
                // and 5 moves it a third of the way.
                for (u32 k = 0; k < 3; ++k) expected.c[k] += alpha * (over.c[k] - expected.c[k]);
            }
            const Texel actual = GetTexel(out, i);
            f64 difference = 0;
            for (u32 k = 0; k < 3; ++k)
                difference = std::max(difference, std::abs(actual.c[k] - expected.c[k]));
            // Without mixed layers the result is exact. Mixed colours are approximated by points on one line in colour space.
            if (!isMixed) ASSERT_LT(difference, 1e-9) << run;
            maxDifference = std::max(maxDifference, difference);
            sum += difference;
        }
    }
    // Only the average over all texels is limited, as single mixed texels may be further off.
    EXPECT_LT(sum / (4000 * 16), 0.08) << "worst " << maxDifference;
}

TEST(TrnBlock, KeepsColoursOfAGradient) {
    // The same gradient from black to white in an opaque and a half transparent layer, with a transparent one between.
    const TrnAlphaBlock grey = {~0ull, {{0xFFFF, 0}, 0xE4E4E4E4}};
    TrnAlphaBlock veil = grey;
    // Blending a colour over itself changes nothing at 7/15 alpha, so the result must still be the
    // gradient.
    veil.alpha = 0x7777777777777777;
    const TrnColorBlock out = TrnBlockCompose({&grey, &g_trnClearBlock, &veil});
    for (u32 i = 0; i < 16; ++i)
        for (u32 k = 0; k < 3; ++k)
            EXPECT_NEAR(GetTexel(out, i).c[k], GetTexel(grey.color, i).c[k], 0.04) << i;

    const TrnColorBlock flat = {{0x1234, 0x1234}, 0};
    const TrnColorBlock half = TrnBlockReduce({flat, flat}, {flat, flat});
    EXPECT_EQ(half.colors[0], 0x1234);
    EXPECT_EQ(half.codes, 0u);

    // Four blocks of different grey. In the next smaller level, each is a quarter of one block.
    const auto makeGrey = [](u32 v) { return static_cast<u16>(v | 2 * v << 5 | v << 11); };
    // Green has 6 bits, so makeGrey doubles it: 30 gives 30/31 red and 60/63 green.
    const TrnColorBlock quarters[] = {{{makeGrey(30), makeGrey(30)}, 0},
                                      {{makeGrey(20), makeGrey(20)}, 0},
                                      {{makeGrey(10), makeGrey(10)}, 0},
                                      {{0, 0}, 0}};
    const TrnColorBlock reduced = TrnBlockReduce({quarters[0], quarters[1]}, {quarters[2], quarters[3]});
    for (u32 i = 0; i < 16; ++i) {
        // Picks the block by half row and half column: texel 6 comes from quarters[1], texel 13
        // from quarters[2].
        const TrnColorBlock & from = quarters[i % 4 / 2 + i / 8 * 2];
        EXPECT_NEAR(GetTexel(reduced, i).c[2], GetTexel(from, 0).c[2], 0.02) << i;
    }
}
