// The inventory, gold fields and the trade window, operated by mouse, with the sandbox's game server.
#include "qv/ui/game/inventory/inventory.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/frame/input/frinput.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/const/constchar.h"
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
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"
#include <cstring>
#include <map>

static constexpr u32 OWN_AGENT = 7;
u32 CharCliAgentGetControlled() { return OWN_AGENT; }
void GmAgentDollProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }  // the real doll needs a world
const CodedChar * CharCliAgentGetName(u32) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Maren Tal"}}); }

static u32 s_appearance, s_lastSound;
u32 GmOutfitGetOwnAppearance() { return s_appearance; }
void UiPlaySound(u32 fileId, bool) { s_lastSound = fileId; }

namespace {

class CView final : public UiCtlInstance {  // replaces the game view, which handles these events
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ItemEquip>(&CView::OnEquip);
        Listen<ItemMove>(&CView::OnMove);
        Listen<DyeOpen>(&CView::OnDyeOpened);
        HandleChild(SPLIT, &CView::OnItemSplit);
        HandleChild(SPLIT_GOLD, &CView::OnGoldSplit);
    }
    void OnGoldSplit(const SplitDone & split) { gold = split.amount; }
    void OnDyeOpened(const DyeOpen & open) { lastDyeRequest = open; }
    void OnEquip(const ItemEquip & equip) { GmItemEquipOnAgent(equip.item, equip.agent); }
    void OnMove(const ItemMove & move) {
        if (!move.promptsAmount)
            return GmItemMoveToBag(move.item, ItemCliGetQuantity(move.item), move.bag, move.slot);
        const GmSplit split = {move.item,
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"How many do you want to move?"}}),
                               TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Move"}})};
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_POPUP, SPLIT, GmItemSplitProc, &split);
        FrameSubclass(frame, UiCtlDlgProc);
        GmSplitSetTarget(frame, {move.bag, move.slot});
    }
    void OnItemSplit(const SplitDone & split) {
        const auto target = GmSplitGetTarget(Child(SPLIT));
        GmItemMoveToBag(split.item, split.amount, target.bag, target.slot);
    }

public:
    enum : u32 {
        WINDOW = 1,
        SPLIT,
        SPLIT_GOLD,
    };
    static inline u32 gold;
    static inline DyeOpen lastDyeRequest;
};

struct InventoryHarness {  // a game harness with one window
    explicit InventoryHarness(FrameProc proc = InventoryProc, Coord2u screen = {1024, 768},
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

    FrameId Slot(u32 bag, u32 slot) const { return FrameGetChild(FrameGetChild(window, bag), slot + 2); }
    FrameId BagButton(u32 bag) const { return FrameGetChild(FrameGetChild(window, 6), bag); }
    FrameId EquipSlot(u32 slot) const { return FrameGetChild(FrameGetChild(window, 7), slot + 2); }
    Coord2f GetMiddlePoint(FrameId frame) const {
        const Coord2f size = FrameGetGeometry(frame).size;
        return FrameMapPoint(frame, {size.x / 2, size.y / 2}, FRAME_ROOT);
    }
    void BeginDrag(FrameId from) {
        const Coord2f middle = GetMiddlePoint(from);
        harness.MoveMouse(middle);
        harness.PressMouse();
        harness.MoveMouse({middle.x + 6, middle.y});
    }
    void Drag(FrameId from, FrameId to) {
        BeginDrag(from);
        harness.MoveMouse(GetMiddlePoint(to));
        harness.ReleaseMouse();
    }
    GameInventory & ServerInventory() { return GameGetInventory(harness.ServerPlayer()); }
    u32 FindSlot(u32 def, u32 bag = BAG_BACKPACK) {
        for (u32 slot = 0; slot < ServerInventory().bags[bag].size; ++slot)
            if (const GameItem * item = ServerInventory().FindAt(bag, slot); item && item->def == def)
                return slot;
        return ITEM_ANY_SLOT;
    }
    void ExpectMatchesServer() {
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            const GameItem * const item = ServerInventory().FindEquipped(slot);
            EXPECT_EQ(InvSlotGetItem(EquipSlot(slot)), item ? item->id : 0) << "equipment slot " << slot;
        }
        for (u32 bag = 0; bag <= BAG_EQUIPMENT; ++bag) {
            EXPECT_EQ(InvSlotGetItem(BagButton(bag)), ServerInventory().bags[bag].itemId) << bag;
            for (u32 slot = 0; Slot(bag, 0) && slot < ServerInventory().bags[bag].size; ++slot) {
                const GameItem * const item = ServerInventory().FindAt(bag, slot);
                EXPECT_EQ(InvSlotGetItem(Slot(bag, slot)), item ? item->id : 0) << bag << " " << slot;
            }
        }
    }

    GameHarness harness;
    FrameId view, window;
};

}  // namespace

TEST(Inventory, MatchesServerAfterRandomDrags) {
    InventoryHarness ui;
    bool isLate = false;
    TestRandom random;
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.Step();
    ASSERT_TRUE(ui.Slot(BAG_BACKPACK, 0));
    ui.ExpectMatchesServer();
    for (u32 step = 0; step < 150; ++step) {
        const auto pickSlotFrame = [&]() -> FrameId {
            switch (random.Below(5)) {
            case 0: return ui.EquipSlot(random.Below(ITEM_EQUIP_SLOTS));
            case 1: return ui.BagButton(random.Below(5));
            default: {
                for (u32 bag = 0; bag <= BAG_EQUIPMENT; ++bag)
                    if (ui.Slot(bag, 0))
                        return ui.Slot(bag, random.Below(ui.ServerInventory().bags[bag].size));
                return ui.BagButton(0);
            }
            }
        };
        const FrameId from = pickSlotFrame(), to = pickSlotFrame();
        if (!from || !to) continue;
        ui.Drag(from, to);
        if (random.OneIn(6)) ui.harness.DoubleClick(ui.GetMiddlePoint(pickSlotFrame()));
        if (random.OneIn(8)) ui.harness.DiscardRequests();  // the server drops the requests
        isLate = !random.OneIn(3);
        if (isLate) continue;
        ui.harness.AnswerRequests();
        ui.harness.Step();
        ASSERT_NO_FATAL_FAILURE(ui.ExpectMatchesServer()) << step;
        if (::testing::Test::HasFailure()) FAIL() << "step " << step;
    }
}

TEST(Inventory, ItemsAreEquippedAndMovedByMouse) {
    InventoryHarness ui;
    PrefSetValue(PREF_VALUE_INVENTORY_BAG, 0);
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory");
    const u32 plateSlot = ui.FindSlot(GAME_ITEM_PLATE), breadSlot = ui.FindSlot(GAME_ITEM_BREAD);
    const u32 equippedItem = ui.ServerInventory().FindEquipped(EQUIP_CHEST)->id;
    ui.Drag(ui.Slot(BAG_BACKPACK, plateSlot), ui.EquipSlot(EQUIP_CHEST));
    ui.harness.AnswerRequests();
    EXPECT_EQ(ui.ServerInventory().FindEquipped(EQUIP_CHEST)->def, GAME_ITEM_PLATE);
    EXPECT_EQ(InvSlotGetItem(ui.Slot(BAG_BACKPACK, plateSlot)), equippedItem);
    ui.harness.DoubleClick(ui.GetMiddlePoint(ui.Slot(BAG_BACKPACK, plateSlot)));
    ui.harness.AnswerRequests();
    EXPECT_EQ(ui.ServerInventory().FindEquipped(EQUIP_CHEST)->id, equippedItem);

    ui.Drag(ui.Slot(BAG_BACKPACK, breadSlot), ui.EquipSlot(EQUIP_CHEST));
    EXPECT_EQ(ui.harness.CountRequests(), 0u) << "bread cannot be equipped";

    // Holding the dragged item over another bag opens that bag.
    ui.BeginDrag(ui.Slot(BAG_BACKPACK, breadSlot));
    ui.harness.MoveMouse(ui.GetMiddlePoint(ui.BagButton(BAG_BELT_POUCH)));
    for (u32 i = 0; i < 40; ++i) ui.harness.Step();
    ASSERT_TRUE(ui.Slot(BAG_BELT_POUCH, 2));
    ui.harness.TakeScreenshot("inventory-drag");
    ui.harness.MoveMouse(ui.GetMiddlePoint(ui.Slot(BAG_BELT_POUCH, 2)));
    ui.harness.ReleaseMouse();
    ui.harness.AnswerRequests();
    ui.harness.Step();
    ASSERT_TRUE(ui.ServerInventory().FindAt(BAG_BELT_POUCH, 2));
    EXPECT_EQ(ui.ServerInventory().FindAt(BAG_BELT_POUCH, 2)->def, GAME_ITEM_BREAD);
    EXPECT_FALSE(ui.Slot(BAG_BACKPACK, 0)) << "the backpack was only open for the drag";
    EXPECT_EQ(PrefGetValue(PREF_VALUE_INVENTORY_BAG), BAG_BELT_POUCH + 1u);
}

TEST(Inventory, EmptySlotsDependOnTheCharactersSex) {
    InventoryHarness ui;
    std::vector<u32> images[2];
    for (u32 sex = 0; sex < ArrayLength(images); ++sex) {
        s_appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex);
        FrameContentClear(ui.EquipSlot(EQUIP_HEAD));
        ui.harness.WaitUntilStill();
        images[sex] = ui.harness.TakeScreenshot(sex ? "inventory-female" : "inventory-male");
    }
    EXPECT_NE(images[0], images[1]);
}

TEST(Inventory, BagsCanBeEquippedReplacedAndStored) {
    InventoryHarness ui;
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.Step();
    const auto dragAndWait = [&](FrameId from, FrameId to) {
        ui.Drag(from, to);
        ui.harness.AnswerRequests();
        ui.harness.Step();
    };
    const u32 linenBag = InvSlotGetItem(ui.Slot(BAG_BACKPACK, ui.FindSlot(GAME_ITEM_BAG)));
    dragAndWait(ui.Slot(BAG_BACKPACK, ui.FindSlot(GAME_ITEM_BAG)), ui.BagButton(BAG_1));
    EXPECT_EQ(ui.ServerInventory().bags[BAG_1].itemId, linenBag) << "the free bag slot takes the bag";
    dragAndWait(ui.Slot(BAG_BACKPACK, ui.FindSlot(GAME_ITEM_KEY)), ui.BagButton(BAG_BELT_POUCH));
    EXPECT_NE(ui.FindSlot(GAME_ITEM_KEY, BAG_BELT_POUCH), ITEM_ANY_SLOT);
    dragAndWait(ui.BagButton(BAG_BELT_POUCH), ui.BagButton(BAG_2));
    EXPECT_NE(ui.FindSlot(GAME_ITEM_KEY, BAG_2), ITEM_ANY_SLOT) << "the bag moves with its content";
    dragAndWait(ui.BagButton(BAG_1), ui.BagButton(BAG_BACKPACK));
    EXPECT_EQ(ui.ServerInventory().bags[BAG_1].size, 0u);
    EXPECT_NE(ui.FindSlot(GAME_ITEM_BAG), ITEM_ANY_SLOT) << "an empty bag can be stored in another one";
    ui.ExpectMatchesServer();
}

TEST(Inventory, SplitPromptsForAmountAndTrashForConfirmation) {
    InventoryHarness ui;
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.Step();
    const u32 ironSlot = ui.FindSlot(GAME_ITEM_IRON), keySlot = ui.FindSlot(GAME_ITEM_KEY);
    ui.BeginDrag(ui.Slot(BAG_BACKPACK, ironSlot));
    ui.harness.MoveMouse(ui.GetMiddlePoint(ui.Slot(BAG_BACKPACK, 18)));
    ui.harness.KeyDown(OS_KEY_CTRL);
    ui.harness.ReleaseMouse();
    ui.harness.KeyUp(OS_KEY_CTRL);
    ui.harness.WaitUntilStill();
    FrameId split = FrameGetChild(ui.view, CView::SPLIT);
    ASSERT_TRUE(split);
    const FrameId amountEdit = FrameGetChild(split, 1);
    const auto typeAmount = [&](const char16_t * text) {
        CtlEditSetSelection(amountEdit, 0, CtlEditGetTextLength(amountEdit));
        ui.harness.Type(text);
        char16_t shownText[16];
        CtlEditGetText(amountEdit, shownText, 16);
        return std::u16string(shownText);
    };
    EXPECT_EQ(typeAmount(u"41"), u"4") << "there are 40";
    EXPECT_EQ(typeAmount(u"0"), u"");
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(split, 3)));
    EXPECT_EQ(typeAmount(u"15"), u"15");
    ui.harness.TakeScreenshot("inventory-split");
    ui.harness.Click(ui.GetMiddlePoint(FrameGetChild(split, 3)));
    ui.harness.AnswerRequests();
    ASSERT_TRUE(ui.ServerInventory().FindAt(BAG_BACKPACK, 18));
    EXPECT_EQ(ui.ServerInventory().FindAt(BAG_BACKPACK, 18)->quantity, 15u);
    EXPECT_EQ(ui.ServerInventory().FindAt(BAG_BACKPACK, ironSlot)->quantity, 25u);

    const FrameId trash = ui.BagButton(5);
    ui.Drag(ui.BagButton(BAG_BACKPACK), trash);
    EXPECT_FALSE(FrameGetChild(trash, 0)) << "a bag with content cannot be destroyed";
    ui.Drag(ui.Slot(BAG_BACKPACK, keySlot), trash);
    ui.harness.WaitUntilStill();
    ASSERT_TRUE(FrameGetChild(trash, 0));
    ui.harness.TakeScreenshot("inventory-destroy");
    ui.harness.Click(ui.GetMiddlePoint(FrameGetChild(FrameGetChild(trash, 0), DLGMSG_BTN_YES)));
    ui.harness.AnswerRequests();
    EXPECT_FALSE(ui.ServerInventory().FindAt(BAG_BACKPACK, keySlot));

    const u32 stack = InvSlotGetItem(ui.Slot(BAG_BACKPACK, ironSlot));
    ui.harness.WaitUntilStill();
    ui.Drag(ui.Slot(BAG_BACKPACK, ironSlot), trash);
    ASSERT_TRUE(FrameGetChild(trash, 0));
    FrameBroadcast(ItemRemoved{0, stack, BAG_BACKPACK, ironSlot});
    EXPECT_FALSE(FrameGetChild(trash, 0)) << "another item may get the same ID";
}

TEST(Inventory, ToolsAreUsedOnOtherItems) {
    InventoryHarness ui(InventoryProc, {1024, 768},
                        {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLITOOL, TOPIC_CHCLIDISPLAY});
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.Step();
    const auto findSlotFrame = [&](u32 def) { return ui.Slot(BAG_BACKPACK, ui.FindSlot(def)); };
    const auto useItemOn = [&](u32 def, FrameId target) {
        CView::lastDyeRequest = {};
        ui.harness.DoubleClick(ui.GetMiddlePoint(findSlotFrame(def)));
        ui.harness.Click(ui.GetMiddlePoint(target));
        ui.harness.Step();
    };
    const u32 jerkin = ui.ServerInventory().FindEquipped(EQUIP_CHEST)->id,
              plate = InvSlotGetItem(findSlotFrame(GAME_ITEM_PLATE));
    useItemOn(GAME_ITEM_DYE, findSlotFrame(GAME_ITEM_DYE));
    EXPECT_EQ(CView::lastDyeRequest.item, 0u) << "dye cannot be used on itself";
    useItemOn(GAME_ITEM_DYE, ui.EquipSlot(EQUIP_CHEST));
    EXPECT_EQ(CView::lastDyeRequest.item, jerkin);
    EXPECT_EQ(CView::lastDyeRequest.dye, InvSlotGetItem(findSlotFrame(GAME_ITEM_DYE)));
    useItemOn(GAME_ITEM_SALVAGE_KIT, findSlotFrame(GAME_ITEM_KEY));
    EXPECT_FALSE(ItemCliIsOperationPending()) << "keys cannot be salvaged";
    useItemOn(GAME_ITEM_SALVAGE_KIT, findSlotFrame(GAME_ITEM_PLATE));
    EXPECT_EQ(ItemCliGetOperation().item, plate);

    // Tools used while the server is still answering are ignored: the answer is about the plate.
    const u32 weapon = ui.ServerInventory().FindEquipped(EQUIP_MAIN_HAND)->id;
    useItemOn(GAME_ITEM_SALVAGE_KIT, ui.EquipSlot(EQUIP_CHEST));
    useItemOn(GAME_ITEM_POMMEL, ui.EquipSlot(EQUIP_MAIN_HAND));
    ui.harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetOperation().item, plate);
    EXPECT_TRUE(ItemCliSalvageMaterials());
    ui.harness.AnswerRequests();
    EXPECT_EQ(ui.FindSlot(GAME_ITEM_PLATE), ITEM_ANY_SLOT);
    ASSERT_TRUE(ui.ServerInventory().FindEquipped(EQUIP_CHEST));
    EXPECT_EQ(ui.ServerInventory().FindEquipped(EQUIP_CHEST)->id, jerkin);
    EXPECT_FALSE(ItemCliSalvageCancel()) << "no operation is pending";

    useItemOn(GAME_ITEM_POMMEL, ui.EquipSlot(EQUIP_MAIN_HAND));
    EXPECT_EQ(s_lastSound, 3105035u) << "the sound of a sword's handle";
    EXPECT_EQ(ItemCliGetOperation().item, weapon);
    for (u32 i = 0; i < 2; ++i) ui.harness.AnswerRequests();  // the start, then the upgrade
    EXPECT_EQ(ui.ServerInventory().FindEquipped(EQUIP_MAIN_HAND)->upgradeDef, u32{GAME_ITEM_POMMEL});
    EXPECT_FALSE(ItemCliIsOperationPending());
}

TEST(Inventory, ExtraBagIsEmptiedIntoOtherBags) {
    InventoryHarness ui;
    ui.ServerInventory().AddBag(BAG_AUXILIARY, 8, 0);
    for (u32 slot = 0; slot < 6; ++slot)
        ui.ServerInventory().items.push_back({.id = GameNewItemId(),
                                              .def = slot % 2 ? GAME_ITEM_PLANK : GAME_ITEM_HAT,
                                              .quantity = slot % 2 ? 4u : 1u,
                                              .bag = BAG_AUXILIARY,
                                              .slot = slot});
    PEER_ITCLIINV.onMapLoaded(ui.harness.ServerPlayer());
    ui.harness.AnswerRequests();
    FrameDestroy(ui.window);
    ui.Open(InvExtraBagProc);
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory-waiting");
    ui.harness.Click(ui.GetMiddlePoint(FrameGetChild(ui.window, 0)));
    ui.harness.AnswerRequests();
    ui.harness.Step();
    EXPECT_FALSE(FrameIsValid(ui.window)) << "an empty extra bag closes its window";
    EXPECT_EQ(ui.ServerInventory().FindFreeSlot(BAG_AUXILIARY), 0u);
}

TEST(Inventory, AllBagsCanBeJoined) {
    InventoryHarness ui(InvAllBagsProc);
    FrameSetRect(ui.window, {400, 60}, {330, 420});
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory-all");
    PrefSetFlag(PREF_FLAG_BAGS_COLLAPSED, 1);
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory-all-joined");

    // The belt pouch continues the last row of the backpack, and its slots accept items there.
    const FrameId list = CtlViewGetPage(FrameGetChild(ui.window, 0));
    const auto getSlotFrame = [&](u32 bag, u32 slot) {
        return FrameGetChild(CtlFrameListGetItemFrameId(list, bag), slot + 2);
    };
    const u32 keySlot = ui.FindSlot(GAME_ITEM_KEY);
    EXPECT_FLOAT_EQ(ui.GetMiddlePoint(getSlotFrame(BAG_BELT_POUCH, 0)).y,
                    ui.GetMiddlePoint(getSlotFrame(BAG_BACKPACK, 19)).y);
    ui.Drag(getSlotFrame(BAG_BACKPACK, keySlot), getSlotFrame(BAG_BELT_POUCH, 0));
    ui.harness.AnswerRequests();
    ASSERT_TRUE(ui.ServerInventory().FindAt(BAG_BELT_POUCH, 0));
    ui.Drag(getSlotFrame(BAG_BELT_POUCH, 0), getSlotFrame(BAG_BACKPACK, 19));
    ui.harness.AnswerRequests();
    EXPECT_TRUE(ui.ServerInventory().FindAt(BAG_BACKPACK, 19));

    // With one more slot in the backpack, the belt pouch begins in the next row.
    ui.harness.ServerPlayer().Send(BagMsg{.inventory = ItemCliInventoryGetPlayer(),
                                          .slot = BAG_BACKPACK,
                                          .bag = ItemCliGetBagId(BAG_BACKPACK),
                                          .item = ItemCliGetBagContainer(BAG_BACKPACK),
                                          .size = 21});
    ui.harness.AnswerRequests();
    ui.harness.WaitUntilStill();
    EXPECT_LT(ui.GetMiddlePoint(getSlotFrame(BAG_BELT_POUCH, 0)).y,
              ui.GetMiddlePoint(getSlotFrame(BAG_BACKPACK, 20)).y);

    // A bag whose item is unknown is shown, too.
    ui.harness.ServerPlayer().Send(BagMsg{
        .inventory = ItemCliInventoryGetPlayer(), .slot = BAG_2, .bag = 77, .item = 999999, .size = 5});
    ui.harness.AnswerRequests();
    EXPECT_TRUE(getSlotFrame(BAG_2, 4));

    // A bag that fits into the previous row needs no additional height.
    ui.harness.ServerPlayer().Send(BagMsg{
        .inventory = ItemCliInventoryGetPlayer(), .slot = BAG_1, .bag = 78, .item = 999998, .size = 1});
    ui.harness.AnswerRequests();
    ui.harness.WaitUntilStill();
    EXPECT_FLOAT_EQ(ui.GetMiddlePoint(getSlotFrame(BAG_2, 0)).y, ui.GetMiddlePoint(getSlotFrame(BAG_1, 0)).y);
}

TEST(Inventory, DisplayFlagsOfEquipmentCanBeChanged) {
    InventoryHarness ui(InventoryProc, {1920, 1080});
    const FrameId helmetButton = FrameGetChild(FrameGetChild(ui.window, 7), 14 + DISPLAY_HEAD);
    ASSERT_TRUE(helmetButton);
    ui.harness.Click(ui.GetMiddlePoint(helmetButton));
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory-display");
    constexpr u32 HEAD_FLAGS = DisplayBits(DISPLAY_HEAD, DISPLAY_OUTSIDE | DISPLAY_IN_OUTPOSTS);
    const u32 previousFlags = CharCliGetDisplayFlags();
    ASSERT_EQ(previousFlags & HEAD_FLAGS, HEAD_FLAGS);
    CharCliSetDisplayFlags(0, HEAD_FLAGS);
    ui.harness.AnswerRequests();
    EXPECT_EQ(CharCliGetDisplayFlags(), previousFlags & ~HEAD_FLAGS);
    ui.harness.WaitUntilStill();
}

// --- gold

TEST(GoldEdit, TypedAmountStaysWithinLimits) {
    InventoryHarness ui(GmGoldEditProc);
    const FrameId edit = ui.window;
    GmGoldEditSetMax(edit, 12000);
    GmGoldEditSetAmount(edit, 2345);
    const auto typeIntoField = [&](u32 field, const char16_t * text) {
        ui.harness.Click(ui.GetMiddlePoint(FrameGetChild(edit, field)));
        CtlEditSetSelection(FrameGetChild(edit, field), 0, CtlEditGetTextLength(FrameGetChild(edit, field)));
        ui.harness.Type(text);
        return GmGoldEditGetAmount(edit);
    };
    EXPECT_EQ(typeIntoField(1, u"5"), 5345u);
    EXPECT_EQ(typeIntoField(1, u"12"), 1345u) << "12345 is too much";
    EXPECT_EQ(typeIntoField(0, u"7"), 1007u);
    GmGoldEditSetMax(edit, 500);
    EXPECT_EQ(GmGoldEditGetAmount(edit), 500u);
    GmGoldEditSetMin(edit, 600);
    EXPECT_EQ(GmGoldEditGetAmount(edit), 600u);
}

TEST(GoldSplit, AmountFollowsSpentGold) {
    InventoryHarness ui;
    const GmSplit split = {0, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"How much gold do you want to drop?"}}),
                           TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Drop"}})};
    const FrameId frame = FrameCreate(ui.view, FRAME_STYLE_POPUP, CView::SPLIT_GOLD, GmGoldSplitProc, &split);
    FrameSubclass(frame, UiCtlDlgProc);
    FrameSetRect(frame, {480, 300}, {0, 0});
    ui.harness.WaitUntilStill();
    const FrameId edit = FrameGetChild(frame, 1), ok = FrameGetChild(frame, 3);
    EXPECT_FALSE(FrameIsEnabled(ok));
    EXPECT_EQ(GmGoldEditGetMax(edit), 1250u);
    ui.harness.Click(ui.GetMiddlePoint(FrameGetChild(edit, 0)));
    ui.harness.Type(u"75");
    ui.harness.WaitUntilStill();
    ui.harness.TakeScreenshot("inventory-gold");
    GameSetGold(ui.harness.ServerPlayer(), 40);  // gold is spent while the dialog is open
    ui.harness.AnswerRequests();
    EXPECT_EQ(GmGoldEditGetAmount(edit), 40u);
    ui.harness.Click(ui.GetMiddlePoint(ok));
    EXPECT_EQ(CView::gold, 40u);
    EXPECT_FALSE(FrameIsValid(frame) && !FrameIsDestroying(frame));
}

// --- trade

namespace {

struct TradePartner {  // a second player on the server, controlled by the test
    explicit TradePartner(GameHarness * harness) : harness(*harness) {
        character.name = u"Ode Farrow";
        player.character = &character;
        player.isBot = true;  // the trade request comes from this player
        player.sendBytes = [](const std::vector<u8> &) {};
        harness->Game().Enter(&player, harness->ServerPlayer().instance->key);
        GameGetInventory(player).AddBag(BAG_BACKPACK, 20, 0);  // a trade needs free slots
        GameGiveItem(player, {.def = GAME_ITEM_BREAD, .quantity = 9});
        GameSetGold(player, 500);
    }
    ~TradePartner() { harness.Game().Leave(&player); }

    template <class Record>
    void SendRequest(const Record & record) {
        PeerMessage message = {.id = Record::ID};
        message.record.resize(sizeof record / sizeof(u32));
        std::memcpy(message.record.data(), &record, sizeof record);
        harness.Game().Receive(&player, message);
    }

    GameHarness & harness;
    GameCharacter character;
    GamePlayer player;
};

// Counts the items and gold of all players, by item definition.
std::map<u32, u32> CountItems(std::initializer_list<GamePlayer *> players) {
    std::map<u32, u32> counts;
    for (GamePlayer * player : players) {
        counts[GAME_ITEM_NONE] += GameGetInventory(*player).gold;
        for (const GameItem & item : GameGetInventory(*player).items) counts[item.def] += item.quantity;
    }
    return counts;
}

}  // namespace

TEST(PlayerTrade, DragImageShowsOfferedCount) {
    constexpr u32 CHILD_OWN_CART = 8, OFFERED_COUNT = 15;
    InventoryHarness ui(InventoryProc, {1280, 800},
                        {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIDISPLAY, TOPIC_TRDCLI});
    const TradePartner partner(&ui.harness);
    ui.harness.SendCommand("trade");
    const TradeRequested request = {0, partner.player.id};
    const FrameId window = FrameCreate(ui.view, FRAME_STYLE_POPUP, 9, TradeProc, &request);
    FrameSetRectAnchored(window, {700, 40}, {0, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
    ASSERT_TRUE(TradeCliAddItem(ui.ServerInventory().FindAt(BAG_BACKPACK, ui.FindSlot(GAME_ITEM_IRON))->id,
                                OFFERED_COUNT));
    ui.harness.AnswerRequests();
    ui.harness.Advance(500);
    ui.BeginDrag(FrameGetChild(FrameGetChild(window, CHILD_OWN_CART), 0));
    ui.harness.MoveMouse({1100, 100});
    ui.harness.Advance(500);
    ui.harness.TakeScreenshot("trade-drag");
    const FrameId image = FrameGetChild(FRAME_ROOT, FRAME_CHILD_DRAG_IMAGE);
    ASSERT_TRUE(image);
    EXPECT_EQ(GmItemImageGetCount(image), OFFERED_COUNT);
}

// Both players act randomly, and the server refuses some requests or is slow. The window must show the current
// offers, the player must only accept offers that were visible, and no item or gold may be lost or duplicated.
TEST(PlayerTrade, OffersStayConsistentUnderRandomActions) {
    enum : u32 {
        CHILD_SUBMIT,
        CHILD_CANCEL,
        CHILD_ACCEPT,
        CHILD_OWN_CART = 8,
        CHILD_CONFIRM = 11,
        CHILD_AMOUNT = TRADE_ITEMS + 1,
        CHILD_OK = 3
    };
    constexpr u32 COMPLETION_MS = 500;  // time that the server needs to complete a trade
    constexpr u32 MIN_STEPS = 200, MAX_STEPS = 8000;
    InventoryHarness ui(InventoryProc, {1280, 800},
                        {TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIDISPLAY, TOPIC_TRDCLI});
    TradePartner partner(&ui.harness);
    ui.harness.Click(ui.GetMiddlePoint(ui.BagButton(BAG_BACKPACK)));
    ui.harness.Step();
    TestRandom random;
    const auto totalItems = CountItems({&ui.harness.ServerPlayer(), &partner.player});
    FrameId window = FRAME_NONE;
    u32 completedTrades = 0;
    usize offeredCount = 0;
    EventSpy<TradeDone> doneSpy;
    const auto getChild = [&](u32 code) { return FrameGetChild(window, code); };
    const auto clickIfEnabled = [&](FrameId frame) {
        if (frame && FrameIsEnabled(frame)) ui.harness.Click(ui.GetMiddlePoint(frame));
    };
    for (u32 step = 0; step < MIN_STEPS || (!completedTrades && step < MAX_STEPS); ++step) {
        if (!FrameIsValid(window)) {
            ui.harness.AnswerRequests();
            ui.harness.SendCommand("trade");
            const TradeRequested request = {0, partner.player.id};
            window = FrameCreate(ui.view, FRAME_STYLE_POPUP, 9, TradeProc, &request);
            FrameSetRectAnchored(window, {700, 40}, {0, 0}, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
            ui.harness.Step();
        }
        const auto pickCartSlot = [&] {
            return FrameGetChild(getChild(CHILD_OWN_CART), random.Below(TRADE_ITEMS));
        };
        switch (random.Below(16)) {
        case 0:
        case 1:
        case 2:
        case 3:
            ui.Drag(ui.Slot(BAG_BACKPACK, random.Below(ui.ServerInventory().bags[BAG_BACKPACK].size)),
                    pickCartSlot());
            break;
        case 4: ui.harness.DoubleClick(ui.GetMiddlePoint(pickCartSlot())); break;
        case 5:
        case 6: clickIfEnabled(getChild(CHILD_SUBMIT)); break;
        case 7:
        case 8: {
            const bool wasOfferVisible = TradeCliHasPartnerOffer(), wasBusy = TradeCliIsBusy();
            clickIfEnabled(getChild(CHILD_ACCEPT));
            if (wasBusy || !TradeCliIsBusy() || TradeCliGetStage() != TRADE_SUBMITTED) break;
            ASSERT_TRUE(wasOfferVisible);
            ui.harness.AnswerRequests();
            if (random.OneIn(2)) partner.SendRequest(TradeAccept{});
            break;
        }
        case 9: partner.SendRequest(TradeSubmit{.gold = random.Below(100)}); break;
        case 10: partner.SendRequest(TradeSubmit{}); break;
        case 11:
            if (random.OneIn(4)) partner.SendRequest(TradeChangeOffer{});
            break;
        case 12:
            if (const auto & items = GameGetInventory(partner.player).items; !items.empty())
                partner.SendRequest(TradeAddItem{.item = items.front().id, .quantity = 1});
            break;
        case 13:
            if (random.OneIn(8)) clickIfEnabled(getChild(CHILD_CANCEL));
            break;
        case 14: ui.harness.ServerPlayer().simulatedError = random.OneIn(3) ? 11 : 0; break;
        case 15: partner.SendRequest(TradeAccept{}); break;
        }
        if (const FrameId amountDialog =
                FrameIsValid(window) ? FrameGetChild(getChild(CHILD_OWN_CART), CHILD_AMOUNT) : FRAME_NONE)
            clickIfEnabled(FrameGetChild(amountDialog, CHILD_OK));
        if (random.OneIn(3)) continue;
        ui.harness.AnswerRequests();
        ui.harness.Game().Tick(COMPLETION_MS);
        ui.harness.AnswerRequests();
        ui.harness.Step();
        completedTrades += doneSpy.TakeCount();
        if (!FrameIsValid(window) || TradeCliIsBusy()) continue;
        const TradeOffer ownOffer = TradeCliGetPlayerOffer();
        offeredCount += ownOffer.items.size();
        for (u32 slot = 0; slot < TRADE_ITEMS; ++slot) {
            ASSERT_EQ(GmItemImageGetItem(FrameGetChild(getChild(CHILD_OWN_CART), slot)),
                      slot < ownOffer.items.size() ? ownOffer.items[slot].item : 0)
                << "step " << step;
        }
        ASSERT_EQ(CountItems({&ui.harness.ServerPlayer(), &partner.player}), totalItems) << "step " << step;
    }
    EXPECT_GT(completedTrades, 0u);
    EXPECT_GT(offeredCount, 0u) << "the player must be able to offer items";
}
