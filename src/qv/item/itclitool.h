// itclitool.h - tools that modify items: dye, salvage, upgrades. The server asks before anything is lost.
//
// A salvage starts with ItemCliSalvageStart; SalvageOffered lists what can be extracted. The player chooses an
// upgrade or the materials, or cancels; SalvageEnded follows. An upgrade that would replace another one needs a
// confirmation, too (UpgradeReady).
//
// Only the first request names the item; the following messages refer to the current operation. So the next operation
// cannot start before the server has ended the current one.
#pragma once
#include "qv/state/topictypes.h"

struct ItemOperation {
    u32 item;
    u32 tool;  // the tool, or the upgrade component
    // For upgrades: the slot of the upgrade, and the present upgrade in it, or 0.
    u32 kind;
    u32 currentUpgrade;
};
const ItemOperation & ItemCliGetOperation();  // the last one, even after its end
bool ItemCliIsOperationPending();             // true until the operation has ended

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes);  // count: 1 to 4
bool ItemCliHasMaterials(u32 item);                          // can be salvaged for materials
bool ItemCliSalvageStart(u32 tool, u32 item);
bool ItemCliSalvageCancel();
bool ItemCliSalvageAccept();  // also if it destroys the item
bool ItemCliSalvageMaterials();
bool ItemCliSalvageComponent(u32 index);
bool ItemCliUpgradeStart(u32 kind, u32 component, u32 item);
bool ItemCliUpgradeCancel();
bool ItemCliUpgradeConfirm();

// --- events ---

struct SalvageOffered {
    u32 item, components[3];  // item: one item of a stack
};
struct SalvageEnded {};
struct SalvageAccepted {};
struct SalvageDestroysItem {};
struct UpgradeReady {};
struct UpgradeEnded {};
