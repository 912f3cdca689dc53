// The division of text lines into bands and texture pages.
#include "engine/gr/fnt/fntband.h"
#include "testlib/test.h"
#include <bit>

// Checks how FontBands cuts a text rectangle into bands and places these in texture pages. Random
// rectangles have to be covered without a gap, from one column left of the text to one column
// right of it, and each band has to fit its page. A second test pins exact numbers.
TEST(FontBands, CoversTheText) {
    TestRandom random;
    for (u32 round = 0; round < 3000; ++round) {
        const i32 left = static_cast<i32>(random.Below(3) * random.Below(1000));
        const i32 width = static_cast<i32>(random.Below(random.OneIn(9) ? 20000 : 800));
        const i32 height = 1 + static_cast<i32>(random.Below(random.OneIn(3) ? 255 : 30));
        const FontBands bands({left, 0, left + width, height});
        i32 next = left - 1;
        for (u32 i = 0; i < bands.Count(); ++i) {
            const FontBand band = bands.GetBand(i);
            const Coord2u page = bands.GetPageDims(band.page);
            ASSERT_EQ(band.rect.left, next);
            ASSERT_LE(static_cast<u32>(band.Columns()), band.dims.x);
            ASSERT_LE(static_cast<u32>(band.Rows()), band.dims.y);
            ASSERT_LE(band.dims.x, page.x);
            ASSERT_LE(band.pageRow + band.dims.y, page.y);
            ASSERT_TRUE(std::has_single_bit(page.x) && std::has_single_bit(page.y));
            ASSERT_TRUE(page.x <= 256 && page.y <= 256 && page.x <= 8 * page.y);
            next = band.rect.right - 1;  // neighbouring bands share a column
        }
        ASSERT_EQ(next, left + width);
        ASSERT_EQ(bands.GetBand(bands.Count() - 1).page + 1, bands.GetPageCount());
    }
}

TEST(FontBands, LongLinesUseSeveralPages) {
    // With a margin column on either side the long line needs 602 columns. Two bands of 256 that
    // share a column reach only 511, so it takes three; at 32 rows each they fill 96, and the next
    // power of two is 128.
    const FontBands one({0, 0, 100, 21}), three({0, 0, 600, 21});
    EXPECT_EQ(one.Count(), 1u);
    EXPECT_EQ(one.GetPageDims(0), (Coord2u{128, 32}));
    EXPECT_EQ(three.Count(), 3u);
    EXPECT_EQ(three.GetPageCount(), 1u);
    EXPECT_EQ(three.GetPageDims(0), (Coord2u{256, 128}));
}
