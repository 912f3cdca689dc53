#include "base/rtl/mem.h"
#include "base/rtl/memreport.h"
#include "host/system/memory.h"
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <sanitizer/asan_interface.h>

static constexpr usize LARGE_BLOCK = 2 << 20;
static constexpr usize SMALL_BLOCK = 1024;  // malloc keeps free blocks up to about this size at hand

static std::atomic<bool> s_outOfMemory;

void MemOutOfMemory(const char * file, u32 line) {
    if (s_outOfMemory.exchange(true)) HostThreadExit(1);
    {
        MemReport report(u"MemErr.log", nullptr);
        MemHeapWalk(MemReportBlock, &report);
    }
    AssertFail("Out of memory", file, line);
}

[[gnu::noinline]] static void * AllocLarge(usize bytes, u32 flags, const char * file, u32 line) {
    if (bytes >= MAX_ALLOC) AssertFail("bytes < MAX_ALLOC", file, line);
    void * block = (flags & MEM_FLAG_ZERO) ? std::calloc(bytes, 1) : std::malloc(bytes);
    if (!block) MemOutOfMemory(file, line);
    HostMemoryUseLargePages(block, bytes);
    return block;
}

void * MemAlloc(usize bytes, u32 flags, const char * file, u32 line) {
    if (bytes >= LARGE_BLOCK) return AllocLarge(bytes, flags, file, line);
    void * block = (flags & MEM_FLAG_ZERO) ? std::calloc(bytes + !bytes, 1) : std::malloc(bytes + !bytes);
    if (!block) MemOutOfMemory(file, line);
    return block;
}

void MemFree(void * block) { std::free(block); }

void * MemRealloc(void * block, usize bytes, u32 flags, const char * file, u32 line) {
    if (!block) return MemAlloc(bytes, flags, file, line);
    if (bytes >= MAX_ALLOC) AssertFail("bytes < MAX_ALLOC", file, line);
    const usize held = MemSize(block);
    if (flags & MEM_FLAG_IN_PLACE) return held >= bytes ? block : nullptr;
    if (held < bytes && bytes <= SMALL_BLOCK) {  // realloc takes longer than this for small blocks
        void * grown = MemAlloc(bytes, 0, file, line);
        std::memcpy(grown, block, held);
        std::free(block);
        return grown;
    }
    void * moved = std::realloc(block, bytes + !bytes);
    if (!moved) MemOutOfMemory(file, line);
    if (bytes >= LARGE_BLOCK && moved != block) HostMemoryUseLargePages(moved, bytes);
    return moved;
}

usize MemSize(const void * block) { return HostBlockSize(block); }

void * MemDup(const void * source, usize bytes, const char * file, u32 line) {
    void * block = MemAlloc(bytes, 0, file, line);
    MemCopy(block, source, bytes);
    return block;
}

void MemGetSystemStatus(MemSystemStatus * status) {
    const HostMemory memory = HostGetMemory();
    const auto megabytes = [](u64 bytes) { return static_cast<u32>(std::min<u64>(bytes >> 20, ~u32{0})); };
    status->totalPhysical = megabytes(memory.total);
    status->availPhysical = megabytes(memory.available);
    status->totalPageFile = megabytes(memory.total + memory.swapTotal);
    status->availPageFile = megabytes(memory.available + memory.swapFree);
    status->totalVirtual = megabytes(memory.addressSpace);
    status->availVirtual = megabytes(memory.addressSpace - std::min(memory.addressSpace, memory.used));
    status->load = memory.total ? static_cast<u32>(100 - memory.available * 100 / memory.total) : 0;
}

// A block begins with a header as wide as the strictest alignment, its first word the older block.
static constexpr usize POOL_HEADER = 16;

// Each block holds twice the nodes of the one before, between these sizes. Large nodes go on by their count.
static constexpr usize POOL_FIRST_BYTES = 256;
static constexpr usize POOL_MOST_BYTES = 32768;
static constexpr u32 POOL_MOST_LARGE_NODES = 512;

[[gnu::noinline]] static void PoolGrow(MemPool * pool, usize nodeBytes, const char * file, u32 line) {
    ASSERT(nodeBytes >= sizeof(void *));
    const u32 least = std::max(1u, static_cast<u32>(POOL_FIRST_BYTES / nodeBytes));
    const u32 most = std::max(POOL_MOST_LARGE_NODES, static_cast<u32>(POOL_MOST_BYTES / nodeBytes));
    pool->nodesPerBlock = std::clamp(pool->nodesPerBlock * 2, least, most);
    pool->nodeBytes = static_cast<u32>(nodeBytes);

    u8 * block = static_cast<u8 *>(MemAlloc(POOL_HEADER + nodeBytes * pool->nodesPerBlock, 0, file, line));
    MemStore(block, pool->blocks);
    pool->blocks = block;
    for (u32 i = 0; i < pool->nodesPerBlock; ++i) MemPoolFree(pool, block + POOL_HEADER + i * nodeBytes);
}

void * MemPoolAlloc(MemPool * pool, usize nodeBytes, const char * file, u32 line) {
    if (!pool->free) [[unlikely]]
        PoolGrow(pool, nodeBytes, file, line);
    ASSERT(nodeBytes == pool->nodeBytes);
    void * node = pool->free;
    ASAN_UNPOISON_MEMORY_REGION(node, nodeBytes);
    pool->free = MemLoad<void *>(node);
    return node;
}

void MemPoolFree(MemPool * pool, void * node) {
    MemStore(node, pool->free);
    pool->free = node;
    ASAN_POISON_MEMORY_REGION(node, pool->nodeBytes);
}

void MemPoolFreeAll(MemPool * pool) {
    for (void * block = pool->blocks; block;) {
        void * older = MemLoad<void *>(block);
        MemFree(block);
        block = older;
    }
    *pool = {};
}
