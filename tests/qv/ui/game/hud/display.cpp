// What a mission shows on the screen, as the sandbox's server causes it.
#include "qv/char/chclistat.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/peergame.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"

TEST(Display, TellsWhatGoesOn) {
    Player player;
    const FrameId view = EnterTown(player);
    const auto say = [&](const char16_t * command) {
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(300);
    };
    player.WaitUntil([&] { return player.CanSee("Town"); });
    player.Wait(2500);
    player.TakeScreenshot("hud_arrival");

    // Experience, and what it brings.
    say(u"/experience 700");
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_EXPERIENCE), 700u);
    EXPECT_FALSE(player.CanSee("Unspent points"));
    say(u"/experience 1000");
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_LEVEL), 2u);
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_DECK_BUILDER)) << "to spend his first points";
    FrameBroadcast(DeckBuilderToggle{});

    say(u"/clock 95");
    say(u"/progress");
    say(u"/wait 40");
    EXPECT_TRUE(player.CanSee("The tide returns"));
    EXPECT_TRUE(player.CanSee("Mending the reed bridge"));
    TopicHarness::Receive(StatusProgressRemovedMsg{.entry = 1});  // another work begins at once
    StatusProgressMsg another = {.entry = 1, .fraction = 0.5f};
    GameCopyText(another.caption, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Drying the eel nets"}}));
    TopicHarness::Receive(another);
    player.Wait(500);
    EXPECT_TRUE(player.CanSee("Drying the eel nets"));
    say(u"/hint 2");
    say(u"/hint 2");  // a second time it changes nothing
    player.Wait(1500);
    EXPECT_TRUE(player.CanSee("This skill is ready"));
    player.TakeScreenshot("hud_status");
    player.WaitUntil([&] { return !player.CanSee("This skill is ready"); });
    player.Wait(500);
    EXPECT_FALSE(player.CanSee("This skill is ready")) << "it has not waited twice";
    say(u"/experience 4000");
    player.Click("Unspent points");
    player.Wait(100);
    EXPECT_FALSE(PrefGetFlag(PREF_FLAG_POINTS_TO_SPEND));
    say(u"/progressend");
    say(u"/clock 0");
    say(u"/wait 0");
    player.WaitUntil(
        [&] { return !player.CanSee("The tide returns") && !player.CanSee("Drying the eel nets"); });

    say(u"/title");
    FrameBroadcast(NotifyText{TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"The ferry leaves at dusk."}})});
    player.Wait(2700);
    player.TakeScreenshot("hud_title");

    // A scene, which the only player may skip.
    say(u"/scene");
    player.WaitUntil([] { return CinematicCliIsRunning(); });
    player.Wait(2500);
    player.TakeScreenshot("hud_scene");
    FrameBroadcast(  // the title before it still fades away
        CinematicTitle{TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Low water"}}), nullptr, 5000});
    player.WaitUntil([&] { return player.CanSee("Low water"); });
    player.Click("Skip");
    player.WaitUntil([] { return !CinematicCliIsRunning(); });
    EXPECT_FALSE(player.CanSee("Low water")) << "its title goes with it";
    const FrameId scene = FrameGetChild(view, GM_CHILD_CINEMATIC);
    player.WaitUntil([=] { return !FrameGetRelative(scene, FRAME_FIRST); });  // nothing of it stays
}
