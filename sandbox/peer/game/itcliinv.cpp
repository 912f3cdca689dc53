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

std::list<GameThing> & GameBelongings::In(u32 bag) {
    return GameIsStored(bag) && storage ? storage->things : things;
}
template <class Wanted>
static GameThing * FindIn(std::list<GameThing> & things, Wanted isWanted) {
    const auto at = std::ranges::find_if(things, isWanted);
    return at == things.end() ? nullptr : &*at;
}
GameThing * GameBelongings::Find(u32 id) {
    const auto isIt = [=](const GameThing & thing) { return thing.id == id; };
    GameThing * const carried = FindIn(things, isIt);
    return carried || !storage ? carried : FindIn(storage->things, isIt);
}
GameThing * GameBelongings::At(u32 bag, u32 place) {
    return FindIn(In(bag), [=](const GameThing & thing) { return thing.bag == bag && thing.place == place; });
}
GameThing * GameBelongings::Worn(u32 slot, u32 hero) {
    return FindIn(things, [=](const GameThing & thing) { return thing.worn == slot && thing.hero == hero; });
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

static bool IsAtHand(const GamePlayer & player, u32 bag) {
    return !GameIsStored(bag) || GameIsOutpost(player.instance->place.map);
}
// What lies on a page that he no longer has can be taken out.
static bool MayPutInto(const GamePlayer & player, u32 bag) {
    return IsAtHand(player, bag) &&
           (bag < BAG_STORAGE || bag >= ITEM_BAGS || bag - BAG_STORAGE < GameStoragePages(player));
}
GameThing * GameFindThing(GamePlayer & player, u32 item) {
    GameThing * const thing = GameGetBelongings(player).Find(item);
    const bool isThere = thing && (!thing->hero || GameHeroAgent(player, thing->hero));
    return isThere && IsAtHand(player, thing->bag) ? thing : nullptr;
}

u32 GameNewThingId() {
    constexpr u32 FIRST = 1000000;  // henchmen (pycli.cpp) and townsfolk (gamepeople.cpp) have those below
    static std::atomic<u32> s_last = FIRST;
    return ++s_last;
}

// --- keeping it

GameStoredThing GameStore(const GameThing & thing) {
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
static u32 ColorOf(const GameStoredThing & stored) {
    constexpr u32 SOME_COLOR = 4, BUTTON = 1 << 5;
    if (stored.def == GAME_ITEM_ALBUM) return stored.color | BUTTON;
    return stored.def == GAME_ITEM_DYE && !stored.color ? SOME_COLOR : stored.color;
}
GameThing GameRestore(const GameStoredThing & stored) {
    return {.id = GameNewThingId(),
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

constexpr u8 OF_WHOEVER_HAS_IT = 1;         // older servers knew no more
u8 GameMarkOf(const GamePlayer & player) {  // one of 254: hardly ever that of another character, too
    return static_cast<u8>(2 + player.character->key.bytes[0] % 254);
}
bool GameServesBetter(const GamePlayer & player, const GameThing & thing) {
    return thing.owner && (thing.owner == OF_WHOEVER_HAS_IT || thing.owner == GameMarkOf(player));
}

struct StoredCarried {
    GameStoredThing thing;
    u32 worn;
    u32 isOwned;  // where the oldest servers wrote it
    u32 isBagIn;  // the slot that it is the bag of, plus 1
};

// Whoever is made for matches begins with what he could make himself: templates put other pieces in its place.
bool GameIsForMatches(const GamePlayer & player) { return player.character->saveData.contains("matches"); }
constexpr char GEAR_IS_MARKED[] = "2";  // that block; former servers wrote 1, and gave him ordinary things
static bool IsFirstGear(const GamePlayer & player, const GameThing & worn) {
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const GameOutfit gear = GameFirstGear(profession);
    return worn.worn < ITEM_EQUIP_SLOTS && std::ranges::count(gear, worn.def, &GameThing::def);
}

static void Begin(GamePlayer & player) {  // a new character
    GameBelongings & has = GameGetBelongings(player);
    has.gold = 1250;
    const auto Add = [&](u32 def, u32 quantity = 1, u32 color = 0) -> GameThing & {
        return has.things.emplace_back(
            GameThing{.id = GameNewThingId(), .def = def, .quantity = quantity, .color = color});
    };
    const auto AddBag = [&](u32 slot, u32 def, u32 size) { has.AddBag(slot, size, Add(def).id); };
    AddBag(BAG_BACKPACK, GAME_ITEM_BACKPACK, 20);
    AddBag(BAG_BELT_POUCH, GAME_ITEM_BELT_POUCH, 5);
    const auto Wear = [&](u32 def, u32 color) {
        const u32 slot = ItemCliTypeGetEquipSlot(GameThingType(def));
        if (slot >= ITEM_EQUIP_SLOTS) return;
        GameThing & thing = Add(def, 1, color);
        thing.worn = slot, thing.isPvp = GameIsForMatches(player);
    };
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
    const std::string & dyes = player.character->saveData["dyes"];  // as he was made; a letter for each slot
    for (const GameThing & thing : GameFirstGear(profession))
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
        const auto isWorn = [&](const GameThing & thing) {
            return thing.def == each.def && thing.worn < ITEM_EQUIP_SLOTS;
        };
        if (std::ranges::any_of(has.things, isWorn)) continue;
        GameThing & thing = Add(each.def, each.quantity, each.color);
        thing.bag = BAG_BACKPACK;
        thing.place = place++;
    }
}

GameBelongings & GameReadBelongings(GamePlayer & player) {
    GameBelongings & has = GameGetBelongings(player);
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
        GameThing & thing = has.things.emplace_back(GameRestore(stored.thing));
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
bool GameIsCarried(const GameThing & thing) { return !thing.hero && !GameIsStored(thing.bag); }
static void Save(GamePlayer & player) {
    GameBelongings & has = GameGetBelongings(player);
    std::string & block = player.character->saveData["items"];
    block.assign(reinterpret_cast<const char *>(&has.gold), sizeof(u32));
    for (const GameThing & thing : has.things) {
        if (!GameIsCarried(thing)) continue;  // others keep that
        StoredCarried stored = {.thing = GameStore(thing), .worn = thing.worn, .isOwned = 0, .isBagIn = 0};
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

bool GameIsHeld(GamePlayer & player, const GameThing & thing) {
    const GameThing * const main = GameGetBelongings(player).Worn(EQUIP_MAIN_HAND, thing.hero);
    return thing.worn != EQUIP_OFF_HAND || !main || !(GameThingFlags(main->def) & ITEM_TWO_HANDS);
}
GameOutfit GameOutfitOf(GamePlayer & player, u32 hero) {
    GameOutfit outfit;
    for (const GameThing & thing : GameGetBelongings(player).things)
        if (thing.worn < ITEM_EQUIP_SLOTS && thing.hero == hero && GameIsHeld(player, thing))
            outfit.push_back(thing);
    return outfit;
}

static void TellPlace(GamePlayer & player, const GameThing & thing) {
    if (thing.worn < ITEM_EQUIP_SLOTS) {
        if (thing.hero && !GameHeroAgent(player, thing.hero)) return;  // he hears of it when the hero comes
        player.Send(ItemTellWorn{.inventory = thing.hero ? GAME_HERO_INVENTORY + thing.hero : GAME_INVENTORY,
                                 .item = thing.id,
                                 .slot = thing.worn,
                                 .isActive = GameIsHeld(player, thing)});
    } else if (thing.bag < ITEM_BAGS) {
        player.Send(ItemTellPlaced{
            .inventory = GAME_INVENTORY, .item = thing.id, .bag = thing.bag, .place = thing.place});
    } else {
        player.Send(ItemTellTaken{.item = thing.id});
    }
}

// In each slot: what is not seen is not there.
void GameTellOutfit(GamePlayer & seer, u32 agent, const GameOutfit & outfit) {
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        const auto thing = std::ranges::find(outfit, slot, &GameThing::worn);
        const bool isSeen = thing != outfit.end();
        if (isSeen && (thing->hero || !GameGetBelongings(seer).Find(thing->id))) GameTellThing(seer, *thing);
        seer.Send(CharTellWorn{.agent = agent, .slot = slot, .item = isSeen ? thing->id : 0});
    }
}
static void TellLook(GamePlayer & seer, GamePlayer & player, u32 agent) {
    GameOutfit outfit = GameOutfitOf(player);
    const bool isTown = GameIsOutpost(player.instance->place.map);
    std::erase_if(outfit, [&](const GameThing & thing) { return !GameIsShown(player, thing.worn, isTown); });
    GameTellOutfit(seer, agent, outfit);
}
void GameLooksDifferent(GamePlayer & player, u32 hero) {
    const u32 id = hero ? GameHeroAgent(player, hero) : player.agent;
    GameAgent * const agent = player.instance && id ? GameFindAgent(*player.instance, id) : nullptr;
    if (!agent) return;
    for (GamePlayer * seer : player.instance->players)
        if (seer->hasLoadedMap)
            hero ? GameTellOutfit(*seer, id, GameOutfitOf(player, hero)) : TellLook(*seer, player, id);
    GameArm(*player.instance, *agent, GameOutfitOf(player, hero));
}

static void OnView(GamePlayer & player) {
    GameBelongings & has = GameReadBelongings(player);
    player.Send(InventoryTell{.inventory = GAME_INVENTORY, .isPlayer = 1, .gold = has.gold});
    for (const GameThing & thing : has.things)
        if (!thing.hero) GameTellThing(player, thing);
    for (u32 slot = 0; slot < ITEM_BAGS; ++slot)
        if (has.bags[slot].size) TellBag(player, slot);
    for (const GameThing & thing : has.things)
        if (thing.worn < ITEM_EQUIP_SLOTS ? !thing.hero : thing.bag < ITEM_BAGS) TellPlace(player, thing);
}

static void OnAgent(GamePlayer & seer, const GameAgent & agent) {
    if (agent.player && agent.player->character) return TellLook(seer, *agent.player, agent.id);
    GameDressFolk(seer, agent);
}

static void OnKeep(GamePlayer & player) {
    if (!GameGetBelongings(player).things.empty()) Save(player);
}

// --- what changes: he hears of it, and of the storage all who share it

template <class Tell>
static void ForAllWhoHave(GamePlayer & player, u32 bag, Tell tell) {
    tell(player);
    if (GameIsStored(bag))
        for (GamePlayer * other : GameWhoSharesStorage(player)) tell(*other);
}

void GameThingChanged(GamePlayer & player, const GameThing & thing) {
    ForAllWhoHave(player, thing.bag, [&](GamePlayer & owner) { GameTellThing(owner, thing); });
    if (thing.worn < ITEM_EQUIP_SLOTS) GameLooksDifferent(player, thing.hero);
    GameOfferChanged(player, thing.id, true);
}

static void SetQuantity(GamePlayer & player, GameThing & thing, u32 quantity) {
    thing.quantity = quantity;
    ForAllWhoHave(player, thing.bag, [&](GamePlayer & owner) {
        owner.Send(ItemTellQuantity{.item = thing.id, .quantity = quantity});
    });
    GameOfferChanged(player, thing.id);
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

static Spot SpotOf(const GameThing & thing) { return {thing.bag, thing.place, thing.worn, thing.hero}; }

static bool IsBagInUse(const GameBelongings & has, u32 item) {
    return std::ranges::any_of(has.bags, [&](const GameBag & bag) { return bag.item == item; });
}

// Others of his account would wear it outside.
static bool LeavesItsOwner(const GameThing & thing, u32 bag) { return thing.isPvp && GameIsStored(bag); }
// Each material has its own place among them, and one bag is for what can be worn.
static bool SuitsBag(const GameThing & thing, u32 bag, u32 place) {
    return bag == BAG_MATERIALS
               ? place == GameThingElement(thing.def)
               : bag != BAG_EQUIPMENT || ItemCliTypeGetEquipSlot(GameThingType(thing.def)) < ITEM_EQUIP_SLOTS;
}
static bool Fits(GamePlayer & player, const GameThing & thing, const Spot & spot) {
    const GameBelongings & has = GameGetBelongings(player);
    if (GameIsHerosOwn(thing) || !MayPutInto(player, spot.bag)) return false;
    if (LeavesItsOwner(thing, spot.bag)) return false;
    if (spot.worn < ITEM_EQUIP_SLOTS)
        return spot.worn == ItemCliTypeGetEquipSlot(GameThingType(thing.def)) &&
               (!spot.hero || spot.worn <= EQUIP_OFF_HAND);
    return spot.bag < ITEM_BAGS && spot.place < has.bags[spot.bag].size &&
           SuitsBag(thing, spot.bag, spot.place);
}
static bool MayLie(GamePlayer & player, const GameThing & thing, const Spot & spot) {
    return !IsBagInUse(GameGetBelongings(player), thing.id) && Fits(player, thing, spot);
}

static void Set(GamePlayer & player, GameThing & thing, const Spot & spot) {
    GameBelongings & has = GameGetBelongings(player);
    std::list<GameThing> &from = has.In(thing.bag), &to = has.In(spot.bag);
    if (&from != &to) to.splice(to.end(), from, std::ranges::find(from, thing.id, &GameThing::id));
    thing.bag = spot.bag;
    thing.place = spot.place;
    thing.worn = spot.worn;
    thing.hero = spot.hero;
}

static void TellMoved(GamePlayer & player, const GameThing & thing, const Spot & from) {
    const u32 shared = GameIsStored(from.bag) ? from.bag : thing.bag;
    ForAllWhoHave(player, shared, [&](GamePlayer & owner) {
        if (&owner != &player && !GameIsStored(thing.bag)) return owner.Send(ItemTellGone{.item = thing.id});
        if (&owner != &player && !GameIsStored(from.bag)) GameTellThing(owner, thing);
        TellPlace(owner, thing);
    });
}

static void TellWornChanged(GamePlayer & player, const Spot & spot) {
    if (spot.worn == ITEM_EQUIP_SLOTS) return;
    const GameThing * const off = GameGetBelongings(player).Worn(EQUIP_OFF_HAND, spot.hero);
    if (off && spot.worn == EQUIP_MAIN_HAND) TellPlace(player, *off);  // there may be a hand for it
    GameLooksDifferent(player, spot.hero);
}

// The health that it adds is there at once: who changes it in a fight would mend himself.
static bool IsArmour(const Spot & spot) {
    return spot.worn > EQUIP_OFF_HAND && spot.worn < EQUIP_COSTUME && !spot.hero;
}

// What lies there comes to where it was. False: one of them may not lie there, and nothing has changed.
static bool Put(GamePlayer & player, GameThing & thing, const Spot & spot) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const other =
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
                      [&](GamePlayer & owner) { owner.Send(ItemTellTaken{.item = other->id}); });
    }
    TellMoved(player, thing, from);
    if (other) TellMoved(player, *other, spot);
    for (const Spot & changed : {from, spot}) TellWornChanged(player, changed);
    for (const GameThing * moved : {&thing, other})
        if (moved) GameOfferChanged(player, moved->id);
    return true;
}

// --- giving and taking

static bool CanMerge(const GameThing & a, const GameThing & b) {
    return &a != &b && a.def == b.def && a.color == b.color && GameThingFlags(a.def) & ITEM_STACKS;
}

// As much as fits onto the other stack. True: all of it.
static bool Merge(GamePlayer & player, u32 from, GameThing & onto, u32 quantity) {
    const u32 moved = std::min(quantity, ITEM_STACK_MOST - std::min(ITEM_STACK_MOST, onto.quantity));
    if (!moved) return false;
    SetQuantity(player, onto, onto.quantity + moved);
    GameTake(player, from, moved);
    return moved == quantity;
}

static void MergeOnto(GamePlayer & player, u32 from, GameThing & onto, u32 quantity) {  // as he asks for it
    if (onto.quantity >= ITEM_STACK_MOST) return GameSendRefusal(player, REFUSED_STACK);
    Merge(player, from, onto, quantity);
}

GameThing * GameFindStack(std::list<GameThing> & things, const GameThing & thing) {
    return FindIn(things, [&](const GameThing & other) {
        return ItemCliBagSlotIsCarried(other.bag) && CanMerge(thing, other) &&
               other.quantity + thing.quantity <= ITEM_STACK_MOST;
    });
}
u32 GameFindBag(const GameBelongings & has, const GameThing & thing) {
    for (u32 bag = BAG_BACKPACK; ItemCliBagSlotIsCarried(bag); ++bag)
        if (const u32 place = has.FreePlace(bag); place != ITEM_ANY_PLACE && SuitsBag(thing, bag, place))
            return bag;
    return ITEM_BAGS;
}
bool GameHasRoom(GamePlayer & player, const GameThing & thing, const GameThing * leaves) {
    const bool leavesRoom =
        leaves && ItemCliBagSlotIsCarried(leaves->bag) && SuitsBag(thing, leaves->bag, leaves->place);
    return leavesRoom || GameFindStack(GameGetBelongings(player).things, thing) ||
           GameFindBag(GameGetBelongings(player), thing) < ITEM_BAGS;
}

static GameThing & Add(GamePlayer & player, GameThing thing, const Spot & spot) {
    thing.id = GameNewThingId();
    thing.bag = ITEM_BAGS;
    GameThing & added = GameGetBelongings(player).things.emplace_back(thing);
    Set(player, added, spot);
    ForAllWhoHave(player, spot.bag, [&](GamePlayer & owner) {
        GameTellThing(owner, added);
        TellPlace(owner, added);
    });
    return added;
}
GameThing & GamePutNew(GamePlayer & player, GameThing thing, u32 bag, u32 place) {
    return Add(player, thing, {.bag = bag, .place = place});
}

GameThing * GameGive(GamePlayer & player, GameThing thing) {
    GameBelongings & has = GameGetBelongings(player);
    if (GameThing * stack = GameFindStack(has.things, thing))
        return SetQuantity(player, *stack, stack->quantity + thing.quantity), stack;
    const u32 bag = GameFindBag(has, thing);
    return bag < ITEM_BAGS ? &GamePutNew(player, thing, bag, has.FreePlace(bag)) : nullptr;
}

void GameTake(GamePlayer & player, u32 item, u32 quantity) {
    GameThing * const thing = GameGetBelongings(player).Find(item);
    if (!thing) return;
    if (quantity < thing->quantity) return SetQuantity(player, *thing, thing->quantity - quantity);
    const Spot was = SpotOf(*thing);
    GameGetBelongings(player).In(was.bag).remove_if([&](const GameThing & each) { return each.id == item; });
    ForAllWhoHave(player, was.bag, [&](GamePlayer & owner) { owner.Send(ItemTellGone{.item = item}); });
    TellWornChanged(player, was);
    GameOfferChanged(player, item);
}

void GameSetGold(GamePlayer & player, u32 gold) {
    GameGetBelongings(player).gold = gold;
    player.Send(InventoryTellGold{.inventory = GAME_INVENTORY, .gold = gold});
}

static constexpr char KEPT_THINGS[] = "left things", KEPT_GOLD[] = "left gold";  // for him

void GameKeepFor(GameCharacter & character, const GameThing & thing) {
    const GameStoredThing stored = GameStore(thing);
    character.saveData[KEPT_THINGS].append(reinterpret_cast<const char *>(&stored), sizeof(stored));
}
void GameKeepGoldFor(GameCharacter & character, u32 gold) {
    character.saveData[KEPT_GOLD] = std::to_string(GameGetSavedNumber(character.saveData, KEPT_GOLD) + gold);
}
void GameGiveKept(GamePlayer & player) {
    GameCharacter & character = *player.character;
    if (const u32 gold = GameGetSavedNumber(character.saveData, KEPT_GOLD))
        GameSetGold(player, GameGetBelongings(player).gold + gold);
    character.saveData.erase(KEPT_GOLD);
    const std::string things = std::exchange(character.saveData[KEPT_THINGS], "");
    for (usize at = 0; at + sizeof(GameStoredThing) <= things.size(); at += sizeof(GameStoredThing)) {
        const GameThing thing = GameRestore(MemLoad<GameStoredThing>(things.data() + at));
        if (!GameGive(player, thing)) GameKeepFor(character, thing);
    }
    if (!character.saveData[KEPT_THINGS].empty())
        GameSendSystemText(player, "Your bags are full. What is left of yours comes with your next journey.");
}

bool GameWear(GamePlayer & player, u32 item, u32 hero) {
    GameThing * const thing = GameFindThing(player, item);
    const u32 slot = thing ? ItemCliTypeGetEquipSlot(GameThingType(thing->def)) : ITEM_EQUIP_SLOTS;
    return slot < ITEM_EQUIP_SLOTS && Put(player, *thing, {.worn = slot, .hero = hero});
}

bool GameWearNew(GamePlayer & player, const GameThing & thing, u32 hero) {
    const Spot spot = {.worn = ItemCliTypeGetEquipSlot(GameThingType(thing.def)), .hero = hero};
    if (!Fits(player, thing, spot)) return false;
    if (IsArmour(spot) && GameIsInCombat(player)) return GameSendRefusal(player, REFUSED_FIGHTING), false;
    if (GameThing * const former = GameGetBelongings(player).Worn(spot.worn, hero)) {
        Set(player, *former, {});  // nobody sees him without it
        GameTake(player, former->id, former->quantity);
    }
    Add(player, thing, spot);
    TellWornChanged(player, spot);
    return true;
}

static bool TakeOff(GamePlayer & player, u32 hero, u32 slot, u32 bag, u32 place) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = slot < ITEM_EQUIP_SLOTS ? has.Worn(slot, hero) : nullptr;
    if (!thing || bag >= ITEM_BAGS) return false;
    if (place == ITEM_ANY_PLACE || has.At(bag, place)) place = has.FreePlace(bag);
    if (place == ITEM_ANY_PLACE) return GameSendRefusal(player, REFUSED_NO_ROOM), false;
    return Put(player, *thing, {.bag = bag, .place = place});
}
bool GameTakeOff(GamePlayer & player, u32 slot, u32 hero) {
    GameBelongings & has = GameGetBelongings(player);
    const GameThing * const thing = has.Worn(slot, hero);
    const u32 bag = thing ? GameFindBag(has, *thing) : ITEM_BAGS;
    return TakeOff(player, hero, slot, bag < ITEM_BAGS ? bag : u32{BAG_BACKPACK}, ITEM_ANY_PLACE);
}

// --- what he asks for

static u32 PlaceFor(GameBelongings & has, const GameThing & thing, u32 bag, u32 place) {
    return bag == BAG_MATERIALS      ? GameThingElement(thing.def)
           : place == ITEM_ANY_PLACE ? has.FreePlace(bag)
                                     : place;
}

static void OnMove(GamePlayer & player, const ItemMoveTo & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = GameFindThing(player, ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    if (!thing || bag >= ITEM_BAGS || !MayPutInto(player, bag) || IsBagInUse(has, ask.item)) return;
    if (ask.place == ITEM_ANY_PLACE)
        for (GameThing & other : has.In(bag))
            if (other.bag == bag && CanMerge(*thing, other) &&
                Merge(player, thing->id, other, thing->quantity))
                return;
    const u32 place = PlaceFor(has, *thing, bag, ask.place);
    if (place == ITEM_ANY_PLACE || !SuitsBag(*thing, bag, place))
        return GameSendRefusal(player, REFUSED_STACK);
    GameThing * const other = has.At(bag, place);
    if (other && CanMerge(*thing, *other))
        MergeOnto(player, thing->id, *other, thing->quantity);
    else if (!other || thing->worn == ITEM_EQUIP_SLOTS)  // worn things need a free place
        Put(player, *thing, {.bag = bag, .place = place});
}

void GamePutInto(GamePlayer & player, u32 item, u32 bagId, u32 place) {
    OnMove(player, {.item = item, .bag = bagId, .place = place});
}

static void OnSplit(GamePlayer & player, const ItemSplit & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = GameFindThing(player, ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    if (!thing || thing->bag == ITEM_BAGS || bag >= ITEM_BAGS || !ask.quantity ||
        ask.quantity > thing->quantity)
        return;
    const u32 place = PlaceFor(has, *thing, bag, ask.place);
    GameThing * const other = has.At(bag, place);
    if (place == ITEM_ANY_PLACE || !MayLie(player, *thing, {.bag = bag, .place = place}) ||
        (other && !CanMerge(*thing, *other)))
        return GameSendRefusal(player, REFUSED_STACK);
    if (other) return MergeOnto(player, thing->id, *other, ask.quantity);
    GameThing part = *thing;
    part.quantity = ask.quantity;
    GameTake(player, thing->id, ask.quantity);
    GamePutNew(player, part, bag, place);
}

static void OnEquip(GamePlayer & player, const CharEquip & ask) { GameWear(player, ask.item); }
static void OnUnequip(GamePlayer & player, const CharUnequip & ask) {
    TakeOff(player, 0, ask.slot, GameGetBelongings(player).SlotOf(ask.bag), ask.place);
}
static void OnHeroEquip(GamePlayer & player, const CharHeroEquip & ask) {
    if (const GameWho who = GameWhose(player, ask.agent); who.kind == GameWho::HERO)
        GameWear(player, ask.item, who.hero);
}
static void OnHeroUnequip(GamePlayer & player, const CharHeroUnequip & ask) {
    if (const GameWho who = GameWhose(player, ask.agent); who.kind == GameWho::HERO)
        TakeOff(player, who.hero, ask.slot, GameGetBelongings(player).SlotOf(ask.bag), ask.place);
}

static void OnDestroy(GamePlayer & player, const ItemDestroy & ask) {
    const GameThing * const thing = GameFindThing(player, ask.item);
    if (thing && GameLetGo(player, *thing)) GameTake(player, ask.item, thing->quantity);
}

static void OnUse(GamePlayer & player, const ItemUse & ask) {  // food, drink, scrolls and books
    const GameThing * const thing = GameFindThing(player, ask.item);
    GameAgent * const agent = GameFindPlayerAgent(player);
    if (!thing) return;
    if (thing->def == GAME_ITEM_TOME) return GameOpenTome(player, thing->id);
    if (GameThingBook(thing->def) != ITEM_BOOKS) return player.Send(BookTellOpened{.item = ask.item});
    if (GameThingType(thing->def) != ITEM_TYPE_USABLE && GameThingType(thing->def) != ITEM_TYPE_SCROLL)
        return;
    if (agent && agent->IsDead()) return GameSendRefusal(player, REFUSED_FALLEN);
    const auto modifiers = GameThingModifiers(thing->def);
    if (agent && agent->health >= 1 &&
        std::ranges::count(modifiers, GAME_MODIFIER_HEALS, &ItemModifier::kind))
        return GameSendRefusal(player, REFUSED_NOT_HURT);
    for (const ItemModifier & modifier : modifiers)
        if (agent && modifier.kind == GAME_MODIFIER_HEALS)
            GameDamageOrHeal(*player.instance, *agent,
                             -static_cast<f32>(modifier.value) / static_cast<f32>(agent->maxHealth),
                             agent->id);
    GameTake(player, ask.item, 1);
}

// --- bags

static u32 RoomOf(u32 def) { return def == GAME_ITEM_BACKPACK ? 20 : def == GAME_ITEM_BELT_POUCH ? 5 : 10; }

static void OnEquipBag(GamePlayer & player, const ItemEquipBag & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = GameFindThing(player, ask.item);
    u32 slot = ask.slot;
    if (slot == ITEM_ANY_PLACE)
        for (slot = BAG_BELT_POUCH; slot <= BAG_EQUIPMENT && has.bags[slot].size;) ++slot;
    if (!thing || GameThingType(thing->def) != ITEM_TYPE_BAG || IsBagInUse(has, ask.item)) return;
    if (slot > BAG_EQUIPMENT) return GameSendRefusal(player, REFUSED_NO_BAG);
    if (has.bags[slot].size) return;
    const Spot from = SpotOf(*thing);
    Set(player, *thing, {});
    TellMoved(player, *thing, from);
    has.AddBag(slot, RoomOf(thing->def), thing->id);
    TellBag(player, slot);
    GameOfferChanged(player, thing->id);
}

static void OnMoveBag(GamePlayer & player, const ItemMoveBag & ask) {
    GameBelongings & has = GameGetBelongings(player);
    if (ask.from == ask.to || ask.from > BAG_EQUIPMENT || ask.to > BAG_EQUIPMENT || !has.bags[ask.from].size)
        return;
    const auto isMoved = [&](const GameThing & thing) {
        return thing.bag == ask.from || thing.bag == ask.to;
    };
    const auto otherOf = [&](const GameThing & thing) { return ask.from + ask.to - thing.bag; };
    for (const GameThing & thing : has.things)
        if (isMoved(thing) && !SuitsBag(thing, otherOf(thing), thing.place))
            return GameSendRefusal(player, REFUSED_STACK);
    std::swap(has.bags[ask.from], has.bags[ask.to]);
    for (GameThing & thing : has.things)
        if (isMoved(thing)) thing.bag = otherOf(thing);
    player.Send(BagTellSwapped{.inventory = GAME_INVENTORY, .slot = ask.from, .other = ask.to});
}

// An empty one is an item again. False: something lies in it, or it is his backpack.
static bool TakeOffBag(GamePlayer & player, u32 item) {
    GameBelongings & has = GameGetBelongings(player);
    u32 slot = 0;
    while (has.bags[slot].item != item) ++slot;
    if (!slot || has.Find(item)->def == GAME_ITEM_BACKPACK ||
        std::ranges::count(has.things, slot, &GameThing::bag))
        return false;
    has.bags[slot] = {};
    player.Send(BagTellGone{.inventory = GAME_INVENTORY, .slot = slot});
    return true;
}
bool GameLetGo(GamePlayer & player, const GameThing & thing) {
    return !GameIsHerosOwn(thing) &&
           (!IsBagInUse(GameGetBelongings(player), thing.id) || TakeOffBag(player, thing.id));
}

static void OnBagAsItem(GamePlayer & player, const ItemMoveBagAsItem & ask) {
    GameBelongings & has = GameGetBelongings(player);
    GameThing * const thing = has.Find(ask.item);
    const u32 bag = has.SlotOf(ask.bag);
    u32 place = ask.place;
    if (!thing || !IsBagInUse(has, ask.item) || bag >= ITEM_BAGS || has.bags[bag].item == ask.item) return;
    if (place == ITEM_ANY_PLACE) place = has.FreePlace(bag);
    const Spot spot = {.bag = bag, .place = place};
    if (place == ITEM_ANY_PLACE || has.At(bag, place) || !Fits(player, *thing, spot))
        return GameSendRefusal(player, REFUSED_STACK);
    if (TakeOffBag(player, ask.item)) Put(player, *thing, spot);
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
    GameHandles<OnApply>(),      GameHandles<OnMove>(),      GameHandles<OnSplit>(),
    GameHandles<OnEquip>(),      GameHandles<OnUnequip>(),   GameHandles<OnUse>(),
    GameHandles<OnEquipBag>(),   GameHandles<OnMoveBag>(),   GameHandles<OnBagAsItem>(),
    GameHandles<OnDestroy>(),    GameHandles<OnAcceptAll>(), GameHandles<OnHeroEquip>(),
    GameHandles<OnHeroUnequip>()};
const PeerTopic PEER_ITCLIINV = {
    .handlers = HANDLERS, .onView = OnView, .onAgent = OnAgent, .onKeep = OnKeep};
