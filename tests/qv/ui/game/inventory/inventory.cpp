// The inventory's windows, used by hand, with the sandbox's game behind them.
#include "qv/ui/game/inventory/inventory.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/frame/input/frinput.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gameitems.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"
#include <cstring>
#include <map>

static constexpr u32 SELF = 7;
u32 CharCliAgentGetControlled() { return SELF; }
void GmAgentDollProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }  // the figure needs a world
const CodedChar * CharCliAgentGetName(u32) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Maren Tal"}}); }

namespace {

class CView final : public UiCtlInstance {  // does what the game view does with what its windows want
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ItemEquip>(&CView::OnEquip);
        Listen<ItemMove>(&CView::OnMove);
        Listen<DyeOpen>(&CView::OnDye);
        HandleChild(SPLIT, &CView::OnSplit);
        HandleChild(SPLIT_GOLD, &CView::OnGold);
    }
    void OnGold(const SplitDone & split) { gold = split.number; }
    void OnDye(const DyeOpen & it) { dyed = it; }
    void OnEquip(const ItemEquip & it) { GmItemEquipOnAgent(it.item, it.agent); }
    void OnMove(const ItemMove & it) {
        if (!it.promptsAmount) return GmItemMoveToBag(it.item, ItemCliGetQuantity(it.item), it.bag, it.slot);
        const GmSplit split = {it.item,
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"How many do you want to move?"}}),
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Move"}})};
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_POPUP, SPLIT, GmItemSplitProc, &split);
        FrameSubclass(frame, UiCtlDlgProc);
        GmSplitSetTarget(frame, {it.bag, it.slot});
    }
    void OnSplit(const SplitDone & split) {
        const auto place = GmSplitGetTarget(Child(SPLIT));
        GmItemMoveToBag(split.item, split.number, place.bag, place.slot);
    }

public:
    enum : u32 {
        WINDOW = 1,
        SPLIT,
        SPLIT_GOLD,
    };
    static inline u32 gold;
    static inline DyeOpen dyed;
};

struct Inventory {  // with one window
    explicit Inventory(FrameProc proc = InventoryProc, Coord2u screen = {1024, 768},
                       std::vector<Topic> topics = {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIDISPLAY})
        : harness(std::move(topics), screen) {
        view = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<CView>);
        Open(proc);
    }
    void Open(FrameProc proc) {
        window = FrameCreate(view, FRAME_STYLE_POPUP, CView::WINDOW, proc);
        FrameSubclass(window, UiCtlDlgProc, UI_DLG_TITLE | UI_DLG_CLOSE);
        FrameSetRectAnchored(window, {120, 40}, {0, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
        harness.Step();
    }

    FrameId Slot(u32 bag, u32 place) const { return FrameGetChild(FrameGetChild(window, bag), place + 2); }
    FrameId Bar(u32 bag) const { return FrameGetChild(FrameGetChild(window, 6), bag); }
    FrameId Worn(u32 slot) const { return FrameGetChild(FrameGetChild(window, 7), slot + 2); }
    Coord2f Middle(FrameId frame) const {
        const Coord2f size = FrameGetGeometry(frame).size;
        return FrameMapPoint(frame, {size.x / 2, size.y / 2}, FRAME_ROOT);
    }
    void Lift(FrameId from) {
        const Coord2f at = Middle(from);
        harness.MoveMouse(at);
        harness.PressMouse();
        harness.MoveMouse({at.x + 6, at.y});
    }
    void Drag(FrameId from, FrameId to) {
        Lift(from);
        harness.MoveMouse(Middle(to));
        harness.ReleaseMouse();
    }
    GameInventory & Has() { return GameGetInventory(harness.ServerPlayer()); }
    u32 Find(u32 def, u32 bag = BAG_BACKPACK) {
        for (u32 place = 0; place < Has().bags[bag].size; ++place)
            if (const GameItem * thing = Has().At(bag, place); thing && thing->def == def) return place;
        return ITEM_ANY_SLOT;
    }
    // Whatever was asked for and answered, the windows show what the server has.
    void ExpectSame() {
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            const GameItem * const thing = Has().Worn(slot);
            EXPECT_EQ(InvSlotGetItem(Worn(slot)), thing ? thing->id : 0) << "worn " << slot;
        }
        for (u32 bag = 0; bag <= BAG_EQUIPMENT; ++bag) {
            EXPECT_EQ(InvSlotGetItem(Bar(bag)), Has().bags[bag].item) << bag;
            for (u32 place = 0; Slot(bag, 0) && place < Has().bags[bag].size; ++place) {
                const GameItem * const thing = Has().At(bag, place);
                EXPECT_EQ(InvSlotGetItem(Slot(bag, place)), thing ? thing->id : 0) << bag << " " << place;
            }
        }
    }

    GameHarness harness;
    FrameId view, window;
};

}  // namespace

TEST(Inventory, ShowsWhatTheServerHasAfterAnyDrag) {
    Inventory it;
    bool isLate = false;
    TestRandom random;
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.Step();
    ASSERT_TRUE(it.Slot(BAG_BACKPACK, 0));
    it.ExpectSame();
    for (u32 i = 0; i < 150; ++i) {
        const auto Any = [&]() -> FrameId {
            switch (random.Below(5)) {
            case 0: return it.Worn(random.Below(ITEM_EQUIP_SLOTS));
            case 1: return it.Bar(random.Below(5));
            default: {
                for (u32 bag = 0; bag <= BAG_EQUIPMENT; ++bag)
                    if (it.Slot(bag, 0)) return it.Slot(bag, random.Below(it.Has().bags[bag].size));
                return it.Bar(0);
            }
            }
        };
        const FrameId from = Any(), to = Any();
        if (!from || !to) continue;
        it.Drag(from, to);
        if (random.OneIn(6)) it.harness.DoubleClick(it.Middle(Any()));
        if (random.OneIn(8)) it.harness.DiscardRequests();  // refused
        isLate = !random.OneIn(3);
        if (isLate) continue;
        it.harness.AnswerRequests();
        it.harness.Step();
        ASSERT_NO_FATAL_FAILURE(it.ExpectSame()) << i;
        if (::testing::Test::HasFailure()) FAIL() << "step " << i;
    }
}

TEST(Inventory, PutsOnTakesOffAndMoves) {
    Inventory it;
    PrefSetValue(PREF_VALUE_INVENTORY_BAG, 0);
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory");
    const u32 plate = it.Find(GAME_ITEM_PLATE), bread = it.Find(GAME_ITEM_BREAD);
    const u32 worn = it.Has().Worn(EQUIP_CHEST)->id;
    it.Drag(it.Slot(BAG_BACKPACK, plate), it.Worn(EQUIP_CHEST));
    it.harness.AnswerRequests();
    EXPECT_EQ(it.Has().Worn(EQUIP_CHEST)->def, GAME_ITEM_PLATE);
    EXPECT_EQ(InvSlotGetItem(it.Slot(BAG_BACKPACK, plate)), worn);
    it.harness.DoubleClick(it.Middle(it.Slot(BAG_BACKPACK, plate)));
    it.harness.AnswerRequests();
    EXPECT_EQ(it.Has().Worn(EQUIP_CHEST)->id, worn);

    it.Drag(it.Slot(BAG_BACKPACK, bread), it.Worn(EQUIP_CHEST));
    EXPECT_EQ(it.harness.CountRequests(), 0u) << "nobody wears bread";

    // Held over another bag, what is dragged goes there.
    it.Lift(it.Slot(BAG_BACKPACK, bread));
    it.harness.MoveMouse(it.Middle(it.Bar(BAG_BELT_POUCH)));
    for (u32 i = 0; i < 40; ++i) it.harness.Step();
    ASSERT_TRUE(it.Slot(BAG_BELT_POUCH, 2));
    it.harness.TakeScreenshot("inventory-drag");
    it.harness.MoveMouse(it.Middle(it.Slot(BAG_BELT_POUCH, 2)));
    it.harness.ReleaseMouse();
    it.harness.AnswerRequests();
    it.harness.Step();
    ASSERT_TRUE(it.Has().At(BAG_BELT_POUCH, 2));
    EXPECT_EQ(it.Has().At(BAG_BELT_POUCH, 2)->def, GAME_ITEM_BREAD);
    EXPECT_FALSE(it.Slot(BAG_BACKPACK, 0)) << "it was there for the drag alone";
    EXPECT_EQ(PrefGetValue(PREF_VALUE_INVENTORY_BAG), BAG_BELT_POUCH + 1u);
}

TEST(Inventory, BagsAreCarriedAndLieInEachOther) {
    Inventory it;
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.Step();
    const auto Do = [&](FrameId from, FrameId to) {
        it.Drag(from, to);
        it.harness.AnswerRequests();
        it.harness.Step();
    };
    const u32 linen = InvSlotGetItem(it.Slot(BAG_BACKPACK, it.Find(GAME_ITEM_BAG)));
    Do(it.Slot(BAG_BACKPACK, it.Find(GAME_ITEM_BAG)), it.Bar(BAG_1));
    EXPECT_EQ(it.Has().bags[BAG_1].item, linen) << "a free place for bags takes it";
    Do(it.Slot(BAG_BACKPACK, it.Find(GAME_ITEM_KEY)), it.Bar(BAG_BELT_POUCH));
    EXPECT_NE(it.Find(GAME_ITEM_KEY, BAG_BELT_POUCH), ITEM_ANY_SLOT);
    Do(it.Bar(BAG_BELT_POUCH), it.Bar(BAG_2));
    EXPECT_NE(it.Find(GAME_ITEM_KEY, BAG_2), ITEM_ANY_SLOT) << "with what is in it";
    Do(it.Bar(BAG_1), it.Bar(BAG_BACKPACK));
    EXPECT_EQ(it.Has().bags[BAG_1].size, 0u);
    EXPECT_NE(it.Find(GAME_ITEM_BAG), ITEM_ANY_SLOT) << "an empty one lies in another";
    it.ExpectSame();
}

TEST(Inventory, AsksHowManyAndBeforeItDestroys) {
    Inventory it;
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.Step();
    const u32 iron = it.Find(GAME_ITEM_IRON), key = it.Find(GAME_ITEM_KEY);
    it.Lift(it.Slot(BAG_BACKPACK, iron));
    it.harness.MoveMouse(it.Middle(it.Slot(BAG_BACKPACK, 18)));
    it.harness.KeyDown(OS_KEY_CTRL);
    it.harness.ReleaseMouse();
    it.harness.KeyUp(OS_KEY_CTRL);
    it.harness.WaitUntilStill();
    FrameId split = FrameGetChild(it.view, CView::SPLIT);
    ASSERT_TRUE(split);
    const FrameId value = FrameGetChild(split, 1);
    const auto Type = [&](const char16_t * text) {
        CtlEditSetSelection(value, 0, CtlEditGetTextLength(value));
        it.harness.Type(text);
        char16_t shown[16];
        CtlEditGetText(value, shown, 16);
        return std::u16string(shown);
    };
    EXPECT_EQ(Type(u"41"), u"4") << "there are 40";
    EXPECT_EQ(Type(u"0"), u"");
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(split, 3)));
    EXPECT_EQ(Type(u"15"), u"15");
    it.harness.TakeScreenshot("inventory-split");
    it.harness.Click(it.Middle(FrameGetChild(split, 3)));
    it.harness.AnswerRequests();
    ASSERT_TRUE(it.Has().At(BAG_BACKPACK, 18));
    EXPECT_EQ(it.Has().At(BAG_BACKPACK, 18)->quantity, 15u);
    EXPECT_EQ(it.Has().At(BAG_BACKPACK, iron)->quantity, 25u);

    const FrameId trash = it.Bar(5);
    it.Drag(it.Bar(BAG_BACKPACK), trash);
    EXPECT_FALSE(FrameGetChild(trash, 0)) << "it is full";
    it.Drag(it.Slot(BAG_BACKPACK, key), trash);
    it.harness.WaitUntilStill();
    ASSERT_TRUE(FrameGetChild(trash, 0));
    it.harness.TakeScreenshot("inventory-destroy");
    it.harness.Click(it.Middle(FrameGetChild(FrameGetChild(trash, 0), DLGMSG_BTN_YES)));
    it.harness.AnswerRequests();
    EXPECT_FALSE(it.Has().At(BAG_BACKPACK, key));

    const u32 stack = InvSlotGetItem(it.Slot(BAG_BACKPACK, iron));
    it.harness.WaitUntilStill();
    it.Drag(it.Slot(BAG_BACKPACK, iron), trash);
    ASSERT_TRUE(FrameGetChild(trash, 0));
    FrameBroadcast(ItemRemoved{0, stack, BAG_BACKPACK, iron});
    EXPECT_FALSE(FrameGetChild(trash, 0)) << "another thing may get its number";
}

TEST(Inventory, UsesOneThingOnAnother) {
    Inventory it(InventoryProc, {1024, 768},
                 {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLITOOL, TOPIC_CHCLIDISPLAY});
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.Step();
    const auto Slot = [&](u32 def) { return it.Slot(BAG_BACKPACK, it.Find(def)); };
    const auto Use = [&](u32 def, FrameId target) {
        CView::dyed = {};
        it.harness.DoubleClick(it.Middle(Slot(def)));
        it.harness.Click(it.Middle(target));
        it.harness.Step();
    };
    const u32 jerkin = it.Has().Worn(EQUIP_CHEST)->id, plate = InvSlotGetItem(Slot(GAME_ITEM_PLATE));
    Use(GAME_ITEM_DYE, Slot(GAME_ITEM_DYE));
    EXPECT_EQ(CView::dyed.item, 0u) << "dye on itself";
    Use(GAME_ITEM_DYE, it.Worn(EQUIP_CHEST));
    EXPECT_EQ(CView::dyed.item, jerkin);
    EXPECT_EQ(CView::dyed.dye, InvSlotGetItem(Slot(GAME_ITEM_DYE)));
    Use(GAME_ITEM_SALVAGE_KIT, Slot(GAME_ITEM_KEY));
    EXPECT_FALSE(ItemCliIsOperationPending()) << "a key is nothing to take apart";
    Use(GAME_ITEM_SALVAGE_KIT, Slot(GAME_ITEM_PLATE));
    EXPECT_EQ(ItemCliGetOperation().item, plate);

    // The server takes its time, and he goes on. What is said to its offer is about the plate alone.
    const u32 weapon = it.Has().Worn(EQUIP_MAIN_HAND)->id;
    Use(GAME_ITEM_SALVAGE_KIT, it.Worn(EQUIP_CHEST));
    Use(GAME_ITEM_POMMEL, it.Worn(EQUIP_MAIN_HAND));
    it.harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetOperation().item, plate);
    EXPECT_TRUE(ItemCliSalvageMaterials());
    it.harness.AnswerRequests();
    EXPECT_EQ(it.Find(GAME_ITEM_PLATE), ITEM_ANY_SLOT);
    ASSERT_TRUE(it.Has().Worn(EQUIP_CHEST));
    EXPECT_EQ(it.Has().Worn(EQUIP_CHEST)->id, jerkin);
    EXPECT_FALSE(ItemCliSalvageCancel()) << "there is nothing left to answer";

    Use(GAME_ITEM_POMMEL, it.Worn(EQUIP_MAIN_HAND));
    EXPECT_EQ(ItemCliGetOperation().item, weapon);
    for (u32 i = 0; i < 2; ++i) it.harness.AnswerRequests();  // first to the start
    EXPECT_EQ(it.Has().Worn(EQUIP_MAIN_HAND)->upgrade, u32{GAME_ITEM_POMMEL});
    EXPECT_FALSE(ItemCliIsOperationPending());
}

TEST(Inventory, WaitingThingsAreTaken) {
    Inventory it;
    it.Has().AddBag(BAG_AUXILIARY, 8, 0);
    for (u32 place = 0; place < 6; ++place)
        it.Has().things.push_back({.id = GameNewItemId(),
                                   .def = place % 2 ? GAME_ITEM_PLANK : GAME_ITEM_HAT,
                                   .quantity = place % 2 ? 4u : 1u,
                                   .bag = BAG_AUXILIARY,
                                   .place = place});
    PEER_ITCLIINV.onView(it.harness.ServerPlayer());
    it.harness.AnswerRequests();
    FrameDestroy(it.window);
    it.Open(InvExtraBagProc);
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory-waiting");
    it.harness.Click(it.Middle(FrameGetChild(it.window, 0)));
    it.harness.AnswerRequests();
    it.harness.Step();
    EXPECT_FALSE(FrameIsValid(it.window)) << "it is empty";
    EXPECT_EQ(it.Has().FindFreeSlot(BAG_AUXILIARY), 0u);
}

TEST(Inventory, BagsStandInOneList) {
    Inventory it(InvAllBagsProc);
    FrameSetRect(it.window, {400, 60}, {330, 420});
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory-all");
    PrefSetFlag(PREF_FLAG_BAGS_COLLAPSED, 1);
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory-all-joined");

    // The pouch begins in the backpack's last row, and takes things there too.
    const FrameId list = CtlViewGetPage(FrameGetChild(it.window, 0));
    const auto SlotOf = [&](u32 bag, u32 place) {
        return FrameGetChild(CtlFrameListGetItemFrameId(list, bag), place + 2);
    };
    const u32 key = it.Find(GAME_ITEM_KEY);
    EXPECT_FLOAT_EQ(it.Middle(SlotOf(BAG_BELT_POUCH, 0)).y, it.Middle(SlotOf(BAG_BACKPACK, 19)).y);
    it.Drag(SlotOf(BAG_BACKPACK, key), SlotOf(BAG_BELT_POUCH, 0));
    it.harness.AnswerRequests();
    ASSERT_TRUE(it.Has().At(BAG_BELT_POUCH, 0));
    it.Drag(SlotOf(BAG_BELT_POUCH, 0), SlotOf(BAG_BACKPACK, 19));
    it.harness.AnswerRequests();
    EXPECT_TRUE(it.Has().At(BAG_BACKPACK, 19));

    // The server gives the backpack one place more: the pouch begins in the next row.
    it.harness.ServerPlayer().Send(BagMsg{.inventory = ItemCliInventoryGetPlayer(),
                                          .slot = BAG_BACKPACK,
                                          .bag = ItemCliGetBagId(BAG_BACKPACK),
                                          .item = ItemCliGetBagContainer(BAG_BACKPACK),
                                          .size = 21});
    it.harness.AnswerRequests();
    it.harness.WaitUntilStill();
    EXPECT_LT(it.Middle(SlotOf(BAG_BELT_POUCH, 0)).y, it.Middle(SlotOf(BAG_BACKPACK, 20)).y);

    // One that is an item without a name stands there, too.
    it.harness.ServerPlayer().Send(BagMsg{
        .inventory = ItemCliInventoryGetPlayer(), .slot = BAG_2, .bag = 77, .item = 999999, .size = 5});
    it.harness.AnswerRequests();
    EXPECT_TRUE(SlotOf(BAG_2, 4));

    // A bag without a row of its own takes no height: the next one continues its row.
    it.harness.ServerPlayer().Send(BagMsg{
        .inventory = ItemCliInventoryGetPlayer(), .slot = BAG_1, .bag = 78, .item = 999998, .size = 1});
    it.harness.AnswerRequests();
    it.harness.WaitUntilStill();
    EXPECT_FLOAT_EQ(it.Middle(SlotOf(BAG_2, 0)).y, it.Middle(SlotOf(BAG_1, 0)).y);
}

TEST(Inventory, SaysWhereAPieceIsSeen) {
    Inventory it(InventoryProc, {1920, 1080});
    const FrameId helm = FrameGetChild(FrameGetChild(it.window, 7), 14 + DISPLAY_HEAD);
    ASSERT_TRUE(helm);
    it.harness.Click(it.Middle(helm));
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory-display");
    constexpr u32 HEAD = DisplayBits(DISPLAY_HEAD, DISPLAY_OUTSIDE | DISPLAY_IN_TOWNS);
    const u32 shown = CharCliGetDisplayFlags();
    ASSERT_EQ(shown & HEAD, HEAD);
    CharCliSetDisplayFlags(0, HEAD);
    it.harness.AnswerRequests();
    EXPECT_EQ(CharCliGetDisplayFlags(), shown & ~HEAD);
    it.harness.WaitUntilStill();
}

// --- gold

TEST(Gold, IsTypedWithinItsLimits) {
    Inventory it(GmGoldEditProc);
    const FrameId edit = it.window;
    GmGoldEditSetMax(edit, 12000);
    GmGoldEditSetAmount(edit, 2345);
    const auto Type = [&](u32 field, const char16_t * text) {
        it.harness.Click(it.Middle(FrameGetChild(edit, field)));
        CtlEditSetSelection(FrameGetChild(edit, field), 0, CtlEditGetTextLength(FrameGetChild(edit, field)));
        it.harness.Type(text);
        return GmGoldEditGetAmount(edit);
    };
    EXPECT_EQ(Type(1, u"5"), 5345u);
    EXPECT_EQ(Type(1, u"12"), 1345u) << "12345 is too much";
    EXPECT_EQ(Type(0, u"7"), 1007u);
    GmGoldEditSetMax(edit, 500);
    EXPECT_EQ(GmGoldEditGetAmount(edit), 500u);
    GmGoldEditSetMin(edit, 600);
    EXPECT_EQ(GmGoldEditGetAmount(edit), 600u);
}

TEST(Gold, IsSplit) {
    Inventory it;
    const GmSplit split = {0, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"How much gold do you want to drop?"}}),
                           TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Drop"}})};
    const FrameId frame = FrameCreate(it.view, FRAME_STYLE_POPUP, CView::SPLIT_GOLD, GmGoldSplitProc, &split);
    FrameSubclass(frame, UiCtlDlgProc);
    FrameSetRect(frame, {480, 300}, {0, 0});
    it.harness.WaitUntilStill();
    const FrameId edit = FrameGetChild(frame, 1), ok = FrameGetChild(frame, 3);
    EXPECT_FALSE(FrameIsEnabled(ok));
    EXPECT_EQ(GmGoldEditGetMax(edit), 1250u);
    it.harness.Click(it.Middle(FrameGetChild(edit, 0)));
    it.harness.Type(u"75");
    it.harness.WaitUntilStill();
    it.harness.TakeScreenshot("inventory-gold");
    GameSetGold(it.harness.ServerPlayer(), 40);  // it was spent meanwhile
    it.harness.AnswerRequests();
    EXPECT_EQ(GmGoldEditGetAmount(edit), 40u);
    it.harness.Click(it.Middle(ok));
    EXPECT_EQ(CView::gold, 40u);
    EXPECT_FALSE(FrameIsValid(frame) && !FrameIsDestroying(frame));
}

// --- trade

namespace {

struct Partner {  // of the player: he does what the test says
    explicit Partner(GameHarness * harness) : harness(*harness) {
        character.name = u"Ode Farrow";
        player.character = &character;
        player.isBot = true;  // so that he is the one who asks
        player.output = [](const std::vector<u8> &) {};
        harness->Game().Enter(&player, harness->ServerPlayer().instance->place);
        GameGetInventory(player).AddBag(BAG_BACKPACK, 20, 0);  // no deal comes about without room for it
        GameGiveItem(player, {.def = GAME_ITEM_BREAD, .quantity = 9});
        GameSetGold(player, 500);
    }
    ~Partner() { harness.Game().Leave(&player); }

    template <class Record>
    void Do(const Record & record) {
        PeerMessage message = {.number = Record::ID};
        message.record.resize(sizeof record / sizeof(u32));
        std::memcpy(message.record.data(), &record, sizeof record);
        harness.Game().Receive(&player, message);
    }

    GameHarness & harness;
    GameCharacter character;
    GamePlayer player;
};

std::map<u32, u32> AllThings(std::initializer_list<GamePlayer *> players) {  // how many of each kind
    std::map<u32, u32> all;
    for (GamePlayer * player : players) {
        all[GAME_ITEM_NONE] += GameGetInventory(*player).gold;
        for (const GameItem & thing : GameGetInventory(*player).things) all[thing.def] += thing.quantity;
    }
    return all;
}

}  // namespace

TEST(Trade, DragImageShowsTheOfferedCount) {
    constexpr u32 OWN_CART = 8, OFFERED = 15;
    Inventory it(InventoryProc, {1280, 800}, {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIDISPLAY, TOPIC_TRDCLI});
    const Partner partner(&it.harness);
    it.harness.SendCommand("trade");
    const TradeRequested asked = {0, partner.player.number};
    const FrameId window = FrameCreate(it.view, FRAME_STYLE_POPUP, 9, TradeProc, &asked);
    FrameSetRectAnchored(window, {700, 40}, {0, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
    ASSERT_TRUE(TradeCliAddItem(it.Has().At(BAG_BACKPACK, it.Find(GAME_ITEM_IRON))->id, OFFERED));
    it.harness.AnswerRequests();
    it.harness.Advance(500);
    it.Lift(FrameGetChild(FrameGetChild(window, OWN_CART), 0));
    it.harness.MoveMouse({1100, 100});
    it.harness.Advance(500);
    it.harness.TakeScreenshot("trade-drag");
    const FrameId image = FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE);
    ASSERT_TRUE(image);
    EXPECT_EQ(GmItemImageGetCount(image), OFFERED);
}

// Both do anything, in any order, and the server refuses some of it or is slow: the carts show what is on offer, nobody
// accepts what he has not seen, and nothing is made or lost.
TEST(Trade, ShowsWhatIsOfferedWhateverBothDo) {
    enum : u32 {
        SUBMIT,
        CANCEL,
        ACCEPT,
        OWN_CART = 8,
        QUESTION = 11,
        HOW_MANY = TRADE_ITEMS + 1,
        OK = 3
    };
    constexpr u32 CLOSES_MS = 500;  // the server takes so long over a deal
    constexpr u32 STEPS = 200, MOST = 8000;
    Inventory it(InventoryProc, {1280, 800}, {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIDISPLAY, TOPIC_TRDCLI});
    Partner partner(&it.harness);
    it.harness.Click(it.Middle(it.Bar(BAG_BACKPACK)));
    it.harness.Step();
    TestRandom random;
    const auto all = AllThings({&it.harness.ServerPlayer(), &partner.player});
    FrameId window = FRAME_NONE;
    u32 deals = 0;
    usize offered = 0;
    EventSpy<TradeDone> done;
    const auto child = [&](u32 code) { return FrameGetChild(window, code); };
    const auto press = [&](FrameId frame) {
        if (frame && FrameIsEnabled(frame)) it.harness.Click(it.Middle(frame));
    };
    for (u32 i = 0; i < STEPS || (!deals && i < MOST); ++i) {  // some are of one mind only after a while
        if (!FrameIsValid(window)) {
            it.harness.AnswerRequests();
            it.harness.SendCommand("trade");
            const TradeRequested asked = {0, partner.player.number};
            window = FrameCreate(it.view, FRAME_STYLE_POPUP, 9, TradeProc, &asked);
            FrameSetRectAnchored(window, {700, 40}, {0, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
            it.harness.Step();
        }
        const auto cart = [&] { return FrameGetChild(child(OWN_CART), random.Below(TRADE_ITEMS)); };
        switch (random.Below(16)) {
        case 0:
        case 1:
        case 2:
        case 3: it.Drag(it.Slot(BAG_BACKPACK, random.Below(it.Has().bags[BAG_BACKPACK].size)), cart()); break;
        case 4: it.harness.DoubleClick(it.Middle(cart())); break;
        case 5:
        case 6: press(child(SUBMIT)); break;
        case 7:
        case 8: {
            const bool wasSeen = TradeCliHasPartnerOffer(), wasBusy = TradeCliIsBusy();
            press(child(ACCEPT));
            if (wasBusy || !TradeCliIsBusy() || TradeCliGetStage() != TRADE_SUBMITTED) break;
            ASSERT_TRUE(wasSeen);
            it.harness.AnswerRequests();
            if (random.OneIn(2)) partner.Do(TradeAccept{});
            break;
        }
        case 9: partner.Do(TradeSubmit{.gold = random.Below(100)}); break;
        case 10: partner.Do(TradeSubmit{}); break;
        case 11:
            if (random.OneIn(4)) partner.Do(TradeChangeOffer{});
            break;
        case 12:
            if (const auto & things = GameGetInventory(partner.player).things; !things.empty())
                partner.Do(TradeAddItem{.item = things.front().id, .quantity = 1});
            break;
        case 13:
            if (random.OneIn(8)) press(child(CANCEL));
            break;
        case 14: it.harness.ServerPlayer().refusal = random.OneIn(3) ? 11 : 0; break;
        case 15: partner.Do(TradeAccept{}); break;
        }
        if (const FrameId howMany =
                FrameIsValid(window) ? FrameGetChild(child(OWN_CART), HOW_MANY) : FRAME_NONE)
            press(FrameGetChild(howMany, OK));
        if (random.OneIn(3)) continue;
        it.harness.AnswerRequests();
        it.harness.Game().Tick(CLOSES_MS);
        it.harness.AnswerRequests();
        it.harness.Step();
        deals += done.TakeCount();
        if (!FrameIsValid(window) || TradeCliIsBusy()) continue;
        const TradeOffer own = TradeCliGetPlayerOffer();
        offered += own.items.size();
        for (u32 place = 0; place < TRADE_ITEMS; ++place) {
            ASSERT_EQ(GmItemImageGetItem(FrameGetChild(child(OWN_CART), place)),
                      place < own.items.size() ? own.items[place].item : 0)
                << "step " << i;
        }
        ASSERT_EQ(AllThings({&it.harness.ServerPlayer(), &partner.player}), all) << "step " << i;
    }
    EXPECT_GT(deals, 0u);
    EXPECT_GT(offered, 0u) << "he can put things into his cart";
}
