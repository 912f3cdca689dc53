#include "qv/item/itcliset.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/topic.h"

struct WeaponSets {
    static constexpr Topic TOPIC = TOPIC_ITCLISET;

    WeaponSet sets[ITEM_WEAPON_SETS];
    u32 activeSet = 0;
};
static WeaponSets & State() { return TopicState<WeaponSets>(); }

static void OnWeaponSetChanged(const WeaponSetMsg & message) {
    const auto isItemOrNone = [](u32 item) { return !item || ItemCliValidate(item); };
    if (!TOPIC_CHECK(message.set < ITEM_WEAPON_SETS && isItemOrNone(message.mainHand) &&
                     isItemOrNone(message.offHand)))
        return;
    State().sets[message.set] = {message.mainHand, message.offHand};
    FrameBroadcast(WeaponSetChanged{ItemCliInventoryGetPlayer(), message.set});
}
static void OnWeaponSetActivated(const WeaponSetActivatedMsg & message) {
    if (!TOPIC_CHECK(message.set < ITEM_WEAPON_SETS)) return;
    State().activeSet = message.set;
    FrameBroadcast(WeaponSetActivated{ItemCliInventoryGetPlayer(), message.set});
}
static void OnRefused(const WeaponSetRefusedMsg & message) {
    FrameBroadcast(WeaponSetRefused{ItemCliInventoryGetPlayer(), message.set});
}

static constexpr MsgDef SENT[] = {MsgSent<WeaponSetActivate>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnWeaponSetChanged>(), MsgReceived<OnWeaponSetActivated>(),
                                      MsgReceived<OnRefused>()};
const TopicMessages ITCLISET_MESSAGES = {SENT, RECEIVED};

WeaponSet ItemCliGetWeaponSet(u32 set) {
    if (!VERIFY(set < ITEM_WEAPON_SETS)) return {};
    // The server removes an item before it updates the set.
    const auto itemIfKnown = [](u32 item) { return ItemCliValidate(item) ? item : 0; };
    WeaponSet weapons = {itemIfKnown(State().sets[set].mainHand), itemIfKnown(State().sets[set].offHand)};
    if (weapons.mainHand && ItemCliGetData(weapons.mainHand).flags & ITEM_TWO_HANDED) weapons.offHand = 0;
    return weapons;
}
u32 ItemCliGetActiveWeaponSet() { return State().activeSet; }
u32 ItemCliGetEquipSetMask(u32 item) {
    u32 mask = 0;
    for (u32 set = 0; item && set < ITEM_WEAPON_SETS; ++set)
        if (State().sets[set].mainHand == item || State().sets[set].offHand == item) mask |= 1u << set;
    return mask;
}
bool ItemCliNeedsConfirmation(u32 item) {
    return ItemCliIsCustomized(item) || ItemCliGetEquippedSlot(item) < ITEM_EQUIP_SLOTS ||
           ItemCliGetEquipSetMask(item) || ItemCliGetData(item).flags & (ITEM_IS_PROTECTED | ITEM_IS_RARE);
}

bool CharCliSetWeaponSet(u32 set) {
    return set < ITEM_WEAPON_SETS && TopicSend(WeaponSetActivate{.set = set});
}
