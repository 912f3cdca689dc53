// What tools do to items: dye, salvage, upgrades. Whoever takes an upgrade out of a thing may lose the thing.
#include "qv/state/msg/itclitool.h"
#include "qv/const/constupgrade.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <algorithm>

namespace {

struct Work {  // one at a time
    static constexpr Topic TOPIC = TOPIC_ITCLITOOL;

    u32 item = 0;   // 0: none
    u32 tool = 0;   // or the component
    u32 shown = 0;  // a number for the upgrade that the item carries: it is no item of its own
};
Work & Of(GamePlayer & player) { return player.states.Get<Work>(); }

// What an item carries is told as an item, so that the player can look at it.
u32 ShowUpgrade(GamePlayer & player, const GameItem & thing) {
    if (!thing.upgrade) return 0;
    const GameItem shown = {.id = GameNewItemId(), .def = thing.upgrade};
    GameSendItem(player, shown);
    return Of(player).shown = shown.id;
}
void End(GamePlayer & player) {
    if (const u32 shown = std::exchange(Of(player), {}).shown) player.Send(ItemRemovedMsg{.item = shown});
}

// --- dyes

void OnDye(GamePlayer & player, const ItemDye & ask) {
    constexpr u32 COLOR_BITS = 4, MIX = 0xFFFF;
    GameItem * const thing = GameFindItem(player, ask.item);
    u32 mix = 0;
    const bool isDyed = thing && thing->def != GAME_ITEM_DYE && !(GameItemFlags(thing->def) & ITEM_NO_DYE);
    if (!isDyed || player.refusal) return;
    for (const u32 item : ask.dyes) {
        const GameItem * const dye = GameFindItem(player, item);
        const auto wanted = std::count(ask.dyes.begin(), ask.dyes.end(), item);
        if (!dye || dye->def != GAME_ITEM_DYE || dye->quantity < static_cast<u32>(wanted)) return;
        mix = (mix << COLOR_BITS | dye->color) & MIX;
    }
    for (const u32 item : ask.dyes) GameTakeItem(player, item, 1);
    thing->color = mix;
    GameOnItemChanged(player, *thing);
}

// --- salvage

bool HasMaterials(const GameItem & thing) { return GameItemFormula(thing) != ITEM_NO_FORMULA; }

void OnSalvage(GamePlayer & player, const SalvageStart & ask) {
    const GameItem *const thing = GameFindItem(player, ask.item), *const tool =
                                                                      GameFindItem(player, ask.tool);
    const bool isPossible =
        thing && tool && GameItemUsage(tool->def) != ITEM_USAGES && (HasMaterials(*thing) || thing->upgrade);
    if (!isPossible || player.refusal) return player.Send(SalvageEndedMsg{});
    End(player);
    Of(player) = {ask.item, ask.tool, 0};
    player.Send(SalvageOfferMsg{.item = ask.item, .component0 = ShowUpgrade(player, *thing)});
}

void OnSalvageCancel(GamePlayer & player, const SalvageCancel &) {
    End(player);
    player.Send(SalvageEndedMsg{});
}

// What comes of it has its place before anything is lost.
void OnSalvageMaterials(GamePlayer & player, const SalvageMaterials &) {
    constexpr u32 PIECES = 4;
    if (const GameItem * thing = GameFindItem(player, Of(player).item); thing && HasMaterials(*thing)) {
        constexpr GameItemDef OF_METAL[] = {
            GAME_ITEM_SWORD,   GAME_ITEM_SHIELD,      GAME_ITEM_HAMMER,    GAME_ITEM_DAGGERS,
            GAME_ITEM_SCYTHE,  GAME_ITEM_SPEAR,       GAME_ITEM_PLATE,     GAME_ITEM_PLATE_HELM,
            GAME_ITEM_GREAVES, GAME_ITEM_PLATE_BOOTS, GAME_ITEM_GAUNTLETS, GAME_ITEM_STEEL_SWORD};
        const bool isWeapon = ItemCliTypeGetEquipSlot(GameItemType(thing->def)) == EQUIP_MAIN_HAND;
        const u32 material = std::ranges::count(OF_METAL, thing->def) ? GAME_ITEM_IRON
                             : isWeapon                               ? GAME_ITEM_PLANK
                                                                      : GAME_ITEM_CLOTH;
        const GameItem pieces = {.def = material, .quantity = PIECES};
        if (GameHasRoom(player, pieces, thing->quantity == 1 ? thing : nullptr)) {
            GameTakeItem(player, thing->id, 1);
            GameGiveItem(player, pieces);
        } else {
            GameSendRefusal(player, REFUSED_NO_ROOM);
        }
    }
    End(player);
    player.Send(SalvageEndedMsg{});
}

void OnSalvageComponent(GamePlayer & player, const SalvageComponent & ask) {
    constexpr u32 RISK = 50, PERCENT = 100;
    GameItem * const thing = GameFindItem(player, Of(player).item);
    if (thing && !ask.index && thing->upgrade) {
        if (!GameGiveItem(player, {.def = thing->upgrade})) {
            GameSendRefusal(player, REFUSED_NO_ROOM);
        } else if (!GameIsHerosOwn(*thing) && GameRandomBelow(*player.instance, PERCENT) < RISK) {
            GameTakeItem(player, thing->id, thing->quantity);
        } else {
            thing->upgrade = GAME_ITEM_NONE;
            GameOnItemChanged(player, *thing);
        }
    }
    End(player);
    player.Send(SalvageEndedMsg{});
}
void OnSalvageAccept(GamePlayer & player, const SalvageAccept &) { OnSalvageMaterials(player, {}); }

// --- upgrades

void Attach(GamePlayer & player) {
    GameItem * const thing = GameFindItem(player, Of(player).item);
    const GameItem * const component = GameFindItem(player, Of(player).tool);
    if (thing && component) {
        thing->upgrade = component->def;
        GameTakeItem(player, component->id, 1);
        GameOnItemChanged(player, *thing);
    }
    End(player);
    player.Send(UpgradeEndedMsg{});
}

void OnUpgrade(GamePlayer & player, const UpgradeStart & ask) {
    const GameItem * const thing = GameFindItem(player, ask.item);
    if (!thing || player.refusal) return player.Send(UpgradeEndedMsg{});
    End(player);
    Of(player).item = ask.item;
    player.Send(UpgradeStartedMsg{.present = ShowUpgrade(player, *thing)});
}
void OnUpgradeApply(GamePlayer & player, const UpgradeApply & ask) {
    const GameItem *const thing = GameFindItem(player, Of(player).item), *const component = GameFindItem(
                                                                             player, ask.component);
    if (!thing || !component ||
        !ConstUpgradeFits(GameItemUpgradeTarget(component->def), GameItemType(thing->def))) {
        End(player);
        return player.Send(UpgradeEndedMsg{});
    }
    Of(player).tool = ask.component;
    if (thing->upgrade) return player.Send(UpgradeReadyMsg{});  // the player says whether it shall go
    Attach(player);
}
void OnUpgradeCancel(GamePlayer & player, const UpgradeCancel &) {
    End(player);
    player.Send(UpgradeEndedMsg{});
}
void OnUpgradeConfirm(GamePlayer & player, const UpgradeConfirm &) { Attach(player); }

const GameHandler HANDLERS[] = {
    GameHandles<OnDye>(),           GameHandles<OnSalvage>(),          GameHandles<OnSalvageCancel>(),
    GameHandles<OnSalvageAccept>(), GameHandles<OnSalvageMaterials>(), GameHandles<OnSalvageComponent>(),
    GameHandles<OnUpgrade>(),       GameHandles<OnUpgradeApply>(),     GameHandles<OnUpgradeCancel>(),
    GameHandles<OnUpgradeConfirm>()};

}  // namespace

const PeerTopic PEER_ITCLITOOL = {.handlers = HANDLERS};
