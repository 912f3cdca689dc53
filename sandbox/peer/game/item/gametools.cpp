// Dyes, salvaging and upgrades. Removing an upgrade can destroy the item.
#include "qv/const/constupgrade.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclitool.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>

namespace {

struct ToolUse {  // a player can only use one tool at a time
    static constexpr Topic TOPIC = TOPIC_ITCLITOOL;

    u32 itemId = 0;           // 0: no tool in use
    u32 toolOrUpgradeId = 0;  // or the new upgrade
    u32 shownUpgradeId = 0;   // temporary item that shows the current upgrade to the player
};
ToolUse & GetToolUse(GamePlayer & player) { return player.states.Get<ToolUse>(); }

// Sends the item's upgrade as a temporary item, so that the player can look at it.
u32 SendUpgradeAsItem(GamePlayer & player, const GameItem & item) {
    if (!item.upgradeDef) return 0;
    const GameItem upgradeItem = {.id = GameNewItemId(), .def = item.upgradeDef};
    GameSendItem(player, upgradeItem);
    return GetToolUse(player).shownUpgradeId = upgradeItem.id;
}
void EndToolUse(GamePlayer & player) {
    if (const u32 shownId = std::exchange(GetToolUse(player), {}).shownUpgradeId)
        player.Send(ItemRemovedMsg{.item = shownId});
}

// --- dyes

void OnDye(GamePlayer & player, const ItemDye & request) {
    constexpr u32 COLOR_BITS = 4, MIX_MASK = 0xFFFF;
    GameItem * const item = GameFindItem(player, request.item);
    u32 mixedColors = 0;
    const bool canDye = item && item->def != GAME_ITEM_DYE && !(GameItemFlags(item->def) & ITEM_NO_DYE);
    if (!canDye || player.simulatedError) return;
    for (const u32 itemId : request.dyes) {
        const GameItem * const dye = GameFindItem(player, itemId);
        const auto neededCount = std::count(request.dyes.begin(), request.dyes.end(), itemId);
        if (!dye || dye->def != GAME_ITEM_DYE || dye->quantity < static_cast<u32>(neededCount)) return;
        mixedColors = (mixedColors << COLOR_BITS | dye->color) & MIX_MASK;
    }
    for (const u32 itemId : request.dyes) GameRemoveItem(player, itemId, 1);
    item->color = mixedColors;
    GameOnItemChanged(player, *item);
}

// --- salvage

bool HasMaterials(const GameItem & item) { return GameItemFormula(item) != ITEM_NO_FORMULA; }

void OnSalvage(GamePlayer & player, const SalvageStart & request) {
    const GameItem * const item = GameFindItem(player, request.item);
    const GameItem * const tool = GameFindItem(player, request.tool);
    const bool isPossible = item && tool && GameItemUsage(tool->def) != ITEM_USAGE_NONE &&
                            (HasMaterials(*item) || item->upgradeDef);
    if (!isPossible || player.simulatedError) return player.Send(SalvageEndedMsg{});
    EndToolUse(player);
    GetToolUse(player) = {.itemId = request.item, .toolOrUpgradeId = request.tool};
    player.Send(SalvageOfferMsg{.item = request.item, .component0 = SendUpgradeAsItem(player, *item)});
}

void OnSalvageCancel(GamePlayer & player, const SalvageCancel &) {
    EndToolUse(player);
    player.Send(SalvageEndedMsg{});
}

// Checks the free space first, so that nothing is lost.
void OnSalvageMaterials(GamePlayer & player, const SalvageMaterials &) {
    constexpr u32 MATERIAL_COUNT = 4;
    if (const GameItem * item = GameFindItem(player, GetToolUse(player).itemId);
        item && HasMaterials(*item)) {
        constexpr GameItemDef METAL_ITEMS[] = {
            GAME_ITEM_SWORD,   GAME_ITEM_SHIELD,      GAME_ITEM_HAMMER,    GAME_ITEM_DAGGERS,
            GAME_ITEM_SCYTHE,  GAME_ITEM_SPEAR,       GAME_ITEM_PLATE,     GAME_ITEM_PLATE_HELM,
            GAME_ITEM_GREAVES, GAME_ITEM_PLATE_BOOTS, GAME_ITEM_GAUNTLETS, GAME_ITEM_STEEL_SWORD};
        const bool isWeapon = ItemCliTypeGetEquipSlot(GameItemType(item->def)) == EQUIP_MAIN_HAND;
        const u32 materialDef = std::ranges::count(METAL_ITEMS, item->def) ? GAME_ITEM_IRON
                                : isWeapon                                 ? GAME_ITEM_PLANK
                                                                           : GAME_ITEM_CLOTH;
        const GameItem materials = {.def = materialDef, .quantity = MATERIAL_COUNT};
        if (GameHasBagSpace(player, materials, item->quantity == 1 ? item : nullptr)) {
            GameRemoveItem(player, item->id, 1);
            GameGiveItem(player, materials);
        } else {
            GameSendRefusal(player, REFUSED_BAGS_FULL);
        }
    }
    EndToolUse(player);
    player.Send(SalvageEndedMsg{});
}

void OnSalvageComponent(GamePlayer & player, const SalvageComponent & request) {
    constexpr u32 BREAK_PERCENT = 50, PERCENT = 100;
    GameItem * const item = GameFindItem(player, GetToolUse(player).itemId);
    if (item && !request.index && item->upgradeDef) {
        if (!GameGiveItem(player, {.def = item->upgradeDef})) {
            GameSendRefusal(player, REFUSED_BAGS_FULL);
        } else if (!GameIsHeroArmour(*item) && GameRandomBelow(*player.instance, PERCENT) < BREAK_PERCENT) {
            GameRemoveItem(player, item->id, item->quantity);
        } else {
            item->upgradeDef = GAME_ITEM_NONE;
            GameOnItemChanged(player, *item);
        }
    }
    EndToolUse(player);
    player.Send(SalvageEndedMsg{});
}
void OnSalvageAccept(GamePlayer & player, const SalvageAccept &) { OnSalvageMaterials(player, {}); }

// --- upgrades

void AttachUpgrade(GamePlayer & player) {
    GameItem * const item = GameFindItem(player, GetToolUse(player).itemId);
    const GameItem * const component = GameFindItem(player, GetToolUse(player).toolOrUpgradeId);
    if (item && component) {
        item->upgradeDef = component->def;
        GameRemoveItem(player, component->id, 1);
        GameOnItemChanged(player, *item);
    }
    EndToolUse(player);
    player.Send(UpgradeEndedMsg{});
}

void OnUpgrade(GamePlayer & player, const UpgradeStart & request) {
    const GameItem * const item = GameFindItem(player, request.item);
    if (!item || player.simulatedError) return player.Send(UpgradeEndedMsg{});
    EndToolUse(player);
    GetToolUse(player).itemId = request.item;
    player.Send(UpgradeStartedMsg{.currentUpgrade = SendUpgradeAsItem(player, *item)});
}
void OnUpgradeApply(GamePlayer & player, const UpgradeApply & request) {
    const GameItem * const item = GameFindItem(player, GetToolUse(player).itemId);
    const GameItem * const component = GameFindItem(player, request.component);
    if (!item || !component ||
        !ConstUpgradeFits(GameItemUpgradeTarget(component->def), GameItemType(item->def))) {
        EndToolUse(player);
        return player.Send(UpgradeEndedMsg{});
    }
    GetToolUse(player).toolOrUpgradeId = request.component;
    if (item->upgradeDef)
        // The player must confirm that the current upgrade is destroyed.
        return player.Send(UpgradeReadyMsg{});
    AttachUpgrade(player);
}
void OnUpgradeCancel(GamePlayer & player, const UpgradeCancel &) {
    EndToolUse(player);
    player.Send(UpgradeEndedMsg{});
}
void OnUpgradeConfirm(GamePlayer & player, const UpgradeConfirm &) { AttachUpgrade(player); }

const GameHandler HANDLERS[] = {
    GameHandles<OnDye>(),           GameHandles<OnSalvage>(),          GameHandles<OnSalvageCancel>(),
    GameHandles<OnSalvageAccept>(), GameHandles<OnSalvageMaterials>(), GameHandles<OnSalvageComponent>(),
    GameHandles<OnUpgrade>(),       GameHandles<OnUpgradeApply>(),     GameHandles<OnUpgradeCancel>(),
    GameHandles<OnUpgradeConfirm>()};

}  // namespace

const PeerTopic PEER_ITCLITOOL = {.handlers = HANDLERS};
