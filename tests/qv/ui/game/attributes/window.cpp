// The character window: factions, titles, account.
#include "qv/char/chclititle.h"
#include "qv/comm/comm.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"

TEST(CharacterWindow, ClickDisplaysAndHidesTitle) {
    constexpr u32 TITLE_OATHS = 1;
    Player player;
    const FrameId view = EnterTown(player);
    const auto sendCommand = [&](const char16_t * command) {
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(300);
    };
    sendCommand(u"/experience 1200");
    sendCommand(u"/points 800");
    ASSERT_TRUE(GmViewOpenWindow(view, GM_WINDOW_ATTRIBUTES));
    player.WaitUntil([&] { return player.CanSee("Reward points"); });
    EXPECT_TRUE(player.CanSee("The Free Harbours")) << "points with one faction make all factions visible";
    player.TakeScreenshot("character_factions");

    player.Click("Titles");
    player.WaitUntil([&] { return player.CanSee("Newcomer") || player.CanSee("Pathfinder"); });
    EXPECT_FALSE(player.CanSee("Bound by Oaths")) << "titles without points are not listed";
    sendCommand(u"/fame 1 3");
    sendCommand(u"/fame 2 20");
    player.WaitUntil([&] { return player.CanSee("Bound by Oaths") && player.CanSee("Warden of the Gate"); });
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(MissionCliGetPlayerId()), 0u);
    player.Click("Bound by Oaths (2)");
    player.WaitUntil([&] { return CharCliPlayerGetDisplayedTitle(MissionCliGetPlayerId()) != 0; });
    EXPECT_EQ(CharCliPlayerGetDisplayedTitle(MissionCliGetPlayerId()), CharCliTitleGet(TITLE_OATHS)->tier);
    player.TakeScreenshot("character_titles");
    player.Click("Bound by Oaths (2)");
    player.WaitUntil([&] { return CharCliPlayerGetDisplayedTitle(MissionCliGetPlayerId()) == 0; });

    player.Click("Account");
    player.Wait(300);
    player.TakeScreenshot("character_account");
}
