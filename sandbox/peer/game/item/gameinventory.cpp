// Inventory and equipment. Impossible requests are ignored, except for those that players cannot understand without a
// message.
//
// CanMoveToSlot decides whether an item may be in a slot, and SetItemSlot moves it there. When two items are swapped,
// both apply to each of them.
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <atomic>
#include <cstring>

// --- queries

std::list<GameItem> & GameInventory::GetItemList(u32 bag) {
    return GameIsStorageBag(bag) && storage ? storage->items : items;
}
template <class Predicate>
static GameItem * FindItemIf(std::list<GameItem> & items, Predicate isMatch) {
    const auto found = std::ranges::find_if(items, isMatch);
    return found == items.end() ? nullptr : &*found;
}
GameItem * GameInventory::Find(u32 id) {
    const auto hasId = [=](const GameItem & item) { return item.id == id; };
    GameItem * const carriedItem = FindItemIf(items, hasId);
    return carriedItem || !storage ? carriedItem : FindItemIf(storage->items, hasId);
}
GameItem * GameInventory::FindAt(u32 bag, u32 slot) {
    return FindItemIf(GetItemList(bag),
                      [=](const GameItem & item) { return item.bag == bag && item.slot == slot; });
}
GameItem * GameInventory::FindEquipped(u32 slot, u32 heroId) {
    return FindItemIf(items,
                      [=](const GameItem & item) { return item.equipSlot == slot && item.heroId == heroId; });
}
u32 GameInventory::FindFreeSlot(u32 bag) const {
    for (u32 slot = 0; bag < ITEM_BAGS && slot < bags[bag].size; ++slot)
        if (!const_cast<GameInventory *>(this)->FindAt(bag, slot)) return slot;
    return ITEM_ANY_SLOT;
}

u32 GameInventory::FindBagSlot(u32 bagId) const {
    u32 slot = 0;
    while (slot < ITEM_BAGS && (!bags[slot].size || bags[slot].id != bagId)) ++slot;
    return slot;
}

GameInventory & GameGetInventory(GamePlayer & player) { return player.states.Get<GameInventory>(); }

static bool IsBagAccessible(const GamePlayer & player, u32 bag) {
    return !GameIsStorageBag(bag) || GameIsOutpost(player.instance->key.map);
}
// Items can also be taken from pages that the account no longer owns.
static bool CanPutIntoBag(const GamePlayer & player, u32 bag) {
    return IsBagAccessible(player, bag) &&
           (bag < BAG_STORAGE || bag >= ITEM_BAGS || bag - BAG_STORAGE < GameCountStoragePages(player));
}
GameItem * GameFindItem(GamePlayer & player, u32 itemId) {
    GameItem * const item = GameGetInventory(player).Find(itemId);
    const bool isAvailable = item && (!item->heroId || GameGetHeroAgentId(player, item->heroId));
    return isAvailable && IsBagAccessible(player, item->bag) ? item : nullptr;
}

u32 GameNewItemId() {
    // Below are the ids of henchmen's (gamehenchmen.cpp) and townspeople's items (gamepeople.cpp).
    constexpr u32 FIRST_ID = 1000000;
    static std::atomic<u32> s_lastId = FIRST_ID;
    return ++s_lastId;
}

// --- save data

GameSavedItem GameToSavedItem(const GameItem & item) {
    return {.def = static_cast<u16>(item.def),
            .unlock0 = item.unlocks[0],
            .quantity = static_cast<u16>(item.quantity),
            .unlock1 = item.unlocks[1],
            .color = item.color,
            .upgradeDef = static_cast<u16>(item.upgradeDef),
            .pvpItem = item.pvpItem,
            .bag = static_cast<u16>(item.bag),
            .unlock2 = item.unlocks[2],
            .slot = static_cast<u16>(item.slot),
            .isPvp = item.isPvp,
            .customerMark = item.customerMark};
}
static u32 GetLoadedColor(const GameSavedItem & savedItem) {
    // Older versions saved dyes without a colour, and albums without one page that cannot be found.
    constexpr u32 DEFAULT_COLOR = 4, BUTTON_PAGE = 1 << 5;
    if (savedItem.def == GAME_ITEM_ALBUM) return savedItem.color | BUTTON_PAGE;
    return savedItem.def == GAME_ITEM_DYE && !savedItem.color ? DEFAULT_COLOR : savedItem.color;
}
GameItem GameFromSavedItem(const GameSavedItem & savedItem) {
    return {.id = GameNewItemId(),
            .def = savedItem.def,
            .quantity = savedItem.quantity,
            .color = GetLoadedColor(savedItem),
            .upgradeDef = savedItem.upgradeDef,
            .bag = savedItem.bag,
            .slot = savedItem.slot,
            .customerMark = savedItem.customerMark,
            .isPvp = savedItem.isPvp != 0,
            .pvpItem = savedItem.pvpItem,
            .unlocks = {savedItem.unlock0, savedItem.unlock1, savedItem.unlock2}};
}

constexpr u8 MARK_OF_ANY_CHARACTER = 1;  // saved by older versions
// One of 254 values, so marks of different characters rarely coincide.
u8 GameGetCustomerMark(const GamePlayer & player) {
    return static_cast<u8>(2 + player.character->key.bytes[0] % 254);
}
bool GameIsCustomizedFor(const GamePlayer & player, const GameItem & item) {
    return item.customerMark &&
           (item.customerMark == MARK_OF_ANY_CHARACTER || item.customerMark == GameGetCustomerMark(player));
}

struct SavedCarriedItem {
    GameSavedItem item;
    u32 equipSlot;
    u32 isCustomized;    // only in the oldest format; now the item has a mark
    u32 bagSlotPlusOne;  // if the item is a bag in use
};

// PvP characters start with PvP equipment, which templates replace.
bool GameIsPvpCharacter(const GamePlayer & player) {
    return player.character->saveData.contains(SAVE_KEY_IS_PVP);
}
// Value of SAVE_KEY_IS_PVP. Older versions wrote 1, and gave normal items.
constexpr char PVP_ITEMS_MARKED[] = "2";
static bool IsStarterItem(const GamePlayer & player, const GameItem & item) {
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const GameOutfit starterEquipment = GameGetStarterEquipment(profession);
    return item.equipSlot < ITEM_EQUIP_SLOTS &&
           std::ranges::count(starterEquipment, item.def, &GameItem::def);
}

static void CreateInventory(GamePlayer & player) {  // for a new character
    GameInventory & inventory = GameGetInventory(player);
    inventory.gold = 1250;
    const auto addItem = [&](u32 def, u32 quantity = 1, u32 color = 0) -> GameItem & {
        return inventory.items.emplace_back(
            GameItem{.id = GameNewItemId(), .def = def, .quantity = quantity, .color = color});
    };
    const auto addBag = [&](u32 slot, u32 def, u32 size) { inventory.AddBag(slot, size, addItem(def).id); };
    addBag(BAG_BACKPACK, GAME_ITEM_BACKPACK, 20);
    addBag(BAG_BELT_POUCH, GAME_ITEM_BELT_POUCH, 5);
    const auto equip = [&](u32 def, u32 color) {
        const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
        if (slot >= ITEM_EQUIP_SLOTS) return;
        GameItem & item = addItem(def, 1, color);
        item.equipSlot = slot;
        item.isPvp = GameIsPvpCharacter(player);
    };
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    // Selected during character creation, one letter per equipment slot.
    const std::string & dyes = player.character->saveData["dyes"];
    for (const GameItem & item : GameGetStarterEquipment(profession))
        equip(item.def,
              item.equipSlot < dyes.size() ? static_cast<u32>(dyes[item.equipSlot] - 'a') : item.color);
    for (const u32 def : {GAME_ITEM_SWORD, GAME_ITEM_SHIELD, GAME_ITEM_JERKIN, GAME_ITEM_TROUSERS,
                          GAME_ITEM_BOOTS, GAME_ITEM_GLOVES})
        if (!profession) equip(def, 0);
    constexpr struct {
        u32 def, quantity, color;
    } BAG_ITEMS[] = {
        {GAME_ITEM_DRAUGHT, 5},     {GAME_ITEM_BREAD, 12}, {GAME_ITEM_BOW, 1},        {GAME_ITEM_HAMMER, 1},
        {GAME_ITEM_PLATE, 1},       {GAME_ITEM_HOOD, 1},   {GAME_ITEM_PLATE_HELM, 1}, {GAME_ITEM_DYE, 3, 5},
        {GAME_ITEM_DYE, 1, 2},      {GAME_ITEM_IRON, 40},  {GAME_ITEM_CLOTH, 18},     {GAME_ITEM_PLANK, 7},
        {GAME_ITEM_SALVAGE_KIT, 1}, {GAME_ITEM_POMMEL, 1}, {GAME_ITEM_KEY, 2},        {GAME_ITEM_BAG, 1}};
    u32 nextSlot = 0;
    for (const auto & bagItem : BAG_ITEMS) {
        const auto isAlreadyEquipped = [&](const GameItem & item) {
            return item.def == bagItem.def && item.equipSlot < ITEM_EQUIP_SLOTS;
        };
        if (std::ranges::any_of(inventory.items, isAlreadyEquipped)) continue;
        GameItem & item = addItem(bagItem.def, bagItem.quantity, bagItem.color);
        item.bag = BAG_BACKPACK;
        item.slot = nextSlot++;
    }
}

GameInventory & GameLoadInventory(GamePlayer & player) {
    GameInventory & inventory = GameGetInventory(player);
    const std::string & savedData = player.character->saveData["items"];
    if (std::exchange(inventory.isLoaded, true) || !inventory.items.empty()) return inventory;
    const bool isNew = savedData.size() < sizeof(u32);
    // The starting gear of older PvP characters becomes PvP equipment, once.
    bool areOldPvpItems = false;
    if (GameIsPvpCharacter(player))
        areOldPvpItems =
            std::exchange(player.character->saveData[SAVE_KEY_IS_PVP], PVP_ITEMS_MARKED) != PVP_ITEMS_MARKED;
    if (isNew) {
        CreateInventory(player);
        return inventory;
    }
    std::memcpy(&inventory.gold, savedData.data(), sizeof(u32));
    for (usize offset = sizeof(u32); offset + sizeof(SavedCarriedItem) <= savedData.size();
         offset += sizeof(SavedCarriedItem)) {
        const SavedCarriedItem savedItem = MemLoad<SavedCarriedItem>(savedData.data() + offset);
        GameItem & item = inventory.items.emplace_back(GameFromSavedItem(savedItem.item));
        item.equipSlot = savedItem.equipSlot;
        if (savedItem.isCustomized && !item.customerMark) item.customerMark = MARK_OF_ANY_CHARACTER;
        item.isPvp |= areOldPvpItems && IsStarterItem(player, item);
        constexpr u32 BAG_SIZES[] = {20, 5, 10};  // by item type
        if (savedItem.bagSlotPlusOne && savedItem.bagSlotPlusOne <= ITEM_BAGS && item.def <= GAME_ITEM_BAG &&
            item.def)
            inventory.AddBag(savedItem.bagSlotPlusOne - 1, BAG_SIZES[item.def - GAME_ITEM_BACKPACK], item.id);
    }
    return inventory;
}

bool GameIsStorageBag(u32 bag) { return bag == BAG_MATERIALS || (bag >= BAG_STORAGE && bag < ITEM_BAGS); }
bool GameIsCarried(const GameItem & item) { return !item.heroId && !GameIsStorageBag(item.bag); }
static void SaveInventory(GamePlayer & player) {
    GameInventory & inventory = GameGetInventory(player);
    std::string & savedData = player.character->saveData["items"];
    savedData.assign(reinterpret_cast<const char *>(&inventory.gold), sizeof(u32));
    for (const GameItem & item : inventory.items) {
        if (!GameIsCarried(item)) continue;  // saved by the account or the heroes
        SavedCarriedItem savedItem = {.item = GameToSavedItem(item),
                                      .equipSlot = item.equipSlot,
                                      .isCustomized = 0,
                                      .bagSlotPlusOne = 0};
        for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
            if (inventory.bags[slot].itemId == item.id) savedItem.bagSlotPlusOne = slot + 1;
        savedData.append(reinterpret_cast<const char *>(&savedItem), sizeof(savedItem));
    }
}

// --- messages

static void SendBag(GamePlayer & player, u32 slot) {
    const GameBag & bag = GameGetInventory(player).bags[slot];
    player.Send(BagMsg{
        .inventory = GAME_INVENTORY_ID, .slot = slot, .bag = bag.id, .item = bag.itemId, .size = bag.size});
}

bool GameIsItemActive(GamePlayer & player, const GameItem & item) {
    const GameItem * const mainHandItem = GameGetInventory(player).FindEquipped(EQUIP_MAIN_HAND, item.heroId);
    return item.equipSlot != EQUIP_OFF_HAND || !mainHandItem ||
           !(GameItemFlags(mainHandItem->def) & ITEM_TWO_HANDED);
}
GameOutfit GameGetOutfit(GamePlayer & player, u32 heroId) {
    GameOutfit outfit;
    const GameAgent * const agent = GameFindPlayerAgent(player);
    const bool hasFreeHands = heroId || !agent || !agent->bundleItemId;
    for (const GameItem & item : GameGetInventory(player).items)
        if (item.equipSlot < ITEM_EQUIP_SLOTS && item.heroId == heroId && GameIsItemActive(player, item) &&
            (hasFreeHands || item.equipSlot > EQUIP_OFF_HAND))
            outfit.push_back(item);
    return outfit;
}

static void SendItemSlot(GamePlayer & player, const GameItem & item) {
    if (item.equipSlot < ITEM_EQUIP_SLOTS) {
        // Heroes outside of the party send their equipment when they join.
        if (item.heroId && !GameGetHeroAgentId(player, item.heroId)) return;
        player.Send(ItemEquippedMsg{.inventory = item.heroId ? GAME_HERO_INVENTORY_BASE_ID + item.heroId
                                                             : GAME_INVENTORY_ID,
                                    .item = item.id,
                                    .slot = item.equipSlot,
                                    .isActive = GameIsItemActive(player, item)});
    } else if (item.bag < ITEM_BAGS) {
        player.Send(ItemPlacedMsg{
            .inventory = GAME_INVENTORY_ID, .item = item.id, .bagSlot = item.bag, .slot = item.slot});
    } else {
        player.Send(ItemRemovedFromSlotMsg{.item = item.id});
    }
}

// Includes all slots, to remove pieces that are no longer visible.
void GameSendOutfit(GamePlayer & viewer, u32 agentId, const GameOutfit & outfit) {
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const auto item = std::ranges::find(outfit, slot, &GameItem::equipSlot);
        const bool isVisible = item != outfit.end();
        if (isVisible && (item->heroId || !GameGetInventory(viewer).Find(item->id)))
            GameSendItem(viewer, *item);
        viewer.Send(CharEquippedMsg{.agent = agentId, .slot = slot, .item = isVisible ? item->id : 0});
    }
}
static void SendOwnOutfit(GamePlayer & viewer, GamePlayer & player, const GameAgent & agent) {
    GameOutfit outfit = GameGetOutfit(player);
    const u32 displayFlag = GameGetDisplayFlag(player.instance->key.map);
    std::erase_if(outfit, [&](const GameItem & item) {
        return !GameIsEquipmentShown(player, item.equipSlot, displayFlag);
    });
    GameSendOutfit(viewer, agent.id, outfit);
    GameSendBundle(viewer, agent);
}
void GameRefreshOutfit(GamePlayer & player, u32 heroId) {
    const u32 agentId = heroId ? GameGetHeroAgentId(player, heroId) : player.agentId;
    GameAgent * const agent = player.instance && agentId ? GameFindAgent(*player.instance, agentId) : nullptr;
    if (!agent) return;
    for (GamePlayer * viewer : player.instance->players)
        if (viewer->hasLoadedMap)
            heroId ? GameSendOutfit(*viewer, agentId, GameGetOutfit(player, heroId))
                   : SendOwnOutfit(*viewer, player, *agent);
    GameApplyEquipment(*player.instance, *agent, GameGetOutfit(player, heroId));
}

static void OnMapLoaded(GamePlayer & player) {
    GameInventory & inventory = GameLoadInventory(player);
    player.Send(InventoryMsg{.inventory = GAME_INVENTORY_ID, .isPlayer = 1, .gold = inventory.gold});
    for (const GameItem & item : inventory.items)
        if (!item.heroId) GameSendItem(player, item);
    for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
        if (inventory.bags[slot].size) SendBag(player, slot);
    for (const GameItem & item : inventory.items)
        if (item.equipSlot < ITEM_EQUIP_SLOTS ? !item.heroId : item.bag < ITEM_BAGS)
            SendItemSlot(player, item);
}

static void OnAgentSent(GamePlayer & viewer, const GameAgent & agent) {
    if (agent.player && agent.player->character) return SendOwnOutfit(viewer, *agent.player, agent);
    GameSendNpcOutfit(viewer, agent);
}

static void OnSave(GamePlayer & player) {
    if (!GameGetInventory(player).items.empty()) SaveInventory(player);
}

// --- notification of the player, and for the storage, of the account's other characters

template <class Visitor>
static void ForEachOwner(GamePlayer & player, u32 bag, Visitor visit) {
    visit(player);
    if (GameIsStorageBag(bag))
        for (GamePlayer * other : GameGetStorageSharers(player)) visit(*other);
}

void GameOnItemChanged(GamePlayer & player, const GameItem & item) {
    ForEachOwner(player, item.bag, [&](GamePlayer & owner) { GameSendItem(owner, item); });
    if (item.equipSlot < ITEM_EQUIP_SLOTS) GameRefreshOutfit(player, item.heroId);
    GameOnOfferChanged(player, item.id, OFFER_ITEM_CHANGED);
}

static void SetQuantity(GamePlayer & player, GameItem & item, u32 quantity) {
    item.quantity = quantity;
    ForEachOwner(player, item.bag, [&](GamePlayer & owner) {
        owner.Send(ItemQuantityMsg{.item = item.id, .quantity = quantity});
    });
    GameOnOfferChanged(player, item.id);
}

// --- slots

namespace {
// In a bag, or equipped. With the default values: a bag in use.
struct ItemSlot {
    u32 bag = GAME_NO_BAG;
    u32 slot = 0;
    u32 equipSlot = GAME_NOT_EQUIPPED;
    u32 heroId = 0;
};
}  // namespace

static ItemSlot GetItemSlot(const GameItem & item) {
    return {item.bag, item.slot, item.equipSlot, item.heroId};
}

static bool IsBagInUse(const GameInventory & inventory, u32 itemId) {
    return std::ranges::any_of(inventory.bags, [&](const GameBag & bag) { return bag.itemId == itemId; });
}

// PvP items cannot be shared with other characters.
static bool WouldLeaveOwner(const GameItem & item, u32 bag) { return item.isPvp && GameIsStorageBag(bag); }
// Each material has its own slot in the storage. One bag only takes equipment.
static bool IsAllowedInBag(const GameItem & item, u32 bag, u32 slot) {
    return bag == BAG_MATERIALS
               ? slot == GameItemElement(item.def)
               : bag != BAG_EQUIPMENT || ItemCliTypeGetEquipSlot(GameItemType(item.def)) < ITEM_EQUIP_SLOTS;
}
static bool FitsSlot(GamePlayer & player, const GameItem & item, const ItemSlot & newSlot) {
    const GameInventory & inventory = GameGetInventory(player);
    if (GameIsHeroArmour(item) || !CanPutIntoBag(player, newSlot.bag)) return false;
    if (WouldLeaveOwner(item, newSlot.bag)) return false;
    if (newSlot.equipSlot < ITEM_EQUIP_SLOTS)
        return newSlot.equipSlot == ItemCliTypeGetEquipSlot(GameItemType(item.def)) &&
               (!newSlot.heroId || newSlot.equipSlot <= EQUIP_OFF_HAND);
    return newSlot.bag < ITEM_BAGS && newSlot.slot < inventory.bags[newSlot.bag].size &&
           IsAllowedInBag(item, newSlot.bag, newSlot.slot);
}
static bool CanMoveToSlot(GamePlayer & player, const GameItem & item, const ItemSlot & newSlot) {
    return !IsBagInUse(GameGetInventory(player), item.id) && FitsSlot(player, item, newSlot);
}

static void SetItemSlot(GamePlayer & player, GameItem & item, const ItemSlot & newSlot) {
    GameInventory & inventory = GameGetInventory(player);
    std::list<GameItem> &oldList = inventory.GetItemList(item.bag),
                        &newList = inventory.GetItemList(newSlot.bag);
    if (&oldList != &newList)
        newList.splice(newList.end(), oldList, std::ranges::find(oldList, item.id, &GameItem::id));
    item.bag = newSlot.bag;
    item.slot = newSlot.slot;
    item.equipSlot = newSlot.equipSlot;
    item.heroId = newSlot.heroId;
}

static void SendItemMove(GamePlayer & player, const GameItem & item, const ItemSlot & oldSlot) {
    const u32 storageBag = GameIsStorageBag(oldSlot.bag) ? oldSlot.bag : item.bag;
    ForEachOwner(player, storageBag, [&](GamePlayer & owner) {
        if (&owner != &player && !GameIsStorageBag(item.bag))
            return owner.Send(ItemRemovedMsg{.item = item.id});
        if (&owner != &player && !GameIsStorageBag(oldSlot.bag)) GameSendItem(owner, item);
        SendItemSlot(owner, item);
    });
}

static void OnEquipmentChanged(GamePlayer & player, const ItemSlot & changedSlot) {
    if (changedSlot.equipSlot == GAME_NOT_EQUIPPED) return;
    const GameItem * const offHandItem =
        GameGetInventory(player).FindEquipped(EQUIP_OFF_HAND, changedSlot.heroId);
    if (offHandItem && changedSlot.equipSlot == EQUIP_MAIN_HAND)
        SendItemSlot(player, *offHandItem);  // a second hand may be free now
    GameRefreshOutfit(player, changedSlot.heroId);
}

// Armour can add health, so players could heal themselves by changing it in combat.
static bool IsArmourSlot(const ItemSlot & newSlot) {
    return newSlot.equipSlot > EQUIP_OFF_HAND && newSlot.equipSlot < EQUIP_COSTUME && !newSlot.heroId;
}

// Moves the item, and an item that is already there to the old slot. Returns false, without any change, if that is
// impossible.
static bool MoveOrSwap(GamePlayer & player, GameItem & item, const ItemSlot & newSlot) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const other = newSlot.equipSlot < ITEM_EQUIP_SLOTS
                                 ? inventory.FindEquipped(newSlot.equipSlot, newSlot.heroId)
                                 : inventory.FindAt(newSlot.bag, newSlot.slot);
    const ItemSlot oldSlot = GetItemSlot(item);
    if (WouldLeaveOwner(item, newSlot.bag) || (other && WouldLeaveOwner(*other, oldSlot.bag))) {
        GameSendRefusal(player, REFUSED_PVP_ITEM);
        return false;
    }
    if (other == &item || !CanMoveToSlot(player, item, newSlot)) return false;
    if (other && !CanMoveToSlot(player, *other, oldSlot)) {
        GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
        return false;
    }
    if ((IsArmourSlot(newSlot) || IsArmourSlot(oldSlot)) && GameIsInCombat(player)) {
        GameSendRefusal(player, REFUSED_IN_COMBAT);
        return false;
    }
    SetItemSlot(player, item, newSlot);
    if (other) {
        SetItemSlot(player, *other, oldSlot);
        ForEachOwner(player, newSlot.bag,
                     [&](GamePlayer & owner) { owner.Send(ItemRemovedFromSlotMsg{.item = other->id}); });
    }
    SendItemMove(player, item, oldSlot);
    if (other) SendItemMove(player, *other, newSlot);
    for (const ItemSlot & changedSlot : {oldSlot, newSlot}) OnEquipmentChanged(player, changedSlot);
    for (const GameItem * movedItem : {&item, other})
        if (movedItem) GameOnOfferChanged(player, movedItem->id);
    return true;
}

// --- adding and removing items

static bool CanMerge(const GameItem & a, const GameItem & b) {
    return &a != &b && a.def == b.def && a.color == b.color && GameItemFlags(a.def) & ITEM_STACKABLE;
}

// Returns true if the complete quantity fits onto the target stack.
static bool TryMergeStacks(GamePlayer & player, u32 sourceId, GameItem & target, u32 quantity) {
    const u32 movedQuantity = std::min(quantity, MAX_ITEM_STACK - std::min(MAX_ITEM_STACK, target.quantity));
    if (!movedQuantity) return false;
    SetQuantity(player, target, target.quantity + movedQuantity);
    GameRemoveItem(player, sourceId, movedQuantity);
    return movedQuantity == quantity;
}

// At the player's request.
static void MergeOrRefuse(GamePlayer & player, u32 sourceId, GameItem & target, u32 quantity) {
    if (target.quantity >= MAX_ITEM_STACK) return GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
    TryMergeStacks(player, sourceId, target, quantity);
}

GameItem * GameFindStackWithSpace(std::list<GameItem> & items, const GameItem & item) {
    return FindItemIf(items, [&](const GameItem & other) {
        return ItemCliBagSlotIsCarried(other.bag) && CanMerge(item, other) &&
               other.quantity + item.quantity <= MAX_ITEM_STACK;
    });
}
u32 GameFindBagWithSpace(const GameInventory & inventory, const GameItem & item) {
    for (u32 bag = BAG_BACKPACK; ItemCliBagSlotIsCarried(bag); ++bag)
        if (const u32 slot = inventory.FindFreeSlot(bag);
            slot != ITEM_ANY_SLOT && IsAllowedInBag(item, bag, slot))
            return bag;
    return GAME_NO_BAG;
}
bool GameHasBagSpace(GamePlayer & player, const GameItem & item, const GameItem * removedItem) {
    const bool freesSlot = removedItem && ItemCliBagSlotIsCarried(removedItem->bag) &&
                           IsAllowedInBag(item, removedItem->bag, removedItem->slot);
    return freesSlot || GameFindStackWithSpace(GameGetInventory(player).items, item) ||
           GameFindBagWithSpace(GameGetInventory(player), item) < ITEM_BAGS;
}

static GameItem & AddItem(GamePlayer & player, GameItem item, const ItemSlot & newSlot) {
    item.id = GameNewItemId();
    item.bag = GAME_NO_BAG;
    GameItem & newItem = GameGetInventory(player).items.emplace_back(item);
    SetItemSlot(player, newItem, newSlot);
    ForEachOwner(player, newSlot.bag, [&](GamePlayer & owner) {
        GameSendItem(owner, newItem);
        SendItemSlot(owner, newItem);
    });
    return newItem;
}
GameItem & GameAddItemAt(GamePlayer & player, GameItem item, u32 bag, u32 slot) {
    return AddItem(player, item, {.bag = bag, .slot = slot});
}

GameItem * GameGiveItem(GamePlayer & player, GameItem item) {
    GameInventory & inventory = GameGetInventory(player);
    if (GameItem * stack = GameFindStackWithSpace(inventory.items, item)) {
        SetQuantity(player, *stack, stack->quantity + item.quantity);
        return stack;
    }
    const u32 bag = GameFindBagWithSpace(inventory, item);
    return bag < ITEM_BAGS ? &GameAddItemAt(player, item, bag, inventory.FindFreeSlot(bag)) : nullptr;
}

void GameRemoveItem(GamePlayer & player, u32 itemId, u32 quantity) {
    GameItem * const item = GameGetInventory(player).Find(itemId);
    if (!item) return;
    if (quantity < item->quantity) return SetQuantity(player, *item, item->quantity - quantity);
    const ItemSlot oldSlot = GetItemSlot(*item);
    GameGetInventory(player).GetItemList(oldSlot.bag).remove_if([&](const GameItem & candidate) {
        return candidate.id == itemId;
    });
    ForEachOwner(player, oldSlot.bag,
                 [&](GamePlayer & owner) { owner.Send(ItemRemovedMsg{.item = itemId}); });
    OnEquipmentChanged(player, oldSlot);
    GameOnOfferChanged(player, itemId);
}

void GameSetGold(GamePlayer & player, u32 gold) {
    GameGetInventory(player).gold = gold;
    player.Send(InventoryGoldMsg{.inventory = GAME_INVENTORY_ID, .gold = gold});
}

// Save data of a character.
static constexpr char SAVE_KEY_PENDING_ITEMS[] = "left things", SAVE_KEY_PENDING_GOLD[] = "left gold";

void GameAddPendingItem(GameCharacter & character, const GameItem & item) {
    const GameSavedItem savedItem = GameToSavedItem(item);
    character.saveData[SAVE_KEY_PENDING_ITEMS].append(reinterpret_cast<const char *>(&savedItem),
                                                      sizeof(savedItem));
}
void GameAddPendingGold(GameCharacter & character, u32 gold) {
    character.saveData[SAVE_KEY_PENDING_GOLD] =
        std::to_string(GameGetSavedNumber(character.saveData, SAVE_KEY_PENDING_GOLD) + gold);
}
void GameGivePendingItems(GamePlayer & player) {
    GameCharacter & character = *player.character;
    if (const u32 gold = GameGetSavedNumber(character.saveData, SAVE_KEY_PENDING_GOLD))
        GameSetGold(player, GameGetInventory(player).gold + gold);
    character.saveData.erase(SAVE_KEY_PENDING_GOLD);
    const std::string pendingItems = std::exchange(character.saveData[SAVE_KEY_PENDING_ITEMS], "");
    for (usize offset = 0; offset + sizeof(GameSavedItem) <= pendingItems.size();
         offset += sizeof(GameSavedItem)) {
        const GameItem item = GameFromSavedItem(MemLoad<GameSavedItem>(pendingItems.data() + offset));
        if (!GameGiveItem(player, item)) GameAddPendingItem(character, item);
    }
    if (!character.saveData[SAVE_KEY_PENDING_ITEMS].empty())
        GameSendSystemText(
            player, "Your bags are full. You will receive your remaining items the next time you travel.");
}

bool GameEquip(GamePlayer & player, u32 itemId, u32 heroId) {
    GameItem * const item = GameFindItem(player, itemId);
    const u32 slot = item ? ItemCliTypeGetEquipSlot(GameItemType(item->def)) : ITEM_EQUIP_SLOTS;
    return slot < ITEM_EQUIP_SLOTS && MoveOrSwap(player, *item, {.equipSlot = slot, .heroId = heroId});
}

bool GameEquipNewItem(GamePlayer & player, const GameItem & item, u32 heroId) {
    const ItemSlot newSlot = {.equipSlot = ItemCliTypeGetEquipSlot(GameItemType(item.def)), .heroId = heroId};
    if (!FitsSlot(player, item, newSlot)) return false;
    if (IsArmourSlot(newSlot) && GameIsInCombat(player)) {
        GameSendRefusal(player, REFUSED_IN_COMBAT);
        return false;
    }
    if (GameItem * const previous = GameGetInventory(player).FindEquipped(newSlot.equipSlot, heroId)) {
        SetItemSlot(player, *previous, {});  // without an update of the appearance in between
        GameRemoveItem(player, previous->id, previous->quantity);
    }
    AddItem(player, item, newSlot);
    OnEquipmentChanged(player, newSlot);
    return true;
}

static bool UnequipIntoBag(GamePlayer & player, u32 heroId, u32 equipSlot, u32 bag, u32 slot) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const item =
        equipSlot < ITEM_EQUIP_SLOTS ? inventory.FindEquipped(equipSlot, heroId) : nullptr;
    if (!item || bag >= ITEM_BAGS) return false;
    if (slot == ITEM_ANY_SLOT || inventory.FindAt(bag, slot)) slot = inventory.FindFreeSlot(bag);
    if (slot == ITEM_ANY_SLOT) {
        GameSendRefusal(player, REFUSED_BAGS_FULL);
        return false;
    }
    return MoveOrSwap(player, *item, {.bag = bag, .slot = slot});
}
bool GameUnequip(GamePlayer & player, u32 slot, u32 heroId) {
    GameInventory & inventory = GameGetInventory(player);
    const GameItem * const item = inventory.FindEquipped(slot, heroId);
    const u32 bag = item ? GameFindBagWithSpace(inventory, *item) : GAME_NO_BAG;
    return UnequipIntoBag(player, heroId, slot, bag < ITEM_BAGS ? bag : u32{BAG_BACKPACK}, ITEM_ANY_SLOT);
}

// --- requests

static u32 ChooseBagSlot(GameInventory & inventory, const GameItem & item, u32 bag, u32 slot) {
    return bag == BAG_MATERIALS    ? GameItemElement(item.def)
           : slot == ITEM_ANY_SLOT ? inventory.FindFreeSlot(bag)
                                   : slot;
}

static void OnMoveItem(GamePlayer & player, const ItemMoveTo & request) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const item = GameFindItem(player, request.item);
    const u32 bag = inventory.FindBagSlot(request.bag);
    if (!item || bag >= ITEM_BAGS || !CanPutIntoBag(player, bag) || IsBagInUse(inventory, request.item))
        return;
    if (request.slot == ITEM_ANY_SLOT)
        for (GameItem & other : inventory.GetItemList(bag))
            if (other.bag == bag && CanMerge(*item, other) &&
                TryMergeStacks(player, item->id, other, item->quantity))
                return;
    const u32 slot = ChooseBagSlot(inventory, *item, bag, request.slot);
    if (slot == ITEM_ANY_SLOT || !IsAllowedInBag(*item, bag, slot))
        return GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
    GameItem * const other = inventory.FindAt(bag, slot);
    if (other && CanMerge(*item, *other))
        MergeOrRefuse(player, item->id, *other, item->quantity);
    else if (!other || item->equipSlot == GAME_NOT_EQUIPPED)  // equipped items are only moved into free slots
        MoveOrSwap(player, *item, {.bag = bag, .slot = slot});
}

void GameMoveItem(GamePlayer & player, u32 itemId, u32 bagId, u32 slot) {
    OnMoveItem(player, {.item = itemId, .bag = bagId, .slot = slot});
}

static void OnSplitStack(GamePlayer & player, const ItemSplit & request) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const item = GameFindItem(player, request.item);
    const u32 bag = inventory.FindBagSlot(request.bag);
    if (!item || item->bag == GAME_NO_BAG || bag >= ITEM_BAGS || !request.quantity ||
        request.quantity > item->quantity)
        return;
    const u32 slot = ChooseBagSlot(inventory, *item, bag, request.slot);
    GameItem * const other = inventory.FindAt(bag, slot);
    if (slot == ITEM_ANY_SLOT || !CanMoveToSlot(player, *item, {.bag = bag, .slot = slot}) ||
        (other && !CanMerge(*item, *other)))
        return GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
    if (other) return MergeOrRefuse(player, item->id, *other, request.quantity);
    GameItem splitItem = *item;
    splitItem.quantity = request.quantity;
    GameRemoveItem(player, item->id, request.quantity);
    GameAddItemAt(player, splitItem, bag, slot);
}

static void OnEquip(GamePlayer & player, const CharEquip & request) { GameEquip(player, request.item); }
static void OnUnequip(GamePlayer & player, const CharUnequip & request) {
    UnequipIntoBag(player, 0, request.equipSlot, GameGetInventory(player).FindBagSlot(request.bag),
                   request.slot);
}
static void OnHeroEquip(GamePlayer & player, const CharHeroEquip & request) {
    if (const GameCharRef charRef = GameGetCharRef(player, request.agent); charRef.kind == GameCharRef::HERO)
        GameEquip(player, request.item, charRef.heroId);
}
static void OnHeroUnequip(GamePlayer & player, const CharHeroUnequip & request) {
    if (const GameCharRef charRef = GameGetCharRef(player, request.agent); charRef.kind == GameCharRef::HERO)
        UnequipIntoBag(player, charRef.heroId, request.equipSlot,
                       GameGetInventory(player).FindBagSlot(request.bag), request.slot);
}

static void OnDestroyItem(GamePlayer & player, const ItemDestroy & request) {
    const GameItem * const item = GameFindItem(player, request.item);
    if (item && GamePrepareItemRemoval(player, *item)) GameRemoveItem(player, request.item, item->quantity);
}

static void OnUseItem(GamePlayer & player, const ItemUse & request) {  // food, drink, scrolls and books
    const GameItem * const item = GameFindItem(player, request.item);
    GameAgent * const agent = GameFindPlayerAgent(player);
    if (!item) return;
    if (item->def == GAME_ITEM_TOME) return GameOpenTome(player, item->id);
    if (GameItemBook(item->def) != GAME_NO_BOOK) return player.Send(BookOpenedMsg{.item = request.item});
    if (GameItemType(item->def) != ITEM_TYPE_USABLE && GameItemType(item->def) != ITEM_TYPE_SCROLL) return;
    if (agent && agent->IsDead()) return GameSendRefusal(player, REFUSED_DEAD);
    const auto modifiers = GameItemModifiers(item->def);
    if (agent && agent->health >= 1 &&
        std::ranges::count(modifiers, ITEM_MODIFIER_HEALS, &ItemModifier::kind))
        return GameSendRefusal(player, REFUSED_FULL_HEALTH);
    for (const ItemModifier & modifier : modifiers)
        if (agent && modifier.kind == ITEM_MODIFIER_HEALS)
            GameDamageOrHeal(*player.instance, *agent,
                             -static_cast<f32>(modifier.value) / static_cast<f32>(agent->maxHealth),
                             agent->id);
    GameRemoveItem(player, request.item, 1);
}

// --- bags

static u32 GetBagSize(u32 def) {
    return def == GAME_ITEM_BACKPACK ? 20 : def == GAME_ITEM_BELT_POUCH ? 5 : 10;
}

static void OnEquipBag(GamePlayer & player, const ItemEquipBag & request) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const item = GameFindItem(player, request.item);
    u32 slot = request.slot;
    if (slot == ITEM_ANY_SLOT)
        for (slot = BAG_BELT_POUCH; slot <= BAG_EQUIPMENT && inventory.bags[slot].size;) ++slot;
    if (!item || GameItemType(item->def) != ITEM_TYPE_BAG || IsBagInUse(inventory, request.item)) return;
    if (slot > BAG_EQUIPMENT) return GameSendRefusal(player, REFUSED_NO_BAG_SLOT);
    if (inventory.bags[slot].size) return;
    const ItemSlot oldSlot = GetItemSlot(*item);
    SetItemSlot(player, *item, {});
    SendItemMove(player, *item, oldSlot);
    inventory.AddBag(slot, GetBagSize(item->def), item->id);
    SendBag(player, slot);
    GameOnOfferChanged(player, item->id);
}

static void OnMoveBag(GamePlayer & player, const ItemMoveBag & request) {
    GameInventory & inventory = GameGetInventory(player);
    if (request.fromSlot == request.toSlot || request.fromSlot > BAG_EQUIPMENT ||
        request.toSlot > BAG_EQUIPMENT || !inventory.bags[request.fromSlot].size)
        return;
    const auto isMoved = [&](const GameItem & item) {
        return item.bag == request.fromSlot || item.bag == request.toSlot;
    };
    const auto getOtherBag = [&](const GameItem & item) {
        return request.fromSlot + request.toSlot - item.bag;
    };
    for (const GameItem & item : inventory.items)
        if (isMoved(item) && !IsAllowedInBag(item, getOtherBag(item), item.slot))
            return GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
    std::swap(inventory.bags[request.fromSlot], inventory.bags[request.toSlot]);
    for (GameItem & item : inventory.items)
        if (isMoved(item)) item.bag = getOtherBag(item);
    player.Send(
        BagSwappedMsg{.inventory = GAME_INVENTORY_ID, .slot = request.fromSlot, .otherSlot = request.toSlot});
}

// Removes an empty bag from its bag slot. Returns false if it has items, or is the backpack.
static bool TryRemoveEmptyBag(GamePlayer & player, u32 itemId) {
    GameInventory & inventory = GameGetInventory(player);
    u32 slot = 0;
    while (inventory.bags[slot].itemId != itemId) ++slot;
    if (!slot || inventory.Find(itemId)->def == GAME_ITEM_BACKPACK ||
        std::ranges::count(inventory.items, slot, &GameItem::bag))
        return false;
    inventory.bags[slot] = {};
    player.Send(BagRemovedMsg{.inventory = GAME_INVENTORY_ID, .slot = slot});
    return true;
}
bool GamePrepareItemRemoval(GamePlayer & player, const GameItem & item) {
    return !GameIsHeroArmour(item) &&
           (!IsBagInUse(GameGetInventory(player), item.id) || TryRemoveEmptyBag(player, item.id));
}

static void OnMoveBagAsItem(GamePlayer & player, const ItemMoveBagAsItem & request) {
    GameInventory & inventory = GameGetInventory(player);
    GameItem * const item = inventory.Find(request.item);
    const u32 bag = inventory.FindBagSlot(request.bag);
    u32 slot = request.slot;
    if (!item || !IsBagInUse(inventory, request.item) || bag >= ITEM_BAGS ||
        inventory.bags[bag].itemId == request.item)
        return;
    if (slot == ITEM_ANY_SLOT) slot = inventory.FindFreeSlot(bag);
    const ItemSlot newSlot = {.bag = bag, .slot = slot};
    if (slot == ITEM_ANY_SLOT || inventory.FindAt(bag, slot) || !FitsSlot(player, *item, newSlot))
        return GameSendRefusal(player, REFUSED_DOES_NOT_FIT);
    if (TryRemoveEmptyBag(player, request.item)) MoveOrSwap(player, *item, newSlot);
}

// Moves items from the auxiliary bag into the others, as far as there is room.
static void OnAcceptAll(GamePlayer & player, const ItemAcceptAll & request) {
    GameInventory & inventory = GameGetInventory(player);
    std::vector<u32> waitingIds;
    if (inventory.FindBagSlot(request.bag) != BAG_AUXILIARY) return;
    for (const GameItem & item : inventory.items)
        if (item.bag == BAG_AUXILIARY) waitingIds.push_back(item.id);
    for (const u32 itemId : waitingIds)
        for (u32 bag = 0; bag < BAG_EQUIPMENT; ++bag)
            if (const GameItem * const item = inventory.Find(itemId); item && item->bag == BAG_AUXILIARY)
                OnMoveItem(player, {.item = itemId, .bag = inventory.bags[bag].id, .slot = ITEM_ANY_SLOT});
}

// Not supported: no kit in the sandbox sends this request.
static void OnApply(GamePlayer &, const ItemApply &) {}

static const GameHandler HANDLERS[] = {
    GameHandles<OnApply>(),       GameHandles<OnMoveItem>(),  GameHandles<OnSplitStack>(),
    GameHandles<OnEquip>(),       GameHandles<OnUnequip>(),   GameHandles<OnUseItem>(),
    GameHandles<OnEquipBag>(),    GameHandles<OnMoveBag>(),   GameHandles<OnMoveBagAsItem>(),
    GameHandles<OnDestroyItem>(), GameHandles<OnAcceptAll>(), GameHandles<OnHeroEquip>(),
    GameHandles<OnHeroUnequip>()};
const PeerTopic PEER_ITCLIINV = {
    .handlers = HANDLERS, .onMapLoaded = OnMapLoaded, .onAgentSent = OnAgentSent, .onSave = OnSave};
