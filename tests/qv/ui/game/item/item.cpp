// Trade between players, storage, weapon sets, dyes, salvage and upgrades.
#include "base/archive/file.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/composite/cps.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/item/itclistorage.h"
#include "qv/item/itclitool.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/msg/trdcli.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/player/town.h"

static void RefuseNextRequest(Player & player, u32 message) {
    player.Servers().Run(
        [&] { player.Servers().Fail({.messageId = message, .kind = PeerFault::REFUSE, .value = 11}); });
}

TEST(PlayerTrade, CompletesWithOfferThatBothHaveSeen) {
    Player player;
    const FrameId view = EnterTown(player);
    const u32 potion = FindItem(ITEM_TYPE_USABLE), previousGold = ItemCliGetGold();
    const u32 potionCount = ItemCliGetQuantity(potion);
    ASSERT_GE(potionCount, 3u);

    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Decline");
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.Wait(500);

    // The other player withdraws the trade request: before the answer, and while the answer is being sent.
    const auto sendToPlayer = [&](const auto & record) {
        player.Servers().Run([&] { player.Servers().Game().FindPlayer(u"Sorrel Vane")->Send(record); });
    };
    for (const bool isAnswered : {false, true}) {
        sendToPlayer(TradeStartedMsg{.isInvited = 1, .player = CharCliPlayerFindByName(u"Wren Hallow")});
        player.WaitForFrame("Decline");
        isAnswered ? player.Click("Decline") : sendToPlayer(TradeEndedMsg{});
        player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
        EXPECT_FALSE(player.CanSee("Trade cancelled")) << "no trade had begun";
        player.Wait(500);
    }
    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Trade");
    player.Servers().Run([&] {  // the partner only changes the gold
        GamePlayer & self = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        self.Send(TradeItemCountMsg{.count = 7}), self.Send(TradeOfferWithdrawnMsg{});
    });
    player.WaitUntil([&] { return player.CanSee("Items so far: 7"); });
    EXPECT_TRUE(TradeCliAddItem(potion, 1));
    FrameClose(GmViewGetWindow(view, GM_WINDOW_TRADE));  // takes effect when the pending request is answered
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.WaitUntil([&] { return player.CanSee("Trade cancelled"); });
    player.Wait(500);
    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Trade");
    player.WaitForFrame("BtnModify");
    player.Wait(300);
    const auto getSubmitButtonY = [&] {
        return FrameMapPoint(player.Find("BtnModify"), {0, 0}, FRAME_ROOT).y;
    };
    const bool isFirst = !TradeCliHasPartnerOffer();
    const f32 previousY = getSubmitButtonY();
    player.Wait(1600);
    player.WaitUntil([] { return TradeCliHasPartnerOffer(); });
    player.Wait(100);
    if (isFirst) EXPECT_EQ(getSubmitButtonY(), previousY) << "the button must not move under the cursor";

    RefuseNextRequest(player, TradeAddItem::ID);
    EXPECT_TRUE(TradeCliAddItem(potion, 2));
    EXPECT_FALSE(TradeCliAddItem(potion, 1)) << "one request at a time";
    player.WaitUntil([] { return !TradeCliIsBusy(); });
    EXPECT_FALSE(TradeCliIsOffered(potion));
    for (const bool isUsed : {false, true}) {  // moving an item, or using one of a stack, withdraws the offer
        EXPECT_TRUE(TradeCliAddItem(potion, potionCount));
        player.WaitUntil([=] { return TradeCliIsOffered(potion); });
        if (isUsed) ASSERT_TRUE(CommSendChat(u"/damage 30", 0));  // potions cannot be used at full health
        if (isUsed)
            EXPECT_TRUE(ItemCliUseItem(potion));
        else
            GmItemMoveToBag(potion, potionCount, BAG_BACKPACK, 19);
        player.WaitUntil([=] { return !TradeCliIsOffered(potion) && !TradeCliIsBusy(); });
    }
    EXPECT_TRUE(TradeCliAddItem(potion, 2));
    player.WaitUntil([=] { return TradeCliIsOffered(potion); });
    player.Wait(200);
    const auto getSlotBrightness = [&](const char * screenshot) {
        u64 sum = 0;
        const FrameId slot = FrameGetChild(player.Find("CartPlayer"), 0);
        for (const u32 pixel : player.TakeScreenshot(screenshot, slot)) sum += pixel >> 8 & 0xFF;  // green
        return sum;
    };
    const u64 initialBrightness = getSlotBrightness("trade");

    // A tip must not take the focus from the chat.
    player.PressKey(OS_KEY_ENTER);
    player.Type("A fair");
    player.Hover("GoldEditPlayer/IconGold");
    player.Wait(1000);
    player.Hover("EditMessage");
    player.Wait(500);
    player.Type(" price");
    player.PressKey(OS_KEY_ENTER);
    player.Wait(500);
    EXPECT_TRUE(player.CanSee("A fair price"));
    player.Servers().Run([&] {  // the partner's items are customised for another player
        const GamePlayer & self = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        for (GamePlayer * partner : self.instance->players)
            if (partner->isBot)
                for (GameItem & item : GameGetInventory(*partner).items)
                    item.customerMark = GameGetCustomerMark(self) ^ 1;
    });
    player.Click("Submit");

    // The partner changes the offer. The player must see that first: an earlier click on "Accept" has no effect.
    player.WaitUntil([&] { return player.CanSee("Items so far: 2"); });
    player.WaitUntil([] { return TradeCliGetPartnerOffer().items.size() == 2; });
    EXPECT_FALSE(FrameIsEnabled(player.Find("Accept")));
    EXPECT_TRUE(TradeCliAccept());
    player.WaitUntil([] { return !TradeCliIsBusy(); });
    EXPECT_EQ(TradeCliGetStage(), TRADE_SUBMITTED);
    EXPECT_TRUE(player.CanSee("This offer has changed"));
    player.TakeScreenshot("trade_warning");
    player.Hover("CartPartner");  // below the warning, which fades
    player.WaitUntil([&] { return FrameGetOpacity(player.Find("TxtWarnModified")) < 0.5f; });
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("Accept")); });
    player.DoubleClick(FrameGetChild(player.Find("CartPlayer"), 0));  // a submitted offer cannot be changed
    player.Wait(300);
    EXPECT_EQ(TradeCliGetStage(), TRADE_SUBMITTED);
    EXPECT_TRUE(TradeCliIsOffered(potion));
    EXPECT_GT(getSlotBrightness("trade_changed"), initialBrightness * 4 / 5)
        << "submitted items stay recognisable";
    player.Click("Accept");
    player.WaitForFrame("Yes");
    EXPECT_TRUE(player.CanSee("customised for another player"));
    player.TakeScreenshot("trade_asked");
    player.Click("Yes");
    player.Wait(1500);
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetQuantity(potion), potionCount - 3) << "one used, two given away";
    EXPECT_EQ(ItemCliGetGold(), previousGold + 25);
}

TEST(Items, StorageWeaponSetsDyesSalvageAndUpgradesWork) {
    Player player;
    const FrameId view = EnterTown(player);

    // Storage: gold and materials.
    ASSERT_TRUE(CommSendChat(u"/storage", 0));
    const u32 previousGold = ItemCliGetGold(), previousStorageGold = ItemCliGetStorageGold();
    player.Click("Deposit");
    player.WaitForFrame("How much gold do you want to deposit?");
    player.TakeScreenshot("storage_gold");
    player.Type("10");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([=] { return ItemCliGetStorageGold() == previousStorageGold + 10; });
    EXPECT_EQ(ItemCliGetGold(), previousGold - 10);
    const u32 material = FindItem(ITEM_TYPE_MATERIAL), element = ItemCliGetElement(material);
    ASSERT_LT(element, ITEM_ELEMENTS);
    ASSERT_TRUE(ItemCliMoveToBag(material, BAG_MATERIALS, element));
    player.WaitUntil([=] { return ItemCliGetBagItems(BAG_MATERIALS)[element] != 0; });
    player.Wait(300);
    player.TakeScreenshot("storage");
    constexpr u32 MATERIALS_TAB = ~14u;
    player.Click(FrameGetChild(FrameGetChild(GmViewGetWindow(view, GM_WINDOW_STORAGE), 0), MATERIALS_TAB));
    player.Wait(300);
    player.TakeScreenshot("storage_materials");

    // Weapon sets.
    const u32 activeSet = ItemCliGetActiveWeaponSet(), otherSet = activeSet ? 0 : 1;
    const u32 weapon = ItemCliGetWeaponSet(otherSet).mainHand;
    ASSERT_TRUE(weapon);
    RefuseNextRequest(player, 0);
    CharCliSetWeaponSet(otherSet);
    player.Wait(400);
    CharCliSetWeaponSet(otherSet);
    player.WaitUntil([=] { return ItemCliGetActiveWeaponSet() == otherSet; });
    player.WaitUntil([=] { return ItemCliGetEquippedSlot(weapon) == EQUIP_MAIN_HAND; });
    player.TakeScreenshot("weaponbar");

    // Two mixed dyes.
    const u32 dye = FindItem(ITEM_TYPE_DYE), dyes[] = {dye, FindItem(ITEM_TYPE_DYE, dye)};
    const u32 coat = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), EQUIP_CHEST, nullptr);
    const u32 previousColor = ItemCliGetData(coat).color;
    ASSERT_TRUE(dyes[0] && dyes[1]);
    FrameBroadcast(DyeOpen{.dye = dye, .item = coat});
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_DYE) != FRAME_NONE; });
    player.Wait(500);
    player.TakeScreenshot("dye");
    FrameClose(GmViewGetWindow(view, GM_WINDOW_DYE));
    ASSERT_TRUE(CommSendChat(u"/item 5", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SHIELD) != 0; });
    FrameBroadcast(DyeOpen{.dye = dye, .item = FindItem(ITEM_TYPE_SHIELD)});  // while a bow is equipped
    player.WaitForFrame("Dye1");
    player.Wait(1000);
    player.TakeScreenshot("dye_shield");
    ASSERT_TRUE(ItemCliDyeItem(coat, 2, dyes));
    player.WaitUntil([=] { return ItemCliGetData(coat).color != previousColor; });

    // Salvaging a weapon of a weapon set needs a confirmation.
    const u32 tool = FindItem(ITEM_TYPE_TOOL);
    ASSERT_TRUE(ItemCliSalvageStart(tool, weapon));
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_SALVAGE) != FRAME_NONE; });
    player.Wait(300);
    player.TakeScreenshot("salvage_missed");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_SALVAGE); });
    EXPECT_TRUE(ItemCliValidate(weapon));

    // A plain sword is salvaged immediately. For a sword with an upgrade, the player chooses what to salvage.
    ASSERT_TRUE(CommSendChat(u"/item 4", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SWORD) != 0; });
    u32 sword = FindItem(ITEM_TYPE_SWORD);
    const u32 pommel = FindItem(ITEM_TYPE_UPGRADE);
    ASSERT_TRUE(pommel && tool);
    ASSERT_TRUE(ItemCliUpgradeStart(1, pommel, sword));
    player.WaitUntil([=] { return !ItemCliValidate(pommel); });
    ASSERT_TRUE(ItemCliSalvageStart(tool, sword));
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_SALVAGE) != FRAME_NONE; });
    player.Wait(300);
    player.TakeScreenshot("salvage");
    player.Click("BtnSalvage");  // the pommel is selected
    player.WaitUntil([] { return FindItem(ITEM_TYPE_UPGRADE) != 0; });
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_SALVAGE); });
    if (!ItemCliValidate(sword)) {  // the salvage can destroy the item
        ASSERT_TRUE(CommSendChat(u"/item 4", 0));
        player.WaitUntil([] { return FindItem(ITEM_TYPE_SWORD) != 0; });
        sword = FindItem(ITEM_TYPE_SWORD);
    }

    // Salvaging materials destroys the upgrade, too.
    ASSERT_TRUE(ItemCliUpgradeStart(1, FindItem(ITEM_TYPE_UPGRADE), sword));
    player.WaitUntil([] { return !FindItem(ITEM_TYPE_UPGRADE); });

    // Replacing an upgrade needs a confirmation.
    ASSERT_TRUE(CommSendChat(u"/item 22", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_UPGRADE) != 0; });
    ASSERT_TRUE(ItemCliUpgradeStart(1, FindItem(ITEM_TYPE_UPGRADE), sword));
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_UPGRADE) != FRAME_NONE; });
    player.Wait(300);
    player.TakeScreenshot("upgrade");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil(
        [&] { return !GmViewGetWindow(view, GM_WINDOW_UPGRADE) && !ItemCliIsOperationPending(); });
    EXPECT_TRUE(FindItem(ITEM_TYPE_UPGRADE));
    ASSERT_TRUE(ItemCliSalvageStart(tool, sword));
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_SALVAGE) != FRAME_NONE; });
    player.Click("Materials");
    player.Click("BtnSalvage");
    player.Click("Yes");
    player.WaitUntil([=] { return !ItemCliValidate(sword); });
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_SALVAGE); });

    // An item dropped on a weapon set is added to it. While another set is pending at the server, this has no effect.
    constexpr u32 FIRST_SET = 2, SECOND_SET = 3;
    ASSERT_TRUE(CommSendChat(u"/item 4", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SWORD) != 0; });
    sword = FindItem(ITEM_TYPE_SWORD);
    player.PressKey('I');
    player.WaitUntil([=] { return FindItemFrame(sword) != FRAME_NONE; });
    player.Servers().Run([&] {
        player.Servers().Fail({.messageId = WeaponSetActivate::ID, .kind = PeerFault::DELAY, .value = 3000});
    });
    const FrameId weaponBar = player.WaitForFrame("WeaponBar");
    player.Click(FrameGetChild(weaponBar, FIRST_SET));
    player.Drag(FindItemFrame(sword), FrameGetChild(weaponBar, SECOND_SET));
    player.WaitUntil([] { return ItemCliGetActiveWeaponSet() == FIRST_SET; });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetActiveWeaponSet(), u32{FIRST_SET});
    EXPECT_NE(ItemCliGetEquippedSlot(sword), u32{EQUIP_MAIN_HAND});
    player.Drag(FindItemFrame(sword), FrameGetChild(weaponBar, SECOND_SET));
    player.WaitUntil([=] { return ItemCliGetEquippedSlot(sword) == EQUIP_MAIN_HAND; });
    player.WaitUntil([] { return ItemCliGetActiveWeaponSet() == SECOND_SET; });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetWeaponSet(SECOND_SET).mainHand, sword);
    EXPECT_NE(ItemCliGetWeaponSet(FIRST_SET).mainHand, sword);
}
