// A player in the town: he walks, looks around and opens windows with real keys and the real mouse.
#include "testlib/player/town.h"
#include "qv/agentview/avapi.h"
#include "qv/ui/game/camera/gmcam.h"

TEST(Town, IsWalkedThrough) {
    Player player;
    EnterTown(player);
    player.Picture("town");
    const u32     own = CharCliAgentGetControlled();
    const Coord3f before = AvGetPosition(own);
    player.Key('W');
    player.Wait(1000);
    const Coord3f after = AvGetPosition(own);
    EXPECT_NE(before, after);
    player.Picture("town_walked");
}
