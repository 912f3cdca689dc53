#include "base/rtl/handle.h"
#include "base/rtl/mem.h"
#include <cstdio>
#include <mutex>
#include <new>
#include <sanitizer/asan_interface.h>
#include <utility>

// Records lie in chunks that stay for good: who uses a handle after closing it meets a free record, never
// other memory. They change hands in batches: a thread takes one batch after the other from the table, and
// gives back those that its closed records make, so most handles are made and closed without the lock.
// Batches that come back wait on the list that does not serve; when the serving list runs dry, the two trade
// roles. So a record is reused late.
static constexpr u32 BATCH_RECORDS = 64;
static constexpr u32 CHUNK_BATCHES = 4;

struct HandleChunk {
    HandleRec rec[CHUNK_BATCHES][BATCH_RECORDS];
    HandleChunk * next;
};

// The memory of destroyed objects, by size in steps.
static constexpr usize MEMORY_STEP = 16;
static constexpr usize MEMORY_SIZES = 256 / MEMORY_STEP + 1;
static constexpr u32 MEMORY_BLOCKS = 64;  // of each size

struct ThreadMemory {
    void * free = nullptr;  // its first word is the next one
    u32 room = 0;           // how many more it takes; none before the thread is listed
};

struct ThreadRecords {
    HandleRec * ready = nullptr;   // the rest of the batch taken
    HandleRec * closed = nullptr;  // a batch that fills
    u32 closedRoom = 1;            // how many more it takes; the first one comes to ReturnClosed at once
    bool isListed = false;
    std::atomic<u32> openCount = 0;  // handles made less handles closed here; other threads only read it
    ThreadRecords * next = nullptr;
    ThreadMemory memory[MEMORY_SIZES];
};

static constinit std::mutex s_lock;
static HandleChunk * s_chunks;
static HandleRec * s_batches[2];  // the first record of a batch knows the next batch
static u32 s_collecting;          // the list that receives
static ThreadRecords * s_threads;
static u32 s_openCountOfEnded;  // of threads that are no more

static constinit thread_local ThreadRecords t_records;

static void PushBatch(u32 list, HandleRec * batch) {  // under the lock
    if (!batch) return;
    batch->nextBatch = s_batches[list];
    s_batches[list] = batch;
}

static void AddChunk() {  // under the lock
    HandleChunk * chunk = new (MemAlloc(sizeof(HandleChunk))) HandleChunk;
    chunk->next = s_chunks;
    s_chunks = chunk;
    for (auto & batch : chunk->rec) {
        for (u32 i = 1; i < BATCH_RECORDS; ++i) batch[i - 1].nextFree = &batch[i];
        PushBatch(!s_collecting, batch);
    }
}

static void * MemoryTake(ThreadMemory * memory, usize bytes) {
    void * block = memory->free;
    ASAN_UNPOISON_MEMORY_REGION(block, bytes);
    memory->free = MemLoad<void *>(block);
    return block;
}

static void LeaveThread() {
    for (usize size = 0; size < MEMORY_SIZES; ++size) {
        ThreadMemory * memory = &t_records.memory[size];
        while (memory->free) MemFree(MemoryTake(memory, size * MEMORY_STEP));
        memory->room = 0;
    }
    const std::lock_guard lock(s_lock);
    PushBatch(s_collecting, std::exchange(t_records.ready, nullptr));
    PushBatch(s_collecting, std::exchange(t_records.closed, nullptr));
    s_openCountOfEnded += t_records.openCount.load(std::memory_order_relaxed);
    ThreadRecords ** at = &s_threads;
    while (*at != &t_records) at = &(*at)->next;
    *at = t_records.next;
}

static void ListThread() {  // once; what the thread ends with may still use handles
    if (t_records.isListed) return;
    struct Leaver {
        ~Leaver() { LeaveThread(); }
    };
    static thread_local Leaver t_leaver;
    const std::lock_guard lock(s_lock);
    t_records.isListed = true;
    for (ThreadMemory & memory : t_records.memory) memory.room = MEMORY_BLOCKS;
    t_records.next = std::exchange(s_threads, &t_records);
}

[[gnu::noinline]] static HandleRec * TakeBatch() {
    ListThread();
    const std::lock_guard lock(s_lock);
    if (!s_batches[!s_collecting]) s_collecting = !s_collecting;
    if (!s_batches[!s_collecting]) AddChunk();
    HandleRec * batch = s_batches[!s_collecting];
    s_batches[!s_collecting] = batch->nextBatch;
    return batch;
}

[[gnu::noinline]] static void ReturnClosed() {
    ListThread();
    const std::lock_guard lock(s_lock);
    PushBatch(s_collecting, std::exchange(t_records.closed, nullptr));
    t_records.closedRoom = BATCH_RECORDS;
}

static void CountOpen(u32 change) {
    std::atomic<u32> & count = t_records.openCount;
    count.store(count.load(std::memory_order_relaxed) + change, std::memory_order_relaxed);
}

static HandleRec * RecAlloc() {
    HandleRec * rec = t_records.ready;
    if (!rec) [[unlikely]]
        rec = TakeBatch();
    t_records.ready = rec->nextFree;
    CountOpen(1);
    return rec;
}

static void RecFree(HandleRec * rec) {
    CountOpen(~0u);
    rec->nextFree = std::exchange(t_records.closed, rec);
    if (!--t_records.closedRoom) [[unlikely]]
        ReturnClosed();
}

void * CHandleObject::operator new(usize bytes) {
    const usize size = (bytes + MEMORY_STEP - 1) / MEMORY_STEP;
    if (size < MEMORY_SIZES && t_records.memory[size].free) {
        ++t_records.memory[size].room;
        return MemoryTake(&t_records.memory[size], size * MEMORY_STEP);
    }
    return MemAlloc(size * MEMORY_STEP);
}

void CHandleObject::operator delete(void * object, usize bytes) {
    const usize size = (bytes + MEMORY_STEP - 1) / MEMORY_STEP;
    if (size >= MEMORY_SIZES) return MemFree(object);
    ThreadMemory * memory = &t_records.memory[size];
    if (!memory->room) {
        ListThread();
        return MemFree(object);
    }
    --memory->room;
    MemStore(object, memory->free);
    memory->free = object;
    ASAN_POISON_MEMORY_REGION(object, size * MEMORY_STEP);
}

void CHandleObject::Release() {
    // Whoever holds the only reference is alone with the object, and needs no atomic step.
    const u32 previous = m_refCount.load(std::memory_order_acquire) == 1
                             ? 1
                             : m_refCount.fetch_sub(1, std::memory_order_acq_rel);
    ASSERT(previous);
    if (previous == 1) delete this;
}

HandleRec * HandleCreateRec(CHandleObject * object, const HandleType * type, u32 accessKey) {
    ASSERT(object);
    object->AddRef();
    HandleRec * rec = RecAlloc();
    rec->type = type;
    rec->accessKey = accessKey;
    rec->object = object;
    return rec;
}

HandleRec * HandleDuplicateRec(HandleRec * handle) {
    ASSERT(handle && handle->object);
    HandleRec * duplicate = HandleCreateRec(handle->object, handle->type, handle->accessKey);
    if (handle->type->onDuplicate) handle->type->onDuplicate(handle, duplicate);
    return duplicate;
}

CHandleObject * HandleObjectOfWrongKey(const HandleRec * handle, u32 accessKey) {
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
    RecFree(handle);
}

void HandleCloseSafe(HandleRec * handle) {
    if (handle) HandleClose(handle);
}

u32 HandleCount() {
    const std::lock_guard lock(s_lock);
    u32 count = s_openCountOfEnded;
    for (const ThreadRecords * records = s_threads; records; records = records->next)
        count += records->openCount.load(std::memory_order_relaxed);
    return count;
}
