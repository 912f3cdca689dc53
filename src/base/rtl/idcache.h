// idcache.h - a set of ids, for instance of those already visited: a hash table with open addressing.
//
// The id 0 marks an empty slot and cannot be stored. Not thread-safe.
#pragma once
#include "base/rtl/array.h"

struct IdCache {
    u32 count = 0;
    u32 mask = 0;       // slot count - 1
    TArray<u32> slots;  // count: a power of two, or 0 before IdCacheInit
};

void IdCacheInit(IdCache * cache, u32 expected);  // does nothing unless the cache is empty
bool IdCacheInsert(IdCache * cache, u32 id);      // true: added; false: already present. Needs a free slot
bool IdCacheContains(const IdCache * cache, u32 id);
void IdCacheAddMany(IdCache * cache, u32 count, const u32 * ids);  // grows when needed
void IdCacheClear(IdCache * cache);
