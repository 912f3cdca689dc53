// dx9buffer.h - vertex and index buffers.
//
// Small allocations share buffers of 256 KB; large ones have their own buffer. Geosets are converted once and kept.
// Data that is rebuilt for every draw (dynasets, triangles sorted by depth, vertices transformed on the CPU) is in
// dynamic buffers for one frame. The first lock of a frame discards their content, later ones only append. So no lock
// waits for the GPU.
//
// Buffers are destroyed after ten seconds without use, and emptied if most of their allocations have been released.
// The remaining allocations become orphans (buffer null), and their geosets are converted again for the next draw.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "engine/gr/ddi.h"
#include "host/device/device.h"

struct DxDeviceContext;
struct DxBuffer;

const u32 BUFFER_GUARD_VALUE = 0xBFFBB0F0;

struct DxBufferAlloc {
    u32 guardValue = BUFFER_GUARD_VALUE;
    u32 fvf = 0;     // the device's vertex format; 0: indices
    u32 offset = 0;  // a multiple of the stride
    u32 stride = 0;
    u32 bytes = 0;
    u32 paddedBytes = 0;   // with the padding before `offset`
    u32 firstElement = 0;  // offset / stride
    u32 elementCount = 0;  // bytes / stride
    DxBuffer * buffer = nullptr;
    TLink bufferLink;
    TLink releaseLink;
};

// Buffers of one draw.
struct DxGeometry {
    DxBufferAlloc * vertices = nullptr;  // null: nothing to draw
    DxBufferAlloc * indices = nullptr;   // null: not indexed
    u32 vertexCount = 0;
    bool isWorldSpace = false;  // the vertices are already in world space
};

struct DxBufferAllocator;
struct DxBuffers {
    struct Geoset {
        DxBufferAlloc * vertices;
        DxBufferAlloc * indices;
        u32 vertexCount;  // how many of the vertices the indices use
    };
    DxBufferAllocator * bufferAllocator = nullptr;  // created on first use
    TArray<Geoset> geosets;                         // by id
};

enum DxBufferUse : bool {
    DX_STATIC,
    DX_DYNAMIC,
};
DxBufferAlloc * BufferAllocate(DxDeviceContext * context, u32 fvf, u32 stride, u32 count, DxBufferUse use);
void * BufferLock(DxDeviceContext * context, DxBufferAlloc * alloc);  // null: failed
void BufferUnlock(DxBufferAlloc * alloc);
void BufferRelease(DxDeviceContext * context, DxBufferAlloc * alloc);  // takes effect at the end of the frame

void BufferSelectVertices(DxDeviceContext * context, DxBufferAlloc * alloc);
void BufferSelectIndices(DxDeviceContext * context, DxBufferAlloc * alloc);

// shaderFlags: GR_SHADER_... of the material; they determine whether vertices have normals and tangents.
void BufferGetGeoset(DxDeviceContext * context, const DdiCmdDraw & draw, u32 shaderFlags,
                     DxGeometry * geometry);
void BufferGetDynaset(DxDeviceContext * context, const DdiCmdDraw & draw, DxGeometry * geometry);
void BufferFreeGeoset(DxDeviceContext * context, u32 geoset);

void BufferEndFrame(DxDeviceContext * context);
void BufferDestroyAll(DxDeviceContext * context);

// Sorts triangles back to front. mode: GR_MATERIAL_SORT_..., by the nearest vertex, the centre or the farthest
// vertex. depths: one per vertex.
void BufferSortTriangles(u32 mode, u32 indexCount, u16 * indices, const f32 * depths);
