// Weapon sets. What he holds belongs to the set that he has taken; the others' things wait in his bags. They are kept from
// map to map.
#include "qv/item/itcliset.h"
#include "qv/state/msg/itcliset.h"
#include "sandbox/peer/game/gameitems.h"
#include <sstream>

namespace {

struct Sets {
    static constexpr Topic TOPIC = TOPIC_ITCLISET;

    WeaponSet sets[ITEM_WEAPON_SETS];
    u32 active = 0;
    bool isTold = false;
};

u32 Held(GamePlayer & player, u32 slot) {
    const GameItem * const thing = GameGetInventory(player).Worn(slot);
    return thing ? thing->id : 0;
}

void Tell(GamePlayer & player, u32 set) {
    const WeaponSet & held = player.states.Get<Sets>().sets[set];
    player.Send(WeaponSetMsg{.set = set, .mainHand = held.mainHand, .offHand = held.offHand});
}

// Things have other numbers on the next map, but the same order.
u32 PlaceOf(GamePlayer & player, u32 item) {  // from 1; 0: he has it not with him
    u32 place = 0;
    for (const GameItem & thing : GameGetInventory(player).things) {
        if (!GameIsCarried(thing)) continue;
        ++place;
        if (item && thing.id == item) return place;
    }
    return 0;
}
u32 ItemAt(GamePlayer & player, u32 place) {
    for (const GameItem & thing : GameGetInventory(player).things)
        if (GameIsCarried(thing) && place && !--place) return thing.id;
    return 0;
}

constexpr char BLOCK[] = "weapon sets";
void OnSave(GamePlayer & player) {
    const Sets & state = player.states.Get<Sets>();
    if (!state.isTold) return;
    std::string & block = player.character->saveData[BLOCK] = std::to_string(state.active);
    for (const WeaponSet & set : state.sets)
        for (const u32 item : {set.mainHand, set.offHand})
            block += ' ' + std::to_string(PlaceOf(player, item));
}
bool Load(GamePlayer & player, Sets * state) {
    std::istringstream block(player.character->saveData[BLOCK]);
    block >> state->active;
    for (WeaponSet & set : state->sets) {
        u32 places[2] = {};
        block >> places[0] >> places[1];
        set = {ItemAt(player, places[0]), ItemAt(player, places[1])};
    }
    return !block.fail() && state->active < ITEM_WEAPON_SETS;
}

// A new character finds the weapons of his bags in them.
void Deal(GamePlayer & player, Sets * state) {
    u32 next = 1;
    *state = {};
    for (const GameItem & thing : GameGetInventory(player).things)
        if (thing.bag < BAG_MATERIALS &&
            ItemCliTypeGetEquipSlot(GameItemType(thing.def)) == EQUIP_MAIN_HAND && next < ITEM_WEAPON_SETS)
            state->sets[next++] = {thing.id, 0};
}

void OnWindows(GamePlayer & player) {
    Sets & state = player.states.Get<Sets>();
    if (!Load(player, &state)) Deal(player, &state);
    state.sets[state.active] = {Held(player, EQUIP_MAIN_HAND), Held(player, EQUIP_OFF_HAND)};
    for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set) Tell(player, set);
    player.Send(WeaponSetTakenMsg{.set = state.active});
    state.isTold = true;
}

void OnTake(GamePlayer & player, const WeaponSetTake & ask) {
    Sets & state = player.states.Get<Sets>();
    if (ask.set >= ITEM_WEAPON_SETS || player.refusal)
        return player.Send(WeaponSetRefusedMsg{.set = ask.set});
    const WeaponSet wanted = state.sets[ask.set];
    state.active = ask.set;
    for (const auto & [slot, item] :
         {std::pair{EQUIP_MAIN_HAND, wanted.mainHand}, std::pair{EQUIP_OFF_HAND, wanted.offHand}}) {
        const GameItem * const worn = GameGetInventory(player).Worn(slot);
        if (item && GameFindItem(player, item))
            GameEquip(player, item);
        else if (worn && GameIsItemActive(player, *worn))  // beside a bow a shield needs no place in his bags
            GameUnequip(player, slot);
    }
    player.Send(WeaponSetTakenMsg{.set = ask.set});
}

// Whatever he takes into his hands, also otherwise, belongs to the active one from then on. What he has not
// with him any more leaves all.
void OnTick(GameInstance & instance, u32) {
    for (GamePlayer * player : instance.players) {
        Sets & state = player->states.Get<Sets>();
        if (!state.isTold) continue;
        const auto ifThere = [&](u32 item) {
            const GameItem * const thing = GameFindItem(*player, item);
            return thing && GameIsCarried(*thing) ? item : 0;
        };
        for (u32 i = 0; i < ITEM_WEAPON_SETS; ++i) {
            WeaponSet & set = state.sets[i];
            const WeaponSet held =
                i == state.active ? WeaponSet{Held(*player, EQUIP_MAIN_HAND), Held(*player, EQUIP_OFF_HAND)}
                                  : WeaponSet{ifThere(set.mainHand), ifThere(set.offHand)};
            if (held.mainHand == set.mainHand && held.offHand == set.offHand) continue;
            set = held;
            Tell(*player, i);
        }
    }
}

const GameHandler HANDLERS[] = {GameHandles<OnTake>()};

}  // namespace

const PeerTopic PEER_ITCLISET = {
    .handlers = HANDLERS, .onWindows = OnWindows, .onSave = OnSave, .onTick = OnTick};
