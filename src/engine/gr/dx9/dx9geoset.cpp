// dx9geoset.cpp - converts geosets and dynasets to vertex and index buffers.
#include "engine/gr/dx9/dx9buffer.h"
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/dx9/dx9fvf.h"
#include <bit>

static constexpr u32 INDEX_BUFFER_FVF = 0;  // index buffers have no vertex format
static TArray<u16> s_sortedIndices;         // both are temporary buffers
static TArray<f32> s_depths;

//===== Depth sorting of triangles =====

struct SortItem {
    u32 key;  // the farthest triangle has the smallest key
    u32 triangle;
};

// Converts a float so that larger values have smaller keys.
static u32 ToFarthestFirstKey(f32 depth) {
    // Positive floats order like their bits, so inverting the lower 31 bits reverses them: 2.0
    // (0x40000000) gets 0x3FFFFFFF and 1.0 (0x3F800000) gets 0x407FFFFF. The bits of negative
    // floats already grow as the value falls, and their sign bit puts them after all positive
    // ones.
    const u32 bits = std::bit_cast<u32>(depth + 0.0f);  // the sum turns -0 into 0
    return bits & 0x80000000 ? bits : ~bits & 0x7FFFFFFF;
}

static f32 GetTriangleDepth(u32 mode, f32 a, f32 b, f32 c) {
    if (mode & GR_MATERIAL_SORT_NEAREST) return std::min(a, std::min(b, c));
    if (mode & GR_MATERIAL_SORT_CENTER) return a + b + c;  // sorts like the mean
    return std::max(a, std::max(b, c));
}

// Stable radix sort. Returns the array that contains the result: `items` or `scratch`.
template <u32 RADIX_BITS>
static SortItem * RadixSort(SortItem * items, SortItem * scratch, u32 count) {
    // The division rounds up: 8 bits need 4 passes, 11 bits need 3. The arrays swap roles after
    // each pass, so the result ends up in the caller's `items` after 4 passes and in `scratch`
    // after 3.
    const u32 bucketCount = 1 << RADIX_BITS, passCount = (32 + RADIX_BITS - 1) / RADIX_BITS;
    u32 starts[passCount][bucketCount] = {};
    // One iteration counts for all passes, because the number of keys per bucket does not depend
    // on their order.
    for (u32 i = 0; i < count; i++)
        for (u32 pass = 0; pass < passCount; pass++)
            starts[pass][items[i].key >> (pass * RADIX_BITS) & (bucketCount - 1)]++;
    for (u32 pass = 0; pass < passCount; pass++) {
        u32 sum = 0;
        // Turns counts into start positions: 3, 0, 2 become 0, 3, 3.
        for (u32 & start : starts[pass]) sum += std::exchange(start, sum);
        // Running forwards keeps items with equal digits in order. Without that, a later pass
        // would undo the earlier ones.
        for (u32 i = 0; i < count; i++)
            scratch[starts[pass][items[i].key >> (pass * RADIX_BITS) & (bucketCount - 1)]++] = items[i];
        std::swap(items, scratch);
    }
    return items;
}

// Sorts in place, from far to near. `depths` is read by vertex index, so it must cover each index
// of the triangles. One or two indices beyond the last complete triangle stay where they are.
void BufferSortTriangles(u32 mode, u32 indexCount, u16 * indices, const f32 * depths) {
    static TArray<SortItem> s_items;
    static TArray<u16> s_originalIndices;
    const u32 triangleCount = indexCount / 3;
    if (triangleCount < 2) return;
    // The second half is the scratch array for the radix sort.
    s_items.SetCount(triangleCount * 2);
    s_originalIndices.SetCount(triangleCount * 3);
    // The result is written over `indices`, so the triangles are read from a copy.
    MemCopy(s_originalIndices.Data(), indices, triangleCount * usize{6});
    const u16 * originalIndices = s_originalIndices.Data();
    SortItem * items = s_items.Data();
    for (u32 i = 0; i < triangleCount; i++) {
        const u16 * t = originalIndices + i * 3;
        items[i] = {ToFarthestFirstKey(GetTriangleDepth(mode, depths[t[0]], depths[t[1]], depths[t[2]])), i};
    }
    // More buckets need fewer passes, but each pass iterates over all of them.
    items = triangleCount < 4000 ? RadixSort<8>(items, items + triangleCount, triangleCount)
                                 : RadixSort<11>(items, items + triangleCount, triangleCount);

    // Triangles with equal depth are sorted by vertex indices, to avoid flicker between frames.
    auto byVertices = [originalIndices](const SortItem & a, const SortItem & b) {
        const u16 *x = originalIndices + a.triangle * 3, *y = originalIndices + b.triangle * 3;
        return std::lexicographical_compare(x, x + 3, y, y + 3);
    };
    // Equal keys are adjacent now. Each run of them, from `begin` up to but excluding `end`, is
    // sorted on its own.
    for (u32 begin = 0, end; begin < triangleCount; begin = end) {
        for (end = begin + 1; end < triangleCount && items[end].key == items[begin].key;) end++;
        if (end - begin > 1) std::sort(items + begin, items + end, byVertices);
    }
    for (u32 i = 0; i < triangleCount; i++)
        MemCopy(indices + i * 3, originalIndices + items[i].triangle * 3, 6);
}

//===== Geosets =====

// Adds the vectors that the material's shader needs. The packed tangent frame replaces the separate ones.
static GrFvf ChooseVertexFormat(GrFvf fvf, u32 shaderFlags) {
    if (shaderFlags & GR_SHADER_GENERATED_COORDS || (shaderFlags & GR_SHADER_LIT && !(fvf & GR_FVF_DIFFUSE)))
        fvf |= GR_FVF_NORMAL;
    if (shaderFlags & GR_SHADER_TANGENT_FRAME) fvf |= GR_FVF_TANGENT_FRAME;
    // Must come last, as it also removes a normal that was just added: a lit shader with a tangent
    // frame gets only the packed vectors.
    if (fvf & GR_FVF_TANGENT_FRAME) fvf &= ~(GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT);
    return fvf;
}

// Expects a format with position and group, and reads the group as one byte. Without vertices the
// result is 0.
static u32 FindHighestGroup(const void * vertices, u32 count, GrFvf fvf) {
    const u32 stride = GrFvfGetStride(fvf);
    const u8 * group = static_cast<const u8 *>(vertices) + 12;  // after the position
    u32 highestGroup = 0;
    for (u32 i = 0; i < count; i++, group += stride) highestGroup = std::max<u32>(highestGroup, *group);
    return highestGroup;
}

struct Indices {
    u32 count = 0;
    const u16 * data = nullptr;
    u32 vertexCount = 0;
};

// Reports failure by leaving geometry->vertices null, which BufferGetGeoset tests.
static void BuildVertices(DxDeviceContext * context, const DdiCmdDraw & draw, u32 shaderFlags,
                          const Indices & indices, DxGeometry * geometry) {
    u32 count = 0;
    const void * source = nullptr;
    GrFvf sourceFvf = 0;
    if (!g_ddi.geosetGetVertices(draw.geometry, &count, &source, &sourceFvf) || !count) return;
    GrFvf fvf = ChooseVertexFormat(sourceFvf, shaderFlags);
    const GrMatrix * matrices = nullptr;
    if (fvf & GR_FVF_GROUP) {
        // Groups count from 0: if maxBones is 20, group 19 still fits and group 20 is too high.
        // The vertices are still in the source format, so the stride must come from sourceFvf.
        const bool exceedsMaxBones = FindHighestGroup(source, count, sourceFvf) >= context->maxBones;
        if (exceedsMaxBones || context->desc.compatFlags & DX_COMPAT_SOFTWARE_SKINNING) {
            matrices = g_ddi.getGroupMatrixArray(draw.model, draw.submodel);
            if (!VERIFY(matrices)) return;
            // Once the CPU has applied the matrices, the vertices need no group. From here on,
            // `matrices` is non-null exactly for such vertices.
            fvf &= ~GR_FVF_GROUP;
            if (indices.count) count = std::min(count, indices.vertexCount);
        }
    }
    // Vertices that the CPU transforms are written again for each draw: they need a dynamic buffer.
    DxBufferAlloc * alloc = BufferAllocate(context, DxFvfFromGr(fvf), GrFvfGetStride(fvf), count,
                                           matrices ? DX_DYNAMIC : DX_STATIC);
    void * dest = alloc ? BufferLock(context, alloc) : nullptr;
    if (!dest) {
        if (!matrices) BufferRelease(context, alloc);
        return;
    }
    g_ddi.convertVertices(dest, fvf, source, sourceFvf, count, matrices);
    BufferUnlock(alloc);
    geometry->vertices = alloc;
    // True if the matrices were applied. Such vertices fit only this draw's pose, so
    // BufferGetGeoset does not store them.
    geometry->isWorldSpace = matrices;
}

static DxBufferAlloc * WriteIndices(DxDeviceContext * context, const u16 * indices, u32 count,
                                    DxBufferUse use) {
    DxBufferAlloc * alloc = BufferAllocate(context, INDEX_BUFFER_FVF, sizeof(u16), count, use);
    void * dest = alloc ? BufferLock(context, alloc) : nullptr;
    if (!dest) {
        if (use == DX_STATIC) BufferRelease(context, alloc);
        return nullptr;
    }
    MemCopy(dest, indices, count * sizeof(u16));
    BufferUnlock(alloc);
    return alloc;
}

static DxBufferAlloc * BuildSortedIndices(DxDeviceContext * context, const DdiCmdDraw & draw,
                                          const Indices & indices) {
    u32 vertexCount = 0;
    const void * vertices = nullptr;
    GrFvf fvf = 0;
    const GrFloat4 * planes = g_ddi.getGroupDepthRows(draw.transformId, draw.model, draw.submodel);
    s_sortedIndices.SetCount(indices.count);
    MemCopy(s_sortedIndices.Data(), indices.data, indices.count * sizeof(u16));
    // Without planes or vertices there are no depths. The indices are then written in their
    // original order, so the geometry is still drawn.
    if (planes && g_ddi.geosetGetVertices(draw.geometry, &vertexCount, &vertices, &fvf)) {
        // Unused vertices may belong to groups without a plane.
        vertexCount = std::min(vertexCount, indices.vertexCount);
        s_depths.SetCount(vertexCount);
        g_ddi.vertexPlaneDistances(s_depths.Data(), vertices, fvf, vertexCount, planes);
        BufferSortTriangles(draw.flags & GR_MATERIAL_SORT_MASK, indices.count, s_sortedIndices.Data(),
                            s_depths.Data());
    }
    return WriteIndices(context, s_sortedIndices.Data(), indices.count, DX_DYNAMIC);
}

// Releases an allocation whose buffer has been destroyed, so that it is created again.
static void ReleaseIfOrphaned(DxDeviceContext * context, DxBufferAlloc ** alloc) {
    if (!*alloc || (*alloc)->buffer) return;
    BufferRelease(context, *alloc);
    *alloc = nullptr;
}

// The slot keeps what later draws can reuse: vertices that the CPU did not transform, and unsorted
// indices. Anything else is built for this draw alone. Null geometry->vertices afterwards means
// failure; without a slot, the geometry is not touched, so the caller must pass it empty.
void BufferGetGeoset(DxDeviceContext * context, const DdiCmdDraw & draw, u32 shaderFlags,
                     DxGeometry * geometry) {
    DxBuffers::Geoset * storedGeoset = DxGetSlot(&context->buffers.geosets, draw.geometry);
    if (!storedGeoset) return;
    ReleaseIfOrphaned(context, &storedGeoset->vertices);
    ReleaseIfOrphaned(context, &storedGeoset->indices);
    const bool sorted = draw.flags & GR_MATERIAL_SORT_MASK;
    *geometry = {storedGeoset->vertices, sorted ? nullptr : storedGeoset->indices, storedGeoset->vertexCount,
                 false};

    Indices indices;
    // The core is asked only if a part is missing. Sorted draws always get here, because their
    // indices were set to null above.
    if (!geometry->vertices || !geometry->indices) {
        if (!g_ddi.geosetGetIndices(draw.geometry, &indices.count, &indices.data, &indices.vertexCount))
            indices = {};
        geometry->vertexCount = storedGeoset->vertexCount = indices.vertexCount;
    }
    bool wasStored = false;
    if (!geometry->vertices) {
        BuildVertices(context, draw, shaderFlags, indices, geometry);
        if (!geometry->vertices) return;
        if (!geometry->isWorldSpace) storedGeoset->vertices = geometry->vertices, wasStored = true;
    }
    if (!geometry->indices && indices.count) {
        geometry->indices = sorted ? BuildSortedIndices(context, draw, indices)
                                   : WriteIndices(context, indices.data, indices.count, DX_STATIC);
        // Vertices must not be drawn without their indices. Those already stored in the slot stay
        // there, so a retry only has to build the indices.
        if (!geometry->indices)
            geometry->vertices = nullptr;  // the next frame tries again
        else if (!sorted)
            storedGeoset->indices = geometry->indices, wasStored = true;
    }
    if (wasStored) g_ddi.idMarkResident(context->deviceId, DDI_ID_GEOSET, draw.geometry);
}

void BufferFreeGeoset(DxDeviceContext * context, u32 geoset) {
    if (geoset >= context->buffers.geosets.Count()) return;
    // Empties the slot before the release, so that it no longer refers to the allocations.
    const DxBuffers::Geoset storedGeoset = std::exchange(context->buffers.geosets[geoset], {});
    BufferRelease(context, storedGeoset.vertices);
    BufferRelease(context, storedGeoset.indices);
}

//===== Dynasets =====

void BufferGetDynaset(DxDeviceContext * context, const DdiCmdDraw & draw, DxGeometry * geometry) {
    // Nothing is stored for a dynaset: each draw has its vertices written to dynamic buffers. The
    // geometry gets its buffers only at the end, so an early return leaves them as the caller set
    // them.
    const GrFvf fvf = g_ddi.dynasetGetFvf(draw.geometry);
    const u32 vertexCount = g_ddi.dynasetGetVertexCount(draw.geometry);
    const u32 indexCount = g_ddi.dynasetGetIndexCount(draw.geometry);
    if (!vertexCount || !fvf) return;
    DxBufferAlloc * vertices =
        BufferAllocate(context, DxFvfFromGr(fvf), GrFvfGetStride(fvf), vertexCount, DX_DYNAMIC);
    DxBufferAlloc * indices =
        indexCount ? BufferAllocate(context, INDEX_BUFFER_FVF, sizeof(u16), indexCount, DX_DYNAMIC) : nullptr;
    if (!vertices || (indexCount && !indices)) return;

    void * vertexData = BufferLock(context, vertices);
    // Locked only if the vertices were, because the core writes both in one call. Null is
    // acceptable only if there are no indices.
    void * indexData = vertexData && indices ? BufferLock(context, indices) : nullptr;
    bool isWritten = false;
    if (vertexData && (indexData || !indices))
        isWritten = g_ddi.dynasetOutputVertices(
            vertexCount, vertexData, fvf, indexCount, static_cast<u16 *>(indexData), draw.geometry,
            draw.transformId, g_ddi.getGroupMatrixArray(draw.model, draw.submodel), &geometry->isWorldSpace,
            draw.flags);
    // Each lock that succeeded is undone, even if the core wrote nothing.
    if (indexData) BufferUnlock(indices);
    if (vertexData) BufferUnlock(vertices);
    if (!isWritten) return;
    geometry->vertices = vertices;
    geometry->indices = indices;
    geometry->vertexCount = vertexCount;
}
