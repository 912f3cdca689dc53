/*
 * Binds the inventory, bag and split windows to their window slots, and installs the functions
 * that equip and move items as hooks for other code.
 */
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/view/gmwindows.h"

void InvBindWindows() {
    GmBind(GM_SLOT_INVENTORY, InventoryProc);
    GmBind(GM_SLOT_ALL_BAGS, InvAllBagsProc);
    GmBind(GM_SLOT_EXTRA_BAG, InvExtraBagProc);
    GmBind(GM_SLOT_SPLIT_ITEM, GmItemSplitProc);
    GmBind(GM_SLOT_SPLIT_GOLD, GmGoldSplitProc);
    GmHooksGet().equipItem = GmItemEquipOnAgent;
    GmHooksGet().moveItem = GmItemMoveToBag;
}
