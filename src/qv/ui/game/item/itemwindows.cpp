/*
 * Binds the eight item window procedures to their slots in the game view, with one GmBind call for
 * each slot.
 */
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/view/gmwindows.h"

void ItemBindWindows() {
    GmBind(GM_SLOT_WEAPON_BAR, WeaponBarProc);
    GmBind(GM_SLOT_BUNDLE, BundleProc);
    GmBind(GM_SLOT_WEAPON_SETS, WeaponSetsProc);
    GmBind(GM_SLOT_DYE, DyeProc);
    GmBind(GM_SLOT_SALVAGE, SalvageProc);
    GmBind(GM_SLOT_UPGRADE, UpgradeProc);
    GmBind(GM_SLOT_STORAGE, StorageProc);
    GmBind(GM_SLOT_TRADE, TradeProc);
}
