#include "qv/ui/game/observe/obpicker.h"
#include "testlib/test.h"
#include <algorithm>
#include <set>

// The choice of the next match in the automatic mode of observers.
TEST(ObPicker, PicksEachMatchOnceThenRepeats) {
    ObPicker picker;
    std::vector<u32> listed = {1, 2, 3, 4, 5}, picked;
    EXPECT_EQ(picker.PickNext(), 0u);
    picker.UpdateListed(listed);
    picker.Exclude({4});
    for (u32 i = 0; i < 4; ++i) picked.push_back(picker.PickNext());
    EXPECT_EQ(std::set<u32>(picked.begin(), picked.end()), (std::set<u32>{1, 2, 3, 5}));
    EXPECT_EQ(picker.PickNext(), picked[2]);
    EXPECT_EQ(picker.PickNext(), picked[1]);

    // Ended and excluded matches are never picked; the others repeat endlessly.
    std::erase(listed, picked[0]);
    picker.UpdateListed(listed);
    picker.Exclude({4, picked[3]});
    for (u32 i = 0, last = picked[1]; i < 20; ++i) {
        const u32 next = picker.PickNext();
        EXPECT_TRUE(next == picked[1] || next == picked[2]) << next;
        EXPECT_NE(next, last);
        last = next;
    }
    picker.Exclude({});
    EXPECT_EQ(picker.PickNext(), 4u) << "the only match that was not picked yet";
    picker.UpdateListed({4});
    EXPECT_EQ(picker.PickNext(), 0u) << "the player is already watching it";
}
