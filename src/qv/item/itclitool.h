// itclitool.h - what tools do to items: dye, salvage, upgrades. The server asks before something is lost.
#pragma once
#include "qv/state/gameevents.h"

bool ItemCliDyeItem(u32 item, u32 count, const u32 * dyes);
bool ItemCliSalvageStart(u32 inventory, u32 tool, u32 item);
bool ItemCliSalvageCancel();
bool ItemCliSalvageAccept();  // also when it destroys the item
bool ItemCliSalvageMaterials();
bool ItemCliUpgradeStart(u32 inventory, u32 item);
bool ItemCliUpgradeApply(u32 kind, u32 component);
