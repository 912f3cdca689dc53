// Observing matches: the list of matches, the display of both teams, the observer chat, and the way back.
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
#include "sandbox/peer/game/guild/gameguild.h"
#include "testlib/player/town.h"

TEST(Observe, ObserverWatchesMatchAndReturnsToOwnMap) {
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
    EXPECT_TRUE(player.CanSee("In progress for 0"));
    player.Click("ObserveSelect/BtnWatch");
    player.WaitUntil([] { return MissionCliGetMapId() == ARENA && GameView(); });
    EXPECT_TRUE(MissionCliIsObserver());
    player.WaitUntil([] { return PartyCliIsObservedParty(); });
    player.Wait(4000);
    player.TakeScreenshot("observe_match");
    EXPECT_TRUE(player.Find("Kills"));
    player.Resize({1366, 768});
    player.Wait(100);
    const auto getRect = [&](const char * frameName) { return FrameFind(player.Find(frameName))->outer; };
    const Rect2f mapRect = getRect("MapWindow"), skillMonitorRect = getRect("SkillMonitor");
    EXPECT_TRUE(skillMonitorRect.x1 <= mapRect.x0 || skillMonitorRect.y0 >= mapRect.y1)
        << "the map must not cover the skill monitor";
    player.Resize({1024, 768});

    const FrameId hideBox = player.Find("Hide interface");
    player.Click(hideBox);
    player.Wait(2000);
    player.TakeScreenshot("observe_countdown");
    EXPECT_GE(FrameGetGeometry(hideBox).size.x, FrameCalcSize(hideBox).x) << "the countdown is cut off";
    player.Click(hideBox);

    // An observer has no agent, and can follow any player.
    EXPECT_FALSE(CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    u32 teamCount = 0;
    const u32 * const teams = MissionCliGetTeams(&teamCount);
    ASSERT_EQ(teamCount, 2u);
    const PlayerId lastPlayer = PartyCliGetPlayer(MissionCliGetTeamPartyId(teams[1], 0), 3)->player;
    ASSERT_NE(AvGetFocusAgent(), CharCliPlayerGetAgent(lastPlayer));
    FrameBroadcast(PlayerSelect{SELECT_BY_CLICK | SELECT_DOUBLE_CLICK, lastPlayer});
    player.WaitUntil([=] { return AvGetFocusAgent() == CharCliPlayerGetAgent(lastPlayer); });
    EXPECT_EQ(CharCliAgentGetAllegiance(AvGetFocusAgent()), CHAR_SELF);
    const auto getHealthBars = [&](u32 team) {  // the health bars of a team at the lower edge of the screen
        const FrameId barContainer = FrameGetChild(player.Find("ObservedPartiesHud"), 0);
        return FrameGetGeometry(FrameGetChild(barContainer, MissionCliGetTeamPartyId(team, 0)));
    };
    player.Wait(100);
    EXPECT_LT(getHealthBars(teams[0]).position.x, getHealthBars(teams[1]).position.x)
        << "each team keeps its side";
    const u32 teamsByDistance[] = {teams[1], teams[0]};
    for (const u32 count : {1u, 2u}) {  // the first team leaves and returns
        FrameBroadcast(ObserveTeamsChanged{count, teamsByDistance});
        player.Wait(100);
    }
    EXPECT_GT(getHealthBars(teams[0]).position.x, getHealthBars(teams[1]).position.x)
        << "the team that is shown already must not move";

    // The chat is shared with other observers, and does not change the settings of the normal chat.
    const u32 ownChatTab = PrefGetValue(PREF_VALUE_CHAT_TAB);
    GmChatOpen(player.Find("Chat"));
    EXPECT_EQ(CtlPageGetCurrent(player.WaitForFrame("Chat/Tabs")), CHAT_TAB_TEAM);
    player.Click("Chat/Tabs/Alliance");
    EXPECT_EQ(CtlPageGetCurrent(player.Find("Chat/Tabs")), CHAT_TAB_ALLIANCE);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_CHAT_TAB), ownChatTab);
    constexpr char CHAT_LINE[] = "Hold the left side";
    CommPostCodedText(CHAT_TEAM, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Hold the left side"}}));
    GmChatClose(player.Find("Chat"));  // it was only open for one line
    GmChatOpen(player.Find("Chat"));
    player.WaitUntil([&] { return player.CanSee(CHAT_LINE); });
    player.Click("Chat/Filters/Observers");
    player.WaitUntil([&] { return !player.CanSee(CHAT_LINE); });
    GmChatClose(player.Find("Chat"));

    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_PARTY));
    const FrameId partyWindow = player.WaitForFrame("Party");
    player.Wait(500);
    player.TakeScreenshot("observe_party");
    EXPECT_GE(FrameGetGeometry(partyWindow).size.x, UiDlgGetTitleWidth(partyWindow))
        << "the team's name is cut";

    // One more party window opens above the button that requests it.
    const FrameId openButton = FrameGetChild(FrameGetChild(FindFrame(PtObserveProc), 0), 0);
    FrameMove(partyWindow, {300, 200});
    player.Wait(100);
    const Rect2f buttonRect = FrameFind(openButton)->outer;
    player.Click(openButton);
    player.Wait(100);
    const FrameId secondWindow = FrameGetChild(GameView(), GM_CHILD_EXTRA_PARTY);
    ASSERT_TRUE(secondWindow);
    const Rect2f secondRect = FrameFind(secondWindow)->outer;
    player.TakeScreenshot("observe_second_party");
    EXPECT_NEAR(secondRect.y0, buttonRect.y1, 1);
    EXPECT_NEAR(secondRect.x0 + secondRect.x1, buttonRect.x0 + buttonRect.x1, 2);
    FrameClose(secondWindow);

    // A party leaves and returns with another ID, as after a lost connection.
    constexpr u32 NEW_PARTY = 77;
    const auto getPartyButton = [](u32 party) {
        constexpr u32 TEAMS = 0;
        return FrameGetChild(FrameGetChild(FindFrame(PtObserveProc), TEAMS), 1 + party);
    };
    const u32 team = teams[0], otherTeam = teams[1], previousParty = MissionCliGetTeamPartyId(team, 0);
    EXPECT_TRUE(getPartyButton(previousParty));
    player.Servers().Run([&] {
        GamePlayer & observer = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        TeamPartyMsg msg = {.team = team, .party = NEW_PARTY, .teamColor = team};
        GameCopyText(msg.name, u"The Quay Lanterns");
        observer.Send(TeamRemovedMsg{.team = team});
        observer.Send(msg);
    });
    player.WaitUntil([=] { return getPartyButton(NEW_PARTY) != FRAME_NONE; });
    EXPECT_FALSE(getPartyButton(previousParty));
    player.Wait(100);
    EXPECT_GT(getHealthBars(team).position.x, getHealthBars(otherTeam).position.x)
        << "the new party must take the place of the previous one";
    EXPECT_GT(getHealthBars(team).size.x, 0) << "the new party must have bars";

    // Windows that are opened or closed while observing do not change those of the player's own map.
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_MAP));
    EXPECT_FALSE(player.Find("MapWindow"));
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_FRIENDS));
    player.WaitForFrame("Friends");

    // Leaving returns to the previous map.
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("Yes");
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
    WaitForArrival(player);
    EXPECT_FALSE(MissionCliIsObserver());
    EXPECT_TRUE(player.Find("MapWindow"));
    EXPECT_FALSE(player.Find("Friends"));

    // The same for a guild hall, which can only be entered with its key.
    TravelToGuildHall hallTravel = {};
    ASSERT_TRUE(GuildCliGetHallKey(&hallTravel.key));
    FrameBroadcast(hallTravel);
    for (const bool isOwnMapRequested : {false, true}) {
        player.WaitUntil([] { return MissionCliGetMapId() == GAME_GUILD_HALL_MAP; });
        WaitForArrival(player);
        MissionCliObserveRequestList();
        player.WaitUntil([] { return MissionCliObserveGetCount() == 1; });
        EXPECT_TRUE(MissionCliObserveGame(MissionCliObserveGetByIndex(0)->key));
        player.WaitUntil([] { return MissionCliGetMapId() == ARENA && GameView(); });
        isOwnMapRequested ? FrameBroadcast(TravelToOwnMap{}) : FrameBroadcast(TravelToDistrict{0, 0, 0, 0});
    }
    player.WaitUntil([] { return MissionCliGetMapId() == GAME_GUILD_HALL_MAP; });
}

TEST(Observe, AutomaticModeContinuesUntilUnchecked) {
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
    EXPECT_TRUE(player.Find("ObserveSelect/TxtNext")) << "the next match must be announced";
    player.Click("ObserveSelect/ChkAuto");
    player.Wait(300);
    EXPECT_FALSE(player.Find("ObserveSelect/TxtNext"));
}
