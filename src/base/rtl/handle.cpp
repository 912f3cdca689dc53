#include "base/rtl/handle.h"
#include "base/rtl/mem.h"
#include <cstdio>
#include <mutex>
#include <new>

// Freed records collect on the list that does not serve; when the serving list runs dry the two
// trade roles. When the last handle closes, all chunks go.
static constexpr u32 CHUNK_RECORDS = 256;

struct HandleChunk {
    HandleRec     rec[CHUNK_RECORDS];
    HandleChunk * next;
};

static constinit std::mutex s_lock;
static HandleChunk *        s_chunks;
static HandleRec *          s_free[2];
static u32                  s_collecting;  // the list that receives the freed records
static u32                  s_allocCount;
static u32                  s_chunkCount;

CHandleObject::~CHandleObject() = default;

void CHandleObject::Release() {
    const u32 former = m_refCount.fetch_sub(1, std::memory_order_acq_rel);
    ASSERT(former);
    if (former == 1) delete this;
}

static HandleRec * ChunkCreate() {  // gives its first record, the others are free
    ASSERT(s_allocCount == s_chunkCount * CHUNK_RECORDS);
    HandleChunk * chunk = new (MemAlloc(sizeof(HandleChunk))) HandleChunk;
    chunk->next = s_chunks;
    s_chunks = chunk;
    ++s_chunkCount;
    HandleRec ** serving = &s_free[!s_collecting];
    for (u32 i = 1; i < CHUNK_RECORDS; ++i) {
        chunk->rec[i].nextFree = *serving;
        *serving = &chunk->rec[i];
    }
    return &chunk->rec[0];
}

static HandleRec * RecAlloc() {
    const std::lock_guard lock(s_lock);
    if (!s_free[!s_collecting]) s_collecting = !s_collecting;
    HandleRec ** serving = &s_free[!s_collecting];
    HandleRec *  rec = *serving;
    if (rec)
        *serving = rec->nextFree;
    else
        rec = ChunkCreate();
    ++s_allocCount;
    return rec;
}

static void RecFree(HandleRec * rec) {
    HandleChunk * chunks = nullptr;
    {
        const std::lock_guard lock(s_lock);
        ASSERT(s_allocCount);
        rec->nextFree = s_free[s_collecting];
        s_free[s_collecting] = rec;
        if (!--s_allocCount) {
            chunks = s_chunks;
            s_chunks = nullptr;
            s_chunkCount = 0;
            s_free[0] = s_free[1] = nullptr;
        }
    }
    while (chunks) {
        HandleChunk * next = chunks->next;
        MemFree(chunks);
        chunks = next;
    }
}

HandleRec * HandleCreateRec(CHandleObject * object, const char * typeName, u32 accessKey) {
    ASSERT(object);
    object->AddRef();
    HandleRec * rec = RecAlloc();
    rec->typeName = typeName;
    rec->accessKey = accessKey;
    rec->object = object;
    return rec;
}

HandleRec * HandleDuplicateRec(HandleRec * handle) {
    ASSERT(handle && handle->object);
    return HandleCreateRec(handle->object, handle->typeName, handle->accessKey);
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
    RecFree(handle);
    object->Release();
}

void HandleCloseSafe(HandleRec * handle) {
    if (handle) HandleClose(handle);
}

u32 HandleCount() {
    const std::lock_guard lock(s_lock);
    return s_allocCount;
}
