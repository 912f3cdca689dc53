// The client's items against the server's, under everything that a player can ask for.
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/peer/game/gameitems.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"

static void ExpectSame(GamePlayer & player) {
    GameInventory & has = GameGetInventory(player);
    EXPECT_EQ(ItemCliGetGold(), has.gold);
    for (u32 bag = 0; bag < ITEM_BAGS; ++bag) {
        ASSERT_EQ(ItemCliGetBagSize(bag), has.bags[bag].size) << bag;
        EXPECT_EQ(ItemCliGetBagContainer(bag), has.bags[bag].item);
        const auto items = ItemCliGetBagItems(bag);
        for (u32 place = 0; place < items.size(); ++place) {
            const GameItem * const thing = has.At(bag, place);
            ASSERT_EQ(items[place], thing ? thing->id : 0) << bag << " " << place;
            if (thing) EXPECT_EQ(ItemCliGetQuantity(thing->id), thing->quantity);
        }
    }
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const GameItem * const thing = has.Worn(slot);
        EXPECT_EQ(ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr), thing ? thing->id : 0)
            << slot;
    }
}

// What a window knows that looked once, and has listened since.
class Hearsay {
public:
    Hearsay() {
        m_placed.onEvent = [&](const ItemPlaced & it) { At(it.bag, it.slot) = it.item; };
        m_removed.onEvent = [&](const ItemRemoved & it) { Take(&At(it.bag, it.slot), it.item); };
        m_equipped.onEvent = [&](const ItemEquipped & it) { m_worn[it.slot] = it.item; };
        m_unequipped.onEvent = [&](const ItemUnequipped & it) { Take(&m_worn[it.slot], it.item); };
        m_resized.onEvent = [&](const BagResized & it) { m_bags[it.bag].resize(it.size); };
        m_newBag.onEvent = [&](const BagPlaced & it) { m_bags[it.bag].assign(ItemCliGetBagSize(it.bag), 0); };
        m_bagGone.onEvent = [&](const BagRemoved & it) { m_bags[it.bag].clear(); };
        m_swapped.onEvent = [&](const BagsSwapped & it) { std::swap(m_bags[it.bag], m_bags[it.otherBag]); };
        m_gold.onEvent = [&](const GoldChanged & it) { m_purse = it.gold; };
        for (u32 bag = 0; bag < ITEM_BAGS; ++bag) {
            const auto items = ItemCliGetBagItems(bag);
            m_bags[bag].assign(items.begin(), items.end());
        }
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            m_worn[slot] = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr);
    }
    void ExpectSame() const {
        EXPECT_EQ(m_purse, ItemCliGetGold());
        for (u32 bag = 0; bag < ITEM_BAGS; ++bag)
            EXPECT_TRUE(std::ranges::equal(m_bags[bag], ItemCliGetBagItems(bag))) << bag;
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            EXPECT_EQ(m_worn[slot], ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, slot, nullptr)) << slot;
    }

private:
    u32 & At(u32 bag, u32 place) { return m_bags[bag].at(place); }
    static void Take(u32 * from, u32 item) {
        EXPECT_EQ(*from, item) << "it lay elsewhere";
        *from = 0;
    }

    u32 m_purse = ItemCliGetGold();
    std::vector<u32> m_bags[ITEM_BAGS];
    u32 m_worn[ITEM_EQUIP_SLOTS];
    EventSpy<ItemPlaced> m_placed;
    EventSpy<ItemRemoved> m_removed;
    EventSpy<ItemEquipped> m_equipped;
    EventSpy<ItemUnequipped> m_unequipped;
    EventSpy<BagResized> m_resized;
    EventSpy<BagPlaced> m_newBag;
    EventSpy<BagRemoved> m_bagGone;
    EventSpy<BagsSwapped> m_swapped;
    EventSpy<GoldChanged> m_gold;
};

static u32 CountAll(GamePlayer & player) {
    u32 all = 0;
    for (const GameItem & thing : GameGetInventory(player).things) all += thing.quantity;
    return all;
}

TEST(Inventory, IsTheServersAfterAnything) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    TestRandom random;
    ExpectSame(harness.ServerPlayer());
    const Hearsay hearsay;
    const u32 all = CountAll(harness.ServerPlayer());
    u32 used = 0;
    for (u32 i = 0; i < 3000; ++i) {
        std::vector<u32> ids = {0, 77};
        for (const GameItem & thing : GameGetInventory(harness.ServerPlayer()).things)
            ids.push_back(thing.id);
        const u32 item = ids[random.Below(static_cast<u32>(ids.size()))], bag = random.Below(5),
                  place = random.OneIn(4) ? 255 : random.Below(22);
        switch (random.Below(10)) {
        case 0:
        case 1: ItemCliMoveToBag(item, bag, place); break;
        case 2: ItemCliSplitToBag(item, 1 + random.Below(9), bag, place); break;
        case 3: CharCliEquipItem(item); break;
        case 4: CharCliUnequipItem(random.Below(10), bag, place); break;
        case 5: ItemCliMoveBag(random.Below(5), random.Below(5)); break;
        case 6: ItemCliMoveBagItem(item, bag, place); break;
        case 7: ItemCliEquipBag(item, random.OneIn(2) ? 255 : random.Below(5)); break;
        case 8: random.OneIn(2) ? ItemCliApplyItem(item, 77) : CharCliHeroEquipItem(5, item); break;
        case 9:
            if (random.OneIn(40))
                GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_BREAD, .quantity = 1}) && ++used;
            GameSetGold(harness.ServerPlayer(), random.Below(1000));
            break;
        }
        if (random.OneIn(3)) continue;  // late answers
        harness.AnswerRequests();
        ASSERT_NO_FATAL_FAILURE(ExpectSame(harness.ServerPlayer())) << i;
        hearsay.ExpectSame();
        ASSERT_FALSE(HasFailure()) << i;
        ASSERT_EQ(CountAll(harness.ServerPlayer()), all + used) << "something was made or lost in step " << i;
    }
}

// Another bag in a slot that had one: what was in that one lies nowhere, and its number may come again elsewhere.
TEST(Inventory, ForgetsWhatWasInABagThatIsReplaced) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const Hearsay hearsay;
    const u32 item = ItemCliGetBagItems(BAG_BACKPACK)[0];
    ASSERT_TRUE(item);
    TopicHarness::Receive(BagMsg{.inventory = GAME_INVENTORY_ID, .slot = BAG_BACKPACK, .bag = 99, .size = 3});
    hearsay.ExpectSame();
    EXPECT_EQ(ItemCliGetBagItemCount(BAG_BACKPACK), 0u);
    EXPECT_FALSE(ItemCliIsInBag(item));
    TopicHarness::Receive(
        ItemPlacedMsg{.inventory = GAME_INVENTORY_ID, .item = item, .bag = BAG_BELT_POUCH, .place = 4});
    hearsay.ExpectSame();
}

// A mercenary was let go with what he held, and another one signs on in his place.
TEST(Inventory, OfAHeroBeginsAnew) {
    constexpr u32 HERS = GAME_HERO_INVENTORY_BASE_ID + 9;
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 shield = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_OFF_HAND, nullptr);
    ASSERT_TRUE(shield);
    TopicHarness::Receive(InventoryMsg{.inventory = HERS});
    TopicHarness::Receive(ItemEquippedMsg{.inventory = HERS, .item = shield, .slot = EQUIP_OFF_HAND});
    EXPECT_EQ(ItemCliInventoryGetEquipped(HERS, EQUIP_OFF_HAND, nullptr), shield);
    TopicHarness::Receive(InventoryMsg{.inventory = HERS});
    EXPECT_EQ(ItemCliInventoryGetEquipped(HERS, EQUIP_OFF_HAND, nullptr), 0u);
}

// Its picture must be forgotten: another thing may get its number.
TEST(Inventory, TellsOfAllThatIsTakenAway) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLISET});
    const u32 set = ItemCliGetActiveWeaponSet();
    EXPECT_TRUE(ItemCliGetWeaponSet(set).mainHand);
    EventSpy<ItemDestroyed> taken;
    for (const u32 item : {ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr),
                           ItemCliGetBagItems(BAG_BACKPACK)[0]}) {
        TopicHarness::Receive(ItemRemovedMsg{.item = item});
        EXPECT_EQ(taken.TakeCount(), 1u);
        EXPECT_EQ(taken.last.item, item);
    }
    EXPECT_FALSE(ItemCliGetWeaponSet(set).mainHand) << "also before the server has told the set anew";
}

TEST(Inventory, IsKeptWithTheCharacter) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 sword = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr);
    EXPECT_EQ(ItemCliGetData(sword).type, ITEM_TYPE_SWORD);
    EXPECT_TRUE(CharCliUnequipItem(EQUIP_MAIN_HAND, BAG_BELT_POUCH, 3));
    harness.AnswerRequests();
    EXPECT_EQ(ItemCliGetBagItems(BAG_BELT_POUCH)[3], sword);
    PEER_ITCLIINV.onSave(harness.ServerPlayer());
    harness.ServerPlayer().states = {};
    PEER_ITCLIINV.onView(harness.ServerPlayer());
    EXPECT_EQ(GameGetInventory(harness.ServerPlayer()).At(BAG_BELT_POUCH, 3)->def, GAME_ITEM_SWORD);
}

static std::string Read(const CodedChar * text) {
    std::string shown;
    const auto Keep = [](void * to, const char16_t * given) {
        for (*static_cast<std::string *>(to) = ""; *given; ++given)
            *static_cast<std::string *>(to) += static_cast<char>(*given);
    };
    TextDecode(text, Keep, &shown);
    EXPECT_TRUE(TestUntil([&] { return TextUpdate(1), !shown.empty(); }));
    return shown;
}

TEST(Inventory, TellsWhatItIs) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const u32 sword = ItemCliInventoryGetEquipped(GAME_INVENTORY_ID, EQUIP_MAIN_HAND, nullptr);
    const auto tells = [](u32 item) {
        const CodedChar *title = nullptr, *text = nullptr;
        EXPECT_TRUE(ItemCliGetDescription(item, &title, &text));
        return Read(TextConcat(TextAppend(title, TEXT_LINE_BREAK), text));
    };
    EXPECT_EQ(tells(sword), "Harbour Sword\nDamage: 8-14\nAttacks per minute: 45\nValue: 40 gold");
    GameItem & thing = *GameFindItem(harness.ServerPlayer(), sword);
    thing.def = GAME_ITEM_HAMMER, thing.owner = GameGetOwnerMark(harness.ServerPlayer());
    GameOnItemChanged(harness.ServerPlayer(), thing);
    harness.AnswerRequests();
    EXPECT_EQ(tells(sword), "Stone Hammer\nDamage: 14-24\nAttacks per minute: 34\n"
                            "Customised: +20% damage for its owner\nTwo-handed\nValue: 55 gold");
    const std::string draught = tells(ItemCliFindNextItemOfDef(GAME_ITEM_DRAUGHT, 0));
    EXPECT_NE(draught.find("\nDouble-click to use.\n"), draught.npos);
    EXPECT_NE(draught.find("Ctrl-drag"), draught.npos) << "there are several";
    EXPECT_TRUE(draught.ends_with(" each")) << draught;
    GameGiveItem(harness.ServerPlayer(), {.def = GAME_ITEM_RUNE_HEARTH, .quantity = 1});
    harness.AnswerRequests();
    constexpr struct {
        u32 def;
        const char * goesOnto;
    } TAKEN_UP[] = {{GAME_ITEM_SALVAGE_KIT, "the item"},
                    {GAME_ITEM_DYE, "the item"},
                    {GAME_ITEM_POMMEL, "a sword"},
                    {GAME_ITEM_RUNE_HEARTH, "a piece of armour"}};
    for (const auto & tool : TAKEN_UP) {
        const std::string text = tells(ItemCliFindNextItemOfDef(tool.def, 0));
        EXPECT_NE(text.find(std::string("then click ") + tool.goesOnto), text.npos) << text;
    }
    const CodedChar * none = nullptr;
    EXPECT_FALSE(ItemCliGetDescription(4711, &none, &none));
}

// Whoever chooses one for matches reads what it will do.
TEST(Inventory, TellsWhatThingsForMatchesDo) {
    const GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    for (u32 row = 1; row < ITEM_PVP_ITEMS; ++row) {
        const ConstPvpItem & piece = ConstItemPvpGetItem(row);
        if (!piece.file) continue;
        const ItemModifier does = GameItemModifiers(GameFindItemDef(piece.file))[0];
        const std::string expected =
            does.kind == GAME_MODIFIER_ARMOUR
                ? "Armour: " + std::to_string(does.value)
                : "Damage: " + std::to_string(does.value & 0xFF) + "-" + std::to_string(does.value >> 8) +
                      ". Attacks per minute: " + std::to_string(GameAttacksPerMinute(piece.itemType));
        EXPECT_EQ(Read(TextEncode(piece.descriptionText)), expected) << row;
    }
}

TEST(Inventory, FindsThings) {
    GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});
    const auto items = ItemCliInventoryListItems(GAME_INVENTORY_ID, 54);
    ASSERT_GT(items.size(), 10u);
    EXPECT_EQ(ItemCliInventoryListItems(GAME_INVENTORY_ID, 3).size(), 3u);
    EXPECT_TRUE(ItemCliInventoryListItems(99, 54).empty());
    u32 dyes = 0;
    for (u32 item = 0; (item = ItemCliFindNextItemOfDef(GAME_ITEM_DYE, item));) {
        u32 mix = 0;
        EXPECT_TRUE(ItemCliIsInBag(item));
        EXPECT_EQ(ItemCliGetDyeColor(item, &mix), mix) << "one colour";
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
