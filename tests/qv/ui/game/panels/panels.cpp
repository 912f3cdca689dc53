// What comes over the world when something is won or unlocked, the help guide, and the teams before a match.
#include "base/services/url.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"

static void Say(Player & player, const char16_t * command) {
    EXPECT_TRUE(CommSendChat(command, 0));
    player.Wait(300);
}

TEST(Panels, TellWhatIsUnlockedOneAfterTheOther) {
    Player player;
    EnterTown(player);
    Say(player, u"/unlock hero");
    Say(player, u"/unlock skill");
    Say(player, u"/unlock item");
    Say(player, u"/unlock map");
    for (const char * title : {"A new hero", "A new skill", "New equipment", "A new place"}) {
        player.Until([&] { return player.Sees(title); });
        player.Wait(1500);
        player.Picture(std::string("unlock ") + title);
        for (const char * other : {"A new hero", "A new skill", "New equipment", "A new place"})
            EXPECT_TRUE(other == std::string(title) || !player.Sees(other)) << title << ", " << other;
    }
    EXPECT_TRUE(player.Sees("is ready to join you")) << "it stands in the chat, too";
}

TEST(Panels, CelebrateWhatIsWon) {
    Player        player;
    const FrameId view = EnterTown(player);
    const auto    isThere = [=] { return FrameIsValid(FrameGetChild(view, GM_CHILD_QUEST_DONE)); };
    Say(player, u"/reward");
    player.Wait(1800);
    EXPECT_TRUE(player.Sees("The lanterns of the north quay"));
    EXPECT_TRUE(player.Sees("500 experience and 2 skill points"));
    player.Picture("reward");
    Say(player, u"/reward medal");  // takes the place of the first
    player.Wait(1800);
    EXPECT_FALSE(player.Sees("500 experience and"));
    EXPECT_TRUE(player.Sees("Silver"));
    player.Picture("reward medal");
    player.Until([&] { return !isThere(); });
    Say(player, u"/reward mission");
    EXPECT_TRUE(isThere());

    Say(player, u"/announce");
    player.Wait(500);
    EXPECT_TRUE(player.Sees("The Lantern Fair begins tonight"));
    player.Picture("announcement");
}

TEST(Panels, HelpKnowsWhatThePlayerHasToDoWith) {
    Player        player;
    const FrameId view = EnterTown(player);
    for (u32 skill = 1; skill <= 20; ++skill) HelpGuideNoteSkill(skill);
    HelpGuideNoteMission(WILDS, MISSION_MAP_GAME);
    GmViewOpenWindow(view, GM_WINDOW_HELP);
    player.Wait(500);
    EXPECT_TRUE(player.Sees("(town)"));
    EXPECT_TRUE(player.Sees("(wilderness)"));
    player.Picture("help");
    EXPECT_FALSE(player.Sees("Quests")) << "he has none";
    player.Click("Places of late");
    player.Wait(200);
    EXPECT_FALSE(player.Sees("(town)"));
    GmViewCloseWindow(view, GM_WINDOW_HELP);
    GmViewOpenWindow(view, GM_WINDOW_HELP);
    player.Wait(500);
    EXPECT_FALSE(player.Sees("(town)")) << "it stays closed";
    EXPECT_TRUE(player.Sees("Guides"));
}

TEST(Panels, TeamsStandAgainstEachOther) {
    constexpr u32 ARENA = 7;
    Player        player;
    EnterTown(player);
    const FrameId view = GoTo(player, ARENA);
    player.Until([&] { return player.Sees("The Quay Lanterns"); });
    player.Wait(3500);
    EXPECT_TRUE(player.Sees("Wardens of the Reed"));
    player.Picture("match");
    player.Until([=] { return !FrameGetChild(view, GM_CHILD_MATCH); });
}
