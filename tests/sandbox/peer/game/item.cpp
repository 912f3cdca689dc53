// Items. Two characters of one account use all functions in random order, and the servers restart at any time: no
// item may be lost or duplicated, and clients must always show the server's state.
#include "qv/char/chclidisplay.h"
#include "qv/char/chclivendor.h"
#include "qv/const/constchar.h"
#include "qv/const/conststore.h"
#include "qv/item/itclipvp.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidisplay.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itclipvp.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/msg/itclistorage.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamemercenary.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testlib/test.h"
#include "tests/sandbox/peer/game/testitems.h"
#include "tests/sandbox/peer/testplayer.h"
#include <set>

// Selling and salvaging replace items by gold or materials.
static void ExpectFairExchange(const ItemTotals & oldTotals, const ItemTotals & newTotals, i64 gold) {
    i64 lostCount = 0, lostValue = 0;
    std::set<i64> gainedCounts;
    for (u32 def = 1; def < GameCountItemDefs(); ++def) {
        const auto count = [&](const ItemTotals & total) { return total.contains(def) ? total.at(def) : 0; };
        const i64 difference = count(newTotals) - count(oldTotals);
        if (difference > 0) gainedCounts.insert(difference);
        if (difference < 0) lostCount -= difference, lostValue -= difference * GameItemValue(def);
    }
    EXPECT_EQ(newTotals.at(0) - oldTotals.at(0), gold ? std::min(gold, lostValue) : 0);
    const bool hasMaterialsOfOneItem = gainedCounts == std::set<i64>{4} && lostCount <= 2;
    EXPECT_TRUE(gainedCounts.empty() || hasMaterialsOfOneItem);
    if (gold) EXPECT_TRUE(gainedCounts.empty());
}

TEST(ServerItems, RandomTransfersKeepAllItems) {
    constexpr u32 STEPS = 6000, HERO = 1;
    Servers servers;
    TestRandom random;
    u32 exchanges = 0;
    servers.Save();
    for (u32 step = 0; step < STEPS; ++step) {
        const u32 clientIndex = random.Below(2);
        ItemClient & client = *servers.clients[clientIndex];
        std::vector<const GameItem *> items;
        for (const auto * list : {&client.GetInventory().items, &client.GetInventory().storage->items})
            for (const GameItem & item : *list) items.push_back(&item);
        const GameItem & item = *items[random.Below(static_cast<u32>(items.size()))];
        const u32 itemId = item.id, quantity = 1 + random.Below(std::min(item.quantity, 9u));
        const u32 slots[] = {BAG_BACKPACK,  BAG_BELT_POUCH, BAG_1,          BAG_EQUIPMENT,
                             BAG_MATERIALS, BAG_STORAGE,    BAG_STORAGE + 1};
        const u32 bag = client.GetInventory().bags[slots[random.Below(std::size(slots))]].id;
        const u32 slot = random.OneIn(2) ? ITEM_ANY_SLOT : random.Below(25);
        const GameParty * const party = GameGetParty(client.player);
        const u32 heroId = party && !party->heroes.empty() ? party->heroes[0].agent : 0;
        const ItemTotals oldTotals = servers.Count();
        i64 gold = 0;
        bool isConserved = true;
        const u32 action = random.Below(20);
        SCOPED_TRACE(action);
        switch (action) {
        case 0:
        case 1: client.Send(ItemMoveTo{.item = itemId, .bag = bag, .slot = slot}); break;
        case 2: client.Send(ItemSplit{.item = itemId, .quantity = quantity, .bag = bag, .slot = slot}); break;
        case 3: client.Send(CharEquip{.item = itemId}); break;
        case 4:
            client.Send(CharUnequip{.equipSlot = random.Below(ITEM_EQUIP_SLOTS), .bag = bag, .slot = slot});
            break;
        case 5: client.Send(CharHeroEquip{.agent = heroId, .item = itemId}); break;
        case 6:
            client.Send(
                CharHeroUnequip{.agent = heroId, .equipSlot = random.Below(3), .bag = bag, .slot = slot});
            break;
        case 7: client.Send(heroId ? HeroAdd{} : HeroAdd{.hero = HERO}); break;
        case 8: client.Send(ItemEquipBag{.item = itemId, .slot = ITEM_ANY_SLOT}); break;
        case 9: client.Send(ItemMoveBagAsItem{.item = itemId, .bag = bag, .slot = slot}); break;
        case 10: client.Send(ItemMoveBag{.fromSlot = random.Below(5), .toSlot = random.Below(5)}); break;
        case 11: {
            const u32 totalGold = client.GetInventory().gold + client.GetInventory().storage->gold,
                      carriedGold = random.Below(totalGold + 1);
            client.Send(StorageChangeGold{.gold = carriedGold, .storageGold = totalGold - carriedGold});
            break;
        }
        case 12: {
            client.Say(u"/merchant 0");
            gold = i64{GameItemValue(item)} * quantity;
            ServiceTransact sale = {.service = SERVICE_SELL, .requestedGold = static_cast<u32>(gold)};
            sale.offeredItems = {1, {itemId}};
            sale.offeredQuantities = {1, {static_cast<u8>(quantity)}};
            if (random.OneIn(8)) client.Send(sale), isConserved = false;
            break;
        }
        case 13: {
            const auto isKit = [](const GameItem * item) { return item->def == GAME_ITEM_SALVAGE_KIT; };
            const auto kit = std::ranges::find_if(items, isKit);
            if (kit == items.end() || !random.OneIn(8)) break;
            client.Send(SalvageStart{.tool = (*kit)->id, .item = itemId});
            random.OneIn(2) ? client.Send(SalvageMaterials{}) : client.Send(SalvageComponent{});
            isConserved = false;
            break;
        }
        case 14: client.Send(TradeRequest{.agent = servers.clients[1 - clientIndex]->player.agentId}); break;
        case 15: client.Send(TradeAddItem{.item = itemId, .quantity = quantity}); break;
        case 16:
            for (auto & client : servers.clients) client->Send(TradeSubmit{.gold = random.Below(50)});
            servers.game->Tick(1500);
            for (auto & client : servers.clients) client->Send(TradeAccept{});
            if (random.OneIn(2)) servers.game->Tick(1000);
            break;
        case 17:
            if (random.OneIn(10)) servers.Travel(clientIndex);
            break;
        case 18:
            if (random.OneIn(6)) servers.Save();
            if (random.OneIn(30)) servers.Restart(), isConserved = false, gold = -1;
            break;
        case 19: client.Send(WeaponSetActivate{.set = random.Below(4)}); break;
        }
        const ItemTotals newTotals = servers.Count();
        if (isConserved)
            ASSERT_EQ(newTotals, oldTotals) << "step " << step;
        else if (gold >= 0)
            ExpectFairExchange(oldTotals, newTotals, gold);
        for (auto & client : servers.clients)
            ASSERT_NO_FATAL_FAILURE(client->ExpectShown()) << "step " << step;
        ASSERT_FALSE(HasFailure()) << "step " << step;
        exchanges += newTotals != oldTotals;
    }
    EXPECT_GT(ItemClient::tradeCount, 0u);
    EXPECT_GT(exchanges, 0u) << "items were sold and salvaged";
}

// Another character of the account takes the mercenary along, equips it, and gets the items back at the end.
TEST(ServerItems, AccountSharesMercenaries) {
    const u32 heroId = ConstCharMercenaryHero(2);
    Servers servers;
    servers.clients[0]->Send(HeroSetMercenary{.hero = heroId + 1, .voice = 1});
    EXPECT_TRUE(GameGetMercenaries(servers.clients[0]->player).empty()) << "slot was not bought";
    servers.clients[0]->Send(HeroSetMercenary{.hero = heroId, .voice = 1});
    for (const u32 clientIndex : {0, 0, 1, 1}) servers.Travel(clientIndex);  // loads the hero pool
    servers.clients[0]->Send(HeroAdd{.hero = heroId});
    EXPECT_TRUE(GameGetParty(servers.clients[0]->player)->heroes.empty()) << "own double";
    ItemClient & other = *servers.clients[1];
    other.Send(HeroAdd{.hero = heroId});
    const GameParty & party = *GameGetParty(other.player);
    ASSERT_EQ(party.heroes.size(), 1u);
    const u32 hammerId =
        GameGiveItem(other.player, {.def = GAME_ITEM_HAMMER, .upgradeDef = GAME_ITEM_POMMEL})->id;
    other.Send(CharHeroEquip{.agent = party.heroes[0].agent, .item = hammerId});
    EXPECT_EQ(other.GetInventory().Find(hammerId)->heroId, heroId);
    const auto isMercenaryArmour = [=](const GameItem & item) {
        return item.heroId == heroId && item.equipSlot == EQUIP_CHEST;
    };
    std::ranges::find_if(other.GetInventory().items, isMercenaryArmour)->upgradeDef = GAME_ITEM_RUNE_HEARTH;
    servers.clients[0]->Send(HeroSetMercenary{.hero = heroId});
    servers.Travel(1);
    const auto isReturnedHammer = [](const GameItem & item) {
        return item.upgradeDef == GAME_ITEM_POMMEL && GameIsCarried(item);
    };
    EXPECT_EQ(std::ranges::count_if(servers.clients[1]->GetInventory().items, isReturnedHammer), 1);
    EXPECT_EQ(std::ranges::count(servers.clients[1]->GetInventory().items, u32{GAME_ITEM_RUNE_HEARTH},
                                 &GameItem::def),
              1);
    EXPECT_TRUE(GameGetParty(servers.clients[1]->player)->heroes.empty());
}

// Mercenaries wear what is visible outside of towns, since their clothes cannot be removed.
TEST(ServerItems, MercenaryKeepsAppearance) {
    constexpr u32 ROBE = 200, HIDDEN = 0;
    const u32 heroId = ConstCharMercenaryHero(2);
    Servers servers;
    ItemClient & client = *servers.clients[0];
    ASSERT_TRUE(GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_ROBE})->id));
    const auto registerMercenary = [&] {
        client.pool = {};
        client.Send(HeroSetMercenary{.hero = heroId, .voice = 1});
        return std::set<u32>(client.pool.items.begin(), client.pool.items.end());
    };
    const std::set<u32> withCostume = registerMercenary();
    EXPECT_TRUE(withCostume.contains(ROBE));
    EXPECT_FALSE(
        withCostume.contains(GameItemComposite(client.GetInventory().FindEquipped(EQUIP_CHEST)->def)))
        << "hidden below the costume";
    client.Send(HeroSetMercenary{.hero = heroId});
    client.Send(DisplaySetFlags{.flags = HIDDEN, .mask = DisplayBits(DISPLAY_COSTUME, DISPLAY_OUTSIDE)});
    const std::set<u32> withArmour = registerMercenary();
    EXPECT_FALSE(withArmour.contains(ROBE));
    EXPECT_TRUE(withArmour.contains(GameItemComposite(client.GetInventory().FindEquipped(EQUIP_CHEST)->def)));
    EXPECT_FALSE(client.GetInventory().FindEquipped(EQUIP_COSTUME, heroId));
}

TEST(ServerItems, StartingGearHasOneItemPerSlot) {
    PeerGame game;
    PeerAccount account;
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        ItemClient client(game, account,
                          {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession)},
                          TOWN);
        std::set<u32> equippedDefs;
        for (const GameItem & item : client.GetInventory().items)
            if (!item.heroId && ItemCliTypeGetEquipSlot(GameItemType(item.def)) < ITEM_EQUIP_SLOTS)
                EXPECT_TRUE(equippedDefs.insert(item.def).second) << profession << " has twice " << item.def;
        for (const u32 slot : {EQUIP_CHEST, EQUIP_LEGS, EQUIP_HEAD, EQUIP_FEET, EQUIP_HANDS})
            EXPECT_TRUE(client.GetInventory().FindEquipped(slot))
                << profession << " has nothing for " << slot;
    }
}

TEST(ServerItems, HeroWeaponsLeaveWeaponSets) {
    constexpr u32 HERO = 1, BOW_SET = 1;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const u32 bowId = FindCarriedItem(client, GAME_ITEM_BOW).id;
    client.Send(HeroAdd{.hero = HERO});
    client.Send(CharHeroEquip{.agent = GameGetParty(client.player)->heroes.at(0).agent, .item = bowId});
    ASSERT_EQ(client.GetInventory().Find(bowId)->heroId, HERO);
    servers.game->Tick(50);
    client.Send(WeaponSetActivate{.set = BOW_SET});
    EXPECT_EQ(client.GetInventory().Find(bowId)->heroId, HERO);
}

// The bookseller gives each book once, wherever the player has put it.
TEST(ServerItems, BooksAreGivenOnce) {
    constexpr u32 TIDE = 2;  // a page of the almanac
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto talkToBookseller = [&] {
        servers.game->Run([&] {
            for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
                if (agent.name == u"Pell Quarto") return agent.onTalk(client.player, agent);
        });
        return client.GetInventory().items.back();
    };
    const GameItem almanac = talkToBookseller(), page = talkToBookseller();
    EXPECT_EQ(almanac.def, u32{GAME_ITEM_ALMANAC});
    EXPECT_EQ(page.def, u32{GAME_ITEM_LEAF_TIDE});
    client.Send(BookInsertPage{.item = almanac.id, .pageItem = page.id, .page = TIDE});
    client.Send(ItemMoveTo{
        .item = almanac.id, .bag = client.GetInventory().bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(talkToBookseller().def, u32{GAME_ITEM_ALBUM});
}

TEST(ServerItems, EquipmentBagTakesOnlyEquipment) {
    constexpr u32 BAGS = 3;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    for (u32 i = 0; i < BAGS; ++i)
        client.Send(ItemEquipBag{.item = GameGiveItem(client.player, {.def = GAME_ITEM_BAG})->id,
                                 .slot = ITEM_ANY_SLOT});
    const auto moveToBag = [&](u32 itemId, u32 bag) {
        client.Send(
            ItemMoveTo{.item = itemId, .bag = client.GetInventory().bags[bag].id, .slot = ITEM_ANY_SLOT});
        return client.GetInventory().Find(itemId)->bag == bag;
    };
    const u32 breadId = FindCarriedItem(client, GAME_ITEM_BREAD).id;
    EXPECT_TRUE(moveToBag(FindCarriedItem(client, GAME_ITEM_HAMMER).id, BAG_EQUIPMENT));
    EXPECT_EQ(client.refusalCount, 0u);
    EXPECT_FALSE(moveToBag(breadId, BAG_EQUIPMENT));
    EXPECT_EQ(client.refusalCount, 1u);
    EXPECT_TRUE(moveToBag(breadId, BAG_2));
    client.Send(ItemMoveBag{.fromSlot = BAG_2, .toSlot = BAG_EQUIPMENT});
    EXPECT_EQ(client.GetInventory().Find(breadId)->bag, u32{BAG_2})
        << "would move into the equipment bag with its bag";
    while (GameGiveItem(client.player, {.def = GAME_ITEM_ALMANAC})) {
    }
    const GameItem * const hood = GameGiveItem(client.player, {.def = GAME_ITEM_HOOD});
    ASSERT_TRUE(hood) << "all other bags are full";
    EXPECT_EQ(hood->bag, u32{BAG_EQUIPMENT});
    client.ExpectShown();
}

TEST(ServerItems, RefusedMoveIsReported) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const u32 backpackId = client.GetInventory().bags[BAG_BACKPACK].id;
    const GameItem & hammer = FindCarriedItem(client, GAME_ITEM_HAMMER);
    const u32 newBagId = GameGiveItem(client.player, {.def = GAME_ITEM_BAG})->id, slot = hammer.slot,
              ironId = client.GetInventory().FindAt(BAG_MATERIALS, 0)->id;
    client.Send(ItemEquipBag{.item = newBagId, .slot = ITEM_ANY_SLOT});
    client.Send(ItemSplit{
        .item = FindCarriedItem(client, GAME_ITEM_BREAD).id, .quantity = 2, .bag = backpackId, .slot = slot});
    EXPECT_EQ(client.refusalCount, 1u);
    client.Send(ItemMoveTo{.item = ironId, .bag = backpackId, .slot = slot});
    EXPECT_EQ(client.refusalCount, 2u) << "a hammer is no material";
    client.Send(ItemMoveBagAsItem{.item = newBagId, .bag = backpackId, .slot = slot});
    EXPECT_EQ(client.refusalCount, 3u);
    EXPECT_EQ(client.GetInventory().FindAt(BAG_BACKPACK, slot), &hammer);
    client.ExpectShown();
}

namespace {

struct ServersWithFullBags : Servers {  // the first character has room only in the equipment bag
    ServersWithFullBags() {
        while (client.GetInventory().bags[BAG_EQUIPMENT].size == 0)
            client.Send(ItemEquipBag{.item = GameGiveItem(client.player, {.def = GAME_ITEM_BAG})->id,
                                     .slot = ITEM_ANY_SLOT});
        while (GameGiveItem(client.player, {.def = GAME_ITEM_TOME})) {
        }
    }
    ItemClient & client = *clients[0];
};

}  // namespace

TEST(ServerItems, TradesRespectEquipmentBag) {
    ServersWithFullBags servers;
    ItemClient &client = servers.client, &other = *servers.clients[1];
    EXPECT_TRUE(GameUnequip(client.player, EQUIP_CHEST));
    u32 itemId = 0;
    const auto acceptTrade = [&] {
        for (auto & client : servers.clients) client->Send(TradeAccept{});
        servers.game->Tick(1000);
        return !other.GetInventory().Find(itemId);
    };
    const auto receiveInTrade = [&](u32 def) {
        itemId = GameGiveItem(other.player, {.def = def})->id;
        client.Send(TradeRequest{.agent = other.player.agentId});
        other.Send(TradeAddItem{.item = itemId, .quantity = 1});
        for (auto & client : servers.clients) client->Send(TradeSubmit{});
        servers.game->Tick(1500);
        return acceptTrade();
    };
    EXPECT_TRUE(receiveInTrade(GAME_ITEM_SCYTHE));
    EXPECT_FALSE(receiveInTrade(GAME_ITEM_TOME));
    GameRemoveItem(client.player, FindCarriedItem(client, GAME_ITEM_TOME).id, 1);
    EXPECT_TRUE(acceptTrade()) << "offers remain while making room";
    client.ExpectShown();
}

TEST(ServerItems, FullBagsPreventSalvaging) {
    ServersWithFullBags servers;
    ItemClient & client = servers.client;
    GameRemoveItem(client.player, FindCarriedItem(client, GAME_ITEM_IRON).id, MAX_ITEM_STACK);
    while (GameGiveItem(client.player, {.def = GAME_ITEM_TOME})) {
    }
    const u32 plateId = GameGiveItem(client.player, {.def = GAME_ITEM_PLATE})->id;
    ASSERT_EQ(client.GetInventory().Find(plateId)->bag, u32{BAG_EQUIPMENT})
        << "only the equipment bag has room";
    client.Send(SalvageStart{.tool = FindCarriedItem(client, GAME_ITEM_SALVAGE_KIT).id, .item = plateId});
    client.Send(SalvageMaterials{});
    EXPECT_TRUE(client.GetInventory().Find(plateId));
    EXPECT_EQ(client.refusalCount, 1u);
}

TEST(ServerItems, WeaponSetsWorkWithFullBags) {
    constexpr u32 BOW_SET = 1, SWORD_SET = 0, SWORD = 2;  // weapon sets, and a PvP item
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto getActiveDef = [&](u32 slot) {
        const GameItem * const item = client.GetInventory().FindEquipped(slot);
        return item && GameIsItemActive(client.player, *item) ? item->def : u32{GAME_ITEM_NONE};
    };
    while (GameGiveItem(client.player, {.def = GAME_ITEM_TOME})) {
    }
    ASSERT_EQ(getActiveDef(EQUIP_OFF_HAND), u32{GAME_ITEM_SHIELD});
    for (const u32 set : {BOW_SET, SWORD_SET, BOW_SET}) {
        client.Send(WeaponSetActivate{.set = set});
        servers.game->Tick(50);
        EXPECT_EQ(getActiveDef(EQUIP_MAIN_HAND), u32{set == BOW_SET ? GAME_ITEM_BOW : GAME_ITEM_SWORD});
        EXPECT_EQ(getActiveDef(EQUIP_OFF_HAND), u32{set == BOW_SET ? GAME_ITEM_NONE : GAME_ITEM_SHIELD});
    }
    client.Send(PvpCreateItem{
        .inventory = GAME_INVENTORY_ID, .slot = ITEM_EQUIP_SLOTS, .mode = PVP_ITEM_EQUIP, .pvpItem = SWORD});
    EXPECT_TRUE(client.GetInventory().FindEquipped(EQUIP_MAIN_HAND)->isPvp);
    EXPECT_EQ(getActiveDef(EQUIP_OFF_HAND), u32{GAME_ITEM_SHIELD}) << "the second hand is free again";
    EXPECT_EQ(client.refusalCount, 0u);
    client.ExpectShown();
}

TEST(ServerItems, PvpItemsCannotBeTraded) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const u32 plateId = GameGiveItem(client.player, {.def = GAME_ITEM_PLATE, .isPvp = true})->id;
    client.Send(ItemMoveTo{
        .item = plateId, .bag = client.GetInventory().bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
    EXPECT_LT(client.GetInventory().Find(plateId)->bag, u32{BAG_STORAGE});
    client.Send(ItemSplit{
        .item = plateId, .quantity = 1, .bag = client.GetInventory().bags[BAG_STORAGE].id, .slot = 0});
    client.Send(ItemDrop{.item = plateId, .quantity = 1});
    EXPECT_TRUE(client.GetInventory().Find(plateId));
    client.Send(TradeRequest{.agent = servers.clients[1]->player.agentId});
    client.Send(TradeAddItem{.item = plateId, .quantity = 1});
    for (auto & client : servers.clients) client->Send(TradeSubmit{});
    servers.game->Tick(1500);
    for (auto & client : servers.clients) client->Send(TradeAccept{});
    servers.game->Tick(1000);
    EXPECT_TRUE(client.GetInventory().Find(plateId));
}

TEST(ServerItems, PvpItemsCannotBeStored) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    client.Send(CharEquip{.item = GameGiveItem(client.player, {.def = GAME_ITEM_SWORD, .isPvp = true})->id});
    const u32 storedId = GameAddItemAt(client.player, {.def = GAME_ITEM_SWORD}, BAG_STORAGE, 5).id;
    client.Send(CharEquip{.item = storedId});  // would swap the items
    EXPECT_EQ(client.GetInventory().Find(storedId)->bag, u32{BAG_STORAGE});
    EXPECT_EQ(client.refusalCount, 1u);
}

// A customised item remembers its owner, and gives bonuses to nobody else.
TEST(ServerItems, CustomisedItemsServeOneCharacter) {
    constexpr u32 HERO = 1;
    Servers servers;
    ItemClient &client = *servers.clients[0], &other = *servers.clients[1];
    u32 swordId = GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id;
    client.Say(u"/merchant 1");
    ServiceTransact transaction = {.service = SERVICE_CUSTOMIZE, .offeredGold = 10};
    transaction.offeredItems = {1, {swordId}};
    client.Send(transaction);
    const auto hasBonus = [&](ItemClient & itemClient) {
        return GameIsCustomizedFor(itemClient.player, *itemClient.GetInventory().Find(swordId));
    };
    EXPECT_TRUE(hasBonus(client));
    const u32 plateId = FindCarriedItem(client, GAME_ITEM_PLATE).id;
    EXPECT_TRUE(client.itemMessages.at(swordId).flags & ITEM_IS_WEAPON);
    EXPECT_FALSE(client.itemMessages.at(plateId).flags & ITEM_IS_WEAPON) << "bonus must not survive";
    const auto dropFor = [&](ItemClient & giver, ItemClient & receiver) {
        giver.Send(ItemDrop{.item = swordId, .quantity = 1});
        GameAgent & droppedItem = std::prev(GameGetWorld(*giver.player.instance).agents.end())->second;
        servers.game->Run([&] {
            const auto pickUp = droppedItem.onPickUp;
            pickUp(receiver.player, droppedItem);
        });
        swordId = receiver.GetInventory().items.back().id;
    };
    dropFor(client, other);
    EXPECT_FALSE(hasBonus(other));
    dropFor(other, client);
    EXPECT_TRUE(hasBonus(client));

    client.Send(HeroAdd{.hero = HERO});
    const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
    const auto getDamageFactorWith = [&](u32 itemId) {
        client.Send(CharHeroEquip{.agent = heroId, .item = itemId});
        return GameFindAgent(*client.player.instance, heroId)->weapon.damageFactor;
    };
    EXPECT_EQ(getDamageFactorWith(swordId),
              getDamageFactorWith(GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id));
}

TEST(ServerItems, DroppedItemsDoNotOverlap) {
    constexpr u32 ITEMS = 10;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameInstance & instance = *client.player.instance;
    const u32 breadId = FindCarriedItem(client, GAME_ITEM_BREAD).id;
    for (u32 i = 0; i < ITEMS; ++i) client.Send(ItemDrop{.item = breadId, .quantity = 1});
    std::vector<Coord2f> positions;
    for (const auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.type != GAME_AGENT_ITEM) continue;
        const Coord2f position = GameGetPosition(instance, agent);
        for (const Coord2f & other : positions)
            EXPECT_GT(std::hypot(position.x - other.x, position.y - other.y), 20);
        positions.push_back(position);
    }
    EXPECT_EQ(positions.size(), ITEMS);
}

TEST(ServerItems, SalvagedMaterialMatchesItem) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto countIron = [&] {
        u32 ironCount = 0;
        for (const GameItem & item : client.GetInventory().items)
            ironCount += item.def == GAME_ITEM_IRON ? item.quantity : 0;
        return ironCount;
    };
    const u32 previousCount = countIron();
    client.Send(SalvageStart{.tool = FindCarriedItem(client, GAME_ITEM_SALVAGE_KIT).id,
                             .item = FindCarriedItem(client, GAME_ITEM_PLATE).id});
    client.Send(SalvageMaterials{});
    EXPECT_GT(countIron(), previousCount);

    const GameItem & jerkin =
        *GameGiveItem(client.player, {.def = GAME_ITEM_JERKIN, .upgradeDef = GAME_ITEM_LINING});
    u32 armour = 0, modifierCount = 0;
    for (const ItemModifier & modifier : client.itemMessages.at(jerkin.id).modifiers)
        if (modifier.kind == ITEM_MODIFIER_ARMOUR) armour = modifier.value, ++modifierCount;
    EXPECT_EQ(modifierCount, 1u);
    EXPECT_GT(armour, GameItemModifiers(GAME_ITEM_JERKIN)[0].value);
}

TEST(ServerItems, PvpItemsHaveUnlockedUpgradesOnly) {
    constexpr u32 SPEAR = 5, UPGRADE = 5, SWORD = 2, KEEN = 1, BITING = 2;  // rows of the PvP tables
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto createSpear = [&] {
        client.Send(PvpCreateItem{
            .inventory = GAME_INVENTORY_ID, .mode = 1, .pvpItem = SPEAR, .unlocks = {1, {UPGRADE}}});
        return client.GetInventory().FindEquipped(EQUIP_MAIN_HAND)->unlocks[0];
    };
    EXPECT_EQ(createSpear(), 0);
    servers.game->Run([&] { GameUnlock(client.player, UNLOCK_ITEM, UPGRADE); });
    EXPECT_EQ(createSpear(), UPGRADE);

    servers.game->Run([&] { GameUnlock(client.player, UNLOCK_ITEM, KEEN); });
    const auto getDamageFactorWith = [&](u32 upgrade) {
        client.Send(PvpCreateItem{
            .inventory = GAME_INVENTORY_ID, .mode = 1, .pvpItem = SWORD, .unlocks = {1, {upgrade}}});
        return GameFindPlayerAgent(client.player)->weapon.damageFactor;
    };
    const f32 normalFactor = getDamageFactorWith(BITING);
    EXPECT_GT(getDamageFactorWith(KEEN), normalFactor) << "must be worth unlocking";
}

TEST(ServerItems, UselessItemUseIsRefused) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameItem & bread = FindCarriedItem(client, GAME_ITEM_BREAD);
    const u32 breadCount = bread.quantity;
    client.Send(ItemUse{.item = bread.id});
    EXPECT_EQ(bread.quantity, breadCount) << "full health";
    EXPECT_EQ(client.refusalCount, 1u);
    GameFindPlayerAgent(client.player)->health = 0.5f;
    client.Send(ItemUse{.item = bread.id});
    EXPECT_EQ(bread.quantity, breadCount - 1);

    GameItem & dye = *GameGiveItem(client.player, {.def = GAME_ITEM_DYE, .color = 9});
    client.Send(ItemDye{.item = dye.id, .dyes = {1, {dye.id}}});
    EXPECT_EQ(dye.quantity, 1u);
    EXPECT_EQ(dye.color, 9u);
}

// The number of items on the ground is limited, without losing any.
TEST(ServerItems, AreaLimitsDroppedItems) {
    constexpr u32 GOLD = 1500;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameSetGold(client.player, GOLD);
    const auto & agents = GameGetWorld(*client.player.instance).agents;
    const usize previousCount = agents.size();
    for (u32 i = 0; i < GOLD; ++i) client.Send(ItemDropGold{.gold = 1});
    EXPECT_GT(client.GetInventory().gold, 0u);
    EXPECT_EQ(client.GetInventory().gold + agents.size() - previousCount, GOLD);
}

// Items can be destroyed or dropped.
TEST(ServerItems, DroppedItemsLeaveInventory) {
    constexpr u32 HERO = 1;
    for (const bool isDropped : {false, true}) {
        Servers servers;
        ItemClient & client = *servers.clients[0];
        const auto removeItem = [&](u32 itemId) {
            if (isDropped)
                client.Send(ItemDrop{.item = itemId, .quantity = 1});
            else
                client.Send(ItemDestroy{.item = itemId});
            client.ExpectShown();
            return !client.GetInventory().Find(itemId);
        };
        const u32 pouchId = client.GetInventory().bags[BAG_BELT_POUCH].itemId,
                  keyId = FindCarriedItem(client, GAME_ITEM_KEY).id;
        client.Send(
            ItemMoveTo{.item = keyId, .bag = client.GetInventory().bags[BAG_BELT_POUCH].id, .slot = 0});
        EXPECT_FALSE(removeItem(pouchId)) << "bag is not empty";
        client.Send(ItemMoveTo{
            .item = keyId, .bag = client.GetInventory().bags[BAG_BACKPACK].id, .slot = ITEM_ANY_SLOT});
        EXPECT_TRUE(removeItem(pouchId));
        EXPECT_EQ(client.GetInventory().bags[BAG_BELT_POUCH].size, 0u);
        EXPECT_FALSE(removeItem(client.GetInventory().bags[BAG_BACKPACK].itemId));
        client.Send(ItemMoveBag{.fromSlot = BAG_BACKPACK, .toSlot = BAG_1});  // also into an empty slot
        std::vector<u32> carriedIds;
        for (const GameItem & item : client.GetInventory().items)
            if (item.bag == BAG_1) carriedIds.push_back(item.id);
        const auto moveAllToBag = [&](u32 bag) {
            for (const u32 itemId : carriedIds)
                client.Send(ItemMoveTo{
                    .item = itemId, .bag = client.GetInventory().bags[bag].id, .slot = ITEM_ANY_SLOT});
        };
        moveAllToBag(BAG_STORAGE + 1);
        EXPECT_FALSE(removeItem(client.GetInventory().bags[BAG_1].itemId));
        moveAllToBag(BAG_1);
        const GameItem hood = FindCarriedItem(client, GAME_ITEM_HOOD);
        client.Send(CharEquip{.item = hood.id});
        EXPECT_TRUE(removeItem(hood.id));

        client.Send(HeroAdd{.hero = HERO});
        const auto isHeroItemInSlot = [](u32 slot) {
            return [=](const GameItem & item) { return item.heroId == HERO && item.equipSlot == slot; };
        };
        const auto findHeroItemId = [&](u32 slot) {
            return std::ranges::find_if(client.GetInventory().items, isHeroItemInSlot(slot))->id;
        };
        EXPECT_FALSE(removeItem(findHeroItemId(EQUIP_CHEST)));
        EXPECT_TRUE(removeItem(findHeroItemId(EQUIP_MAIN_HAND)));
    }
}

// Also with save data of older versions.
TEST(ServerItems, AllDyesHaveAColour) {
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameInstance & instance = *client.player.instance;
    servers.game->Run([&] {
        const Coord2f position = GameGetPosition(instance, *GameFindPlayerAgent(client.player));
        GameAgent & droppedDye = *GameFindAgent(
            instance, GameDropItem(instance, GAME_ITEM_DYE, position, client.player.agentId, 0));
        const auto pickUp = droppedDye.onPickUp;
        pickUp(client.player, droppedDye);
    });
    for (const GameItem & item : client.GetInventory().items)
        if (item.def == GAME_ITEM_DYE) EXPECT_GT(item.color, 1u);
    EXPECT_GT(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_DYE})).color, 1u);
    EXPECT_EQ(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_ALBUM, .color = 0x5B})).color, 0x7Bu);
    EXPECT_EQ(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_SWORD})).color, 0u);
}

// Sales and rewards can exceed the limit for withdrawals.
TEST(ServerItems, GoldAboveLimitCanBeDeposited) {
    constexpr u32 GOLD = 100045, MOVED_GOLD = 20;
    Servers servers;
    ItemClient &client = *servers.clients[0], &other = *servers.clients[1];
    GameSetGold(client.player, GOLD);
    const u32 storedGold = client.GetInventory().storage->gold, otherGold = other.GetInventory().gold;
    client.Send(StorageChangeGold{.gold = GOLD - MOVED_GOLD, .storageGold = storedGold + MOVED_GOLD});
    EXPECT_EQ(client.GetInventory().gold, GOLD - MOVED_GOLD);
    client.Send(TradeRequest{.agent = other.player.agentId});
    client.Send(TradeSubmit{.gold = MOVED_GOLD});
    other.Send(TradeSubmit{});
    servers.game->Tick(1500);
    for (auto & client : servers.clients) client->Send(TradeAccept{});
    servers.game->Tick(1000);
    EXPECT_EQ(client.GetInventory().gold, GOLD - 2 * MOVED_GOLD);
    EXPECT_EQ(other.GetInventory().gold, otherGold + MOVED_GOLD);
}

TEST(ServerItems, PurchasesUseFirstFreePage) {
    constexpr u32 FESTIVE_PACKS = 232, PIECES = 6, SLOTS_PER_PAGE = 25;
    constexpr u32 PAGES = 2;  // accounts without a chapter have fewer
    Servers servers;
    const auto fillPages = [&](u32 pageCount) {
        GameInventory & inventory = servers.clients[0]->GetInventory();
        for (u32 page = BAG_STORAGE; page < BAG_STORAGE + pageCount; ++page)
            while (inventory.FindFreeSlot(page) != ITEM_ANY_SLOT)
                GameAddItemAt(servers.clients[0]->player, {.def = GAME_ITEM_HOOD}, page,
                              inventory.FindFreeSlot(page));
    };
    const auto countClothes = [&](u32 page) {
        return std::ranges::count_if(
            servers.clients[0]->GetInventory().storage->items, [=](const GameItem & item) {
                return item.def >= GAME_ITEM_SHOP_CLOTHES && item.bag == BAG_STORAGE + page;
            });
    };
    servers.account.ownedChapters = 1;
    servers.account.features[FESTIVE_PACKS] = 1;
    fillPages(PAGES);
    servers.Travel(0);
    for (u32 page = 0; page <= PAGES; ++page) EXPECT_EQ(countClothes(page), 0) << "only available page";
    std::erase_if(servers.clients[0]->GetInventory().storage->items, [](const GameItem & item) {
        return item.bag == BAG_STORAGE + 1 && item.slot < SLOTS_PER_PAGE / 2;
    });
    servers.Travel(0);
    EXPECT_EQ(countClothes(1), PIECES);
}

TEST(ServerItems, StoragePagesDependOnPurchases) {
    constexpr u32 PAGES = 2, UNOWNED_PAGE = BAG_STORAGE + 5;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    servers.account.ownedChapters = 1, servers.account.ownedExtras = 0;
    const u32 hoodId = GameGiveItem(client.player, {.def = GAME_ITEM_HOOD})->id;
    const auto moveToBag = [&](u32 itemId, u32 bag) {
        client.Send(
            ItemMoveTo{.item = itemId, .bag = client.GetInventory().bags[bag].id, .slot = ITEM_ANY_SLOT});
        return client.GetInventory().Find(itemId)->bag;
    };
    EXPECT_EQ(moveToBag(hoodId, BAG_STORAGE + PAGES), u32{BAG_BACKPACK});
    EXPECT_EQ(moveToBag(hoodId, BAG_STORAGE + PAGES - 1), BAG_STORAGE + PAGES - 1);
    const u32 hatId = GameAddItemAt(client.player, {.def = GAME_ITEM_HAT}, UNOWNED_PAGE, 0).id;
    EXPECT_EQ(moveToBag(hatId, BAG_BACKPACK), u32{BAG_BACKPACK}) << "existing items remain accessible";
    servers.account.ownedExtras = STORE_TRAVELLER_GOODS;
    EXPECT_EQ(moveToBag(hoodId, BAG_STORAGE + 3), BAG_STORAGE + 3) << "same count as in the client";
}

TEST(ServerItems, StacksAreLimited) {
    constexpr u32 TOO_MANY = MAX_ITEM_STACK + 1;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    GameSetGold(client.player, 100000);
    client.Say(u"/merchant 0");
    const u32 price = CharServiceGetPrice(1, GameItemValue(GAME_ITEM_BREAD));
    for (const u32 quantity : {TOO_MANY, MAX_ITEM_STACK}) {
        ServiceTransact purchase = {.service = SERVICE_BUY, .offeredGold = price * quantity};
        purchase.requestedItems = {1, {client.offeredItemIds.at(0)}};
        purchase.requestedQuantities = {1, {static_cast<u8>(quantity)}};
        const auto previousTotals = servers.Count();
        client.Send(purchase);
        EXPECT_EQ(servers.Count() != previousTotals, quantity == MAX_ITEM_STACK) << quantity;
    }
    // Older versions allowed larger stacks.
    GameItem & largeStack =
        GameAddItemAt(client.player, {.def = GAME_ITEM_BREAD, .quantity = TOO_MANY}, BAG_STORAGE, 5);
    const u32 breadId = FindCarriedItem(client, GAME_ITEM_BREAD).id;
    const auto previousTotals = servers.Count();
    client.Send(ItemMoveTo{.item = breadId, .bag = client.GetInventory().bags[BAG_STORAGE].id, .slot = 5});
    EXPECT_EQ(largeStack.quantity, TOO_MANY);
    EXPECT_EQ(servers.Count(), previousTotals);
}

// Each character gets its own clothes, whatever others do with theirs.
TEST(ServerItems, ShopClothesReachEachCharacter) {
    constexpr u32 FESTIVE_PACKS = 232, PIECES = 6;
    Servers servers;
    ItemClient & client = *servers.clients[0];
    const auto getStoredClothes = [&] {
        std::vector<u32> items;
        for (const GameItem & item : client.GetInventory().storage->items)
            if (item.def >= GAME_ITEM_SHOP_CLOTHES) items.push_back(item.id);
        return items;
    };
    servers.account.ownedChapters = 1;
    servers.account.features[FESTIVE_PACKS] = 1;
    servers.Travel(1);
    const std::vector<u32> clothesIds = getStoredClothes();
    EXPECT_EQ(clothesIds.size(), PIECES);
    for (usize i = 0; i < clothesIds.size(); ++i) {
        const u32 itemId = clothesIds[i], bag = client.GetInventory().bags[i % 2].id;  // both bags have room
        client.Send(ItemMoveTo{.item = itemId, .bag = bag, .slot = ITEM_ANY_SLOT});
        client.Send(ItemDrop{.item = itemId, .quantity = 1});
        EXPECT_TRUE(client.GetInventory().Find(itemId)) << "cannot be given away";
    }
    EXPECT_EQ(getStoredClothes().size(), 0u);
    servers.Travel(1);
    EXPECT_EQ(getStoredClothes().size(), PIECES);
}

TEST(ServerItems, DroppedGoldCanBePickedUp) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5), finder(game, u"Oda Fen", 5);
    GameInventory & inventory = GameGetInventory(client.player);
    const u32 initialGold = inventory.gold, otherGold = GameGetInventory(finder.player).gold;
    const auto previousAgentIds = client.seenAgentIds;
    for (const u32 gold : {0u, initialGold + 1, ~0u}) client.Send(ItemDropGold{.gold = gold});
    EXPECT_EQ(inventory.gold, initialGold);
    EXPECT_EQ(client.seenAgentIds, previousAgentIds);
    client.Send(ItemDropGold{.gold = initialGold});
    EXPECT_EQ(inventory.gold, 0u);
    ASSERT_EQ(client.seenAgentIds.size(), previousAgentIds.size() + 1);
    u32 coinsId = 0;
    for (const u32 id : client.seenAgentIds)
        if (!previousAgentIds.contains(id)) coinsId = id;
    for (TestPlayer * picker : {&finder, &client}) picker->Send(CharPickUp{.agent = coinsId});
    PassTime(game, 10000);
    EXPECT_FALSE(client.seenAgentIds.contains(coinsId));
    EXPECT_EQ(inventory.gold + GameGetInventory(finder.player).gold, initialGold + otherGold);
}

TEST(ServerItems, BundleReplacesWeapons) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id);
    const auto findBundle = [&]() -> const GameAgent * {  // on the ground
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.type == GAME_AGENT_ITEM) return &agent;
        return nullptr;
    };
    const auto countBundlesOfOthers = [&] {  // as a new client sees them
        TestPlayer viewer(game, u"Oda Fen", 6);
        const auto refreshOutfit = [&] { game.Run([&] { GameRefreshOutfit(client.player); }); };
        return CollectMessages<CharBundleMsg>(game, viewer, refreshOutfit).size();
    };
    ASSERT_TRUE(findBundle());
    for (const bool diesWithBundle : {false, true}) {
        const Coord2f position = findBundle()->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {position.x + 20, position.y});
        client.Send(CharPickUp{.agent = findBundle()->id});
        PassTime(game, 3000);
        ASSERT_FALSE(findBundle());
        EXPECT_FALSE(client.GetAgent().weapon.type) << "sword in the same hands";
        EXPECT_EQ(countBundlesOfOthers(), 1u);
        diesWithBundle ? game.Run([&] { GameKill(instance, client.GetAgent()); })
                       : client.Send(CharDropBundle{});
        EXPECT_TRUE(findBundle()) << "anyone can take it again";
        EXPECT_TRUE(client.GetAgent().weapon.type);
        EXPECT_EQ(countBundlesOfOthers(), 0u);
    }
}

// Also items of heroes and in the storage.
TEST(ServerItems, ItemsKeepPropertiesWhenMoved) {
    constexpr u32 HERO = 1;
    constexpr u8 CUSTOMER_MARK = 9;
    constexpr u16 UNLOCK = 7;
    PeerGame game;
    GameCharacter savedCharacter;
    const auto isMarkedSword = [](const GameItem & item) {
        return item.def == GAME_ITEM_SWORD && item.upgradeDef == GAME_ITEM_POMMEL &&
               item.customerMark == CUSTOMER_MARK && item.unlocks[2] == UNLOCK;
    };
    const auto getHeroAgentId = [](TestPlayer & client) {
        return GameGetParty(client.player)->heroes.at(0).agent;
    };
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameInventory & inventory = GameGetInventory(client.player);
        const auto giveSword = [&] {
            return GameGiveItem(client.player, {.def = GAME_ITEM_SWORD,
                                                .upgradeDef = GAME_ITEM_POMMEL,
                                                .customerMark = CUSTOMER_MARK,
                                                .unlocks = {0, 0, UNLOCK}})
                ->id;
        };
        client.Send(HeroAdd{.hero = HERO});
        client.Send(CharHeroEquip{.agent = getHeroAgentId(client), .item = giveSword()});
        client.Send(
            ItemMoveTo{.item = giveSword(), .bag = inventory.bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
    const GameInventory & inventory = GameGetInventory(client.player);
    EXPECT_EQ(std::ranges::count_if(inventory.storage->items, isMarkedSword), 1);
    EXPECT_EQ(std::ranges::count_if(inventory.items, GameIsCarried),
              std::ranges::count(inventory.items, 0u, &GameItem::heroId));
    client.Send(CharHeroUnequip{.agent = getHeroAgentId(client),
                                .equipSlot = EQUIP_MAIN_HAND,
                                .bag = inventory.bags[0].id,
                                .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(std::ranges::count_if(
                  inventory.items,
                  [&](const GameItem & item) { return GameIsCarried(item) && isMarkedSword(item); }),
              1);

    for (const GameItem & item : inventory.items)  // new items go into the bags
        if (item.def == GAME_ITEM_IRON && item.bag == BAG_BACKPACK) {
            GameRemoveItem(client.player, item.id, item.quantity);
            break;
        }
    EXPECT_EQ(GameGiveItem(client.player, {.def = GAME_ITEM_IRON})->bag, u32{BAG_BACKPACK});
}

TEST(ServerItems, DroppedItemsGetNewIds) {
    constexpr u32 NEW_ITEMS = 20;
    PeerGame game;
    const TestPlayer otherPlayer(game, u"Oda Fen", 5);
    GameCharacter savedCharacter;
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameItem & bow = *GameGiveItem(client.player, {.def = GAME_ITEM_BOW});
        client.Send(ItemDrop{.item = bow.id, .quantity = 1});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
    for (u32 i = 0; i < NEW_ITEMS; ++i) GameGiveItem(client.player, {.def = GAME_ITEM_HOOD});
    for (const auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.type == GAME_AGENT_ITEM)
            EXPECT_FALSE(GameGetInventory(client.player).Find(agent.ownerData));
}

TEST(ServerItems, WeaponSetsSurviveTravel) {
    constexpr u32 SET = 3;
    PeerGame game;
    GameCharacter savedCharacter;
    const auto getEquippedWeapons = [](TestPlayer & client) {
        std::vector<u32> defs;
        for (const u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND}) {
            const GameItem * const item = GameGetInventory(client.player).FindEquipped(slot);
            defs.push_back(item ? item->def : 0);
        }
        return defs;
    };
    const std::vector<u32> swordAndShield = {GAME_ITEM_SWORD, GAME_ITEM_SHIELD};
    {
        TestPlayer client(game, u"Maren Tal", 5);
        client.Send(WeaponSetActivate{.set = SET});
        for (const u32 def : swordAndShield)
            GameEquip(client.player, GameGiveItem(client.player, {.def = def})->id);
        PassTime(game, 100);
        client.Send(WeaponSetActivate{.set = 1});
        EXPECT_NE(getEquippedWeapons(client), swordAndShield);
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, savedCharacter);
    EXPECT_NE(getEquippedWeapons(client), swordAndShield);
    client.Send(WeaponSetActivate{.set = SET});
    EXPECT_EQ(getEquippedWeapons(client), swordAndShield);
}

TEST(ServerItems, LootIsReservedForItsOwner) {
    PeerGame game;
    TestPlayer hunter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *hunter.player.instance;
    u32 droppedId = 0;
    const auto dropItem = [&] {
        game.Run([&] {
            droppedId = GameDropItem(instance, GAME_ITEM_PLANK, GameGetPosition(instance, other.GetAgent()),
                                     hunter.player.agentId, hunter.player.agentId);
        });
    };
    dropItem();
    const auto pickUp = [&] {
        return CollectMessages<ChatNoticeMsg>(game, other, [&] {
            const auto proc = GameFindAgent(instance, droppedId)->onPickUp;
            proc(other.player, *GameFindAgent(instance, droppedId));
        });
    };
    PassTime(game, 30000);
    EXPECT_EQ(pickUp().size(), 1u) << "reason is shown";
    ASSERT_TRUE(GameFindAgent(instance, droppedId));
    PassTime(game, 30200);
    EXPECT_TRUE(pickUp().empty());
    EXPECT_FALSE(GameFindAgent(instance, droppedId));

    dropItem();
    game.Leave(&hunter.player);
    EXPECT_TRUE(pickUp().empty()) << "returning players are other agents";
    EXPECT_FALSE(GameFindAgent(instance, droppedId));
}

// The client can tell from the item's data that it cannot be salvaged.
TEST(ServerItems, HeroArmourCannotBeSalvaged) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 armourCount = 0;
    for (const ItemMsg & received :
         CollectMessages<ItemMsg>(game, client, [&] { client.Send(HeroAdd{.hero = 1}); })) {
        const bool isWeapon = ItemCliTypeGetEquipSlot(received.type) <= EQUIP_OFF_HAND;
        EXPECT_EQ(received.formula == ITEM_NO_FORMULA, !isWeapon) << u32{received.type};
        armourCount += !isWeapon;
    }
    EXPECT_GT(armourCount, 0u);
}
