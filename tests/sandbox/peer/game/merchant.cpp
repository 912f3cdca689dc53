// Merchants: goods, prices and crafting.
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclivendor.h"
#include "qv/const/constcolor.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidialog.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "tests/sandbox/peer/game/testitems.h"
#include <set>

TEST(ServerMerchants, EquippedItemsCanBeSold) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto isSellable = [](const GameItem & item) {
        return item.equipSlot < ITEM_EQUIP_SLOTS && !item.heroId && GameItemValue(item.def);
    };
    const auto equippedItem = std::ranges::find_if(client.GetInventory().items, isSellable);
    ASSERT_NE(equippedItem, client.GetInventory().items.end());
    const u32 itemId = equippedItem->id, price = GameItemValue(equippedItem->def),
              gold = client.GetInventory().gold;
    client.Say(u"/merchant 0");
    ServiceTransact sale = {.service = SERVICE_SELL, .requestedGold = price};
    sale.offeredItems = {1, {itemId}};
    sale.offeredQuantities = {1, {1}};
    client.Send(sale);
    EXPECT_EQ(client.GetInventory().Find(itemId), nullptr);
    EXPECT_EQ(client.GetInventory().gold, gold + price);
}

TEST(ServerMerchants, EverySkillHasASuitableWeapon) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    u32 soldWeapons = 0;
    for (const char16_t * merchant : {u"/merchant 0", u"/merchant 1", u"/merchant 2"}) {
        client.Say(merchant);
        for (const u32 itemId : client.offeredItemIds)
            soldWeapons |= ConstSkillWeaponFromItemType(client.itemMessages.at(itemId).type);
    }
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (const ConstSkill & skillData = ConstSkillGet(skill); skillData.isUnlockable && skillData.weapons)
            EXPECT_TRUE(skillData.weapons & soldWeapons) << skill;
}

TEST(ServerMerchants, SmithOffersArmourForEachSlot) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    std::set<u32> slots;
    for (const char16_t * merchant : {u"/merchant 0", u"/merchant 1", u"/merchant 2"}) {
        client.Say(merchant);
        for (const u32 itemId : client.offeredItemIds)
            slots.insert(ItemCliTypeGetEquipSlot(client.itemMessages.at(itemId).type));
    }
    for (u32 slot = EQUIP_CHEST; slot <= EQUIP_HANDS; ++slot) EXPECT_TRUE(slots.contains(slot)) << slot;
}

TEST(ServerMerchants, DyerOffersColoursOfCharacterCreation) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    client.Say(u"/merchant 3");
    std::set<u32> colors;
    for (const u32 itemId : client.traderItemIds) colors.insert(client.itemMessages.at(itemId).color);
    for (u32 i = 0; const u32 color = ConstItemColorGetChoice(i); ++i)
        EXPECT_TRUE(colors.contains(color)) << color;
}

TEST(ServerMerchants, MerchantsPayItemValue) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const GameItem & hood =
        *GameGiveItem(client.player, {.def = GAME_ITEM_HOOD, .upgradeDef = GAME_ITEM_RUNE_HEARTH});
    const u32 itemId = hood.id, price = GameItemValue(hood), gold = client.GetInventory().gold;
    EXPECT_EQ(price, GameItemValue(GAME_ITEM_HOOD) + GameItemValue(GAME_ITEM_RUNE_HEARTH));
    client.Say(u"/merchant 0");
    ServiceTransact sale = {.service = SERVICE_SELL, .requestedGold = price};
    sale.offeredItems = {1, {itemId}};
    sale.offeredQuantities = {1, {1}};
    client.Send(sale);
    EXPECT_EQ(client.GetInventory().gold, gold + price);

    // The price of a trader only applies to the trader's own goods.
    const u32 swordId = GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id;
    client.Say(u"/merchant 3");
    ServiceQuoteRequest quoteRequest = {.service = SERVICE_TRADE_BUY};
    quoteRequest.requestedItems = {1, {swordId}};
    client.Send(quoteRequest);
    sale.service = SERVICE_TRADE_SELL;
    sale.offeredItems = {1, {swordId}};
    client.Send(sale);
    EXPECT_EQ(client.GetInventory().gold, gold + price);
    EXPECT_TRUE(client.GetInventory().Find(swordId));

    client.Say(u"/merchant 4");  // trades in lots of ten
    quoteRequest.requestedItems = {1, {client.traderItemIds.at(0)}};
    client.Send(quoteRequest);
    ServiceTransact purchase = {.service = SERVICE_TRADE_BUY, .offeredGold = client.quotedPrice};
    purchase.requestedItems = quoteRequest.requestedItems;
    client.Send(purchase);
    EXPECT_TRUE(client.quotedPrice % 10) << "client shows nothing otherwise";
    EXPECT_EQ(client.GetInventory().gold, gold + price - client.quotedPrice);
}

TEST(ServerMerchants, ArchiveUnlocksEachPvpUpgradeByItself) {
    constexpr u32 POINTS = 10000;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto findLockedUpgrades = [&] {
        std::set<u32> unlockIds;
        for (u32 unlockId = 1; unlockId < ITEM_PVP_UNLOCKS; ++unlockId)
            if (ConstItemPvpGetUnlock(unlockId).file &&
                !GameHasUnlocked(client.player, UNLOCK_ITEM, unlockId))
                unlockIds.insert(unlockId);
        return unlockIds;
    };
    GameEarnPoints(client.player, CHAR_STAT_REWARD_POINTS, POINTS);
    client.Say(u"/service 1");
    std::set<u32> lockedIds = findLockedUpgrades();
    ASSERT_FALSE(lockedIds.empty());
    for (u32 type = 0; type < ITEM_TYPES; ++type) {
        client.Send(DialogAnswer{.answer = SERVICE_ANSWER_LIST_ITEMS | type});
        for (const u32 itemId : std::vector(client.offeredItemIds)) {
            const ItemMsg sample = client.itemMessages.at(itemId);
            ServiceTransact purchase = {.service = SERVICE_UNLOCK_ITEM};
            purchase.requestedItems = {1, {itemId}};
            client.Send(purchase);
            std::erase_if(lockedIds, [&](u32 unlockId) {
                return TextIsSame(reinterpret_cast<const CodedChar *>(sample.name),
                                  TextEncode(ConstItemPvpGetUnlock(unlockId).nameText));
            });
            ASSERT_EQ(findLockedUpgrades(), lockedIds);
        }
    }
    EXPECT_TRUE(lockedIds.empty());
}

// Items that are used as payment free their slots for the purchase.
TEST(ServerMerchants, PaymentFreesSlotForPurchase) {
    constexpr u32 KEYS = 6, IRON = 10, PLANKS = 2;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    for (GameItem & item : client.GetInventory().items)  // used up by the trade
        if (item.def == GAME_ITEM_KEY || item.def == GAME_ITEM_IRON || item.def == GAME_ITEM_PLANK)
            item.quantity = item.def == GAME_ITEM_KEY ? KEYS : item.def == GAME_ITEM_IRON ? IRON : PLANKS;
    while (GameGiveItem(client.player, {.def = GAME_ITEM_HOOD})) {
    }
    const auto countStacks = [&](u32 def) {
        return std::ranges::count(client.GetInventory().items, def, &GameItem::def);
    };
    const auto staffCount = countStacks(GAME_ITEM_STAFF), swordCount = countStacks(GAME_ITEM_SWORD);

    client.Say(u"/merchant 2");
    ServiceTransact transaction = {.service = SERVICE_COLLECT};
    transaction.offeredItems = {1, {FindCarriedItem(client, GAME_ITEM_KEY).id}};
    transaction.offeredQuantities = {1, {KEYS}};
    transaction.requestedItems = {1, {client.offeredItemIds.at(1)}};
    ServiceTransact repeatedStack = transaction;  // names the same stack twice
    repeatedStack.offeredItems = {2, {transaction.offeredItems.items[0], transaction.offeredItems.items[0]}};
    repeatedStack.offeredQuantities = {2, {KEYS / 2, KEYS / 2}};
    FindCarriedItem(client, GAME_ITEM_KEY).quantity = KEYS / 2;
    client.Send(repeatedStack);
    EXPECT_EQ(countStacks(GAME_ITEM_STAFF), staffCount);
    FindCarriedItem(client, GAME_ITEM_KEY).quantity = KEYS;
    client.Send(transaction);
    EXPECT_EQ(countStacks(GAME_ITEM_STAFF), staffCount + 1);
    EXPECT_EQ(countStacks(GAME_ITEM_KEY), 0);

    client.Say(u"/merchant 1");
    transaction = {.service = SERVICE_CRAFT, .offeredGold = 60};
    transaction.offeredItems = {
        2, {FindCarriedItem(client, GAME_ITEM_IRON).id, FindCarriedItem(client, GAME_ITEM_PLANK).id}};
    transaction.requestedItems = {1, {client.offeredItemIds.at(0)}};
    transaction.requestedQuantities = {1, {1}};
    client.Send(transaction);
    EXPECT_EQ(countStacks(GAME_ITEM_SWORD), swordCount + 1);
    EXPECT_EQ(countStacks(GAME_ITEM_IRON), 0);
}

// Crafting needs four materials, gold and a skill point. No other service sells the item or its materials at its own
// price.
TEST(ServerMerchants, CraftingUsesFormula) {
    constexpr u32 GOLD = 3000, PRICE = 500;
    constexpr GameItem INGREDIENTS[] = {{.def = GAME_ITEM_CLOTH, .quantity = 10},
                                        {.def = GAME_ITEM_GLASS, .quantity = 4},
                                        {.def = GAME_ITEM_CANDLE, .quantity = 2},
                                        {.def = GAME_ITEM_AMBER, .quantity = 1}};
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameSetGold(client.player, GOLD);
    client.Say(u"/merchant 1");
    const u32 staffId = client.offeredItemIds.back(),
              amberId = client.offeredItemIds.front() - 1,  // the last of the items that the smith sells
        skillPoints = GameGetAvailablePoints(client.player, CHAR_STAT_SKILL_POINTS);
    ServiceTransact transaction = {.service = SERVICE_CRAFT, .offeredGold = PRICE};
    for (const GameItem & item : INGREDIENTS) {
        const u32 itemId = GameGiveItem(client.player, {.def = item.def, .quantity = 2 * item.quantity})->id;
        transaction.offeredItems.items[transaction.offeredItems.count++] = itemId;
    }
    transaction.requestedQuantities = {1, {1}};
    const ItemTotals previousTotals = servers.Count();
    transaction.requestedItems = {1, {amberId}};
    client.Send(transaction);
    ServiceTransact purchase = {.service = SERVICE_BUY,
                                .offeredGold =
                                    CharServiceGetPrice(1, GameItemValue(GAME_ITEM_NINE_LANTERNS))};
    purchase.requestedItems = {1, {staffId}};
    client.Send(purchase);
    transaction.requestedItems = purchase.requestedItems;
    transaction.requestedQuantities = {1, {2}};
    client.Send(transaction);
    EXPECT_EQ(servers.Count(), previousTotals) << "cannot be crafted in quantities";

    transaction.requestedQuantities = {1, {1}};
    client.Send(transaction);
    ItemTotals expectedTotals = previousTotals;
    expectedTotals[0] -= PRICE;
    for (const GameItem & item : INGREDIENTS) expectedTotals[item.def] -= item.quantity;
    ++expectedTotals[GAME_ITEM_NINE_LANTERNS];
    EXPECT_EQ(servers.Count(), expectedTotals);
    EXPECT_EQ(GameGetAvailablePoints(client.player, CHAR_STAT_SKILL_POINTS), skillPoints - 1);
    GameSpendPoints(client.player, CHAR_STAT_SKILL_POINTS, skillPoints - 1);
    client.Send(transaction);
    EXPECT_EQ(servers.Count(), expectedTotals) << "no skill points left";
}
