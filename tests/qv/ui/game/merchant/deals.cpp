// Buying, selling, crafting and collecting with a slow server: client and server must end up with the same gold and
// items.
#include "qv/char/chclistat.h"
#include "qv/char/chclistate.h"
#include "qv/const/constchar.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnitem.h"
#include "qv/ui/game/merchant/vnremoval.h"
#include "sandbox/peer/game/gameitems.h"
#include "vendortest.h"
#include <deque>

namespace {

class DealsTest : public VendorTest {
protected:
    DealsTest() : VendorTest({TOPIC_CHCLISTAT, TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIVENDOR}) {
        CharGetState().controlled = 1;  // merchants need a living character
    }

    void ExpectMatchesServer() {
        const GameInventory & inventory = GameGetInventory(harness.ServerPlayer());
        EXPECT_EQ(ItemCliGetGold(), inventory.gold);
        u32 carried = 0;
        for (const GameItem & thing : inventory.items) {
            if (thing.bag >= ITEM_BAGS) continue;
            ++carried;
            EXPECT_EQ(ItemCliGetQuantity(thing.id), thing.quantity);
        }
        EXPECT_EQ(ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1000).size(), carried);
    }

    // Child codes of a tab.
    enum : u32 {
        DEAL,
        EXIT,
        SOURCE,
        PANE,
    };
};

}  // namespace

TEST_F(DealsTest, FastDealsMatchServer) {
    TestRandom random;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    ASSERT_TRUE(Window());
    harness.TakeScreenshot("vendor-buy");
    const FrameId buy = Tab(0), sell = Tab(1);
    for (u32 i = 0; i < 200; ++i) {
        const bool isPurchase = random.Below(2);
        const FrameId tab = isPurchase ? buy : sell, pane = FrameGetChild(tab, PANE),
                      deal = FrameGetChild(tab, DEAL);
        if (isPurchase) {
            const u32 steps = random.Below(8);
            CtlFrameListItem row = CtlFrameListGetItem(FrameGetChild(tab, SOURCE), CTLFRAMELIST_FIRST);
            for (u32 step = 0; step < steps; ++step) {
                const CtlFrameListItem next =
                    CtlFrameListGetItem(FrameGetChild(tab, SOURCE), CTLFRAMELIST_AFTER, row.code);
                if (next.frame) row = next;
            }
            CtlFrameListSetSelection(FrameGetChild(tab, SOURCE), row.code);
        }
        VnItemSetQuantity(pane, 1 + random.Below(5));
        CtlBtnClick(deal);
        if (random.Below(3) == 0) harness.AnswerRequests();
    }
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, OtherItemsCanBeSoldBeforeServerAnswers) {
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
    harness.WaitUntilStill();
    u32 sales = 0;
    for (const char * name : {"Green Draught", "Loaf of Bread"}) {
        harness.ClickText(name);
        for (u32 click = 0; click < 2; ++click) CtlBtnClick(FrameGetChild(Tab(1), DEAL));
        EXPECT_EQ(harness.CountRequests(), ++sales) << name << ": one sale, however often the player clicks";
    }
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, CollectorListGrowsWhenNothingIsMissing) {
    OpenMerchant(PEER_CHCLIVENDOR, "2");
    EXPECT_TRUE(harness.Find("Still needed"));
    harness.TakeScreenshot("vendor-collect-missing");
    const auto listHeight = [&] { return FrameGetGeometry(FrameGetChild(Tab(0), SOURCE)).size.y; };
    const f32 before = listHeight();
    GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_KEY, .quantity = 6});
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("Still needed"));
    EXPECT_GT(listHeight(), before);
    harness.TakeScreenshot("vendor-collect");
}

TEST_F(DealsTest, ClickOnPriceSelectsRow) {
    constexpr u32 PRICE = 3, FORMULA = 8, FIRST = 0;  // child codes in a row, and in the price
    constexpr struct {
        const char * merchant;
        u32 child;
    } ROWS[] = {{"0", PRICE}, {"1", FORMULA}};
    for (const auto & row : ROWS) {
        OpenMerchant(PEER_CHCLIVENDOR, row.merchant);
        const FrameId list = FrameGetChild(Tab(0), SOURCE);
        const u32 first = CtlFrameListGetShownItem(list, CTLFRAMELIST_FIRST).code;
        const CtlFrameListItem second = CtlFrameListGetShownItem(list, CTLFRAMELIST_AFTER, first);
        const FrameId icon = FrameGetChild(FrameGetChild(second.frame, row.child), FIRST);
        const Coord2f size = FrameGetGeometry(icon).size;
        harness.Click(FrameMapPoint(icon, {size.x / 2, size.y / 2}, FRAME_ROOT));
        u32 chosen = 0;
        EXPECT_TRUE(CtlFrameListGetSelection(list, &chosen));
        EXPECT_EQ(chosen, second.code) << row.merchant;
    }
}

TEST_F(DealsTest, SelectedItemHasTip) {
    constexpr u32 IMAGE = 0;  // child code in the pane
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    harness.ClickText("Green Draught");
    harness.MoveMouse({0, 0});  // away from the row, which has a tip, too
    const FrameId image = FrameGetChild(FrameGetChild(Tab(0), PANE), IMAGE),
                  name = harness.Find("Green Draught");
    harness.MoveMouse(FrameMapPoint(image, {10, 10}, FRAME_ROOT));
    harness.Advance(2000);
    EXPECT_NE(harness.Find("Green Draught"), name) << "the tip must contain the name, too";
    harness.TakeScreenshot("vendor-pane-tip");
}

TEST_F(DealsTest, CompleteStackIsOfferedByDefault) {
    const u32 draughts = GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_DRAUGHT})->quantity;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
    harness.WaitUntilStill();
    EXPECT_GT(draughts, 1u);
    const FrameId pane = FrameGetChild(Tab(1), PANE);
    EXPECT_EQ(VnItemGetQuantity(pane), draughts) << "the first item in the bags is selected";
    VnItemSetQuantity(pane, draughts - 1);
    for (const i32 page : {0, 1}) {
        CtlPageSelectPage(FrameGetChild(Window(), 0), page);
        harness.WaitUntilStill();
    }
    EXPECT_EQ(VnItemGetQuantity(pane), draughts - 1) << "switching tabs must keep the typed quantity";
}

TEST_F(DealsTest, ItemWithReusedIdIsShownAsNewItem) {
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
    const u32 number = GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_SCYTHE})->id;
    harness.AnswerRequests();
    harness.WaitUntilStill();
    ASSERT_TRUE(harness.Find("Marsh Scythe"));
    GameRemoveItem(harness.ServerPlayer(), number, 1);
    GameInventory & inventory = GameGetInventory(harness.ServerPlayer());
    inventory.items.push_back({.id = number,
                               .def = GAME_ITEM_SPEAR,
                               .bag = BAG_BACKPACK,
                               .slot = inventory.FindFreeSlot(BAG_BACKPACK)});
    PEER_ITCLIINV.onView(harness.ServerPlayer());
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("Marsh Scythe"));
    EXPECT_TRUE(harness.Find("Banner Spear"));
}

TEST_F(DealsTest, NumberOfTabsIsLimited) {
    constexpr i32 FLOOD = 100;
    OpenMerchant(PEER_CHCLIVENDOR, "0");
    const ServiceOffer offer = {.service = SERVICE_SELL, .agent = 1, .price = 0, .isNew = false};
    for (i32 i = 0; i < FLOOD; ++i) FrameBroadcast(ServiceOffered{&offer});
    EXPECT_TRUE(Tab(CHAR_SERVICES - 1));
    EXPECT_FALSE(Tab(FLOOD));
}

TEST_F(DealsTest, CraftingStopsWithoutMaterials) {
    OpenMerchant(PEER_CHCLIVENDOR, "1");
    const FrameId craft = Tab(0);
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-craft");
    const u32 gold = ItemCliGetGold();
    for (u32 i = 0; i < 10; ++i) {
        CtlBtnClick(FrameGetChild(craft, DEAL));
        harness.AnswerRequests();
    }
    ExpectMatchesServer();
    EXPECT_LT(ItemCliGetGold(), gold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(craft, DEAL))) << "the materials are used up";
}

TEST_F(DealsTest, UnstackableItemIsCraftedOneAtATime) {
    constexpr struct {
        u32 def, count;
    } MATERIALS[] = {
        {GAME_ITEM_CLOTH, 10}, {GAME_ITEM_GLASS, 4}, {GAME_ITEM_CANDLE, 2}, {GAME_ITEM_AMBER, 1}};
    for (const auto & part : MATERIALS)
        GameGiveItem(harness.ServerPlayer(), {.def = part.def, .quantity = 2 * part.count});
    OpenMerchant(PEER_CHCLIVENDOR, "1");
    const FrameId craft = Tab(0), list = FrameGetChild(craft, SOURCE), pane = FrameGetChild(craft, PANE);
    CtlFrameListItem row = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST);
    while (row.frame && ItemCliGetItemDef(row.code) != GAME_ITEM_NINE_LANTERNS)
        row = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, row.code);
    ASSERT_TRUE(row.frame);
    CtlFrameListSetSelection(list, row.code);
    VnItemSetQuantity(pane, 2);
    EXPECT_EQ(VnItemGetQuantity(pane), 1u);
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-staff");
    const u32 gold = ItemCliGetGold(), points = CharCliStatGet(CHAR_STAT_SKILL_POINTS),
              glass = ItemCliGetQuantity(ItemCliFindNextItemOfDef(GAME_ITEM_GLASS, 0));
    CtlBtnClick(FrameGetChild(craft, DEAL));
    harness.AnswerRequests();
    harness.WaitUntilStill();
    ExpectMatchesServer();
    EXPECT_TRUE(ItemCliFindNextItemOfDef(GAME_ITEM_NINE_LANTERNS, 0));
    EXPECT_EQ(ItemCliGetGold(), gold - 500);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_SKILL_POINTS), points - 1);
    EXPECT_EQ(ItemCliGetQuantity(ItemCliFindNextItemOfDef(GAME_ITEM_GLASS, 0)), glass - 4);
}

TEST_F(DealsTest, MaterialItemHasNameOfElement) {
    const auto read = [](void * into, const char16_t * text) { *static_cast<std::u16string *>(into) = text; };
    std::deque<std::array<std::u16string, 2>> names;
    for (const u32 item : ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1000)) {
        if (ItemCliGetData(item).type != ITEM_TYPE_MATERIAL) continue;
        names.emplace_back();
        TextDecode(ItemCliGetName(item), read, &names.back()[0]);
        TextDecode(ItemCliGetElementName(ItemCliGetElement(item)), read, &names.back()[1]);
    }
    harness.WaitUntilStill();
    EXPECT_GE(names.size(), 3u);
    for (const auto & [thing, element] : names) EXPECT_EQ(thing, element);
}

TEST_F(DealsTest, QuoteIsValidForOneDeal) {
    OpenMerchant(PEER_CHCLIVENDOR, "4");
    const FrameId buy = Tab(0);
    enum : u32 {
        REQUEST_QUOTE = 7
    };
    const u32 gold = ItemCliGetGold();
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    CtlBtnClick(FrameGetChild(buy, REQUEST_QUOTE));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, REQUEST_QUOTE)));
    harness.AnswerRequests();
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-quote");
    CtlBtnClick(FrameGetChild(buy, DEAL));
    harness.AnswerRequests();
    ExpectMatchesServer();
    EXPECT_LT(ItemCliGetGold(), gold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buy, REQUEST_QUOTE)));

    // Leaving the merchant cancels the quote.
    CtlBtnClick(FrameGetChild(buy, REQUEST_QUOTE));
    CtlBtnClick(FrameGetChild(buy, EXIT));
    EXPECT_FALSE(Window());
    harness.AnswerRequests();
    ExpectMatchesServer();
}

TEST_F(DealsTest, EachTraderOnlyBuysItsOwnGoods) {
    constexpr u32 THINGS[] = {GAME_ITEM_AMBER, GAME_ITEM_WHALE_TOOTH, GAME_ITEM_RUNE_HEARTH,
                              GAME_ITEM_SCROLL_BREATH};
    const struct {
        const PeerTopic & topic;
        const char * merchant;
        i32 sellPage;
        const char * thing;
    } TRADERS[] = {{PEER_CHCLIVENDOR, "1", 3, "Amber"},
                   {PEER_CHCLIVENDOR, "2", 2, "Whale's Tooth"},
                   {PEER_CHCLIVENDOR, "3", 1, "Teal Dye"},
                   {PEER_CHCLIVENDOR, "4", 1, "Iron Bar"},
                   {PEER_CHCLIVENDOR, "5", 1, "Rune of the Hearth"},
                   {PEER_CHCLISERVICE, "3", 2, "Scroll of Slow Breath"}};
    for (const u32 def : THINGS) ASSERT_TRUE(GameGiveItem(harness.ServerPlayer(), {.def = def}));
    for (const auto & trader : TRADERS) {
        OpenMerchant(trader.topic, trader.merchant);
        CtlPageSelectPage(FrameGetChild(Window(), 0), trader.sellPage);
        harness.AnswerRequests();
        harness.WaitUntilStill();
        harness.TakeScreenshot((std::string("vendor-trader ") + trader.thing).c_str());
        for (const auto & other : TRADERS)
            EXPECT_EQ(harness.Find(other.thing) != FRAME_NONE, &other == &trader)
                << trader.thing << ": " << other.thing;
        EXPECT_FALSE(harness.Find("unknown")) << "the price must be known";
    }
}

TEST_F(DealsTest, RunesAreFilteredByProfession) {
    constexpr u32 ALL_PROFESSIONS = 20;  // child code of the checkbox
    CharGetState().chars[1] = {.owner = 0, .professions = {PROFESSION_THORNWALKER, PROFESSION_NONE}};
    OpenMerchant(PEER_CHCLIVENDOR, "5");
    const auto isAnyShown = [&] {
        return CtlFrameListGetShownItem(FrameGetChild(Tab(0), SOURCE), CTLFRAMELIST_FIRST).frame !=
               FRAME_NONE;
    };
    EXPECT_FALSE(isAnyShown()) << "no rune is for this profession";
    CtlBtnClick(FrameGetChild(Tab(0), ALL_PROFESSIONS));
    EXPECT_TRUE(isAnyShown());
}

TEST_F(DealsTest, QuantityFieldTakesSpaceOnlyForStacks) {
    CharGetState().chars[1] = {.owner = 0, .professions = {PROFESSION_THORNWALKER, PROFESSION_NONE}};
    const auto nameHeight = [&](const char * trader, const GameItem & thing, const char * name) {
        GameGiveItem(harness.ServerPlayer(), thing);
        OpenMerchant(PEER_CHCLIVENDOR, trader);
        CtlPageSelectPage(FrameGetChild(Window(), 0), 1);
        harness.WaitUntilStill();
        harness.TakeScreenshot(("vendor-sell-" + std::string(trader)).c_str());
        return FrameGetGeometry(harness.Find(name)).position.y;
    };
    EXPECT_GT(nameHeight("3", {.def = GAME_ITEM_DYE, .color = 2}, "Madder Red Dye"),
              nameHeight("5", {.def = GAME_ITEM_RUNE_HEARTH}, "Rune of the Hearth"));
}

TEST_F(DealsTest, RemovalDialogIsOnlyClosedByItsButtons) {
    enum : u32 {
        YES,
        NO,
        BOX = 50
    };
    const VnRemoval removal = {.item = GameGetInventory(harness.ServerPlayer()).items.front().id,
                               .reason = VN_REMOVAL_SOLD};
    const FrameId box = FrameCreate(view, FRAME_STYLE_POPUP, BOX, VnRemovalProc, &removal);
    VnRemovalSetContext(box, {.agent = 7, .slot = 3});
    harness.WaitUntilStill();
    harness.TakeScreenshot("vendor-removal");
    FrameClose(box);
    ASSERT_EQ(FrameGetChild(view, BOX), box) << "only the buttons close the dialog";
    EXPECT_EQ(VnRemovalGetItem(box), removal.item);
    EXPECT_EQ(VnRemovalGetContext(box).slot, 3u);
    CtlBtnClick(FrameGetChild(box, NO));
    EXPECT_FALSE(FrameGetChild(view, BOX));
}
