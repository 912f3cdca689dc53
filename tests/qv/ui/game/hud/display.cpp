// The HUD during a mission, with the messages of the sandbox's game server.
#include "qv/char/chclistat.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/item/itcliset.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/ui/game/hud/gmlabel.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/peergame.h"
#include "testlib/player/gameharness.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"

TEST(Hud, ShowsLevelUpTimersHintsAndCinematic) {
    Player player;
    const FrameId view = EnterTown(player);
    const auto sendCommand = [&](const char16_t * command) {
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(300);
    };
    player.WaitUntil([&] { return player.CanSee("Town"); });
    player.Wait(2500);
    player.TakeScreenshot("hud_arrival");

    // Experience and skill points.
    sendCommand(u"/experience 700");
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_EXPERIENCE), 700u);
    EXPECT_FALSE(player.CanSee("Spend points"));
    sendCommand(u"/experience 1000");
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_LEVEL), 2u);
    EXPECT_TRUE(GmViewGetWindow(view, GM_WINDOW_DECK_BUILDER)) << "for the player's first skill points";
    FrameBroadcast(DeckBuilderToggle{});

    sendCommand(u"/clock 95");
    sendCommand(u"/progress");
    sendCommand(u"/wait 40");
    EXPECT_TRUE(player.CanSee("The tide returns"));
    EXPECT_TRUE(player.CanSee("Mending the reed bridge"));
    constexpr u32 CHILD_WAIT = 2, CHILD_CLOCK = 3;
    const FrameId missionStatus = FrameGetChild(FrameGetChild(view, GM_CHILD_MISSION_STATUS), 0);
    const FrameGeometry waitPanel = FrameGetGeometry(FrameGetChild(missionStatus, CHILD_WAIT)),
                        clockPanel = FrameGetGeometry(FrameGetChild(missionStatus, CHILD_CLOCK));
    const f32 centre = waitPanel.parentSize.x / 2;
    EXPECT_NEAR(waitPanel.position.x + waitPanel.size.x, centre - 5, 1) << "two panels flank the centre";
    EXPECT_NEAR(clockPanel.position.x, centre + 5, 1);
    EXPECT_GE(waitPanel.position.x, 0) << "cut off at the left edge of the screen";
    EXPECT_LE(clockPanel.position.x + clockPanel.size.x, clockPanel.parentSize.x);
    TopicHarness::Receive(
        StatusProgressRemovedMsg{.entry = 1});  // followed by a new one with the same number
    StatusProgressMsg secondProgress = {.entry = 1, .fraction = 0.5f};
    GameCopyText(secondProgress.caption, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Drying the eel nets"}}));
    TopicHarness::Receive(secondProgress);
    player.Wait(500);
    EXPECT_TRUE(player.CanSee("Drying the eel nets"));
    sendCommand(u"/hint 2");
    sendCommand(u"/hint 2");  // the repeated hint is ignored
    player.Wait(1500);
    EXPECT_TRUE(player.CanSee("This skill is ready"));
    player.TakeScreenshot("hud_status");
    player.WaitUntil([&] { return !player.CanSee("This skill is ready"); });
    player.Wait(500);
    EXPECT_FALSE(player.CanSee("This skill is ready")) << "the repeated hint must not be queued";
    sendCommand(u"/experience 4000");
    player.Click("Spend points");
    player.Wait(100);
    EXPECT_FALSE(PrefGetFlag(PREF_FLAG_POINTS_TO_SPEND));
    sendCommand(u"/progressend");
    sendCommand(u"/clock 0");
    sendCommand(u"/wait 0");
    player.WaitUntil(
        [&] { return !player.CanSee("The tide returns") && !player.CanSee("Drying the eel nets"); });

    sendCommand(u"/title");
    FrameBroadcast(NotifyText{TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"The ferry leaves at dusk."}})});
    player.Wait(2700);
    player.TakeScreenshot("hud_title");

    // A player who is alone can skip a cinematic.
    sendCommand(u"/scene");
    player.WaitUntil([] { return CinematicCliIsRunning(); });
    player.Wait(2500);
    player.TakeScreenshot("hud_scene");
    // Sent while the previous title is still fading out.
    FrameBroadcast(CinematicTitle{TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Low water"}}), nullptr, 5000});
    player.WaitUntil([&] { return player.CanSee("Low water"); });
    const FrameId skip = player.WaitForFrame("Skip");
    player.Click(skip);
    player.WaitUntil([] { return !CinematicCliIsRunning(); });
    EXPECT_FALSE(player.CanSee("Low water")) << "the title must disappear with the cinematic";
    player.Wait(600);  // the player's reaction time
    player.Click(skip);
    player.Wait(300);
    EXPECT_EQ(ItemCliGetActiveWeaponSet(), 0u) << "the weapon set below the button must not be selected";
    const FrameId cinematic = FrameGetChild(view, GM_CHILD_CINEMATIC);
    player.WaitUntil(
        [=] { return !FrameGetRelative(cinematic, FRAME_FIRST); });  // all its children are destroyed
}

TEST(Hud, TitleIsHeldForWholeSeconds) {
    GameHarness harness({});
    const FrameId label = LabelShow(
        FRAME_ROOT, 1, {.title = TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Low water"}}), .seconds = 3.4f});
    harness.Advance(2900);
    EXPECT_EQ(FrameGetOpacity(label), 1);
    harness.Advance(300);
    EXPECT_LT(FrameGetOpacity(label), 1);
}
