/*
 * Tests image operations (smaller levels, mirroring, colour adjustment, resizing and alpha
 * unpacking) on pixel data built in memory. A typical test fills a level with random or patterned
 * pixels, runs one operation, decodes the result with ToArgb and compares it with values worked
 * out pixel by pixel. Where a format or a filter loses precision, the comparison allows a
 * tolerance instead of demanding equality. Mirroring and colour adjustment overwrite their input,
 * so tests that need the old pixels decode or copy them first. Formats that an operation cannot
 * handle must fail its check, which EXPECT_VERIFY catches.
 */
#include "engine/gr/img/img.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgflip.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"
#include "pixels.h"
#include "testlib/test.h"
#include <cmath>

namespace {

// Alphas are random too, so a test that needs particular alphas has to overwrite them afterwards.
std::vector<u32> MakeRandomPixels(TestRandom & random, Coord2u dims) {
    std::vector<u32> pixels(dims.x * dims.y);
    random.Fill(pixels.data(), pixels.size() * 4);
    return pixels;
}

}  // namespace

TEST(ImgMip, ArgbMatchesReference) {
    TestRandom random;
    for (u32 i = 0; i < 300; i++) {
        // Widths go up to 128 and heights up to 4, so one side can already be 1 while the other is
        // still halved. A 1 x 1 image has no smaller level.
        Coord2u dims = {1u << random.Below(8), 1u << random.Below(3)};
        if (dims == Coord2u{1, 1}) continue;
        std::vector<u32> above = MakeRandomPixels(random, dims);
        for (u32 & pixel : above)  // random alphas, opaque, or mostly equal alphas
            if (i % 3)
                pixel = (pixel & 0xFFFFFF) | (i % 3 == 1 ? 0xFF000000 : random.OneIn(9) ? 0 : 0x40000000);
        Coord2u next = ImgCalcLevelDims(dims, 1);
        std::vector<u32> level(next.x * next.y);
        u8 * levels[2] = {reinterpret_cast<u8 *>(above.data()), reinterpret_cast<u8 *>(level.data())};
        ImgMipGenerate(levels, ARGB, dims, 1, 2);

        // A step is 2 on a halved side and 1 on a side that is already 1. From 8 x 1 to 4 x 1,
        // each new pixel covers n = 2 * 1 old ones.
        u32 stepX = dims.x / next.x, stepY = dims.y / next.y, n = stepX * stepY;
        for (u32 y = 0; y < next.y; y++)
            for (u32 x = 0; x < next.x; x++) {
                u32 alphas = 0, sums[3] = {}, weighted[3] = {};
                bool equal = true;
                u32 first = above[y * stepY * dims.x + x * stepX];
                for (u32 k = 0; k < n; k++) {
                    u32 pixel = above[(y * stepY + k / stepX) * dims.x + x * stepX + k % stepX];
                    alphas += pixel >> 24;
                    equal &= pixel >> 24 == first >> 24;
                    for (u32 c = 0; c < 3; c++)
                        sums[c] += Channel(pixel, c), weighted[c] += Channel(pixel, c) * (pixel >> 24);
                }
                // The mean alpha is truncated, not rounded: 0x40, 0x40, 0x40 and 0 sum to 192 and
                // give 48.
                u32 expected = alphas / n << 24;
                // Equal alphas give a rounded plain mean, differing ones a truncated mean weighted
                // by alpha. The latter cannot divide by 0, since a zero sum means that all alphas
                // are 0 and therefore equal. Green 200 at alpha 0x40 beside green 10 at alpha 0
                // gives 200 * 64 / 64 = 200.
                for (u32 c = 0; c < 3; c++)
                    expected |= (equal ? (sums[c] + n / 2) / n : weighted[c] / alphas) << (8 * c);
                ASSERT_EQ(level[y * next.x + x], expected)
                    << dims.x << " x " << dims.y << " at " << x << "," << y;
            }
    }
}

TEST(ImgMip, AveragesEachFormat) {
    TestRandom random;
    for (u32 i = 0; i < GR_FORMATS; i++) {
        const auto format = static_cast<GrFormat>(i);
        std::vector<u8> above(ImgCalcFormatLevelSize(format, {32, 32})),
            level(ImgCalcFormatLevelSize(format, {32, 32}, 1));
        u8 * levels[2] = {above.data(), level.data()};
        if (format == GR_FORMAT_R32F || format == GR_FORMAT_P8 || format == GR_FORMAT_VU88 ||
            format == GR_FORMAT_DXTN) {
            EXPECT_VERIFY(ImgMipGenerate(levels, format, {32, 32}, 1, 2));
            continue;
        }
        std::vector<u32> pixels(32 * 32);  // a smooth gradient, whose colours lie on a line in colour space
        // The factor runs from 0 to 62, so red and green reach at most 248 and blue 124, and no
        // channel carries into the next.
        for (u32 i = 0; i < pixels.size(); i++) pixels[i] = 0xFF000000 | (i % 32 + i / 32) * 0x040402;
        u8 * to = above.data();
        const u8 * from = reinterpret_cast<const u8 *>(pixels.data());
        ImgBlt({.bits = &to, .format = format}, {.bits = &from, .format = ARGB}, {32, 32});
        ImgMipGenerate(levels, format, {32, 32}, 1, 2);
        // The reference is the large level as the format stored it, not the original gradient, so
        // losses in the first conversion do not count against the filter.
        std::vector<u32> was = ToArgb(above, format, {32, 32}), is = ToArgb(level, format, {16, 16});
        for (u32 i = 0; i < is.size(); i++)
            for (u32 c = 0; c < 4; c++) {
                // One row of the small level spans two rows of 32, hence 64. Pixel 17, at column 1
                // of row 1, starts at 64 + 2 = 66, which is column 2 of row 2.
                u32 corner = i / 16 * 64 + i % 16 * 2;
                u32 mean = (Channel(was[corner], c) + Channel(was[corner + 1], c) +
                            Channel(was[corner + 32], c) + Channel(was[corner + 33], c) + 2) /
                           4;
                // A four-bit channel has steps of 255 / 15 = 17, so these formats may be off by
                // one step.
                ASSERT_NEAR(Channel(is[i], c), mean,
                            format == GR_FORMAT_AL44 || format == GR_FORMAT_ARGB4444 ? 17 : 10)
                    << "format " << format << " channel " << c;
            }
    }
    std::vector<u8> odd(6 * 6 * 4);
    // One buffer stands for all three levels. It has the size of the largest, so the smaller ones
    // fit as well.
    u8 * levels[3] = {odd.data(), odd.data(), odd.data()};
    // The second level has 3 x 3 pixels, which cannot be halved.
    EXPECT_VERIFY(ImgMipGenerate(levels, ARGB, {6, 6}, 1, 3));
}

// Half of the pixels are transparent. Their colour must not show in the smaller level.
TEST(ImgMip, TransparentPixelsDoNotBleed) {
    constexpr Coord2u DIMS = {8, 8}, HALF_DIMS = {4, 4};
    for (GrFormat format : {ARGB, GR_FORMAT_ARGB4444, GR_FORMAT_ARGB1555, GR_FORMAT_AL88, GR_FORMAT_AL44,
                            GR_FORMAT_DXT1, GR_FORMAT_DXT2, GR_FORMAT_DXT3, GR_FORMAT_DXT4, GR_FORMAT_DXT5}) {
        std::vector<u32> pixels(DIMS.x * DIMS.y);
        // The width is even, so opaque green and transparent white alternate by column, and each 2
        // x 2 group has two pixels of each. An unweighted mean would lift green from 64 to about
        // 160, far outside the tolerance of 9.
        for (u32 i = 0; i < pixels.size(); i++) pixels[i] = i % 2 ? 0x00FFFFFF : 0xFF004000;
        std::vector<u8> above(ImgCalcFormatLevelSize(format, DIMS)),
            level(ImgCalcFormatLevelSize(format, DIMS, 1));
        u8 * levels[2] = {above.data(), level.data()};
        const u8 * from = reinterpret_cast<const u8 *>(pixels.data());
        ImgBlt({.bits = levels, .format = format}, {.bits = &from, .format = ARGB}, DIMS);
        ImgMipGenerate(levels, format, DIMS, 1, 2);
        for (u32 pixel : ToArgb(level, format, HALF_DIMS)) {
            ASSERT_NEAR(Channel(pixel, 1), Channel(ToArgb(above, format, DIMS)[0], 1), 9) << format;
            // The true mean alpha is 127, between the four-bit values 0x77 and 0x88, so the bound
            // accepts the lower one.
            ASSERT_GE(Channel(pixel, 3), 0x77u) << format;
        }
    }
}

// Wide images are filtered in groups of blocks, narrow ones block by block.
TEST(ImgMip, BlockGroupsMatchSingleBlocks) {
    TestRandom random;
    for (GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}) {
        constexpr Coord2u DIMS = {128, 16}, SLICE = {8, 16};
        std::vector<u8> above(ImgCalcFormatLevelSize(format, DIMS)),
            complete(ImgCalcFormatLevelSize(format, DIMS, 1));
        random.Fill(above.data(), above.size());
        // Random bytes hardly ever give uniform blocks, so some are planted. In DXT1 each run is a
        // transparent white block; in the 16-byte formats the runs fall by turns on the alpha half
        // and the colour half.
        for (usize i = 0; i < above.size(); i += 40) std::fill_n(&above[i], 8, 0xFF);
        std::vector<u8> sliced = complete;
        u8 * levels[2] = {above.data(), complete.data()};
        ImgMipGenerate(levels, format, DIMS, 1, 2);
        // A pitch is the distance between rows of blocks, for DXT1 128 / 4 * 8 = 256 bytes above
        // and 128 below. The slices need the pitches of the whole image, because their own rows
        // are only two blocks and one block wide.
        u32 bytes = format == GR_FORMAT_DXT1 ? 8 : 16, pitches[2] = {DIMS.x / 4 * bytes, DIMS.x / 8 * bytes};
        for (u32 i = 0; i < DIMS.x / SLICE.x; i++) {
            u8 * slice[2] = {&above[2 * i * bytes], &sliced[i * bytes]};
            ImgMipGenerate(slice, format, SLICE, 1, 2, pitches);
        }
        EXPECT_EQ(complete, sliced) << format;
    }
}

TEST(ImgFlip, MirrorsDecodedPixels) {
    TestRandom random;
    for (u32 i = 0; i < 4000; i++) {
        GrFormat format = static_cast<GrFormat>(random.Below(GR_FORMATS));
        bool blocks = ImgFmtClassify(format) & IMG_FMT_COMPRESSED;
        // Sides of block formats are either whole blocks, up to 80 pixels, or at most 4 pixels, so
        // no partial block lies beside a complete one. That mix is left to
        // IncompleteBlocksAreReencoded, which allows a tolerance; here the match must be exact.
        auto side = [&] {
            return blocks && random.OneIn(2) ? 4 * (1 + random.Below(20)) : 1 + random.Below(blocks ? 4 : 90);
        };
        Coord2u dims = {side(), side()};
        bool flipX = random.OneIn(2), flipY = random.OneIn(2);
        std::vector<u8> bytes(ImgCalcFormatLevelSize(format, dims));
        random.Fill(bytes.data(), bytes.size());
        // Each replacement has the same size per pixel, one byte for P8 and L8, four for R32F and
        // ARGB, so the buffer still fits.
        if (format == GR_FORMAT_P8) format = GR_FORMAT_L8;
        if (format == GR_FORMAT_R32F) format = ARGB;
        std::vector<u32> oldPixels = ToArgb(bytes, format, dims);
        u8 * bits = bytes.data();
        ImgFlip(&bits, format, dims, 1, flipX, flipY);
        std::vector<u32> newPixels = ToArgb(bytes, format, dims);
        for (u32 y = 0; y < dims.y; y++)
            for (u32 x = 0; x < dims.x; x++)
                ASSERT_EQ(newPixels[y * dims.x + x],
                          oldPixels[(flipY ? dims.y - 1 - y : y) * dims.x + (flipX ? dims.x - 1 - x : x)])
                    << "format " << format << " " << dims.x << " x " << dims.y << " flips " << flipX << flipY;
    }
}

TEST(ImgFlip, MirrorsEachLevel) {
    u8 largest[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, next[] = {1, 2}, last[] = {1};
    u8 * levels[] = {largest, next, last};
    // Flipping both ways reverses the bytes of each level, so the 2 x 1 level becomes {2, 1} and
    // the single pixel stays.
    ImgFlip(levels, GR_FORMAT_L8, {4, 3}, 3, true, true);
    for (u8 i = 0; i < 12; i++) EXPECT_EQ(largest[i], 12 - i);
    EXPECT_EQ(next[0] << 8 | next[1], 0x0201);
    EXPECT_EQ(last[0], 1);
}

TEST(ImgFlip, IncompleteBlocksAreReencoded) {
    std::vector<u32> pixels(36);
    for (u32 i = 0; i < 36; i++) pixels[i] = 0xFF000000 | (i % 6 * 40) << 8;
    std::vector<u8> bytes(ImgCalcFormatLevelSize(GR_FORMAT_DXT1, {6, 6}));
    u8 * bits = bytes.data();
    const u8 * from = reinterpret_cast<const u8 *>(pixels.data());
    ImgBlt({.bits = &bits, .format = GR_FORMAT_DXT1}, {.bits = &from, .format = ARGB}, {6, 6});
    // Six columns fill one block and half of another. Mirroring brings old columns 5 to 2 into the
    // first block, which mixes pixels of both, so reordering blocks and indices is not enough.
    ImgFlip(&bits, GR_FORMAT_DXT1, {6, 6}, 1, true, false);
    std::vector<u32> newPixels = ToArgb(bytes, GR_FORMAT_DXT1, {6, 6});
    // The tolerance is half the step of 40 between columns, so an image shifted by one column
    // fails.
    for (u32 i = 0; i < 36; i++) EXPECT_NEAR(Channel(newPixels[i], 1), (5 - i % 6) * 40, 20) << i;
}

TEST(ImgAdjust, AppliesMatrix) {
    TestRandom random;
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    ImgMatrixHueSaturation(0.7f, 1.3f, 0.9f, &matrix);
    ImgMatrixBrightnessContrast3(0.1f, -0.05f, 0, 1.2f, &matrix);
    ImgMatrixScale(1, 0.8f, 1.1f, &matrix);
    std::vector<u32> pixels = MakeRandomPixels(random, {50, 50}), oldPixels = pixels;
    u8 * bits = reinterpret_cast<u8 *>(pixels.data());
    ImgAdjustColors(&bits, ARGB, {50, 50}, 1, matrix);
    for (u32 i = 0; i < pixels.size(); i++) {
        for (u32 row = 0; row < 3; row++) {
            // Column 3 is an offset in units of channel values, added unscaled. Row and column 0
            // belong to the lowest byte, blue.
            f64 expected = matrix.m[row][3];
            for (u32 c = 0; c < 3; c++) expected += f64{matrix.m[row][c]} * Channel(oldPixels[i], c);
            ASSERT_NEAR(Channel(pixels[i], row), std::clamp(std::floor(expected), 0.0, 255.0), 1);
        }
        ASSERT_EQ(pixels[i] >> 24, oldPixels[i] >> 24);
    }

    // The identity matrix changes nothing in any format, and a hue change keeps greys grey.
    ImgMatrixIdentity(&matrix);
    for (u32 i = 0; i < GR_FORMAT_DXTL; i++) {
        const auto format = static_cast<GrFormat>(i);
        std::vector<u8> bytes(ImgCalcFormatLevelSize(format, {16, 16}));
        random.Fill(bytes.data(), bytes.size());
        std::vector<u32> was = format == GR_FORMAT_P8 ? std::vector<u32>() : ToArgb(bytes, format, {16, 16});
        u8 * level = bytes.data();
        if (format == GR_FORMAT_R32F || format == GR_FORMAT_A8 || format == GR_FORMAT_P8 ||
            format == GR_FORMAT_VU88 || format == GR_FORMAT_DXTA) {
            EXPECT_VERIFY(ImgAdjustColors(&level, format, {16, 16}, 1, matrix));
            continue;
        }
        // Allocated separately, so that the address sanitizer knows its end.
        std::vector<u8> next(ImgCalcFormatLevelSize(format, {16, 16}, 1));
        u8 * levels[] = {level, next.data()};
        ImgAdjustColors(levels, format, {16, 16}, 2, matrix);
        // Formats after GR_FORMAT_DXT1 in the enum only have to get through the call; their pixels
        // are not compared. The order of the enum thus decides what is checked here.
        if (format <= GR_FORMAT_DXT1) EXPECT_EQ(ToArgb(bytes, format, {16, 16}), was) << format;
    }
    ImgMatrixHueSaturation(2, 0.5f, 1, &matrix);
    u32 grey = 0xFF808080;
    u8 * level = reinterpret_cast<u8 *>(&grey);
    ImgAdjustColors(&level, ARGB, {1, 1}, 1, matrix);
    for (u32 c = 0; c < 3; c++) EXPECT_NEAR(Channel(grey, c), 0x80, 1);
}

TEST(ImgAdjust, PreservesDxt1Mode) {
    ImgColorMatrix black;
    ImgMatrixIdentity(&black);
    ImgMatrixScale(0, 0, 0, &black);
    // The first four bytes are two little-endian 565 colours. 0xF800 before 0x001F selects four
    // opaque colours; the reverse order selects three colours and a transparent one. 0xE4 is 11 10
    // 01 00 in binary, so each row uses the indices 0 to 3 from left to right.
    std::vector<u8> opaque = {0, 0xF8, 0x1F, 0, 0xE4, 0xE4, 0xE4, 0xE4},
                    holes = {0x1F, 0, 0, 0xF8, 0xE4, 0xE4, 0xE4, 0xE4};
    for (std::vector<u8> * block : {&opaque, &holes}) {
        u8 * bits = block->data();
        // Both endpoints turn black. Stored as an equal pair they would select the mode with
        // transparency, and index 3 of the opaque block would become a hole.
        ImgAdjustColors(&bits, GR_FORMAT_DXT1, {4, 4}, 1, black);
        std::vector<u32> pixels = ToArgb(*block, GR_FORMAT_DXT1, {4, 4});
        for (u32 i = 0; i < 16; i++)
            EXPECT_EQ(pixels[i], block == &holes && i % 4 == 3 ? 0 : 0xFF000000) << i;
    }
}

// Inverting colours also swaps the order of a block's two endpoint colours.
TEST(ImgAdjust, InvertsBlocks) {
    TestRandom random;
    ImgColorMatrix negative;
    ImgMatrixIdentity(&negative);
    // Contrast -1 without a brightness change maps a value v to 255 - v.
    ImgMatrixBrightnessContrast(0, -1, &negative);
    for (u32 i = 0; i < 1000; i++) {
        GrFormat format = (GrFormat[]){GR_FORMAT_DXT1, GR_FORMAT_DXT3, GR_FORMAT_DXT5}[i % 3];
        // 16 pixels at 4 bits take 8 bytes, at 8 bits 16 bytes, which is twice the bit count.
        std::vector<u8> block(ImgFmtGetBitCount(format) * 2);
        random.Fill(block.data(), block.size());
        // Bytes 9 and 11 are the high bytes of the two colours, so the first is at least 0x8000
        // and the second at most 0x7FFF. DXT1 blocks stay fully random and so occur in both modes.
        if (block.size() == 16) block[9] |= 0x80, block[11] &= 0x7F;  // color0 > color1: four-colour mode
        std::vector<u32> oldPixels = ToArgb(block, format, {4, 4});
        u8 * bits = block.data();
        ImgAdjustColors(&bits, format, {4, 4}, 1, negative);
        std::vector<u32> newPixels = ToArgb(block, format, {4, 4});
        for (u32 k = 0; k < 16; k++) {
            ASSERT_EQ(newPixels[k] >> 24, oldPixels[k] >> 24);
            for (u32 c = 0; c < 3; c++)
                ASSERT_NEAR(Channel(newPixels[k], c), 255 - Channel(oldPixels[k], c), 10)
                    << "block " << i << " of " << format;
        }
    }
}

// DXTL blocks store brightness in the alpha half, so both halves change.
TEST(ImgAdjust, AdjustsDxtlBrightness) {
    ImgColorMatrix negative;
    ImgMatrixIdentity(&negative);
    ImgMatrixBrightnessContrast(0, -1, &negative);
    std::vector<u32> greys(8 * 4);
    // The greys run from 40 to 102, so their inverses run from 215 down to 153 and nothing is
    // clamped.
    for (u32 i = 0; i < greys.size(); i++) greys[i] = 0xFF000000 | (40 + 2 * i) * 0x010101;
    std::vector<u8> blocks(2 * 16);
    u8 * bits = blocks.data();
    const u8 * from = reinterpret_cast<const u8 *>(greys.data());
    ImgBlt({.bits = &bits, .format = GR_FORMAT_DXTL}, {.bits = &from, .format = GR_FORMAT_ARGB8888}, {8, 4});
    ImgAdjustColors(&bits, GR_FORMAT_DXTL, {8, 4}, 1, negative);
    const std::vector<u32> newPixels = ToArgb(blocks, GR_FORMAT_DXTL, {8, 4});
    for (u32 i = 0; i < 3 * greys.size(); i++)
        ASSERT_NEAR(Channel(newPixels[i / 3], i % 3), 255 - Channel(greys[i / 3], i % 3), 10) << i / 3;
}

// Compares with 16 weights per pixel in double precision.
TEST(ImgScale, MatchesScalarReference) {
    TestRandom random;
    // Cubic filter weights for the four neighbours of a point at fraction t; a larger a makes the
    // negative outer weights stronger. They add up to 1 for every t and a. With both at 0.5 they
    // are -0.0625, 0.5625, 0.5625 and -0.0625.
    auto weights = [](f64 t, f64 a, f64 w[4]) {
        w[0] = -a * t * t * t + 2 * a * t * t - a * t;
        w[1] = (2 - a) * t * t * t + (a - 3) * t * t + 1;
        w[2] = (a - 2) * t * t * t + (3 - 2 * a) * t * t + a * t;
        w[3] = a * t * t * t - a * t * t;
    };
    for (u32 i = 0; i < 40; i++) {
        Coord2u from = {1 + random.Below(40), 1 + random.Below(40)},
                to = {1 + random.Below(40), 1 + random.Below(40)};
        // Odd rounds halve the image exactly. Then sx is 2 * x + 0.5, so the fraction is always
        // 0.5.
        if (i % 2) from = {32, 16}, to = {16, 8};
        std::vector<u32> source = MakeRandomPixels(random, from), dest(to.x * to.y);
        f32 sharpness = random.Unit();
        ImgScale(dest.data(), to, source.data(), from, sharpness);
        for (u32 y = 0; y < to.y; y++)
            for (u32 x = 0; x < to.x; x++) {
                // Pixel centres are mapped, not corners. Enlarging 1 pixel to 4 puts x = 0 at 0.5
                // / 4 - 0.5 = -0.375, with floor -1 and fraction 0.625.
                f64 sx = (x + 0.5) * from.x / to.x - 0.5, sy = (y + 0.5) * from.y / to.y - 0.5;
                f64 wx[4], wy[4], plain[4] = {}, weighted[4] = {};
                weights(sx - std::floor(sx), sharpness, wx);
                weights(sy - std::floor(sy), sharpness, wy);
                for (i32 k = 0; k < 16; k++) {
                    i32 px = static_cast<i32>(std::floor(sx)) - 1 + k % 4,
                        py = static_cast<i32>(std::floor(sy)) - 1 + k / 4;
                    i32 w = static_cast<i32>(from.x), h = static_cast<i32>(from.y);
                    // Edges wrap round as in a tiled texture. In C++ the remainder of a negative
                    // number is not positive, so the size is added and the remainder taken again:
                    // px = -2 with w = 5 gives 3.
                    u32 pixel = source[static_cast<u32>((py % h + h) % h * w + (px % w + w) % w)];
                    for (u32 c = 0; c < 4; c++) {
                        plain[c] += wx[k % 4] * wy[k / 4] * Channel(pixel, c);
                        weighted[c] += wx[k % 4] * wy[k / 4] * Channel(pixel, c) * Channel(pixel, 3);
                    }
                }
                u32 pixel = dest[y * to.x + x];
                f64 alpha = std::clamp(plain[3], 0.0, 255.0);
                ASSERT_NEAR(Channel(pixel, 3), alpha, 0.51);
                // Rounding decides whether the pixel counts as transparent or opaque.
                if (alpha < 1 || alpha > 254.4) continue;
                // At this point clamping has left alpha unchanged, so the division exactly undoes
                // the weighting by alpha.
                for (u32 c = 0; c < 3; c++)
                    ASSERT_NEAR(Channel(pixel, c), std::clamp(weighted[c] / alpha, 0.0, 255.0), 0.6)
                        << x << "," << y;
            }
    }
}

TEST(ImgUnpack, ExpandsOneOfTwoMasks) {
    for (GrFormat format : {ARGB, GR_FORMAT_DXT5})
        for (bool lower : {true, false}) {
            std::vector<u32> pixels(16, 0x64112233);     // 100
            std::fill_n(pixels.begin(), 8, 0xC8112233);  // 200
            std::vector<u8> bytes(64);
            u8 * bits = bytes.data();
            const u8 * from = reinterpret_cast<const u8 *>(pixels.data());
            ImgBlt({.bits = &bits, .format = format}, {.bits = &from, .format = ARGB}, {4, 4});
            std::vector<u8> next(ImgCalcFormatLevelSize(format, {4, 4}, 1));
            u8 * levels[] = {bits, next.data()};
            ImgUnpack(levels, format, {4, 4}, 2, lower);
            std::vector<u32> newPixels = ToArgb(bytes, format, {4, 4});
            // With lower, alpha is doubled and capped at 255, so 200 gives 255 and 100 gives 200.
            // Otherwise 256 is taken off the double and the result stops at 0, so 200 gives 144
            // and 100 gives 0.
            EXPECT_EQ(newPixels[0] >> 24, lower ? 255u : 144u);
            EXPECT_EQ(newPixels[15] >> 24, lower ? 200u : 0u);
        }
    // All indices are 0, so each pixel has the block's first alpha.
    u8 blocks[4][16] = {{1}, {2}, {3}, {200, 100}};
    // The level has 2 x 2 blocks, stored row by row from blocks[0]. Position 1, 1 falls into the
    // last one, and 0.1, 0.9 into the first of the second row.
    EXPECT_EQ(ImgSampleAlpha(blocks[0], GR_FORMAT_DXT5, {8, 8}, {1, 1}), 200u);
    EXPECT_EQ(ImgSampleAlpha(blocks[0], GR_FORMAT_DXT5, {8, 8}, {0.1f, 0.9f}), 3u);
    // A position outside 0 to 1 fails a check and still returns 255, so both are tested at once.
    EXPECT_VERIFY(EXPECT_EQ(ImgSampleAlpha(blocks[0], GR_FORMAT_DXT5, {8, 8}, {1.5f, 0}), 255u));
}
