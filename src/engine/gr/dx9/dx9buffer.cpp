#include "engine/gr/dx9/dx9buffer.h"
#include "engine/gr/dx9/dx9context.h"
#include <new>

const u32 POOLED_BUFFER_BYTES = 262144;
const u32 POOLED_REQUEST_BYTES = POOLED_BUFFER_BYTES * 2 / 3;  // larger requests get their own buffer
const u32 BUFFER_IDLE_FRAMES = 601;
const u32 BUFFER_GUARD_RELEASED = 0xDEADBEEF;

struct DxBuffer {
    IDirect3DVertexBuffer9 * vertexBuffer = nullptr;  // either this or `indexBuffer` is null
    IDirect3DIndexBuffer9 * indexBuffer = nullptr;
    bool isDynamic = false;
    bool isDedicated = false;
    u32 bytes = 0;
    u32 usedBytes = 0;  // end of the last allocation
    u32 liveBytes = 0;  // without released allocations
    u32 lastUsedFrame = 0;
    u32 lastLockedFrame = 0;
    TLink link;
    TList<DxBufferAlloc, &DxBufferAlloc::bufferLink> allocs;

    HRESULT Lock(u32 offset, u32 size, void ** data, u32 flags) {
        return vertexBuffer ? vertexBuffer->Lock(offset, size, data, flags)
                            : indexBuffer->Lock(offset, size, data, flags);
    }
    HRESULT Unlock() { return vertexBuffer ? vertexBuffer->Unlock() : indexBuffer->Unlock(); }
};

struct DxBufferAllocator {
    TList<DxBuffer, &DxBuffer::link> vertexBuffers;  // newest first
    TList<DxBuffer, &DxBuffer::link> indexBuffers;
    TList<DxBufferAlloc, &DxBufferAlloc::releaseLink> releasedAllocs;  // to free at the end of the frame
    MemPool allocPool;
    u32 frame = 1;  // never 0
};

static inline DxBufferAllocator * GetAllocator(DxDeviceContext * context) {
    if (!context->buffers.bufferAllocator) context->buffers.bufferAllocator = new DxBufferAllocator;
    return context->buffers.bufferAllocator;
}

//===== Buffers =====

static HRESULT CreateBufferObject(DxDeviceContext * context, DxBuffer * buffer, bool isVertexBuffer,
                                  D3DPOOL pool) {
    // Static buffers are also dynamic for Direct3D, because DiscardBufferContents discards their content.
    u32 usage = D3DUSAGE_WRITEONLY | D3DUSAGE_DYNAMIC;
    if (context->usesSoftwareProcessing) usage |= D3DUSAGE_SOFTWAREPROCESSING;
    if (isVertexBuffer)
        return context->device->CreateVertexBuffer(buffer->bytes, usage, pool, &buffer->vertexBuffer);
    return context->device->CreateIndexBuffer(buffer->bytes, usage, D3DFMT_INDEX16, pool,
                                              &buffer->indexBuffer);
}

// If video memory is full, evicts managed resources, and finally uses system memory.
static DxBuffer * BufferCreate(DxDeviceContext * context, u32 bytes, bool isVertexBuffer, bool isDynamic) {
    DxBuffer * buffer = new DxBuffer;
    buffer->bytes = bytes;
    buffer->isDynamic = isDynamic;
    HRESULT result = CreateBufferObject(context, buffer, isVertexBuffer, D3DPOOL_DEFAULT);
    if (FAILED(result) && result != D3DERR_DRIVERINTERNALERROR) {
        context->device->EvictManagedResources();
        result = CreateBufferObject(context, buffer, isVertexBuffer, D3DPOOL_DEFAULT);
    }
    if (FAILED(result) && result != D3DERR_DRIVERINTERNALERROR)
        result = CreateBufferObject(context, buffer, isVertexBuffer, D3DPOOL_SYSTEMMEM);
    if (SUCCEEDED(result)) return buffer;
    if (result == D3DERR_DRIVERINTERNALERROR) context->resetPending = true;
    if (result == E_OUTOFMEMORY) MemOutOfMemory();
    delete buffer;
    return nullptr;
}

static void OrphanAllocs(DxBuffer * buffer) {
    while (DxBufferAlloc * alloc = buffer->allocs.PopHead()) alloc->buffer = nullptr;
    buffer->usedBytes = buffer->liveBytes = 0;
}

static void BufferDestroy(DxDeviceContext * context, DxBuffer * buffer) {
    OrphanAllocs(buffer);
    DxSelectedState & selectedState = context->selectedState;
    if (buffer->vertexBuffer && buffer->vertexBuffer == selectedState.vertexBuffer)
        selectedState.vertexBuffer = nullptr;
    if (buffer->indexBuffer && buffer->indexBuffer == selectedState.indexBuffer)
        selectedState.indexBuffer = nullptr;
    DxRelease(&buffer->vertexBuffer);
    DxRelease(&buffer->indexBuffer);
    delete buffer;
}

//===== Allocations =====

static u32 Padding(u32 used, u32 stride) { return (stride - used % stride) % stride; }

static DxBuffer * FindOrCreateBuffer(DxDeviceContext * context, u32 bytes, u32 stride, bool isVertexBuffer,
                                     bool isDynamic) {
    DxBufferAllocator * allocator = GetAllocator(context);
    auto & buffers = isVertexBuffer ? allocator->vertexBuffers : allocator->indexBuffers;
    const bool isDedicated = bytes >= POOLED_REQUEST_BYTES;
    if (!isDedicated) {
        for (DxBuffer * buffer = buffers.Head(); buffer; buffer = buffers.Next(buffer)) {
            if (buffer->isDedicated || buffer->isDynamic != isDynamic) continue;
            if (buffer->usedBytes + Padding(buffer->usedBytes, stride) + bytes <= buffer->bytes)
                return buffer;
        }
    }
    DxBuffer * buffer =
        BufferCreate(context, isDedicated ? bytes : POOLED_BUFFER_BYTES, isVertexBuffer, isDynamic);
    if (!buffer) return nullptr;
    buffer->isDedicated = isDedicated;
    buffer->lastUsedFrame = allocator->frame;
    buffers.LinkHead(buffer);
    return buffer;
}

DxBufferAlloc * BufferAllocate(DxDeviceContext * context, u32 fvf, u32 stride, u32 count, DxBufferUse use) {
    const u64 bytes = u64{stride} * count;
    if (!VERIFY(bytes && bytes < MAX_ALLOC)) return nullptr;
    // Without a vertex format, this is an index buffer.
    DxBuffer * buffer = FindOrCreateBuffer(context, static_cast<u32>(bytes), stride, fvf, use == DX_DYNAMIC);
    if (!buffer) return nullptr;

    DxBufferAllocator * allocator = GetAllocator(context);
    DxBufferAlloc * alloc = new (MemPoolAlloc(&allocator->allocPool, sizeof(DxBufferAlloc))) DxBufferAlloc;
    const u32 padding = Padding(buffer->usedBytes, stride);
    alloc->fvf = fvf;
    alloc->stride = stride;
    alloc->bytes = static_cast<u32>(bytes);
    alloc->paddedBytes = alloc->bytes + padding;
    alloc->offset = buffer->usedBytes + padding;
    alloc->firstElement = alloc->offset / stride;
    alloc->elementCount = count;
    alloc->buffer = buffer;
    buffer->allocs.LinkTail(alloc);
    buffer->usedBytes += alloc->paddedBytes;
    buffer->liveBytes += alloc->paddedBytes;
    if (use == DX_DYNAMIC) allocator->releasedAllocs.LinkTail(alloc);
    return alloc;
}

// Only the first lock of a frame may discard the content of a dynamic buffer.
void * BufferLock(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc && alloc->buffer)) return nullptr;
    DxBuffer * buffer = alloc->buffer;
    const u32 frame = GetAllocator(context)->frame;
    u32 flags = D3DLOCK_NOSYSLOCK | D3DLOCK_NOOVERWRITE;
    if (buffer->isDynamic && buffer->lastLockedFrame != frame) flags = D3DLOCK_NOSYSLOCK | D3DLOCK_DISCARD;
    if (context->desc.compatFlags & DX_COMPAT_PLAIN_LOCKS) flags = 0;

    void * data = nullptr;
    const HRESULT result = buffer->Lock(alloc->offset, alloc->bytes, &data, flags);
    if (result == D3DERR_DRIVERINTERNALERROR) context->resetPending = true;
    if (FAILED(result)) return nullptr;
    buffer->lastLockedFrame = frame;
    return data;
}

void BufferUnlock(DxBufferAlloc * alloc) { DxCheck(alloc->buffer->Unlock()); }

void BufferRelease(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (alloc) GetAllocator(context)->releasedAllocs.LinkTail(alloc);
}

void BufferSelectVertices(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE && alloc->buffer && alloc->fvf)) return;
    DxSelectedState & selectedState = context->selectedState;
    alloc->buffer->lastUsedFrame = GetAllocator(context)->frame;
    if (selectedState.vertexBuffer == alloc->buffer->vertexBuffer &&
        selectedState.vertexStride == alloc->stride)
        return;
    selectedState.vertexBuffer = alloc->buffer->vertexBuffer;
    selectedState.vertexStride = alloc->stride;
    DxCheck(context->device->SetStreamSource(selectedState.vertexBuffer, 0, alloc->stride));
}

void BufferSelectIndices(DxDeviceContext * context, DxBufferAlloc * alloc) {
    if (!VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE && alloc->buffer && !alloc->fvf)) return;
    alloc->buffer->lastUsedFrame = GetAllocator(context)->frame;
    if (context->selectedState.indexBuffer == alloc->buffer->indexBuffer) return;
    context->selectedState.indexBuffer = alloc->buffer->indexBuffer;
    DxCheck(context->device->SetIndices(alloc->buffer->indexBuffer));
}

//===== End of frame =====

static void FreeReleasedAllocs(DxDeviceContext * context, DxBufferAllocator * allocator) {
    while (DxBufferAlloc * alloc = allocator->releasedAllocs.PopHead()) {
        VERIFY(alloc->guardValue == BUFFER_GUARD_VALUE);
        DxBuffer * buffer = alloc->buffer;
        if (buffer) {
            buffer->liveBytes -= alloc->paddedBytes;
            if (buffer->isDedicated) BufferDestroy(context, buffer);
        }
        alloc->guardValue = BUFFER_GUARD_RELEASED;
        alloc->~DxBufferAlloc();
        MemPoolFree(&allocator->allocPool, alloc);
    }
}

// For buffers with little live data. The geosets in it will be converted again for their next draw.
static void DiscardBufferContents(DxBuffer * buffer) {
    void * data = nullptr;
    OrphanAllocs(buffer);
    if (SUCCEEDED(buffer->Lock(0, 0, &data, D3DLOCK_DISCARD))) buffer->Unlock();
}

static void RecycleBuffer(DxDeviceContext * context, DxBuffer * buffer, u32 frame) {
    if (frame - buffer->lastUsedFrame >= BUFFER_IDLE_FRAMES) return BufferDestroy(context, buffer);
    if (buffer->isDynamic) return OrphanAllocs(buffer);
    const u32 quarter = buffer->bytes / 4;
    if (!buffer->isDedicated && buffer->usedBytes > quarter * 3 && buffer->liveBytes < quarter)
        DiscardBufferContents(buffer);
}

void BufferEndFrame(DxDeviceContext * context) {
    DxBufferAllocator * allocator = context->buffers.bufferAllocator;
    if (!allocator) return;
    FreeReleasedAllocs(context, allocator);
    for (DxBuffer * buffer : allocator->vertexBuffers) RecycleBuffer(context, buffer, allocator->frame);
    for (DxBuffer * buffer : allocator->indexBuffers) RecycleBuffer(context, buffer, allocator->frame);
    if (!++allocator->frame) allocator->frame = 1;
}

void BufferDestroyAll(DxDeviceContext * context) {
    if (!VERIFY(!context->drawInBatch)) return;
    DxBufferAllocator * allocator = std::exchange(context->buffers.bufferAllocator, nullptr);
    context->buffers.geosets.Clear();
    if (!allocator) return;
    allocator->releasedAllocs.UnlinkAll();
    while (DxBuffer * buffer = allocator->vertexBuffers.PopHead()) BufferDestroy(context, buffer);
    while (DxBuffer * buffer = allocator->indexBuffers.PopHead()) BufferDestroy(context, buffer);
    MemPoolFreeAll(&allocator->allocPool);
    delete allocator;
}
