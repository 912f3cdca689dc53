/*
 * Hands out scratch buffers and keeps released small ones for later requests. The table leads from
 * a buffer's address back to its record, which SpaceFree needs, while freeQueue holds just the
 * records that are not in use. One lock guards both containers.
 */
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

static void ResizeBuffer(ReusableBuffer * space, u32 bytes) {
    // Freeing first avoids copying the old content.
    if (!MemRealloc(space->buffer, bytes, MEM_FLAG_IN_PLACE)) {
        MemFree(space->buffer);
        space->buffer = MemAlloc(bytes);
    }
    space->bytes = bytes;
}

void * SpaceAlloc(u32 bytes, bool isZeroed) {
    ASSERT(bytes > 0);
    ReusableBuffer * space = nullptr;
    {
        const CritSectGuard guard(&s_lock);
        SpaceAllocator & allocator = GetAllocator();
        // The head is the largest free buffer. If 100 and 400 bytes are free, a request for 300
        // takes the 400 as it is, and one for 1000 grows it.
        if (bytes <= MAX_REUSED_BYTES) space = allocator.freeQueue.PopHead();
        if (!space) {
            space = new ReusableBuffer{MemAlloc(bytes), bytes, {}, {}};
            allocator.table.Add(space);
        } else if (space->bytes < bytes) {
            // The table is keyed by the buffer address, which ResizeBuffer may change, so the
            // record must leave before and return after.
            allocator.table.Remove(space);
            ResizeBuffer(space, bytes);
            allocator.table.Add(space);
        }
    }
    // This needs no lock, as the buffer already belongs to the caller. Bytes beyond the requested
    // size keep their old content.
    if (isZeroed) MemZero(space->buffer, bytes);
    return space->buffer;
}

void SpaceFree(void * buffer) {
    const CritSectGuard guard(&s_lock);
    SpaceAllocator & allocator = GetAllocator();
    ReusableBuffer * space = allocator.table.Find(buffer);
    ASSERT(space);
    if (space->bytes <= MAX_REUSED_BYTES) return allocator.freeQueue.Insert(space, space->bytes);
    allocator.table.Remove(space);
    MemFree(space->buffer);
    delete space;
}

void SpaceShutdown() {
    const CritSectGuard guard(&s_lock);
    SpaceAllocator & allocator = GetAllocator();
    for (ReusableBuffer * space : allocator.table) {
        const bool spaceReleased = space->freeLink.IsLinked();
        ASSERT(spaceReleased);
        allocator.freeQueue.Remove(space);
        allocator.table.Remove(space);
        MemFree(space->buffer);
        delete space;
    }
}
