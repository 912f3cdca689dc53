#include "base/rtl/mem.h"
#include "base/rtl/memreport.h"
#include "host/system/memory.h"
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <sanitizer/asan_interface.h>

static constexpr usize LARGE_BLOCK_BYTES = 2 << 20;
// Malloc serves blocks up to about this size from its thread cache.
static constexpr usize SMALL_BLOCK_BYTES = 1024;
static constexpr u32 NO_FLAGS = 0;

static std::atomic<bool> s_outOfMemory;

void MemOutOfMemory(const char * file, u32 line) {
    if (s_outOfMemory.exchange(true)) HostThreadExit(1);  // another thread is already reporting it
    {
        MemReport report(u"MemErr.log");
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
    if (bytes >= LARGE_BLOCK_BYTES) return AllocLarge(bytes, flags, file, line);
    // "+ !bytes": at least one byte, since malloc(0) may return null.
    void * block = (flags & MEM_FLAG_ZERO) ? std::calloc(bytes + !bytes, 1) : std::malloc(bytes + !bytes);
    if (!block) MemOutOfMemory(file, line);
    return block;
}

void MemFree(void * block) { std::free(block); }

void * MemRealloc(void * block, usize bytes, u32 flags, const char * file, u32 line) {
    if (!block) return MemAlloc(bytes, flags, file, line);
    if (bytes >= MAX_ALLOC) AssertFail("bytes < MAX_ALLOC", file, line);
    const usize currentBytes = MemSize(block);
    if (flags & MEM_FLAG_IN_PLACE) return currentBytes >= bytes ? block : nullptr;
    if (currentBytes < bytes && bytes <= SMALL_BLOCK_BYTES) {  // for small blocks this is faster than realloc
        void * grown = MemAlloc(bytes, NO_FLAGS, file, line);
        std::memcpy(grown, block, currentBytes);
        std::free(block);
        return grown;
    }
    void * resized = std::realloc(block, bytes + !bytes);  // 0 bytes would free the block
    if (!resized) MemOutOfMemory(file, line);
    if (bytes >= LARGE_BLOCK_BYTES && resized != block) HostMemoryUseLargePages(resized, bytes);
    return resized;
}

usize MemSize(const void * block) { return HostBlockSize(block); }

void * MemDup(const void * source, usize bytes, const char * file, u32 line) {
    void * block = MemAlloc(bytes, NO_FLAGS, file, line);
    MemCopy(block, source, bytes);
    return block;
}

void MemGetSystemStatus(MemSystemStatus * status) {
    const HostMemory memory = HostGetMemory();
    const auto toMegabytes = [](u64 bytes) { return static_cast<u32>(std::min<u64>(bytes >> 20, ~u32{0})); };
    status->totalPhysical = toMegabytes(memory.total);
    status->availPhysical = toMegabytes(memory.available);
    status->totalPageFile = toMegabytes(memory.total + memory.swapTotal);
    status->availPageFile = toMegabytes(memory.available + memory.swapFree);
    status->totalVirtual = toMegabytes(memory.addressSpace);
    status->availVirtual = toMegabytes(memory.addressSpace - std::min(memory.addressSpace, memory.used));
    status->load = memory.total ? static_cast<u32>(100 - memory.available * 100 / memory.total) : 0;
}

// A pool's block begins with a header, which holds the pointer to the previous block. Its size keeps the nodes
// aligned.
static constexpr usize POOL_HEADER_BYTES = 16;

// Each block has twice as many nodes as the previous one, within these limits. For large nodes, their number limits
// the block instead of the bytes.
static constexpr usize POOL_MIN_BLOCK_BYTES = 256;
static constexpr usize POOL_MAX_BLOCK_BYTES = 32768;
static constexpr u32 POOL_MAX_LARGE_NODES = 512;

[[gnu::noinline]] static void PoolGrow(MemPool * pool, usize nodeBytes, const char * file, u32 line) {
    ASSERT(nodeBytes >= sizeof(void *));
    const u32 minNodes = std::max(1u, static_cast<u32>(POOL_MIN_BLOCK_BYTES / nodeBytes));
    const u32 maxNodes = std::max(POOL_MAX_LARGE_NODES, static_cast<u32>(POOL_MAX_BLOCK_BYTES / nodeBytes));
    pool->nodesPerBlock = std::clamp(pool->nodesPerBlock * 2, minNodes, maxNodes);
    pool->nodeBytes = static_cast<u32>(nodeBytes);

    u8 * block = static_cast<u8 *>(
        MemAlloc(POOL_HEADER_BYTES + nodeBytes * pool->nodesPerBlock, NO_FLAGS, file, line));
    MemStore(block, pool->blocks);  // the header links to the previous block
    pool->blocks = block;
    for (u32 i = 0; i < pool->nodesPerBlock; ++i)
        MemPoolFree(pool, block + POOL_HEADER_BYTES + i * nodeBytes);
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
    MemStore(node, pool->free);  // free nodes form a linked list
    pool->free = node;
    ASAN_POISON_MEMORY_REGION(node, pool->nodeBytes);
}

void MemPoolFreeAll(MemPool * pool) {
    for (void * block = pool->blocks; block;) {
        void * previous = MemLoad<void *>(block);
        MemFree(block);
        block = previous;
    }
    *pool = {};
}
