// The boards of feats, the scores of a mission, and tournaments, as the sandbox plays them.
#include "qv/comm/comm.h"
#include "qv/mission/mscliscore.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"

static size_t Samples() { return CharCliScoreGetHistory(1, 0).size(); }

static void Say(Player & player, const char16_t * command) {
    EXPECT_TRUE(CommSendChat(command, 0));
    player.Wait(300);
}

TEST(Contests, BoardTellsWhoWasBest) {
    Player        player;
    const FrameId view = EnterTown(player);
    Say(player, u"/feats");
    player.Until([&] { return player.Sees("Maren Tal"); });
    EXPECT_TRUE(player.Sees("Best since this morning"));
    player.Wait(500);
    player.Picture("feats");
    player.Hover("Corvin Dace");
    player.Wait(1500);
    EXPECT_TRUE(player.Sees("Today, ")) << "a tip tells who was with him";
    player.Picture("feats tip");
    player.Click("Ever");
    player.Until([&] { return player.Sees("Best since the lamp was lit"); });
    player.Until([&] { return player.Sees("Maren Tal"); });
    GmViewCloseWindow(view, GM_WINDOW_FEATS);
}

TEST(Contests, ScoresGrowInTheirBoxesAndTheirChart) {
    Player        player;
    const FrameId view = EnterTown(player);
    Say(player, u"/scores");
    player.Until([&] { return player.Sees("Lanterns"); });
    GmViewOpenWindow(view, GM_WINDOW_SCORES);
    const size_t before = Samples();
    EXPECT_GE(before, 300u) << "what was played before he came";
    player.Wait(1500);
    player.Picture("scores");
    player.Until([=] { return Samples() > before; });
}

TEST(Contests, PartiesOfATournamentStandInPairsOrByRank) {
    Player        player;
    const FrameId view = EnterTown(player);
    Say(player, u"/tournaments");
    player.Until([&] { return player.Sees("Lantern Cup"); });
    player.Wait(500);
    player.Picture("tournaments");
    player.Click("Lantern Cup");
    player.Click("Who is in it");
    player.Until([&] { return player.Sees("The Quay Lanterns"); });
    EXPECT_TRUE(player.Sees("Semi-final") || player.Sees("Second round"));
    player.Wait(500);
    player.Picture("tournament");
    player.Click("Back");
    player.Wait(300);
    player.Click("Ferrymen's Evening");
    player.Click("Who is in it");
    player.Until([&] { return player.Sees("The Quay Lanterns"); });
    EXPECT_FALSE(player.Sees("Record")) << "they only sign up";
    GmViewCloseWindow(view, GM_WINDOW_TOURNAMENT);
}
