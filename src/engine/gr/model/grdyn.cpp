/*
 * Holds vertices and indices that a caller writes between lock and unlock, and converts them to
 * the requested vertex format when the device back end asks. The handle functions look up the set
 * and forward to it; without a set they do nothing or return null. The Ddi functions work by id on
 * the base class, so they also serve other kinds of dynamic geometry. Output buffers must match
 * the current counts, so those have to be read first.
 */
#include "engine/gr/model/grdyn.h"
#include "base/rtl/prop.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/view/grtransstate.h"

static constexpr u32 INDEX_CHUNK = 128;
static constexpr f32 MAX_COORD = 1e6f;  // bounding boxes beyond this limit count as unknown

// --- base class --------------------------------------------------------------------------------------

GrDynamicGeometry::GrDynamicGeometry(u32 transform) : GrDynamicGeometry(1, nullptr, 1, &transform) {}

// A count of 0 becomes one group. If the lists are invalid, Set still leaves the requested number
// of groups, each on transform 0.
GrDynamicGeometry::GrDynamicGeometry(u32 groupCount, const u32 * transformCounts, u32 indexCount,
                                     const u32 * indices)
    : GrIdObject(ID_TYPE) {
    const bool areTransformsValid =
        m_transforms.Set(std::max(groupCount, 1u), transformCounts, indexCount, indices);
    VERIFY(areTransformsValid);
}

void GrDynamicGeometry::SetBound(const Coord3f & min, const Coord3f & max) {
    // The in-range test is negated because comparisons with NaN are false: a NaN in min.x or max.x
    // also makes the bound unknown.
    const bool isHuge =
        !(std::min({min.x, min.y, min.z}) >= -MAX_COORD && std::max({max.x, max.y, max.z}) <= MAX_COORD);
    m_bound = isHuge ? GrBound{} : GrBoundFromBox(min, max);
}

// --- vertex sets -------------------------------------------------------------------------------------

GrDynaset::GrDynaset(GrFvf fvf, u32 transform) : GrDynamicGeometry(transform), m_fvf(fvf) {
    m_indices.SetChunk(INDEX_CHUNK);
}

// The caller writes straight into the set's array, so the pointer holds only until the array is
// resized. The flag is set before the size test, so a refused lock, which returns null and keeps
// the old vertices, must still be unlocked.
void * GrDynaset::LockVertices(u32 vertexCount) {
    VERIFY(!m_verticesLocked);
    m_verticesLocked = true;
    // In 32 bits, 0x10000000 vertices of 32 bytes would wrap to 0 and pass the test.
    const u64 bytes = u64{vertexCount} * GrFvfGetStride(m_fvf);
    if (!VERIFY(bytes < MAX_ALLOC)) return nullptr;
    m_vertexCount = vertexCount;
    m_vertices.SetCount(static_cast<u32>(bytes));
    return m_vertices.Data();
}

void GrDynaset::UnlockVertices(const Coord3f & min, const Coord3f & max) {
    VERIFY(m_verticesLocked);
    m_verticesLocked = false;
    SetBound(min, max);
}

u16 * GrDynaset::LockIndices(u32 indexCount) {
    VERIFY(!m_indicesLocked);
    m_indicesLocked = true;
    m_indices.SetCount(indexCount);
    return m_indices.Data();
}

void GrDynaset::UnlockIndices() {
    VERIFY(m_indicesLocked);
    m_indicesLocked = false;
}

// Needs no lock. The old list is cleared first because AddArray appends. With a count of 0 the
// pointer is not read.
void GrDynaset::SetIndices(u32 indexCount, const u16 * indices) {
    m_indices.Clear();
    if (indexCount)
        m_indices.AddArray(indices, indexCount);
    else
        m_indices.SetCapacity(0);
}

bool GrDynaset::OutputVertices(GrDynasetOutput * out) {
    // The buffers were sized by the caller. If the set has been locked with another size since,
    // copying would overrun them or leave gaps.
    if (!VERIFY(out->indexCount == m_indices.Count() && out->vertexCount == m_vertexCount)) return false;
    constexpr u32 FIRST_VERTEX = 0;
    ConvertFvf(out->vertices, FIRST_VERTEX, out->fvf, m_vertices.Data(), m_fvf, m_vertexCount,
               out->groupMatrices, GR_KEEP_VERTEX_SPACE);
    // Without a group index in the output, a vertex cannot be matched to its matrix later, so it
    // counts as transformed already.
    out->isWorldSpace = m_fvf & GR_FVF_GROUP && !(out->fvf & GR_FVF_GROUP);
    MemCopy(out->indices, m_indices.Data(), usize{m_indices.Count()} * sizeof(u16));
    return true;
}

// --- handles -----------------------------------------------------------------------------------------

HGrDynaset GrDynasetCreate(GrFvf fvf, u32 transform) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrDynaset>(new GrDynaset(fvf, transform), GrDynaset::ACCESS_KEY);
}

// The lookup only establishes the base class. The downcast relies on GrDynasetCreate making these
// handles from GrDynaset objects.
static GrDynaset * GetDynaset(HGrDynaset handle) {
    return static_cast<GrDynaset *>(GrIdDeref<GrDynamicGeometry>(handle));
}

void * GrDynasetLockVertices(HGrDynaset handle, u32 vertexCount) {
    GrDynaset * dynaset = GetDynaset(handle);
    return dynaset ? dynaset->LockVertices(vertexCount) : nullptr;
}
void GrDynasetUnlockVertices(HGrDynaset handle, const Coord3f & min, const Coord3f & max) {
    if (GrDynaset * set = GetDynaset(handle)) set->UnlockVertices(min, max);
}
u16 * GrDynasetLockIndices(HGrDynaset handle, u32 indexCount) {
    GrDynaset * dynaset = GetDynaset(handle);
    return dynaset ? dynaset->LockIndices(indexCount) : nullptr;
}
void GrDynasetUnlockIndices(HGrDynaset handle) {
    if (GrDynaset * set = GetDynaset(handle)) set->UnlockIndices();
}
void GrDynasetSetIndices(HGrDynaset handle, u32 indexCount, const u16 * indices) {
    if (GrDynaset * set = GetDynaset(handle)) set->SetIndices(indexCount, indices);
}

// --- for the device back end -------------------------------------------------------------------------

static GrDynamicGeometry * GetGeometry(u32 id) { return GrIdDerefId<GrDynamicGeometry>(id); }

GrFvf DdiDynasetGetFvf(u32 id) {
    const GrDynamicGeometry * geometry = GetGeometry(id);
    return geometry ? geometry->GetFvf() : 0;
}
u32 DdiDynasetGetIndexCount(u32 id) {
    const GrDynamicGeometry * geometry = GetGeometry(id);
    return geometry ? geometry->GetIndexCount() : 0;
}
u32 DdiDynasetGetVertexCount(u32 id) {
    const GrDynamicGeometry * geometry = GetGeometry(id);
    return geometry ? geometry->GetVertexCount() : 0;
}

// All dynamic geometry is checked here, because an invalid index would make the device read foreign memory.
static bool AreIndicesValid(const GrDynasetOutput & out) {
    u16 maxIndex = 0;
    for (u32 i = 0; i < out.indexCount; ++i) maxIndex = std::max(maxIndex, out.indices[i]);
    // With 4 vertices, index 3 passes and 4 fails. Without vertices the result is false even for
    // an empty index list.
    return maxIndex < out.vertexCount;
}

bool DdiDynasetOutputVertices(u32 vertexCount, void * vertices, GrFvf fvf, u32 indexCount, u16 * indices,
                              u32 id, u32 stateId, const GrMatrix * groupMatrices, bool * isWorldSpace,
                              u32 drawFlags) {
    GrDynamicGeometry * geometry = GetGeometry(id);
    const GrTransformState * state = GrIdDerefId<GrTransformState>(stateId);
    if (!geometry || !state) return false;
    GrDynasetOutput out = {.vertexCount = vertexCount,
                           .vertices = vertices,
                           .fvf = fvf,
                           .indexCount = indexCount,
                           .indices = indices,
                           .groupMatrices = groupMatrices,
                           .view = &state->View(),
                           .drawFlags = drawFlags,
                           .isWorldSpace = false};
    // Checks the finished output, because each class writes its own indices. If nothing was
    // written, the buffer is not read.
    const bool isWritten = geometry->OutputVertices(&out) && VERIFY(AreIndicesValid(out));
    *isWorldSpace = out.isWorldSpace;
    return isWritten;
}
