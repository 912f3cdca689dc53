/*
 * Checks triangle geometry and stores it in GrGeosetData blocks, which GrGeoset objects hold
 * behind handles. Build fills a block step by step and gives null as soon as the request proves
 * unsound, so a refused request makes no object. Other triangles are not written into an existing
 * block: CopyWithIndices makes a second block from it, which gets a handle of its own or replaces
 * the first through SetData. The remaining functions read finished blocks, to bound groups, to
 * merge sets into a combined one and to show the arrays to the device back end.
 */
#include "engine/gr/grgeo.h"
#include "base/rtl/prop.h"
#include "engine/gr/grcombiner.h"
#include "engine/gr/grfvf.h"
#include "engine/gr/grgeoint.h"
#include <algorithm>

static constexpr u32 GROUP_OFFSET = 12;
static constexpr u32 GROUPS_MAX = 256;      // vertices name them with a byte
static constexpr u32 VERTICES_MAX = 65536;  // indices have 16 bits

// --- building -----------------------------------------------------------------------------------------

template <class T>
static void Take(TArray<T> * array, const T * source, u32 count, bool own = false) {
    if (own)
        array->Attach(const_cast<T *>(source), count);
    else
        array->AddArray(source, count);
}

// Cuts the indices into runs of 96, which is 32 triangles, and notes the lowest and highest vertex
// of each. 210 indices give runs at 0, 96 and 192, the last with 18 entries. The highest vertex is
// also the range check, so data->vertexCount must be set before the call.
static bool TakeIndices(GrGeosetData * data, const u16 * indices, u32 count, u32 flags) {
    Take(&data->indices, indices, count, flags & GR_GEOSET_OWN_INDICES);
    // The loop reads count entries, so an array that came out shorter has to stop here.
    if (data->indices.Count() != count) return false;
    for (u32 first = 0; first < count; first += GrGeosetData::RUN_INDICES) {
        const u16 * at = data->indices.Data() + first;
        const auto  ends = std::minmax_element(at, at + std::min(GrGeosetData::RUN_INDICES, count - first));
        data->runs.Add({first, *ends.first, *ends.second});
        if (*ends.second >= data->vertexCount) return false;
    }
    return true;
}

// Counts the vertices of each group but does not look at their order. CalcGroupBounds and
// KeepGroupsInUse add the counts up to find where a group begins, so the vertices have to lie
// group behind group.
static bool CountGroups(GrGeosetData * data, u32 groupCount) {
    data->groupVertexCounts.SetCountZero(groupCount);
    // Without the field all vertices are in group 0, so a request for several groups is refused.
    if (!(data->fvf & GR_FVF_GROUP)) {
        data->groupVertexCounts[0] = data->vertexTotal;
        return groupCount == 1;
    }
    const u8 * at = data->vertices.Data() + GROUP_OFFSET;
    for (u32 i = 0; i < data->vertexTotal; ++i, at += data->stride) {
        const u32 group = MemLoad<u32>(at);
        if (group >= groupCount) return false;
        ++data->groupVertexCounts[group];
    }
    return true;
}

bool GrAreGroupsPlaced(u32 groupCount, const u32 * counts, u32 indexCount, const u32 * indices) {
    // Ends as the sum of the counts, since each group is in it with one from the start: {2, 1, 3}
    // gives 3 + 1 + 0 + 2 = 6. The 64 bits keep large counts from wrapping to a small sum.
    u64 used = groupCount;
    for (u32 group = 0; counts && group < groupCount; ++group) {
        if (!counts[group]) return false;
        used += counts[group] - 1;
    }
    for (u32 i = 0; indices && i < indexCount; ++i)
        if (indices[i] >= GR_MAX_TRANSFORMS) return false;
    // TakeTransforms lengthens a short table to one entry a group, hence the larger of the two:
    // without counts, 4 groups pass even with an empty table.
    return used <= std::max(indexCount, groupCount);
}

static bool TakeTransforms(GrGeosetData * data, const GrGeosetDesc & desc, u32 groupCount) {
    if (!GrAreGroupsPlaced(groupCount, desc.groupTransformCounts, desc.transformIndexCount,
                           desc.transformIndices))
        return false;
    for (u32 group = 0; group < groupCount; ++group)
        data->groupTransformCounts.Add(desc.groupTransformCounts ? desc.groupTransformCounts[group] : 1);
    if (desc.transformIndices) Take(&data->transformIndices, desc.transformIndices, desc.transformIndexCount);
    data->transformIndices.SetCountZero(std::max(desc.transformIndexCount, groupCount));
    // A model has to reach the highest index, not the number of entries: {0, 4, 2} makes
    // transformCount 5.
    for (const u32 index : data->transformIndices)
        data->transformCount = std::max(data->transformCount, index + 1);
    return true;
}

static std::unique_ptr<GrGeosetData> Build(const GrGeosetDesc & desc, u32 flags) {
    const u32 groupCount = std::max(desc.groupCount, 1u);
    auto      data = std::make_unique<GrGeosetData>();
    data->fvf = desc.fvf;
    data->stride = GrFvfGetStride(desc.fvf);
    // Set before the steps below, which depend on them: TakeIndices checks against vertexCount,
    // CountGroups walks vertexTotal.
    data->vertexTotal = data->vertexCount = desc.vertexCount;
    const u64  vertexBytes = u64{desc.vertexCount} * data->stride;
    const bool isPossible =
        desc.fvf & GR_FVF_POSITION && groupCount <= GROUPS_MAX && desc.vertexCount <= VERTICES_MAX;
    const u32 bytes = isPossible ? static_cast<u32>(vertexBytes) : 0;
    Take(&data->vertices, static_cast<const u8 *>(desc.vertices), bytes, flags & GR_GEOSET_OWN_VERTICES);
    // Stands outside the condition below, where an earlier failure would skip it: indices that
    // come with the own flag are attached even if the set is then refused.
    const bool hasIndices = TakeIndices(data.get(), desc.indices, desc.indexCount, flags);
    // The size is compared before CountGroups, which reads the vertices up to vertexTotal.
    const bool isSound = isPossible && hasIndices && data->vertices.Count() == bytes &&
                         CountGroups(data.get(), groupCount) && TakeTransforms(data.get(), desc, groupCount);
    return isSound ? std::move(data) : nullptr;
}

GrGeoset * GrGeoset::Create(const GrGeosetDesc & desc, u32 flags) {
    std::unique_ptr<GrGeosetData> data = Build(desc, flags);
    return VERIFY(data) ? new GrGeoset(std::move(data)) : nullptr;
}

// The object keeps its id, so handles to it stay good. The old block dies with the assignment, and
// with it references from Data() and the array pointers that the Ddi functions gave out.
void GrGeoset::SetData(std::unique_ptr<GrGeosetData> data) {
    m_data = std::move(data);
    DdiIdRelease(ID_TYPE, Id());
}

HGrGeoset GrGeosetMakeHandle(GrGeoset * geoset) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrGeoset>(geoset, GrGeoset::ACCESS_KEY);
}

HGrGeoset GrGeosetCreate(const GrGeosetDesc & desc, u32 flags) {
    GrGeoset * geoset = GrGeoset::Create(desc, flags);
    return geoset ? GrGeosetMakeHandle(geoset) : nullptr;
}

// Groups that begin behind the vertices in use are gone. They do not come back: models that were made
// meanwhile have no place for them. False: a vertex in use is of one of them.
static bool KeepGroupsInUse(GrGeosetData * data, const GrGeosetData & source) {
    // Where the next group begins. With counts {10, 20, 5} and 25 vertices in use, it goes 0, 10,
    // 30 and stops there, so two groups stay. The second keeps its full count of 20, although only
    // 15 of them are in use.
    u32 first = 0;
    for (const u32 count : source.groupVertexCounts) {
        if (first > data->vertexCount) break;
        data->groupVertexCounts.Add(count);
        first += count;
    }
    // Takes effect if the source had lost groups before: with {10, 20} left of 35 stored vertices,
    // a request for 35 gets 30.
    data->vertexCount = std::min(data->vertexCount, first);
    // If a group was lost, the source had at least two, and CountGroups accepts that only for
    // vertices with a group field. So the read below finds one.
    if (data->GroupCount() == source.GroupCount()) return true;
    const u8 * at = data->vertices.Data() + GROUP_OFFSET;
    for (u32 i = 0; i < data->vertexCount; ++i, at += data->stride)
        if (MemLoad<u32>(at) >= data->GroupCount()) return false;
    return true;
}

// The same geometry with other triangles and fewer vertices in use.
static std::unique_ptr<GrGeosetData> CopyWithIndices(const GrGeosetData & source, u32 indexCount,
                                                     const u16 * indices, u32 vertexCount, u32 flags) {
    auto data = std::make_unique<GrGeosetData>();
    data->fvf = source.fvf;
    data->stride = source.stride;
    data->vertexTotal = source.vertexTotal;
    data->vertexCount = std::min(vertexCount, source.vertexTotal);
    data->transformCount = source.transformCount;
    Take(&data->vertices, source.vertices.Data(), source.vertices.Count());
    Take(&data->groupTransformCounts, source.groupTransformCounts.Data(),
         source.groupTransformCounts.Count());
    Take(&data->transformIndices, source.transformIndices.Data(), source.transformIndices.Count());
    // Has to come before TakeIndices, because it may lower the vertexCount that the indices are
    // checked against.
    const bool hasGroups = KeepGroupsInUse(data.get(), source);
    const bool isSound = TakeIndices(data.get(), indices, indexCount, flags) && hasGroups;
    return VERIFY(isSound) ? std::move(data) : nullptr;
}

HGrGeoset GrGeosetCreateWithIndices(HGrGeoset handle, u32 indexCount, const u16 * indices, u32 flags) {
    const GrGeoset * source = GrIdDeref<GrGeoset>(handle);
    if (!source) return nullptr;
    auto data = CopyWithIndices(source->Data(), indexCount, indices, source->Data().vertexCount, flags);
    return data ? GrGeosetMakeHandle(new GrGeoset(std::move(data))) : nullptr;
}

void GrGeosetSetIndices(HGrGeoset handle, u32 indexCount, const u16 * indices, u32 vertexCount, u32 flags) {
    GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    if (!geoset) return;
    // If the new triangles are refused, the geoset keeps the ones it has.
    if (auto data = CopyWithIndices(geoset->Data(), indexCount, indices, vertexCount, flags))
        geoset->SetData(std::move(data));
}

// --- for models ---------------------------------------------------------------------------------------

void GrGeoset::CalcGroupBounds(GrBound * bounds) const {
    // Steps by the full counts, so vertices that are no longer in use still widen the bounds.
    const u8 * vertices = m_data->vertices.Data();
    for (const u32 count : m_data->groupVertexCounts) {
        *bounds++ = GrBoundFromPoints(count, vertices, m_data->stride);
        vertices += usize{count} * m_data->stride;
    }
}

void GrGeoset::Append(void * vertices, GrFvf fvf, u16 * indices, u32 * vertexBase, u32 * indexBase,
                      const GrMatrix * world, const GrMatrix & texture) const {
    // Moves all stored vertices, not only those in use, so that one offset suits all indices of
    // the set.
    ConvertFvf(vertices, *vertexBase, fvf, m_data->vertices.Data(), m_data->fvf, m_data->vertexTotal, world,
               world);
    if (fvf & GR_FVF_TEXCOORD_MASK)
        GrFvfTransformTexCoords(vertices, *vertexBase, fvf, 0, m_data->vertexTotal, texture);
    // With *vertexBase at 100, index 5 becomes 105. The result has 16 bits, so the caller must
    // keep the combined set within 65536 vertices.
    for (const u16 index : m_data->indices) indices[(*indexBase)++] = static_cast<u16>(index + *vertexBase);
    *vertexBase += m_data->vertexTotal;
}

void GrGeoset::FillTexCoords(void * vertices, GrFvf fvf, const Coord2f & uv, u32 texSet) const {
    const u32 ownSets = m_data->fvf & GR_FVF_TEXCOORD_MASK ? GR_FVF_TEXCOORD_COUNT(m_data->fvf) : 0;
    if (texSet < ownSets) return;
    if (!VERIFY(fvf & GR_FVF_TEXCOORD_MASK && texSet < GR_FVF_TEXCOORD_COUNT(fvf))) return;
    // No base is added here, so the caller passes the address of this set's first vertex, not the
    // start of the combined buffer.
    u8 *      at = static_cast<u8 *>(vertices) + GrFvfTexCoordOffset(fvf, texSet);
    const u32 stride = GrFvfGetStride(fvf);
    for (u32 i = 0; i < m_data->vertexTotal; ++i, at += stride) MemStore(at, uv);
}

// --- for the device back end --------------------------------------------------------------------------

bool DdiGeosetGetIndices(u32 id, u32 * indexCount, const u16 ** indices, u32 * vertexCount) {
    const GrGeoset * geoset = GrIdDerefId<GrGeoset>(id);
    if (!geoset) return false;
    *indexCount = geoset->Data().indices.Count();
    *indices = geoset->Data().indices.Data();
    *vertexCount = geoset->Data().vertexCount;
    return true;
}

bool DdiGeosetGetVertices(u32 id, u32 * vertexCount, const void ** vertices, GrFvf * fvf) {
    const GrGeoset * geoset = GrIdDerefId<GrGeoset>(id);
    if (!geoset) return false;
    *vertexCount = geoset->Data().vertexTotal;
    *vertices = geoset->Data().vertices.Data();
    *fvf = geoset->Data().fvf;
    return true;
}
