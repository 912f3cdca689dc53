#include "engine/text/textfixup.h"
#include "testlib/test.h"

TEST(TextFixup, TheFirstThatFitsCounts) {
    struct Case {
        u32 hash, language, position;
        i32 rule;  // -1: none
    };
    static constexpr Case cases[] = {
        {0x33A5EAC2, 2, 0, 3}, {0x33A5EAC2, 1, 0, -1},  {0x9BB7CEB3, 3, 0, 3},
        {0x9BB7CEB3, 3, 1, 4}, {0x47988080, 0, 0, -1},  {0x47988080, 18, 2, 5},
        {0, 18, 2, -1},        {0xFFFFFFFF, 18, 2, -1}, {0xE87B47E7, 4, 1, 0},
    };
    for (const Case & each : cases) {
        const TextFixupRule * rule = TextFixupFindRule(each.hash, each.language, each.position);
        EXPECT_EQ(rule ? rule->rule : -1, each.rule) << std::hex << each.hash << ' ' << each.language;
    }
}
