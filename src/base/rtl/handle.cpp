#include "base/rtl/handle.h"
#include "base/rtl/mem.h"
#include <cstdio>
#include <mutex>
#include <new>
#include <sanitizer/asan_interface.h>
#include <utility>

// Records are in chunks that are never freed: a handle that is used after closing refers to a free record, never to
// foreign memory. Threads exchange records with the table in batches: a thread takes a batch of free ones when it has
// none left, and returns the ones it has closed when they fill a batch. So most handles are created and closed
// without the lock. Returned batches are collected in one list while the other one serves; when the serving list is
// empty, the two swap roles. This delays the reuse of a record.
static constexpr u32 BATCH_RECORDS = 64;
static constexpr u32 CHUNK_BATCHES = 4;

struct HandleChunk {
    HandleRec batches[CHUNK_BATCHES][BATCH_RECORDS];
    HandleChunk * next;
};

// Each thread caches the memory of destroyed objects, by size class.
static constexpr usize SIZE_STEP = 16;  // bytes
static constexpr usize SIZE_CLASSES = 256 / SIZE_STEP + 1;
static constexpr u32 MAX_CACHED_BLOCKS = 64;  // per size class and thread

struct BlockCache {
    void * firstFree = nullptr;  // a linked list: the first word of a free block points to the next one
    u32 freeSlots = 0;           // how many more blocks fit; 0 until the thread is registered
};

struct ThreadCache {
    HandleRec * freeRecords = nullptr;    // the remainder of the batch that was taken last
    HandleRec * closedRecords = nullptr;  // the batch being filled
    u32 closesUntilReturn = 1;            // 1 at first, so that the first closed record registers the thread
    bool isRegistered = false;
    // Handles created minus handles closed by this thread; written by this thread only.
    std::atomic<u32> openCount = 0;
    ThreadCache * next = nullptr;
    BlockCache blockCaches[SIZE_CLASSES];
};

static constinit std::mutex s_lock;
static HandleChunk * s_chunks;
static HandleRec * s_batchLists[2];  // two lists, linked by the first record of each batch
static u32 s_returnListIndex;        // index of the list that collects returned batches; the other one serves
static ThreadCache * s_threads;
static u32 s_endedThreadsOpenCount;  // sum over the threads that have ended

static constinit thread_local ThreadCache t_cache;

static void PushBatch(u32 listIndex, HandleRec * batch) {  // needs s_lock
    if (!batch) return;
    batch->nextBatch = s_batchLists[listIndex];
    s_batchLists[listIndex] = batch;
}

static void AddChunk() {  // needs s_lock
    HandleChunk * chunk = new (MemAlloc(sizeof(HandleChunk))) HandleChunk;
    chunk->next = s_chunks;
    s_chunks = chunk;
    for (auto & batch : chunk->batches) {
        for (u32 i = 1; i < BATCH_RECORDS; ++i) batch[i - 1].nextFree = &batch[i];
        PushBatch(!s_returnListIndex, batch);  // the list from which threads take batches
    }
}

static void * TakeCachedBlock(BlockCache * cache, usize bytes) {
    void * block = cache->firstFree;
    ASAN_UNPOISON_MEMORY_REGION(block, bytes);
    cache->firstFree = MemLoad<void *>(block);
    return block;
}

static void ReleaseThreadCache() {
    for (usize sizeClass = 0; sizeClass < SIZE_CLASSES; ++sizeClass) {
        BlockCache * cache = &t_cache.blockCaches[sizeClass];
        while (cache->firstFree) MemFree(TakeCachedBlock(cache, sizeClass * SIZE_STEP));
        cache->freeSlots = 0;
    }
    const std::lock_guard lock(s_lock);
    PushBatch(s_returnListIndex, std::exchange(t_cache.freeRecords, nullptr));
    PushBatch(s_returnListIndex, std::exchange(t_cache.closedRecords, nullptr));
    s_endedThreadsOpenCount += t_cache.openCount.load(std::memory_order_relaxed);
    ThreadCache ** link = &s_threads;
    while (*link != &t_cache) link = &(*link)->next;
    *link = t_cache.next;
}

// At most once per thread, since thread_local destructors that run after ReleaseThreadCache may still use handles.
static void RegisterThread() {
    if (t_cache.isRegistered) return;
    struct ExitHandler {
        ~ExitHandler() { ReleaseThreadCache(); }
    };
    static thread_local ExitHandler t_exitHandler;
    const std::lock_guard lock(s_lock);
    t_cache.isRegistered = true;
    for (BlockCache & cache : t_cache.blockCaches) cache.freeSlots = MAX_CACHED_BLOCKS;
    t_cache.next = std::exchange(s_threads, &t_cache);
}

[[gnu::noinline]] static HandleRec * TakeBatch() {
    RegisterThread();
    const std::lock_guard lock(s_lock);
    // One list collects returned batches, the other one serves. When that is empty, the two swap roles.
    if (!s_batchLists[!s_returnListIndex]) s_returnListIndex = !s_returnListIndex;
    if (!s_batchLists[!s_returnListIndex]) AddChunk();
    HandleRec * batch = s_batchLists[!s_returnListIndex];
    s_batchLists[!s_returnListIndex] = batch->nextBatch;
    return batch;
}

[[gnu::noinline]] static void ReturnClosedRecords() {
    RegisterThread();
    const std::lock_guard lock(s_lock);
    PushBatch(s_returnListIndex, std::exchange(t_cache.closedRecords, nullptr));
    t_cache.closesUntilReturn = BATCH_RECORDS;
}

static void AddToOpenCount(u32 change) {
    std::atomic<u32> & count = t_cache.openCount;
    count.store(count.load(std::memory_order_relaxed) + change, std::memory_order_relaxed);
}

static HandleRec * AllocRecord() {
    HandleRec * record = t_cache.freeRecords;
    if (!record) [[unlikely]]
        record = TakeBatch();
    t_cache.freeRecords = record->nextFree;
    AddToOpenCount(1);
    return record;
}

static void FreeRecord(HandleRec * record) {
    AddToOpenCount(~0u);  // subtracts 1
    record->nextFree = std::exchange(t_cache.closedRecords, record);
    if (!--t_cache.closesUntilReturn) [[unlikely]]
        ReturnClosedRecords();
}

void * CHandleObject::operator new(usize bytes) {
    const usize sizeClass = (bytes + SIZE_STEP - 1) / SIZE_STEP;
    if (sizeClass < SIZE_CLASSES && t_cache.blockCaches[sizeClass].firstFree) {
        ++t_cache.blockCaches[sizeClass].freeSlots;
        return TakeCachedBlock(&t_cache.blockCaches[sizeClass], sizeClass * SIZE_STEP);
    }
    return MemAlloc(sizeClass * SIZE_STEP);
}

void CHandleObject::operator delete(void * object, usize bytes) {
    const usize sizeClass = (bytes + SIZE_STEP - 1) / SIZE_STEP;
    if (sizeClass >= SIZE_CLASSES) return MemFree(object);
    BlockCache * cache = &t_cache.blockCaches[sizeClass];
    if (!cache->freeSlots) {
        RegisterThread();
        return MemFree(object);
    }
    --cache->freeSlots;
    MemStore(object, cache->firstFree);
    cache->firstFree = object;
    ASAN_POISON_MEMORY_REGION(object, sizeClass * SIZE_STEP);
}

void CHandleObject::Release() {
    // The holder of the only reference needs no atomic read-modify-write: no other thread can change the count.
    const u32 previous = m_refCount.load(std::memory_order_acquire) == 1
                             ? 1
                             : m_refCount.fetch_sub(1, std::memory_order_acq_rel);
    ASSERT(previous);
    if (previous == 1) delete this;
}

HandleRec * HandleCreateRec(CHandleObject * object, const HandleType * type, u32 accessKey) {
    ASSERT(object);
    object->AddRef();
    HandleRec * record = AllocRecord();
    record->type = type;
    record->accessKey = accessKey;
    record->object = object;
    return record;
}

HandleRec * HandleDuplicateRec(HandleRec * handle) {
    ASSERT(handle && handle->object);
    HandleRec * duplicate = HandleCreateRec(handle->object, handle->type, handle->accessKey);
    if (handle->type->onDuplicate) handle->type->onDuplicate(handle, duplicate);
    return duplicate;
}

CHandleObject * HandleReportWrongKey(const HandleRec * handle, u32 accessKey) {
    ASSERT(handle->object);
    char text[80];
    std::snprintf(text, sizeof(text), "accessKey (0x%x) != rec->accessKey (0x%x),  recObject (0x%llx)",
                  accessKey, handle->accessKey,
                  static_cast<unsigned long long>(reinterpret_cast<uptr>(handle->object)));
    VerifyFail(text, __FILE__, __LINE__);
    return nullptr;
}

void HandleClose(HandleRec * handle) {
    ASSERT(handle && handle->object);
    CHandleObject * object = handle->object;
    handle->object = nullptr;
    handle->accessKey = ~0u;
    object->Release();
    if (handle->type->onClose) handle->type->onClose(handle);
    FreeRecord(handle);
}

void HandleCloseSafe(HandleRec * handle) {
    if (handle) HandleClose(handle);
}

u32 HandleCount() {
    const std::lock_guard lock(s_lock);
    u32 count = s_endedThreadsOpenCount;
    for (const ThreadCache * cache = s_threads; cache; cache = cache->next)
        count += cache->openCount.load(std::memory_order_relaxed);
    return count;
}
