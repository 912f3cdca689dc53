// Compares the client's items with the server's, after random requests.
#include "qv/comm/comm.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"

static void ExpectSame(GamePlayer & player) {
    GameInventory & inventory = GameGetInventory(player);
    EXPECT_EQ(ItemCliGetGold(), inventory.gold);
    for (u32 bag = 0; bag < ITEM_BAGS; ++bag) {
        ASSERT_EQ(ItemCliGetBagSize(bag), inventory.bags[bag].size) << bag;
        EXPECT_EQ(ItemCliGetBagContainer(bag), inventory.bags[bag].itemId);
        const auto items = ItemCliGetBagItems(bag);
        for (u32 slot = 0; slot < items.size(); ++slot) {
            const GameItem * const item = inventory.FindAt(bag, slot);
            ASSERT_EQ(items[slot], item ? item->id : 0) << bag << " " << slot;
            if (item) EXPECT_EQ(ItemCliGetQuantity(item->id), item->quantity);
        }
    }
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const GameItem * const item = inventory.FindEquipped(slot);
        EXPECT_EQ(ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr), item ? item->id : 0) << slot;
    }
}

// Tracks the inventory by its events, like a window that has read it only once.
class InventoryWindow {
public:
    InventoryWindow() {
        m_placed.onEvent = [&](const ItemPlaced & event) { ItemAt(event.bag, event.slot) = event.item; };
        m_removed.onEvent = [&](const ItemRemoved & event) {
            ClearSlot(&ItemAt(event.bag, event.slot), event.item);
        };
        m_equipped.onEvent = [&](const ItemEquipped & event) { m_equippedItems[event.slot] = event.item; };
        m_unequipped.onEvent = [&](const ItemUnequipped & event) {
            ClearSlot(&m_equippedItems[event.slot], event.item);
        };
        m_resized.onEvent = [&](const BagResized & event) { m_bags[event.bag].resize(event.size); };
        m_newBag.onEvent = [&](const BagPlaced & event) {
            m_bags[event.bag].assign(ItemCliGetBagSize(event.bag), 0);
        };
        m_bagRemoved.onEvent = [&](const BagRemoved & event) { m_bags[event.bag].clear(); };
        m_swapped.onEvent = [&](const BagsSwapped & event) {
            std::swap(m_bags[event.bag], m_bags[event.otherBag]);
        };
        m_gold.onEvent = [&](const GoldChanged & event) { m_goldAmount = event.gold; };
        for (u32 bag = 0; bag < ITEM_BAGS; ++bag) {
            const auto items = ItemCliGetBagItems(bag);
            m_bags[bag].assign(items.begin(), items.end());
        }
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            m_equippedItems[slot] = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr);
    }
    void ExpectSame() const {
        EXPECT_EQ(m_goldAmount, ItemCliGetGold());
        for (u32 bag = 0; bag < ITEM_BAGS; ++bag)
            EXPECT_TRUE(std::ranges::equal(m_bags[bag], ItemCliGetBagItems(bag))) << bag;
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            EXPECT_EQ(m_equippedItems[slot], ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr))
                << slot;
    }

private:
    u32 & ItemAt(u32 bag, u32 slot) { return m_bags[bag].at(slot); }
    static void ClearSlot(u32 * slot, u32 item) {
        EXPECT_EQ(*slot, item) << "the item was in another slot";
        *slot = 0;
    }

    u32 m_goldAmount = ItemCliGetGold();
    std::vector<u32> m_bags[ITEM_BAGS];
    u32 m_equippedItems[ITEM_EQUIP_SLOTS];
    EventSpy<ItemPlaced> m_placed;
    EventSpy<ItemRemoved> m_removed;
    EventSpy<ItemEquipped> m_equipped;
    EventSpy<ItemUnequipped> m_unequipped;
    EventSpy<BagResized> m_resized;
    EventSpy<BagPlaced> m_newBag;
    EventSpy<BagRemoved> m_bagRemoved;
    EventSpy<BagsSwapped> m_swapped;
    EventSpy<GoldChanged> m_gold;
};

static u32 CountItems(GamePlayer & player) {
    u32 totalQuantity = 0;
    for (const GameItem & item : GameGetInventory(player).items) totalQuantity += item.quantity;
    return totalQuantity;
}

TEST(Inventory, ClientMatchesServerAfterRandomRequests) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    TestRandom random;
    ExpectSame(harness.ServerPlayer());
    const InventoryWindow window;
    const u32 totalQuantity = CountItems(harness.ServerPlayer());
    u32 givenCount = 0;
    for (u32 i = 0; i < 3000; ++i) {
        std::vector<u32> ids = {0, 77};
        for (const GameItem & item : GameGetInventory(harness.ServerPlayer()).items) ids.push_back(item.id);
        const u32 item = ids[random.Below(static_cast<u32>(ids.size()))], bag = random.Below(5),
                  slot = random.OneIn(4) ? 255 : random.Below(22);
        switch (random.Below(10)) {
        case 0:
        case 1: ItemCliMoveToBag(item, bag, slot); break;
        case 2: ItemCliSplitToBag(item, 1 + random.Below(9), bag, slot); break;
        case 3: CharCliEquipItem(item); break;
        case 4: CharCliUnequipItem(random.Below(10), bag, slot); break;
        case 5: ItemCliMoveBag(random.Below(5), random.Below(5)); break;
        case 6: ItemCliMoveBagItem(item, bag, slot); break;
        case 7: ItemCliEquipBag(item, random.OneIn(2) ? 255 : random.Below(5)); break;
        case 8: random.OneIn(2) ? ItemCliApplyItem(item, 77) : CharCliHeroEquipItem(5, item); break;
        case 9:
            if (random.OneIn(40))
                GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_BREAD, .quantity = 1}) && ++givenCount;
            GameSetGold(harness.ServerPlayer(), random.Below(1000));
            break;
        }
        if (random.OneIn(3)) continue;  // answers of the server can be late
        harness.AnswerRequests();
        ASSERT_NO_FATAL_FAILURE(ExpectSame(harness.ServerPlayer())) << i;
        window.ExpectSame();
        ASSERT_FALSE(HasFailure()) << i;
        ASSERT_EQ(CountItems(harness.ServerPlayer()), totalQuantity + givenCount)
            << "items were created or lost in step " << i;
    }
}

// Replacing a bag removes its items from their slots. Their ids may be used again.
TEST(Inventory, ReplacedBagLosesItsItems) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const InventoryWindow window;
    const u32 item = ItemCliGetBagItems(BAG_BACKPACK)[0];
    ASSERT_TRUE(item);
    TopicHarness::Receive(BagMsg{.inventory = GAME_INVENTORY_ID, .slot = BAG_BACKPACK, .bag = 99, .size = 3});
    window.ExpectSame();
    EXPECT_EQ(ItemCliGetBagItemCount(BAG_BACKPACK), 0u);
    EXPECT_FALSE(ItemCliIsInBag(item));
    TopicHarness::Receive(
        ItemPlacedMsg{.inventory = GAME_INVENTORY_ID, .item = item, .bagSlot = BAG_BELT_POUCH, .slot = 4});
    window.ExpectSame();
}

// A dismissed mercenary takes the equipment along, and another one gets the same inventory.
TEST(Inventory, NewHeroStartsWithoutEquipment) {
    constexpr u32 HERO_INVENTORY = GAME_HERO_INVENTORY_BASE_ID + 9;
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 shield = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_OFF_HAND, nullptr);
    ASSERT_TRUE(shield);
    TopicHarness::Receive(InventoryMsg{.inventory = HERO_INVENTORY});
    TopicHarness::Receive(
        ItemEquippedMsg{.inventory = HERO_INVENTORY, .item = shield, .slot = EQUIP_OFF_HAND});
    EXPECT_EQ(ItemCliInventoryGetEquipped(HERO_INVENTORY, EQUIP_OFF_HAND, nullptr), shield);
    TopicHarness::Receive(InventoryMsg{.inventory = HERO_INVENTORY});
    EXPECT_EQ(ItemCliInventoryGetEquipped(HERO_INVENTORY, EQUIP_OFF_HAND, nullptr), 0u);
}

// Windows must forget the item's icon, because its id may be used again.
TEST(Inventory, EachDestroyedItemSendsAnEvent) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLISET});
    const u32 set = ItemCliGetActiveWeaponSet();
    EXPECT_TRUE(ItemCliGetWeaponSet(set).mainHand);
    EventSpy<ItemDestroyed> destroyed;
    for (const u32 item : {ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr),
                           ItemCliGetBagItems(BAG_BACKPACK)[0]}) {
        TopicHarness::Receive(ItemRemovedMsg{.item = item});
        EXPECT_EQ(destroyed.TakeCount(), 1u);
        EXPECT_EQ(destroyed.last.item, item);
    }
    EXPECT_FALSE(ItemCliGetWeaponSet(set).mainHand) << "also before the server updates the weapon set";
}

TEST(Inventory, ItemsAreSavedWithTheCharacter) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 sword = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr);
    EXPECT_EQ(ItemCliGetData(sword).type, ITEM_TYPE_SWORD);
    EXPECT_TRUE(CharCliUnequipItem(EQUIP_MAIN_HAND, BAG_BELT_POUCH, 3));
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetBagItems(BAG_BELT_POUCH)[3], sword);
    PEER_ITCLIINV.onSave(harness.ServerPlayer());
    harness.ServerPlayer().states = {};
    PEER_ITCLIINV.onMapLoaded(harness.ServerPlayer());
    EXPECT_EQ(GameGetInventory(harness.ServerPlayer()).FindAt(BAG_BELT_POUCH, 3)->def, GAME_ITEM_SWORD);
}

static std::string DecodeText(const CodedChar * text) {
    std::string decoded;
    const auto storeText = [](void * dest, const char16_t * source) {
        for (*static_cast<std::string *>(dest) = ""; *source; ++source)
            *static_cast<std::string *>(dest) += static_cast<char>(*source);
    };
    TextDecode(text, storeText, &decoded);
    EXPECT_TRUE(TestUntil([&] { return TextUpdate(1), !decoded.empty(); }));
    return decoded;
}

TEST(Inventory, DescriptionsListModifiersAndUse) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 sword = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr);
    const auto describe = [](u32 item) {
        const CodedChar *title = nullptr, *text = nullptr;
        EXPECT_TRUE(ItemCliGetDescription(item, &title, &text));
        return DecodeText(TextConcat(TextAppend(title, TEXT_LINE_BREAK), text));
    };
    EXPECT_EQ(describe(sword), "Harbour Sword\nDamage: 8-14\nAttacks per minute: 45\nValue: 40 gold");
    GameItem & item = *GameFindItem(harness.ServerPlayer(), sword);
    item.def = GAME_ITEM_HAMMER, item.customerMark = GameGetCustomerMark(harness.ServerPlayer());
    GameOnItemChanged(harness.ServerPlayer(), item);
    harness.AnswerRequests();
    EXPECT_EQ(describe(sword), "Stone Hammer\nDamage: 14-24\nAttacks per minute: 34\n"
                               "Customised: +20% damage for its owner\nTwo-handed\nValue: 55 gold");
    const std::string draught = describe(ItemCliFindNextItemOfDef(GAME_ITEM_DRAUGHT, 0));
    EXPECT_NE(draught.find("\nDouble-click to use.\n"), draught.npos);
    EXPECT_NE(draught.find("Ctrl-drag"), draught.npos) << "a stack";
    EXPECT_TRUE(draught.ends_with(" each")) << draught;
    GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_RUNE_HEARTH, .quantity = 1});
    harness.AnswerRequests();
    constexpr struct {
        u32 def;
        const char * targetText;
    } TOOLS[] = {{GAME_ITEM_SALVAGE_KIT, "the item"},
                 {GAME_ITEM_DYE, "the item"},
                 {GAME_ITEM_POMMEL, "a sword"},
                 {GAME_ITEM_RUNE_HEARTH, "a piece of armour"}};
    for (const auto & tool : TOOLS) {
        const std::string text = describe(ItemCliFindNextItemOfDef(tool.def, 0));
        EXPECT_NE(text.find(std::string("then click ") + tool.targetText), text.npos) << text;
    }
    const CodedChar * description = nullptr;
    EXPECT_FALSE(ItemCliGetDescription(4711, &description, &description));
}

// When players choose a PvP item, its description must match its modifiers.
TEST(Inventory, PvpDescriptionsMatchTheirModifiers) {
    const GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    for (u32 row = 1; row < ITEM_PVP_ITEMS; ++row) {
        const ConstPvpItem & pvpItem = ConstItemPvpGetItem(row);
        if (!pvpItem.file) continue;
        const ItemModifier modifier = GameItemModifiers(GameFindItemDef(pvpItem.file))[0];
        const std::string expected =
            modifier.kind == ITEM_MODIFIER_ARMOUR
                ? "Armour: " + std::to_string(modifier.value)
                : "Damage: " + std::to_string(modifier.value & 0xFF) + "-" +
                      std::to_string(modifier.value >> 8) +
                      ". Attacks per minute: " + std::to_string(GameAttacksPerMinute(pvpItem.itemType));
        EXPECT_EQ(DecodeText(TextEncode(pvpItem.descriptionText)), expected) << row;
    }
}

TEST(Inventory, EachModifierIsDescribed) {
    constexpr u32 ITEM = 4711;
    GameHarness harness({TOPIC_ITCLI});
    for (u32 def = 1; def < GameCountItemDefs(); ++def)
        for (const ItemModifier & modifier : GameItemModifiers(def)) {
            if (!modifier.kind) continue;
            ItemMsg item = GameMakeItemMsg(ITEM, 0, {});
            item.modifiers = {1, {modifier}};
            harness.ServerPlayer().Send(item);
            harness.AnswerRequests();
            const CodedChar *title = nullptr, *text = nullptr;
            ASSERT_TRUE(ItemCliGetDescription(ITEM, &title, &text));
            EXPECT_TRUE(text && !DecodeText(text).starts_with('#'))
                << "Add ItemModifierKind " << modifier.kind << " to MODIFIER_TEXTS in src/qv/item/itcli.cpp, "
                << "and its text to sandbox/content/items/english.txt.";
        }
}

TEST(Inventory, EachRefusalHasAText) {
    GameHarness harness({TOPIC_COMM});
    EventSpy<ChatNotice> notices;
    std::string text;
    notices.onEvent = [&](const ChatNotice & notice) { text = DecodeText(notice.text); };
    for (u32 reason = REFUSED_SILENTLY + 1; reason < GAME_REFUSALS; ++reason) {
        GameSendRefusal(harness.ServerPlayer(), GameRefusal{reason});
        harness.AnswerRequests();
        EXPECT_EQ(notices.TakeCount(), 1u);
        EXPECT_FALSE(text.starts_with('#')) << "Add text " << text << " to sandbox/content/chat/english.txt.";
    }
}

TEST(Inventory, ItemsAreFoundByDefinition) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const auto items = ItemCliInventoryListItems(GAME_INVENTORY_ID, 54);
    ASSERT_GT(items.size(), 10u);
    EXPECT_EQ(ItemCliInventoryListItems(GAME_INVENTORY_ID, 3).size(), 3u);
    EXPECT_TRUE(ItemCliInventoryListItems(99, 54).empty());
    u32 dyes = 0;
    for (u32 item = 0; (item = ItemCliFindNextItemOfDef(GAME_ITEM_DYE, item));) {
        u32 mix = 0;
        EXPECT_TRUE(ItemCliIsInBag(item));
        EXPECT_EQ(ItemCliGetDyeColor(item, &mix), mix) << "a single colour";
        ++dyes;
    }
    EXPECT_EQ(dyes, std::ranges::count_if(
                        items, [](u32 item) { return ItemCliGetData(item).type == ITEM_TYPE_DYE; }));
    const u32 sword = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr);
    EXPECT_FALSE(ItemCliIsInBag(sword));
    EXPECT_TRUE(ItemCliIsPlainSingle(sword));
    EXPECT_EQ(ItemCliGetDyeColor(sword), ITEM_NO_DYE_COLOR);
    EXPECT_EQ(ItemCliFindNextItemOfDef(GAME_ITEM_DYE, 4711), 0u);
}
