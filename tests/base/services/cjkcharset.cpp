#include "base/services/cjkcharset.h"
#include "testlib/test.h"

TEST(CjkCharset, SetsAreComplete) {
    struct Set {
        u8  flag;
        u32 characters;  // as the standard counts them
    };
    for (const Set & set : {Set{CJK_KS_X_1001, 4620},
                            {CJK_JIS_LEVEL_1, 2966},
                            {CJK_JIS_LEVEL_2, 3390},
                            {CJK_BIG5_LEVEL_1, 5401},
                            {CJK_GB_2312, 6763}}) {
        u32 count = 0;
        for (u32 character = 0; character < 0x11000; ++character)
            count += (CjkCharsetFlags(character) & set.flag) != 0;
        EXPECT_EQ(count, set.characters) << u32{set.flag};
    }
}

TEST(CjkCharset, KnownCharacters) {
    EXPECT_EQ(CjkCharsetFlags(0x4E00), CJK_KS_X_1001 | CJK_JIS_LEVEL_1 | CJK_BIG5_LEVEL_1 | CJK_GB_2312);
    EXPECT_EQ(CjkCharsetFlags(0x9F8D),
              CJK_KS_X_1001 | CJK_JIS_LEVEL_1 | CJK_BIG5_LEVEL_1);  // dragon, traditional
    EXPECT_EQ(CjkCharsetFlags(0x9F99), CJK_GB_2312);                // and simplified
    EXPECT_EQ(CjkCharsetFlags('a'), 0);
}
