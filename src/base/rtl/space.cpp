#include "base/rtl/space.h"
#include "base/os/system/lock.h"
#include "base/rtl/hash.h"
#include "base/rtl/priq.h"

static constexpr u32 MAX_REUSED_BYTES = 65536;

struct ReusableBuffer {
    void * buffer;
    u32 bytes;
    PriQLink freeLink;
    THashLink tableLink;
};

struct SpaceAllocator {
    THash<ReusableBuffer, &ReusableBuffer::tableLink, &ReusableBuffer::buffer>
        table;  // all buffers, free or in use
    PriQ<ReusableBuffer, &ReusableBuffer::freeLink, PriQMaxU32>
        freeQueue;  // largest first: it fits most requests without growing
};

static CritSect s_lock;

static SpaceAllocator & GetAllocator() {  // never destroyed: other modules return buffers during process exit
    static SpaceAllocator * const s_spaces = new SpaceAllocator;
    return *s_spaces;
}

static void ResizeBuffer(ReusableBuffer * entry, u32 bytes) {
    // Freeing first avoids copying the old content.
    if (!MemRealloc(entry->buffer, bytes, MEM_FLAG_IN_PLACE)) {
        MemFree(entry->buffer);
        entry->buffer = MemAlloc(bytes);
    }
    entry->bytes = bytes;
}

void * SpaceAlloc(u32 bytes, bool isZeroed) {
    ASSERT(bytes > 0);
    ReusableBuffer * entry = nullptr;
    {
        const CritSectGuard guard(&s_lock);
        SpaceAllocator & allocator = GetAllocator();
        if (bytes <= MAX_REUSED_BYTES) entry = allocator.freeQueue.PopHead();
        if (!entry) {
            entry = new ReusableBuffer{MemAlloc(bytes), bytes, {}, {}};
            allocator.table.Add(entry);
        } else if (entry->bytes < bytes) {
            allocator.table.Remove(entry);
            ResizeBuffer(entry, bytes);
            allocator.table.Add(entry);
        }
    }
    if (isZeroed) MemZero(entry->buffer, bytes);
    return entry->buffer;
}

void SpaceFree(void * buffer) {
    const CritSectGuard guard(&s_lock);
    SpaceAllocator & allocator = GetAllocator();
    ReusableBuffer * entry = allocator.table.Find(buffer);
    ASSERT(entry);
    if (entry->bytes <= MAX_REUSED_BYTES) return allocator.freeQueue.Insert(entry, entry->bytes);
    allocator.table.Remove(entry);
    MemFree(entry->buffer);
    delete entry;
}

void SpaceShutdown() {
    const CritSectGuard guard(&s_lock);
    SpaceAllocator & allocator = GetAllocator();
    for (ReusableBuffer * entry : allocator.table) {
        const bool isFreed = entry->freeLink.IsLinked();
        ASSERT(isFreed);
        allocator.freeQueue.Remove(entry);
        allocator.table.Remove(entry);
        MemFree(entry->buffer);
        delete entry;
    }
}
