// What players carry and wear, and what they do with it. Every request is checked; one that is not possible is not answered.
#include "qv/state/msg/itcliinv.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameskills.h"
#include <cstring>

// --- what he has

GameThing * GameBelongings::Find(u32 id) {
    const auto at = std::ranges::find(things, id, &GameThing::id);
    return at == things.end() ? nullptr : &*at;
}
GameThing * GameBelongings::At(u32 bag, u32 place) {
    for (GameThing & thing : things)
        if (thing.bag == bag && thing.place == place) return &thing;
    return nullptr;
}
GameThing * GameBelongings::Worn(u32 slot) {
    const auto at = std::ranges::find(things, slot, &GameThing::worn);
    return at == things.end() ? nullptr : &*at;
}
u32 GameBelongings::FreePlace(u32 bag) const {
    for (u32 place = 0; bag < ITEM_BAGS && place < bags[bag].size; ++place)
        if (!const_cast<GameBelongings *>(this)->At(bag, place)) return place;
    return ITEM_ANY_PLACE;
}

u32 GameBelongings::SlotOf(u32 bagId) const {
    u32 slot = 0;
    while (slot < ITEM_BAGS && (!bags[slot].size || bags[slot].id != bagId)) ++slot;
    return slot;
}

GameBelongings & GameGetBelongings(GamePlayer & player) { return player.states.Get<GameBelongings>(); }

// Numbers are each player's own thousands, so that nobody else's item has one of them.
u32 GameNewThingId(GamePlayer & player) {
    constexpr u32 OF_ONE = 100000;
    return player.number * OF_ONE + ++GameGetBelongings(player).lastId;
}

// --- keeping it

GameStoredThing GameStore(const GameThing & thing) {
    return {.def = static_cast<u16>(thing.def),
            .unlock0 = thing.unlocks[0],
            .quantity = static_cast<u16>(thing.quantity),
            .unlock1 = thing.unlocks[1],
            .color = thing.color,
            .upgrade = thing.upgrade,
            .bag = static_cast<u16>(thing.bag),
            .unlock2 = thing.unlocks[2],
            .place = static_cast<u16>(thing.place),
            .isPvp = thing.isPvp,
            .isOwned = thing.isOwned};
}
GameThing GameRestore(GamePlayer & player, const GameStoredThing & stored) {
    return {.id = GameNewThingId(player),
            .def = stored.def,
            .quantity = stored.quantity,
            .color = stored.color,
            .upgrade = stored.upgrade,
            .bag = stored.bag,
            .place = stored.place,
            .isOwned = stored.isOwned != 0,
            .isPvp = stored.isPvp != 0,
            .unlocks = {stored.unlock0, stored.unlock1, stored.unlock2}};
}

struct StoredCarried {
    GameStoredThing thing;
    u32 worn;
    u32 isOwned;  // where older servers wrote it
    u32 isBagIn;  // the slot that it is the bag of, plus 1
};

static void Begin(GamePlayer & player) {  // a new character
    GameBelongings & has = GameGetBelongings(player);
    has.gold = 1250;
    const auto Add = [&](u32 def, u32 quantity = 1, u32 color = 0) -> GameThing & {
        return has.things.emplace_back(
            GameThing{.id = GameNewThingId(player), .def = def, .quantity = quantity, .color = color});
    };
    const auto AddBag = [&](u32 slot, u32 def, u32 size) { has.AddBag(slot, size, Add(def).id); };
    AddBag(BAG_BACKPACK, GAME_ITEM_BACKPACK, 20);
    AddBag(BAG_BELT_POUCH, GAME_ITEM_BELT_POUCH, 5);
    const auto Wear = [&](u32 def, u32 color) {
        const u32 slot = ItemCliTypeGetEquipSlot(GameThingType(def));
        if (slot < ITEM_EQUIP_SLOTS) Add(def, 1, color).worn = slot;
    };
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const std::string & dyes = player.character->blocks["dyes"];  // as he was made; a letter for each slot
    const auto WearFirst = [&](u32 composite, u32 color) {
        const u32 def = GameThingOf(composite), slot = ItemCliTypeGetEquipSlot(GameThingType(def));
        if (def) Wear(def, slot < dyes.size() ? static_cast<u32>(dyes[slot] - 'a') : color);
    };
    for (u32 type = 0; profession && type < STARTERS; ++type) {
        u32 color;
        const u32 composite = ConstItemGetStarter(1, profession, static_cast<ConstStarterType>(type), &color);
        WearFirst(composite, color);
        if (composite && type == STARTER_TORSO) WearFirst(composite + GAME_HEADGEAR, color);
    }
    for (const u32 def : {GAME_ITEM_SWORD, GAME_ITEM_SHIELD, GAME_ITEM_JERKIN, GAME_ITEM_TROUSERS,
                          GAME_ITEM_BOOTS, GAME_ITEM_GLOVES})
        if (!profession) Wear(def, 0);
    constexpr struct {
        u32 def, quantity, color;
    } CARRIED[] = {
        {GAME_ITEM_DRAUGHT, 5},     {GAME_ITEM_BREAD, 12}, {GAME_ITEM_BOW, 1},        {GAME_ITEM_HAMMER, 1},
        {GAME_ITEM_PLATE, 1},       {GAME_ITEM_HOOD, 1},   {GAME_ITEM_PLATE_HELM, 1}, {GAME_ITEM_DYE, 3, 5},
        {GAME_ITEM_DYE, 1, 2},      {GAME_ITEM_IRON, 40},  {GAME_ITEM_CLOTH, 18},     {GAME_ITEM_PLANK, 7},
        {GAME_ITEM_SALVAGE_KIT, 1}, {GAME_ITEM_POMMEL, 1}, {GAME_ITEM_KEY, 2},        {GAME_ITEM_BAG, 1}};
    u32 place = 0;
    for (const auto & each : CARRIED) {
        GameThing & thing = Add(each.def, each.quantity, each.color);
        thing.bag = BAG_BACKPACK;
        thing.place = place++;
    }
}

static void Load(GamePlayer & player) {
    GameBelongings & has = GameGetBelongings(player);
    const std::string & block = player.character->blocks["items"];
    if (!has.things.empty()) return;
    if (block.size() < sizeof(u32)) return Begin(player);
    std::memcpy(&has.gold, block.data(), sizeof(u32));
    for (usize at = sizeof(u32); at + sizeof(StoredCarried) <= block.size(); at += sizeof(StoredCarried)) {
        const StoredCarried stored = MemLoad<StoredCarried>(block.data() + at);
        GameThing & thing = has.things.emplace_back(GameRestore(player, stored.thing));
        thing.worn = stored.worn;
        thing.isOwned |= stored.isOwned != 0;
        constexpr u32 SIZES[] = {20, 5, 10};  // in the order of their kinds
        if (stored.isBagIn && stored.isBagIn <= ITEM_BAGS && thing.def <= GAME_ITEM_BAG && thing.def)
            has.AddBag(stored.isBagIn - 1, SIZES[thing.def - GAME_ITEM_BACKPACK], thing.id);
    }
}

bool GameIsCarried(const GameThing & thing) {
    return thing.bag >= ITEM_BAGS || (thing.bag < BAG_STORAGE && thing.bag != BAG_MATERIALS);
}
static void Save(GamePlayer & player) {
    GameBelongings & has = GameGetBelongings(player);
    std::string & block = player.character->blocks["items"];
    block.assign(reinterpret_cast<const char *>(&has.gold), sizeof(u32));
    for (const GameThing & thing : has.things) {
        if (!GameIsCarried(thing)) continue;  // that is the account's
        StoredCarried stored = {
            .thing = GameStore(thing), .worn = thing.worn, .isOwned = thing.isOwned, .isBagIn = 0};
        for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
            if (has.bags[slot].item == thing.id) stored.isBagIn = slot + 1;
        block.append(reinterpret_cast<const char *>(&stored), sizeof(stored));
    }
}

// --- telling

static void TellBag(GamePlayer & player, u32 slot) {
    const GameBag & bag = GameGetBelongings(player).bags[slot];
    player.Send(BagTell{
        .inventory = GAME_INVENTORY, .slot = slot, .bag = bag.id, .item = bag.item, .size = bag.size});
}

static bool IsActive(GamePlayer & player, u32 slot) {  // nobody has three hands
    const GameThing * const main = GameGetBelongings(player).Worn(EQUIP_MAIN_HAND);
    return slot != EQUIP_OFF_HAND || !main || !(GameThingFlags(main->def) & ITEM_TWO_HANDS);
}

static void TellPlace(GamePlayer & player, const GameThing & thing) {
    if (thing.worn < ITEM_EQUIP_SLOTS)
        player.Send(ItemTellWorn{.inventory = GAME_INVENTORY,
                                 .item = thing.id,
                                 .slot = thing.worn,
                                 .isActive = IsActive(player, thing.worn)});
    else if (thing.bag < ITEM_BAGS)
        player.Send(ItemTellPlaced{
            .inventory = GAME_INVENTORY, .item = thing.id, .bag = thing.bag, .place = thing.place});
}

// To one who sees him, in each slot.
static void TellLook(GamePlayer & seer, GamePlayer & player, u32 agent) {
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const GameThing * const thing = GameGetBelongings(player).Worn(slot);
        const bool isSeen = thing && IsActive(player, slot);
        if (isSeen && &seer != &player) GameTellThing(seer, *thing);
        seer.Send(CharTellWorn{.agent = agent, .slot = slot, .item = isSeen ? thing->id : 0});
    }
}
void GameLooksDifferent(GamePlayer & player) {
    GameAgent * const agent = GameAgentOf(player);
    if (!agent) return;
    for (GamePlayer * seer : player.instance->players)
        if (seer->isInside) TellLook(*seer, player, player.agent);
    GameArm(*player.instance, *agent, GameGetBelongings(player).things);
}

static void OnView(GamePlayer & player) {
    Load(player);
    GameBelongings & has = GameGetBelongings(player);
    player.Send(InventoryTell{.inventory = GAME_INVENTORY, .isPlayer = 1, .gold = has.gold});
    for (const GameThing & thing : has.things) GameTellThing(player, thing);
    for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
        if (has.bags[slot].size) TellBag(player, slot);
    for (const GameThing & thing : has.things) TellPlace(player, thing);
}

static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (agent.player && agent.player->character) TellLook(seer, *agent.player, agent.id);
}

static void OnKeep(GamePlayer & player) {
    if (!GameGetBelongings(player).things.empty()) Save(player);
}

// --- giving and taking

static void Move(GamePlayer & player, GameThing & thing, u32 bag, u32 place) {
    const bool wasWorn = thing.worn < ITEM_EQUIP_SLOTS;
    thing.worn = ITEM_EQUIP_SLOTS;
    thing.bag = bag;
    thing.place = place;
    TellPlace(player, thing);
    if (wasWorn) GameLooksDifferent(player);
}

static bool CanMerge(const GameThing & a, const GameThing & b) {
    return &a != &b && a.def == b.def && a.color == b.color && GameThingFlags(a.def) & ITEM_STACKS;
}

// The storage is at hand in towns. Each material has its own place in it.
static bool IsInReach(const GamePlayer & player, const GameThing & thing, u32 bag) {
    const auto isCarried = [](u32 slot) { return slot < BAG_MATERIALS || slot == BAG_AUXILIARY; };
    return bag < ITEM_BAGS && ((isCarried(bag) && (thing.bag == ITEM_BAGS || isCarried(thing.bag))) ||
                               GameIsOutpost(player.instance->place.map));
}
static bool FitsInto(u32 bag, const GameThing & thing, u32 * place) {
    if (bag != BAG_MATERIALS) return true;
    *place = GameThingElement(thing.def);
    return *place < ITEM_ELEMENTS;
}

// As much as fits onto the other stack. True: all of it.
static bool Merge(GamePlayer & player, u32 from, GameThing & onto, u32 quantity) {
    const u32 moved = std::min(quantity, ITEM_STACK_MOST - onto.quantity);
    if (!moved) return false;
    onto.quantity += moved;
    player.Send(ItemTellQuantity{.item = onto.id, .quantity = onto.quantity});
    if (from) GameTake(player, from, moved);
    return moved == quantity;
}

GameThing * GameGive(GamePlayer & player, GameThing thing) {
    GameBelongings & has = GameGetBelongings(player);
    for (GameThing & other : has.things)
        if (ItemCliBagSlotIsCarried(other.bag) && CanMerge(thing, other) &&
            other.quantity + thing.quantity <= ITEM_STACK_MOST) {
            Merge(player, 0, other, thing.quantity);
            return &other;
        }
    for (u32 bag = BAG_BACKPACK; bag <= BAG_SECOND; ++bag) {
        const u32 place = has.FreePlace(bag);
        if (place == ITEM_ANY_PLACE) continue;
        thing.id = GameNewThingId(player);
        thing.bag = bag;
        thing.place = place;
        GameThing & added = has.things.emplace_back(thing);
        GameTellThing(player, added);
        TellPlace(player, added);
        return &added;
    }
    return nullptr;
}

void GameTake(GamePlayer & player, u32 item, u32 quantity) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(item);
    if (!thing) return;
    if (quantity < thing->quantity) {
        thing->quantity -= quantity;
        player.Send(ItemTellQuantity{.item = item, .quantity = thing->quantity});
        return;
    }
    const bool wasWorn = thing->worn < ITEM_EQUIP_SLOTS;
    has.things.remove_if([&](const GameThing & each) { return each.id == item; });
    player.Send(ItemTellGone{.item = item});
    if (wasWorn) GameLooksDifferent(player);
}

void GameSetGold(GamePlayer & player, u32 gold) {
    GameGetBelongings(player).gold = gold;
    player.Send(InventoryTellGold{.inventory = GAME_INVENTORY, .gold = gold});
}

// --- what he does

static bool FindPlace(GameBelongings & has, u32 bag, u32 * place) {  // false: there is none
    if (bag >= ITEM_BAGS) return false;
    if (*place == ITEM_ANY_PLACE) *place = has.FreePlace(bag);
    return *place < has.bags[bag].size;
}

static bool IsBagInUse(const GameBelongings & has, u32 item) {
    return std::ranges::any_of(has.bags, [&](const GameBag & bag) { return bag.item == item; });
}

static void OnMove(GamePlayer & player, const ItemMoveTo & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.place;
    if (!thing || IsBagInUse(has, ask.item) || !IsInReach(player, *thing, bag)) return;
    if (!FitsInto(bag, *thing, &place)) return;
    if (place == ITEM_ANY_PLACE)
        for (GameThing & other : has.things)
            if (other.bag == bag && bag < ITEM_BAGS && CanMerge(*thing, other) &&
                Merge(player, thing->id, other, thing->quantity))
                return;
    if (!FindPlace(has, bag, &place)) return;
    GameThing * const other = has.At(bag, place);
    if (other == thing) return;
    if (other && CanMerge(*thing, *other)) {
        Merge(player, thing->id, *other, thing->quantity);
        return;
    }
    if (other && thing->bag == ITEM_BAGS) return;  // worn things need a free place
    const u32 oldBag = thing->bag, oldPlace = thing->place;
    if (other) player.Send(ItemTellTaken{.item = other->id});
    Move(player, *thing, bag, place);
    if (other) Move(player, *other, oldBag, oldPlace);
}

static void OnSplit(GamePlayer & player, const ItemSplit & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.place;
    if (!thing || thing->bag == ITEM_BAGS || !ask.quantity || ask.quantity > thing->quantity) return;
    if (!IsInReach(player, *thing, bag) || !FitsInto(bag, *thing, &place)) return;
    if (!FindPlace(has, bag, &place)) return;
    if (GameThing * const other = has.At(bag, place)) {
        if (CanMerge(*thing, *other)) Merge(player, thing->id, *other, ask.quantity);
        return;
    }
    GameThing part = *thing;
    part.id = GameNewThingId(player);
    part.quantity = ask.quantity;
    part.bag = bag;
    part.place = place;
    GameTake(player, thing->id, ask.quantity);
    has.things.push_back(part);
    GameTellThing(player, part);
    TellPlace(player, part);
}

void GameWear(GamePlayer & player, u32 item) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(item);
    const u32 slot = thing ? ItemCliTypeGetEquipSlot(GameThingType(thing->def)) : ITEM_EQUIP_SLOTS;
    if (slot == ITEM_EQUIP_SLOTS || thing->worn == slot) return;
    GameThing * const old = has.Worn(slot);
    const u32 bag = thing->bag, place = thing->place;
    thing->bag = ITEM_BAGS;
    if (old) {
        old->worn = ITEM_EQUIP_SLOTS;
        old->bag = bag;
        old->place = place;
    }
    thing->worn = slot;
    TellPlace(player, *thing);
    if (old) TellPlace(player, *old);
    if (GameThing * const off = has.Worn(EQUIP_OFF_HAND); off && slot == EQUIP_MAIN_HAND)
        TellPlace(player, *off);
    GameLooksDifferent(player);
}

static void OnEquip(GamePlayer & player, const CharEquip & ask) { GameWear(player, ask.item); }

static void OnUnequip(GamePlayer & player, const CharUnequip & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Worn(ask.slot);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.place;
    if (!thing || ask.slot >= ITEM_EQUIP_SLOTS || !FindPlace(has, bag, &place)) return;
    if (has.At(bag, place)) place = has.FreePlace(bag);
    if (place == ITEM_ANY_PLACE) return;
    Move(player, *thing, bag, place);
    if (GameThing * const off = has.Worn(EQUIP_OFF_HAND); off && ask.slot == EQUIP_MAIN_HAND)
        TellPlace(player, *off);
}

void GameTakeOff(GamePlayer & player, u32 slot) {
    const GameBelongings & has = GameGetBelongings(player);
    for (u32 bag = BAG_BACKPACK; bag <= BAG_SECOND; ++bag)
        if (has.FreePlace(bag) != ITEM_ANY_PLACE)
            return OnUnequip(player, {.slot = slot, .bag = has.bags[bag].id, .place = ITEM_ANY_PLACE});
}

static void OnDestroy(GamePlayer & player, const ItemDestroy & ask) {
    GameBelongings & has = GameGetBelongings(player);
    if (const GameThing * const thing = has.Find(ask.item); thing && !IsBagInUse(has, ask.item))
        GameTake(player, ask.item, thing->quantity);
}

static void OnUse(GamePlayer & player, const ItemUse & ask) {  // food, drink and books
    const GameThing * const thing = GameGetBelongings(player).Find(ask.item);
    if (!thing) return;
    if (thing->def == GAME_ITEM_TOME) return GameOpenTome(player, thing->id);
    if (GameThingBook(thing->def) != ITEM_BOOKS) return player.Send(BookTellOpened{.item = ask.item});
    if (GameThingType(thing->def) != ITEM_TYPE_USABLE) return;
    GameAgent * const agent = GameAgentOf(player);
    for (const ItemModifier & modifier : GameThingModifiers(thing->def))
        if (agent && modifier.kind == GAME_MODIFIER_HEALS)
            GameHurt(*player.instance, *agent,
                     -static_cast<f32>(modifier.value) / static_cast<f32>(agent->maxHealth), agent->id);
    GameTake(player, ask.item, 1);
}

// --- bags

static u32 RoomOf(u32 def) { return def == GAME_ITEM_BACKPACK ? 20 : def == GAME_ITEM_BELT_POUCH ? 5 : 10; }

static void OnEquipBag(GamePlayer & player, const ItemEquipBag & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    u32 slot = ask.slot;
    if (slot == ITEM_ANY_PLACE)
        for (slot = BAG_FIRST; slot <= BAG_SECOND && has.bags[slot].size;) ++slot;
    if (!thing || GameThingType(thing->def) != ITEM_TYPE_BAG || IsBagInUse(has, ask.item)) return;
    if (slot > BAG_SECOND || has.bags[slot].size) return;
    player.Send(ItemTellTaken{.item = thing->id});
    thing->bag = ITEM_BAGS;
    has.AddBag(slot, RoomOf(thing->def), thing->id);
    TellBag(player, slot);
}

static void OnMoveBag(GamePlayer & player, const ItemMoveBag & ask) {
    GameBelongings & has = GameGetBelongings(player);
    if (ask.from == ask.to || ask.from > BAG_SECOND || ask.to > BAG_SECOND || !has.bags[ask.from].size)
        return;
    std::swap(has.bags[ask.from], has.bags[ask.to]);
    for (GameThing & thing : has.things)
        if (thing.bag == ask.from || thing.bag == ask.to) thing.bag = ask.from + ask.to - thing.bag;
    player.Send(BagTellSwapped{.inventory = GAME_INVENTORY, .slot = ask.from, .other = ask.to});
}

static void OnBagAsItem(GamePlayer & player, const ItemMoveBagAsItem & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.place, slot = 0;
    while (slot < ITEM_BAGS && has.bags[slot].item != ask.item) ++slot;
    const bool isEmpty = slot < ITEM_BAGS && std::ranges::none_of(has.things, [&](const GameThing & each) {
                             return each.bag == slot;
                         });
    if (!thing || !slot || !isEmpty || bag == slot || !FindPlace(has, bag, &place)) return;
    if (has.At(bag, place)) return;
    has.bags[slot] = {};
    player.Send(BagTellGone{.inventory = GAME_INVENTORY, .slot = slot});
    Move(player, *thing, bag, place);
}

// What waits for him, as far as there is room.
static void OnAcceptAll(GamePlayer & player, const ItemAcceptAll & ask) {
    GameBelongings & has = GameGetBelongings(player);
    std::vector<u32> waiting;
    if (has.SlotOf(ask.bag) != BAG_AUXILIARY) return;
    for (const GameThing & thing : has.things)
        if (thing.bag == BAG_AUXILIARY) waiting.push_back(thing.id);
    for (const u32 item : waiting)
        for (u32 bag = 0; bag < BAG_EQUIPMENT; ++bag)
            if (const GameThing * const thing = has.Find(item); thing && thing->bag == BAG_AUXILIARY)
                OnMove(player, {.item = item, .bag = has.bags[bag].id, .place = ITEM_ANY_PLACE});
}

// Refused: no kit here is for that.
static void OnApply(GamePlayer &, const ItemApply &) {}

static const GameHandler HANDLERS[] = {
    GameHandles<OnApply>(),     GameHandles<OnMove>(),    GameHandles<OnSplit>(),    GameHandles<OnEquip>(),
    GameHandles<OnUnequip>(),   GameHandles<OnUse>(),     GameHandles<OnEquipBag>(), GameHandles<OnMoveBag>(),
    GameHandles<OnBagAsItem>(), GameHandles<OnDestroy>(), GameHandles<OnAcceptAll>()};
const PeerTopic PEER_ITCLIINV = {
    .handlers = HANDLERS, .onView = OnView, .onAgent = OnAgent, .onKeep = OnKeep};
