#include "qv/ui/game/observe/obpicker.h"
#include "testlib/test.h"
#include <algorithm>
#include <set>

// The choice of the next match in the automatic mode of observers.
TEST(ObPicker, PicksEachMatchOnceThenRepeats) {
    ObPicker picker;
    std::vector<u32> listedMatches = {1, 2, 3, 4, 5}, pickedMatches;
    EXPECT_EQ(picker.PickNext(), 0u);
    picker.UpdateListedGames(listedMatches);
    picker.ExcludeGames({4});
    for (u32 i = 0; i < 4; ++i) pickedMatches.push_back(picker.PickNext());
    EXPECT_EQ(std::set<u32>(pickedMatches.begin(), pickedMatches.end()), (std::set<u32>{1, 2, 3, 5}));
    EXPECT_EQ(picker.PickNext(), pickedMatches[2]);
    EXPECT_EQ(picker.PickNext(), pickedMatches[1]);

    // Ended and excluded matches are never picked; the others repeat endlessly.
    std::erase(listedMatches, pickedMatches[0]);
    picker.UpdateListedGames(listedMatches);
    picker.ExcludeGames({4, pickedMatches[3]});
    for (u32 i = 0, previousMatch = pickedMatches[1]; i < 20; ++i) {
        const u32 nextMatch = picker.PickNext();
        EXPECT_TRUE(nextMatch == pickedMatches[1] || nextMatch == pickedMatches[2]) << nextMatch;
        EXPECT_NE(nextMatch, previousMatch);
        previousMatch = nextMatch;
    }
    picker.ExcludeGames({});
    EXPECT_EQ(picker.PickNext(), 4u) << "the only match that was not picked yet";
    picker.UpdateListedGames({4});
    EXPECT_EQ(picker.PickNext(), 0u) << "the player is already watching it";
}
