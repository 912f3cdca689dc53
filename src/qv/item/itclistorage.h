// itclistorage.h - the account's storage: chests that all its characters share.
#pragma once
#include "qv/state/topictypes.h"

u32 ItemCliGetStorageGold();
u32 ItemCliGetStorageBagCount();  // up to the last one that there is

bool ItemCliChangeGold(u32 gold, u32 storageGold);  // of the character and of the storage, as they shall be

// --- Events

struct StorageOpened {
    u32 agent;
    bool hasMaterials, hasMorePages;
};
struct StorageGoldChanged {
    u32 inventory, gold;
};
