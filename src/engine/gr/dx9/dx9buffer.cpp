#include "engine/gr/dx9/dx9buffer.h"
#include "engine/gr/dx9/dx9context.h"
#include <new>

const u32 POOLED_BUFFER_BYTES = 262144;
const u32 POOLED_REQUEST_BYTES = POOLED_BUFFER_BYTES * 2 / 3;  // larger ones have a buffer of their own
const u32 BUFFER_IDLE_FRAMES = 601;
const u32 BUFFER_GUARD_RELEASED = 0xDEADBEEF;

struct DxBuffer {
    IDirect3DVertexBuffer9 * vertex = nullptr;  // one of the two
    IDirect3DIndexBuffer9 * index = nullptr;
    bool dynamic = false;
    bool dedicated = false;
    u32 bytes = 0;
    u32 usedBytes = 0;  // allocated once, up to here
    u32 liveBytes = 0;  // and not yet released
    u32 usedFrame = 0;
    u32 lockedFrame = 0;
    TLink link;
    TList<DxBufferAlloc, &DxBufferAlloc::bufferLink> allocs;

    HRESULT Lock(u32 offset, u32 size, void ** data, u32 flags) {
        return vertex ? vertex->Lock(offset, size, data, flags) : index->Lock(offset, size, data, flags);
    }
    HRESULT Unlock() { return vertex ? vertex->Unlock() : index->Unlock(); }
};

struct DxBufferAllocator {
    TList<DxBuffer, &DxBuffer::link> vertexBuffers;  // the newest first
    TList<DxBuffer, &DxBuffer::link> indexBuffers;
    TList<DxBufferAlloc, &DxBufferAlloc::releaseLink> released;  // at the end of the frame
    MemPool pool;
    u32 frame = 1;  // never 0
};

static inline DxBufferAllocator * Allocator(DxDeviceContext * context) {
    if (!context->buffers.bufferAllocator) context->buffers.bufferAllocator = new DxBufferAllocator;
    return context->buffers.bufferAllocator;
}

//===== buffers of the device =====

static HRESULT MakeBuffer(DxDeviceContext * context, DxBuffer * buffer, bool vertices, D3DPOOL pool) {
    // Static ones are discarded too, when they are emptied.
    u32 usage = D3DUSAGE_WRITEONLY | D3DUSAGE_DYNAMIC;
    if (context->softwareVertices) usage |= D3DUSAGE_SOFTWAREPROCESSING;
    if (vertices) return context->device->CreateVertexBuffer(buffer->bytes, usage, pool, &buffer->vertex);
    return context->device->CreateIndexBuffer(buffer->bytes, usage, D3DFMT_INDEX16, pool, &buffer->index);
}

// Makes room in video memory when there is none, and takes the processor's memory at last.
static DxBuffer * BufferCreate(DxDeviceContext * context, u32 bytes, bool vertices, bool dynamic) {
    DxBuffer * buffer = new DxBuffer;
    buffer->bytes = bytes;
    buffer->dynamic = dynamic;
    HRESULT result = MakeBuffer(context, buffer, vertices, D3DPOOL_DEFAULT);
    if (FAILED(result) && result != D3DERR_DRIVERINTERNALERROR) {
        context->device->EvictManagedResources();
        result = MakeBuffer(context, buffer, vertices, D3DPOOL_DEFAULT);
    }
    if (FAILED(result) && result != D3DERR_DRIVERINTERNALERROR)
        result = MakeBuffer(context, buffer, vertices, D3DPOOL_SYSTEMMEM);
    if (SUCCEEDED(result)) return buffer;
    if (result == D3DERR_DRIVERINTERNALERROR) context->resetPending = true;
    if (result == E_OUTOFMEMORY) MemOutOfMemory();
    delete buffer;
    return nullptr;
}

static void Orphan(DxBuffer * buffer) {
    while (DxBufferAlloc * alloc = buffer->allocs.PopHead()) alloc->buffer = nullptr;
    buffer->usedBytes = buffer->liveBytes = 0;
}

static void BufferDestroy(DxDeviceContext * context, DxBuffer * buffer) {
    Orphan(buffer);
    DxSelected & selected = context->selected;
    if (buffer->vertex && buffer->vertex == selected.vertexBuffer) selected.vertexBuffer = nullptr;
    if (buffer->index && buffer->index == selected.indexBuffer) selected.indexBuffer = nullptr;
    DxRelease(&buffer->vertex);
    DxRelease(&buffer->index);
    delete buffer;
}

//===== pieces of them =====

static u32 Padding(u32 used, u32 stride) { return (stride - used % stride) % stride; }

static DxBuffer * FindRoom(DxDeviceContext * context, u32 bytes, u32 stride, bool vertices, bool dynamic) {
    DxBufferAllocator * allocator = Allocator(context);
    auto & buffers = vertices ? allocator->vertexBuffers : allocator->indexBuffers;
    const bool dedicated = bytes >= POOLED_REQUEST_BYTES;
    if (!dedicated) {
        for (DxBuffer * buffer = buffers.Head(); buffer; buffer = buffers.Next(buffer)) {
            if (buffer->dedicated || buffer->dynamic != dynamic) continue;
            if (buffer->usedBytes + Padding(buffer->usedBytes, stride) + bytes <= buffer->bytes)
                return buffer;
        }
    }
    DxBuffer * buffer = BufferCreate(context, dedicated ? bytes : POOLED_BUFFER_BYTES, vertices, dynamic);
    if (!buffer) return nullptr;
    buffer->dedicated = dedicated;
    buffer->usedFrame = allocator->frame;
    buffers.LinkHead(buffer);
    return buffer;
}

DxBufferAlloc * BufferAllocate(DxDeviceContext * context, u32 fvf, u32 stride, u32 count, bool dynamic) {
    const u64 bytes = u64{stride} * count;
    if (!VERIFY(bytes && bytes < MAX_ALLOC)) return nullptr;
    DxBuffer * buffer = FindRoom(context, static_cast<u32>(bytes), stride, fvf, dynamic);
    if (!buffer) return nullptr;

    DxBufferAllocator * allocator = Allocator(context);
    DxBufferAlloc * alloc = new (MemPoolAlloc(&allocator->pool, sizeof(DxBufferAlloc))) DxBufferAlloc;
    const u32 padding = Padding(buffer->usedBytes, stride);
    alloc->fvf = fvf;
    alloc->stride = stride;
    alloc->used = static_cast<u32>(bytes);
    alloc->reserved = alloc->used + padding;
    alloc->offset = buffer->usedBytes + padding;
    alloc->first = alloc->offset / stride;
    alloc->count = count;
    alloc->buffer = buffer;
    buffer->allocs.LinkTail(alloc);
    buffer->usedBytes += alloc->reserved;
    buffer->liveBytes += alloc->reserved;
    if (dynamic) allocator->released.LinkTail(alloc);
    return alloc;
}

// The first lock of a frame throws away what a dynamic buffer held; no later one may.
void * BufferLock(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc && alloc->buffer)) return nullptr;
    DxBuffer * buffer = alloc->buffer;
    const u32 frame = Allocator(context)->frame;
    u32 flags = D3DLOCK_NOSYSLOCK | D3DLOCK_NOOVERWRITE;
    if (buffer->dynamic && buffer->lockedFrame != frame) flags = D3DLOCK_NOSYSLOCK | D3DLOCK_DISCARD;
    if (context->desc.compatFlags & DX_COMPAT_PLAIN_LOCKS) flags = 0;

    void * data = nullptr;
    const HRESULT result = buffer->Lock(alloc->offset, alloc->used, &data, flags);
    if (result == D3DERR_DRIVERINTERNALERROR) context->resetPending = true;
    if (FAILED(result)) return nullptr;
    buffer->lockedFrame = frame;
    return data;
}

void BufferUnlock(DxBufferAlloc * alloc) { DxReport(alloc->buffer->Unlock()); }

void BufferRelease(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (alloc) Allocator(context)->released.LinkTail(alloc);
}

void BufferSelectVertices(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE && alloc->buffer && alloc->fvf)) return;
    DxSelected & selected = context->selected;
    alloc->buffer->usedFrame = Allocator(context)->frame;
    if (selected.vertexBuffer == alloc->buffer->vertex && selected.vertexStride == alloc->stride) return;
    selected.vertexBuffer = alloc->buffer->vertex;
    selected.vertexStride = alloc->stride;
    DxReport(context->device->SetStreamSource(selected.vertexBuffer, 0, alloc->stride));
}

void BufferSelectIndices(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE && alloc->buffer && !alloc->fvf)) return;
    alloc->buffer->usedFrame = Allocator(context)->frame;
    if (context->selected.indexBuffer == alloc->buffer->index) return;
    context->selected.indexBuffer = alloc->buffer->index;
    DxReport(context->device->SetIndices(alloc->buffer->index));
}

//===== the frame's end =====

static void FreeReleased(DxDeviceContext * context, DxBufferAllocator * allocator) {
    while (DxBufferAlloc * alloc = allocator->released.PopHead()) {
        VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE);
        DxBuffer * buffer = alloc->buffer;
        if (buffer) {
            buffer->liveBytes -= alloc->reserved;
            if (buffer->dedicated) BufferDestroy(context, buffer);
        }
        alloc->guardValue = BUFFER_GUARD_RELEASED;
        alloc->~DxBufferAlloc();
        MemPoolFree(&allocator->pool, alloc);
    }
}

// Mostly holes: whoever still lives here moves to another buffer when he is drawn again.
static void EmptyBuffer(DxBuffer * buffer) {
    void * data = nullptr;
    Orphan(buffer);
    if (SUCCEEDED(buffer->Lock(0, 0, &data, D3DLOCK_DISCARD))) buffer->Unlock();
}

static void Maintain(DxDeviceContext * context, DxBuffer * buffer, u32 frame) {
    if (frame - buffer->usedFrame >= BUFFER_IDLE_FRAMES) return BufferDestroy(context, buffer);
    if (buffer->dynamic) return Orphan(buffer);
    const u32 quarter = buffer->bytes / 4;
    if (!buffer->dedicated && buffer->usedBytes > quarter * 3 && buffer->liveBytes < quarter)
        EmptyBuffer(buffer);
}

void BufferEndFrame(DxDeviceContext * context) {
    DxBufferAllocator * allocator = context->buffers.bufferAllocator;
    if (!allocator) return;
    FreeReleased(context, allocator);
    for (DxBuffer * buffer : allocator->vertexBuffers) Maintain(context, buffer, allocator->frame);
    for (DxBuffer * buffer : allocator->indexBuffers) Maintain(context, buffer, allocator->frame);
    if (!++allocator->frame) allocator->frame = 1;
}

void BufferDestroyAll(DxDeviceContext * context) {
    if (!VERIFY(!context->drawInBatch)) return;
    DxBufferAllocator * allocator = std::exchange(context->buffers.bufferAllocator, nullptr);
    context->buffers.geosets.Clear();
    if (!allocator) return;
    allocator->released.UnlinkAll();
    while (DxBuffer * buffer = allocator->vertexBuffers.PopHead()) BufferDestroy(context, buffer);
    while (DxBuffer * buffer = allocator->indexBuffers.PopHead()) BufferDestroy(context, buffer);
    MemPoolFreeAll(&allocator->pool);
    delete allocator;
}
