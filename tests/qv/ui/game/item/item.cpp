// What players do with their things: trade, store, dye and take them apart, and change weapons at once.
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
#include "sandbox/peer/game/gameitems.h"
#include "testlib/player/town.h"

static void FailNext(Player & player, u32 message) {
    player.Servers().Run(
        [&] { player.Servers().Fail({.message = message, .kind = PeerFault::REFUSE, .value = 11}); });
}

TEST(Trade, EndsWithWhatBothHaveSeen) {
    Player player;
    const FrameId view = EnterTown(player);
    const u32 potion = FindItem(ITEM_TYPE_USABLE), gold = ItemCliGetGold();
    const u32 potions = ItemCliGetQuantity(potion);
    ASSERT_GE(potions, 3u);

    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Decline");
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.Wait(500);

    // Somebody takes his question back: before he has answered, and while his answer is on its way.
    const auto tell = [&](const auto & record) {
        player.Servers().Run([&] { player.Servers().Game().Find(u"Sorrel Vane")->Send(record); });
    };
    for (const bool isOnItsWay : {false, true}) {
        tell(TradeStartedMsg{.isInvited = 1, .player = CharCliPlayerFindByName(u"Wren Hallow")});
        player.WaitForFrame("Decline");
        isOnItsWay ? player.Click("Decline") : tell(TradeEndedMsg{});
        player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
        EXPECT_FALSE(player.CanSee("Trade cancelled")) << "there was none";
        player.Wait(500);
    }
    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Trade");
    player.Servers().Run([&] {  // the other one changes no more than the gold
        GamePlayer & self = *player.Servers().Game().Find(u"Sorrel Vane");
        self.Send(TradeItemCountMsg{.count = 7}), self.Send(TradeOfferWithdrawnMsg{});
    });
    player.WaitUntil([&] { return player.CanSee("Items so far: 7"); });
    EXPECT_TRUE(TradeCliAddItem(potion, 1));
    FrameClose(GmViewGetWindow(view, GM_WINDOW_TRADE));  // he goes as soon as that has been answered
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.WaitUntil([&] { return player.CanSee("Trade cancelled"); });
    player.Wait(500);
    ASSERT_TRUE(CommSendChat(u"/trade", 0));
    player.Click("Trade");
    player.WaitForFrame("BtnModify");
    player.Wait(300);
    const auto submit = [&] { return FrameMapPoint(player.Find("BtnModify"), {0, 0}, FRAME_ROOT).y; };
    const bool isFirst = !TradeCliHasPartnerOffer();
    const f32 before = submit();
    player.Wait(1600);
    player.WaitUntil([] { return TradeCliHasPartnerOffer(); });
    player.Wait(100);
    if (isFirst) EXPECT_EQ(submit(), before) << "he may be about to click";

    FailNext(player, TradeAddItem::ID);
    EXPECT_TRUE(TradeCliAddItem(potion, 2));
    EXPECT_FALSE(TradeCliAddItem(potion, 1)) << "one request at a time";
    player.WaitUntil([] { return !TradeCliIsBusy(); });
    EXPECT_FALSE(TradeCliIsOffered(potion));
    for (const bool isUsed : {false, true}) {  // what he moves, or has less of, is no longer on offer
        EXPECT_TRUE(TradeCliAddItem(potion, potions));
        player.WaitUntil([=] { return TradeCliIsOffered(potion); });
        if (isUsed) ASSERT_TRUE(CommSendChat(u"/damage 30", 0));  // else he does not need it
        if (isUsed)
            EXPECT_TRUE(ItemCliUseItem(potion));
        else
            GmItemMoveToBag(potion, potions, BAG_BACKPACK, 19);
        player.WaitUntil([=] { return !TradeCliIsOffered(potion) && !TradeCliIsBusy(); });
    }
    EXPECT_TRUE(TradeCliAddItem(potion, 2));
    player.WaitUntil([=] { return TradeCliIsOffered(potion); });
    player.Wait(200);
    player.TakeScreenshot("trade");

    // Who writes meanwhile goes on when a tip has come and gone.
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
    player.Servers().Run([&] {  // he offers what was made for somebody else
        const GamePlayer & self = *player.Servers().Game().Find(u"Sorrel Vane");
        for (GamePlayer * other : self.instance->players)
            if (other->isBot)
                for (GameItem & thing : GameGetInventory(*other).things)
                    thing.owner = GameGetOwnerMark(self) ^ 1;
    });
    player.Click("Submit");

    // He changes his offer. Whoever accepts sees that first, and a click that was on its way takes nothing.
    player.WaitUntil([&] { return player.CanSee("Items so far: 2"); });
    player.WaitUntil([] { return TradeCliGetPartnerOffer().items.size() == 2; });
    EXPECT_FALSE(FrameIsEnabled(player.Find("Accept")));
    EXPECT_TRUE(TradeCliAccept());
    player.WaitUntil([] { return !TradeCliIsBusy(); });
    EXPECT_EQ(TradeCliGetStage(), TRADE_SUBMITTED);
    EXPECT_TRUE(player.CanSee("This offer has changed"));
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("Accept")); });
    player.DoubleClick(FrameGetChild(player.Find("CartPlayer"), 0));  // what is submitted stays as it is
    player.Wait(300);
    EXPECT_EQ(TradeCliGetStage(), TRADE_SUBMITTED);
    EXPECT_TRUE(TradeCliIsOffered(potion));
    player.TakeScreenshot("trade_changed");
    player.Click("Accept");
    player.WaitForFrame("Yes");
    EXPECT_TRUE(player.CanSee("Customised for another player"));
    player.TakeScreenshot("trade_asked");
    player.Click("Yes");
    player.Wait(1500);
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_TRADE); });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetQuantity(potion), potions - 3) << "one used, two given away";
    EXPECT_EQ(ItemCliGetGold(), gold + 25);
}

TEST(Items, AreStoredWornAndWorkedOn) {
    Player player;
    const FrameId view = EnterTown(player);

    // The storage: gold, chests, materials.
    ASSERT_TRUE(CommSendChat(u"/storage", 0));
    const u32 gold = ItemCliGetGold(), stored = ItemCliGetStorageGold();
    player.Click("Deposit");
    player.WaitForFrame("How much gold do you want to deposit?");
    player.TakeScreenshot("storage_gold");
    player.Type("10");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([=] { return ItemCliGetStorageGold() == stored + 10; });
    EXPECT_EQ(ItemCliGetGold(), gold - 10);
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

    // Weapons, and what he holds by hand.
    const u32 held = ItemCliGetActiveWeaponSet(), other = held ? 0 : 1;
    const u32 weapon = ItemCliGetWeaponSet(other).mainHand;
    ASSERT_TRUE(weapon);
    FailNext(player, 0);
    CharCliSetWeaponSet(other);
    player.Wait(400);
    CharCliSetWeaponSet(other);
    player.WaitUntil([=] { return ItemCliGetActiveWeaponSet() == other; });
    player.WaitUntil([=] { return ItemCliGetEquippedSlot(weapon) == EQUIP_MAIN_HAND; });
    player.TakeScreenshot("weaponbar");

    // Two dyes make a new colour.
    const u32 dye = FindItem(ITEM_TYPE_DYE), dyes[] = {dye, FindItem(ITEM_TYPE_DYE, dye)};
    const u32 coat = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), EQUIP_CHEST, nullptr);
    const u32 before = ItemCliGetData(coat).color;
    ASSERT_TRUE(dyes[0] && dyes[1]);
    FrameBroadcast(DyeOpen{.dye = dye, .item = coat});
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_DYE) != FRAME_NONE; });
    player.Wait(500);
    player.TakeScreenshot("dye");
    FrameClose(GmViewGetWindow(view, GM_WINDOW_DYE));
    ASSERT_TRUE(CommSendChat(u"/item 5", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SHIELD) != 0; });
    FrameBroadcast(DyeOpen{.dye = dye, .item = FindItem(ITEM_TYPE_SHIELD)});  // while he holds a bow
    player.WaitForFrame("Dye1");
    player.Wait(1000);
    player.TakeScreenshot("dye_shield");
    ASSERT_TRUE(ItemCliDyeItem(coat, 2, dyes));
    player.WaitUntil([=] { return ItemCliGetData(coat).color != before; });

    // What he would miss does not come apart at once.
    const u32 tool = FindItem(ITEM_TYPE_TOOL);
    ASSERT_TRUE(ItemCliSalvageStart(tool, weapon));
    player.WaitUntil([&] { return GmViewGetWindow(view, GM_WINDOW_SALVAGE) != FRAME_NONE; });
    player.Wait(300);
    player.TakeScreenshot("salvage_missed");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_SALVAGE); });
    EXPECT_TRUE(ItemCliValidate(weapon));

    // A plain sword comes apart at once; for one with an upgrade the player chooses what to take.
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
    player.Click("BtnSalvage");  // the pommel stands first
    player.WaitUntil([] { return FindItem(ITEM_TYPE_UPGRADE) != 0; });
    player.WaitUntil([&] { return !GmViewGetWindow(view, GM_WINDOW_SALVAGE); });
    if (!ItemCliValidate(sword)) {  // he was told that it may be lost
        ASSERT_TRUE(CommSendChat(u"/item 4", 0));
        player.WaitUntil([] { return FindItem(ITEM_TYPE_SWORD) != 0; });
        sword = FindItem(ITEM_TYPE_SWORD);
    }

    // The sword with a pommel once more; now for the iron in it, which costs the pommel.
    ASSERT_TRUE(ItemCliUpgradeStart(1, FindItem(ITEM_TYPE_UPGRADE), sword));
    player.WaitUntil([] { return !FindItem(ITEM_TYPE_UPGRADE); });

    // Another pommel takes its place only if the player agrees.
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

    // What is dropped on a set belongs to it. While the server has not answered about another one nothing happens.
    constexpr u32 FIRST = 2, SECOND = 3;
    ASSERT_TRUE(CommSendChat(u"/item 4", 0));
    player.WaitUntil([] { return FindItem(ITEM_TYPE_SWORD) != 0; });
    sword = FindItem(ITEM_TYPE_SWORD);
    player.PressKey('I');
    player.WaitUntil([=] { return FindItemFrame(sword) != FRAME_NONE; });
    player.Servers().Run([&] {
        player.Servers().Fail({.message = WeaponSetTake::ID, .kind = PeerFault::LATE, .value = 3000});
    });
    const FrameId bar = player.WaitForFrame("WeaponBar");
    player.Click(FrameGetChild(bar, FIRST));
    player.Drag(FindItemFrame(sword), FrameGetChild(bar, SECOND));
    player.WaitUntil([] { return ItemCliGetActiveWeaponSet() == FIRST; });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetActiveWeaponSet(), u32{FIRST});
    EXPECT_NE(ItemCliGetEquippedSlot(sword), u32{EQUIP_MAIN_HAND});
    player.Drag(FindItemFrame(sword), FrameGetChild(bar, SECOND));
    player.WaitUntil([=] { return ItemCliGetEquippedSlot(sword) == EQUIP_MAIN_HAND; });
    player.WaitUntil([] { return ItemCliGetActiveWeaponSet() == SECOND; });
    player.Wait(300);
    EXPECT_EQ(ItemCliGetWeaponSet(SECOND).mainHand, sword);
    EXPECT_NE(ItemCliGetWeaponSet(FIRST).mainHand, sword);
}
