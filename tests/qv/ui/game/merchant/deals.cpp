// Buying, selling, crafting and collecting with a slow server: client and server must end up with the same gold and
// items.
#include "engine/controls/edit/ctledit.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclistate.h"
#include "qv/const/constchar.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnitem.h"
#include "qv/ui/game/merchant/vnremoval.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "vendortest.h"
#include <deque>

namespace {

class DealsTest : public VendorTest {
protected:
    DealsTest() : VendorTest({TOPIC_CHCLISTAT, TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIVENDOR}) {
        CharGetState().controlledAgent = 1;  // merchants need a living character
    }

    void ExpectMatchesServer() {
        const GameInventory & inventory = GameGetInventory(harness.ServerPlayer());
        EXPECT_EQ(ItemCliGetGold(), inventory.gold);
        u32 carriedItems = 0;
        for (const GameItem & item : inventory.items) {
            if (item.bag >= ITEM_BAGS) continue;
            ++carriedItems;
            EXPECT_EQ(ItemCliGetQuantity(item.id), item.quantity);
        }
        EXPECT_EQ(ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1000).size(), carriedItems);
    }

    FrameId OpenTab(i32 page) {
        CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), page);
        harness.WaitUntilStill();
        return GetTab(page);
    }
    static constexpr i32 SMITH_CRAFT_PAGE = 2;

    static FrameId FindFrame(FrameId parent, FrameProc proc) {
        for (const FrameId child : FrameGetChildren(parent)) {
            if (FrameHasClass(child, proc)) return child;
            if (const FrameId frame = FindFrame(child, proc)) return frame;
        }
        return FRAME_NONE;
    }

    // Child codes of a tab.
    enum : u32 {
        DEAL_BUTTON,
        EXIT_BUTTON,
        ITEM_LIST,
        ITEM_PANE,
    };
};

}  // namespace

TEST_F(DealsTest, FastDealsMatchServer) {
    TestRandom random;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    ASSERT_TRUE(GetVendorWindow());
    harness.TakeScreenshot("vendor-buy");
    const FrameId buyTab = GetTab(0), sellTab = GetTab(1);
    for (u32 i = 0; i < 200; ++i) {
        const bool isPurchase = random.Below(2);
        const FrameId tab = isPurchase ? buyTab : sellTab, pane = FrameGetChild(tab, ITEM_PANE),
                      dealButton = FrameGetChild(tab, DEAL_BUTTON);
        if (isPurchase) {
            const u32 steps = random.Below(8);
            CtlFrameListItem item = CtlFrameListGetItem(FrameGetChild(tab, ITEM_LIST), CTLFRAMELIST_FIRST);
            for (u32 step = 0; step < steps; ++step) {
                const CtlFrameListItem nextItem =
                    CtlFrameListGetItem(FrameGetChild(tab, ITEM_LIST), CTLFRAMELIST_AFTER, item.code);
                if (nextItem.frame) item = nextItem;
            }
            CtlFrameListSetSelection(FrameGetChild(tab, ITEM_LIST), item.code);
        }
        VnItemSetQuantity(pane, 1 + random.Below(5));
        CtlBtnClick(dealButton);
        if (random.Below(3) == 0) harness.AnswerRequests();
    }
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, OtherItemsCanBeSoldBeforeServerAnswers) {
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
    harness.WaitUntilStill();
    u32 expectedSales = 0;
    for (const char * itemName : {"Green Draught", "Loaf of Bread"}) {
        harness.ClickText(itemName);
        for (u32 click = 0; click < 2; ++click) CtlBtnClick(FrameGetChild(GetTab(1), DEAL_BUTTON));
        EXPECT_EQ(harness.CountRequests(), ++expectedSales)
            << itemName << ": one sale, however often the player clicks";
    }
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, CollectorListGrowsWhenNothingIsMissing) {
    OpenMerchant(PEER_CHCLIVENDOR, "2");
    EXPECT_TRUE(harness.Find("Still needed"));
    harness.TakeScreenshot("vendor-collect-missing");
    const auto getListHeight = [&] { return FrameGetGeometry(FrameGetChild(GetTab(0), ITEM_LIST)).size.y; };
    const f32 previousHeight = getListHeight();
    GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_KEY, .quantity = 6});
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("Still needed"));
    EXPECT_GT(getListHeight(), previousHeight);
    harness.TakeScreenshot("vendor-collect");
}

TEST_F(DealsTest, ClickOnPriceSelectsRow) {
    // Child codes in a row, and in the price.
    constexpr u32 PRICE_CHILD = 3, FORMULA_CHILD = 8, FIRST_ICON = 0;
    constexpr struct {
        const char * merchant;
        i32 page;
        u32 child;
    } MERCHANTS[] = {{"0", 0, PRICE_CHILD}, {"1", SMITH_CRAFT_PAGE, FORMULA_CHILD}};
    for (const auto & row : MERCHANTS) {
        OpenMerchant(PEER_CHCLIVENDOR, row.merchant);
        const FrameId list = FrameGetChild(OpenTab(row.page), ITEM_LIST);
        const u32 firstItem = CtlFrameListGetShownItem(list, CTLFRAMELIST_FIRST).code;
        const CtlFrameListItem secondItem = CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, firstItem);
        const FrameId icon = FrameGetChild(FrameGetChild(secondItem.frame, row.child), FIRST_ICON);
        const Coord2f size = FrameGetGeometry(icon).size;
        harness.Click(FrameMapPoint(icon, {size.x / 2, size.y / 2}, FRAME_ROOT));
        u32 selectedItem = 0;
        EXPECT_TRUE(CtlFrameListGetSelection(list, &selectedItem));
        EXPECT_EQ(selectedItem, secondItem.code) << row.merchant;
    }
}

TEST_F(DealsTest, SelectedItemHasTip) {
    constexpr u32 PANE_IMAGE = 0;  // child code in the pane
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    harness.ClickText("Green Draught");
    harness.MoveMouse({0, 0});  // away from the row, which has a tip, too
    const FrameId image = FrameGetChild(FrameGetChild(GetTab(0), ITEM_PANE), PANE_IMAGE),
                  name = harness.Find("Green Draught");
    harness.MoveMouse(FrameMapPoint(image, {10, 10}, FRAME_ROOT));
    harness.Advance(2000);
    EXPECT_NE(harness.Find("Green Draught"), name) << "the tip must contain the name, too";
    harness.TakeScreenshot("vendor-pane-tip");
}

TEST_F(DealsTest, CompleteStackIsOfferedByDefault) {
    u32 draughtCount = GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_DRAUGHT})->quantity;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
    harness.WaitUntilStill();
    EXPECT_GT(draughtCount, 1u);
    const FrameId pane = FrameGetChild(GetTab(1), ITEM_PANE);
    EXPECT_EQ(VnItemGetQuantity(pane), draughtCount) << "the first item in the bags is selected";
    draughtCount = GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_DRAUGHT})->quantity;
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_EQ(VnItemGetQuantity(pane), draughtCount) << "the player has bought another one";
    const FrameId field = FindFrame(pane, CtlEditProc);
    const std::string digits = std::to_string(draughtCount - 1);
    FrameSetFocus(field);  // selects the text
    harness.Type(std::u16string(digits.begin(), digits.end()).c_str());
    for (const i32 page : {0, 1}) {
        CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), page);
        harness.WaitUntilStill();
    }
    EXPECT_EQ(VnItemGetQuantity(pane), draughtCount - 1) << "switching tabs must keep the typed quantity";
    CtlBtnClick(FrameGetChild(GetTab(1), DEAL_BUTTON));
    harness.AnswerRequests();
    EXPECT_EQ(VnItemGetQuantity(pane), 1u) << "one is left";
    GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_DRAUGHT});
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_EQ(VnItemGetQuantity(pane), 1u) << "the player has not asked to sell those bought since then";
}

TEST_F(DealsTest, ItemWithReusedIdIsShownAsNewItem) {
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
    const u32 itemId = GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_SCYTHE})->id;
    harness.AnswerRequests();
    harness.WaitUntilStill();
    ASSERT_TRUE(harness.Find("Marsh Scythe"));
    GameRemoveItem(harness.ServerPlayer(), itemId, 1);
    GameInventory & inventory = GameGetInventory(harness.ServerPlayer());
    inventory.items.push_back({.id = itemId,
                               .def = GAME_ITEM_SPEAR,
                               .bag = BAG_BACKPACK,
                               .slot = inventory.FindFreeSlot(BAG_BACKPACK)});
    PEER_ITCLIINV.onMapLoaded(harness.ServerPlayer());
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("Marsh Scythe"));
    EXPECT_TRUE(harness.Find("Banner Spear"));
}

TEST_F(DealsTest, SmithTradesInWeapons) {
    constexpr i32 BUY_PAGE = 0, SELL_PAGE = 1;
    ASSERT_TRUE(GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_SCYTHE}));
    OpenMerchant(PEER_CHCLIVENDOR, "1");
    harness.TakeScreenshot("vendor-smith-buy");
    for (const i32 page : {BUY_PAGE, SELL_PAGE}) {
        const FrameId tab = OpenTab(page);
        const u32 previousGold = ItemCliGetGold();
        harness.ClickText("Marsh Scythe");
        CtlBtnClick(FrameGetChild(tab, DEAL_BUTTON));
        harness.AnswerRequests();
        harness.WaitUntilStill();
        EXPECT_EQ(ItemCliGetGold() > previousGold, page == SELL_PAGE);
        EXPECT_NE(ItemCliGetGold(), previousGold);
        ExpectMatchesServer();
    }
    harness.TakeScreenshot("vendor-smith-sell");
}

TEST_F(DealsTest, NumberOfTabsIsLimited) {
    constexpr i32 OFFER_COUNT = 100;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    const ServiceOffer offer = {.service = SERVICE_SELL, .agent = 1, .price = 0, .isNew = false};
    for (i32 i = 0; i < OFFER_COUNT; ++i) FrameBroadcast(ServiceOffered{&offer});
    EXPECT_TRUE(GetTab(CHAR_SERVICES - 1));
    EXPECT_FALSE(GetTab(OFFER_COUNT));
}

TEST_F(DealsTest, CraftingStopsWithoutMaterials) {
    OpenMerchant(PEER_CHCLIVENDOR, "1");
    const FrameId craftTab = OpenTab(SMITH_CRAFT_PAGE);
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-craft");
    const u32 initialGold = ItemCliGetGold();
    for (u32 i = 0; i < 10; ++i) {
        CtlBtnClick(FrameGetChild(craftTab, DEAL_BUTTON));
        harness.AnswerRequests();
    }
    ExpectMatchesServer();
    EXPECT_LT(ItemCliGetGold(), initialGold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(craftTab, DEAL_BUTTON))) << "the materials are used up";
}

TEST_F(DealsTest, UnstackableItemIsCraftedOneAtATime) {
    constexpr struct {
        u32 def, count;
    } MATERIALS[] = {
        {GAME_ITEM_CLOTH, 10}, {GAME_ITEM_GLASS, 4}, {GAME_ITEM_CANDLE, 2}, {GAME_ITEM_AMBER, 1}};
    for (const auto & material : MATERIALS)
        GameGiveItem(harness.ServerPlayer(), {.def = material.def, .quantity = 2 * material.count});
    OpenMerchant(PEER_CHCLIVENDOR, "1");
    const FrameId craftTab = OpenTab(SMITH_CRAFT_PAGE), itemList = FrameGetChild(craftTab, ITEM_LIST),
                  pane = FrameGetChild(craftTab, ITEM_PANE);
    CtlFrameListItem item = CtlFrameListGetItem(itemList, CTLFRAMELIST_FIRST);
    while (item.frame && ItemCliGetItemDef(item.code) != GAME_ITEM_NINE_LANTERNS)
        item = CtlFrameListGetItem(itemList, CTLFRAMELIST_AFTER, item.code);
    ASSERT_TRUE(item.frame);
    CtlFrameListSetSelection(itemList, item.code);
    VnItemSetQuantity(pane, 2);
    EXPECT_EQ(VnItemGetQuantity(pane), 1u);
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-staff");
    const u32 initialGold = ItemCliGetGold(), initialPoints = CharCliStatGet(CHAR_STAT_SKILL_POINTS),
              initialGlass = ItemCliGetQuantity(ItemCliFindNextItemOfDef(GAME_ITEM_GLASS, 0));
    CtlBtnClick(FrameGetChild(craftTab, DEAL_BUTTON));
    harness.AnswerRequests();
    harness.WaitUntilStill();
    ExpectMatchesServer();
    EXPECT_TRUE(ItemCliFindNextItemOfDef(GAME_ITEM_NINE_LANTERNS, 0));
    EXPECT_EQ(ItemCliGetGold(), initialGold - 500);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS), initialPoints - 1);
    EXPECT_EQ(ItemCliGetQuantity(ItemCliFindNextItemOfDef(GAME_ITEM_GLASS, 0)), initialGlass - 4);
}

TEST_F(DealsTest, MaterialItemHasNameOfElement) {
    const auto storeText = [](void * destination, const char16_t * text) {
        *static_cast<std::u16string *>(destination) = text;
    };
    std::deque<std::array<std::u16string, 2>> names;
    for (const u32 item : ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1000)) {
        if (ItemCliGetData(item).type != ITEM_TYPE_MATERIAL) continue;
        names.emplace_back();
        TextDecode(ItemCliGetName(item), storeText, &names.back()[0]);
        TextDecode(ItemCliGetElementName(ItemCliGetElement(item)), storeText, &names.back()[1]);
    }
    harness.WaitUntilStill();
    EXPECT_GE(names.size(), 3u);
    for (const auto & [itemName, elementName] : names) EXPECT_EQ(itemName, elementName);
}

TEST_F(DealsTest, QuoteIsValidForOneDeal) {
    OpenMerchant(PEER_CHCLIVENDOR, "4");
    const FrameId buyTab = GetTab(0);
    enum : u32 {
        REQUEST_QUOTE = 7
    };
    const u32 initialGold = ItemCliGetGold();
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buyTab, DEAL_BUTTON)));
    CtlBtnClick(FrameGetChild(buyTab, REQUEST_QUOTE));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buyTab, REQUEST_QUOTE)));
    harness.AnswerRequests();
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buyTab, DEAL_BUTTON)));
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-quote");
    CtlBtnClick(FrameGetChild(buyTab, DEAL_BUTTON));
    harness.AnswerRequests();
    ExpectMatchesServer();
    EXPECT_LT(ItemCliGetGold(), initialGold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buyTab, DEAL_BUTTON)));
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buyTab, REQUEST_QUOTE)));

    // Leaving the merchant cancels the quote.
    CtlBtnClick(FrameGetChild(buyTab, REQUEST_QUOTE));
    CtlBtnClick(FrameGetChild(buyTab, EXIT_BUTTON));
    EXPECT_FALSE(GetVendorWindow());
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, TraderDoesNotQuoteIncompleteLot) {
    OpenMerchant(PEER_CHCLIVENDOR, "4");
    const FrameId sellButton = FrameGetChild(OpenTab(1), DEAL_BUTTON);
    harness.ClickText("10 x Plank");  // the player has seven
    harness.MoveMouse(FrameMapPoint(sellButton, {10, 10}, FRAME_ROOT));
    harness.Advance(2000);
    EXPECT_TRUE(harness.Find("You do not have the required items"));
}

TEST_F(DealsTest, EachTraderOnlyBuysItsOwnGoods) {
    constexpr u32 SOLD_ITEMS[] = {GAME_ITEM_AMBER, GAME_ITEM_WHALE_TOOTH, GAME_ITEM_RUNE_HEARTH,
                                  GAME_ITEM_SCROLL_BREATH};
    const struct {
        const PeerTopic & topic;
        const char * merchant;
        i32 sellPage;
        const char * itemName;
    } TRADERS[] = {{PEER_CHCLIVENDOR, "6", 1, "Amber"},
                   {PEER_CHCLIVENDOR, "2", 2, "Whale's Tooth"},
                   {PEER_CHCLIVENDOR, "3", 1, "Teal Dye"},
                   {PEER_CHCLIVENDOR, "4", 1, "Iron Bar"},
                   {PEER_CHCLIVENDOR, "5", 1, "Rune of the Hearth"},
                   {PEER_CHCLISERVICE, "3", 2, "Scroll of Slow Breath"}};
    for (const u32 def : SOLD_ITEMS) ASSERT_TRUE(GameGiveItem(harness.ServerPlayer(), {.def = def}));
    for (const auto & trader : TRADERS) {
        OpenMerchant(trader.topic, trader.merchant);
        CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), trader.sellPage);
        harness.AnswerRequests();
        harness.WaitUntilStill();
        harness.TakeScreenshot((std::string("vendor-trader ") + trader.itemName).c_str());
        for (const auto & otherTrader : TRADERS)
            EXPECT_EQ(harness.Find(otherTrader.itemName) != FRAME_NONE, &otherTrader == &trader)
                << trader.itemName << ": " << otherTrader.itemName;
        EXPECT_FALSE(harness.Find("unknown")) << "the price must be known";
    }
}

TEST_F(DealsTest, RuneTraderOpensWithRunesForTheProfession) {
    constexpr u32 ALL_PROFESSIONS = 20;  // child code of the button
    for (u32 profession = PROFESSION_SHIELDSWORN; profession < CHAR_PROFESSIONS; ++profession) {
        CharGetState().chars[1] = {.ownerData = 0, .professions = {profession, PROFESSION_NONE}};
        OpenMerchant(PEER_CHCLIVENDOR, "5");
        const auto getShownProfession = [&] {
            return ItemCliGetProfession(
                CtlFrameListGetShownItem(FrameGetChild(GetTab(0), ITEM_LIST), CTLFRAMELIST_FIRST).code);
        };
        EXPECT_EQ(getShownProfession(), profession);
        CtlBtnClick(FrameGetChild(GetTab(0), ALL_PROFESSIONS));
        EXPECT_EQ(getShownProfession(), u32{CHAR_PROFESSIONS});
    }
}

TEST_F(DealsTest, QuantityFieldTakesSpaceOnlyForStacks) {
    CharGetState().chars[1] = {.ownerData = 0, .professions = {PROFESSION_THORNWALKER, PROFESSION_NONE}};
    const auto getNameY = [&](const char * trader, const GameItem & item, const char * itemName) {
        GameGiveItem(harness.ServerPlayer(), item);
        OpenMerchant(PEER_CHCLIVENDOR, trader);
        CtlPageSelectPage(FrameGetChild(GetVendorWindow(), 0), 1);
        harness.WaitUntilStill();
        harness.TakeScreenshot(("vendor-sell-" + std::string(trader)).c_str());
        return FrameGetGeometry(harness.Find(itemName)).position.y;
    };
    EXPECT_GT(getNameY("3", {.def = GAME_ITEM_DYE, .color = 2}, "Madder Red Dye"),
              getNameY("5", {.def = GAME_ITEM_RUNE_HEARTH}, "Rune of the Hearth"));
}

TEST_F(DealsTest, RemovalDialogIsOnlyClosedByItsButtons) {
    enum : u32 {
        YES_BUTTON,
        NO_BUTTON,
        DIALOG = 50
    };
    const VnMarketRemoval removal = {.item = GameGetInventory(harness.ServerPlayer()).items.front().id,
                                     .reason = VN_REMOVAL_SOLD};
    const FrameId dialog = FrameCreate(view, FRAME_STYLE_POPUP, DIALOG, VnRemovalProc, &removal);
    VnRemovalSetContext(dialog, {.agent = 7, .slot = 3});
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-removal");
    FrameClose(dialog);
    ASSERT_EQ(FrameGetChild(view, DIALOG), dialog) << "only the buttons close the dialog";
    EXPECT_EQ(VnRemovalGetItem(dialog), removal.item);
    EXPECT_EQ(VnRemovalGetContext(dialog).slot, 3u);
    CtlBtnClick(FrameGetChild(dialog, NO_BUTTON));
    EXPECT_FALSE(FrameGetChild(view, DIALOG));
}
