// The windows of all merchants in a town.
#include "testlib/player/town.h"
#include "qv/comm/comm.h"
#include "qv/ui/game/view/gmwindows.h"

TEST(Vendors, EachMerchantOpensItsWindow) {
    static constexpr struct {
        const char16_t * command;
        const char * expectedText;
        const char * otherTabs[3] = {};
    } MERCHANTS[] = {{u"/merchant 0", "Select an item to buy.", {"Sell"}},
                     {u"/merchant 2", "Keys! Every key opens a story.", {"Buy"}},
                     {u"/merchant 3", "Items for sale", {"Sell"}},
                     {u"/service 0", "Skills for"},
                     {u"/service 1", "can use unlocked skills", {"Unlock upgrades", "Unlock heroes"}},
                     {u"/service 2", "Design your guild cape", {"Guild hall"}},
                     {u"/service 3", "see your account name"},
                     {u"/service 4", "Salt Court points"}};
    Player player;
    const FrameId view = EnterTown(player);
    u32 screenshotNumber = 0;
    for (const auto & merchant : MERCHANTS) {
        EXPECT_TRUE(CommSendChat(merchant.command, 0));
        player.WaitUntil([&] { return player.CanSee(merchant.expectedText); });
        player.TakeScreenshot("vendor_" + std::to_string(screenshotNumber++));
        for (const char * tab : merchant.otherTabs) {
            if (!tab) continue;
            player.Click(tab);
            player.Wait(500);
            player.TakeScreenshot("vendor_" + std::to_string(screenshotNumber++));
        }
    }
    EXPECT_FALSE(GmViewGetWindow(view, GM_WINDOW_VENDOR)) << "the last merchant replaces the previous window";
}

TEST(Vendors, LargeWindowKeepsItsSizeBesideInventory) {
    Player player;
    const FrameId view = EnterTown(player);
    EXPECT_TRUE(CommSendChat(u"/service 2", 0));
    player.WaitUntil([&] { return player.CanSee("Design your guild cape"); });
    player.Wait(300);
    const FrameId vendor = GmViewGetWindow(view, GM_WINDOW_VENDOR);
    const Coord2f size = FrameGetGeometry(vendor).size;
    player.PressKey('I');
    const FrameId inventory = player.WaitForFrame("Inventory");
    player.Wait(300);
    player.TakeScreenshot("vendor_cape_inventory");
    EXPECT_EQ(FrameGetGeometry(vendor).size, size);
    EXPECT_LE(FrameGetGeometry(vendor).position.x + size.x, FrameGetGeometry(inventory).position.x)
        << "the inventory must not cover the buttons";
}

TEST(Vendors, NoticeHasTotalQuantity) {
    Player player;
    EnterTown(player);
    EXPECT_TRUE(CommSendChat(u"/merchant 0", 0));
    player.WaitUntil([&] { return player.CanSee("Select an item to buy."); });
    player.Click("Salvage Kit");
    player.Type("QuantityEdit/Edit", "3");
    player.Click("BtnBuy");
    player.WaitUntil([&] { return player.CanSee("You received: 3 × Salvage Kit"); });
}

TEST(Vendors, UnusedUnlocksAreListedIfSpaceAllows) {
    constexpr u32 SKILL_UNLOCKS = 2, RUNE_UNLOCKS = 5;  // account features
    constexpr char UNUSED_UNLOCKS_TEXT[] = "Your account has";
    Player player;
    player.Servers().Run([&] {
        std::map<u32, u32> & features = player.Servers().Accounts().Find("player@sandbox.invalid")->features;
        features[SKILL_UNLOCKS] = 3;
        features[RUNE_UNLOCKS] = 1;
    });
    const FrameId view = EnterTown(player);
    EXPECT_TRUE(CommSendChat(u"/service 1", 0));
    player.WaitUntil([&] { return player.CanSee(UNUSED_UNLOCKS_TEXT); });
    player.TakeScreenshot("unlock_skills");
    player.Click("Unlock upgrades");
    player.Wait(500);
    EXPECT_TRUE(player.CanSee(UNUSED_UNLOCKS_TEXT));
    player.TakeScreenshot("unlock_upgrades");

    FrameSetSize(GmViewGetWindow(view, GM_WINDOW_VENDOR), {456, 460});
    player.Wait(500);
    EXPECT_TRUE(player.CanSee(UNUSED_UNLOCKS_TEXT));
    player.TakeScreenshot("unlock_upgrades_small");
    player.Click("Unlock skills");
    player.Wait(500);
    EXPECT_FALSE(player.CanSee(UNUSED_UNLOCKS_TEXT)) << "the skills need the space";
    player.TakeScreenshot("unlock_skills_small");
}
