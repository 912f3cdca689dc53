/*
 * Tests the block encoder and decoder against a reference implementation, fixed expected blocks
 * and round trips with error limits. FillBlock supplies varied content for the reference
 * comparison, which demands identical endpoints and indices. The round trips for solid colours and
 * alpha halves limit the loss instead. The last test requires that ImgBlt gives the same pixels
 * for a whole image, partial edge blocks included, as ImgDxtDecodeBlock gives for single blocks.
 */
#include "engine/gr/img/imgdxt.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"
#include "pixels.h"
#include "referencedxt.h"
#include "testlib/test.h"

namespace {

constexpr ImgDxtCoding DXT1 = {IMG_DXT_ALPHA_1BIT, IMG_DXT_COLOR_PLAIN};
constexpr ImgDxtCoding DXTL = {IMG_DXT_ALPHA_INTERPOLATED, IMG_DXT_COLOR_SCALED};

// Fills a block with typical content: noise, gradients or few colours, with or without transparent pixels.
void FillBlock(TestRandom & random, u32 pixels[16]) {
    u32 kind = random.Below(5);
    u32 a = static_cast<u32>(random.Next());
    u32 b = static_cast<u32>(random.Next());
    for (u32 i = 0; i < 16; i++) {
        u32 pixel = 0;
        for (u32 c = 0; c < 32; c += 8) {
            u32 from = a >> c & 0xFF, to = b >> c & 0xFF;
            // t moves a channel from a at 0 to b at 255. Kind 1 rises evenly, as 15 * 17 = 255,
            // kind 2 picks one of the ends for each channel, and kind 3 stays close to a. Kind 4
            // discards the result and uses a throughout.
            u32 t = kind == 0   ? random.Below(256)
                    : kind == 1 ? i * 17
                    : kind == 2 ? 255 * random.Below(2)
                                : random.Below(20);
            pixel |= (from * (255 - t) + to * t) / 255 << c;
        }
        pixels[i] = kind == 4 ? a : pixel;
        if (random.OneIn(2)) pixels[i] |= 0xFF000000;
    }
}

}  // namespace

TEST(ImgDxt, MatchesReferenceEncoder) {
    TestRandom random;
    for (u32 i = 0; i < 20000; i++) {
        u32 pixels[16];
        FillBlock(random, pixels);
        ImgDxtColorHalf half;
        ASSERT_EQ(ImgDxtEncodeBlock(reinterpret_cast<u8 *>(&half), pixels, DXT1), 8u);
        reference::Colors expected = reference::EncodeColors(pixels, 128);
        ASSERT_EQ(half, (ImgDxtColorHalf{static_cast<u16>(expected.c0), static_cast<u16>(expected.c1),
                                         expected.indices}))
            << "block " << i;

        // Pixel k owns bits 2k and 2k + 1 of the indices, so the reference palette is enough to
        // check the decoder.
        u32 decoded[16], palette[4];
        ImgDxtDecodeBlock(decoded, reinterpret_cast<u8 *>(&half), DXT1);
        reference::Palette(palette, half.color0, half.color1);
        for (u32 k = 0; k < 16; k++) ASSERT_EQ(decoded[k], palette[half.indices >> (2 * k) & 3]);
    }
}

TEST(ImgDxt, DecodesKnownBlocks) {
    auto encode = [](u32 pixel) {
        u32 pixels[16];
        std::fill_n(pixels, 16, pixel);
        ImgDxtColorHalf half;
        ImgDxtEncodeBlock(reinterpret_cast<u8 *>(&half), pixels, DXT1);
        return half;
    };
    // The endpoint order selects the mode: 0xFFFF > 0xFFFE means four colours, while 0 and 1 mean
    // three colours, with index 3 for transparent pixels.
    EXPECT_EQ(encode(0xFFFFFFFF), (ImgDxtColorHalf{0xFFFF, 0xFFFE, 0}));
    EXPECT_EQ(encode(0x00000000), (ImgDxtColorHalf{0, 1, 0xFFFFFFFF}));

    EXPECT_EQ(ImgDxtEncodeSolid(0xFFFFFF, false), (ImgDxtColorHalf{0xFFFF, 0xFFFE, 0}));
    // Black must keep color0 > color1, so color0 is 1 and index 1 selects the black color1.
    EXPECT_EQ(ImgDxtEncodeSolid(0x000000, false), (ImgDxtColorHalf{1, 0, 0x55555555}));
    EXPECT_EQ(ImgDxtEncodeSolid(0xFFFFFF, true), (ImgDxtColorHalf{0xFFFF, 0xFFFF, 0xAAAAAAAA}));

    u32 palette[4];
    ImgDxtGetPalette(palette, {0xF800, 0x001F, 0});
    // Two thirds of 255 are 170 = 0xAA and one third is 85 = 0x55.
    EXPECT_EQ(palette[2], 0xFFAA0055);
    EXPECT_EQ(palette[3], 0xFF5500AA);
}

TEST(ImgDxt, SolidColoursRoundTrip) {
    for (u32 color = 0; color < 0x1000000; color += 7) {
        u32 palette[4];
        ImgDxtColorHalf half = ImgDxtEncodeSolid(color, false);
        // Without this order the block would switch to three-colour mode. The variant with true
        // has no such condition, but is allowed one more unit of error.
        ASSERT_GT(half.color0, half.color1);
        ImgDxtGetPalette(palette, half);
        ASSERT_LE(Difference(palette[half.indices & 3], color | 0xFF000000), 2u) << std::hex << color;
        half = ImgDxtEncodeSolid(color, true);
        ImgDxtGetPalette(palette, half);
        ASSERT_LE(Difference(palette[half.indices & 3], color | 0xFF000000), 3u) << std::hex << color;
    }
}

TEST(ImgDxt, AlphaHalvesRoundTrip) {
    TestRandom random;
    for (u32 i = 0; i < 5000; i++) {
        u32 pixels[16], decoded[16] = {};
        // low + range is at most 256, so the alphas fit into a byte.
        u32 low = random.Below(256), range = 1 + random.Below(256 - low);
        for (u32 & pixel : pixels)
            pixel = (random.OneIn(8) ? 255 * random.Below(2) : low + random.Below(range)) << 24;
        // 4-bit alphas are 17 apart, so the nearest is at most 8.5 away, hence the limit of 9.
        ImgDxtDecodeAlpha4(decoded, ImgDxtEncodeAlpha4(pixels));
        for (u32 k = 0; k < 16; k++) ASSERT_LE(Difference(decoded[k], pixels[k]), 9u);

        u64 half = ImgDxtEncodeAlpha8(pixels);
        ImgDxtDecodeAlpha8(decoded, half);
        // Minimum and maximum start crossed over. If all alphas are 0 or 255, ends[1] stays below
        // ends[0] and the step becomes 1.
        u32 ends[2] = {255, 0};
        for (u32 pixel : pixels)
            if (pixel >> 24 != 0 && pixel >> 24 != 255) {
                ends[0] = std::min(ends[0], pixel >> 24);
                ends[1] = std::max(ends[1], pixel >> 24);
            }
        // The step of the mode with fewer interpolated alphas.
        u32 step = ends[1] > ends[0] ? (ends[1] - ends[0]) / 5 + 1 : 1;
        for (u32 k = 0; k < 16; k++) {
            u32 alpha = pixels[k] >> 24;
            // Alphas 0 and 255 must come back exactly. Ends of 50 and 150 give a step of 100 / 5 +
            // 1 = 21 and so allow an error of 11 for the others.
            ASSERT_LE(Difference(decoded[k], pixels[k]), alpha == 0 || alpha == 255 ? 0 : step / 2 + 1)
                << alpha;
        }
    }
    for (u32 alpha = 0; alpha < 256; alpha++)
        EXPECT_EQ(ImgDxtGetUniformAlpha(ImgDxtEncodeSolidAlpha(alpha)), alpha);
    // Bytes 0 and 1 are the endpoints 10 and 0. The set bits above them give the first three
    // pixels other indices than the rest.
    EXPECT_EQ(ImgDxtGetUniformAlpha(0x0000000000FF0000 | 10), IMG_DXT_MIXED_ALPHA);
}

TEST(ImgDxt, ScaledColoursKeepDarkGreys) {
    u32 pixels[16], decoded[16];
    // Steps of plain 5-bit channels are about 8 wide, too coarse to keep these greys within 2.
    for (u32 i = 0; i < 16; i++) pixels[i] = 0xFF000000 | i * 0x010101;
    u8 block[16];
    ASSERT_EQ(ImgDxtEncodeBlock(block, pixels, DXTL), 16u);
    ImgDxtDecodeBlock(decoded, block, DXTL);
    for (u32 i = 0; i < 16; i++) EXPECT_LE(Difference(decoded[i], pixels[i]), 2u) << i;
}

// Whole rows of blocks are converted with SIMD instructions if the CPU has them.
TEST(ImgDxt, ImagesMatchSingleBlocks) {
    TestRandom random;
    for (u32 i = 0; i < 300; i++) {
        GrFormat format = (GrFormat[]){GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}[i % 3];
        Coord2u dims = {1 + random.Below(90), 1 + random.Below(10)};
        std::vector<u8> blocks(ImgCalcFormatLevelSize(format, dims));
        random.Fill(blocks.data(), blocks.size());
        std::vector<u32> pixels(dims.x * dims.y);
        u8 * to = reinterpret_cast<u8 *>(pixels.data());
        const u8 * from = blocks.data();
        ImgBlt({.bits = &to, .format = GR_FORMAT_ARGB8888}, {.bits = &from, .format = format}, dims);
        // Rounds up to include a partial block: 90 pixels need 23 blocks.
        u32 across = (dims.x + 3) / 4;
        for (u32 block = 0; block < blocks.size() / (format == GR_FORMAT_DXT1 ? 8 : 16); block++) {
            u32 expected[16];
            ImgDxtDecodeBlock(expected, from + block * (format == GR_FORMAT_DXT1 ? 8 : 16),
                              ImgDxtGetCoding(format));
            for (u32 k = 0; k < 16; k++) {
                u32 x = block % across * 4 + k % 4, y = block / across * 4 + k / 4;
                // Edge blocks also hold pixels outside the image, which have no counterpart in the
                // output.
                if (x < dims.x && y < dims.y)
                    ASSERT_EQ(pixels[y * dims.x + x], expected[k]) << format << " block " << block;
            }
        }
    }
}
