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
    u32 id = 0;  // 0: there is none
    u32 item = 0;
    std::vector<u32> items;
};
struct Worn {
    u32 item = 0;
    bool isActive = false;
};
struct Inventory {
    Bag bags[ITEM_BAGS];
    Worn worn[ITEM_EQUIP_SLOTS];
    u32 gold = 0;
};
struct Place {  // of an item
    u32 inventory;
    u32 bag = ITEM_BAGS;
    u32 place = 0;
    u32 slot = ITEM_EQUIP_SLOTS;
};
struct Inventories {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;
    static constexpr usize MOST = 64;
    std::unordered_map<u32, Inventory> all;
    std::unordered_map<u32, Place> places;
    u32 player = 0;
};

Inventories & State() { return TopicState<Inventories>(); }

Inventory * Find(u32 inventory) {
    const auto at = State().all.find(inventory);
    return at == State().all.end() ? nullptr : &at->second;
}
Bag * FindBag(u32 inventory, u32 slot) {
    Inventory * const known = Find(inventory);
    return known && slot < ITEM_BAGS && known->bags[slot].id ? &known->bags[slot] : nullptr;
}
const Bag & OwnBag(u32 slot) {
    static const Bag NONE;
    const Bag * const bag = FindBag(State().player, slot);
    return bag ? *bag : NONE;
}

// It leaves where it lies; then whoever shows that place hears of it.
void Take(u32 item) {
    const auto at = State().places.find(item);
    if (at == State().places.end()) return;
    const Place place = at->second;
    State().places.erase(at);
    if (place.slot < ITEM_EQUIP_SLOTS) {
        if (Inventory * inventory = Find(place.inventory)) inventory->worn[place.slot] = {};
        FrameBroadcast(ItemUnequipped{place.inventory, item, place.slot});
        return;
    }
    if (Bag * bag = FindBag(place.inventory, place.bag); bag && place.place < bag->items.size())
        bag->items[place.place] = 0;
    FrameBroadcast(ItemRemoved{place.inventory, item, place.bag, place.place});
}

}  // namespace

void ItemCliForgetPlace(u32 item) { Take(item); }

// --- inventories and bags

static void OnInventory(const InventoryMsg & message) {
    Inventories & state = State();
    if (!TOPIC_CHECK(message.inventory && (state.all.size() < Inventories::MOST || Find(message.inventory))))
        return;
    Inventory & told = state.all[message.inventory];
    told.gold = message.gold;
    if (message.isPlayer) state.player = message.inventory;
    if (!message.isPlayer)  // a hero comes with all that he wears
        for (const Worn & previous : std::to_array(told.worn))
            if (previous.item) Take(previous.item);
    FrameBroadcast(GoldChanged{message.inventory, message.gold});
}

static void RemoveBag(u32 inventory, u32 slot) {  // with all that is in it
    Bag & bag = *FindBag(inventory, slot);
    for (const u32 item : bag.items) State().places.erase(item);
    bag = {};
    FrameBroadcast(BagRemoved{inventory, slot});
}

static void OnBag(const BagMsg & message) {
    if (!TOPIC_CHECK(Find(message.inventory) && message.slot < ITEM_BAGS && message.bag && message.size))
        return;
    const Bag * const previous = FindBag(message.inventory, message.slot);
    const bool isSame = previous && previous->id == message.bag;
    if (previous && !isSame) RemoveBag(message.inventory, message.slot);
    Bag & bag = Find(message.inventory)->bags[message.slot];
    for (usize i = message.size; i < bag.items.size(); ++i) State().places.erase(bag.items[i]);
    bag.id = message.bag;
    bag.item = message.item;
    bag.items.resize(message.size);
    if (isSame)
        FrameBroadcast(BagResized{message.inventory, message.slot, message.size});
    else
        FrameBroadcast(BagPlaced{message.inventory, message.slot, message.item});
}

static void OnBagGone(const BagRemovedMsg & message) {
    if (TOPIC_CHECK(FindBag(message.inventory, message.slot))) RemoveBag(message.inventory, message.slot);
}

static void OnBagsSwapped(const BagSwappedMsg & message) {
    Inventory * const inventory = Find(message.inventory);
    const u32 slots[] = {message.slot, message.other};
    if (!TOPIC_CHECK(inventory && slots[0] < ITEM_BAGS && slots[1] < ITEM_BAGS && slots[0] != slots[1]))
        return;
    std::swap(inventory->bags[slots[0]], inventory->bags[slots[1]]);
    for (const u32 slot : slots)
        for (const u32 item : inventory->bags[slot].items)
            if (item) State().places[item].bag = slot;
    FrameBroadcast(BagsSwapped{message.inventory, message.slot, message.other});
}

// --- items

static void OnPlaced(const ItemPlacedMsg & message) {
    const auto IsPlace = [&] {
        const Bag * const bag = FindBag(message.inventory, message.bag);
        return bag && message.place < bag->items.size();
    };
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && IsPlace())) return;
    Take(message.item);
    if (!IsPlace()) return;
    if (const u32 other = FindBag(message.inventory, message.bag)->items[message.place]) Take(other);
    if (!IsPlace()) return;
    FindBag(message.inventory, message.bag)->items[message.place] = message.item;
    State().places[message.item] = {message.inventory, message.bag, message.place};
    FrameBroadcast(ItemPlaced{message.inventory, message.item, message.bag, message.place});
}

static void OnWorn(const ItemEquippedMsg & message) {
    if (!TOPIC_CHECK(ItemCliValidate(message.item) && Find(message.inventory) &&
                     message.slot < ITEM_EQUIP_SLOTS))
        return;
    Take(message.item);
    if (const Inventory * inventory = Find(message.inventory);
        inventory && inventory->worn[message.slot].item)
        Take(inventory->worn[message.slot].item);
    Inventory * const inventory = Find(message.inventory);
    if (!inventory) return;
    inventory->worn[message.slot] = {message.item, message.isActive != 0};
    State().places[message.item] = {.inventory = message.inventory, .slot = message.slot};
    FrameBroadcast(ItemEquipped{message.inventory, message.item, message.slot, message.isActive != 0});
}

static void OnTaken(const ItemRemovedFromSlotMsg & message) {
    if (TOPIC_CHECK(State().places.contains(message.item))) Take(message.item);
}

static void OnGold(const InventoryGoldMsg & message) {
    Inventory * const inventory = Find(message.inventory);
    if (!TOPIC_CHECK(inventory)) return;
    inventory->gold = message.gold;
    FrameBroadcast(GoldChanged{message.inventory, message.gold});
}

static constexpr MsgDef SENT[] = {
    MsgSent<ItemMovePage>(), MsgSent<ItemDestroy>(),       MsgSent<ItemEquipBag>(), MsgSent<ItemApply>(),
    MsgSent<ItemMoveTo>(),   MsgSent<ItemAcceptAll>(),     MsgSent<ItemMoveBag>(),  MsgSent<ItemSplit>(),
    MsgSent<ItemUse>(),      MsgSent<ItemMoveBagAsItem>(), MsgSent<CharEquip>(),    MsgSent<CharHeroEquip>(),
    MsgSent<CharUnequip>(),  MsgSent<CharHeroUnequip>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnInventory>(), MsgReceived<OnBag>(),  MsgReceived<OnBagGone>(), MsgReceived<OnBagsSwapped>(),
    MsgReceived<OnPlaced>(),    MsgReceived<OnWorn>(), MsgReceived<OnTaken>(),   MsgReceived<OnGold>()};
const TopicMessages ITCLIINV_MESSAGES = {SENT, RECEIVED};

// --- reading

u32 ItemCliInventoryGetPlayer() { return State().player; }
u32 ItemCliInventoryGetEquipped(u32 inventory, u32 slot, bool * isShown) {
    const Inventory * const known = Find(inventory);
    const Worn worn = known && slot < ITEM_EQUIP_SLOTS ? known->worn[slot] : Worn{};
    if (isShown) *isShown = worn.isActive;
    return worn.item;
}

static const Place * PlaceOf(u32 item) {
    const auto at = State().places.find(item);
    return at == State().places.end() ? nullptr : &at->second;
}
u32 ItemCliGetInventoryId(u32 item) { return PlaceOf(item) ? PlaceOf(item)->inventory : 0; }
u32 ItemCliGetEquippedSlot(u32 item) { return PlaceOf(item) ? PlaceOf(item)->slot : u32{ITEM_EQUIP_SLOTS}; }
bool ItemCliIsInBag(u32 item) { return PlaceOf(item) && PlaceOf(item)->bag < ITEM_BAGS; }

std::vector<u32> ItemCliInventoryListItems(u32 inventory, u32 most) {
    std::vector<u32> items;
    for (u32 slot = BAG_BACKPACK; slot <= BAG_EQUIPMENT; ++slot)
        if (const Bag * const bag = FindBag(inventory, slot))
            std::ranges::copy_if(bag->items, std::back_inserter(items), [](u32 item) { return item != 0; });
    if (items.size() > most) items.resize(most);
    return items;
}
u32 ItemCliFindNextItemOfDef(u32 def, u32 previous) {
    const std::vector<u32> items = ItemCliInventoryListItems(State().player, ~0u);
    const auto first = previous ? std::ranges::find(items, previous) : items.begin();
    const auto next = std::find_if(first + (previous && first != items.end()), items.end(),
                                   [=](u32 item) { return ItemCliGetItemDef(item) == def; });
    return next == items.end() ? 0 : *next;
}

u32 ItemCliGetGold() {
    const Inventory * const own = Find(State().player);
    return own ? own->gold : 0;
}

std::span<const u32> ItemCliGetBagItems(u32 bag) { return OwnBag(bag).items; }
u32 ItemCliGetBagItemCount(u32 bag) {
    const auto items = ItemCliGetBagItems(bag);
    return static_cast<u32>(items.size() - static_cast<usize>(std::ranges::count(items, 0u)));
}
u32 ItemCliGetBagSize(u32 bag) { return static_cast<u32>(OwnBag(bag).items.size()); }
u32 ItemCliGetBagId(u32 bag) { return OwnBag(bag).id; }
u32 ItemCliGetBagContainer(u32 bag) { return OwnBag(bag).item; }
bool ItemCliBagSlotHolds(u32 bag) { return OwnBag(bag).id != 0; }
u32 ItemCliBagItemGetBag(u32 item, u32 * count) {
    for (u32 bag = 0; item && bag < ITEM_BAGS; ++bag) {
        if (OwnBag(bag).item != item) continue;
        if (count) *count = ItemCliGetBagItemCount(bag);
        return bag;
    }
    if (count) *count = 0;
    return ITEM_BAGS;
}

// --- requests

static bool IsThere(u32 item, u32 bag, u32 place) {
    const Place * const at = PlaceOf(item);
    return at && at->slot == ITEM_EQUIP_SLOTS && at->inventory == State().player && at->bag == bag &&
           at->place == place;
}

bool ItemCliMoveItem(u32 item, u32 page, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && TopicSend(ItemMovePage{.item = item, .page = page, .bag = id, .place = place});
}
bool ItemCliMoveToBag(u32 item, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && !IsThere(item, bag, place) && TopicSend(ItemMoveTo{.item = item, .bag = id, .place = place});
}
bool ItemCliSplitToBag(u32 item, u32 quantity, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && quantity && quantity <= ItemCliGetQuantity(item) && !IsThere(item, bag, place) &&
           TopicSend(ItemSplit{.item = item, .quantity = quantity, .bag = id, .place = place});
}
bool ItemCliMoveBag(u32 from, u32 to) { return TopicSend(ItemMoveBag{.from = from, .to = to}); }
bool ItemCliMoveBagItem(u32 item, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && TopicSend(ItemMoveBagAsItem{.item = item, .bag = id, .place = place});
}
bool ItemCliEquipBag(u32 item, u32 slot) {
    return ItemCliGetData(item).type == ITEM_TYPE_BAG && TopicSend(ItemEquipBag{.item = item, .slot = slot});
}
bool ItemCliAcceptAuxItems() {
    const u32 id = ItemCliGetBagId(BAG_AUXILIARY);
    return id && TopicSend(ItemAcceptAll{.bag = id});
}
bool ItemCliDestroyItem(u32 item) { return ItemCliValidate(item) && TopicSend(ItemDestroy{.item = item}); }
bool ItemCliApplyItem(u32 item, u32 target) { return TopicSend(ItemApply{.item = item, .target = target}); }
bool ItemCliUseItem(u32 item) { return ItemCliValidate(item) && TopicSend(ItemUse{.item = item}); }
bool CharCliEquipItem(u32 item) { return ItemCliValidate(item) && TopicSend(CharEquip{.item = item}); }
bool CharCliUnequipItem(u32 slot, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && TopicSend(CharUnequip{.slot = slot, .bag = id, .place = place});
}
bool CharCliHeroEquipItem(u32 agent, u32 item) {
    return TopicSend(CharHeroEquip{.agent = agent, .item = item});
}
bool CharCliHeroUnequipItem(u32 agent, u32 slot, u32 bag, u32 place) {
    const u32 id = ItemCliGetBagId(bag);
    return id && TopicSend(CharHeroUnequip{.agent = agent, .slot = slot, .bag = id, .place = place});
}
