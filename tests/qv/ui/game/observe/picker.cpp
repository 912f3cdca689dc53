#include "qv/ui/game/observe/obpicker.h"
#include "testlib/test.h"
#include <algorithm>
#include <set>

TEST(ObPicker, ShowsEachMatchOnceThenGoesBack) {
    ObPicker picker;
    std::vector<u32> listed = {1, 2, 3, 4, 5}, seen;
    EXPECT_EQ(picker.PickNext(), 0u);
    picker.Update(listed);
    picker.Exclude({4});
    for (u32 i = 0; i < 4; ++i) seen.push_back(picker.PickNext());
    EXPECT_EQ(std::set<u32>(seen.begin(), seen.end()), (std::set<u32>{1, 2, 3, 5}));
    EXPECT_EQ(picker.PickNext(), seen[2]);
    EXPECT_EQ(picker.PickNext(), seen[1]);

    // What is over, or does not interest him any more, never comes; the others go on without an end.
    std::erase(listed, seen[0]);
    picker.Update(listed);
    picker.Exclude({4, seen[3]});
    for (u32 i = 0, last = seen[1]; i < 20; ++i) {
        const u32 next = picker.PickNext();
        EXPECT_TRUE(next == seen[1] || next == seen[2]) << next;
        EXPECT_NE(next, last);
        last = next;
    }
    picker.Exclude({});
    EXPECT_EQ(picker.PickNext(), 4u) << "new to him";
    picker.Update({4});
    EXPECT_EQ(picker.PickNext(), 0u) << "he sees it already";
}
