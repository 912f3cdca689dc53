// The interface from its start on: as a player meets it.
#include "qv/ui/uiapi.h"
#include "testlib/player/player.h"

TEST(Start, ShowsTheScene) {
    Player player;
    player.Wait(200);
    EXPECT_EQ(UiGetState(), UI_STATE_PREGAME);
    player.Picture("start");
    std::printf("%s", player.Tree().c_str());
}
