// What comes over the world when something is won or unlocked, the help guide, and the teams before a match.
#include "base/services/url.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/party/pycli.h"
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

TEST(Panels, LeaderChoosesAMissionAndItsFoe) {
    static GmMissionChosen  s_chosen;
    static constexpr u32    MAPS[] = {6, 7};
    static const MissionFoe FOES[] = {{11, TextId{1210}, TextId{839}}, {12, TextId{1151}, TextId{840}}};
    const MissionChoice     choice = {ArrayLength(MAPS), MAPS, ArrayLength(FOES), FOES};
    Player                  player;
    const FrameId           view = EnterTown(player);
    const auto              open = [&] {
        const FrameId window = GmViewOpenWindow(view, GM_WINDOW_MISSIONS, &choice);
        FrameSubclass(window, [](const FrameMsg & msg) {
            if (msg.id == FrameMsgNotify::ID &&
                msg.Data<FrameMsgNotify>().notify.notifyId == GM_MISSIONS_NOTIFY_CHOSEN)
                s_chosen =
                    *reinterpret_cast<const GmMissionChosen *>(msg.Data<FrameMsgNotify>().notify.param1);
            FrameCallBaseProc(msg);
        });
        player.Wait(500);
    };
    open();
    EXPECT_TRUE(player.Sees("Any mission"));
    player.Picture("missions");
    player.Click("Play");
    EXPECT_TRUE(s_chosen.map == 6 || s_chosen.map == 7) << s_chosen.map;
    EXPECT_TRUE(s_chosen.foe == 11 || s_chosen.foe == 12) << s_chosen.foe;
    EXPECT_FALSE(GmViewGetWindow(view, GM_WINDOW_MISSIONS));
}
