#include "base/rtl/idcache.h"
#include <bit>

static void ResizeAndClear(IdCache * cache, u32 expectedIds) {
    // Twice as many slots as ids keep the probe sequences short.
    cache->slots.SetCount(std::bit_ceil(std::max(expectedIds, 1u) * 2));
    cache->mask = cache->slots.Count() - 1;
    IdCacheClear(cache);
}

void IdCacheInit(IdCache * cache, u32 expected) {
    if (!cache->count) ResizeAndClear(cache, expected);
}

// Returns the slot that holds the id or the free one where it belongs. If the cache is full of other ids, returns the
// start slot.
static u32 FindSlot(const IdCache * cache, u32 id) {
    const u32 start = id & cache->mask;
    const u32 * slots = cache->slots.Data();
    u32 index = start;
    while (slots[index] && slots[index] != id) {
        index = (index + 1) & cache->mask;
        if (index == start) break;
    }
    return index;
}

bool IdCacheInsert(IdCache * cache, u32 id) {
    ASSERT(cache->slots.Count());
    u32 * slot = &cache->slots[FindSlot(cache, id)];
    if (*slot == id) return false;
    ASSERT(!*slot);
    *slot = id;
    ++cache->count;
    return true;
}

bool IdCacheContains(const IdCache * cache, u32 id) {
    return cache->count && cache->slots[FindSlot(cache, id)] == id;
}

void IdCacheAddMany(IdCache * cache, u32 count, const u32 * ids) {
    // Grows before two thirds of the slots are in use.
    if ((u64{cache->count} + count) * 3 >= u64{cache->slots.Count()} * 2) {
        IdCache previous;
        std::swap(previous, *cache);
        ResizeAndClear(cache, previous.count + count);
        for (const u32 id : previous.slots)
            if (id) IdCacheInsert(cache, id);
    }
    for (u32 i = 0; i < count; ++i) IdCacheInsert(cache, ids[i]);
}

void IdCacheClear(IdCache * cache) {
    cache->count = 0;
    MemZero(cache->slots.Data(), usize{cache->slots.Count()} * sizeof(u32));
}
