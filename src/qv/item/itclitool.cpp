#include "qv/item/itclitool.h"
#include "qv/state/topic.h"

const TopicMessages ITCLITOOL_MESSAGES = {};

bool ItemCliDyeItem(u32, u32, const u32 *) { return false; }
bool ItemCliSalvageStart(u32, u32, u32) { return false; }
bool ItemCliSalvageCancel() { return false; }
bool ItemCliSalvageAccept() { return false; }
bool ItemCliSalvageMaterials() { return false; }
bool ItemCliUpgradeStart(u32, u32) { return false; }
bool ItemCliUpgradeApply(u32, u32) { return false; }
