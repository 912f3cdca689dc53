#include "qv/ui/game/inventory/invmove.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/uiapi.h"

static constexpr u32 SOUND_EQUIP = 91608, SOUND_UNEQUIP = 91625;

u32 GmItemInventoryGetAgent(u32 inventory) {
    if (!inventory) return 0;
    if (inventory == ItemCliInventoryGetPlayer()) return CharCliAgentGetControlled();
    u32 cursor = 0;
    while (const ActiveHero * const hero = CharCliHeroEnum(&cursor))
        if (hero->inventory == inventory) return hero->agent;
    return 0;
}

u32 GmItemAgentGetInventory(u32 agent) {
    if (!agent) return 0;
    if (agent == CharCliAgentGetControlled()) return ItemCliInventoryGetPlayer();
    const ActiveHero * const hero = CharCliHeroGetByAgent(agent);
    return hero ? hero->inventory : 0;
}

bool GmItemCanEquip(u32 item, u32 agent) {
    return GmItemAgentGetInventory(agent) && ItemCliIsEquippable(item) &&
           (!CharCliHeroGetByAgent(agent) || !(ItemCliGetEquipMask(item) & ~EQUIP_MASK_WEAPONS));
}

bool GmItemEquipOnAgent(u32 item, u32 agent) {
    if (!item || !GmItemCanEquip(item, agent)) return false;
    UiPlaySound(SOUND_EQUIP);
    return agent == CharCliAgentGetControlled() ? CharCliEquipItem(item) : CharCliHeroEquipItem(agent, item);
}

bool GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 slot) {
    if (!GmItemAgentGetInventory(agent)) return false;
    UiPlaySound(SOUND_UNEQUIP);
    return agent == CharCliAgentGetControlled() ? CharCliUnequipItem(equipSlot, bag, slot)
                                                : CharCliHeroUnequipItem(agent, equipSlot, bag, slot);
}

void GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 slot) {
    if (!ItemCliValidate(item) || !quantity || !VERIFY(bag < ITEM_BAGS)) return;
    u32 containedItemCount = 0;
    const bool isBag = ItemCliBagItemGetBag(item, &containedItemCount) < ITEM_BAGS;
    if (isBag && containedItemCount) return;
    const u32 equipSlot = ItemCliGetEquippedSlot(item);
    const bool isWholeStack = quantity == ItemCliGetQuantity(item);
    if (equipSlot < ITEM_EQUIP_SLOTS) {
        if (isWholeStack)
            GmItemUnequipToBag(GmItemInventoryGetAgent(ItemCliGetInventoryId(item)), equipSlot, bag, slot);
    } else if (isBag) {
        ItemCliMoveBagItem(item, bag, slot);
    } else if (isWholeStack) {
        ItemCliMoveToBag(item, bag, slot);
    } else {
        ItemCliSplitToBag(item, quantity, bag, slot);
    }
}

bool GmDyeCanDye(u32 item) {
    if (!ItemCliValidate(item) || ItemCliGetInventoryId(item) != ItemCliInventoryGetPlayer()) return false;
    const ItemData data = ItemCliGetData(item);
    return data.type != ITEM_TYPE_DYE && !(data.flags & ITEM_NO_DYE);
}
