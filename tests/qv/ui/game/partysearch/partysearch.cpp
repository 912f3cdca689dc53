// Parties that look for others: the player lists his own, joins one, takes people along, and fights where guilds do.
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

TEST(PartySearch, FindsOthers) {
    Player player;
    EnterTown(player);
    player.Click("Party search");
    player.WaitForFrame("PartySearch");
    player.WaitUntil([] { return FindListing(u"Tilda Marrow") != 0; });
    player.Wait(300);
    player.TakeScreenshot("search_parties");
    EXPECT_TRUE(player.Find("here"));
    EXPECT_TRUE(CommSendChat(u"/district 3", 0));  // that of the others has kept its number
    player.WaitUntil([&] { return !player.Find("here"); });
    EXPECT_TRUE(CommSendChat(u"/district 1", 0));
    player.WaitUntil([&] { return player.Find("here"); });

    // Somebody sees his listing, and asks.
    player.Type("PartySearch/EdtWhat", "the mill at noon");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return PartyCliGetOwnSearchId() != 0; });
    const u32 ysolde = FindListing(u"Ysolde Penn");
    player.WaitUntil([=] { return PartyCliSearchRequestedUs(ysolde); });
    player.Click("La7 Ysolde Penn");
    player.Wait(300);
    player.TakeScreenshot("search_asked");
    player.Click("PartySearch/BtnAccept");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    EXPECT_FALSE(PartyCliGetSearchParty(ysolde));
    EXPECT_EQ(PartyCliGetSearchParty(PartyCliGetOwnSearchId())->size, 2u);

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

    // It opens where it was closed, unless there is nothing.
    player.Click("PartySearch/BtnClose");
    player.WaitUntil([&] { return !player.Find("PartySearch"); });
    EXPECT_EQ(GmContextGet()->partySearchTab, 1u);

    TravelTo(player, HALL);
    player.Click("Select a match");
    player.WaitForFrame("PartyBattle");
    player.Wait(300);
    player.TakeScreenshot("battle_guide");
    EXPECT_FALSE(FrameIsEnabled(player.Find("PartyBattle/BtnStart")));
    // The list shows two and a half of its five: the one he wants lies below.
    constexpr Coord2i LIST = {500, 260};
    constexpr u32 LINES = 10;
    for (u32 line = 0; line < LINES; ++line) TurnWheel(player, -1, LIST);
    player.Click("Specific guild");
    EXPECT_FALSE(FrameIsEnabled(player.Find("PartyBattle/BtnStart"))) << "it has no name yet";
    player.Type("PartyBattle/EdtName", "Nobody");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("PartyBattle/BtnStart")); });
    player.Click("PartyBattle/BtnCancel");
    player.WaitUntil([] { return !PartyCliIsLocked(); });
    player.Click("Select a match");
    player.WaitForFrame("PartyBattle");
    char16_t name[32] = {};
    CtlEditGetText(player.WaitForFrame("PartyBattle/EdtName"), name, ArrayLength(name));
    EXPECT_EQ(ToUtf8(name), "Nobody") << "as he left it";
    player.Click("PartyBattle/BtnCancel");
    player.WaitUntil([] { return !PartyCliIsLocked(); });

    // Whoever waits is as good as the player.
    player.Click("Party search");
    player.WaitForFrame("Th1 Tamsin Reede");
    EXPECT_TRUE(CommSendChat(u"/experience 2000", 0));
    player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_DECK_BUILDER) != FRAME_NONE; });
    GmViewCloseWindow(GameView(), GM_WINDOW_DECK_BUILDER);  // it shows the new skills, above all else
    player.WaitForFrame("Th2 Tamsin Reede");
    player.Click("Henchmen");
    player.WaitForFrame("La2 Sister Oona");
    EXPECT_TRUE(CommSendChat(u"/experience 3000", 0));
    player.WaitForFrame("La3 Sister Oona");

    player.Click("Select a match");
    player.Click("PartyBattle/BtnStart");
    player.WaitUntil([] { return MissionCliGetMapId() != HALL; });
}
