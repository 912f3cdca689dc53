// itclistorage.h - the account's storage, which all its characters share.
#pragma once
#include "qv/state/topictypes.h"

u32 ItemCliGetStorageGold();
u32 ItemCliGetStorageBagCount();  // including gaps before the last bag

bool ItemCliChangeGold(u32 gold, u32 storageGold);  // sets the gold of the character and of the storage

// --- events ---

struct StorageOpened {
    u32 agent;
    bool hasMaterials, hasMorePages;
};
struct StorageGoldChanged {
    u32 inventory, gold;
};
