// Party search: listings, requests to join, henchmen and heroes; and the battle guide of a guild hall.
#include "engine/controls/edit/ctledit.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include <string_view>

static constexpr u32 HALL = 61;

static u32 FindListing(std::u16string_view leader) {
    u32 cursor = 0;
    while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor))
        if (listing->leader == leader) return listing->id;
    return 0;
}

TEST(PartySearch, ListingFindsMembersAndBattleStarts) {
    Player player;
    EnterTown(player);
    player.Click("Party search");
    player.WaitForFrame("PartySearch");
    player.WaitUntil([] { return FindListing(u"Tilda Marrow") != 0; });
    player.Wait(300);
    player.TakeScreenshot("search_parties");
    EXPECT_TRUE(player.Find("here"));
    EXPECT_TRUE(CommSendChat(u"/district 3", 0));  // the other parties stay in district 1
    player.WaitUntil([&] { return !player.Find("here"); });
    EXPECT_TRUE(CommSendChat(u"/district 1", 0));
    player.WaitUntil([&] { return player.Find("here"); });

    // Another party answers the player's listing.
    player.Type("PartySearch/EdtWhat", "the mill at noon");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return PartyCliGetOwnSearchId() != 0; });
    const u32 ysoldeListing = FindListing(u"Ysolde Penn");
    player.WaitUntil([=] { return PartyCliSearchRequestedUs(ysoldeListing); });
    player.Click("La7 Ysolde Penn");
    player.Wait(300);
    player.TakeScreenshot("search_asked");
    player.Click("PartySearch/BtnAccept");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    EXPECT_FALSE(PartyCliGetSearchParty(ysoldeListing));
    EXPECT_EQ(PartyCliGetSearchParty(PartyCliGetOwnSearchId())->partySize, 2u);

    player.Click("Henchmen");
    player.DoubleClick("La1 Sister Oona");
    player.WaitUntil([] { return PartyCliGetHenchmanCount() == 1; });
    player.Click("Heroes");
    player.DoubleClick("Th1 Tamsin Reede");
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
    player.Wait(300);
    player.TakeScreenshot("search_heroes");
    player.Click("PartySearch/BtnKick");
    player.WaitUntil([] { return !PartyCliGetHeroCount(); });

    // The selected tab is kept.
    player.Click("PartySearch/BtnClose");
    player.WaitUntil([&] { return !player.Find("PartySearch"); });
    EXPECT_EQ(GmContextGet()->partySearchTab, 1u);

    TravelTo(player, HALL);
    player.Click("Select a match");
    player.WaitForFrame("PartyBattle");
    player.Wait(300);
    player.TakeScreenshot("battle_guide");
    EXPECT_FALSE(FrameIsEnabled(player.Find("PartyBattle/BtnStart")));
    // Only half of the list is visible: scroll down to the last entry.
    constexpr Coord2i LIST_POINT = {500, 260};
    constexpr u32 WHEEL_STEPS = 10;
    for (u32 step = 0; step < WHEEL_STEPS; ++step) TurnWheel(player, -1, LIST_POINT);
    player.Click("Specific guild");
    EXPECT_FALSE(FrameIsEnabled(player.Find("PartyBattle/BtnStart"))) << "the guild's name is missing";
    player.Type("No");  // the field has the focus
    FrameBroadcast(BattlesChanged{});
    player.Type("body");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("PartyBattle/BtnStart")); });
    player.Click("PartyBattle/BtnCancel");
    player.WaitUntil([] { return !PartyCliIsLocked(); });
    player.Click("Select a match");
    player.WaitForFrame("PartyBattle");
    char16_t guildName[32] = {};
    CtlEditGetText(player.WaitForFrame("PartyBattle/EdtName"), guildName, ArrayLength(guildName));
    EXPECT_EQ(ToUtf8(guildName), "Nobody") << "a new list or window must keep the typed name";
    player.Click("PartyBattle/BtnCancel");
    player.WaitUntil([] { return !PartyCliIsLocked(); });

    // Heroes and henchmen have the player's level, also in an open list.
    player.Click("Party search");
    player.WaitForFrame("Th1 Tamsin Reede");
    EXPECT_TRUE(CommSendChat(u"/experience 2000", 0));
    player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER) != FRAME_NONE; });
    GmViewCloseWindow(GameView(), GM_WINDOW_DECK_BUILDER);  // it opens at a level-up, above all other windows
    player.WaitForFrame("Th2 Tamsin Reede");
    player.Click("Henchmen");
    player.WaitForFrame("La2 Sister Oona");
    EXPECT_TRUE(CommSendChat(u"/experience 3000", 0));
    player.WaitForFrame("La3 Sister Oona");

    player.Click("Select a match");
    player.WaitForFrame("PartyBattle");
    for (u32 step = 0; step < WHEEL_STEPS; ++step) TurnWheel(player, 1, LIST_POINT);
    player.Click("Any opponent");
    player.Click("PartyBattle/BtnStart");
    player.WaitUntil([] { return MissionCliGetMapId() != HALL; });
}
