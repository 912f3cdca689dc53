// Equipment for matches, for the player and his heroes. What is worn of it is told anew after each request.
#include "qv/item/itclipvp.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/itclipvp.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <algorithm>

static u32 HeroOf(u32 inventory) {  // 0: it is the player's own
    return inventory > GAME_HERO_INVENTORY_BASE_ID ? inventory - GAME_HERO_INVENTORY_BASE_ID : 0;
}

static u16 RowOf(const GameItem & thing) {  // older servers did not keep it
    u32 row = thing.pvpItem;
    const u32 look = GameItemComposite(thing.def);
    for (u32 i = 1; !row && look && i < ITEM_PVP_ITEMS; ++i)
        if (ConstItemPvpGetItem(i).file == look) row = i;
    return static_cast<u16>(row);
}

static void Tell(GamePlayer & player, u32 inventory) {
    PvpEquipmentMsg tell = {.inventory = inventory};
    for (const GameItem & thing : GameGetInventory(player).things) {
        if (!thing.isPvp || thing.hero != HeroOf(inventory) || thing.worn >= PvpEquipmentMsg::MAX_PIECES)
            continue;
        PvpPiece & piece = tell.pieces.items[tell.pieces.count++];
        constexpr u32 A_DYE = 0xF;  // templates have room for one of a mix
        piece = {.slot = static_cast<u8>(thing.worn),
                 .dye = static_cast<u8>(thing.color & A_DYE),
                 .item = RowOf(thing)};
        std::ranges::copy(thing.unlocks, piece.unlocks);
    }
    player.Send(tell);
}

static void OnAsk(GamePlayer & player, const PvpEquipmentRequest & ask) { Tell(player, ask.inventory); }

// What was worn there is gone for good: he was asked. What he had put into it is his.
static bool Wear(GamePlayer & player, const GameItem & made, u32 hero) {
    const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(made.def));
    const GameItem * const previous = GameGetInventory(player).Worn(slot, hero);
    const GameItem upgrade = {.def = previous ? previous->upgrade : u32{GAME_ITEM_NONE}};
    if ((upgrade.def && !GameHasRoom(player, upgrade)) || !GameEquipNew(player, made, hero)) return false;
    if (upgrade.def) GameGiveItem(player, upgrade);
    return true;
}

static void Make(GamePlayer & player, const PvpCreateItem & ask) {
    const u32 hero = HeroOf(ask.inventory);
    GameItem thing = {.color = ask.dye, .isPvp = true, .pvpItem = static_cast<u16>(ask.item)};
    for (u32 i = 0; i < ask.unlocks.count; ++i)
        if (ask.unlocks.items[i] < ITEM_PVP_UNLOCKS &&
            GameHasUnlocked(player, UNLOCK_ITEM, ask.unlocks.items[i]))
            thing.unlocks[i] = static_cast<u16>(ask.unlocks.items[i]);
    if (!ask.item) {  // the piece stays, with other upgrades
        GameItem * const worn = GameGetInventory(player).Worn(ask.slot, hero);
        if (!worn || ask.slot >= ITEM_EQUIP_SLOTS || !(worn->isPvp || hero))  // heroes' armour is no thing
            return GameSendSystemText(player, "The equipped item cannot be upgraded.");
        std::ranges::copy(thing.unlocks, worn->unlocks);
        return GameOnItemChanged(player, *worn);
    }
    thing.def = GameFindItemDef(ConstItemPvpGetItem(ask.item).file);
    if (!thing.def) return;
    const bool isToBeWorn = ask.slot < ITEM_EQUIP_SLOTS || ask.mode == PVP_ITEM_EQUIP;
    if (isToBeWorn && Wear(player, thing, hero)) return;
    if (!GameGiveItem(player, thing)) GameSendRefusal(player, REFUSED_NO_ROOM);
}

static void OnCreate(GamePlayer & player, const PvpCreateItem & ask) {
    const u32 hero = HeroOf(ask.inventory);
    if (ask.item < ITEM_PVP_ITEMS && !player.refusal && (!hero || GameGetHeroAgentId(player, hero)))
        Make(player, ask);
    Tell(player, ask.inventory);
}

static const GameHandler HANDLERS[] = {GameHandles<OnAsk>(), GameHandles<OnCreate>()};
const PeerTopic PEER_ITCLIPVP = {.handlers = HANDLERS};
