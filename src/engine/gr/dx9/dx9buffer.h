// dx9buffer.h - vertices and indices on the device.
//
// Small pieces share buffers of 256 KB; a large one has a buffer of its own. Geometry sets are converted
// once and stay. What is made anew for every draw (dynamic sets, triangles in order of depth, vertices
// that the processor transforms) lives for one frame in dynamic buffers, which are emptied by the first
// lock of a frame and only added to afterwards: no lock waits for the device.
//
// A buffer that nobody has used for ten seconds goes away, and one that is mostly holes is emptied. The
// pieces in it become orphans (no buffer); their geometry sets are converted again when they are drawn.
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
    u32 fvf = 0;     // the device's vertex format; 0 for indices
    u32 offset = 0;  // a multiple of the stride
    u32 stride = 0;
    u32 used = 0;      // bytes
    u32 reserved = 0;  // and what aligned them
    u32 first = 0;     // offset and bytes in elements, as every draw needs them
    u32 count = 0;
    DxBuffer * buffer = nullptr;
    TLink bufferLink;
    TLink releaseLink;
};

// What one draw needs.
struct DxGeometry {
    DxBufferAlloc * vertices = nullptr;  // null: there is nothing to draw
    DxBufferAlloc * indices = nullptr;   // null: vertices in their order
    u32 vertexCount = 0;
    bool worldSpace = false;  // the vertices are in the world already
};

struct DxBufferAllocator;
struct DxBuffers {
    struct Geoset {
        DxBufferAlloc * vertices;
        DxBufferAlloc * indices;
        u32 vertexCount;  // of the range that the indices use
    };
    DxBufferAllocator * bufferAllocator = nullptr;  // made on first use
    TArray<Geoset> geosets;                         // by the core's id
};

DxBufferAlloc * BufferAllocate(DxDeviceContext * context, u32 fvf, u32 stride, u32 count, bool dynamic);
void * BufferLock(DxDeviceContext * context, DxBufferAlloc * alloc);  // null: the device refuses
void BufferUnlock(DxBufferAlloc * alloc);
void BufferRelease(DxDeviceContext * context, DxBufferAlloc * alloc);  // at the end of the frame

void BufferSelectVertices(DxDeviceContext * context, DxBufferAlloc * alloc);
void BufferSelectIndices(DxDeviceContext * context, DxBufferAlloc * alloc);

// shaderFlags: GR_SHADER_... of the material; they decide which vectors the vertices carry.
void BufferGetGeoset(DxDeviceContext * context, const DdiCmdDraw & draw, u32 shaderFlags,
                     DxGeometry * geometry);
void BufferGetDynaset(DxDeviceContext * context, const DdiCmdDraw & draw, DxGeometry * geometry);
void BufferFreeGeoset(DxDeviceContext * context, u32 geoset);

void BufferEndFrame(DxDeviceContext * context);
void BufferDestroyAll(DxDeviceContext * context);

// Triangles from back to front. mode: one of GR_MATERIAL_SORT_MASK's bits says which vertex of a triangle
// counts (the nearest, all, the farthest); depths: one a vertex.
void BufferSortTriangles(u32 mode, u32 indexCount, u16 * indices, const f32 * depths);
