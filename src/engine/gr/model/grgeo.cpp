/*
 * Turns caller data into checked geometry sets and serves them to models and the device back end.
 * Creation fills a GrGeosetData in a fixed order, since index checks need the vertex count and
 * group counting needs the vertices; a GrGeoset is made only if the checks pass. Triangles are
 * replaced either in a new set with copied vertices, or in place, where vertices and groups at the
 * end may be cut off. Rejected triangles leave the existing set as it was.
 */
#include "engine/gr/model/grgeo.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grgeoint.h"
#include <algorithm>

// --- groups ------------------------------------------------------------------------------------------

bool GrAreGroupTransformsValid(u32 groupCount, const u32 * counts, u32 indexCount, const u32 * indices) {
    // Starts with one transform per group and adds the extra ones, which gives the sum of the
    // counts: {1, 3, 2} gives 3 + 0 + 2 + 1 = 6. The sum has 64 bits so that it cannot wrap.
    u64 neededIndexCount = groupCount;
    for (u32 group = 0; counts && group < groupCount; ++group) {
        if (!counts[group] || counts[group] > GR_MAX_GROUP_TRANSFORMS) return false;
        neededIndexCount += counts[group] - 1;
    }
    for (u32 i = 0; indices && i < indexCount; ++i)
        if (indices[i] >= GR_MAX_TRANSFORMS) return false;
    // The index list may be too short only if each group has one transform; Set then fills it up.
    // Counts of {2} without indices need 2, but the limit is 1.
    return neededIndexCount <= std::max(indexCount, groupCount);
}

// Resets the object before copying the arrays, so they must not be its own. Invalid input still
// gives groupCount groups, each following transform 0.
bool GrGroupTransforms::Set(u32 groupCount, const u32 * newCounts, u32 indexCount, const u32 * newIndices) {
    const bool isValid = GrAreGroupTransformsValid(groupCount, newCounts, indexCount, newIndices);
    *this = {};
    u32 neededIndexCount = 0;
    for (u32 group = 0; group < groupCount; ++group) {
        counts.Add(isValid && newCounts ? newCounts[group] : 1);
        neededIndexCount += counts.Top();
    }
    if (isValid && newIndices) indices.AddArray(newIndices, indexCount);
    // Missing entries become transform 0: three groups with the single index 5 get {5, 0, 0} and a
    // range of 6. Surplus indices are kept and count towards the range.
    indices.SetCountZero(std::max(neededIndexCount, indices.Count()));
    for (const u32 index : indices) range = std::max(range, index + 1);
    return isValid;
}

static u32 GetVertexGroup(const GrGeosetData & data, u32 vertex) {
    return MemLoad<u32>(data.vertices.Data() + usize{vertex} * data.stride + GR_FVF_GROUP_OFFSET);
}

static bool CountGroupVertices(GrGeosetData * data, u32 groupCount) {
    data->groupVertexCounts.SetCountZero(groupCount);
    // Without group indices all vertices belong to group 0, so a second group would be invalid.
    if (!(data->fvf & GR_FVF_GROUP)) {
        data->groupVertexCounts[0] = data->storedVertexCount;
        return groupCount == 1;
    }
    for (u32 i = 0; i < data->storedVertexCount; ++i) {
        const u32 group = GetVertexGroup(*data, i);
        if (group >= groupCount) return false;
        ++data->groupVertexCounts[group];
    }
    return true;
}

// --- building ----------------------------------------------------------------------------------------

// Copies an array or takes ownership of its heap block, also if the set is invalid: so the block is always freed.
// Returns false if the block is too small.
template <class T>
static bool CopyOrAttach(TArray<T> * array, const T * source, u32 count, bool takesOwnership) {
    if (takesOwnership)
        array->Attach(const_cast<T *>(source), count);
    else
        array->AddArray(source, count);
    return array->Count() == count;
}

// Returns false if an index is out of range.
static bool StoreIndices(GrGeosetData * data, const u16 * indices, u32 count, u32 flags) {
    // data->vertexCount must be set before this call, because the indices are checked against it.
    if (!CopyOrAttach(&data->indices, indices, count, flags & GR_GEOSET_OWN_INDICES)) return false;
    for (u32 first = 0; first < count; first += GrGeosetData::RUN_INDICES) {
        const u16 * run = data->indices.Data() + first;
        // Each run records its lowest and highest vertex; the last run may be shorter. The highest
        // alone decides validity, as indices are unsigned.
        const auto minMax =
            std::minmax_element(run, run + std::min(GrGeosetData::RUN_INDICES, count - first));
        data->runs.Add({first, *minMax.first, *minMax.second});
        if (*minMax.second >= data->vertexCount) return false;
    }
    return true;
}

static bool BuildGeosetData(GrGeosetData * data, const GrGeosetDesc & desc, u32 flags) {
    const u32 groupCount = std::max(desc.groupCount, 1u);
    const bool isValidFormat =
        desc.fvf & GR_FVF_POSITION && groupCount <= GR_MAX_GROUPS && desc.vertexCount <= GR_MAX_VERTICES;
    data->fvf = desc.fvf;
    data->stride = GrFvfGetStride(desc.fvf);
    // An invalid format counts as no vertices, so none are read and the byte size below stays
    // within limits.
    data->storedVertexCount = data->vertexCount = isValidFormat ? desc.vertexCount : 0;
    const bool hasVertices =
        CopyOrAttach(&data->vertices, static_cast<const u8 *>(desc.vertices),
                     data->storedVertexCount * data->stride, flags & GR_GEOSET_OWN_VERTICES);
    // Called even if the vertices failed, so that an owned index block is taken over and freed.
    // Joining both calls with && would skip it.
    const bool hasIndices = StoreIndices(data, desc.indices, desc.indexCount, flags);
    return isValidFormat && hasVertices && hasIndices && CountGroupVertices(data, groupCount) &&
           data->transforms.Set(groupCount, desc.groupTransformCounts, desc.transformIndexCount,
                                desc.transformIndices);
}

// Not a VERIFY, because such geometry comes from damaged files.
static void LogInvalidGeometry(u32 vertexCount, u32 indexCount) {
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Geometry of %u vertices and %u indices is invalid.", vertexCount,
             indexCount);
}

GrGeoset * GrGeoset::Create(const GrGeosetDesc & desc, u32 flags) {
    GrGeosetData data;
    // On failure the local data frees the blocks it took over, so the caller must not free them in
    // either case.
    if (BuildGeosetData(&data, desc, flags)) return new GrGeoset(std::move(data));
    LogInvalidGeometry(desc.vertexCount, desc.indexCount);
    return nullptr;
}

HGrGeoset GrGeosetMakeHandle(GrGeoset * geoset) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrGeoset>(geoset, GrGeoset::ACCESS_KEY);
}

HGrGeoset GrGeosetCreate(const GrGeosetDesc & desc, u32 flags) {
    GrGeoset * geoset = GrGeoset::Create(desc, flags);
    return geoset ? GrGeosetMakeHandle(geoset) : nullptr;
}

// --- Replacing triangles ----------------------------------------------------------------------------

HGrGeoset GrGeosetCreateWithIndices(HGrGeoset handle, u32 indexCount, const u16 * indices, u32 flags) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    if (!geoset) return nullptr;
    const GrGeosetData & source = geoset->Data();
    const GrGroupTransforms & transforms = source.transforms;
    GrGeosetData data;
    data.fvf = source.fvf;
    data.stride = source.stride;
    data.storedVertexCount = source.storedVertexCount;
    data.vertexCount = source.vertexCount;
    // Checked against the used vertex count, which can be lower than the stored one after
    // SetIndices. A rejected list costs no vertex copy.
    if (!StoreIndices(&data, indices, indexCount, flags)) {
        LogInvalidGeometry(data.vertexCount, indexCount);
        return nullptr;
    }
    data.vertices.AddArray(source.vertices.Data(), source.vertices.Count());
    data.groupVertexCounts.AddArray(source.groupVertexCounts.Data(), source.GroupCount());
    // If groups were removed from the source, its index list is longer than the counts need, which
    // Set accepts.
    data.transforms.Set(source.GroupCount(), transforms.counts.Data(), transforms.indices.Count(),
                        transforms.indices.Data());
    return GrGeosetMakeHandle(new GrGeoset(std::move(data)));
}

struct GrRemainingGroups {
    u32 groupCount = 0;
    u32 vertexCount = 0;
};

// Removes groups without used vertices. They cannot return, because models that are created meanwhile have no
// matrices for them. Returns false if the vertices are not sorted by group.
static bool FindRemainingGroups(const GrGeosetData & data, u32 vertexCount, GrRemainingGroups * remaining) {
    while (remaining->groupCount < data.GroupCount() && remaining->vertexCount <= vertexCount)
        remaining->vertexCount += data.groupVertexCounts[remaining->groupCount++];
    // The kept vertices must all belong to kept groups, or the cut would separate a vertex from
    // its group. If all groups stay, no group index is read, which also covers formats without
    // one.
    for (u32 i = 0; remaining->groupCount < data.GroupCount() && i < remaining->vertexCount; ++i)
        if (GetVertexGroup(data, i) >= remaining->groupCount) return false;
    return true;
}

void GrGeoset::SetIndices(u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags) {
    GrRemainingGroups remaining;
    GrGeosetData newData;
    const bool areGroupsSorted = FindRemainingGroups(m_data, vertexCount, &remaining);
    // Groups of 10, 20 and 30 vertices with a vertexCount of 15 leave two groups and 30 stored
    // vertices, of which 15 may be indexed.
    newData.vertexCount = std::min(vertexCount, remaining.vertexCount);
    // StoreIndices comes first, so that an owned block is taken over even if the groups are
    // unsorted. m_data is still untouched here.
    if (!StoreIndices(&newData, indices, indexCount, flags) || !areGroupsSorted)
        return LogInvalidGeometry(vertexCount, indexCount);
    m_data.indices = std::move(newData.indices);
    m_data.runs = std::move(newData.runs);
    m_data.vertexCount = newData.vertexCount;
    m_data.storedVertexCount = remaining.vertexCount;
    m_data.vertices.SetCount(remaining.vertexCount * m_data.stride);
    m_data.groupVertexCounts.SetCount(remaining.groupCount);
    // The index list can stay, because the leading groups find their entries at the same
    // positions.
    m_data.transforms.counts.SetCount(remaining.groupCount);
    DdiIdRelease(ID_TYPE, Id());
}

void GrGeosetSetIndices(HGrGeoset handle, u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags) {
    if (GrGeoset * geoset = GrIdDeref<GrGeoset>(handle))
        geoset->SetIndices(indexCount, indices, vertexCount, flags);
}

// --- for models --------------------------------------------------------------------------------------

void GrGeoset::CalcGroupBounds(GrBound * bounds) const {
    // Finds each group by the vertex counts alone, so vertices must be stored in group order. The
    // output needs room for one bound per group.
    const u8 * vertices = m_data.vertices.Data();
    for (const u32 count : m_data.groupVertexCounts) {
        *bounds++ = GrBoundFromPoints(count, vertices, m_data.stride);
        vertices += usize{count} * m_data.stride;
    }
}

// Both bases are running totals, so several sets can be appended to the same buffers in turn. A
// null world matrix leaves the vertices in their own space.
void GrGeoset::AppendTo(void * vertices, GrFvf fvf, u16 * indices, u32 * vertexBase, u32 * indexBase,
                        const GrMatrix * world, const GrMatrix & texMatrix) const {
    ConvertFvf(vertices, *vertexBase, fvf, m_data.vertices.Data(), m_data.fvf, m_data.storedVertexCount,
               world, world ? GR_APPLY_MATRICES : GR_KEEP_VERTEX_SPACE);
    constexpr u32 FIRST_TEX_SET = 0;
    if (fvf & GR_FVF_TEXCOORD_MASK)
        GrFvfTransformTexCoords(vertices, *vertexBase, fvf, FIRST_TEX_SET, m_data.storedVertexCount,
                                texMatrix);
    // With a vertex base of 100, index 3 becomes 103. The sum must fit in 16 bits, and the base
    // may advance only after this loop.
    for (const u16 index : m_data.indices) indices[(*indexBase)++] = static_cast<u16>(index + *vertexBase);
    *vertexBase += m_data.storedVertexCount;
}

// Gives all vertices the same coordinates in a texture set that the source lacks. No base is
// added, so the pointer must be at this set's first output vertex.
void GrGeoset::FillTexCoords(void * vertices, GrFvf fvf, const Coord2f & uv, u32 texSet) const {
    const u32 existingSetCount = m_data.fvf & GR_FVF_TEXCOORD_MASK ? GR_FVF_TEXCOORD_COUNT(m_data.fvf) : 0;
    if (texSet < existingSetCount) return;
    if (!VERIFY(fvf & GR_FVF_TEXCOORD_MASK && texSet < GR_FVF_TEXCOORD_COUNT(fvf))) return;
    u8 * texCoords = static_cast<u8 *>(vertices) + GrFvfTexCoordOffset(fvf, texSet);
    const u32 stride = GrFvfGetStride(fvf);
    for (u32 i = 0; i < m_data.storedVertexCount; ++i, texCoords += stride) MemStore(texCoords, uv);
}

// --- for the device back end -------------------------------------------------------------------------

bool DdiGeosetGetIndices(u32 id, u32 * indexCount, const u16 ** indices, u32 * vertexCount) {
    // The caller gets a pointer into the set's own array, valid only until the indices are
    // replaced or the set is deleted.
    const GrGeoset * geoset = GrIdDerefId<GrGeoset>(id);
    if (!geoset) return false;
    *indexCount = geoset->Data().indices.Count();
    *indices = geoset->Data().indices.Data();
    *vertexCount = geoset->Data().vertexCount;
    return true;
}

// Returns the stored vertex count, which can exceed the used count from DdiGeosetGetIndices,
// because groups are kept whole.
bool DdiGeosetGetVertices(u32 id, u32 * vertexCount, const void ** vertices, GrFvf * fvf) {
    const GrGeoset * geoset = GrIdDerefId<GrGeoset>(id);
    if (!geoset) return false;
    *vertexCount = geoset->Data().storedVertexCount;
    *vertices = geoset->Data().vertices.Data();
    *fvf = geoset->Data().fvf;
    return true;
}
