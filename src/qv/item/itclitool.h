// itclitool.h - what tools do to items: dye, salvage, upgrades. The server asks before something is lost.
//
// A salvage begins with SalvageStart, and SalvageOffered says what can be had. The player takes a component or the
// materials, or cancels; SalvageEnded closes it. An upgrade that would replace another one asks in the same way, with
// UpgradeReady.
#pragma once
#include "qv/state/topictypes.h"

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes);  // 1 to 4
bool ItemCliSalvageStart(u32 inventory, u32 tool, u32 item);
bool ItemCliSalvageCancel();
bool ItemCliSalvageAccept();  // also when it destroys the item
bool ItemCliSalvageMaterials();
bool ItemCliSalvageComponent(u32 index);
bool ItemCliUpgradeStart(u32 inventory, u32 item);
bool ItemCliUpgradeApply(u32 kind, u32 component);
bool ItemCliUpgradeCancel();
bool ItemCliUpgradeConfirm();

// --- Events

struct SalvageOffered {
    u32 item, components[3];
};
struct SalvageEnded {};
struct SalvageAccepted {};
struct SalvageAcceptedWhole {};
struct UpgradeStarted {
    u32 presentUpgrade;
};
struct UpgradeReady {};
struct UpgradeEnded {};
