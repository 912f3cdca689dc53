// What players carry and wear, and what they do with it. Every request is checked; one that is not possible is not answered,
// unless his bags are full.
//
// One rule says where a thing may lie (MayLie), and one function puts it there (Put): both are asked for each of two things
// that change places.
#include "qv/state/msg/itcliinv.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <atomic>
#include <cstring>

// --- what he has

std::list<GameItem> & GameInventory::In(u32 bag) {
    return GameIsStored(bag) && storage ? storage->things : things;
}
template <class Wanted>
static GameItem * FindIn(std::list<GameItem> & things, Wanted isWanted) {
    const auto at = std::ranges::find_if(things, isWanted);
    return at == things.end() ? nullptr : &*at;
}
GameItem * GameInventory::Find(u32 id) {
    const auto isIt = [=](const GameItem & thing) { return thing.id == id; };
    GameItem * const carried = FindIn(things, isIt);
    return carried || !storage ? carried : FindIn(storage->things, isIt);
}
GameItem * GameInventory::At(u32 bag, u32 place) {
    return FindIn(In(bag), [=](const GameItem & thing) { return thing.bag == bag && thing.place == place; });
}
GameItem * GameInventory::Worn(u32 slot, u32 hero) {
    return FindIn(things, [=](const GameItem & thing) { return thing.worn == slot && thing.hero == hero; });
}
u32 GameInventory::FindFreeSlot(u32 bag) const {
    for (u32 place = 0; bag < ITEM_BAGS && place < bags[bag].size; ++place)
        if (!const_cast<GameInventory *>(this)->At(bag, place)) return place;
    return ITEM_ANY_SLOT;
}

u32 GameInventory::SlotOf(u32 bagId) const {
    u32 slot = 0;
    while (slot < ITEM_BAGS && (!bags[slot].size || bags[slot].id != bagId)) ++slot;
    return slot;
}

GameInventory & GameGetInventory(GamePlayer & player) { return player.states.Get<GameInventory>(); }

static bool IsAtHand(const GamePlayer & player, u32 bag) {
    return !GameIsStored(bag) || GameIsOutpost(player.instance->place.map);
}
// What lies on a page that he no longer has can be taken out.
static bool MayPutInto(const GamePlayer & player, u32 bag) {
    return IsAtHand(player, bag) &&
           (bag < BAG_STORAGE || bag >= ITEM_BAGS || bag - BAG_STORAGE < GameStoragePages(player));
}
GameItem * GameFindItem(GamePlayer & player, u32 item) {
    GameItem * const thing = GameGetInventory(player).Find(item);
    const bool isThere = thing && (!thing->hero || GameGetHeroAgentId(player, thing->hero));
    return isThere && IsAtHand(player, thing->bag) ? thing : nullptr;
}

u32 GameNewItemId() {
    constexpr u32 FIRST = 1000000;  // henchmen (pycli.cpp) and townsfolk (gamepeople.cpp) have those below
    static std::atomic<u32> s_last = FIRST;
    return ++s_last;
}

// --- keeping it

GameSavedItem GameToSavedItem(const GameItem & thing) {
    return {.def = static_cast<u16>(thing.def),
            .unlock0 = thing.unlocks[0],
            .quantity = static_cast<u16>(thing.quantity),
            .unlock1 = thing.unlocks[1],
            .color = thing.color,
            .upgrade = static_cast<u16>(thing.upgrade),
            .pvpItem = thing.pvpItem,
            .bag = static_cast<u16>(thing.bag),
            .unlock2 = thing.unlocks[2],
            .place = static_cast<u16>(thing.place),
            .isPvp = thing.isPvp,
            .owner = thing.owner};
}
// Older servers gave dyes without a colour, and albums without the button that nobody can find.
static u32 ColorOf(const GameSavedItem & stored) {
    constexpr u32 SOME_COLOR = 4, BUTTON = 1 << 5;
    if (stored.def == GAME_ITEM_ALBUM) return stored.color | BUTTON;
    return stored.def == GAME_ITEM_DYE && !stored.color ? SOME_COLOR : stored.color;
}
GameItem GameFromSavedItem(const GameSavedItem & stored) {
    return {.id = GameNewItemId(),
            .def = stored.def,
            .quantity = stored.quantity,
            .color = ColorOf(stored),
            .upgrade = stored.upgrade,
            .bag = stored.bag,
            .place = stored.place,
            .owner = stored.owner,
            .isPvp = stored.isPvp != 0,
            .pvpItem = stored.pvpItem,
            .unlocks = {stored.unlock0, stored.unlock1, stored.unlock2}};
}

constexpr u8 OF_WHOEVER_HAS_IT = 1;               // older servers knew no more
u8 GameGetOwnerMark(const GamePlayer & player) {  // one of 254: hardly ever that of another character, too
    return static_cast<u8>(2 + player.character->key.bytes[0] % 254);
}
bool GameIsCustomizedFor(const GamePlayer & player, const GameItem & thing) {
    return thing.owner && (thing.owner == OF_WHOEVER_HAS_IT || thing.owner == GameGetOwnerMark(player));
}

struct StoredCarried {
    GameSavedItem thing;
    u32 worn;
    u32 isOwned;  // where the oldest servers wrote it
    u32 isBagIn;  // the slot that it is the bag of, plus 1
};

// Whoever is made for matches begins with what he could make himself: templates put other pieces in its place.
bool GameIsForMatches(const GamePlayer & player) { return player.character->saveData.contains("matches"); }
constexpr char GEAR_IS_MARKED[] = "2";  // that block; previous servers wrote 1, and gave him ordinary things
static bool IsFirstGear(const GamePlayer & player, const GameItem & worn) {
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const GameOutfit gear = GameGetStartingGear(profession);
    return worn.worn < ITEM_EQUIP_SLOTS && std::ranges::count(gear, worn.def, &GameItem::def);
}

static void Begin(GamePlayer & player) {  // a new character
    GameInventory & has = GameGetInventory(player);
    has.gold = 1250;
    const auto Add = [&](u32 def, u32 quantity = 1, u32 color = 0) -> GameItem & {
        return has.things.emplace_back(
            GameItem{.id = GameNewItemId(), .def = def, .quantity = quantity, .color = color});
    };
    const auto AddBag = [&](u32 slot, u32 def, u32 size) { has.AddBag(slot, size, Add(def).id); };
    AddBag(BAG_BACKPACK, GAME_ITEM_BACKPACK, 20);
    AddBag(BAG_BELT_POUCH, GAME_ITEM_BELT_POUCH, 5);
    const auto Wear = [&](u32 def, u32 color) {
        const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
        if (slot >= ITEM_EQUIP_SLOTS) return;
        GameItem & thing = Add(def, 1, color);
        thing.worn = slot, thing.isPvp = GameIsForMatches(player);
    };
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const std::string & dyes = player.character->saveData["dyes"];  // as he was made; a letter for each slot
    for (const GameItem & thing : GameGetStartingGear(profession))
        Wear(thing.def, thing.worn < dyes.size() ? static_cast<u32>(dyes[thing.worn] - 'a') : thing.color);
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
        const auto isWorn = [&](const GameItem & thing) {
            return thing.def == each.def && thing.worn < ITEM_EQUIP_SLOTS;
        };
        if (std::ranges::any_of(has.things, isWorn)) continue;
        GameItem & thing = Add(each.def, each.quantity, each.color);
        thing.bag = BAG_BACKPACK;
        thing.place = place++;
    }
}

GameInventory & GameLoadInventory(GamePlayer & player) {
    GameInventory & has = GameGetInventory(player);
    const std::string & block = player.character->saveData["items"];
    if (std::exchange(has.isRead, true) || !has.things.empty()) return has;
    const bool isNew = block.size() < sizeof(u32);
    bool isFormer = false;  // his things are marked once: what he gets from then on is his own
    if (GameIsForMatches(player))
        isFormer = std::exchange(player.character->saveData["matches"], GEAR_IS_MARKED) != GEAR_IS_MARKED;
    if (isNew) return Begin(player), has;
    std::memcpy(&has.gold, block.data(), sizeof(u32));
    for (usize at = sizeof(u32); at + sizeof(StoredCarried) <= block.size(); at += sizeof(StoredCarried)) {
        const StoredCarried stored = MemLoad<StoredCarried>(block.data() + at);
        GameItem & thing = has.things.emplace_back(GameFromSavedItem(stored.thing));
        thing.worn = stored.worn;
        if (stored.isOwned && !thing.owner) thing.owner = OF_WHOEVER_HAS_IT;
        thing.isPvp |= isFormer && IsFirstGear(player, thing);
        constexpr u32 SIZES[] = {20, 5, 10};  // in the order of their kinds
        if (stored.isBagIn && stored.isBagIn <= ITEM_BAGS && thing.def <= GAME_ITEM_BAG && thing.def)
            has.AddBag(stored.isBagIn - 1, SIZES[thing.def - GAME_ITEM_BACKPACK], thing.id);
    }
    return has;
}

bool GameIsStored(u32 bag) { return bag == BAG_MATERIALS || (bag >= BAG_STORAGE && bag < ITEM_BAGS); }
bool GameIsCarried(const GameItem & thing) { return !thing.hero && !GameIsStored(thing.bag); }
static void Save(GamePlayer & player) {
    GameInventory & has = GameGetInventory(player);
    std::string & block = player.character->saveData["items"];
    block.assign(reinterpret_cast<const char *>(&has.gold), sizeof(u32));
    for (const GameItem & thing : has.things) {
        if (!GameIsCarried(thing)) continue;  // others keep that
        StoredCarried stored = {
            .thing = GameToSavedItem(thing), .worn = thing.worn, .isOwned = 0, .isBagIn = 0};
        for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
            if (has.bags[slot].item == thing.id) stored.isBagIn = slot + 1;
        block.append(reinterpret_cast<const char *>(&stored), sizeof(stored));
    }
}

// --- telling

static void TellBag(GamePlayer & player, u32 slot) {
    const GameBag & bag = GameGetInventory(player).bags[slot];
    player.Send(BagMsg{
        .inventory = GAME_INVENTORY_ID, .slot = slot, .bag = bag.id, .item = bag.item, .size = bag.size});
}

bool GameIsItemActive(GamePlayer & player, const GameItem & thing) {
    const GameItem * const main = GameGetInventory(player).Worn(EQUIP_MAIN_HAND, thing.hero);
    return thing.worn != EQUIP_OFF_HAND || !main || !(GameItemFlags(main->def) & ITEM_TWO_HANDED);
}
GameOutfit GameGetOutfit(GamePlayer & player, u32 hero) {
    GameOutfit outfit;
    for (const GameItem & thing : GameGetInventory(player).things)
        if (thing.worn < ITEM_EQUIP_SLOTS && thing.hero == hero && GameIsItemActive(player, thing))
            outfit.push_back(thing);
    return outfit;
}

static void TellPlace(GamePlayer & player, const GameItem & thing) {
    if (thing.worn < ITEM_EQUIP_SLOTS) {
        if (thing.hero && !GameGetHeroAgentId(player, thing.hero))
            return;  // he hears of it when the hero comes
        player.Send(ItemEquippedMsg{.inventory = thing.hero ? GAME_HERO_INVENTORY_BASE_ID + thing.hero
                                                            : GAME_INVENTORY_ID,
                                    .item = thing.id,
                                    .slot = thing.worn,
                                    .isActive = GameIsItemActive(player, thing)});
    } else if (thing.bag < ITEM_BAGS) {
        player.Send(ItemPlacedMsg{
            .inventory = GAME_INVENTORY_ID, .item = thing.id, .bagSlot = thing.bag, .slot = thing.place});
    } else {
        player.Send(ItemRemovedFromSlotMsg{.item = thing.id});
    }
}

// In each slot: what is not seen is not there.
void GameSendOutfit(GamePlayer & seer, u32 agent, const GameOutfit & outfit) {
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const auto thing = std::ranges::find(outfit, slot, &GameItem::worn);
        const bool isSeen = thing != outfit.end();
        if (isSeen && (thing->hero || !GameGetInventory(seer).Find(thing->id))) GameSendItem(seer, *thing);
        seer.Send(CharEquippedMsg{.agent = agent, .slot = slot, .item = isSeen ? thing->id : 0});
    }
}
static void TellLook(GamePlayer & seer, GamePlayer & player, u32 agent) {
    GameOutfit outfit = GameGetOutfit(player);
    const bool isTown = GameIsOutpost(player.instance->place.map);
    std::erase_if(outfit, [&](const GameItem & thing) { return !GameIsShown(player, thing.worn, isTown); });
    GameSendOutfit(seer, agent, outfit);
}
void GameLooksDifferent(GamePlayer & player, u32 hero) {
    const u32 id = hero ? GameGetHeroAgentId(player, hero) : player.agent;
    GameAgent * const agent = player.instance && id ? GameFindAgent(*player.instance, id) : nullptr;
    if (!agent) return;
    for (GamePlayer * seer : player.instance->players)
        if (seer->hasLoadedMap)
            hero ? GameSendOutfit(*seer, id, GameGetOutfit(player, hero)) : TellLook(*seer, player, id);
    GameArm(*player.instance, *agent, GameGetOutfit(player, hero));
}

static void OnView(GamePlayer & player) {
    GameInventory & has = GameLoadInventory(player);
    player.Send(InventoryMsg{.inventory = GAME_INVENTORY_ID, .isPlayer = 1, .gold = has.gold});
    for (const GameItem & thing : has.things)
        if (!thing.hero) GameSendItem(player, thing);
    for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
        if (has.bags[slot].size) TellBag(player, slot);
    for (const GameItem & thing : has.things)
        if (thing.worn < ITEM_EQUIP_SLOTS ? !thing.hero : thing.bag < ITEM_BAGS) TellPlace(player, thing);
}

static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (agent.player && agent.player->character) return TellLook(seer, *agent.player, agent.id);
    GameSendNpcOutfit(seer, agent);
}

static void OnSave(GamePlayer & player) {
    if (!GameGetInventory(player).things.empty()) Save(player);
}

// --- what changes: he hears of it, and of the storage all who share it

template <class Tell>
static void ForAllWhoHave(GamePlayer & player, u32 bag, Tell tell) {
    tell(player);
    if (GameIsStored(bag))
        for (GamePlayer * other : GameWhoSharesStorage(player)) tell(*other);
}

void GameOnItemChanged(GamePlayer & player, const GameItem & thing) {
    ForAllWhoHave(player, thing.bag, [&](GamePlayer & owner) { GameSendItem(owner, thing); });
    if (thing.worn < ITEM_EQUIP_SLOTS) GameLooksDifferent(player, thing.hero);
    GameOnOfferChanged(player, thing.id, true);
}

static void SetQuantity(GamePlayer & player, GameItem & thing, u32 quantity) {
    thing.quantity = quantity;
    ForAllWhoHave(player, thing.bag, [&](GamePlayer & owner) {
        owner.Send(ItemQuantityMsg{.item = thing.id, .quantity = quantity});
    });
    GameOnOfferChanged(player, thing.id);
}

// --- where things lie

namespace {
struct Spot {  // in a bag, or worn; neither: it is a bag itself, that is in use
    u32 bag = ITEM_BAGS;
    u32 place = 0;
    u32 worn = ITEM_EQUIP_SLOTS;
    u32 hero = 0;
};
}  // namespace

static Spot SpotOf(const GameItem & thing) { return {thing.bag, thing.place, thing.worn, thing.hero}; }

static bool IsBagInUse(const GameInventory & has, u32 item) {
    return std::ranges::any_of(has.bags, [&](const GameBag & bag) { return bag.item == item; });
}

// Others of his account would wear it outside.
static bool LeavesItsOwner(const GameItem & thing, u32 bag) { return thing.isPvp && GameIsStored(bag); }
// Each material has its own place among them, and one bag is for what can be worn.
static bool SuitsBag(const GameItem & thing, u32 bag, u32 place) {
    return bag == BAG_MATERIALS
               ? place == GameItemElement(thing.def)
               : bag != BAG_EQUIPMENT || ItemCliTypeGetEquipSlot(GameItemType(thing.def)) < ITEM_EQUIP_SLOTS;
}
static bool Fits(GamePlayer & player, const GameItem & thing, const Spot & spot) {
    const GameInventory & has = GameGetInventory(player);
    if (GameIsHerosOwn(thing) || !MayPutInto(player, spot.bag)) return false;
    if (LeavesItsOwner(thing, spot.bag)) return false;
    if (spot.worn < ITEM_EQUIP_SLOTS)
        return spot.worn == ItemCliTypeGetEquipSlot(GameItemType(thing.def)) &&
               (!spot.hero || spot.worn <= EQUIP_OFF_HAND);
    return spot.bag < ITEM_BAGS && spot.place < has.bags[spot.bag].size &&
           SuitsBag(thing, spot.bag, spot.place);
}
static bool MayLie(GamePlayer & player, const GameItem & thing, const Spot & spot) {
    return !IsBagInUse(GameGetInventory(player), thing.id) && Fits(player, thing, spot);
}

static void Set(GamePlayer & player, GameItem & thing, const Spot & spot) {
    GameInventory & has = GameGetInventory(player);
    std::list<GameItem> &from = has.In(thing.bag), &to = has.In(spot.bag);
    if (&from != &to) to.splice(to.end(), from, std::ranges::find(from, thing.id, &GameItem::id));
    thing.bag = spot.bag;
    thing.place = spot.place;
    thing.worn = spot.worn;
    thing.hero = spot.hero;
}

static void TellMoved(GamePlayer & player, const GameItem & thing, const Spot & from) {
    const u32 shared = GameIsStored(from.bag) ? from.bag : thing.bag;
    ForAllWhoHave(player, shared, [&](GamePlayer & owner) {
        if (&owner != &player && !GameIsStored(thing.bag))
            return owner.Send(ItemRemovedMsg{.item = thing.id});
        if (&owner != &player && !GameIsStored(from.bag)) GameSendItem(owner, thing);
        TellPlace(owner, thing);
    });
}

static void TellWornChanged(GamePlayer & player, const Spot & spot) {
    if (spot.worn == ITEM_EQUIP_SLOTS) return;
    const GameItem * const off = GameGetInventory(player).Worn(EQUIP_OFF_HAND, spot.hero);
    if (off && spot.worn == EQUIP_MAIN_HAND) TellPlace(player, *off);  // there may be a hand for it
    GameLooksDifferent(player, spot.hero);
}

// The health that it adds is there at once: who changes it in a fight would mend himself.
static bool IsArmour(const Spot & spot) {
    return spot.worn > EQUIP_OFF_HAND && spot.worn < EQUIP_COSTUME && !spot.hero;
}

// What lies there comes to where it was. False: one of them may not lie there, and nothing has changed.
static bool Put(GamePlayer & player, GameItem & thing, const Spot & spot) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const other =
        spot.worn < ITEM_EQUIP_SLOTS ? has.Worn(spot.worn, spot.hero) : has.At(spot.bag, spot.place);
    const Spot from = SpotOf(thing);
    if (LeavesItsOwner(thing, spot.bag) || (other && LeavesItsOwner(*other, from.bag)))
        return GameSendRefusal(player, REFUSED_FOR_MATCHES), false;
    if (other == &thing || !MayLie(player, thing, spot)) return false;
    if (other && !MayLie(player, *other, from)) return GameSendRefusal(player, REFUSED_STACK), false;
    if ((IsArmour(spot) || IsArmour(from)) && GameIsInCombat(player))
        return GameSendRefusal(player, REFUSED_FIGHTING), false;
    Set(player, thing, spot);
    if (other) {
        Set(player, *other, from);
        ForAllWhoHave(player, spot.bag,
                      [&](GamePlayer & owner) { owner.Send(ItemRemovedFromSlotMsg{.item = other->id}); });
    }
    TellMoved(player, thing, from);
    if (other) TellMoved(player, *other, spot);
    for (const Spot & changed : {from, spot}) TellWornChanged(player, changed);
    for (const GameItem * moved : {&thing, other})
        if (moved) GameOnOfferChanged(player, moved->id);
    return true;
}

// --- giving and taking

static bool CanMerge(const GameItem & a, const GameItem & b) {
    return &a != &b && a.def == b.def && a.color == b.color && GameItemFlags(a.def) & ITEM_STACKABLE;
}

// As much as fits onto the other stack. True: all of it.
static bool Merge(GamePlayer & player, u32 from, GameItem & onto, u32 quantity) {
    const u32 moved = std::min(quantity, MAX_ITEM_STACK - std::min(MAX_ITEM_STACK, onto.quantity));
    if (!moved) return false;
    SetQuantity(player, onto, onto.quantity + moved);
    GameTakeItem(player, from, moved);
    return moved == quantity;
}

static void MergeOnto(GamePlayer & player, u32 from, GameItem & onto, u32 quantity) {  // as he asks for it
    if (onto.quantity >= MAX_ITEM_STACK) return GameSendRefusal(player, REFUSED_STACK);
    Merge(player, from, onto, quantity);
}

GameItem * GameFindStack(std::list<GameItem> & things, const GameItem & thing) {
    return FindIn(things, [&](const GameItem & other) {
        return ItemCliBagSlotIsCarried(other.bag) && CanMerge(thing, other) &&
               other.quantity + thing.quantity <= MAX_ITEM_STACK;
    });
}
u32 GameFindBag(const GameInventory & has, const GameItem & thing) {
    for (u32 bag = BAG_BACKPACK; ItemCliBagSlotIsCarried(bag); ++bag)
        if (const u32 place = has.FindFreeSlot(bag); place != ITEM_ANY_SLOT && SuitsBag(thing, bag, place))
            return bag;
    return ITEM_BAGS;
}
bool GameHasRoom(GamePlayer & player, const GameItem & thing, const GameItem * leaves) {
    const bool leavesRoom =
        leaves && ItemCliBagSlotIsCarried(leaves->bag) && SuitsBag(thing, leaves->bag, leaves->place);
    return leavesRoom || GameFindStack(GameGetInventory(player).things, thing) ||
           GameFindBag(GameGetInventory(player), thing) < ITEM_BAGS;
}

static GameItem & Add(GamePlayer & player, GameItem thing, const Spot & spot) {
    thing.id = GameNewItemId();
    thing.bag = ITEM_BAGS;
    GameItem & added = GameGetInventory(player).things.emplace_back(thing);
    Set(player, added, spot);
    ForAllWhoHave(player, spot.bag, [&](GamePlayer & owner) {
        GameSendItem(owner, added);
        TellPlace(owner, added);
    });
    return added;
}
GameItem & GameAddItemAt(GamePlayer & player, GameItem thing, u32 bag, u32 place) {
    return Add(player, thing, {.bag = bag, .place = place});
}

GameItem * GameGiveItem(GamePlayer & player, GameItem thing) {
    GameInventory & has = GameGetInventory(player);
    if (GameItem * stack = GameFindStack(has.things, thing))
        return SetQuantity(player, *stack, stack->quantity + thing.quantity), stack;
    const u32 bag = GameFindBag(has, thing);
    return bag < ITEM_BAGS ? &GameAddItemAt(player, thing, bag, has.FindFreeSlot(bag)) : nullptr;
}

void GameTakeItem(GamePlayer & player, u32 item, u32 quantity) {
    GameItem * const thing = GameGetInventory(player).Find(item);
    if (!thing) return;
    if (quantity < thing->quantity) return SetQuantity(player, *thing, thing->quantity - quantity);
    const Spot was = SpotOf(*thing);
    GameGetInventory(player).In(was.bag).remove_if([&](const GameItem & each) { return each.id == item; });
    ForAllWhoHave(player, was.bag, [&](GamePlayer & owner) { owner.Send(ItemRemovedMsg{.item = item}); });
    TellWornChanged(player, was);
    GameOnOfferChanged(player, item);
}

void GameSetGold(GamePlayer & player, u32 gold) {
    GameGetInventory(player).gold = gold;
    player.Send(InventoryGoldMsg{.inventory = GAME_INVENTORY_ID, .gold = gold});
}

static constexpr char KEPT_THINGS[] = "left things", KEPT_GOLD[] = "left gold";  // for him

void GameKeepFor(GameCharacter & character, const GameItem & thing) {
    const GameSavedItem stored = GameToSavedItem(thing);
    character.saveData[KEPT_THINGS].append(reinterpret_cast<const char *>(&stored), sizeof(stored));
}
void GameKeepGoldFor(GameCharacter & character, u32 gold) {
    character.saveData[KEPT_GOLD] = std::to_string(GameGetSavedNumber(character.saveData, KEPT_GOLD) + gold);
}
void GameGiveKept(GamePlayer & player) {
    GameCharacter & character = *player.character;
    if (const u32 gold = GameGetSavedNumber(character.saveData, KEPT_GOLD))
        GameSetGold(player, GameGetInventory(player).gold + gold);
    character.saveData.erase(KEPT_GOLD);
    const std::string things = std::exchange(character.saveData[KEPT_THINGS], "");
    for (usize at = 0; at + sizeof(GameSavedItem) <= things.size(); at += sizeof(GameSavedItem)) {
        const GameItem thing = GameFromSavedItem(MemLoad<GameSavedItem>(things.data() + at));
        if (!GameGiveItem(player, thing)) GameKeepFor(character, thing);
    }
    if (!character.saveData[KEPT_THINGS].empty())
        GameSendSystemText(
            player, "Your bags are full. You will receive your remaining items the next time you travel.");
}

bool GameEquip(GamePlayer & player, u32 item, u32 hero) {
    GameItem * const thing = GameFindItem(player, item);
    const u32 slot = thing ? ItemCliTypeGetEquipSlot(GameItemType(thing->def)) : ITEM_EQUIP_SLOTS;
    return slot < ITEM_EQUIP_SLOTS && Put(player, *thing, {.worn = slot, .hero = hero});
}

bool GameEquipNew(GamePlayer & player, const GameItem & thing, u32 hero) {
    const Spot spot = {.worn = ItemCliTypeGetEquipSlot(GameItemType(thing.def)), .hero = hero};
    if (!Fits(player, thing, spot)) return false;
    if (IsArmour(spot) && GameIsInCombat(player)) return GameSendRefusal(player, REFUSED_FIGHTING), false;
    if (GameItem * const previous = GameGetInventory(player).Worn(spot.worn, hero)) {
        Set(player, *previous, {});  // nobody sees him without it
        GameTakeItem(player, previous->id, previous->quantity);
    }
    Add(player, thing, spot);
    TellWornChanged(player, spot);
    return true;
}

static bool TakeOff(GamePlayer & player, u32 hero, u32 slot, u32 bag, u32 place) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const thing = slot < ITEM_EQUIP_SLOTS ? has.Worn(slot, hero) : nullptr;
    if (!thing || bag >= ITEM_BAGS) return false;
    if (place == ITEM_ANY_SLOT || has.At(bag, place)) place = has.FindFreeSlot(bag);
    if (place == ITEM_ANY_SLOT) return GameSendRefusal(player, REFUSED_NO_ROOM), false;
    return Put(player, *thing, {.bag = bag, .place = place});
}
bool GameUnequip(GamePlayer & player, u32 slot, u32 hero) {
    GameInventory & has = GameGetInventory(player);
    const GameItem * const thing = has.Worn(slot, hero);
    const u32 bag = thing ? GameFindBag(has, *thing) : ITEM_BAGS;
    return TakeOff(player, hero, slot, bag < ITEM_BAGS ? bag : u32{BAG_BACKPACK}, ITEM_ANY_SLOT);
}

// --- what he asks for

static u32 PlaceFor(GameInventory & has, const GameItem & thing, u32 bag, u32 place) {
    return bag == BAG_MATERIALS     ? GameItemElement(thing.def)
           : place == ITEM_ANY_SLOT ? has.FindFreeSlot(bag)
                                    : place;
}

static void OnMove(GamePlayer & player, const ItemMoveTo & ask) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const thing = GameFindItem(player, ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    if (!thing || bag >= ITEM_BAGS || !MayPutInto(player, bag) || IsBagInUse(has, ask.item)) return;
    if (ask.slot == ITEM_ANY_SLOT)
        for (GameItem & other : has.In(bag))
            if (other.bag == bag && CanMerge(*thing, other) &&
                Merge(player, thing->id, other, thing->quantity))
                return;
    const u32 place = PlaceFor(has, *thing, bag, ask.slot);
    if (place == ITEM_ANY_SLOT || !SuitsBag(*thing, bag, place))
        return GameSendRefusal(player, REFUSED_STACK);
    GameItem * const other = has.At(bag, place);
    if (other && CanMerge(*thing, *other))
        MergeOnto(player, thing->id, *other, thing->quantity);
    else if (!other || thing->worn == ITEM_EQUIP_SLOTS)  // worn things need a free place
        Put(player, *thing, {.bag = bag, .place = place});
}

void GameMoveItem(GamePlayer & player, u32 item, u32 bagId, u32 place) {
    OnMove(player, {.item = item, .bag = bagId, .slot = place});
}

static void OnSplit(GamePlayer & player, const ItemSplit & ask) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const thing = GameFindItem(player, ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    if (!thing || thing->bag == ITEM_BAGS || bag >= ITEM_BAGS || !ask.quantity ||
        ask.quantity > thing->quantity)
        return;
    const u32 place = PlaceFor(has, *thing, bag, ask.slot);
    GameItem * const other = has.At(bag, place);
    if (place == ITEM_ANY_SLOT || !MayLie(player, *thing, {.bag = bag, .place = place}) ||
        (other && !CanMerge(*thing, *other)))
        return GameSendRefusal(player, REFUSED_STACK);
    if (other) return MergeOnto(player, thing->id, *other, ask.quantity);
    GameItem part = *thing;
    part.quantity = ask.quantity;
    GameTakeItem(player, thing->id, ask.quantity);
    GameAddItemAt(player, part, bag, place);
}

static void OnEquip(GamePlayer & player, const CharEquip & ask) { GameEquip(player, ask.item); }
static void OnUnequip(GamePlayer & player, const CharUnequip & ask) {
    TakeOff(player, 0, ask.equipSlot, GameGetInventory(player).SlotOf(ask.bag), ask.slot);
}
static void OnHeroEquip(GamePlayer & player, const CharHeroEquip & ask) {
    if (const GameCharRef who = GameToCharRef(player, ask.agent); who.kind == GameCharRef::HERO)
        GameEquip(player, ask.item, who.hero);
}
static void OnHeroUnequip(GamePlayer & player, const CharHeroUnequip & ask) {
    if (const GameCharRef who = GameToCharRef(player, ask.agent); who.kind == GameCharRef::HERO)
        TakeOff(player, who.hero, ask.equipSlot, GameGetInventory(player).SlotOf(ask.bag), ask.slot);
}

static void OnDestroy(GamePlayer & player, const ItemDestroy & ask) {
    const GameItem * const thing = GameFindItem(player, ask.item);
    if (thing && GameLetGo(player, *thing)) GameTakeItem(player, ask.item, thing->quantity);
}

static void OnUse(GamePlayer & player, const ItemUse & ask) {  // food, drink, scrolls and books
    const GameItem * const thing = GameFindItem(player, ask.item);
    GameAgent * const agent = GameFindPlayerAgent(player);
    if (!thing) return;
    if (thing->def == GAME_ITEM_TOME) return GameOpenTome(player, thing->id);
    if (GameItemBook(thing->def) != ITEM_BOOKS) return player.Send(BookOpenedMsg{.item = ask.item});
    if (GameItemType(thing->def) != ITEM_TYPE_USABLE && GameItemType(thing->def) != ITEM_TYPE_SCROLL) return;
    if (agent && agent->IsDead()) return GameSendRefusal(player, REFUSED_FALLEN);
    const auto modifiers = GameItemModifiers(thing->def);
    if (agent && agent->health >= 1 &&
        std::ranges::count(modifiers, GAME_MODIFIER_HEALS, &ItemModifier::kind))
        return GameSendRefusal(player, REFUSED_NOT_HURT);
    for (const ItemModifier & modifier : modifiers)
        if (agent && modifier.kind == GAME_MODIFIER_HEALS)
            GameDamageOrHeal(*player.instance, *agent,
                             -static_cast<f32>(modifier.value) / static_cast<f32>(agent->maxHealth),
                             agent->id);
    GameTakeItem(player, ask.item, 1);
}

// --- bags

static u32 RoomOf(u32 def) { return def == GAME_ITEM_BACKPACK ? 20 : def == GAME_ITEM_BELT_POUCH ? 5 : 10; }

static void OnEquipBag(GamePlayer & player, const ItemEquipBag & ask) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const thing = GameFindItem(player, ask.item);
    u32 slot = ask.slot;
    if (slot == ITEM_ANY_SLOT)
        for (slot = BAG_BELT_POUCH; slot <= BAG_EQUIPMENT && has.bags[slot].size;) ++slot;
    if (!thing || GameItemType(thing->def) != ITEM_TYPE_BAG || IsBagInUse(has, ask.item)) return;
    if (slot > BAG_EQUIPMENT) return GameSendRefusal(player, REFUSED_NO_BAG);
    if (has.bags[slot].size) return;
    const Spot from = SpotOf(*thing);
    Set(player, *thing, {});
    TellMoved(player, *thing, from);
    has.AddBag(slot, RoomOf(thing->def), thing->id);
    TellBag(player, slot);
    GameOnOfferChanged(player, thing->id);
}

static void OnMoveBag(GamePlayer & player, const ItemMoveBag & ask) {
    GameInventory & has = GameGetInventory(player);
    if (ask.from == ask.to || ask.from > BAG_EQUIPMENT || ask.to > BAG_EQUIPMENT || !has.bags[ask.from].size)
        return;
    const auto isMoved = [&](const GameItem & thing) { return thing.bag == ask.from || thing.bag == ask.to; };
    const auto otherOf = [&](const GameItem & thing) { return ask.from + ask.to - thing.bag; };
    for (const GameItem & thing : has.things)
        if (isMoved(thing) && !SuitsBag(thing, otherOf(thing), thing.place))
            return GameSendRefusal(player, REFUSED_STACK);
    std::swap(has.bags[ask.from], has.bags[ask.to]);
    for (GameItem & thing : has.things)
        if (isMoved(thing)) thing.bag = otherOf(thing);
    player.Send(BagSwappedMsg{.inventory = GAME_INVENTORY_ID, .slot = ask.from, .otherSlot = ask.to});
}

// An empty one is an item again. False: something lies in it, or it is his backpack.
static bool TakeOffBag(GamePlayer & player, u32 item) {
    GameInventory & has = GameGetInventory(player);
    u32 slot = 0;
    while (has.bags[slot].item != item) ++slot;
    if (!slot || has.Find(item)->def == GAME_ITEM_BACKPACK ||
        std::ranges::count(has.things, slot, &GameItem::bag))
        return false;
    has.bags[slot] = {};
    player.Send(BagRemovedMsg{.inventory = GAME_INVENTORY_ID, .slot = slot});
    return true;
}
bool GameLetGo(GamePlayer & player, const GameItem & thing) {
    return !GameIsHerosOwn(thing) &&
           (!IsBagInUse(GameGetInventory(player), thing.id) || TakeOffBag(player, thing.id));
}

static void OnBagAsItem(GamePlayer & player, const ItemMoveBagAsItem & ask) {
    GameInventory & has = GameGetInventory(player);
    GameItem * const thing = has.Find(ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.slot;
    if (!thing || !IsBagInUse(has, ask.item) || bag >= ITEM_BAGS || has.bags[bag].item == ask.item) return;
    if (place == ITEM_ANY_SLOT) place = has.FindFreeSlot(bag);
    const Spot spot = {.bag = bag, .place = place};
    if (place == ITEM_ANY_SLOT || has.At(bag, place) || !Fits(player, *thing, spot))
        return GameSendRefusal(player, REFUSED_STACK);
    if (TakeOffBag(player, ask.item)) Put(player, *thing, spot);
}

// What waits for him, as far as there is room.
static void OnAcceptAll(GamePlayer & player, const ItemAcceptAll & ask) {
    GameInventory & has = GameGetInventory(player);
    std::vector<u32> waiting;
    if (has.SlotOf(ask.bag) != BAG_AUXILIARY) return;
    for (const GameItem & thing : has.things)
        if (thing.bag == BAG_AUXILIARY) waiting.push_back(thing.id);
    for (const u32 item : waiting)
        for (u32 bag = 0; bag < BAG_EQUIPMENT; ++bag)
            if (const GameItem * const thing = has.Find(item); thing && thing->bag == BAG_AUXILIARY)
                OnMove(player, {.item = item, .bag = has.bags[bag].id, .slot = ITEM_ANY_SLOT});
}

// Refused: no kit here is for that.
static void OnApply(GamePlayer &, const ItemApply &) {}

static const GameHandler HANDLERS[] = {
    GameHandles<OnApply>(),      GameHandles<OnMove>(),      GameHandles<OnSplit>(),
    GameHandles<OnEquip>(),      GameHandles<OnUnequip>(),   GameHandles<OnUse>(),
    GameHandles<OnEquipBag>(),   GameHandles<OnMoveBag>(),   GameHandles<OnBagAsItem>(),
    GameHandles<OnDestroy>(),    GameHandles<OnAcceptAll>(), GameHandles<OnHeroEquip>(),
    GameHandles<OnHeroUnequip>()};
const PeerTopic PEER_ITCLIINV = {
    .handlers = HANDLERS, .onView = OnView, .onAgent = OnAgent, .onSave = OnSave};
