// Who watches others: the list, the way there, and the two teams.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/view/ctlpage.h"
#include "engine/frame/frameint.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliobserve.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/mscliteam.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/chat/chatline.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/party/ptobserve.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gameguild.h"
#include "testlib/player/town.h"

TEST(Observe, WatchesAMatch) {
    constexpr u32 ARENA = 7;
    Player player;
    EnterTown(player);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_MAP));
    player.WaitForFrame("MapWindow");
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.WaitForFrame("ObserveSelect");
    player.WaitUntil([] { return MissionCliObserveGetCount() == 1; });
    player.Wait(500);
    player.TakeScreenshot("observe_list");
    player.Click("ObserveSelect/BtnWatch");
    player.WaitUntil([] { return MissionCliGetMapId() == ARENA && GameView(); });
    EXPECT_TRUE(MissionCliIsObserver());
    player.WaitUntil([] { return PartyCliIsObservedParty(); });
    player.Wait(4000);
    player.TakeScreenshot("observe_match");
    EXPECT_TRUE(player.Find("Kills"));
    player.Resize({1366, 768});
    player.Wait(100);
    const auto rect = [&](const char * what) { return FrameFind(player.Find(what))->outer; };
    const Rect2f map = rect("MapWindow"), skills = rect("SkillMonitor");
    EXPECT_TRUE(skills.x1 <= map.x0 || skills.y0 >= map.y1) << "he does not see what the chosen one does";
    player.Resize({1024, 768});

    // Nobody sees him there. He sees the fight, and whomever he chooses.
    EXPECT_FALSE(CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    u32 count = 0;
    const u32 * const teams = MissionCliGetTeams(&count);
    ASSERT_EQ(count, 2u);
    const PlayerId last = PartyCliGetPlayer(MissionCliGetTeamPartyId(teams[1], 0), 3)->player;
    ASSERT_NE(AvGetFocusAgent(), CharCliPlayerGetAgent(last));
    FrameBroadcast(PlayerSelect{SELECT_BY_CLICK | SELECT_DOUBLE_CLICK, last});
    player.WaitUntil([=] { return AvGetFocusAgent() == CharCliPlayerGetAgent(last); });
    EXPECT_EQ(CharCliAgentGetAllegiance(AvGetFocusAgent()), CHAR_SELF);
    const auto bars = [&](u32 team) {  // of all its members, below the fight
        const FrameId strip = FrameGetChild(player.Find("ObservedPartiesHud"), 0);
        return FrameGetGeometry(FrameGetChild(strip, MissionCliGetTeamPartyId(team, 0)));
    };
    player.Wait(100);
    EXPECT_LT(bars(teams[0]).position.x, bars(teams[1]).position.x) << "each team keeps its side";

    // What he says there is for those who watch with him, and changes nothing at home.
    const u32 tabAtHome = PrefGetValue(PREF_VALUE_CHAT_TAB);
    GmChatOpen(player.Find("Chat"));
    EXPECT_EQ(CtlPageGetCurrent(player.WaitForFrame("Chat/Tabs")), CHAT_TAB_TEAM);
    player.Click("Chat/Tabs/Alliance");
    EXPECT_EQ(CtlPageGetCurrent(player.Find("Chat/Tabs")), CHAT_TAB_ALLIANCE);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_CHAT_TAB), tabAtHome);
    constexpr char SAID[] = "Hold the left side";
    CommPostCodedText(CHAT_TEAM, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Hold the left side"}}));
    GmChatClose(player.Find("Chat"));  // it was open for one line alone
    GmChatOpen(player.Find("Chat"));
    player.WaitUntil([&] { return player.CanSee(SAID); });
    player.Click("Chat/Filters/Observers");
    player.WaitUntil([&] { return !player.CanSee(SAID); });
    GmChatClose(player.Find("Chat"));

    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_PARTY));
    const FrameId window = player.WaitForFrame("Party");
    player.Wait(500);
    player.TakeScreenshot("observe_party");
    EXPECT_GE(FrameGetGeometry(window).size.x, UiDlgGetTitleWidth(window)) << "the team's name is cut";

    // One more party window opens above the button that requests it.
    const FrameId another = FrameGetChild(FrameGetChild(FindFrame(PtObserveProc), 0), 0);
    FrameMove(window, {300, 200});
    player.Wait(100);
    const Rect2f asker = FrameFind(another)->outer;
    player.Click(another);
    player.Wait(100);
    const FrameId second = FrameGetChild(GameView(), GM_CHILD_PARTY_SPAWNED);
    ASSERT_TRUE(second);
    const Rect2f opened = FrameFind(second)->outer;
    player.TakeScreenshot("observe_second_party");
    EXPECT_NEAR(opened.y0, asker.y1, 1);
    EXPECT_NEAR(opened.x0 + opened.x1, asker.x0 + asker.x1, 2);
    FrameClose(second);

    // Somebody's line breaks for a moment, and he comes back as another party.
    constexpr u32 ANOTHER = 77;
    const auto button = [](u32 party) {
        constexpr u32 TEAMS = 0;
        return FrameGetChild(FrameGetChild(FindFrame(PtObserveProc), TEAMS), 1 + party);
    };
    const u32 team = teams[0], other = teams[1], previous = MissionCliGetTeamPartyId(team, 0);
    EXPECT_TRUE(button(previous));
    player.Servers().Run([&] {
        GamePlayer & watcher = *player.Servers().Game().Find(u"Sorrel Vane");
        TeamPartyMsg tell = {.team = team, .party = ANOTHER, .color = team};
        GameCopyText(tell.name, u"The Quay Lanterns");
        watcher.Send(TeamRemovedMsg{.team = team});
        watcher.Send(tell);
    });
    player.WaitUntil([=] { return button(ANOTHER) != FRAME_NONE; });
    EXPECT_FALSE(button(previous));
    player.Wait(100);
    EXPECT_LT(bars(team).position.x, bars(other).position.x);
    EXPECT_GT(bars(team).size.x, 0) << "his party's bars are there, too";

    // What he closes and opens over the match is at home as he has left it.
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_MAP));
    EXPECT_FALSE(player.Find("MapWindow"));
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.WaitForFrame("Friends");

    // The way out leads to where he was, also when the list of characters does not say where that is.
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("Yes");
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
    WaitForArrival(player);
    EXPECT_FALSE(MissionCliIsObserver());
    EXPECT_TRUE(player.Find("MapWindow"));
    EXPECT_FALSE(player.Find("Friends"));

    // So it does into his guild's hall, which has no other entrance than its key.
    TravelToGuildHall hall = {};
    ASSERT_TRUE(GuildCliGetHallKey(&hall.key));
    FrameBroadcast(hall);
    for (const bool asksForIt : {false, true}) {
        player.WaitUntil([] { return MissionCliGetMapId() == GAME_HALL_MAP; });
        WaitForArrival(player);
        MissionCliObserveRequestList();
        player.WaitUntil([] { return MissionCliObserveGetCount() == 1; });
        EXPECT_TRUE(MissionCliObserveGame(MissionCliObserveGetByIndex(0)->key));
        player.WaitUntil([] { return MissionCliGetMapId() == ARENA && GameView(); });
        asksForIt ? FrameBroadcast(TravelToOwnMap{}) : FrameBroadcast(TravelToDistrict{0, 0, 0, 0});
    }
    player.WaitUntil([] { return MissionCliGetMapId() == GAME_HALL_MAP; });
}

// One match after the other, until he unticks it: also when he opens the list another time.
TEST(Observe, GoesOnFromMatchToMatch) {
    constexpr u32 ARENA = 7;
    Player player;
    EnterTown(player);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("ObserveSelect/ChkAuto");
    player.WaitForFrame("ObserveSelect/TxtNext");
    player.Click("ObserveSelect/BtnClose");
    player.WaitUntil([&] { return !player.Find("ObserveSelect"); });
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.WaitForFrame("ObserveSelect/TxtNext");
    EXPECT_TRUE(CtlBtnIsChecked(player.Find("ObserveSelect/ChkAuto")));

    player.WaitUntil([] { return MissionCliGetMapId() == ARENA && GameView(); });
    player.Wait(2000);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("Yes");
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
    WaitForArrival(player);
    EXPECT_TRUE(player.Find("ObserveSelect/TxtNext")) << "the next one follows";
    player.Click("ObserveSelect/ChkAuto");
    player.Wait(300);
    EXPECT_FALSE(player.Find("ObserveSelect/TxtNext"));
}
