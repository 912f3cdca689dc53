// The storage, shared by all characters of an account. Townspeople open it.
#include "qv/const/constmission.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itclistorage.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr u32 PAGE_COUNT = ITEM_BAGS - BAG_STORAGE, PAGE_SIZE = 25, MAX_STORAGE_GOLD = 1000000,
              MAX_CARRIED_GOLD = 100000;

std::string & GetSavedStorage(GamePlayer & player) {  // tests have characters without an account
    return (player.account ? player.account->saveData : player.character->saveData)["storage"];
}

// Puts purchases from the store into the storage: items once per account, clothes for each character that has none.
// Returns false if something had no room.
bool DeliverPurchases(GamePlayer & player) {
    constexpr u32 FEATURE_SATCHEL = 87, DRAUGHT_COUNT = 25;
    enum : u32 {
        MADDER = 2,
        AMBER,
        MOSS,
        TEAL,
        WOAD,
        PLUM
    };
    constexpr struct {
        u32 feature, color;  // the colour shown in the store
    } CLOTHES[] = {{198, AMBER}, {199, AMBER},  {202, PLUM},   {203, PLUM},   {205, WOAD}, {206, WOAD},
                   {208, MOSS},  {209, MOSS},   {212, AMBER},  {214, MADDER}, {215, WOAD}, {221, MOSS},
                   {222, MOSS},  {224, MADDER}, {225, MADDER}, {229, PLUM},   {230, PLUM}};
    constexpr struct {
        u32 feature, parts[6];
    } PACKS[] = {{201, {198, 199}}, {204, {202, 203}},      {207, {205, 206}},
                 {210, {208, 209}}, {217, {212, 214, 215}}, {223, {221, 222}},
                 {226, {224, 225}}, {231, {229, 230}},      {232, {198, 199, 208, 209, 229, 230}}};
    constexpr GameItem GOODS[] = {{.def = GAME_ITEM_BAG},
                                  {.def = GAME_ITEM_BREAD, .quantity = 50},
                                  {.def = GAME_ITEM_DRAUGHT, .quantity = 10}};
    GameInventory & inventory = GameGetInventory(player);
    if (!player.account || !inventory.storage) return true;
    const auto & owned = player.account->features;
    std::string & deliveredWords = player.account->saveData["clothes"];
    bool isComplete = true;
    const auto putIntoStorage = [&](const GameItem & item) {
        u32 bag = BAG_STORAGE;
        const u32 endBag = bag + GameCountStoragePages(player);
        while (bag < endBag && inventory.FindFreeSlot(bag) == ITEM_ANY_SLOT) ++bag;
        if (bag == endBag) return isComplete = false;
        GameAddItemAt(player, item, bag, inventory.FindFreeSlot(bag));
        return true;
    };
    const auto putOnce = [&](const std::string & word, const GameItem & item) {
        if (deliveredWords.find(word) == std::string::npos && putIntoStorage(item)) deliveredWords += word;
    };
    if (owned.contains(FEATURE_SATCHEL))
        putOnce(std::to_string(FEATURE_SATCHEL) + ' ', {.def = GAME_ITEM_DRAUGHT, .quantity = DRAUGHT_COUNT});
    for (u32 i = 0; i < ArrayLength(GOODS) && player.account->ownedExtras & STORE_TRAVELLER_GOODS; ++i)
        putOnce("goods" + std::to_string(i) + ' ', GOODS[i]);
    for (u32 i = 0; i < ArrayLength(CLOTHES); ++i) {
        const GameItem clothes = {.def = GAME_ITEM_SHOP_CLOTHES + i, .color = CLOTHES[i].color};
        const bool isOwned =
            owned.contains(CLOTHES[i].feature) || std::ranges::any_of(PACKS, [&](const auto & pack) {
                return owned.contains(pack.feature) && std::ranges::count(pack.parts, CLOTHES[i].feature);
            });
        const auto hasClothes = [&](const std::list<GameItem> & items) {
            return std::ranges::count(items, clothes.def, &GameItem::def) != 0;
        };
        if (isOwned && !hasClothes(inventory.items) && !hasClothes(inventory.storage->items))
            putIntoStorage(clothes);
    }
    return isComplete;
}

std::shared_ptr<GameStorage> LoadStorage(GamePlayer & player) {
    const std::string & savedData = GetSavedStorage(player);
    // The contents of a new storage.
    std::vector<GameSavedItem> savedItems = {
        {.def = GAME_ITEM_IRON,
         .quantity = 120,
         .bag = BAG_MATERIALS,
         .slot = static_cast<u16>(GameItemElement(GAME_ITEM_IRON))},
        {.def = GAME_ITEM_ROBE, .quantity = 1, .bag = BAG_STORAGE, .slot = 0},
        {.def = GAME_ITEM_HAT, .quantity = 1, .bag = BAG_STORAGE, .slot = 1}};
    auto storage = std::make_shared<GameStorage>(GameStorage{.gold = 4200});
    if (savedData.size() >= sizeof(u32)) {
        std::memcpy(&storage->gold, savedData.data(), sizeof(u32));
        savedItems.resize((savedData.size() - sizeof(u32)) / sizeof(GameSavedItem));
        std::memcpy(savedItems.data(), savedData.data() + sizeof(u32),
                    savedItems.size() * sizeof(GameSavedItem));
    }
    for (const GameSavedItem & savedItem : savedItems) storage->items.push_back(GameFromSavedItem(savedItem));
    return storage;
}

}  // namespace

u32 GameCountStoragePages(const GamePlayer & player) {
    constexpr u32 MAX_INCLUDED_PAGES = 4, FEATURE_STORAGE_PANE = 100, MAX_BOUGHT_PAGES = 9,
                  FIRST_CHAPTER_BIT = 7;  // an access bit of the account
    if (!player.account) return PAGE_COUNT;
    const auto ownsChapter = [&](u32 chapter) {  // completely, or only its PvP content
        return player.account->HasChapter(chapter) || player.account->ownedExtras & STORE_TRAVELLER_GOODS &
                                                          u64{1} << (FIRST_CHAPTER_BIT + chapter - 1);
    };
    u32 chapterCount = 0;
    for (u32 chapter = 1; chapter < CHAPTERS; ++chapter) chapterCount += ownsChapter(chapter);
    return std::min(chapterCount + 1, MAX_INCLUDED_PAGES) +
           std::min(GameGetFeatureCount(*player.account, FEATURE_STORAGE_PANE), MAX_BOUGHT_PAGES);
}

std::vector<GamePlayer *> GameGetStorageSharers(GamePlayer & player) {
    std::vector<GamePlayer *> sharers;
    if (player.account && GetPeerGame())
        for (GameInstance & instance : GetPeerGame()->Instances())
            for (GamePlayer * other : instance.players)
                if (other != &player && other->account == player.account && GameGetInventory(*other).storage)
                    sharers.push_back(other);
    return sharers;
}

namespace {

void OnMapLoaded(GamePlayer & player) {
    GameInventory & inventory = GameGetInventory(player);
    const auto addBag = [&](u32 slot, u32 size) {
        inventory.AddBag(slot, size);
        player.Send(BagMsg{
            .inventory = GAME_INVENTORY_ID, .slot = slot, .bag = inventory.bags[slot].id, .size = size});
    };
    addBag(BAG_MATERIALS, ITEM_ELEMENTS);
    for (u32 page = 0; page < PAGE_COUNT; ++page) addBag(BAG_STORAGE + page, PAGE_SIZE);

    for (GamePlayer * other : GameGetStorageSharers(player))
        inventory.storage = GameGetInventory(*other).storage;
    if (!inventory.storage) inventory.storage = LoadStorage(player);
    for (const GameItem & item : inventory.storage->items) {
        GameSendItem(player, item);
        player.Send(ItemPlacedMsg{
            .inventory = GAME_INVENTORY_ID, .item = item.id, .bagSlot = item.bag, .slot = item.slot});
    }
    player.Send(StorageGoldMsg{.gold = inventory.storage->gold});
}

void OnWorldSent(GamePlayer & player) {
    if (!DeliverPurchases(player))
        GameSendSystemText(
            player, "Your storage is full. You will receive your purchases when there is room for them.");
}

void OnSave(GamePlayer & player) {
    const auto & storage = GameGetInventory(player).storage;
    if (!storage) return;
    std::string & savedData = GetSavedStorage(player);
    savedData.assign(reinterpret_cast<const char *>(&storage->gold), sizeof(u32));
    for (const GameItem & item : storage->items) {
        const GameSavedItem savedItem = GameToSavedItem(item);
        savedData.append(reinterpret_cast<const char *>(&savedItem), sizeof(savedItem));
    }
}

void OnChangeGold(GamePlayer & player, const StorageChangeGold & request) {
    const GameInventory & inventory = GameGetInventory(player);
    if (!inventory.storage || player.simulatedError) return;
    const bool isSumUnchanged =
        u64{request.gold} + request.storageGold == u64{inventory.gold} + inventory.storage->gold;
    if (isSumUnchanged && request.gold <= std::max(MAX_CARRIED_GOLD, inventory.gold) &&
        request.storageGold <= MAX_STORAGE_GOLD && GameIsOutpost(player.instance->key.map)) {
        inventory.storage->gold = request.storageGold;
        GameSetGold(player, request.gold);
        for (GamePlayer * other : GameGetStorageSharers(player))
            other->Send(StorageGoldMsg{.gold = inventory.storage->gold});
    }
    player.Send(StorageGoldMsg{.gold = inventory.storage->gold});
}

void OpenStorage(GamePlayer & player, GameAgent & keeper) {
    DeliverPurchases(player);
    player.Send(StorageOpenedMsg{.agent = keeper.id, .hasMaterials = 1});
}
void OnInstanceCreated(GameInstance & instance) {
    if (GameAgent * const keeper = GameFindProvider(instance, NPC_STORES_ITEMS))
        GameTurnToward(instance, *keeper, GameGetMap(instance.key.map).spawn);
}

void RunStorageCommand(GamePlayer & player, const std::string &) {
    player.Send(StorageOpenedMsg{.agent = player.agentId, .hasMaterials = 1});
}

const GameHandler HANDLERS[] = {GameHandles<OnChangeGold>()};
const GameCommand COMMANDS[] = {{"storage", "opens your storage", RunStorageCommand}};

}  // namespace

const GameNpcService NPC_STORES_ITEMS = {DIALOG_STORAGE, "Show me my chests.", OpenStorage, true};
const PeerTopic PEER_ITCLISTORAGE = {.handlers = HANDLERS,
                                     .commands = COMMANDS,
                                     .onInstanceCreated = OnInstanceCreated,
                                     .onMapLoaded = OnMapLoaded,
                                     .onWorldSent = OnWorldSent,
                                     .onSave = OnSave};
