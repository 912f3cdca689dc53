/*
 * Pins down pixel conversion, mip level sizes and the memory layout of image blocks. An image is
 * one allocation: a table of level pointers, then the pixels, with level 0 the largest. The tests
 * allocate such blocks, resize or damage them, and check the outcome through ImgValidate. A level
 * count of 0 asks for the full chain down to 1 x 1.
 */
#include "engine/gr/img/img.h"
#include "base/rtl/mem.h"
#include "testlib/test.h"

TEST(ImgFmt, MasksAndPixels) {
    // Not RGB 888, which has 3 bytes per pixel.
    EXPECT_EQ(ImgFmtFromMasks({0xFF, 0xFF00, 0xFF0000, 0}), GR_FORMAT_XRGB8888);
    EXPECT_EQ(ImgFmtFromMasks({0, 0, 0xFF, 0xFF}, true), GR_FORMAT_AL8);
    // No format has these masks, so the format count comes back to mean no match.
    EXPECT_EQ(ImgFmtFromMasks({1, 2, 4, 8}), u32{GR_FORMATS});
    EXPECT_EQ(ImgFmtGetMasks(GR_FORMAT_RGB565), (ImgMasks{0x1F, 0x7E0, 0xF800, 0}));
    EXPECT_EQ(ImgFmtGetMasks(GR_FORMAT_R32F), ImgMasks{});

    EXPECT_EQ(ImgFmtConvertPixel(GR_FORMAT_RGB565, GR_FORMAT_ARGB8888, 0xFF0000FF), 0x001Fu);
    // Luminance is the plain mean of the channels: (0x30 + 0x60 + 0x93) / 3 = 291 / 3 = 97 = 0x61.
    EXPECT_EQ(ImgFmtConvertPixel(GR_FORMAT_L8, GR_FORMAT_ARGB8888, 0xFF306093), 0x61u);
    EXPECT_EQ(ImgFmtConvertPixel(GR_FORMAT_ARGB8888, GR_FORMAT_L8, 0x80), 0xFF808080);
    // The single byte fills alpha as well as colour, whereas L8 above becomes opaque.
    EXPECT_EQ(ImgFmtConvertPixel(GR_FORMAT_ARGB8888, GR_FORMAT_AL8, 0x80), 0x80808080);
    EXPECT_VERIFY(ImgFmtConvertPixel(GR_FORMAT_DXT1, GR_FORMAT_ARGB8888, 0));
    EXPECT_VERIFY(ImgFmtClassify(GR_FORMATS));
}

TEST(Img, LevelCountsAndSizes) {
    struct {
        Coord2u dims;
        // Sizes round up to a power of two: 6 counts as 8, 4, 2, 1 and gives 4 levels, where
        // truncated halving (6, 3, 1) would give 3.
        u32 levels;
    } counts[] = {{{1, 1}, 1},     {{4, 3}, 3},     {{6, 1}, 4},     {{384, 2}, 10},
                  {{256, 256}, 9}, {{3072, 1}, 13}, {{16384, 1}, 15}};
    for (const auto & c : counts)
        EXPECT_EQ(ImgCalcLevelCount(c.dims), c.levels) << c.dims.x << " x " << c.dims.y;
    EXPECT_VERIFY(ImgCalcLevelCount({0, 5}));

    EXPECT_EQ(ImgCalcFormatLevelSize(GR_FORMAT_DXT1, {1, 1}), 8u);
    // Level 8 is 1 x 1 but still takes a whole 16-byte block.
    EXPECT_EQ(ImgCalcFormatLevelSize(GR_FORMAT_DXT5, {256, 256}, 8), 16u);
    EXPECT_EQ(ImgCalcFormatLevelSize(GR_FORMAT_RGB888, {3, 1}), 9u);
    // More than 32 bits can hold.
    EXPECT_EQ(ImgCalcFormatLevelSize(GR_FORMAT_ARGB8888, {46341, 46341}), 8589953124u);
    EXPECT_GT(ImgCalcFormatLevelSize(GR_FORMAT_ARGB8888, {~0u, ~0u}), u64{MAX_ALLOC});
    // Cut to 32 bits, the size would be only 18532 bytes, so allocation must fail instead of
    // returning a block that is far too small.
    EXPECT_VERIFY(EXPECT_EQ(ImgAlloc(GR_FORMAT_ARGB8888, {46341, 46341}, 1, nullptr), nullptr));
}

TEST(Img, SmallestLevelIsStoredFirst) {
    ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {4, 4}, 0, nullptr);
    // The 1 x 1 level takes 4 bytes and the 2 x 2 level 16, hence offsets 0, 4 and 20 after the
    // 12-slot table.
    u8 * start = reinterpret_cast<u8 *>(image) + 12 * sizeof(u8 *);
    EXPECT_EQ(image[2], start);
    EXPECT_EQ(image[1], start + 4);
    EXPECT_EQ(image[0], start + 20);
    for (u32 slot = 3; slot < 12; slot++) EXPECT_EQ(image[slot], nullptr);

    image[0][0] = 1;
    image[1][0] = 2;
    image[2][0] = 3;
    // Levels keep their pixels by size, not index, so old level 0 becomes level 1.
    image = ImgRealloc(image, GR_FORMAT_ARGB8888, {8, 8}, 0);  // adds a larger level
    EXPECT_TRUE(ImgValidate(image, GR_FORMAT_ARGB8888, {8, 8}, 4));
    EXPECT_EQ(image[1][0] << 16 | image[2][0] << 8 | image[3][0], 0x010203);
    image = ImgRealloc(image, GR_FORMAT_ARGB8888, {2, 2}, 0);  // drops the two largest levels
    EXPECT_TRUE(ImgValidate(image, GR_FORMAT_ARGB8888, {2, 2}, 2));
    EXPECT_EQ(image[0][0] << 8 | image[1][0], 0x0203);
    MemFree(image);

    image = ImgAlloc(GR_FORMAT_L8, {4, 1}, 0, nullptr);
    image[0][3] = 5;
    image = ImgRealloc(image, GR_FORMAT_L8, {2048, 1}, 0);  // 12 levels need a larger pointer table
    EXPECT_TRUE(ImgValidate(image, GR_FORMAT_L8, {2048, 1}, 12));
    // Old level 0 was third from the end, so its index is now 12 - 3 = 9.
    EXPECT_EQ(image[9][3], 5);
    MemFree(image);

    image = ImgAlloc(GR_FORMAT_ARGB8888, {512, 512}, 0, nullptr);
    image[1][0] = 7;
    image = ImgRealloc(image, GR_FORMAT_ARGB8888, {256, 256}, 0);
    EXPECT_TRUE(ImgValidate(image, GR_FORMAT_ARGB8888, {256, 256}, 0));  // the levels are packed again
    EXPECT_EQ(image[0][0], 7);
    MemFree(image);
}

TEST(Img, ValidateRejectsForeignBlocks) {
    TestRandom random;
    for (u32 i = 0; i < 300; i++) {
        GrFormat format = static_cast<GrFormat>(random.Below(GR_FORMATS));
        Coord2u dims = {1 + random.Below(70), 1 + random.Below(70)};
        u32 levels = random.Below(9);
        u32 * palette = nullptr;
        ImgBits image = ImgAlloc(format, dims, levels, &palette);
        ASSERT_EQ(palette != nullptr, format == GR_FORMAT_P8);
        EXPECT_TRUE(ImgValidate(image, format, dims, levels, palette))
            << format << " " << dims.x << " x " << dims.y;
        // With one level, both sizes give the same pointer table, so comparing pointers alone
        // would not reject this.
        EXPECT_FALSE(ImgValidate(image, format, {dims.x * 64, dims.y * 64}, levels, palette));
        u32 slot = random.Below(12);
        // Clears a used slot or fills an unused one, so both missing and surplus levels must be
        // caught.
        image[slot] = image[slot] ? nullptr : image[0];
        EXPECT_FALSE(ImgValidate(image, format, dims, levels, palette)) << "slot " << slot;
        MemFree(image);

        if (format == GR_FORMAT_P8) continue;
        ImgCubeBits cube = ImgAllocCube(format, dims, levels);
        EXPECT_TRUE(ImgValidateCube(cube, format, dims, levels));
        // Both entries still belong to this cube; only their order is wrong.
        std::swap(cube[1], cube[2]);
        EXPECT_FALSE(ImgValidateCube(cube, format, dims, levels));
        MemFree(cube);
    }
    EXPECT_FALSE(ImgValidate(nullptr, GR_FORMAT_L8, {1, 1}, 0));
}
