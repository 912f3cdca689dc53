// Weapon sets. The active set always has the equipped items, those of other sets are in the bags. Sets are saved with
// the character.
#include "qv/item/itcliset.h"
#include "qv/state/msg/itcliset.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <sstream>

namespace {

struct WeaponSets {
    static constexpr Topic TOPIC = TOPIC_ITCLISET;

    WeaponSet sets[ITEM_WEAPON_SETS];
    u32 activeSet = 0;
    bool wasSent = false;
};

u32 GetEquippedId(GamePlayer & player, u32 slot) {
    const GameItem * const item = GameGetInventory(player).FindEquipped(slot);
    return item ? item->id : 0;
}

void SendWeaponSet(GamePlayer & player, u32 setIndex) {
    const WeaponSet & weaponSet = player.states.Get<WeaponSets>().sets[setIndex];
    player.Send(WeaponSetMsg{.set = setIndex, .mainHand = weaponSet.mainHand, .offHand = weaponSet.offHand});
}

// Items get new ids on each map, but keep their order.
u32 GetCarriedIndex(GamePlayer & player, u32 itemId) {  // from 1; 0 if the item is not carried
    u32 index = 0;
    for (const GameItem & item : GameGetInventory(player).items) {
        if (!GameIsCarried(item)) continue;
        ++index;
        if (itemId && item.id == itemId) return index;
    }
    return 0;
}
u32 GetCarriedItemId(GamePlayer & player, u32 index) {
    for (const GameItem & item : GameGetInventory(player).items)
        if (GameIsCarried(item) && index && !--index) return item.id;
    return 0;
}

constexpr char SAVE_KEY_WEAPON_SETS[] = "weapon sets";
void OnSave(GamePlayer & player) {
    const WeaponSets & weaponSets = player.states.Get<WeaponSets>();
    if (!weaponSets.wasSent) return;
    std::string & savedData = player.character->saveData[SAVE_KEY_WEAPON_SETS] =
        std::to_string(weaponSets.activeSet);
    for (const WeaponSet & set : weaponSets.sets)
        for (const u32 itemId : {set.mainHand, set.offHand})
            savedData += ' ' + std::to_string(GetCarriedIndex(player, itemId));
}
bool LoadSets(GamePlayer & player, WeaponSets * weaponSets) {
    std::istringstream savedData(player.character->saveData[SAVE_KEY_WEAPON_SETS]);
    savedData >> weaponSets->activeSet;
    for (WeaponSet & set : weaponSets->sets) {
        u32 carriedIndices[2] = {};
        savedData >> carriedIndices[0] >> carriedIndices[1];
        set = {GetCarriedItemId(player, carriedIndices[0]), GetCarriedItemId(player, carriedIndices[1])};
    }
    return !savedData.fail() && weaponSets->activeSet < ITEM_WEAPON_SETS;
}

// New characters have the weapons from their bags in the other sets.
void CreateDefaultSets(GamePlayer & player, WeaponSets * weaponSets) {
    u32 nextSet = 1;
    *weaponSets = {};
    for (const GameItem & item : GameGetInventory(player).items)
        if (item.bag < BAG_MATERIALS && ItemCliTypeGetEquipSlot(GameItemType(item.def)) == EQUIP_MAIN_HAND &&
            nextSet < ITEM_WEAPON_SETS)
            weaponSets->sets[nextSet++] = {item.id, 0};
}

void OnWorldSent(GamePlayer & player) {
    WeaponSets & weaponSets = player.states.Get<WeaponSets>();
    if (!LoadSets(player, &weaponSets)) CreateDefaultSets(player, &weaponSets);
    weaponSets.sets[weaponSets.activeSet] = {GetEquippedId(player, EQUIP_MAIN_HAND),
                                             GetEquippedId(player, EQUIP_OFF_HAND)};
    for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set) SendWeaponSet(player, set);
    player.Send(WeaponSetActivatedMsg{.set = weaponSets.activeSet});
    weaponSets.wasSent = true;
}

void OnActivateSet(GamePlayer & player, const WeaponSetActivate & request) {
    WeaponSets & weaponSets = player.states.Get<WeaponSets>();
    if (request.set >= ITEM_WEAPON_SETS || player.simulatedError)
        return player.Send(WeaponSetRefusedMsg{.set = request.set});
    const WeaponSet newSet = weaponSets.sets[request.set];
    weaponSets.activeSet = request.set;
    for (const auto & [slot, itemId] :
         {std::pair{EQUIP_MAIN_HAND, newSet.mainHand}, std::pair{EQUIP_OFF_HAND, newSet.offHand}}) {
        const GameItem * const equippedItem = GameGetInventory(player).FindEquipped(slot);
        if (itemId && GameFindItem(player, itemId)) GameEquip(player, itemId);
        // A shield beside a two-handed weapon can stay equipped.
        else if (equippedItem && GameIsItemActive(player, *equippedItem))
            GameUnequip(player, slot);
    }
    player.Send(WeaponSetActivatedMsg{.set = request.set});
}

// Keeps the active set equal to the equipment, however that was changed. Items that the player no longer carries are
// removed from all sets.
void OnTick(GameInstance & instance, u32) {
    for (GamePlayer * player : instance.players) {
        WeaponSets & weaponSets = player->states.Get<WeaponSets>();
        if (!weaponSets.wasSent) continue;
        const auto keepIfCarried = [&](u32 itemId) {
            const GameItem * const item = GameFindItem(*player, itemId);
            return item && GameIsCarried(*item) ? itemId : 0;
        };
        for (u32 i = 0; i < ITEM_WEAPON_SETS; ++i) {
            WeaponSet & set = weaponSets.sets[i];
            const WeaponSet currentItems =
                i == weaponSets.activeSet
                    ? WeaponSet{GetEquippedId(*player, EQUIP_MAIN_HAND),
                                GetEquippedId(*player, EQUIP_OFF_HAND)}
                    : WeaponSet{keepIfCarried(set.mainHand), keepIfCarried(set.offHand)};
            if (currentItems.mainHand == set.mainHand && currentItems.offHand == set.offHand) continue;
            set = currentItems;
            SendWeaponSet(*player, i);
        }
    }
}

const GameHandler HANDLERS[] = {GameHandles<OnActivateSet>()};

}  // namespace

const PeerTopic PEER_ITCLISET = {
    .handlers = HANDLERS, .onWorldSent = OnWorldSent, .onSave = OnSave, .onTick = OnTick};
