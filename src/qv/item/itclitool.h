// itclitool.h - what tools do to items: dye, salvage, upgrades. The server asks before something is lost.
//
// A salvage begins with ItemCliSalvageStart, and SalvageOffered says what can be had. The player takes a component or the
// materials, or cancels; SalvageEnded closes it. An upgrade that would replace another one asks in the same way, with
// UpgradeReady.
//
// Only the start names the item: whatever is said afterwards is about the last one. So until one work has ended, no other
// one begins, however late the server answers.
#pragma once
#include "qv/state/topictypes.h"

struct ItemOperation {
    u32 item;
    u32 tool;     // or the upgrade that it gets
    u32 kind;     // these two of an upgrade: its place,
    u32 present;  // and the one that has to go from there, or 0
};
const ItemOperation & ItemCliGetOperation();  // the last one, also when it has ended
bool ItemCliIsOperationPending();             // it has not

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes);  // 1 to 4
bool ItemCliHasMaterials(u32 item);                          // to be salvaged
bool ItemCliSalvageStart(u32 tool, u32 item);
bool ItemCliSalvageCancel();
bool ItemCliSalvageAccept();  // also when it destroys the item
bool ItemCliSalvageMaterials();
bool ItemCliSalvageComponent(u32 index);
bool ItemCliUpgradeStart(u32 kind, u32 component, u32 item);
bool ItemCliUpgradeCancel();
bool ItemCliUpgradeConfirm();

// --- Events

struct SalvageOffered {
    u32 item, components[3];  // of a stack the item is one piece
};
struct SalvageEnded {};
struct SalvageAccepted {};
struct SalvageAcceptedWhole {};
struct UpgradeReady {};
struct UpgradeEnded {};
