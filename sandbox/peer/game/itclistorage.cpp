// The storage: chests that all characters of an account share. A keeper in the town opens them.
#include "qv/state/msg/itclistorage.h"
#include "qv/const/constmission.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gametalk.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr u32 PAGES = ITEM_BAGS - BAG_STORAGE, PAGE_SIZE = 25, MOST_GOLD = 1000000, MOST_PURSE = 100000;

std::string & Block(GamePlayer & player) {  // without an account, as in tests, his own
    return (player.account ? player.account->saveData : player.character->saveData)["storage"];
}

// What was bought in the shop is found here: goods once, clothes by each character who has none of them, so that
// nobody takes them from the others. False: some of it waits for room.
bool Deliver(GamePlayer & player) {
    constexpr u32 SATCHEL = 87, DRAUGHTS = 25;  // a feature of the account
    enum : u32 {
        MADDER = 2,
        AMBER,
        MOSS,
        TEAL,
        WOAD,
        PLUM
    };
    constexpr struct {
        u32 feature, color;  // as the shop shows it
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
    GameInventory & has = GameGetInventory(player);
    if (!player.account || !has.storage) return true;
    const auto & owned = player.account->features;
    std::string & given = player.account->saveData["clothes"];
    bool isAllHere = true;
    const auto put = [&](const GameItem & thing) {
        u32 bag = BAG_STORAGE;
        const u32 end = bag + GameStoragePages(player);
        while (bag < end && has.FindFreeSlot(bag) == ITEM_ANY_SLOT) ++bag;
        if (bag == end) return isAllHere = false;
        GameAddItemAt(player, thing, bag, has.FindFreeSlot(bag));
        return true;
    };
    const auto putOnce = [&](const std::string & word, const GameItem & thing) {
        if (given.find(word) == std::string::npos && put(thing)) given += word;
    };
    if (owned.contains(SATCHEL))
        putOnce(std::to_string(SATCHEL) + ' ', {.def = GAME_ITEM_DRAUGHT, .quantity = DRAUGHTS});
    for (u32 i = 0; i < ArrayLength(GOODS) && player.account->access2 & STORE_TRAVELLER_GOODS; ++i)
        putOnce("goods" + std::to_string(i) + ' ', GOODS[i]);
    for (u32 i = 0; i < ArrayLength(CLOTHES); ++i) {
        const GameItem piece = {.def = GAME_ITEM_SHOP_CLOTHES + i, .color = CLOTHES[i].color};
        const bool isOwned =
            owned.contains(CLOTHES[i].feature) || std::ranges::any_of(PACKS, [&](const auto & pack) {
                return owned.contains(pack.feature) && std::ranges::count(pack.parts, CLOTHES[i].feature);
            });
        const auto isIn = [&](const std::list<GameItem> & things) {
            return std::ranges::count(things, piece.def, &GameItem::def) != 0;
        };
        if (isOwned && !isIn(has.things) && !isIn(has.storage->things)) put(piece);
    }
    return isAllHere;
}

std::shared_ptr<GameStorage> Load(GamePlayer & player) {
    const std::string & block = Block(player);
    std::vector<GameSavedItem> stored = {
        {.def = GAME_ITEM_IRON,
         .quantity = 120,
         .bag = BAG_MATERIALS,
         .place = static_cast<u16>(GameItemElement(GAME_ITEM_IRON))},
        {.def = GAME_ITEM_ROBE, .quantity = 1, .bag = BAG_STORAGE, .place = 0},
        {.def = GAME_ITEM_HAT, .quantity = 1, .bag = BAG_STORAGE, .place = 1}};
    auto storage = std::make_shared<GameStorage>(GameStorage{.gold = 4200});
    if (block.size() >= sizeof(u32)) {
        std::memcpy(&storage->gold, block.data(), sizeof(u32));
        stored.resize((block.size() - sizeof(u32)) / sizeof(GameSavedItem));
        std::memcpy(stored.data(), block.data() + sizeof(u32), stored.size() * sizeof(GameSavedItem));
    }
    for (const GameSavedItem & one : stored) storage->things.push_back(GameFromSavedItem(one));
    return storage;
}

}  // namespace

u32 GameStoragePages(const GamePlayer & player) {
    constexpr u32 MOST_FREE = 4, PANES = 100, MOST_PANES = 9, FIRST_GOODS = 7;  // a bit: the first chapter's
    if (!player.account) return PAGES;
    const auto has = [&](u32 chapter) {  // or may fight others with what belongs to it
        return player.account->HasChapter(chapter) ||
               player.account->access2 & STORE_TRAVELLER_GOODS & u64{1} << (FIRST_GOODS + chapter - 1);
    };
    u32 chapters = 0;
    for (u32 chapter = 1; chapter < CHAPTERS; ++chapter) chapters += has(chapter);
    return std::min(chapters + 1, MOST_FREE) + std::min(GameCountFeature(*player.account, PANES), MOST_PANES);
}

std::vector<GamePlayer *> GameWhoSharesStorage(GamePlayer & player) {
    std::vector<GamePlayer *> sharers;
    if (player.account && GetPeerGame())
        for (GameInstance & instance : GetPeerGame()->Instances())
            for (GamePlayer * other : instance.players)
                if (other != &player && other->account == player.account && GameGetInventory(*other).storage)
                    sharers.push_back(other);
    return sharers;
}

namespace {

void OnView(GamePlayer & player) {
    GameInventory & has = GameGetInventory(player);
    const auto addBag = [&](u32 slot, u32 size) {
        has.AddBag(slot, size, 0);
        player.Send(
            BagMsg{.inventory = GAME_INVENTORY_ID, .slot = slot, .bag = has.bags[slot].id, .size = size});
    };
    addBag(BAG_MATERIALS, ITEM_ELEMENTS);
    for (u32 page = 0; page < PAGES; ++page) addBag(BAG_STORAGE + page, PAGE_SIZE);

    for (GamePlayer * other : GameWhoSharesStorage(player)) has.storage = GameGetInventory(*other).storage;
    if (!has.storage) has.storage = Load(player);
    for (const GameItem & thing : has.storage->things) {
        GameSendItem(player, thing);
        player.Send(ItemPlacedMsg{
            .inventory = GAME_INVENTORY_ID, .item = thing.id, .bagSlot = thing.bag, .slot = thing.place});
    }
    player.Send(StorageGoldMsg{.gold = has.storage->gold});
}

void OnWindows(GamePlayer & player) {
    if (!Deliver(player))
        GameSendSystemText(
            player, "Your storage is full. You will receive your purchases when there is room for them.");
}

void OnSave(GamePlayer & player) {
    const auto & storage = GameGetInventory(player).storage;
    if (!storage) return;
    std::string & block = Block(player);
    block.assign(reinterpret_cast<const char *>(&storage->gold), sizeof(u32));
    for (const GameItem & thing : storage->things) {
        const GameSavedItem one = GameToSavedItem(thing);
        block.append(reinterpret_cast<const char *>(&one), sizeof(one));
    }
}

void OnGold(GamePlayer & player, const StorageChangeGold & ask) {
    const GameInventory & has = GameGetInventory(player);
    if (!has.storage || player.refusal) return;
    const bool isWhole = u64{ask.gold} + ask.storageGold == u64{has.gold} + has.storage->gold;
    if (isWhole && ask.gold <= std::max(MOST_PURSE, has.gold) && ask.storageGold <= MOST_GOLD &&
        GameIsOutpost(player.instance->place.map)) {
        has.storage->gold = ask.storageGold;
        GameSetGold(player, ask.gold);
        for (GamePlayer * other : GameWhoSharesStorage(player))
            other->Send(StorageGoldMsg{.gold = has.storage->gold});
    }
    player.Send(StorageGoldMsg{.gold = has.storage->gold});
}

void OnInstance(GameInstance & instance) {
    if (!GameIsOutpost(instance.place.map)) return;
    GameAgent & keeper =
        GameAddNpc(instance, PLACE_STORAGE, CLASS_TOWNSWOMAN, u"Keeper Isolde Tarn", u"Storage");
    GameTurnToward(instance, keeper, GameGetMap(instance.place.map).spawn);
    keeper.onTalk = [](GamePlayer & player, GameAgent & self) {
        const auto open = [](GamePlayer & who, GameAgent & speaker) {
            GameEndTalk(who);
            Deliver(who);
            who.Send(StorageOpenedMsg{.agent = speaker.id, .hasMaterials = 1});
        };
        GameSay(
            player, self,
            "Whatever you leave here is safe, and all of your characters can use it. I count it every night.",
            {{DIALOG_STORAGE, "Show me my chests.", open}, {DIALOG_BYE, "Farewell."}});
    };
}

void DoStorage(GamePlayer & player, const std::string &) {
    player.Send(StorageOpenedMsg{.agent = player.agent, .hasMaterials = 1});
}

const GameHandler HANDLERS[] = {GameHandles<OnGold>()};
const GameCommand COMMANDS[] = {{"storage", "opens your storage", DoStorage}};

}  // namespace

const PeerTopic PEER_ITCLISTORAGE = {.handlers = HANDLERS,
                                     .commands = COMMANDS,
                                     .onInstance = OnInstance,
                                     .onView = OnView,
                                     .onWindows = OnWindows,
                                     .onSave = OnSave};
