#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <array>
#include <iterator>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {

struct Bag {
    u32 id = 0;  // 0: no bag
    u32 item = 0;
    std::vector<u32> items;
};
struct EquippedItem {
    u32 item = 0;
    bool isActive = false;
};
struct Inventory {
    Bag bags[ITEM_BAGS];
    EquippedItem equipped[ITEM_EQUIP_SLOTS];
    u32 gold = 0;
};
struct Location {  // of an item
    u32 inventory;
    u32 bagSlot = ITEM_BAGS;
    u32 slot = 0;
    u32 equipSlot = ITEM_EQUIP_SLOTS;
};
struct Inventories {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;
    static constexpr usize MAX_INVENTORIES = 64;
    std::unordered_map<u32, Inventory> inventories;
    std::unordered_map<u32, Location> locations;
    u32 playerInventory = 0;
};

Inventories & State() { return TopicState<Inventories>(); }

Inventory * FindInventory(u32 inventory) {
    const auto found = State().inventories.find(inventory);
    return found == State().inventories.end() ? nullptr : &found->second;
}
Bag * FindBag(u32 inventory, u32 slot) {
    Inventory * const bagOwner = FindInventory(inventory);
    return bagOwner && slot < ITEM_BAGS && bagOwner->bags[slot].id ? &bagOwner->bags[slot] : nullptr;
}
const Bag & GetOwnBag(u32 slot) {
    static const Bag NO_BAG;
    const Bag * const bag = FindBag(State().playerInventory, slot);
    return bag ? *bag : NO_BAG;
}

// Updates the state first, then notifies the windows.
void RemoveFromSlot(u32 item) {
    const auto found = State().locations.find(item);
    if (found == State().locations.end()) return;
    const Location location = found->second;
    State().locations.erase(found);
    if (location.equipSlot < ITEM_EQUIP_SLOTS) {
        if (Inventory * inventory = FindInventory(location.inventory))
            inventory->equipped[location.equipSlot] = {};
        FrameBroadcast(ItemUnequipped{location.inventory, item, location.equipSlot});
        return;
    }
    if (Bag * bag = FindBag(location.inventory, location.bagSlot); bag && location.slot < bag->items.size())
        bag->items[location.slot] = 0;
    FrameBroadcast(ItemRemoved{location.inventory, item, location.bagSlot, location.slot});
}

}  // namespace

void ItemCliRemoveFromSlot(u32 item) { RemoveFromSlot(item); }

// --- inventories and bags ---

static void OnInventory(const InventoryMsg & message) {
    Inventories & state = State();
    if (!TOPIC_CHECK(message.inventory && (state.inventories.size() < Inventories::MAX_INVENTORIES ||
                                           FindInventory(message.inventory))))
        return;
    Inventory & inventory = state.inventories[message.inventory];
    inventory.gold = message.gold;
    if (message.isPlayer) state.playerInventory = message.inventory;
    if (!message.isPlayer)  // a hero's equipped items are sent next
        for (const EquippedItem & equippedItem : std::to_array(inventory.equipped))
            if (equippedItem.item) RemoveFromSlot(equippedItem.item);
    FrameBroadcast(GoldChanged{message.inventory, message.gold});
}

static void RemoveBag(u32 inventory, u32 slot) {  // including its items
    Bag & bag = *FindBag(inventory, slot);
    for (const u32 item : bag.items) State().locations.erase(item);
    bag = {};
    FrameBroadcast(BagRemoved{inventory, slot});
}

static void OnBag(const BagMsg & message) {
    if (!TOPIC_CHECK(FindInventory(message.inventory) && message.slot < ITEM_BAGS && message.bag &&
                     message.size))
        return;
    const Bag * const previousBag = FindBag(message.inventory, message.slot);
    const bool isSameBag = previousBag && previousBag->id == message.bag;
    if (previousBag && !isSameBag) RemoveBag(message.inventory, message.slot);
    Bag & bag = FindInventory(message.inventory)->bags[message.slot];
    for (usize i = message.size; i < bag.items.size(); ++i) State().locations.erase(bag.items[i]);
    bag.id = message.bag;
    bag.item = message.item;
    bag.items.resize(message.size);
    if (isSameBag)
        FrameBroadcast(BagResized{message.inventory, message.slot, message.size});
    else
        FrameBroadcast(BagPlaced{message.inventory, message.slot, message.item});
}

static void OnBagRemoved(const BagRemovedMsg & message) {
    if (TOPIC_CHECK(FindBag(message.inventory, message.slot))) RemoveBag(message.inventory, message.slot);
}

static void OnBagsSwapped(const BagSwappedMsg & message) {
    Inventory * const inventory = FindInventory(message.inventory);
    const u32 slots[] = {message.slot, message.otherSlot};
    if (!TOPIC_CHECK(inventory && slots[0] < ITEM_BAGS && slots[1] < ITEM_BAGS && slots[0] != slots[1]))
        return;
    std::swap(inventory->bags[slots[0]], inventory->bags[slots[1]]);
    for (const u32 slot : slots)
        for (const u32 item : inventory->bags[slot].items)
            if (item) State().locations[item].bagSlot = slot;
    FrameBroadcast(BagsSwapped{message.inventory, message.slot, message.otherSlot});
}

// --- items ---

static void OnPlaced(const ItemPlacedMsg & message) {
    const auto isSlotValid = [&] {
        const Bag * const bag = FindBag(message.inventory, message.bagSlot);
        return bag && message.slot < bag->items.size();
    };
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && isSlotValid())) return;
    RemoveFromSlot(message.item);
    // Listeners of RemoveFromSlot's events may change the bags, so the slot is checked again after each call.
    if (!isSlotValid()) return;
    if (const u32 replacedItem = FindBag(message.inventory, message.bagSlot)->items[message.slot])
        RemoveFromSlot(replacedItem);
    if (!isSlotValid()) return;
    FindBag(message.inventory, message.bagSlot)->items[message.slot] = message.item;
    State().locations[message.item] = {message.inventory, message.bagSlot, message.slot};
    FrameBroadcast(ItemPlaced{message.inventory, message.item, message.bagSlot, message.slot});
}

static void OnEquipped(const ItemEquippedMsg & message) {
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && FindInventory(message.inventory) &&
                     message.slot < ITEM_EQUIP_SLOTS))
        return;
    RemoveFromSlot(message.item);
    if (const Inventory * inventory = FindInventory(message.inventory);
        inventory && inventory->equipped[message.slot].item)
        RemoveFromSlot(inventory->equipped[message.slot].item);
    Inventory * const inventory = FindInventory(message.inventory);
    if (!inventory) return;
    inventory->equipped[message.slot] = {message.item, message.isActive != 0};
    State().locations[message.item] = {.inventory = message.inventory, .equipSlot = message.slot};
    FrameBroadcast(ItemEquipped{message.inventory, message.item, message.slot, message.isActive != 0});
}

static void OnRemovedFromSlot(const ItemRemovedFromSlotMsg & message) {
    if (TOPIC_CHECK(State().locations.contains(message.item))) RemoveFromSlot(message.item);
}

static void OnGold(const InventoryGoldMsg & message) {
    Inventory * const inventory = FindInventory(message.inventory);
    if (!TOPIC_CHECK(inventory)) return;
    inventory->gold = message.gold;
    FrameBroadcast(GoldChanged{message.inventory, message.gold});
}

static constexpr MsgDef SENT[] = {
    MsgSent<ItemMovePage>(), MsgSent<ItemDestroy>(),       MsgSent<ItemEquipBag>(), MsgSent<ItemApply>(),
    MsgSent<ItemMoveTo>(),   MsgSent<ItemAcceptAll>(),     MsgSent<ItemMoveBag>(),  MsgSent<ItemSplit>(),
    MsgSent<ItemUse>(),      MsgSent<ItemMoveBagAsItem>(), MsgSent<CharEquip>(),    MsgSent<CharHeroEquip>(),
    MsgSent<CharUnequip>(),  MsgSent<CharHeroUnequip>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnInventory>(),       MsgReceived<OnBag>(),
                                      MsgReceived<OnBagRemoved>(),      MsgReceived<OnBagsSwapped>(),
                                      MsgReceived<OnPlaced>(),          MsgReceived<OnEquipped>(),
                                      MsgReceived<OnRemovedFromSlot>(), MsgReceived<OnGold>()};
const TopicMessages ITCLIINV_MESSAGES = {SENT, RECEIVED};

// --- queries ---

u32 ItemCliInventoryGetPlayer() { return State().playerInventory; }
u32 ItemCliInventoryGetEquipped(u32 inventory, u32 slot, bool * isActive) {
    const Inventory * const owner = FindInventory(inventory);
    const EquippedItem equipped = owner && slot < ITEM_EQUIP_SLOTS ? owner->equipped[slot] : EquippedItem{};
    if (isActive) *isActive = equipped.isActive;
    return equipped.item;
}

static const Location * FindLocation(u32 item) {
    const auto found = State().locations.find(item);
    return found == State().locations.end() ? nullptr : &found->second;
}
u32 ItemCliGetInventoryId(u32 item) { return FindLocation(item) ? FindLocation(item)->inventory : 0; }
u32 ItemCliGetEquippedSlot(u32 item) {
    return FindLocation(item) ? FindLocation(item)->equipSlot : u32{ITEM_EQUIP_SLOTS};
}
bool ItemCliIsInBag(u32 item) { return FindLocation(item) && FindLocation(item)->bagSlot < ITEM_BAGS; }

std::vector<u32> ItemCliInventoryListItems(u32 inventory, u32 maxCount) {
    std::vector<u32> items;
    for (u32 slot = BAG_BACKPACK; slot <= BAG_EQUIPMENT; ++slot)
        if (const Bag * const bag = FindBag(inventory, slot))
            std::ranges::copy_if(bag->items, std::back_inserter(items), [](u32 item) { return item != 0; });
    if (items.size() > maxCount) items.resize(maxCount);
    return items;
}

static constexpr u32 NO_LIMIT = ~0u;

u32 ItemCliFindNextItemOfDef(u32 def, u32 previousItem) {
    const std::vector<u32> items = ItemCliInventoryListItems(State().playerInventory, NO_LIMIT);
    const auto start = previousItem ? std::ranges::find(items, previousItem) : items.begin();
    const auto next = std::find_if(start + (previousItem && start != items.end()), items.end(),
                                   [=](u32 item) { return ItemCliGetItemDef(item) == def; });
    return next == items.end() ? 0 : *next;
}

u32 ItemCliGetGold() {
    const Inventory * const inventory = FindInventory(State().playerInventory);
    return inventory ? inventory->gold : 0;
}

std::span<const u32> ItemCliGetBagItems(u32 bag) { return GetOwnBag(bag).items; }
u32 ItemCliGetBagItemCount(u32 bag) {
    const auto items = ItemCliGetBagItems(bag);
    return static_cast<u32>(items.size() - static_cast<usize>(std::ranges::count(items, 0u)));
}
u32 ItemCliGetBagSize(u32 bag) { return static_cast<u32>(GetOwnBag(bag).items.size()); }
u32 ItemCliGetBagId(u32 bag) { return GetOwnBag(bag).id; }
u32 ItemCliGetBagContainer(u32 bag) { return GetOwnBag(bag).item; }
bool ItemCliBagSlotHolds(u32 bag) { return GetOwnBag(bag).id != 0; }
u32 ItemCliBagItemGetBag(u32 item, u32 * count) {
    for (u32 bag = 0; item && bag < ITEM_BAGS; ++bag) {
        if (GetOwnBag(bag).item != item) continue;
        if (count) *count = ItemCliGetBagItemCount(bag);
        return bag;
    }
    if (count) *count = 0;
    return ITEM_BAGS;
}

// --- requests ---

static bool IsInSlot(u32 item, u32 bag, u32 slot) {
    const Location * const location = FindLocation(item);
    return location && location->equipSlot == ITEM_EQUIP_SLOTS &&
           location->inventory == State().playerInventory && location->bagSlot == bag &&
           location->slot == slot;
}

bool ItemCliMoveItem(u32 item, u32 page, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId && TopicSend(ItemMovePage{.item = item, .page = page, .bag = bagId, .slot = slot});
}
bool ItemCliMoveToBag(u32 item, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId && !IsInSlot(item, bag, slot) &&
           TopicSend(ItemMoveTo{.item = item, .bag = bagId, .slot = slot});
}
bool ItemCliSplitToBag(u32 item, u32 quantity, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId && quantity && quantity <= ItemCliGetQuantity(item) && !IsInSlot(item, bag, slot) &&
           TopicSend(ItemSplit{.item = item, .quantity = quantity, .bag = bagId, .slot = slot});
}
bool ItemCliMoveBag(u32 from, u32 to) { return TopicSend(ItemMoveBag{.fromSlot = from, .toSlot = to}); }
bool ItemCliMoveBagItem(u32 item, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId && TopicSend(ItemMoveBagAsItem{.item = item, .bag = bagId, .slot = slot});
}
bool ItemCliEquipBag(u32 item, u32 slot) {
    return ItemCliGetData(item).type == ITEM_TYPE_BAG && TopicSend(ItemEquipBag{.item = item, .slot = slot});
}
bool ItemCliAcceptAuxItems() {
    const u32 bagId = ItemCliGetBagId(BAG_AUXILIARY);
    return bagId && TopicSend(ItemAcceptAll{.bag = bagId});
}
bool ItemCliDestroyItem(u32 item) { return ItemCliValidate(item) && TopicSend(ItemDestroy{.item = item}); }
bool ItemCliApplyItem(u32 item, u32 target) { return TopicSend(ItemApply{.item = item, .target = target}); }
bool ItemCliUseItem(u32 item) { return ItemCliValidate(item) && TopicSend(ItemUse{.item = item}); }
bool CharCliEquipItem(u32 item) { return ItemCliValidate(item) && TopicSend(CharEquip{.item = item}); }
bool CharCliUnequipItem(u32 equipSlot, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId && TopicSend(CharUnequip{.equipSlot = equipSlot, .bag = bagId, .slot = slot});
}
bool CharCliHeroEquipItem(u32 agent, u32 item) {
    return TopicSend(CharHeroEquip{.agent = agent, .item = item});
}
bool CharCliHeroUnequipItem(u32 agent, u32 equipSlot, u32 bag, u32 slot) {
    const u32 bagId = ItemCliGetBagId(bag);
    return bagId &&
           TopicSend(CharHeroUnequip{.agent = agent, .equipSlot = equipSlot, .bag = bagId, .slot = slot});
}
