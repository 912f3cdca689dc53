// PvP equipment of players and heroes. Each request is answered with all equipped PvP items.
#include "qv/item/itclipvp.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/itclipvp.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>

static u32 GetHeroId(u32 inventoryId) {  // 0: the player
    return inventoryId > GAME_HERO_INVENTORY_BASE_ID ? inventoryId - GAME_HERO_INVENTORY_BASE_ID : 0;
}

static u16 GetPvpItemId(const GameItem & item) {
    if (item.pvpItem && ConstItemPvpGetItem(item.pvpItem).isUsed) return item.pvpItem;
    // Starting equipment has no row, and older versions saved rows that are no longer used: find one that looks the same.
    const u32 composite = GameItemComposite(item.def);
    for (u16 i = 1; composite && i < ITEM_PVP_ITEMS; ++i)
        if (ConstItemPvpGetItem(i).isUsed && ConstItemPvpGetItem(i).file == composite) return i;
    return 0;
}

static void SendPvpEquipment(GamePlayer & player, u32 inventoryId) {
    PvpEquipmentMsg msg = {.inventory = inventoryId};
    for (const GameItem & item : GameGetInventory(player).items) {
        if (!item.isPvp || item.heroId != GetHeroId(inventoryId) ||
            item.equipSlot >= PvpEquipmentMsg::MAX_PIECES)
            continue;
        PvpPiece & piece = msg.pieces.items[msg.pieces.count++];
        constexpr u32 DYE_MASK = 0xF;  // templates have only one colour per item
        piece = {.slot = static_cast<u8>(item.equipSlot),
                 .dye = static_cast<u8>(item.color & DYE_MASK),
                 .pvpItem = GetPvpItemId(item)};
        std::ranges::copy(item.unlocks, piece.unlocks);
    }
    player.Send(msg);
}

static void OnEquipmentRequest(GamePlayer & player, const PvpEquipmentRequest & request) {
    SendPvpEquipment(player, request.inventory);
}

// Destroys the equipped item, which the player has confirmed, but returns its upgrade.
static bool ReplaceEquipped(GamePlayer & player, const GameItem & newItem, u32 heroId) {
    const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(newItem.def));
    const GameItem * const oldItem = GameGetInventory(player).FindEquipped(slot, heroId);
    const GameItem upgrade = {.def = oldItem ? oldItem->upgradeDef : u32{GAME_ITEM_NONE}};
    if ((upgrade.def && !GameHasBagSpace(player, upgrade)) || !GameEquipNewItem(player, newItem, heroId))
        return false;
    if (upgrade.def) GameGiveItem(player, upgrade);
    return true;
}

static void CreatePvpItem(GamePlayer & player, const PvpCreateItem & request) {
    const u32 heroId = GetHeroId(request.inventory);
    GameItem item = {.color = request.dye, .isPvp = true, .pvpItem = static_cast<u16>(request.pvpItem)};
    for (u32 i = 0; i < request.unlocks.count; ++i)
        if (request.unlocks.items[i] < ITEM_PVP_UNLOCKS &&
            GameHasUnlocked(player, UNLOCK_ITEM, request.unlocks.items[i]))
            item.unlocks[i] = static_cast<u16>(request.unlocks.items[i]);
    if (!request.pvpItem) {  // changes the upgrades of the equipped item
        GameItem * const equippedItem = GameGetInventory(player).FindEquipped(request.slot, heroId);
        // Heroes' armour is no PvP item, but can be changed here.
        if (!equippedItem || request.slot >= ITEM_EQUIP_SLOTS || !(equippedItem->isPvp || heroId))
            return GameSendSystemText(player, "The equipped item cannot be upgraded.");
        std::ranges::copy(item.unlocks, equippedItem->unlocks);
        return GameOnItemChanged(player, *equippedItem);
    }
    item.def = GameFindItemDef(ConstItemPvpGetItem(request.pvpItem).file);
    if (!item.def) return;
    const bool equipsItem = request.slot < ITEM_EQUIP_SLOTS || request.mode == PVP_ITEM_EQUIP;
    if (equipsItem && ReplaceEquipped(player, item, heroId)) return;
    if (!GameGiveItem(player, item)) GameSendRefusal(player, REFUSED_BAGS_FULL);
}

static void OnCreateItem(GamePlayer & player, const PvpCreateItem & request) {
    const u32 heroId = GetHeroId(request.inventory);
    if (request.pvpItem < ITEM_PVP_ITEMS && !player.simulatedError &&
        (!heroId || GameGetHeroAgentId(player, heroId)))
        CreatePvpItem(player, request);
    SendPvpEquipment(player, request.inventory);
}

static const GameHandler HANDLERS[] = {GameHandles<OnEquipmentRequest>(), GameHandles<OnCreateItem>()};
const PeerTopic PEER_ITCLIPVP = {.handlers = HANDLERS};
