// idcache.h - which ids were seen already: a set of numbers with open addressing.
//
// The id 0 marks an empty slot and cannot be held. A cache belongs to one user and has no lock.
#pragma once
#include "base/rtl/array.h"

struct IdCache {
    u32 count = 0;
    u32 mask = 0;       // slots - 1
    TArray<u32> slots;  // a power of two, or none yet
};

void IdCacheInit(IdCache * cache, u32 expected);  // sizes an empty cache
bool IdCacheInsert(IdCache * cache, u32 id);      // true when it was not there; there must be a free slot
bool IdCacheContains(const IdCache * cache, u32 id);
void IdCacheAddMany(IdCache * cache, u32 count, const u32 * ids);  // grows when needed
void IdCacheClear(IdCache * cache);
